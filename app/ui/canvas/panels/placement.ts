// Where the action bar and the settings stand beside their card, in the window's pixels.
import { clamp } from '../board/geometry.ts';
import { elements } from '../page/elements.ts';

const EDGE = 8;
const GAP = 16;
/** The settings leave this much above them for the action bar. */
const HEADROOM = 72;
const LEAST = { sideRoom: 320, height: 160 };

const px = (length: number) => `${length}px`;

const keptInside = (left: number, width: number, view: DOMRect) => clamp(left, view.left + EDGE, view.right - width - EDGE);
const centredOn = (card: DOMRect, width: number, view: DOMRect) => keptInside(card.left + (card.width - width) / 2, width, view);

function moveTo(panel: HTMLElement, left: number, top: number): void {
  panel.style.translate = `${px(Math.round(left))} ${px(Math.round(top))}`;
}

/** Below the card; where that would cover it, beside it. */
function placeInspector(panel: HTMLElement, card: DOMRect, view: DOMRect): void {
  const editing = panel.classList.contains('prompt-editing');
  const width = editing ? Math.min(680, view.width - 2 * EDGE) : clamp(card.width, 360, 440);
  const left = centredOn(card, width, view);
  const zoomBar = elements.zoomBar.getBoundingClientRect();
  const meetsZoomBar = !editing && left < zoomBar.right && left + width > zoomBar.left;
  const limit = Math.min(
    view.bottom - 20,
    elements.toolBar.getBoundingClientRect().top - 18,
    meetsZoomBar ? zoomBar.top - 10 : Infinity,
  );

  /** Gives the panel its size, and the top nearest to the wanted one at which it then fits. */
  const sized = (wantedTop: number, wide: number, maxHeight: number) => {
    Object.assign(panel.style, { width: px(wide), maxHeight: px(maxHeight) });
    return clamp(wantedTop, view.top + HEADROOM, limit - panel.offsetHeight);
  };

  const below = card.bottom + GAP;
  const top = sized(below, width, Math.max(100, limit - (editing ? view.top + GAP : 100)));
  const room = { right: view.right - card.right - 24, left: card.left - view.left - 24 };
  const widest = Math.max(room.right, room.left);
  if (top >= below) moveTo(panel, left, top);
  else if (widest >= LEAST.sideRoom) {
    const narrowed = Math.min(width, widest);
    const side = room.right >= room.left ? card.right + GAP : card.left - GAP - narrowed;
    moveTo(panel, side, sized(card.top, narrowed, Math.max(LEAST.height, limit - view.top - 80)));
  } else if (limit - below >= LEAST.height) moveTo(panel, left, sized(below, width, limit - below));
  else moveTo(panel, left, top);
}

export function placePanels(cardElement: HTMLElement): void {
  const bar = document.getElementById('nodeActions');
  const inspector = document.getElementById('nodeInspector');
  if (!bar) return;
  const card = cardElement.getBoundingClientRect();
  const view = elements.viewport.getBoundingClientRect();
  const onScreen = card.right > view.left && card.left < view.right && card.bottom > 65 && card.top < view.bottom - 70;
  elements.panels.style.visibility = onScreen ? '' : 'hidden';
  if (!onScreen) return;
  // The panel is tried at its full height, which would lose its scroll position.
  const scrolled = inspector?.scrollTop ?? 0;
  moveTo(bar, centredOn(card, bar.offsetWidth, view), Math.max(view.top + EDGE, card.top - 12 - bar.offsetHeight));
  if (!inspector) return;
  placeInspector(inspector, card, view);
  inspector.scrollTop = scrolled;
}
