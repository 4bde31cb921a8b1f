// A dialog that opens over the page. It keeps the keyboard inside, stays open while work is running, and gives the focus back
// when it closes.
import { type ComponentChildren, render, type VNode } from 'preact';
import { isDiscarding } from '../page/restart.ts';
import { Button } from './button.tsx';

export interface DialogOptions {
  id?: string;
  /** What a screen reader says when the dialog opens. */
  label: string;
  body: ComponentChildren;
  /** Further classes of the dialog element. */
  class?: string;
  /** While true, the user can't leave the dialog. */
  busy?: () => boolean;
  /**
   * Tells whether something that the user has written or arranged here would be lost now. Leaving the dialog then asks first. False
   * if that can never happen: nothing is typed here, only a short name, or the page keeps it.
   */
  unsaved: false | (() => boolean);
  /** "refused": only the dialog's own buttons close it. "escape": the Escape key closes it, too, but a click outside doesn't. */
  dismiss?: 'free' | 'escape' | 'refused';
  /** Called in place of closing when the user leaves by Escape or the backdrop: the owner decides. */
  onLeave?: () => void;
  /** Called only once, when the dialog begins to close. Clear secrets here, and ignore replies that come later. */
  onClose?: () => void;
}

export interface OpenDialog {
  /** For × and 取消: the user leaves. Asks first if something is unsaved, and does nothing while `busy` is true. */
  close(): void;
  /** Closes immediately and without a question: the work is saved, or the dialog has lost its meaning. */
  finish(): void;
  /** Draws another body in the same dialog. */
  update(body: ComponentChildren): void;
  readonly element: HTMLDialogElement;
  readonly open: boolean;
}

const FOCUSABLE = 'button:enabled, input:enabled, select:enabled, textarea:enabled, summary, a[href], [tabindex="0"]';

