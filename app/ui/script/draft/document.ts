// Stores one project's draft, with revisions and restore points. Only one save runs at a time. Older versions of the page kept
// the draft in localStorage. That copy is read and watched, but never written.
import { Failure } from '../../../rules/failure.ts';
import { pageFiles } from '../../../rules/page-files.ts';
import { serial } from '../../../rules/queue.ts';
import { isObject, objectOf } from '../../../rules/records.ts';
import { NOVEL_DRAFTS_CHANNEL } from '../../../rules/stored-keys.ts';
import type { NovelScriptDraft, StudioEpisode } from '../core/types.ts';
import {
  type Commit,
  type CommitOutcome,
  commitDraft,
  type DraftRow,
  type Drafts,
  openDrafts,
  type StoredDraft,
  withEpisode,
} from './commit.ts';

export interface RestorePoint {
  key: string;
  at: number;
  name: string;
}

export interface SaveOptions {
  /** Also saves a restore point in the same transaction: `archiveValue`, or else the stored draft. */
  archiveCurrent?: boolean;
  archiveValue?: StoredDraft;
}

const CONFLICT = '另一窗口更新了此草稿，请刷新后继续';
const NOT_SAVED = '本机草稿保存失败，请保留窗口并导出内容';

const pointOf = (key: string, { at = 0, value }: DraftRow): RestorePoint => ({ key, at, name: value.name || '未命名' });

/** A deep copy that shares the texts, which are nearly all of a draft and can't change. */
function snapshot<T>(value: T): T {
  if (Array.isArray(value)) return value.map(snapshot) as T;
  if (!isObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, snapshot(inner)])) as T;
}

export class NovelDocument {
  /** Saves that are queued or running. */
  pending = 0;
  /** The first error of a save. All later saves fail with it, because the stored draft no longer matches the one in memory. */
  error: Error | null = null;
  restorePoints: RestorePoint[] = [];
  onConflict: () => void = () => {};

  private readonly inTurn = serial();
  private readonly channel = new BroadcastChannel(NOVEL_DRAFTS_CHANNEL);
  /** What will be stored when all queued saves are done. Undefined while nothing is stored. */
  private queued: StoredDraft | undefined;
  /** Null if the worker has failed to start. */
  private worker: Worker | null | undefined;

  private constructor(
    private readonly drafts: Drafts,
    readonly key: string,
    /** The older version's copy, as it was when the document was opened. */
    readonly raw: string | null,
    public revision: number,
    /** The draft as it was last saved. */
    public value: StoredDraft,
  ) {
    if (revision) this.queued = value;
    this.channel.onmessage = ({ data }) => {
      const notice = objectOf(data);
      if (notice.key === key && notice.revision !== this.revision) this.onConflict();
    };
  }

  static async open(key: string): Promise<NovelDocument> {
    const drafts = openDrafts();
    const row = await drafts.run(['drafts'], 'readonly', tx => tx.get('drafts', key));
    const raw = localStorage.getItem(key);
    if (row && row.legacyRaw !== raw) throw new Failure('旧窗口修改过此草稿，请先导出旧窗口内容后再处理版本冲突。');
    const document = new NovelDocument(drafts, key, raw, row?.revision ?? 0, row?.value ?? (raw ? JSON.parse(raw) : {}));
    document.restorePoints = await document.listRestorePoints();
    return document;
  }

  private get pointPrefix(): string {
    return `${this.key}\u0000restore:`;
  }

  /** Newest first. Reads one draft at a time, because restore points are large and never deleted. */
  listRestorePoints(): Promise<RestorePoint[]> {
    return this.drafts.run(['drafts'], 'readonly', async tx => {
      const points: RestorePoint[] = [];
      for (const key of await tx.keys('drafts', IDBKeyRange.bound(this.pointPrefix, `${this.pointPrefix}\uffff`))) {
        const row = await tx.get('drafts', key);
        if (row) points.push(pointOf(String(key), row));
      }
      return points.sort((a, b) => b.at - a.at);
    });
  }

  async readRestorePoint(key: string): Promise<StoredDraft> {
    if (!key.startsWith(this.pointPrefix)) throw new Failure('恢复点不属于当前项目');
    const row = await this.drafts.run(['drafts'], 'readonly', tx => tx.get('drafts', key));
    if (!row) throw new Failure('恢复点不存在');
    return row.value;
  }

  /** Copies the draft immediately, so that later edits don't change this save. */
  save(draft: StoredDraft, { archiveCurrent, archiveValue }: SaveOptions = {}): Promise<void> {
    const value = snapshot(draft);
    return this.enqueue(value, async base => {
      const row = { at: Date.now(), value: archiveValue ?? this.value };
      const restorePoint = archiveCurrent ? { key: this.pointPrefix + crypto.randomUUID(), row } : undefined;
      const outcome = await commitDraft(this.drafts, { ...base, change: { value }, restorePoint });
      if (restorePoint && outcome === 'saved') this.restorePoints.unshift(pointOf(restorePoint.key, row));
      return outcome;
    });
  }

  /** Like `save`, for when the user has typed only in this episode. Copying one episode is fast even in a large draft. */
  saveTyped(draft: NovelScriptDraft, episode: StudioEpisode): Promise<void> {
    if (this.queued?.episodes?.[draft.episodes.indexOf(episode)]?.id !== episode.id) return this.save(draft);
    const { id, title, script, adaptation } = episode;
    const change = snapshot({ episode: { id, title, script, ...(adaptation && { adaptation }) }, selected: draft.selected });
    return this.enqueue(withEpisode(this.queued, change), base => this.commitInWorker({ ...base, change }));
  }

  async flush(): Promise<void> {
    while (this.pending) await this.inTurn(async () => {});
    if (this.error) throw this.error;
  }

  private enqueue(value: StoredDraft, commit: (base: Omit<Commit, 'change'>) => Promise<CommitOutcome>): Promise<void> {
    this.queued = value;
    this.pending++;
    return this.inTurn(async () => {
      try {
        if (this.error) throw this.error;
        const { key, revision, raw } = this;
        const outcome = localStorage.getItem(key) === raw ? await commit({ key, revision, legacyRaw: raw }) : 'conflict';
        if (outcome !== 'saved') throw new Failure(outcome === 'conflict' ? CONFLICT : NOT_SAVED);
        this.revision++;
        this.value = value;
        this.channel.postMessage({ key, revision: this.revision });
      } catch (error) {
        this.error ??= error instanceof Failure ? error : new Failure(NOT_SAVED, { cause: error });
        throw this.error;
      } finally {
        this.pending--;
      }
    });
  }

  private commitInWorker(commit: Commit): Promise<CommitOutcome> {
    if (this.worker === null) return commitDraft(this.drafts, commit);
    const worker = (this.worker ??= new Worker(`/${pageFiles.novelDraftWorker}`, { type: 'module' }));
    return new Promise(resolve => {
      worker.onmessage = ({ data }: MessageEvent<CommitOutcome>) => resolve(data);
      worker.onerror = () => {
        this.worker = null;
        resolve(commitDraft(this.drafts, commit));
      };
      worker.postMessage(commit);
    });
  }
}
