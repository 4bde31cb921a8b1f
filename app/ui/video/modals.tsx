// The page's dialogs, which are in its markup and are opened by their ids.
import type { ComponentProps, VNode } from 'preact';
import { keepTabInside, playCloseAnimation, onBackdropPress } from '../kit/design/dialog.tsx';
import { authState } from './account/state.ts';

/** A dialog that is part of the page's markup, and stays closed until `openModal` opens it. */
export const Modal = ({ class: more = '', ...native }: ComponentProps<'dialog'>): VNode => (
  <dialog {...native} class={`dialog hidden ${more}`} />
);

const closeHandlers = new Map<string, () => void>();

/** Calls `release` each time `closeModal` closes the dialog. */
export const whenModalCloses = (id: string, release: () => void): void => void closeHandlers.set(id, release);

const dialogs = () => document.querySelectorAll<HTMLDialogElement>('#studioApp dialog');

/** Returns false as soon as the dialog begins to close, even while its closing animation still runs. */
export const isModalOpen = (id: string): boolean => document.getElementById(id)?.classList.contains('hidden') === false;

export function openModal(id: string): void {
  const dialog = document.getElementById(id);
  dialog?.classList.remove('hidden', 'is-closing');
  if (dialog instanceof HTMLDialogElement && !dialog.open) dialog.showModal();
}

export function closeModal(id: string): void {
  // The page can't be used without an account, so the sign-in dialog stays open.
  if (id === 'configModal' && !authState.authenticated) return;
  closeHandlers.get(id)?.();
  const dialog = document.getElementById(id);
  dialog?.classList.add('hidden');
  if (dialog instanceof HTMLDialogElement && dialog.open)
    void playCloseAnimation(dialog).then(() => dialog.classList.contains('hidden') && dialog.close());
}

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
