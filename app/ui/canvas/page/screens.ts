// Opens, imports, exports and deletes boards, and shows the list of boards. The page's address contains the open board's id.
import { Failure } from '../../../rules/failure.ts';
import { createGrowingFile } from '../../kit/media/save-file.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { copyWithMedia, exportBoard, importBoard } from '../board/board-file.ts';
import type { Editor } from '../board/editor.ts';
import type { BoardContent, BoardStore } from '../board/store.ts';
import type { Jobs } from '../jobs/index.ts';
import type { CanvasView } from '../stage/view.ts';
import { elements } from './elements.ts';

interface ScreenParts {
  store: BoardStore;
  editor: Editor;
  jobs: Jobs;
  view: CanvasView;
  stopPlaying(): void;
  redraw(): void;
  toast(text: string): void;
  /** Shows a failure of work that an action has started and doesn't wait for. */
  report(error: unknown): void;
}

export interface Screens {
  readonly isLibrary: boolean;
  showLibrary(): Promise<void>;
  /** Opens a new board if no id is given. */
  openBoard(id?: string): Promise<void>;
  deleteBoard(id: string): Promise<void>;
  rename(name: string): void;
  exportFile(): Promise<void>;
  importFile(file: File): Promise<void>;
}

export const boardInAddress = (): string => new URLSearchParams(location.hash.slice(1)).get('board') ?? '';

export function createScreens({ store, editor, jobs, view, stopPlaying, redraw, toast, report }: ScreenParts): Screens {
  let isLibrary = true;
  /** The ids of the boards whose files are being saved. */
  const exporting = new Set<string>();

  function show(boardId: string, title: string): void {
    stopPlaying();
    isLibrary = !boardId;
    elements.app.classList.toggle('library-open', isLibrary);
    document.title = title;
    if (boardInAddress() !== boardId)
      history.pushState(null, '', location.pathname + location.search + (boardId && `#board=${boardId}`));
    redraw();
    // The pressed button has disappeared, and the keyboard focus with it.
    if (boardId && document.hasFocus()) elements.viewport.focus({ preventScroll: true });
  }

  function showBoard(content: BoardContent): void {
    store.adopt(content);
    editor.reset();
    show(content.board.id, `${content.board.name} · 画布`);
    view.updateView();
  }

  /** The order of a card whose references are still being uploaded would be lost with its board. */
  function assertMayLeave(): void {
    if (jobs.isPreparing()) throw new Failure('有卡片正在准备生成，请稍候再打开其他画布。');
  }

  async function saveExport(content: BoardContent): Promise<void> {
    const saved = await exportBoard(content, createGrowingFile);
    if (!saved || store.ended) return;
    toast(
      saved.importable ? '已发起画布导出' : '已发起画布导出，但文件超过导入上限，无法再导入画布；请另存素材原件后再删除画布。',
    );
  }

  return {
    get isLibrary() {
      return isLibrary;
    },
    async showLibrary() {
      await store.save();
      show('', '我的画布 · Rezove DA');
    },
    async openBoard(id) {
      if (id !== store.board?.id) assertMayLeave();
      await store.save();
      const content = id ? await store.read(id) : { board: store.fresh(), media: new Map() };
      if (store.ended) return;
      showBoard(content);
      await store.save().finally(jobs.resume);
    },
    async deleteBoard(id) {
      const summary = store.summaries.find(one => one.id === id);
      if (!summary || !isLibrary) return;
      const agreed = await siteConfirm({
        title: '删除这张画布？',
        description: `将删除「${summary.name}」及其中的节点和连线。`,
        note: '删除后无法恢复。需要保留时，请先打开画布导出备份。',
        confirmText: '删除画布',
      });
      if (!agreed || store.ended) return;
      await store.delete(id);
      if (store.ended) return;
      if (!store.board) editor.reset();
      redraw();
      toast('画布已删除');
      elements.library.querySelector<HTMLElement>('.open-board, #libraryEmpty button')?.focus();
    },
    rename(name) {
      if (!store.board) return;
      store.board.name = name.trim() || '未命名画布';
      document.title = `${store.board.name} · 画布`;
      store.markChanged();
    },
    async exportFile() {
      if (!store.board) return;
      const { id } = store.board;
      if (exporting.has(id)) return toast('这张画布正在导出，请等文件保存完成后再导出。');
      const content = await copyWithMedia(store.board, node => store.loadMedia(node));
      // Don't wait for the file: while the user chooses its folder, the board takes input and receives results.
      exporting.add(id);
      saveExport(content)
        .catch(report)
        .finally(() => exporting.delete(id));
    },
    async importFile(file) {
      assertMayLeave();
      const content = await importBoard(file, store.fresh());
      await store.save();
      if (store.ended) return;
      showBoard(content);
      view.fit();
      await store.save();
      toast('画布已导入为独立副本');
    },
  };
}
