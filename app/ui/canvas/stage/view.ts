// Pan, zoom and grid. Moving the view draws no card anew: it only moves the layer that holds them.
import type { CanvasNode, Point, View } from '../board/document.ts';
import { type Box, centredView, clamp, fittingView, ZOOM } from '../board/geometry.ts';
import type { BoardStore } from '../board/store.ts';
import { elements } from '../page/elements.ts';

const COARSE_CELL = 250;
/** While the zoom changes the board is scaled as a picture; it is drawn sharp again after this rest. */
const SHARPEN_MS = 160;

export interface CanvasView {
  /** The world point under a point of the window. */
  world(screen: Point): Point;
  center(): Point;
  /** Shows another view without recording it: for the steps of a gesture. */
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
  boxOf(node: CanvasNode): Box;
  onMove(): void;
  onGrid(): void;
}

export function createView({ store, boxOf, onMove, onGrid }: ViewParts): CanvasView {
  const { viewport, world: layer, grid } = elements;
  const current = (): View => store.board?.view ?? { x: 0, y: 0, z: 1 };
  const bounds = () => viewport.getBoundingClientRect();
  let drawnZoom = 0;
  let sharpen: ReturnType<typeof setTimeout> | undefined;

  function world(screen: Point): Point {
    const { left, top } = bounds();
    const { x, y, z } = current();
    return { x: (screen.x - left - x) / z, y: (screen.y - top - y) / z };
  }

  function middle(share: number): Point {
    const { left, top, width, height } = bounds();
    return { x: left + width / 2, y: top + height * share };
  }

  function updateView(): void {
    const { x, y, z } = current();
    const cell = COARSE_CELL * z;
    const offset = (length: number) => (((length % cell) + cell) % cell) - cell;
    layer.style.transform = `translate3d(${x}px, ${y}px, 0) scale(${z})`;
    grid.style.transform = `translate(${offset(x)}px, ${offset(y)}px)`;
    grid.hidden = store.board?.grid === false;
    if (z !== drawnZoom) {
      drawnZoom = z;
      grid.style.setProperty('--cell', `${cell}px`);
      layer.style.willChange = 'transform';
      clearTimeout(sharpen);
      sharpen = setTimeout(() => layer.style.removeProperty('will-change'), SHARPEN_MS);
    }
    onMove();
  }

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
    updateView,
    get current() {
      return current();
    },
    center: () => world(middle(0.42)),
    zoom(factor, about = middle(0.5)) {
      const z = clamp(factor, ZOOM.least, ZOOM.most);
      const fixed = world(about);
      const { left, top } = bounds();
      change({ x: about.x - left - fixed.x * z, y: about.y - top - fixed.y * z, z });
    },
    panBy(right, down) {
      const { x, y, z } = current();
      change({ x: x + right, y: y + down, z });
    },
    fit: () => change(fittingView((store.board?.nodes ?? []).map(boxOf), bounds())),
    centerOn: node => change(centredView(boxOf(node), bounds())),
    toggleGrid() {
      if (store.board) store.board.grid = !store.board.grid;
      change(current());
      onGrid();
    },
  };
}
