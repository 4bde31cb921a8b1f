// The open board, its media, and the account's stored boards. Writes run one after another. Each stores a copy of the board as it
// was when the write was requested. If a write fails, the board stays in memory, and the next write stores everything again.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { Failure } from '../../../rules/failure.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { abortedAs, database } from '../../kit/database.ts';
import { stored } from '../../kit/stored.ts';
import { type BoardSummary, boardInfo, type CanvasBoard, type CanvasNode, mediaIdsOf, newId } from './document.ts';
import { createCanvasImagePreviews, loadResultMedia, resultPreviewUrl } from './result-media.ts';

const SAVE_DELAY_MS = 350;

interface Rows {
  boards: { key: string; scope: string; document: CanvasBoard };
  media: { key: string; blob?: Blob };
}

interface BoardStoreOptions {
  /** The project whose boards the page shows. Empty for boards that were made before there were projects. */
  projectId: string;
  belongs(board: CanvasBoard): boolean;
  /** The status line or the list has changed. */
  onChange(): void;
  onSaveFailure(message: string): void;
}

/** A board with the files of its cards, by media id. */
export interface BoardContent {
  board: CanvasBoard;
  media: Map<string, Blob>;
}

export class BoardStore {
  owner = '';
  board: CanvasBoard | null = null;
  summaries: BoardSummary[] = [];
  status = '正在打开…';
  saveFailed = false;
  /** The sign-in has ended: changes are no longer recorded or saved. */
  ended = false;
  /** The id of the board that is being deleted: it must not be written again. */
  deleting = '';
  readonly previews = createCanvasImagePreviews();

  // A job's id must be on the disk before its paid request is sent.
  private readonly db = database<Rows>(databases.creativeCanvas, { keepOpen: true, durable: true });
  private media = new Map<string, Blob>();
  /** The media that is already stored. It isn't written again, because the content of a media id never changes. */
  private readonly storedMedia = new Set<string>();
  private readonly addresses = new Map<string, string>();
  private revision = 0;
  private savedRevision = 0;
  private timer?: ReturnType<typeof setTimeout>;
  private lastWrite: Promise<void> = Promise.resolve();

  constructor(private readonly options: BoardStoreOptions) {}

  get unsaved(): boolean {
    return this.revision !== this.savedRevision;
  }

  async connect(owner: string): Promise<void> {
    this.owner = owner;
    const records = await this.db.run(['boards'], 'readonly', tx => tx.all('boards'));
    const own = records.filter(({ scope, document }) => scope === this.scope && this.options.belongs(document));
    this.summaries = own.map(({ document }) => boardInfo(document));
  }

  /** Returns true if this board object is still the open one and the sign-in hasn't ended. */
  holds(board: CanvasBoard): boolean {
    return !this.ended && this.board === board;
  }

  node(id: string): CanvasNode | undefined {
    return this.board?.nodes.find(node => node.id === id);
  }

  fresh(): CanvasBoard {
    const { projectId } = this.options;
    const name = `无限画布 ${this.summaries.length + 1}`;
    return {
      version: 1,
      id: newId(),
      projectId,
      name,
      updatedAt: Date.now(),
      view: { x: 0, y: 0, z: 1 },
      grid: true,
      nodes: [],
      edges: [],
    };
  }

  /** Returns the same object if the board is open already, so that its jobs can continue. */
  async read(id: string): Promise<BoardContent> {
    if (this.board?.id === id) return { board: this.board, media: new Map(this.media) };
    return this.db.run(['boards', 'media'], 'readonly', async tx => {
      const board = (await tx.get('boards', this.key(id)))?.document;
      if (!board || !this.options.belongs(board)) throw new Failure('这张画布不存在或不属于当前账号');
      const media = new Map<string, Blob>();
      const readMedia = async (asset: string) => {
        const blob = (await tx.get('media', this.key(asset)))?.blob;
        if (!blob) return;
        media.set(asset, blob);
        this.storedMedia.add(asset);
      };
      await Promise.all(mediaIdsOf(board.nodes).map(readMedia));
      return { board, media };
    });
  }

  /** Makes this the open board. The caller has saved the previous board, and saves this one right afterwards. */
  adopt({ board, media }: BoardContent): void {
    if (board !== this.board) this.close();
    this.board = board;
    this.media = media;
    this.status = '保存中…';
    stored(storedKeys.lastCanvas(this.owner)).set(board.id);
  }

