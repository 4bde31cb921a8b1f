// Lets dialogs that open by themselves wait until the user has stopped typing. Such a dialog takes the focus: the next letters
// would be lost, and a space would press its button.
import { eachFrame } from '../frames.ts';

const PAUSE_MS = 3000;

/** True if a text field has the focus, in this page or in a page inside it. */
function isInField(): boolean {
  let focused: Element | null | undefined = document.activeElement;
  while (focused?.matches('iframe')) focused = (focused as HTMLIFrameElement).contentDocument?.activeElement;
  return focused?.matches('input, textarea, [contenteditable]') ?? false;
}

/** Calls `open` immediately, or after the next pause in typing. */
export function afterTyping(open: () => void): void {
  if (!isInField()) {
    open();
    return;
  }
  const listening = new AbortController();
  let timer: ReturnType<typeof setTimeout>;
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      listening.abort();
      open();
    }, PAUSE_MS);
  };
  eachFrame(window, page => {
    // Some input methods send no keys, only the finished text.
    for (const event of ['keydown', 'input']) page.addEventListener(event, wait, { capture: true, signal: listening.signal });
  });
  wait();
}
