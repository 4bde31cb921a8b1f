// Small pieces that the asset panels share.
import './parts.css';
import type { ComponentChildren, VNode } from 'preact';
import { ROLE_LABELS } from '../../../rules/script/character-role.ts';
import { DialogClose, type DialogOptions, type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { failureText } from '../../kit/request.ts';

/**
 * The empty value stands for an asset without a role. The constant assertion keeps the values as
 * literal types instead of plain strings.
 */
export const ROLE_OPTIONS = [
  { value: '', label: '未标注' },
  ...(['lead', 'supporting', 'extra'] as const).map(value => ({ value, label: ROLE_LABELS[value] })),
] as const;

export const GENDER_OPTIONS = [
  { value: '', label: '未标注' },
  { value: 'male', label: '男' },
  { value: 'female', label: '女' },
  { value: 'other', label: '其他' },
] as const;

/**
 * Without the error flag, the text is shown as an ordinary hint.
 */
export interface Status {
  text: string;
  error?: boolean;
}

/**
 * One shared object, so a status should be replaced and not edited in place.
 */
export const NO_STATUS: Status = { text: '' };
/**
 * Takes any thrown value, so it can be used directly in a catch block.
 */
export const failed = (error: unknown): Status => ({ text: failureText(error), error: true });

/**
 * The paragraph is rendered even when the text is empty. Screen readers announce changes in a
 * status region more reliably if it already exists.
 */
export function StatusLine({ status }: { status: Status }): VNode {
  return (
    <p class={status.error ? 'hint status-line is-error' : 'hint status-line'} role="status">
      {status.text}
    </p>
  );
}

export interface PanelDialog {
  readonly isOpen: boolean;
  /**
   * Undefined until the first opening. After closing, it still returns the element of the last
   * dialog, so check isOpen first.
   */
  readonly element: HTMLElement | undefined;
  open(): void;
  /** The user leaves: asks first if something is unsaved. */
  close(): void;
  /**
   * For exits that the code decides on, such as after a successful save.
   */
  finish(): void;
  redraw(): void;
}

/** A dialog that can be redrawn while it is open. By default, a click beside it doesn't close it, so no typed text is lost. */
export function panelDialog(view: () => ComponentChildren, options: Omit<DialogOptions, 'body'>): PanelDialog {
  // Kept after the dialog closes. Its own open flag then turns false, and the next opening creates
  // a new dialog.
  let shown: OpenDialog | undefined;
  return {
    get isOpen() {
      return !!shown?.open;
    },
    get element() {
      return shown?.element;
    },
    // Opening twice only updates the content, so no second dialog is stacked on the first. The
    // options follow the default, so a caller can override how the dialog is dismissed, but not
    // its body.
    open() {
      if (shown?.open) shown.update(view());
      else shown = openDialog({ dismiss: 'escape', ...options, body: view() });
    },
    close: () => shown?.close(),
    finish: () => shown?.finish(),
    redraw() {
      if (shown?.open) shown.update(view());
    },
  };
}

interface HeadProps {
  title: string;
  hint?: string;
  closeLabel: string;
  /**
   * Blocks only the close button in the head, for example while a save is running.
   */
  disabled?: boolean;
  onClose(): void;
}

/** The head takes the first focus. Otherwise a button would look selected when the dialog opens. */
export function DialogHead({ title, hint, closeLabel, disabled, onClose }: HeadProps): VNode {
  return (
    <header class="dialog-head" tabIndex={-1}>
      <h2>{title}</h2>
      {hint && <p class="hint">{hint}</p>}
      <DialogClose label={closeLabel} disabled={disabled} onPress={onClose} />
    </header>
  );
}

interface FoldProps {
  title: string;
  hint?: string;
  class?: string;
  open?: boolean;
  onToggle?(open: boolean): void;
  children: ComponentChildren;
}

/**
 * The browser opens and closes the element itself. The callback receives the state after the
 * change, so a caller that passes open can store it and stay in step.
 */
export function Fold({ title, hint, class: more = '', open, onToggle, children }: FoldProps): VNode {
  return (
    <details class={`fold ${more}`} open={open} onToggle={event => onToggle?.(event.currentTarget.open)}>
      <summary>
        <Icon name="chevron-right" class="turns" />
        {title}
        {hint && <span class="hint">{hint}</span>}
      </summary>
      {children}
    </details>
  );
}
