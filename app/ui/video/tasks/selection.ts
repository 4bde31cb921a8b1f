import type { TaskListFilter } from '../state.ts';
import type { StoredTaskEntry, VideoTaskRecord } from './record.ts';

export type ClearTarget = VideoTaskRecord | StoredTaskEntry;

export function taskSelectionKey(_task: object | null | undefined): string {
  throw new Error('not written yet');
}
export function safeTaskKey(_task: VideoTaskRecord | null | undefined): string {
  throw new Error('not written yet');
}
export function taskClearGenerationFor(_task: VideoTaskRecord | null | undefined): number {
  throw new Error('not written yet');
}
export function selectableTasks(): VideoTaskRecord[] {
  throw new Error('not written yet');
}
export function setTaskListFilter(_filter: TaskListFilter | string): void {
  throw new Error('not written yet');
}
export function allTasksSelected(): boolean {
  throw new Error('not written yet');
}
export function toggleAllTasks(): void {
  throw new Error('not written yet');
}
export function confirmDeleteAction(_action: unknown): Promise<void> {
  throw new Error('not written yet');
}
/** true: done; false: failed, or overtaken after the cloud confirmed; nothing: it didn't run. */
export function clearAllTasksNow(_confirmedTasks?: readonly ClearTarget[]): Promise<boolean | undefined> {
  throw new Error('not written yet');
}
