import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';

/** Redraws a part only while `moving` is false. While the user types, parts that the typing doesn't change aren't redrawn. */
export function useRedrawUnless(moving: boolean, draw: () => VNode): VNode {
  const drawn = useRef<VNode | null>(null);
  if (!drawn.current || !moving) drawn.current = draw();
  return drawn.current;
}
