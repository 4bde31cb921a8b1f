// The small parts from which the console's tabs and dialogs are made.
import type { ComponentChildren, VNode } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { notice } from '../../../rules/notice.ts';
import { Button, type ButtonProps } from '../../kit/design/button.tsx';
import { DialogClose, type DialogOptions, type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import type { AdminConsole } from './console.ts';

const NUMBERS = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 6 });

/** With separators for thousands and at most six decimals. An empty value is 0. */
export const number = (value: unknown): string => NUMBERS.format(Number(value || 0));

/** A number for narrow cells. It can only break at its decimal point: broken elsewhere, it would look like a smaller number. */
export function Amount({ value, form = number }: { value: unknown; form?(value: unknown): string }): VNode {
  const [whole, decimals] = form(value).split('.');
  return (
    <>
      {whole}
      {decimals && (
        <>
          <wbr />.{decimals}
        </>
      )}
    </>
  );
}

/** A long text in a cell: three lines of it, and all of it on hovering. */
export const Excerpt = ({ text, shown = text }: { text?: string; shown?: string }): VNode => (
  <p class="excerpt" title={text}>
    {shown || '—'}
  </p>
);

export const pageText = (page: number, pages: number, total: number): string => `第 ${page} / ${pages} 页 · 共 ${total} 条`;

/** A button that is busy while its work runs; a failure goes to the page's error line. */
export function ActionButton({ admin, run, ...button }: ButtonProps & { admin: AdminConsole; run(): unknown }): VNode {
  const own = useRef({ busy: false }).current;
  const [, redraw] = useState({});
  const press = async () => {
    const done = admin.runButton(own, run);
    redraw({});
    await done;
    redraw({});
  };
  return <Button {...button} busy={own.busy || button.busy} onClick={press} />;
}

/** The result of an action, shown next to its button or form. */
export interface Message {
  text: string;
  kind?: 'ok' | 'fail';
  /** Shown without the filter that hides the names of upstream services from customers. */
  verbatim?: boolean;
}

export function StatusLine({ id, message }: { id?: string; message?: Message | null }): VNode {
  return (
    <p class={`status-line ${message?.kind ?? ''}`} id={id} role="status">
      {message && (message.verbatim ? message.text : notice.text(message.text))}
    </p>
  );
}

export interface Figure {
  id?: string;
  label: string;
  value: ComponentChildren;
  note?: string;
}

export function Metrics({ id, figures }: { id?: string; figures: readonly Figure[] }): VNode {
  return (
    <div class="metrics" id={id}>
      {figures.map(figure => (
        <div class="metric card" key={figure.label}>
          <span class="label">{figure.label}</span>
          <b id={figure.id}>{figure.value}</b>
          {figure.note && <small class="hint">{figure.note}</small>}
        </div>
      ))}
    </div>
  );
}

/** Connects an input with one text of `form`: `<input class="input" {...bind(admin, form, 'note')} />`. */
export function bind<Name extends string>(page: { redraw(): void }, form: Record<NoInfer<Name>, string>, name: Name) {
  return {
    value: form[name],
    onInput(event: { currentTarget: { value: string } }) {
      form[name] = event.currentTarget.value;
      page.redraw();
    },
  };
}

/** For `onSubmit`: runs the work, and keeps the browser from sending the form itself. */
export const submitting = (work: () => unknown) => (event: Event) => {
  event.preventDefault();
  void work();
};

interface SearchFieldProps {
  id?: string;
  label: string;
  placeholder?: string;
  value: string;
  disabled?: boolean;
  onInput(event: { currentTarget: { value: string } }): void;
}

export function SearchField({ label, placeholder = label, ...input }: SearchFieldProps): VNode {
  return (
    <span class="search">
      <Icon name="search" />
      <input {...input} class="input" type="search" aria-label={label} placeholder={placeholder} />
    </span>
  );
}

interface FoldProps {
  id?: string;
  class?: string;
  title: ComponentChildren;
  /** Beside the title. */
  hint?: ComponentChildren;
  open?: boolean;
  onToggle?(open: boolean): void;
  children: ComponentChildren;
}

export function Fold({ class: more = '', title, hint, onToggle, children, ...native }: FoldProps): VNode {
  return (
    <details {...native} class={`fold ${more}`} onToggle={event => onToggle?.(event.currentTarget.open)}>
      <summary>
        <Icon name="chevron-right" />
        {title}
        {hint && <span class="hint one-line">{hint}</span>}
      </summary>
      {children}
    </details>
  );
}

interface DialogContent {
  title: string;
  /** Under the title. */
  line?: ComponentChildren;
  body: ComponentChildren;
}

interface ConsoleDialogOptions extends Omit<DialogOptions, 'label' | 'body'> {
  closeLabel?: string;
  /** Called at every redraw of the console. `close` is for the dialog's 取消. */
  content(close: () => void): DialogContent;
}

/** A dialog with a title and a close button. It is redrawn with the console, and closes when the administrator is signed out. */
export function openConsoleDialog(admin: Pick<AdminConsole, 'onRedraw' | 'signal'>, options: ConsoleDialogOptions): OpenDialog {
  const close = () => dialog.close();
  const frame = ({ title, line, body }: DialogContent) => (
    <>
      <header>
        <h2>{title}</h2>
        {line && <p class="hint">{line}</p>}
      </header>
      {body}
      <DialogClose label={options.closeLabel} disabled={options.busy?.()} onPress={close} />
    </>
  );
  const first = options.content(close);
  const dialog = openDialog({
    ...options,
    class: `console-dialog ${options.class ?? ''}`,
    label: first.title,
    body: frame(first),
    onClose() {
      stopDrawing();
      for (const secret of dialog.element.querySelectorAll<HTMLInputElement>('[type="password"]')) secret.value = '';
      admin.signal.removeEventListener('abort', dialog.finish);
      options.onClose?.();
    },
  });
  const stopDrawing = admin.onRedraw(() => dialog.update(frame(options.content(close))));
  admin.signal.addEventListener('abort', dialog.finish);
  if (admin.signal.aborted) dialog.finish();
  return dialog;
}
