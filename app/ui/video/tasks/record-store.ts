// The account's task lists: one complete JSON text for each key, stored in IndexedDB. A paid request is sent only after its task
// has reached the disk, so a failed write must be reported and must never count as saved.
//
// The general database helper isn't used, because it has no time limits. Here a disk that no longer answers must cause an error,
// so that no submission waits forever.
import { databases } from '../../../rules/databases.ts';
import { OtherPagesTasks } from './other-pages.ts';

type TaskRecordFailure = 'quota' | 'access' | 'blocked' | 'invalid' | 'timeout' | 'unavailable' | 'unknown';

interface WriteOptions {
  /** The caller has just built the text, so it isn't checked. */
  made?: boolean;
  /** Rows of the text that this page has read but not changed. Newer rows from other pages replace them. */
  unclaimed?: readonly string[];
}

interface TaskRecordStore {
  /** Loads a key's text if it isn't loaded yet. Wait for this before reading or writing the key. */
  ready(key: string): Promise<void>;
  get(key: string): string;
  /** The text that is on the disk now. Another page may have written it. */
  newest(key: string): Promise<string>;
  /** Changes the text in memory immediately and writes it to the disk later. `flush` tells whether that worked. */
  set(key: string, raw: string, options?: WriteOptions): true;
  remove(key: string): true;
  /** Resolves when the text that was current at the call, or a newer one, has reached the disk. */
  flush(key: string): Promise<void>;
  failure(key: string): TaskRecordFailure | null;
}

interface Entry {
  ready: boolean;
  loading: Promise<void> | null;
  raw: string;
  unclaimed: readonly string[];
  others: OtherPagesTasks;
  /** The last write scheduled for the key. */
  tail: Promise<void> | null;
  /** The one write that hasn't begun. A newer text replaces its `raw`. */
  pending: { raw: string } | null;
  /** True if the last write that ended has failed, so the disk still has an older text than `raw`. */
  behind: boolean;
  failure: TaskRecordFailure | null;
}

const WAIT_MS = 15_000;
const STORE = 'snapshots';
const EMPTY = '[]';

const failed = (name: string, message: string): Error => Object.assign(new Error(message), { name });
const invalid = (message: string) => failed('InvalidTaskRecordError', message);

const CLASSES: Record<string, TaskRecordFailure> = {
  QuotaExceededError: 'quota',
  SecurityError: 'access',
  NotAllowedError: 'access',
  BlockedError: 'blocked',
  InvalidTaskRecordError: 'invalid',
  TimeoutError: 'timeout',
  NotSupportedError: 'unavailable',
};
const classify = (error: unknown): TaskRecordFailure => CLASSES[(error as Error | null)?.name ?? ''] ?? 'unknown';

function keyOf(key: unknown): string {
  if (typeof key !== 'string' || !key || key.length > 2000) throw invalid('任务存储身份无效');
  return key;
}

function validate(raw: unknown): string {
  if (typeof raw !== 'string') throw invalid('任务记录格式异常，原记录已保留');
  if (!raw) return EMPTY;
  let value: unknown;
  try {
    value = JSON.parse(raw);
  } catch {
    throw invalid('任务记录无法读取，原记录已保留');
  }
  if (!Array.isArray(value) && !Array.isArray((value as { tasks?: unknown } | null)?.tasks))
    throw invalid('任务记录结构异常，原记录已保留');
  return raw;
}

