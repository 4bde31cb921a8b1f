// Asks before the window closes. The main process waits for the answer. If this page can't ask, a system dialog does.
import check from 'lucide-static/icons/check.svg';
import logOut from 'lucide-static/icons/log-out.svg';
import x from 'lucide-static/icons/x.svg';
import { onPush, send } from '../../shell/in-page/port.ts';
import { tell } from '../../shell/in-page/guard.ts';
import { shapesOf, svgElement } from '../../ui/kit/design/svg.ts';
import { EXIT_TEXTS } from '../exit-texts.ts';
import { element, focusedElement } from './elements.ts';

const icon = (file: string) => svgElement(shapesOf(file));

/**
 * Builds the dialog once and reuses it for each request. The main process pushes a request, the
 * dialog opens and reports that it is shown, and the ways to close it all end in finish, which
 * sends the answer.
 */
export function installExitDialog(): void {
  const answer = (value: string, kind: string, ...content: (Node | string)[]) =>
    element('button', { type: 'button', class: `btn ${kind}`, 'data-answer': value }, ...content);
  const close = answer('continue', 'quiet only-icon close', icon(x));
  close.setAttribute('aria-label', '继续使用');
  const leave = answer('exit', 'quiet removes', EXIT_TEXTS.exit);
  leave.dataset.danger = '';
  const card = element(
    'div',
    {
      class: 'dialog',
      role: 'dialog',
      'aria-modal': 'true',
      'aria-labelledby': 'desktopExitTitle',
      'aria-describedby': 'desktopExitDescription',
      tabindex: '-1',
    },
    close,
    element(
      'div',
      { class: 'asks' },
      element('span', { class: 'who' }, element('img', { src: '/playful-davedu.svg', alt: '' }), icon(logOut)),
      element(
        'div',
        {},
        element('h2', { id: 'desktopExitTitle' }, EXIT_TEXTS.title),
        element('p', { id: 'desktopExitDescription' }, EXIT_TEXTS.description),
        element('p', { class: 'note' }, icon(check), EXIT_TEXTS.note),
      ),
    ),
    element(
      'div',
      { class: 'actions' },
      leave,
      answer('minimize', '', EXIT_TEXTS.minimize),
      answer('continue', 'primary', EXIT_TEXTS.continue),
    ),
  );
  const dialog = element('dialog', { id: 'desktopExitModal', class: 'desktop-exit-modal', hidden: true }, card);
  document.body.append(dialog);

  let focusedBefore: HTMLElement | null = null;
  const finish = (value: string) => {
    // One opening gives one answer. Escape can arrive both as a key and as the dialog's cancel
    // event, and the second call stops here.
    if (!dialog.open) return;
    dialog.close();
    dialog.hidden = true;
    document.documentElement.classList.remove('desktop-exit-open');
    // The listener exists only while the dialog is open; otherwise Escape would stay blocked for
    // the whole page.
    removeEventListener('keydown', onEscape, true);
    focusedBefore?.focus({ preventScroll: true });
    send('desktop:exit-response', value);
  };
  const onEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    // The listener runs in the capture phase on the window, so stopping the event here keeps the
    // page's own Escape handlers from acting behind the dialog.
    event.stopImmediatePropagation();
    finish('continue');
  };
  dialog.addEventListener('cancel', event => {
    // Without this the browser would close the dialog by itself, and the main process would get no
    // answer.
    event.preventDefault();
    finish('continue');
  });
  dialog.addEventListener('click', event => {
    // The click may land on an icon inside a button, so the search goes upwards to the element
    // that carries the answer.
    const pressed = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-answer]') : null;
    if (pressed) finish(pressed.dataset.answer ?? 'continue');
    else if (event.target === dialog) finish('continue');
  });

  onPush('desktop:exit-request', () => {
    // A repeated request leaves an open dialog alone. Running this again would record an element
    // of the dialog as the one to focus afterwards.
    if (!dialog.open) {
      focusedBefore = focusedElement();
      dialog.hidden = false;
      dialog.showModal();
      document.documentElement.classList.add('desktop-exit-open');
      addEventListener('keydown', onEscape, true);
      // showModal moves the focus by itself; one frame later it goes to the card, so that no
      // button is preselected.
      requestAnimationFrame(() => card.focus());
    }
    // This is sent even if the dialog was already open, because each request needs its own sign
    // that the page can ask.
    tell({ type: 'exit-shown' });
  });
}
