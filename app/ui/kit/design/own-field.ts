import { useLayoutEffect, useRef } from 'preact/hooks';

/**
 * Gives each item a text area of its own. In a shared one, the browser's redo would write one item's text into another. An item
 * that is new, without an id, keeps its text area when it gets one. If the old text area had the focus, so has the new one.
 */
export function useOwnField(itemId: string | undefined) {
  const ref = useRef<HTMLTextAreaElement>(null);
  const shown = useRef({ itemId, key: 0 }).current;
  let hadFocus = false;
  if (shown.itemId !== itemId) {
    if (shown.itemId) {
      shown.key++;
      hadFocus = document.activeElement === ref.current;
    }
    shown.itemId = itemId;
  }
  useLayoutEffect(() => {
    if (hadFocus) ref.current?.focus({ preventScroll: true });
  });
  return { key: shown.key, ref };
}
