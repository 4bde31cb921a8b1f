// The store of one project's draft. Every save compares the stored revision inside its own transaction, so two windows can never
// both build on the same one. Older versions of the page kept the draft in the key-value store: that copy is read and watched,
// but never written.
import { databases } from '../../../rules/databases.ts';
import { Failure } from '../../../rules/failure.ts';
import { serial } from '../../../rules/queue.ts';
import { objectOf } from '../../../rules/records.ts';
import { NOVEL_DRAFTS_CHANNEL } from '../../../rules/stored-keys.ts';
import { type Database, database } from '../../kit/database.ts';
import type { NovelScriptDraft } from '../core/types.ts';

/** Older drafts may lack any field. */
export type StoredDraft = Partial<NovelScriptDraft>;

interface DraftRow {
  value: StoredDraft;
  /** Of the current draft. */
  revision?: number;
  legacyRaw?: string | null;
  /** Of a restore point. */
  at?: number;
}

export interface RestorePoint {
  key: string;
  at: number;
  name: string;
}

export interface SaveOptions {
  /** Keeps a restore point in the same transaction: of `archiveValue`, or else of what is stored. */
  archiveCurrent?: boolean;
  archiveValue?: StoredDraft;
}

const CONFLICT = '另一窗口更新了此草稿，请刷新后继续';
const NOT_SAVED = '本机草稿保存失败，请保留窗口并导出内容';

const pointOf = (key: string, { at = 0, value }: DraftRow): RestorePoint => ({ key, at, name: value.name || '未命名' });

export class NovelDocument {
  /** Saves that are queued or running. */
  pending = 0;
  /** The first failure of a save. Every later save fails with it: what is in memory no longer builds on what is stored. */
  error: Error | null = null;
  restorePoints: RestorePoint[] = [];
  onConflict: () => void = () => {};

  private readonly inTurn = serial();
  private readonly channel = new BroadcastChannel(NOVEL_DRAFTS_CHANNEL);

  private constructor(
    private readonly store: Database<{ drafts: DraftRow }>,
    readonly key: string,
    /** The old copy as it was at opening. */
    readonly raw: string | null,
    public revision: number,
    /** What was last committed. */
    public value: StoredDraft,
  ) {
    this.channel.onmessage = ({ data }) => {
      const notice = objectOf(data);
      if (notice.key === key && notice.revision !== this.revision) this.onConflict();
    };
  }

  static async open(key: string): Promise<NovelDocument> {
    // A request is paid for right after its save, so a save counts only when it is on the disk.
    const store = database<{ drafts: DraftRow }>(databases.novelDrafts, { keepOpen: true, durable: true });
    const row = await store.run(['drafts'], 'readonly', tx => tx.get('drafts', key));
    const raw = localStorage.getItem(key);
    if (row && row.legacyRaw !== raw) throw new Failure('旧窗口修改过此草稿，请先导出旧窗口内容后再处理版本冲突。');
    const document = new NovelDocument(store, key, raw, row?.revision ?? 0, row?.value ?? (raw ? JSON.parse(raw) : {}));
    document.restorePoints = await document.listRestorePoints();
    return document;
  }

  private get pointPrefix(): string {
    return `${this.key}\u0000restore:`;
  }

  /** Newest first. Reads one draft at a time: they are large, and nothing removes them. */
  listRestorePoints(): Promise<RestorePoint[]> {
    return this.store.run(['drafts'], 'readonly', async tx => {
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
    const row = await this.store.run(['drafts'], 'readonly', tx => tx.get('drafts', key));
    if (!row) throw new Failure('恢复点不存在');
    return row.value;
  }

  /** The value is copied at once: later edits don't reach this save. */
  save(value: StoredDraft, options: SaveOptions = {}): Promise<void> {
    const copy = structuredClone(value);
    this.pending++;
    return this.inTurn(async () => {
      try {
        if (this.error) throw this.error;
        await this.commit(copy, options);
      } catch (error) {
        this.error ??= error instanceof Failure ? error : new Failure(NOT_SAVED, { cause: error });
        throw this.error;
      } finally {
        this.pending--;
      }
    });
  }

  async flush(): Promise<void> {
    while (this.pending) await this.inTurn(async () => {});
    if (this.error) throw this.error;
  }

  private async commit(value: StoredDraft, { archiveCurrent, archiveValue }: SaveOptions): Promise<void> {
    if (localStorage.getItem(this.key) !== this.raw) throw new Failure(CONFLICT);
    const point = await this.store.run(['drafts'], 'readwrite', async tx => {
      const row = await tx.get('drafts', this.key);
      if ((row?.revision ?? 0) !== this.revision) throw new Failure(CONFLICT);
      const archive = { at: Date.now(), value: archiveValue ?? row?.value ?? this.value };
      const archiveKey = this.pointPrefix + crypto.randomUUID();
      if (archiveCurrent) await tx.put('drafts', archive, archiveKey);
      await tx.put('drafts', { revision: this.revision + 1, legacyRaw: this.raw, value }, this.key);
      return archiveCurrent ? pointOf(archiveKey, archive) : null;
    });
    this.revision++;
    this.value = value;
    if (point) this.restorePoints.unshift(point);
    this.channel.postMessage({ key: this.key, revision: this.revision });
  }
}
