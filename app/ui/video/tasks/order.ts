// The order of the tasks in the list.
import { compareStoredTaskEntries, sortedEntries, sortTaskNoGroupsPreservingBlocks } from './entry-order.ts';
import { displayTaskNo, taskNoBase } from './numbers.ts';
import type { VideoTaskRecord } from './record.ts';
import { taskList } from './state.ts';

export const firstTaskIndexForBase = (base: string): number =>
  taskList.tasks.findIndex(task => taskNoBase(displayTaskNo(task)) === base);

/** True for an id that the page itself made, because the task has no id from the cloud yet. */
export const isLocalTaskId = (value: unknown): boolean => /^local-/i.test(String(value ?? '').trim());

const entryOf = (task: VideoTaskRecord) => ({ taskNo: displayTaskNo(task), time: task.time || 0 });

export const compareDisplayedTasks = (a: VideoTaskRecord, b: VideoTaskRecord): number =>
  compareStoredTaskEntries(entryOf(a), entryOf(b));

export function sortTasksByCreatedTime(): void {
  taskList.set({ tasks: sortedEntries(taskList.tasks, entryOf) });
}

export function sortTaskListByDuplicateLabels(): void {
  taskList.set({ tasks: sortTaskNoGroupsPreservingBlocks(taskList.tasks, task => displayTaskNo(task)) });
}
