/**
 * The task journal says which paid works belong to whom. Before a journal file is replaced, its last good contents are kept as
 * two backups; a damaged journal is never replaced at all, so that nothing overwrites what may still be repaired.
 */
import { lstat, readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { isMissing, LocalIndexFailure, parseRecord, writeBytes } from './record-file.ts';

export const journalFile = '自动保存记录.json';
export const continuationFile = '自动保存记录-续作.json';

export const isJournal = (file: string): boolean => [journalFile, continuationFile].includes(basename(file));

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isRecordMap = (value: unknown): boolean => value === undefined || (isObject(value) && Object.values(value).every(isObject));

/** Fails, saying how, when the bytes are not a journal. */
export function assertJournalSnapshot(bytes: Uint8Array): void {
  const data = parseRecord(bytes);
  const valid =
    isObject(data) &&
    [undefined, 1, 2].includes(data.version as number) &&
    isRecordMap(data.results) &&
    isRecordMap(data.bindings);
  if (!valid) throw new LocalIndexFailure('invalid_json', new Error('Invalid journal structure'));
}

function validJournalSnapshot(bytes: Uint8Array): boolean {
  try {
    assertJournalSnapshot(bytes);
    return true;
  } catch {
    return false;
  }
}

async function readOrdinary(file: string): Promise<Buffer | undefined> {
  try {
    if ((await lstat(file)).isSymbolicLink()) throw Object.assign(new Error('记录备份路径不可用'), { code: 'ELOOP' });
    return await readFile(file);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export async function preserveJournalSnapshots(file: string): Promise<void> {
  const current = await readOrdinary(file);
  if (!current) return;
  assertJournalSnapshot(current);
  const first = await readOrdinary(`${file}.backup-1.json`);
  if (first && validJournalSnapshot(first)) {
    if (first.equals(current)) return;
    await writeBytes(`${file}.backup-2.json`, first);
  }
  await writeBytes(`${file}.backup-1.json`, current);
}
