// Places a card's action bar above it, and its settings below or beside it.
import { type Box, clamp, type Size } from '../board/geometry.ts';
import { elements } from '../page/elements.ts';

const EDGE = 8;
const GAP = 16;
const ACTION_BAR_SPACE = 72;
const LEAST = { sideRoom: 320, height: 160 };
/** In a window up to this height, the settings always have their compact form. */
const LOW_WINDOW = 720;

/** Everything that the places depend on, except the card. */
interface Surroundings {
  view: DOMRect;
  zoomBar: DOMRect;
  toolBarTop: number;
  bar: Size;
  /** The full height of the settings for each width. */
  heights: Map<number, number>;
}

const px = (length: number) => `${length}px`;

const keptInside = (left: number, width: number, view: DOMRect) => clamp(left, view.left + EDGE, view.right - width - EDGE);
const centredOn = (card: Box, width: number, view: DOMRect) => keptInside(card.x + (card.width - width) / 2, width, view);

function moveTo(panel: HTMLElement, left: number, top: number): void {
  panel.style.translate = `${px(Math.round(left))} ${px(Math.round(top))}`;
}

function measuredHeight(panel: HTMLElement, width: number): number {
  // The panel loses its scroll position while it is measured at its full height, so put that back afterwards.
  const scrolled = panel.scrollTop;
  const { className } = panel;
  const { maxHeight } = panel.style;
  panel.classList.toggle('compact', innerHeight <= LOW_WINDOW);
  Object.assign(panel.style, { width: px(width), maxHeight: 'none' });
  const height = panel.offsetHeight;
  panel.className = className;
  panel.style.maxHeight = maxHeight;
  panel.scrollTop = scrolled;
  return height;
}

/** Places the settings below the card if they fit there, and otherwise beside it if possible. */
function placeInspector(panel: HTMLElement, card: Box, { view, zoomBar, toolBarTop, heights }: Surroundings): void {
  const editing = panel.classList.contains('prompt-editing');
  const width = editing ? Math.min(680, view.width - 2 * EDGE) : clamp(card.width, 360, 440);
  const left = centredOn(card, width, view);
  const meetsZoomBar = !editing && left < zoomBar.right && left + width > zoomBar.left;
  const limit = Math.min(view.bottom - 20, toolBarTop - 18, meetsZoomBar ? zoomBar.top - 10 : Infinity);

  /** Sets the panel's size, and returns the top nearest to `wantedTop` at which the panel fits. */
  const sized = (wantedTop: number, wide: number, maxHeight: number) => {
    const height = heights.get(wide) ?? measuredHeight(panel, wide);
    heights.set(wide, height);
    Object.assign(panel.style, { width: px(wide), maxHeight: px(maxHeight) });
    return clamp(wantedTop, view.top + ACTION_BAR_SPACE, limit - Math.min(height, maxHeight));
  };

  const below = card.y + card.height + GAP;
  const top = sized(below, width, Math.max(100, limit - (editing ? view.top + GAP : 100)));
  const room = { right: view.right - card.x - card.width - 24, left: card.x - view.left - 24 };
  const widest = Math.max(room.right, room.left);
  const isSqueezed = top < below && widest < LEAST.sideRoom && limit - below >= LEAST.height;
  panel.classList.toggle('compact', isSqueezed || innerHeight <= LOW_WINDOW);
  if (top >= below) moveTo(panel, left, top);
  else if (widest >= LEAST.sideRoom) {
    const narrowed = Math.floor(Math.min(width, widest));
    const side = room.right >= room.left ? card.x + card.width + GAP : card.x - GAP - narrowed;
    moveTo(panel, side, sized(card.y, narrowed, Math.max(LEAST.height, limit - view.top - 80)));
  } else if (isSqueezed) moveTo(panel, left, sized(below, width, limit - below));
  else moveTo(panel, left, top);
}

export interface Placement {
  /** Measures everything again, for panels or a window that have changed. */
  place(card: Box): void;
  /** Uses the last measurements, so a gesture doesn't force a new layout at every step. */
  follow(card: Box): void;
}

export function createPlacement(): Placement {
  let known: Surroundings | undefined;

  function follow(card: Box): void {
    const [bar, inspector] = ['nodeActions', 'nodeInspector'].map(id => document.getElementById(id));
    if (!bar || !known) return;
    const { view } = known;
    const onScreen =
      card.x + card.width > view.left && card.x < view.right && card.y + card.height > 65 && card.y < view.bottom - 70;
    elements.panels.style.visibility = onScreen ? '' : 'hidden';
    if (!onScreen) return;
    moveTo(bar, centredOn(card, known.bar.width, view), Math.max(view.top + EDGE, card.y - 12 - known.bar.height));
    if (inspector) placeInspector(inspector, card, known);
  }

  return {
    follow,
    place(card) {
      const bar = document.getElementById('nodeActions');
      if (!bar) return;
      known = {
        view: elements.viewport.getBoundingClientRect(),
        zoomBar: elements.zoomBar.getBoundingClientRect(),
        toolBarTop: elements.toolBar.getBoundingClientRect().top,
        bar: { width: bar.offsetWidth, height: bar.offsetHeight },
        heights: new Map(),
      };
      follow(card);
    },
  };
}
