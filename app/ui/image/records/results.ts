// The image records of the signed-in account. They are stored in the database. Until an image is saved on the disk, its record is
// also in a journal in the key-value store, so that a paid job can be found even if one of the two fails. Other windows write to
// the same places. So a write replaces only what this page has changed, and an old copy never brings back a deleted record.
import { Failure } from '../../../rules/failure.ts';
import { serial } from '../../../rules/queue.ts';
import { isObject } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { stored } from '../../kit/stored.ts';
import type { Session } from '../session.ts';
import { inAssetDb, isTombstone } from './database.ts';
import type { ImageResultRecord } from './record.ts';
import { isSettled, journalEntry, mergeRecord, storageCopy } from './stored-form.ts';

const WRITE_TEXTS = { failed: '生成结果保存失败', aborted: '生成结果保存已取消' };

function storedList(key: string): unknown[] {
  try {
    const value: unknown = JSON.parse(stored(key).get());
    return Array.isArray(value) ? value : [];
  } catch {
    return [];
  }
}

const readJournal = (owner: string): ImageResultRecord[] =>
  storedList(storedKeys.imageJobs(owner)).filter(
    (entry): entry is ImageResultRecord => isObject(entry) && entry.owner === owner && typeof entry.id === 'string',
  );

/** The records of all accounts; null when the database can't be read. */
const readRows = () =>
  inAssetDb('generated_results', 'readonly', { failed: '生成结果读取失败' }, tx => tx.all('generated_results')).catch(() => null);

const byId = (records: readonly ImageResultRecord[]) => new Map(records.map(record => [record.id, record]));

/**
 * What the page knows about one account's stored records. After a change of account, a late write changes only the old object.
 */
class StoredState {
  readonly deleted = new Set<string>();
  readonly tombstones = new Set<string>();
  /** Each record as this page last loaded it or wrote it to the database. */
  readonly baselines = new Map<string, ImageResultRecord>();
  /** Records that were loaded from the journal. The database may lack them, even if they haven't changed since. */
  readonly onlyInJournal = new Set<string>();
  /** False until the database has been read. Before that, saved images may be missing from the list. */
  databaseRead = false;
  /** Like `baselines`, but for the journal's entries. They are separate because one of the two writes may fail alone. */
  journalBaselines = new Map<string, ImageResultRecord>();

  isInDatabase(record: ImageResultRecord): boolean {
    return this.baselines.get(record.id) === record && !this.onlyInJournal.has(record.id);
  }

  needsNoEntry(record: ImageResultRecord): boolean {
    return isSettled(record) && isSettled(this.baselines.get(record.id)) && !this.onlyInJournal.has(record.id);
  }
}

export class ImageResults {
  /** The account whose stored records are loaded. */
  resultsOwner = '';
  /** True while changes are only in memory, because they couldn't be stored. */
  resultPersistencePending = false;
  /** Usually oldest first, but new records can be inserted after an existing one. */
  private records = new Map<string, ImageResultRecord>();
  private state = new StoredState();
  private readonly inOrder = serial();
  private retrying = false;
  private ahead?: ReturnType<typeof readRows>;

  constructor(private readonly session: Session) {}

  get all(): ImageResultRecord[] {
    return [...this.records.values()];
  }

  get(id: string): ImageResultRecord | undefined {
    return this.records.get(id);
  }

  update(id: string, change: Partial<ImageResultRecord>): void {
    const record = this.records.get(id);
    if (!record) return;
    const next = { ...record, ...change };
    if (JSON.stringify(next) === JSON.stringify(record)) return;
    this.records.set(id, next);
    this.session.redraw('gallery');
  }

  private list(records: readonly ImageResultRecord[]): void {
    this.records = byId(records);
    this.session.redraw('gallery');
  }

  /** Empties the list when the account changes. The stored records stay. */
  forget(): void {
    this.state = new StoredState();
    this.resultsOwner = '';
    this.resultPersistencePending = false;
    this.list([]);
  }

  // ---- Adding and deleting