export function createTaskRecordStore(): TaskRecordStore {
  const entries = new Map<string, Entry>();
  let connection: Promise<IDBDatabase> | null = null;

  const entryFor = (key: string): Entry => {
    let entry = entries.get(key);
    if (!entry) {
      const others = new OtherPagesTasks('');
      entry = {
        ready: false,
        loading: null,
        raw: '',
        unclaimed: [],
        others,
        tail: null,
        pending: null,
        behind: false,
        failure: null,
      };
      entries.set(key, entry);
    }
    return entry;
  };

  const open = () =>
    new Promise<IDBDatabase>((resolve, reject) => {
      let over = false;
      const end = (settle: () => void) => {
        if (!over) settle();
        over = true;
        clearTimeout(timer);
      };
      const refuse = (error: unknown) => end(() => reject(error));
      const timer = setTimeout(() => refuse(failed('TimeoutError', '本地任务存储读取超时')), WAIT_MS);
      if (typeof indexedDB === 'undefined' || !indexedDB) return refuse(failed('NotSupportedError', '本地任务存储不可用'));
      let request: IDBOpenDBRequest;
      try {
        request = indexedDB.open(databases.taskRecords.name, databases.taskRecords.version);
      } catch (error) {
        return refuse(error);
      }
      request.onupgradeneeded = () => {
        if (!request.result.objectStoreNames.contains(STORE)) request.result.createObjectStore(STORE);
      };
      request.onblocked = () => refuse(failed('BlockedError', '其他窗口正在使用本地任务存储，请关闭旧窗口后重试'));
      request.onerror = () => refuse(request.error ?? failed('UnknownError', '本地任务存储无法打开'));
      request.onsuccess = () => {
        const db = request.result;
        // The caller has given up, and an open connection would block a later version of the database.
        if (over) return db.close();
        db.onversionchange = () => {
          db.close();
          connection = null;
        };
        db.onclose = () => {
          connection = null;
        };
        end(() => resolve(db));
      };
    });

  const database = (): Promise<IDBDatabase> => {
    connection ??= open().catch(error => {
      connection = null;
      throw error;
    });
    return connection;
  };

  /** Resolves with the value that `work` passed to `give`, when the transaction has reached the disk. */
  const transaction = async <T>(
    work: (store: IDBObjectStore, give: (value: T) => void, refuse: (error: unknown) => void) => void,
  ) => {
    const db = await database();
    return new Promise<T>((resolve, reject) => {
      const tx = db.transaction(STORE, 'readwrite', { durability: 'strict' });
      let result: { value: T } | null = null;
      let first: unknown;
      const refuse = (error: unknown) => {
        first ??= error;
        clearTimeout(timer);
        try {
          tx.abort();
        } catch {
          // The transaction is committing or has ended. The caller still gets the error, because the outcome isn't certain.
        }
        reject(first);
      };
      const timer = setTimeout(() => refuse(failed('TimeoutError', '本地任务记录保存超时')), WAIT_MS);
      tx.oncomplete = () => {
        clearTimeout(timer);
        if (result) resolve(result.value);
        else reject(first ?? failed('AbortError', '本地任务记录保存被中断'));
      };
      tx.onabort = () => refuse(first ?? tx.error ?? failed('AbortError', '本地任务记录保存被中断'));
      try {
        work(
          tx.objectStore(STORE),
          value => {
            result = { value };
          },
          refuse,
        );
      } catch (error) {
        refuse(error);
      }
    });
  };

  const write = async (key: string, raw: string, { unclaimed, others }: Entry) => {
    const text = await transaction<string>((store, give, refuse) => {
      const row = store.get(key);
      row.onsuccess = () => {
        try {
          const joined = others.joinedTo(raw, row.result?.raw ?? '', unclaimed);
          store.put({ raw: joined }, key);
          give(joined);
        } catch (error) {
          refuse(error);
        }
      };
    });
    others.wasWritten(text);
  };

  /** If the database has a row for the key, only that counts, even an empty list. Otherwise the text comes from localStorage. */
  const load = (key: string) =>
    transaction<{ raw: string; imported: string | null }>((store, give, refuse) => {
      const row = store.get(key);
      row.onsuccess = () => {
        try {
          if (row.result !== undefined) return give({ raw: validate(row.result?.raw), imported: null });
          const imported = localStorage.getItem(key);
          const raw = validate(imported ?? '');
          store.put({ raw }, key);
          give({ raw, imported });
        } catch (error) {
          refuse(error);
        }
      };
    });

  const ready = async (key: string): Promise<void> => {
    const entry = entryFor(keyOf(key));
    if (entry.ready) return;
    entry.loading ??= load(key).then(
      ({ raw, imported }) => {
        Object.assign(entry, { raw, others: new OtherPagesTasks(raw), ready: true, loading: null, failure: null });
        try {
          if (imported !== null && localStorage.getItem(key) === imported) localStorage.removeItem(key);
        } catch {
          // A leftover copy isn't used, because the database has a row for the key now.
        }
      },
      error => {
        entry.loading = null;
        entry.failure = classify(error);
        throw error;
      },
    );
    return entry.loading;
  };

  const loaded = (key: string): Entry => {
    const entry = entryFor(keyOf(key));
    if (!entry.ready) throw failed('InvalidStateError', '任务记录尚未读取完成');
    return entry;
  };

  const set = (key: string, raw: string, options: WriteOptions = {}): true => {
    const entry = loaded(key);
    // Polls repeat the same text all day. A text that is already on the disk, or is being written, isn't written again.
    if (!options.made && raw === entry.raw && !entry.behind) return true;
    try {
      if (raw !== entry.raw || options.made) entry.unclaimed = options.unclaimed ?? [];
      // A text that was just built isn't checked: parsing thousands of tasks at every change would slow down typing.
      entry.raw = options.made ? raw : validate(raw);
    } catch (error) {
      entry.failure = classify(error);
      throw error;
    }
    if (entry.pending) {
      entry.pending.raw = entry.raw;
      return true;
    }
    const job = { raw: entry.raw };
    entry.pending = job;
    entry.tail = Promise.resolve(entry.tail)
      .catch(() => undefined)
      .then(() => {
        entry.pending = null;
        return write(key, job.raw, entry);
      })
      .then(
        () => {
          entry.behind = false;
          entry.failure = null;
        },
        error => {
          entry.behind = true;
          entry.failure = classify(error);
          throw error;
        },
      );
    // `flush` reports the error.
    entry.tail.catch(() => undefined);
    return true;
  };

  return Object.freeze({
    ready,
    get: (key: string) => loaded(key).raw,
    newest: (key: string) =>
      transaction<string>((store, give) => {
        const row = store.get(keyOf(key));
        row.onsuccess = () => give(row.result?.raw ?? EMPTY);
      }),
    set,
    remove(key: string) {
      loaded(key).others.clear();
      return set(key, EMPTY);
    },
    async flush(key: string) {
      await ready(key);
      await entryFor(key).tail;
    },
    failure: (key: string) => entryFor(keyOf(key)).failure,
  });
}

export const DaveduTaskRecordStore: TaskRecordStore = createTaskRecordStore();
