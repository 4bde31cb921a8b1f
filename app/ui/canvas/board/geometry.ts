// Calculates places and sizes on a board, in pixels at a zoom of 100%.
import type { CanvasNode, Point, View } from './document.ts';

export interface Size {
  width: number;
  height: number;
}

export type Box = Point & Size;

export const ZOOM = { least: 0.2, most: 2, step: 1.2 };
/** The height of a card that isn't drawn yet. */
export const ASSUMED_HEIGHT = 240;

const NEW_CARD_GRID = { count: 1000, columns: 4, step: 470, width: 450 };

export const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(most, value));

export const widthOf = (node: Pick<CanvasNode, 'type'>): number => (node.type === 'video' ? 420 : 340);

export const overlaps = (a: Box, b: Box): boolean =>
  a.x < b.x + b.width && a.x + a.width > b.x && a.y < b.y + b.height && a.y + a.height > b.y;

export const contains = (outer: Box, inner: Box): boolean =>
  outer.x <= inner.x &&
  outer.y <= inner.y &&
  outer.x + outer.width >= inner.x + inner.width &&
  outer.y + outer.height >= inner.y + inner.height;

export function boundsOf(boxes: readonly Box[]): Box {
  const x = Math.min(...boxes.map(box => box.x));
  const y = Math.min(...boxes.map(box => box.y));
  const right = Math.max(...boxes.map(box => box.x + box.width));
  const bottom = Math.max(...boxes.map(box => box.y + box.height));
  return { x, y, width: right - x, height: bottom - y };
}

export const boxBetween = (a: Point, b: Point): Box => boundsOf([a, b].map(({ x, y }) => ({ x, y, width: 0, height: 0 })));

/** The first free place for a new card of this height, searched in rows of four that start near the point. */
export function placement(cards: readonly Box[], point: Point, height: number): Point {
  const start = { x: point.x - 170, y: point.y - 100 };
  const taken = cards.map(card => ({ ...card, width: card.width + 30, height: card.height + 20 }));
  for (let index = 0; index < NEW_CARD_GRID.count; index++) {
    const x = start.x + (index % NEW_CARD_GRID.columns) * NEW_CARD_GRID.step;
    const y = start.y + Math.floor(index / NEW_CARD_GRID.columns) * (height + 40);
    const room = { x, y, width: NEW_CARD_GRID.width, height: height + 20 };
    if (!taken.some(card => overlaps(room, card))) return { x, y };
  }
  return { x: start.x + cards.length * 320, y: start.y };
}

export const outPort = (card: Box): Point => ({ x: card.x + card.width, y: card.y + card.height / 2 });
export const inPort = (card: Box): Point => ({ x: card.x, y: card.y + card.height / 2 });

export function linkPath(start: Point, end: Point): string {
  const reach = Math.max(70, 0.45 * Math.abs(end.x - start.x));
  return `M${start.x} ${start.y}C${start.x + reach} ${start.y} ${end.x - reach} ${end.y} ${end.x} ${end.y}`;
}

/** The frame around a group, with space for its title above the cards. */
export function groupFrame(members: readonly Box[]): Box {
  const { x, y, width, height } = boundsOf(members);
  return { x: x - 24, y: y - 60, width: width + 48, height: height + 84 };
}

/** The part of the board in view, with a margin on each side: 0.5 adds half of the viewport's size. */
export function seenArea({ x, y, z }: View, { width, height }: Size, margin: number): Box {
  const grown = 1 + 2 * margin;
  return {
    x: (-x - width * margin) / z,
    y: (-y - height * margin) / z,
    width: (width * grown) / z,
    height: (height * grown) / z,
  };
}

export function gridLines({ width, height }: Size, cell: number): string {
  let path = '';
  for (let x = 0; x < width; x += cell) path += `M${x} 0V${height}`;
  for (let y = 0; y < height; y += cell) path += `M0 ${y}H${width}`;
  return path;
}

/** Centres all cards between the bars above and below, and zooms so that they fit, if the limits of the zoom allow it. */
export function fittingView(cards: readonly Box[], viewport: Size): View {
  if (!cards.length) return { x: 0, y: 0, z: 1 };
  const all = boundsOf(cards);
  const area = { width: Math.max(100, viewport.width - 100), height: Math.max(100, viewport.height - 250) };
  const z = clamp(Math.min(area.width / all.width, area.height / all.height), ZOOM.least, 1.2);
  return { x: (viewport.width - all.width * z) / 2 - all.x * z, y: 90 + (area.height - all.height * z) / 2 - all.y * z, z };
}

/** The view that shows one card, with space for its settings below. */
export function centredView(card: Box, viewport: Size): View {
  const z = clamp(Math.min((viewport.width - 60) / card.width, (viewport.height - 440) / card.height), 0.4, 1);
  const top = Math.max(120, (viewport.height - 340 - card.height * z) / 2);
  return { x: viewport.width / 2 - (card.x + card.width / 2) * z, y: top - card.y * z, z };
}