  /** Lists new records after the one with the id `after`, or at the end, and stores them. Removes them again if storing fails. */
  async add(added: readonly ImageResultRecord[], after?: string): Promise<void> {
    const scope = this.session.capture();
    const records = this.all;
    records.splice(records.findIndex(({ id }) => id === after) + 1 || records.length, 0, ...added);
    this.records = byId(records);
    try {
      await this.persistResults();
    } catch (error) {
      if (!scope.current()) throw error;
      // Part of the journal may have been written. Without this, a reload would bring back a job that was never sent.
      this.refreshDeletedResults(added.map(({ id }) => id));
      await this.persistResults().catch(() => {
        if (scope.current()) this.resultPersistencePending = true;
      });
      throw error;
    } finally {
      this.session.redraw('gallery');
    }
  }

  /** Deletes the records. If the deletion can't be stored, they are listed again. */
  async delete(ids: readonly string[]): Promise<void> {
    const { state, all: before } = this;
    this.refreshDeletedResults(ids);
    try {
      await this.persistResults();
    } catch (error) {
      if (state !== this.state) throw error;
      for (const id of ids) state.deleted.delete(id);
      // Keep the answers that arrived during the attempt.
      this.list([...before.filter(({ id }) => !state.deleted.has(id)), ...this.all]);
      throw error;
    }
  }

  /** Removes from the list what any window has deleted, and the records with the given ids. */
  refreshDeletedResults(ids: readonly string[] = []): void {
    const { deleted } = this.state;
    for (const id of [...storedList(storedKeys.deletedImages(this.session.owner)), ...ids]) deleted.add(String(id));
    for (const id of deleted) if (this.records.delete(id)) this.session.redraw('gallery');
  }

  // ---- Writing

  /** Stores all changes. It is enough if the journal or the database has them; with `requireDatabase`, the database must. */
  async persistResults({ requireDatabase = false } = {}): Promise<void> {
    const { state, session } = this;
    const { owner } = session;
    if (!owner) return;
    this.refreshDeletedResults();
    const records = this.all.filter(record => record.owner === owner);
    const removed = [...state.deleted];
    const journalSaved = this.writeJournal(owner, records);
    try {
      await this.inOrder(() => writeDatabase(state, owner, records, removed));
      if (state === this.state) this.shortenJournal(owner);
    } catch (error) {
      if (!journalSaved || requireDatabase) throw error;
      if (state === this.state && records.some(({ dataUrl }) => dataUrl))
        session.setStatus('图片暂未保存到本机，请及时下载；进行中的任务仍可恢复。', 'error');
    }
    if (state === this.state) this.resultPersistencePending = false;
  }

  private writeJournal(owner: string, records: readonly ImageResultRecord[]): boolean {
    const { state } = this;
    const entries = byId(readJournal(owner).filter(({ id }) => !state.deleted.has(id)));
    const written = new Map<string, ImageResultRecord>();
    for (const record of records) {
      const entry = state.needsNoEntry(record) ? null : journalEntry(storageCopy(record));
      if (!entry) continue;
      entries.set(entry.id, mergeRecord(entry, entries.get(entry.id), state.journalBaselines.get(entry.id)));
      written.set(entry.id, entry);
    }
    if (!stored(storedKeys.imageJobs(owner)).set(JSON.stringify([...entries.values()]))) return false;
    state.journalBaselines = written;
    return stored(storedKeys.deletedImages(owner)).set(JSON.stringify([...state.deleted]));
  }

  /** Removes entries that aren't needed: thousands of finished images would leave no room for other pages in this store. */
  private shortenJournal(owner: string): void {
    const entries = readJournal(owner);
    const needed = entries.filter(({ id }) => {
      const record = this.records.get(id);
      return !record || !this.state.needsNoEntry(record);
    });
    if (needed.length < entries.length) stored(storedKeys.imageJobs(owner)).set(JSON.stringify(needed));
  }

  /** Tries again to store records that are only in memory. Returns true if they are stored now. */
  async retryResultPersistence(): Promise<boolean> {
    const { session } = this;
    if (!this.resultPersistencePending || this.retrying || !session.owner) return false;
    const scope = session.capture();
    this.retrying = true;
    try {
      await this.persistResults();
      if (scope.current()) session.setStatus('生成结果记录已保存。', 'success');
      return scope.current();
    } catch {
      if (scope.current()) session.setStatus('本机记录仍未保存，请检查磁盘空间并保留此页面；系统会继续重试。', 'error');
      return false;
    } finally {
      this.retrying = false;
    }
  }

