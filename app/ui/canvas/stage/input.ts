// What pointer, keys, menu and files need of the page, and what an event is about.
import type { Point } from '../board/document.ts';
import type { Editor } from '../board/editor.ts';
import type { BoardStore } from '../board/store.ts';
import type { CardBoxes } from './card-boxes.ts';
import type { Drawing } from './drawing.tsx';
import type { CanvasView } from './view.ts';

export interface InputHost {
  store: BoardStore;
  editor: Editor;
  view: CanvasView;
  drawing: Drawing;
  cards: CardBoxes;
  /** A board is on show, and no action is running. */
  takesInput(): boolean;
  /** One action at a time; a failure becomes a notice. */
  run(work: () => unknown): void;
  toast(text: string): void;
  redraw(): void;
  placePanels(): void;
}

export interface BoardTarget {
  node: string;
  edge: string;
  /** The card with its whole group, or the cards of a frame. */
  members: string[];
}

export const pointOf = (event: MouseEvent): Point => ({ x: event.clientX, y: event.clientY });

export const closest = (target: EventTarget | null, selector: string): Element | null =>
  target instanceof Element ? target.closest(selector) : null;

export const isTyping = (target: EventTarget | null): boolean => closest(target, 'textarea, input, [contenteditable]') !== null;

export function targetOf(target: EventTarget | null, editor: Editor): BoardTarget {
  const idOf = (attribute: string) => closest(target, `[${attribute}]`)?.getAttribute(attribute) ?? '';
  const [node, group] = [idOf('data-node'), idOf('data-group')];
  const framed = editor.nodes.filter(({ groupId }) => groupId === group).map(({ id }) => id);
  return { node, edge: idOf('data-edge'), members: node ? editor.groupedSelection([node]) : framed };
}
