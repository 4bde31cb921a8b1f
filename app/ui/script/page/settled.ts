import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';

/** Doesn't redraw a part while the user types. Use it for a part that the typing doesn't change. */
export function useRedrawUnless(isTyping: boolean, draw: () => VNode): VNode {
  const drawn = useRef<VNode | null>(null);
  if (!drawn.current || !isTyping) drawn.current = draw();
  return drawn.current;
}
