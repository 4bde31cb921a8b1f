import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';

/** Draws a part anew only while nothing is `moving`, so that a keystroke costs no more than what it changes. */
export function useSettled(moving: boolean, draw: () => VNode): VNode {
  const drawn = useRef<VNode | null>(null);
  if (!drawn.current || !moving) drawn.current = draw();
  return drawn.current;
}
