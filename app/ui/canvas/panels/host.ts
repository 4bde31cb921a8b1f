// What the page hands to the panels of a card.
import type { CanvasNode } from '../board/document.ts';
import type { Editor } from '../board/editor.ts';
import type { BoardStore } from '../board/store.ts';
import type { Jobs } from '../jobs/index.ts';
import type { ReversePrompt } from '../jobs/reverse-prompt.tsx';
import type { CardBoxes } from '../stage/card-boxes.ts';
import type { CanvasView } from '../stage/view.ts';

export interface CanvasPanelHost {
  store: BoardStore;
  editor: Editor;
  jobs: Jobs;
  cards: CardBoxes;
  view: CanvasView;
  reverse: ReversePrompt;
  canShareProject(): boolean;
  exportProjectNode(node: CanvasNode): Promise<void>;
  /** True while no panel may show: the library or the context menu is open, or the user is drawing a link to a card. */
  isSuspended(): boolean;
  run(work: () => unknown): void;
  toast(text: string): void;
  /** Shows a failure of work that an action has started and doesn't wait for. */
  report(error: unknown): void;
  redraw(): void;
}
