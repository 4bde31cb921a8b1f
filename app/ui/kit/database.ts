// The browser's own databases (IndexedDB), which all pages of the origin share. Always open a database with its complete schema:
// if one page created it with fewer stores, it wouldn't work for the other pages.
import type { DatabaseSchema } from '../../rules/databases.ts';

const settled = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

/** The stores of one running transaction. Between these calls, await nothing else: the transaction would end. */
export interface Tx<Rows> {
  get<Name extends keyof Rows>(store: Name, key: IDBValidKey): Promise<Rows[Name] | undefined>;
  all<Name extends keyof Rows>(store: Name, query?: IDBValidKey | IDBKeyRange | null, index?: string): Promise<Rows[Name][]>;
  keys<Name extends keyof Rows>(store: Name, query?: IDBValidKey | IDBKeyRange | null): Promise<IDBValidKey[]>;
  count<Name extends keyof Rows>(store: Name): Promise<number>;
  /** Give `key` only for stores without a key path. */
  put<Name extends keyof Rows>(store: Name, value: Rows[Name], key?: IDBValidKey): Promise<IDBValidKey>;
  delete<Name extends keyof Rows>(store: Name, key: IDBValidKey | IDBKeyRange): Promise<void>;
  clear<Name extends keyof Rows>(store: Name): Promise<void>;
  raw: IDBTransaction;
}

interface DatabaseOptions {
  /** Keep the connection for the page's life instead of closing it after every piece of work. */
  keepOpen?: boolean;
  /** Wait until the system has written to the disk. */
  durable?: boolean;
}

interface Database<Rows> {
  /** One transaction. Resolves when it is committed; when `work` fails, nothing of it stays. */
  run<T>(stores: (keyof Rows & string)[], mode: 'readonly' | 'readwrite', work: (tx: Tx<Rows>) => T | Promise<T>): Promise<T>;
  /** Whether the database exists. Doesn't create it. */
  exists(): Promise<boolean>;
}

/** `Rows` names each store's records: `database<{ drafts: Draft }>(databases.scriptDrafts)`. */
export function database<Rows extends object>(schema: DatabaseSchema, options: DatabaseOptions = {}): Database<Rows> {
  let kept: Promise<IDBDatabase> | null = null;

  const open = async (): Promise<IDBDatabase> => {
    const request = indexedDB.open(schema.name, schema.version);
    request.onupgradeneeded = () => {
      for (const [name, store] of Object.entries(schema.stores)) {
        const made = request.result.objectStoreNames.contains(name)
          ? request.transaction!.objectStore(name)
          : request.result.createObjectStore(
              name,
              store.keyPath === undefined ? undefined : { keyPath: store.keyPath as string | string[] },
            );
        for (const [index, path] of Object.entries(store.indexes ?? {}))
          if (!made.indexNames.contains(index)) made.createIndex(index, path as string | string[]);
      }
    };
    const opened = await settled(request);
    // Another page is opening a newer version of the database, and has to wait until this connection is closed.
    opened.onversionchange = () => {
      opened.close();
      kept = null;
    };
    opened.onclose = () => {
      kept = null;
    };
    return opened;
  };

  const connection = (): Promise<IDBDatabase> => {
    if (!options.keepOpen) return open();
    kept ??= open().catch(error => {
      kept = null;
      throw error;
    });
    return kept;
  };

  return {
    async run(stores, mode, work) {
      const db = await connection();
      try {
        const raw = db.transaction(stores, mode, options.durable ? { durability: 'strict' } : undefined);
        const done = new Promise<void>((resolve, reject) => {
          raw.oncomplete = () => resolve();
          raw.onabort = () => reject(raw.error ?? new DOMException('The transaction was aborted', 'AbortError'));
        });
        const at = (name: unknown) => raw.objectStore(name as string);
        const tx: Tx<Rows> = {
          get: (store, key) => settled(at(store).get(key)),
          all: (store, query, index) => settled((index ? at(store).index(index) : at(store)).getAll(query)),
          keys: (store, query) => settled(at(store).getAllKeys(query)),
          count: store => settled(at(store).count()),
          put: (store, value, key) => settled(at(store).put(value, key)),
          delete: (store, key) => settled(at(store).delete(key)),
          clear: store => settled(at(store).clear()),
          raw,
        };
        try {
          const result = await work(tx);
          await done;
          return result;
        } catch (error) {
          try {
            raw.abort();
          } catch {
            // The transaction has already ended.
          }
          await done.catch(() => undefined);
          throw error;
        }
      } finally {
        if (!options.keepOpen) db.close();
      }
    },
    async exists() {
      return (await indexedDB.databases()).some(found => found.name === schema.name);
    },
  };
}

/** For `catch`: throws an error with this text if a transaction was aborted without a cause. Throws other errors unchanged. */
export const abortedAs =
  (message: string) =>
  (error: unknown): never => {
    throw error instanceof DOMException && error.name === 'AbortError' ? new Error(message) : error;
  };
