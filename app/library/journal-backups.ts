/**
 * The task journal lists an account's paid videos. Before a journal file is replaced, its last two good versions are kept as
 * backups. A damaged journal is never replaced, so that it can still be repaired.
 */
import { randomUUID } from 'node:crypto';
import { link, lstat, readFile, rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { type Content, isMissing, LocalIndexFailure, parseRecord, replaceFile, writeBytes } from '../disk/record-file.ts';

export const JOURNAL_FILE = '自动保存记录.json';
export const CONTINUATION_FILE = '自动保存记录-续作.json';

export const isJournal = (file: string): boolean => [JOURNAL_FILE, CONTINUATION_FILE].includes(basename(file));

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isRecordMap = (value: unknown): boolean => value === undefined || (isObject(value) && Object.values(value).every(isObject));

/** Fails with the reason if the bytes are not a journal. */
export function assertJournalSnapshot(bytes: Uint8Array): void {
  const data = parseRecord(bytes);
  const valid =
    isObject(data) &&
    [undefined, 1, 2].includes(data.version as number) &&
    isRecordMap(data.results) &&
    isRecordMap(data.bindings);
  if (!valid) throw new LocalIndexFailure('invalid_json', new Error('Invalid journal structure'));
}

interface Found {
  inode: bigint;
  size: bigint;
  /** Changes with every change of the file. */
  stamp: string;
}

async function find(file: string): Promise<Found | null> {
  const entry = await lstat(file, { bigint: true }).catch(error => {
    if (!isMissing(error)) throw error;
    return null;
  });
  if (entry?.isSymbolicLink()) throw Object.assign(new Error('记录备份路径不可用'), { code: 'ELOOP' });
  return entry && { inode: entry.ino, size: entry.size, stamp: [entry.ino, entry.size, entry.mtimeNs].join('|') };
}

/** Files that have been checked already. Parsing a journal of thousands of tasks at every change would take too long. */
const proven = new Set<string>();

async function assertWhole(file: string, { stamp }: Found): Promise<void> {
  if (proven.has(stamp)) return;
  assertJournalSnapshot(await readFile(file));
  proven.add(stamp);
}

/** Makes the backup a hard link to the same file. Journal files are never changed in place, so the backup keeps its content. */
async function writeBackup(file: string, backup: string): Promise<void> {
  const name = `${backup}.${randomUUID()}.tmp`;
  try {
    await link(file, name);
  } catch {
    return writeBytes(backup, await readFile(file)); // a disk without links
  }
  await replaceFile(name, backup).finally(() => rm(name, { force: true }));
}

async function updateBackups(file: string): Promise<void> {
  const current = await find(file);
  if (!current) return;
  await assertWhole(file, current);
  const backup = `${file}.backup-1.json`;
  const last = await find(backup);
  if (last?.inode && last.inode === current.inode) return;
  if (proven.size > 100) proven.clear();
  const whole =
    last !== null &&
    (await assertWhole(backup, last).then(
      () => true,
      () => false,
    ));
  if (whole) {
    if (last.size === current.size && (await readFile(backup)).equals(await readFile(file))) return;
    await replaceFile(backup, `${file}.backup-2.json`);
  }
  await writeBackup(file, backup);
}

/** Replaces a journal file. The last two good versions stay as backups. */
export async function replaceJournal(file: string, content: Content): Promise<void> {
  await writeBytes(file, content, { before: () => updateBackups(file) });
  const written = await find(file);
  if (written) proven.add(written.stamp);
}