  /** Jobs set `background` for their own changes, so that the status line doesn't change. */
  markChanged({ background = false } = {}): void {
    if (this.ended) return;
    this.revision++;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.saveQuietly(), SAVE_DELAY_MS);
    if (!background && !this.saveFailed) this.show('保存中…');
  }

  save(): Promise<void> {
    clearTimeout(this.timer);
    const { board, revision } = this;
    if (!board || this.ended || this.deleting === board.id) return this.lastWrite;
    board.updatedAt = Date.now();
    const snapshot = structuredClone(board);
    const { media } = this;
    this.lastWrite = this.settled()
      .then(() => this.writeDocument(snapshot, media))
      .then(
        () => this.written(board, snapshot, revision),
        cause => {
          this.saveFailed = true;
          this.show('保存失败 · 请导出备份');
          // The database's own error message isn't meant for users.
          const failure = new Failure('本机保存失败，请导出备份并检查磁盘空间。', { cause });
          this.options.onSaveFailure(failure.message);
          throw failure;
        },
      );
    this.lastWrite.catch(() => {});
    return this.lastWrite;
  }

  /** For callers that don't wait. The status line and a notice report a failure. */
  saveQuietly(): void {
    this.save().catch(() => {});
  }

  /** Resolves when the last write has ended, whether it succeeded or failed. */
  settled(): Promise<void> {
    return this.lastWrite.catch(() => {});
  }

  async delete(id: string): Promise<void> {
    this.deleting = id;
    try {
      await this.settled();
      if (this.ended) return;
      await this.db.run(['boards'], 'readwrite', tx => tx.delete('boards', this.key(id))).catch(abortedAs('删除失败，请重试'));
      if (this.board?.id === id) this.close();
      const last = stored(storedKeys.lastCanvas(this.owner));
      if (last.get() === id) last.remove();
      this.summaries = this.summaries.filter(summary => summary.id !== id);
    } finally {
      this.deleting = '';
    }
  }

  /** Closes the board because the sign-in has ended. A write that was already requested still completes. */
  end(): void {
    if (this.unsaved) this.saveQuietly();
    this.ended = true;
    this.close();
  }

  /** Keeps the file for the board and returns its media id. */
  addMedia(file: Blob): string {
    const id = newId();
    this.media.set(id, file);
    return id;
  }

  getMedia(id: string | undefined): Blob | undefined {
    return this.media.get(id ?? '');
  }

  /** An address that shows the card's media; empty when there is none. */
  mediaURL(node: CanvasNode): string {
    if (!node.asset) return '';
    const file = this.media.get(node.asset);
    if (!file) return resultPreviewUrl(node);
    const address = this.addresses.get(node.asset) ?? URL.createObjectURL(file);
    this.addresses.set(node.asset, address);
    return address;
  }

  /** Returns the card's whole file, from memory or from the cloud, or undefined if the card has no media. */
  async loadMedia(node: CanvasNode): Promise<Blob | undefined> {
    const { board, owner } = this;
    const { id, asset, resultUrl } = node;
    if (!board || !asset) return undefined;
    const current = () => this.holds(board) && this.node(id)?.asset === asset && this.node(id)?.resultUrl === resultUrl;
    return this.media.get(asset) ?? loadResultMedia(node, { owner, current });
  }

  private get scope(): string {
    return `account:${encodeURIComponent(this.owner)}`;
  }

  private key(id: string): string {
    return recordKeys.canvas(this.owner, id);
  }

  private show(status: string): void {
    if (status === this.status) return;
    this.status = status;
    this.options.onChange();
  }

  private async writeDocument(document: CanvasBoard, media: ReadonlyMap<string, Blob>): Promise<void> {
    const unstored = mediaIdsOf(document.nodes).filter(id => media.has(id) && !this.storedMedia.has(id));
    const write = this.db.run(['boards', 'media'], 'readwrite', async tx => {
      await tx.put('boards', { key: this.key(document.id), scope: this.scope, document });
      await Promise.all(unstored.map(id => tx.put('media', { key: this.key(id), blob: media.get(id) })));
    });
    await write.catch(abortedAs('保存已中断'));
    for (const id of unstored) this.storedMedia.add(id);
  }

  private written(board: CanvasBoard, snapshot: CanvasBoard, revision: number): void {
    if (this.ended) return;
    if (this.board === board) {
      this.savedRevision = revision;
      this.saveFailed = false;
      if (!this.unsaved) this.status = '已保存到本机';
    }
    const index = this.summaries.findIndex(({ id }) => id === board.id);
    this.summaries[index < 0 ? this.summaries.length : index] = boardInfo(snapshot);
    this.options.onChange();
  }

  private close(): void {
    clearTimeout(this.timer);
    this.board = null;
    this.revision = 0;
    this.savedRevision = 0;
    this.previews.reset();
    for (const address of this.addresses.values()) URL.revokeObjectURL(address);
    this.addresses.clear();
    // Start a new map, because a write that is still waiting reads the old one.
    this.media = new Map();
  }
}
