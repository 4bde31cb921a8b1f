// The page's dialogs, which are in its markup and are opened by their ids.
import type { ComponentProps, VNode } from 'preact';
import { keepTabInside, mayDiscard, onBackdropPress, playCloseAnimation } from '../kit/design/dialog.tsx';
import { authState } from './account/state.ts';

interface ModalProps extends ComponentProps<'dialog'> {
  id: string;
  /** Tells whether something that the user has written here would be lost now. False if that can never happen. */
  unsaved: false | (() => boolean);
}

const unsavedIn = new Map<string, () => boolean>();

/** A dialog that is part of the page's markup, and stays closed until `openModal` opens it. */
export function Modal({ class: more = '', unsaved, ...native }: ModalProps): VNode {
  if (unsaved) unsavedIn.set(native.id, unsaved);
  return <dialog {...native} class={`dialog hidden ${more}`} />;
}

const closeHandlers = new Map<string, (byUser: boolean) => void>();

/** Calls `release` each time the dialog closes. `byUser` is false if the program closes it. */
export const whenModalCloses = (id: string, release: (byUser: boolean) => void): void => void closeHandlers.set(id, release);

const dialogs = () => document.querySelectorAll<HTMLDialogElement>('#studioApp dialog');

/** Returns false as soon as the dialog begins to close, even while its closing animation still runs. */
export const isModalOpen = (id: string): boolean => document.getElementById(id)?.classList.contains('hidden') === false;

export function openModal(id: string): void {
  const dialog = document.getElementById(id);
  dialog?.classList.remove('hidden', 'is-closing');
  if (dialog instanceof HTMLDialogElement && !dialog.open) dialog.showModal();
}

function close(id: string, byUser: boolean): void {
  // The page can't be used without an account, so the sign-in dialog stays open.
  if (id === 'configModal' && !authState.authenticated) return;
  closeHandlers.get(id)?.(byUser);
  const dialog = document.getElementById(id);
  dialog?.classList.add('hidden');
  if (dialog instanceof HTMLDialogElement && dialog.open)
    void playCloseAnimation(dialog).then(() => dialog.classList.contains('hidden') && dialog.close());
}

/** The user leaves the dialog. Asks first if something is unsaved. */
export function closeModal(id: string): void {
  if (unsavedIn.get(id)?.()) void mayDiscard().then(leaves => leaves && isModalOpen(id) && close(id, true));
  else close(id, true);
}

/** The program closes the dialog: immediately, and without a question. */
export const finishModal = (id: string): void => close(id, false);

/** Escape and the backdrop do what the dialog's close button does, so each dialog decides in one place how it ends. */
export function bindDialogs(): void {
  document.addEventListener('click', event => {
    const control = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-close]') : null;
    if (control?.dataset.close) closeModal(control.dataset.close);
  });
  for (const dialog of dialogs()) {
    const dismiss = () => dialog.querySelector<HTMLElement>(':scope > .close:not([hidden])')?.click();
    dialog.addEventListener('keydown', event => {
      keepTabInside(dialog, event);
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
      event.preventDefault();
      dismiss();
    });
    dialog.addEventListener('cancel', event => {
      if (event.target !== dialog) return;
      event.preventDefault();
      dismiss();
    });
    onBackdropPress(dialog, dismiss);
  }
}
