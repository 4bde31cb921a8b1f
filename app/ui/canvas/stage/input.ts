// Shared by the code for pointer, keys, menu and files: what it needs from the page, and which card, link or group an event hit.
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
  /** True if a board is shown and no action is running. */
  takesInput(): boolean;
  /** Runs an action, but ignores the call while another action is running. Shows a failure as a notice. */
  run(work: () => unknown): void;
  toast(text: string): void;
  redraw(): void;
  placePanels(): void;
}

export interface BoardTarget {
  node: string;
  edge: string;
  /** The pressed card with its whole group, or all cards of the pressed group frame. */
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
