/**
 * The task journal of an account: its paid videos and the projects where they are saved. A damaged journal is left as it is, so
 * that it can be repaired. New work then goes into a continuation file.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isObject, objectOf, own } from '../../rules/records.ts';
import { saveFailure } from '../../rules/save-failures.ts';
import { assignWorkNumbers } from '../../rules/work-numbers.ts';
import { CONTINUATION_FILE, JOURNAL_FILE, replaceJournal } from '../journal-backups.ts';
import { recordCache, parseRecord } from '../../disk/record-file.ts';
import { recordPieces } from '../record-pieces.ts';
import { atomicJson, exists, jsonFile, type LibraryStorage } from '../storage.ts';
import type { LocalResultRow, ResultRecords, SubmissionBinding } from './rows.ts';

interface JournalIsolation {
  schema: 1;
  /** Hash and length of the damaged file. */
  sourceSha256: string;
  sourceBytes: number;
  reason: string;
  createdAt: number;
}

export interface TaskJournal extends ResultRecords {
  version?: number;
  workNumberSchema?: number;
  journalIsolation?: JournalIsolation;
}

export interface JournalHandle {
  file: string;
  data: TaskJournal;
  /** True if the continuation file is in use. */
  isolated: boolean;
}

type Library = Pick<LibraryStorage, 'accountRoot' | 'assertOwner' | 'exclusive' | 'resolve'>;

const empty = () => ({ version: 2, results: {}, bindings: {} });
const failure = (message: string, code?: string) => Object.assign(new Error(message), code && { code });

const isRecordMap = (value: unknown): boolean => value === undefined || (isObject(value) && Object.values(value).every(isObject));

export function validateJournal(data: unknown): TaskJournal {
  if (!isObject(data) || !isRecordMap(data['results']) || !isRecordMap(data['bindings']))
    throw failure('本地任务记录结构异常，原文件已保留', 'local_index_invalid_structure');
  if (![undefined, 1, 2].includes(data['version'] as number)) throw failure('本地任务记录版本不兼容，请更新客户端');
  data['results'] ??= {};
  data['bindings'] ??= {};
  return data as unknown as TaskJournal;
}

export const journalNotice = (data: TaskJournal): string =>
  data.journalIsolation ? '历史任务记录损坏，原文件已保留。现有素材仍可使用，新视频将单独记录。' : '';

const DAMAGE = ['local_index_all_zero', 'local_index_invalid_json', 'local_index_invalid_structure'];

/** Returns how the file is damaged. Throws other errors again: the file may be unreadable just now, or from a newer program. */
function damageOf(error: unknown): string {
  const { code } = objectOf(error);
  if (typeof code === 'string' && DAMAGE.includes(code)) return code;
  throw error;
}

async function readContinuation(file: string): Promise<JournalHandle> {
  const data = validateJournal(await jsonFile<unknown>(file, null));
  const { schema, sourceSha256 } = objectOf(data.journalIsolation);
  if (schema !== 1 || !/^[0-9a-f]{64}$/.test(String(sourceSha256))) throw failure('续作记录校验失败，请保留文件并联系管理员');
  return { file, data, isolated: true };
}

const hasBackup = async (file: string): Promise<boolean> =>
  (await exists(`${file}.backup-1.json`)) || (await exists(`${file}.backup-2.json`));

/** Continuation files that are being created. Several readers may find the damage at the same time, but only one file is made. */
const creations = new Map<string, Promise<JournalHandle>>();

async function createContinuation(library: Library, owner: string, file: string, continuation: string): Promise<JournalHandle> {
  library.assertOwner(owner);
  if (await exists(continuation)) return readContinuation(continuation);
  const bytes = await readFile(file);
  library.assertOwner(owner);
  let reason: string;
  try {
    return { file, data: validateJournal(parseRecord(bytes)), isolated: false };
  } catch (error) {
    reason = damageOf(error);
  }
  const sourceSha256 = createHash('sha256').update(bytes).digest('hex');
  const journalIsolation = { schema: 1, sourceSha256, sourceBytes: bytes.length, reason, createdAt: Date.now() } as const;
  const data: TaskJournal = { ...empty(), journalIsolation };
  library.assertOwner(owner);
  await atomicJson(continuation, data);
  library.assertOwner(owner);
  return { file: continuation, data, isolated: true };
}

/** Reads the current journal from the disk. Each call returns a new copy. */
export async function readJournal(library: Library, owner: string): Promise<JournalHandle> {
  library.assertOwner(owner);
  const file = await library.resolve(owner, JOURNAL_FILE);
  const continuation = await library.resolve(owner, CONTINUATION_FILE);
  // A continuation file stays in use, even after the damaged file has been repaired: only it has the newer submissions.
  if (await exists(continuation)) return readContinuation(continuation);
  if (await hasBackup(continuation)) throw failure('续作记录缺失，已保留备份，请联系管理员核对');
  if (!(await exists(file)) && (await hasBackup(file))) throw failure('原任务记录缺失，已保留备份，请联系管理员核对');
  try {
    return { file, data: validateJournal(await jsonFile<unknown>(file, empty())), isolated: false };
  } catch (error) {
    damageOf(error);
  }
  let creation = creations.get(continuation);
  if (!creation) {
    creation = createContinuation(library, owner, file, continuation).finally(() => creations.delete(continuation));
    creations.set(continuation, creation);
  }
  // A copy, because each caller may change what it gets.
  return structuredClone(await creation);
}

