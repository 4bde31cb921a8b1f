/**
 * The task journal of an account: every paid video that is to land in a project. A damaged journal is never reset; it stays as it
 * is, and new work goes into a continuation file.
 */
import type { LibraryStorage } from '../storage.ts';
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

type Library = Pick<LibraryStorage, 'assertOwner' | 'resolve'>;

export async function readJournal(library: Library, owner: string): Promise<JournalHandle> {
  throw new Error(`later ${library} ${owner}`);
}
