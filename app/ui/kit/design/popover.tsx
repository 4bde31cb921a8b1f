// A panel that floats next to the button that opened it. The panel is in the browser's top layer, so no dialog or scrolling list
// can cut it off. It closes on Escape or a press elsewhere.
import type { ComponentChildren, RefObject, VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';

const GAP = 6;
const EDGE = 8;
/** With this much room below the button, a popover opens there, even if its list then has to scroll. */
const ENOUGH_ROOM = 280;
const LEAST_HEIGHT = 80;

export interface Placement {
  /** By default the popover is as wide as its content. It is never wider than the window. */
  width?: number;
  maxHeight?: number;
  /** For content that stays as it is: this much room below the button is enough, too. */
  contentHeight?: number;
}

/**
 * Puts a popover below its button if there is room, else above. The content doesn't decide where, unless `contentHeight` is given:
 * otherwise a list would jump to the other side of the button while the user filters it.
 */
export function placeAt(
  popover: HTMLElement,
  button: HTMLElement,
  { width, maxHeight = Infinity, contentHeight = ENOUGH_ROOM }: Placement = {},
): void {
  // Rectangles are measured in the window's pixels, styles in those of the zoomed page.
  const zoom = popover.currentCSSZoom ?? 1;
  const box = button.getBoundingClientRect();
  const viewWidth = innerWidth / zoom;
  const below = (innerHeight - box.bottom) / zoom - GAP - EDGE;
  const above = box.top / zoom - GAP - EDGE;
  const { style } = popover;
  if (width) style.width = `${Math.min(width, viewWidth - 2 * EDGE)}px`;
  const opensBelow = below >= Math.min(contentHeight, ENOUGH_ROOM, above);
  style.maxHeight = `${Math.max(LEAST_HEIGHT, Math.min(maxHeight, opensBelow ? below : above))}px`;
  style.left = `${Math.max(EDGE, Math.min(box.left / zoom, viewWidth - popover.offsetWidth - EDGE))}px`;
  style.top = opensBelow ? `${box.bottom / zoom + GAP}px` : 'auto';
  style.bottom = opensBelow ? 'auto' : `${(innerHeight - box.top) / zoom + GAP}px`;
}

/** Moves the focus among `stops` for the arrow keys, Home and End. Returns false for any other key. */
export function moveFocusAmong(stops: readonly HTMLElement[], key: string): boolean {
  const at = stops.indexOf(document.activeElement as HTMLElement);
  const next = {
    ArrowDown: stops[(at + 1) % stops.length],
    ArrowUp: stops.at(at <= 0 ? -1 : at - 1),
    Home: stops[0],
    End: stops.at(-1),
  }[key];
  next?.focus();
  return Boolean(next);
}

interface PopoverProps extends Placement {
  /** The button that opens the popover. A press on it doesn't close the popover here: the button's own handler does that. */
  anchor: RefObject<HTMLElement | null>;
  label: string;
  id?: string;
  class?: string;
  role?: 'dialog' | 'listbox' | 'menu' | 'group';
  /** Replaces `placeAt`. When the window's size changes, such a popover is placed again instead of closed. */
  place?(popover: HTMLElement, button: HTMLElement): void;
  onClose(): void;
  children: ComponentChildren;
}

/** Open for as long as it is drawn: `{open && <Popover …>}`. The focus starts on the chosen entry and returns to the button. */
export function Popover({
  anchor,
  label,
  id,
  class: more,
  role = 'dialog',
  place,
  onClose,
  children,
  ...placement
}: PopoverProps): VNode {
  const element = useRef<HTMLDivElement>(null);
  const close = useRef(onClose);
  close.current = onClose;

  useLayoutEffect(() => {
    const popover = element.current!;
    const listening = new AbortController();
    const { signal } = listening;
    const closeIfOutside = ({ target }: Event) => {
      if (target instanceof Node && !popover.contains(target) && !anchor.current?.contains(target)) close.current();
    };
    const closeOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing) return;
      // A dialog around the popover stays open.
      event.preventDefault();
      event.stopPropagation();
      close.current();
    };
    popover.showPopover();
    const start = [
      '[autofocus]',
      ':is([aria-selected="true"], [aria-checked="true"], [aria-pressed="true"]):enabled',
      ':enabled',
    ];
    start
      .map(selector => popover.querySelector<HTMLElement>(selector))
      .find(Boolean)
      ?.focus();
    for (const name of ['pointerdown', 'focusin']) document.addEventListener(name, closeIfOutside, { capture: true, signal });
    document.addEventListener('keydown', closeOnEscape, { capture: true, signal });
    const resized = () => (place && anchor.current ? place(popover, anchor.current) : close.current());
    window.addEventListener('resize', resized, { signal });
    return () => {
      listening.abort();
      if (popover.contains(document.activeElement)) anchor.current?.focus({ preventScroll: true });
    };
  }, [anchor, place]);

  useLayoutEffect(() => {
    if (anchor.current) (place ?? placeAt)(element.current!, anchor.current, placement);
  });

  const onKeyDown = (event: KeyboardEvent) => {
    // In a field the keys belong to the field. Only the down arrow leads from a text field into the list.
    const field = (event.target as Element).closest('input, textarea, select');
    if (field && !(event.key === 'ArrowDown' && field.matches('[type="search"], [type="text"]'))) return;
    if (moveFocusAmong([...element.current!.querySelectorAll<HTMLElement>('button:enabled')], event.key)) event.preventDefault();
  };
  const named = { role, 'aria-label': label };
  return (
    <div ref={element} id={id} class={`menu floating ${more ?? ''}`} popover="manual" {...named} onKeyDown={onKeyDown}>
      {children}
    </div>
  );
}