  // ---- Loading

  /** Starts reading while the cloud is still being asked who is signed in: thousands of records take even longer. */
  readAhead(): void {
    if (!this.state.databaseRead) this.ahead = readRows();
  }

  /** Does nothing once the account's records have been read from the database. */
  async loadPersistedResults(): Promise<void> {
    const { ahead } = this;
    this.ahead = undefined;
    if (this.session.owner && !this.state.databaseRead) await this.readStored(ahead);
  }

  /** Adds the stored records that aren't listed yet. Returns false if the database, the only complete list, can't be read. */
  async readStored(rows = readRows()): Promise<boolean> {
    const { state } = this;
    const { owner } = this.session;
    const values = await rows;
    if (state !== this.state || (!values && this.resultsOwner === owner)) return false;
    state.databaseRead = values !== null;

    const found = new Map<string, ImageResultRecord>();
    for (const value of values ?? []) {
      if (value.owner !== owner) continue;
      if (!isTombstone(value)) found.set(value.id, value);
      else for (const ids of [state.deleted, state.tombstones]) ids.add(value.id);
    }
    for (const entry of readJournal(owner)) {
      if (found.has(entry.id)) continue;
      found.set(entry.id, entry);
      state.onlyInJournal.add(entry.id);
    }
    const missing = [...found.values()].filter(({ id }) => !this.records.has(id)).map(asLoaded);
    missing.sort((a, b) => (a.createdAt || 0) - (b.createdAt || 0));
    for (const record of missing) {
      state.baselines.set(record.id, record);
      const entry = isSettled(record) ? null : journalEntry(storageCopy(record));
      if (entry) state.journalBaselines.set(record.id, entry);
    }
    // Jobs that were submitted during the first read are the newest, so they come last.
    this.list(this.resultsOwner === owner ? [...this.all, ...missing] : [...missing, ...this.all]);
    this.refreshDeletedResults();
    this.resultsOwner = owner;
    return state.databaseRead;
  }
}

function asLoaded(record: ImageResultRecord): ImageResultRecord {
  const lost = record.pending && record.jobProtocol !== 1;
  const failure = lost && { pending: false, error: '这条旧任务无法自动恢复，请重新生成', legacyInterrupted: true };
  return { ...record, ...failure, interrupted: false };
}

/**
 * Reads the baselines only when it is this write's turn, and updates them only after it has succeeded. Otherwise a field that was
 * changed and changed back could keep the wrong value.
 */
async function writeDatabase(
  state: StoredState,
  owner: string,
  records: readonly ImageResultRecord[],
  removed: readonly string[],
): Promise<void> {
  const changed = records.filter(record => !state.isInDatabase(record));
  const newlyRemoved = removed.filter(id => !state.tombstones.has(id));
  if (!changed.length && !newlyRemoved.length) return;
  await inAssetDb('generated_results', 'readwrite', WRITE_TEXTS, async tx => {
    const write = async (record: ImageResultRecord) => {
      const known = await tx.get('generated_results', record.id);
      if (isTombstone(known)) return;
      if (known && known.owner !== owner) throw new Failure(WRITE_TEXTS.aborted);
      const baseline = state.baselines.get(record.id);
      await tx.put('generated_results', mergeRecord(storageCopy(record), known, baseline && storageCopy(baseline)));
    };
    const remove = async (id: string) => {
      const known = await tx.get('generated_results', id);
      if (!known || known.owner === owner) await tx.put('generated_results', { id, owner, deleted: true, updatedAt: Date.now() });
    };
    await Promise.all([...changed.map(write), ...newlyRemoved.map(remove)]);
  });
  for (const record of changed) {
    state.baselines.set(record.id, record);
    state.onlyInJournal.delete(record.id);
  }
  for (const id of newlyRemoved) state.tombstones.add(id);
}
