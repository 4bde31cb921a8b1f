/**
 * The task journal of an account: every paid video that is to land in a project. A damaged journal is never reset, nor written
 * to again: it stays for somebody to repair, and new work goes into a continuation file from then on.
 */
import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { isObject, objectOf } from '../../rules/records.ts';
import { assignWorkNumbers } from '../../rules/work-numbers.ts';
import { continuationFile, journalFile } from '../journal-backups.ts';
import { parseRecord } from '../record-file.ts';
import { atomicJson, exists, jsonFile, type LibraryStorage } from '../storage.ts';
import type { ResultRecords } from './rows.ts';

export interface JournalIsolation {
  schema: 1;
  /** Of the damaged file, to the byte. */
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
  /** The continuation file is in use. */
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

const damage = ['local_index_all_zero', 'local_index_invalid_json', 'local_index_invalid_structure'];

/** How the file is damaged; a file that merely can't be read now, or that a newer client wrote, is not. */
function damageOf(error: unknown): string {
  const { code } = objectOf(error);
  if (typeof code === 'string' && damage.includes(code)) return code;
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

/** Continuation files being made: many readers find the damage together, and one file is made for all of them. */
const creations = new Map<string, Promise<JournalHandle>>();

async function continueBeside(library: Library, owner: string, file: string, continuation: string): Promise<JournalHandle> {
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

/** The journal in use as it stands on disk: a fresh copy each time. */
export async function readJournal(library: Library, owner: string): Promise<JournalHandle> {
  library.assertOwner(owner);
  const file = await library.resolve(owner, journalFile);
  const continuation = await library.resolve(owner, continuationFile);
  // Once begun it is kept, even if the damaged file has been repaired since: it alone knows the newer submissions.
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
    creation = continueBeside(library, owner, file, continuation).finally(() => creations.delete(continuation));
    creations.set(continuation, creation);
  }
  // Each caller may change what it gets.
  return structuredClone(await creation);
}

/** Names the journal's own reads and writes, for those who report what failed. */
export type JournalStep = <T>(stage: 'local_record_read' | 'local_record_write', run: () => Promise<T>) => Promise<T>;

const plainly: JournalStep = (_stage, run) => run();

/** The one way in which result saving writes the journal. What `change` teaches nothing costs no write. */
export function mutateJournal<T>(
  library: Library,
  owner: string,
  change: (data: TaskJournal) => T | Promise<T>,
  step: JournalStep = plainly,
): Promise<T> {
  return library.exclusive(async () => {
    library.assertOwner(owner);
    const { file, data } = await step('local_record_read', () => readJournal(library, owner));
    const before = JSON.stringify(data);
    assignWorkNumbers(data);
    const value = await change(data);
    assignWorkNumbers(data);
    library.assertOwner(owner);
    if (JSON.stringify(data) !== before) await step('local_record_write', () => atomicJson(file, data));
    return value;
  });
}

interface Seen {
  stamp: string;
  handle: JournalHandle;
}

/**
 * The journal for those who only read: parsed once for all of them until a file changes. Thousands of rows are looked at with
 * every reply and every few seconds. Never change it.
 */
export function journalReader(library: Library): (owner: string) => Promise<JournalHandle> {
  let seen: Seen | undefined;
  return async owner => {
    library.assertOwner(owner);
    const folder = library.accountRoot(owner);
    const files = [continuationFile, journalFile].map(name => `${folder}/${name}`);
    const entries = await Promise.all(files.map(file => stat(file, { bigint: true }).catch(() => null)));
    // Taken before reading: what is read may be newer than its stamp, never older.
    const stamp = [folder, ...entries.map(entry => entry && [entry.ino, entry.size, entry.mtimeNs, entry.ctimeNs])].join('|');
    if (entries.some(Boolean) && seen?.stamp === stamp) return seen.handle;
    const handle = await readJournal(library, owner);
    seen = { stamp, handle };
    return handle;
  };
}
