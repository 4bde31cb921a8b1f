// The project in the page's address: which boards belong to it, and what a board exchanges with the project's library.
import { Failure } from '../../../rules/failure.ts';
import {
  checkProject,
  pickProjectMedia,
  projectMediaFile,
  saveProjectMedia,
  sendScript,
} from '../../kit/assets/project-exchange.tsx';
import { openPage, workspace } from '../../kit/page/frame-client.ts';
import { enterProject, readAccount } from '../../kit/projects/project-page.ts';
import { RequestFailure } from '../../kit/request.ts';
import { type CanvasBoard, type CanvasNode, isMediaType, KINDS } from '../board/document.ts';
import type { Editor } from '../board/editor.ts';
import type { BoardStore } from '../board/store.ts';

/**
 * Read once when the module loads, so the project stays the same for as long as the page lives.
 */
const query = new URLSearchParams(location.search);

export const PROJECT_ID = query.get('project') ?? '';
/** True for the page that shows boards without a project, and the boards of all projects except canvas projects. */
const IS_LEGACY = query.get('legacy') === '1';

const projects = () => window.DaveduProjects;
/**
 * With an id in the address this is also true while no current project is known, since an
 * undefined kind differs from 'canvas'.
 */
const isCreativeProject = () => PROJECT_ID !== '' && projects()?.current()?.projectKind !== 'canvas';

export const canShareProject = (): boolean => isCreativeProject() && !IS_LEGACY;
export const libraryTitle = (): string => (PROJECT_ID ? (projects()?.current()?.name ?? '') : '保留的旧画布');
export const homeAddress = (): string =>
  isCreativeProject() ? `/?project=${encodeURIComponent(PROJECT_ID)}#home` : '/#projects';

/**
 * With a project in the address, only an exact match counts. Without one, a board counts if it has
 * no project or if its project is listed and isn't a canvas project. A board whose project isn't
 * in the list is left out.
 */
export function belongs({ projectId }: CanvasBoard): boolean {
  if (PROJECT_ID) return projectId === PROJECT_ID;
  const known = projects()?.list() ?? [];
  return !projectId || known.some(({ id, projectKind }) => id === projectId && projectKind !== 'canvas');
}

/** Tells the workspace and the library who is signed in. Returns the account. */
export async function enter(): Promise<string> {
  // A refused request counts as not signed in and leads to the message below. A network error is
  // passed on, so that the user isn't told to sign in when the connection failed.
  const owner = await readAccount().catch(error => {
    if (error instanceof RequestFailure && error.code !== 'desktop_network_error') return '';
    throw error;
  });
  if (!owner) throw new Failure('请先登录，再打开画布');
  workspace()?.setOwner(owner);
  if (PROJECT_ID) await enterProject(owner, PROJECT_ID);
  else if (IS_LEGACY) {
    window.rozudovuLibrary?.setOwner(owner);
    await projects()?.ready();
  } else {
    // The throw is needed as well: it keeps `startCanvasPage` from connecting the store while the
    // other page opens.
    openPage('/#projects');
    throw new Failure('请先选择项目');
  }
  return owner;
}

/**
 * The address, the open board and the workspace must all name the same project, as each can differ
 * from the others.
 */
export function assertProject({ board }: BoardStore): void {
  if (!PROJECT_ID || board?.projectId !== PROJECT_ID || projects()?.id() !== PROJECT_ID)
    throw new Failure('请先在项目内导入这张画布，再开始生成');
  projects()?.requireCurrent();
}

export interface ProjectTransfers {
  importProjectAsset(): Promise<void>;
  exportProjectNode(node: CanvasNode): Promise<void>;
}

export function createProjectTransfers(store: BoardStore, editor: Editor, toast: (text: string) => void): ProjectTransfers {
  // Notes the owner and board at the start, because either may change while a transfer waits.
  // `isOpen` later asks about that same board, not whichever is open by then.
  function begin() {
    assertProject(store);
    const { owner, board } = store;
    checkProject(owner, PROJECT_ID);
    return { owner, boardId: board?.id, isOpen: () => board !== null && store.holds(board) };
  }

  return {
    async importProjectAsset() {
      const { owner, isOpen } = begin();
      const asset = await pickProjectMedia(owner, PROJECT_ID, { includeVideo: true });
      // Nothing was picked, so the action ends without a message.
      if (!asset) return;
      const file = await projectMediaFile(owner, PROJECT_ID, asset);
      // Picking and loading take time, and `importMedia` works on the editor's present board.
      // Without this test the file could land on another one.
      if (!isOpen()) throw new Failure('画布或登录已变化，请重新选择素材');
      assertProject(store);
      await editor.importMedia([file]);
      toast('已加入画布，原项目素材保留');
    },
    async exportProjectNode(node) {
      const { owner, boardId, isOpen } = begin();
      const { id, type, name, asset, text = '', prompt = '' } = node;
      // Text is sent as a script and needs no media, so it skips the checks below.
      if (type === 'text') return sendScript({ owner, projectId: PROJECT_ID, text, name: name || '画布文字' });
      const blob = isMediaType(type) && (await store.loadMedia(node));
      if (!blob) throw new Failure('请先上传或生成素材');
      // The asset noted above is compared with the card's present one, so a card that was deleted
      // or given other media meanwhile counts as changed.
      const isUnchanged = () => isOpen() && store.node(id)?.asset === asset;
      if (!isUnchanged()) throw new Failure('画布素材已变化，请重新选择');
      // The id is the same each time, so saving this media again makes no second entry in the library.
      await saveProjectMedia({
        owner,
        projectId: PROJECT_ID,
        blob,
        name: name || KINDS[type],
        id: `canvas-${boardId}-${asset}`,
        prompt,
      });
      // The media is already stored by now. If the card has changed since, only the message is
      // left out.
      if (isUnchanged()) toast('已存入项目素材库，可在生成视频中选择使用');
    },
  };
}