/** Keeps the Tab key inside the element. In a frame, the focus would otherwise move on to the surrounding page. */
export function keepTabInside(element: HTMLElement, event: KeyboardEvent): void {
  if (event.key !== 'Tab') return;
  const stops = [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(stop => stop.getClientRects().length > 0);
  const [first, last] = [stops[0], stops.at(-1)];
  const [edge, next] = event.shiftKey ? [first, last] : [last, first];
  const at = document.activeElement;
  const between = at !== element && element.contains(at) && at !== edge;
  if (between) return;
  event.preventDefault();
  next?.focus();
}

/**
 * Calls back for a press that begins and ends on the backdrop. The dialog stays open when the user drags a selection out of it,
 * and at the second click of the double click that has opened it.
 */
export function onBackdropPress(element: HTMLDialogElement, pressed: () => void): void {
  const outside = (event: MouseEvent) => {
    const box = element.getBoundingClientRect();
    const { clientX: x, clientY: y } = event;
    return event.target === element && (x < box.left || x > box.right || y < box.top || y > box.bottom);
  };
  let began = false;
  element.addEventListener('pointerdown', event => {
    began = outside(event);
  });
  element.addEventListener('click', event => {
    if (began && event.detail < 2 && outside(event)) pressed();
    began = false;
  });
}

/** Plays the closing animation. Resolves when it has ended, or after a short time if there is none. */
export function playCloseAnimation(element: HTMLElement): Promise<void> {
  const still = matchMedia('(prefers-reduced-motion: reduce)').matches;
  element.classList.add('is-closing');
  return new Promise(resolve => {
    const timer = setTimeout(end, still ? 0 : 320);
    function end() {
      clearTimeout(timer);
      element.removeEventListener('animationend', ended);
      element.classList.remove('is-closing');
      resolve();
    }
    function ended(event: AnimationEvent) {
      if (event.target === element && event.animationName === 'site-confirm-out') end();
    }
    element.addEventListener('animationend', ended);
  });
}

export function giveFocusBack(element: Element | null): void {
  // Don't check with `instanceof`: an element in a frame is no `HTMLElement` of this window.
  if (element?.isConnected) (element as HTMLElement).focus?.({ preventScroll: true });
}

/**
 * If the focused control is disabled or removed, the page loses the focus, and Escape no longer reaches the dialog. So the dialog
 * itself takes the focus until the control can be used again.
 */
function holdFocus(element: HTMLElement): MutationObserver {
  let left: Element | null = null;
  const watch = new MutationObserver(() => {
    const at = document.activeElement;
    if (at === document.body || (element.contains(at) && at?.matches(':disabled'))) {
      left = at;
      element.focus({ preventScroll: true });
    } else if (at !== element) left = null;
    else if (left && !left.matches(':disabled')) giveFocusBack(left);
  });
  element.tabIndex = -1;
  watch.observe(element, { subtree: true, childList: true, attributeFilter: ['disabled'] });
  return watch;
}

/** For each dialog, the element that gets the focus back when the dialog closes. */
const origins = new WeakMap<Element, Element | null>();

/** Returns a function that tells whether the form, a plain object, has changed since this call. */
export function changesIn(form: object): () => boolean {
  const before = JSON.stringify(form);
  return () => JSON.stringify(form) !== before;
}

/** Asks whether unsaved changes may be lost. */
export const mayDiscard = async (): Promise<boolean> =>
  !window.siteConfirm || window.siteConfirm({ variant: 'notice', title: '放弃尚未保存的修改？', confirmText: '放弃修改' });

export function openDialog(options: DialogOptions): OpenDialog {
  const active = document.activeElement;
  // A dialog that replaces a closing one gives the focus back to the element that the closing one would have chosen.
  const replaced = active?.closest('dialog.is-closing');
  const before = (replaced ? origins.get(replaced) : active) ?? null;
  const element = document.createElement('dialog');
  origins.set(element, before);
  element.className = `dialog ${options.class ?? ''}`.trim();
  element.setAttribute('aria-label', options.label);
  if (options.id) element.id = options.id;
  let state: 'open' | 'asking' | 'closed' = 'open';

  const update = (body: ComponentChildren) => render(body, element);
  const isUnsaved = () => options.unsaved !== false && options.unsaved();
  /** The page isn't closed, and the user isn't signed out, without a question. */
  const holdPage = (event: Event) => {
    if (isUnsaved() && !isDiscarding()) event.preventDefault();
  };
  const finish = () => {
    if (state === 'closed') return;
    state = 'closed';
    window.removeEventListener('beforeunload', holdPage);
    // While the dialog disappears it takes no more input: a second Enter would act a second time.
    element.inert = true;
    void playCloseAnimation(element).then(() => {
      focus.disconnect();
      element.close();
      render(null, element);
      element.remove();
      giveFocusBack(before);
    });
    options.onClose?.();
  };
  const askAndClose = async () => {
    state = 'asking';
    const leaves = await mayDiscard();
    if (state !== 'asking') return;
    state = 'open';
    if (leaves && !options.busy?.()) finish();
  };
  const close = () => {
    if (state !== 'open' || options.busy?.()) return;
    if (isUnsaved()) void askAndClose();
    else finish();
  };
  const dismiss = () => {
    if (options.dismiss === 'refused' || state !== 'open' || options.busy?.()) return;
    if (options.onLeave) options.onLeave();
    else close();
  };

  // Handle Escape as a key: a browser closes the dialog at the second `cancel` in a row, even if both are prevented.
  element.addEventListener('keydown', event => {
    keepTabInside(element, event);
    if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    dismiss();
  });
  element.addEventListener('cancel', event => {
    if (event.target !== element) return;
    event.preventDefault();
    dismiss();
  });
  // Clean up however the dialog was closed.
  element.addEventListener('close', event => event.target === element && finish());
  if (options.dismiss !== 'escape') onBackdropPress(element, dismiss);

  update(options.body);
  document.body.append(element);
  element.showModal();
  // The program asks before it closes or reloads the workspace's own page.
  if (!document.body.hasAttribute('data-workspace-host')) window.addEventListener('beforeunload', holdPage);
  const focus = holdFocus(element);
  return {
    close,
    finish,
    update,
    element,
    get open() {
      return state !== 'closed';
    },
  };
}

export function DialogClose({
  id,
  label = '关闭',
  onPress,
  disabled,
}: {
  id?: string;
  label?: string;
  onPress(): void;
  disabled?: boolean;
}): VNode {
  return (
    <Button
      id={id}
      kind="quiet"
      size="s"
      class="only-icon close"
      icon="x"
      aria-label={label}
      title={label}
      disabled={disabled}
      onClick={onPress}
    />
  );
}
