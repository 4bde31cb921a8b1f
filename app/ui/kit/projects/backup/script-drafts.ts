// The script and the extracted assets of a project, or of one of its episodes, kept on this computer. Every write checks the
// revision that it is based on, so two windows never overwrite each other's changes unnoticed.
// No screen edits these drafts. Backups save and restore them.
import { databases, recordKeys } from '../../../../rules/databases.ts';
import { Failure } from '../../../../rules/failure.ts';
import { isObject, type JsonObject, objectOf, stringOf } from '../../../../rules/records.ts';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { abortedAs, database } from '../../database.ts';
import { stored } from '../../stored.ts';
import { workflowRequest } from '../../workflow/documents.ts';

export interface LocalScriptDraftRecord {
  key: string;
  revision: number;
  value: JsonObject | null;
  /** The project's name. */
  name: string;
}

type DraftStatus = 'pending' | 'saving' | 'saved' | 'conflict' | 'error';

const db = database<{ drafts: LocalScriptDraftRecord }>(databases.scriptDrafts, { keepOpen: true, durable: true });

/** An entry that can't be read counts as missing. */
function storedObject(key: string): JsonObject | undefined {
  try {
    return objectOf(JSON.parse(stored(key).get()));
  } catch {
    return undefined;
  }
}

export class LocalScriptDraft {
  readonly key: string;
  revision = 0;
  value: JsonObject | null = null;
  loaded = false;
  /** Another window has changed the draft, so this object accepts no more changes. */
  blocked = false;
  remote: JsonObject;
  private synced = 'null';
  private running: Promise<void> | null = null;

  constructor(
    readonly owner: string,
    readonly projectId: string,
    readonly scopeId: string,
    private readonly onStatus: (status: DraftStatus, error?: unknown) => void = () => {},
  ) {
    this.key = recordKeys.scriptDraft(owner, projectId, scopeId);
    this.remote = { project: { name: projectId } };
  }

  /** Finds a copy outside this database. Some copies hold the whole project's script; an episode skips those. */
  private async olderCopy(): Promise<JsonObject | undefined> {
    const { owner, projectId, scopeId } = this;
    const episodeText = storedObject(storedKeys.workflowStoryboard(owner, scopeId))?.text;
    const fits = (copy: unknown): copy is JsonObject =>
      isObject(copy) && (scopeId === projectId || (Boolean(episodeText) && copy.text === episodeText));
    const mirror = storedObject(storedKeys.workflowDraft(owner, projectId));
    const copies = [
      storedObject(storedKeys.projectScriptAssets(owner, projectId)),
      mirror?.value,
      objectOf(mirror?.pending).value,
    ];
    const local = copies.find(fits);
    if (local) return local;
    try {
      this.remote = objectOf(await workflowRequest(`/${encodeURIComponent(projectId)}/draft`, { owner }));
    } catch (error) {
      if (error instanceof Failure && (error.status === 401 || error.status === 403)) throw error;
    }
    return [this.remote.value].find(fits);
  }

  async load(): Promise<JsonObject | null> {
    const record = await db.run(['drafts'], 'readonly', tx => tx.get('drafts', this.key));
    if (record) {
      this.revision = record.revision;
      this.remote = { project: { name: record.name } };
      this.synced = JSON.stringify(record.value ?? null);
    }
    this.value = (record ? record.value : await this.olderCopy()) ?? null;
    this.loaded = true;
    await this.flush();
    return structuredClone(this.value);
  }

  check(): void {
    if (!this.loaded || this.blocked) throw new Failure('本地草稿已被另一页面更新，请刷新后继续。');
  }

  stage(value: JsonObject | null): void {
    this.check();
    this.value = structuredClone(value);
    this.onStatus('pending');
    // `onStatus` has already reported the failure.
    this.flush().catch(() => {});
  }

  async flush(): Promise<void> {
    while (this.running) await this.running;
    this.running = this.writeAll().finally(() => {
      this.running = null;
    });
    await this.running;
  }

  private async writeAll(): Promise<void> {
    try {
      while (JSON.stringify(this.value) !== this.synced) await this.write();
    } catch (error) {
      this.onStatus(this.blocked ? 'conflict' : 'error', error);
      throw error;
    }
    this.onStatus('saved');
  }

  private async write(): Promise<void> {
    this.check();
    const { key, revision, value } = this;
    const name = stringOf(objectOf(this.remote.project).name) || this.projectId;
    this.onStatus('saving');
    const written = db.run(['drafts'], 'readwrite', async tx => {
      this.blocked = ((await tx.get('drafts', key))?.revision ?? 0) !== revision;
      if (this.blocked) throw new Failure('另一页面已保存此项目的本地草稿，请刷新读取最新内容。');
      await tx.put('drafts', { key, revision: revision + 1, value, name });
    });
    await written.catch(abortedAs('本地草稿保存失败'));
    this.revision = revision + 1;
    this.synced = JSON.stringify(value);
  }
}

/** The drafts of the project and of all its episodes. */
export function captureLocalScriptDrafts(owner: string, projectId: string): Promise<LocalScriptDraftRecord[]> {
  const beginning = `${JSON.stringify([owner, projectId]).slice(0, -1)},`;
  return db.run(['drafts'], 'readonly', tx => tx.all('drafts', IDBKeyRange.bound(beginning, `${beginning}\uffff`)));
}

/** Restores all records or none, and can safely be repeated. `expected` holds the records as they were captured before. */
export async function restoreLocalScriptDrafts(
  records: readonly LocalScriptDraftRecord[],
  expected: readonly LocalScriptDraftRecord[],
): Promise<void> {
  if (!records.length) return;
  const textOf = (record: unknown) => JSON.stringify(record ?? null);
  const written = db.run(['drafts'], 'readwrite', async tx => {
    for (const record of records) {
      const before = expected.find(({ key }) => key === record.key);
      const restored = { ...record, revision: (before?.revision ?? 0) + 1 };
      const now = textOf(await tx.get('drafts', record.key));
      if (now === textOf(restored)) continue;
      if (now !== textOf(before)) throw new Failure('本地资产草稿在恢复期间发生变化，请保留备份并重新核对。');
      await tx.put('drafts', restored);
    }
  });
  await written.catch(abortedAs('本地资产草稿恢复失败'));
}
