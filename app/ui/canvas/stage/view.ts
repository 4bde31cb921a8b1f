// Pan, zoom and grid. A small move of the view doesn't redraw the cards: it only moves the layer that holds them.
import type { CanvasNode, Point, View } from '../board/document.ts';
import { type Box, centredView, clamp, contains, fittingView, gridLines, seenArea, ZOOM } from '../board/geometry.ts';
import type { BoardStore } from '../board/store.ts';
import { elements } from '../page/elements.ts';
import type { CardBoxes } from './card-boxes.ts';

const FINE_CELL = 50;
const COARSE_CELL = 250;
/** While the zoom changes, the board is only scaled like a picture. It is drawn sharp again this long after the last change. */
const SHARPEN_MS = 160;
/** In the window's pixels. Thinner links would hardly be visible when the board is zoomed out. */
const THINNEST_LINK = 1.5;
/**
 * Margins around the view, as parts of its size. Cards are drawn up to the margin `drawn`. They are drawn again when the view has
 * moved so far that a margin is smaller than `least`.
 */
const MARGIN = { drawn: 0.5, least: 0.15 };

export interface CanvasView {
  /** The world point under a point of the window. */
  world(screen: Point): Point;
  center(): Point;
  /** Where the card is drawn in the window. */
  onScreen(node: CanvasNode): Box;
  /** Shows another view without marking the board as changed, for the steps of a gesture. */
  moveTo(view: View): void;
  zoom(factor: number, about?: Point): void;
  panBy(x: number, y: number): void;
  fit(): void;
  centerOn(node: CanvasNode): void;
  toggleGrid(): void;
  updateView(): void;
  readonly current: View;
}

interface ViewParts {
  store: BoardStore;
  cards: CardBoxes;
  onMove(): void;
  /** Called when the viewport's size has changed. */
  onResize(): void;
  onZoom(): void;
  onGrid(): void;
}

export function createView({ store, cards, onMove, onResize, onZoom, onGrid }: ViewParts): CanvasView {
  const { viewport, world: layer, grid } = elements;
  const [fine, coarse] = grid.querySelectorAll('path');
  const current = (): View => store.board?.view ?? { x: 0, y: 0, z: 1 };
  /** The viewport's bounds, remembered from its last change, so a gesture doesn't force a new layout at every step. */
  let bounds = new DOMRect();
  let drawn = seenArea(current(), bounds, 0);
  let drawnZoom = 0;
  let sharpen: ReturnType<typeof setTimeout> | undefined;

  function world(screen: Point): Point {
    const { x, y, z } = current();
    return { x: (screen.x - bounds.left - x) / z, y: (screen.y - bounds.top - y) / z };
  }

  const middle = (share: number): Point => ({
    x: bounds.left + bounds.width / 2,
    y: bounds.top + bounds.height * share,
  });

  function drawGrid(): void {
    const { z } = current();
    const covered = { width: bounds.width + COARSE_CELL * z, height: bounds.height + COARSE_CELL * z };
    fine?.setAttribute('d', gridLines(covered, FINE_CELL * z));
    coarse?.setAttribute('d', gridLines(covered, COARSE_CELL * z));
  }

  function drawCards(): void {
    drawn = seenArea(current(), bounds, MARGIN.drawn);
    cards.showWithin(drawn, store.board?.nodes ?? []);
  }

  function drawSharp(): void {
    layer.style.removeProperty('will-change');
    for (const links of [elements.links, elements.liftedLinks, elements.carriedLinks])
      links.style.strokeWidth = String(Math.max(2, THINNEST_LINK / current().z));
    drawCards();
  }

  function updateView(): void {
    const view = current();
    const { z } = view;
    // Use whole pixels, so that what is already drawn can be moved without drawing it again.
    const [x, y] = [Math.round(view.x), Math.round(view.y)];
    const cell = COARSE_CELL * z;
    const offset = (length: number) => Math.round((((length % cell) + cell) % cell) - cell);
    layer.style.transform = `translate3d(${x}px, ${y}px, 0) scale(${z})`;
    grid.style.transform = `translate(${offset(x)}px, ${offset(y)}px)`;
    grid.hidden = store.board?.grid === false;
    if (!contains(drawn, seenArea(view, bounds, MARGIN.least))) drawCards();
    if (z !== drawnZoom) {
      drawnZoom = z;
      drawGrid();
      layer.style.willChange = 'transform';
      clearTimeout(sharpen);
      sharpen = setTimeout(drawSharp, SHARPEN_MS);
      onZoom();
    }
    onMove();
  }

  function measure(): void {
    const now = viewport.getBoundingClientRect();
    // While the list of boards is open, the board is hidden and has no size.
    if (!now.width || (now.width === bounds.width && now.height === bounds.height)) return;
    bounds = now;
    drawGrid();
    drawCards();
    onResize();
  }
  new ResizeObserver(measure).observe(viewport);

  function moveTo(view: View): void {
    if (store.board) store.board.view = view;
    updateView();
  }

  function change(view: View): void {
    moveTo(view);
    store.markChanged();
  }

  return {
    world,
    moveTo,
    updateView() {
      // When a board opens, it is shown before the viewport's new size has been reported.
      measure();
      updateView();
    },
    onScreen(node) {
      const { x, y, width, height } = cards.boxOf(node);
      const view = current();
      return {
        x: bounds.left + view.x + x * view.z,
        y: bounds.top + view.y + y * view.z,
        width: width * view.z,
        height: height * view.z,
      };
    },
    get current() {
      return current();
    },
    center: () => world(middle(0.42)),
    zoom(factor, about = middle(0.5)) {
      const z = clamp(factor, ZOOM.least, ZOOM.most);
      const fixed = world(about);
      change({ x: about.x - bounds.left - fixed.x * z, y: about.y - bounds.top - fixed.y * z, z });
    },
    panBy(right, down) {
      const { x, y, z } = current();
      change({ x: x + right, y: y + down, z });
    },
    fit: () => change(fittingView((store.board?.nodes ?? []).map(cards.boxOf), bounds)),
    centerOn: node => change(centredView(cards.boxOf(node), bounds)),
    toggleGrid() {
      if (store.board) store.board.grid = !store.board.grid;
      change(current());
      onGrid();
    },
  };
}
