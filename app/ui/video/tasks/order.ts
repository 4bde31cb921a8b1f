// The order of the tasks in the list.
import { state } from '../state.ts';
import { compareStoredTaskEntries, sortedEntries, sortTaskNoGroupsPreservingBlocks } from './entry-order.ts';
import type { VideoTaskRecord } from './record.ts';
import { taskNoBase, displayTaskNo } from './numbers.ts';

export const firstTaskIndexForBase = (base: string): number =>
  state.tasks.findIndex(task => taskNoBase(displayTaskNo(task)) === base);

/** An id that the page made for a task which the cloud hasn't numbered yet. */
export const isLocalTaskId = (value: unknown): boolean => /^local-/i.test(String(value ?? '').trim());

const entryOf = (task: VideoTaskRecord) => ({ taskNo: displayTaskNo(task), time: task.time || 0 });

export const compareDisplayedTasks = (a: VideoTaskRecord, b: VideoTaskRecord): number =>
  compareStoredTaskEntries(entryOf(a), entryOf(b));

export function sortTasksByCreatedTime(): void {
  state.tasks = sortedEntries(state.tasks, entryOf);
}

export function sortTaskListByDuplicateLabels(): void {
  state.tasks = sortTaskNoGroupsPreservingBlocks(state.tasks, task => displayTaskNo(task));
}
