import type { StoredTaskEntry, VideoTaskRecord } from './record.ts';

/** A stored task as it is written. */
export interface StoredTaskRow {
  parent_task_id: string;
  [field: string]: unknown;
}
/** What the order of entries is made of: a number and a time, in either spelling. */
export interface Ordered {
  taskNo?: string | number;
  task_no?: string | number;
  time?: number;
  request_time?: number;
}

export function taskStorageKey(): string {
  throw new Error('not written yet');
}
export function taskRecordsStorageKey(): string {
  throw new Error('not written yet');
}
export function taskStorageEntry(_task: VideoTaskRecord | null | undefined): StoredTaskRow | null {
  throw new Error('not written yet');
}
export function readStoredTaskEntries(): StoredTaskEntry[] {
  throw new Error('not written yet');
}
export function writeStoredTaskEntries(_entries: readonly (StoredTaskRow | StoredTaskEntry | null)[]): boolean {
  throw new Error('not written yet');
}
export function persistTaskList(): boolean {
  throw new Error('not written yet');
}
export function persistSubmittedTaskId(_task: VideoTaskRecord): void {
  throw new Error('not written yet');
}
export function flushTaskPersistence(_key?: string): Promise<true> {
  throw new Error('not written yet');
}
export function taskPersistenceFailureMessage(): string {
  throw new Error('not written yet');
}
export function replacedTaskIds(): Set<string> {
  throw new Error('not written yet');
}
export function rememberReplacedTask(_task: VideoTaskRecord): void {
  throw new Error('not written yet');
}
export function compareStoredTaskEntries(_a: Ordered, _b: Ordered): number {
  throw new Error('not written yet');
}
export function sortTaskNoGroupsPreservingBlocks<T extends { time?: number; request_time?: number }>(
  _items: readonly T[],
  _getLabel: (item: T) => string,
): T[] {
  throw new Error('not written yet');
}