/** Runs one read or write of the journal. A caller can pass its own function to report which of the two failed. */
export type JournalStep = <T>(stage: 'local_record_read' | 'local_record_write', run: () => Promise<T>) => Promise<T>;

const plainly: JournalStep = (_stage, run) => run();

export interface Journals {
  /** Returns the journal for reading only. All readers share one parsed copy until the file changes. */
  snapshot(owner: string): Promise<JournalHandle>;
  /** Changes the journal. The file is written only if something has changed. */
  mutate<T>(owner: string, change: (data: TaskJournal) => T | Promise<T>, step?: JournalStep): Promise<T>;
  /** Why the last write failed; empty if it succeeded. The journal itself can't hold this. */
  writeFailure(): string;
}

/** Going through thousands of rows takes some milliseconds. Requests that wait may run in between. */
const letRequestsRun = () => new Promise<void>(go => setImmediate(go));

const MAPS = ['results', 'bindings'] as const;
type Entry = LocalResultRow | SubmissionBinding;

/** Returns copies of the entries, which the caller may change. */
const copies = <T extends Entry>(entries: Readonly<Record<string, T>>): Record<string, T> =>
  Object.fromEntries(Object.entries(entries).map(([id, entry]) => [id, { ...entry }]));

const equal = (a: object, b: object): boolean => {
  const fields = Object.entries(a);
  return (
    fields.length === Object.keys(b).length &&
    fields.every(([name, value]) => {
      const other = (b as Record<string, unknown>)[name];
      return value === other || (typeof value === 'object' && isDeepStrictEqual(value, other));
    })
  );
};

/**
 * Returns the entries after a change, or null if nothing has changed. Unchanged entries stay the same objects, because
 * `recordPieces` encodes each new object again.
 */
function changed<T extends Entry>(now: Record<string, T>, before: Readonly<Record<string, T>>): Record<string, T> | null {
  const ids = Object.keys(before);
  let same = Object.keys(now).length === ids.length;
  const entries = Object.entries(now).map(([id, entry], n): [string, T] => {
    const old = own(before, id);
    const kept = old && equal(entry, old) ? old : undefined;
    same &&= kept !== undefined && ids[n] === id;
    return [id, kept ?? Object.freeze(entry)];
  });
  return same ? null : Object.fromEntries(entries);
}

export function openJournals(library: Library): Journals {
  const parsed = recordCache<JournalHandle>();
  /** Journals that this program has written: their work numbers are up to date. */
  const numbered = new WeakSet<TaskJournal>();

  const snapshot = async (owner: string): Promise<JournalHandle> => {
    library.assertOwner(owner);
    const [file = '', continuation = ''] = [JOURNAL_FILE, CONTINUATION_FILE].map(name => join(library.accountRoot(owner), name));
    const inUse = (await exists(continuation)) ? continuation : file;
    const handle = await parsed(inUse, () => readJournal(library, owner));
    // A damaged journal has just got its continuation.
    if (handle.file !== inUse) await parsed.keep(handle.file, handle);
    return handle;
  };

  let writeFailure = '';

  const write = async (handle: JournalHandle): Promise<void> => {
    const { file, data } = handle;
    try {
      await replaceJournal(file, recordPieces(data, MAPS));
      writeFailure = '';
    } catch (error) {
      writeFailure = saveFailure(error, 'record_result').message;
      throw error;
    }
    numbered.add(data);
    await parsed.keep(file, handle);
  };

  return {
    snapshot,
    writeFailure: () => writeFailure,
    mutate: (owner, change, step = plainly) =>
      library.exclusive(async () => {
        library.assertOwner(owner);
        const { data: before, ...place } = await step('local_record_read', () => snapshot(owner));
        const { results, bindings, ...rest } = before;
        const data: TaskJournal = { ...rest, results: copies(results), bindings: copies(bindings) };
        if (!numbered.has(before)) assignWorkNumbers(data);
        await letRequestsRun();
        const value = await change(data);
        assignWorkNumbers(data);
        await letRequestsRun();
        library.assertOwner(owner);
        const after = { results: changed(data.results, results), bindings: changed(data.bindings, bindings) };
        if (after.results || after.bindings || data.workNumberSchema !== before.workNumberSchema) {
          // The members keep their order in the file.
          const next = { ...before, ...data, results: after.results ?? results, bindings: after.bindings ?? bindings };
          await step('local_record_write', () => write({ ...place, data: next }));
        }
        return value;
      }),
  };
}
