import type { StoredTaskEntry, VideoTaskRecord } from '../tasks/record.ts';

export interface DeletionPayload {
  taskIds: string[];
  requestKeys: string[];
}
export type Deletable = VideoTaskRecord | StoredTaskEntry;

export function taskDeletionPayload(_tasks: readonly Deletable[]): DeletionPayload {
  throw new Error('not written yet');
}
export function taskDeletionCandidates(): Deletable[] {
  throw new Error('not written yet');
}
export function deleteTaskBatch(_payload: DeletionPayload): Promise<DeletionPayload> {
  throw new Error('not written yet');
}
export function removeTaskRecordsFromClient(_taskIds: readonly string[], _tasks: readonly Deletable[] = []): void {
  throw new Error('not written yet');
}
export function clearSelectedTasks(_confirmedTasks?: readonly Deletable[]): Promise<void> {
  throw new Error('not written yet');
}
export function removeSingleProjectTask(_task: VideoTaskRecord): Promise<void> {
  throw new Error('not written yet');
}
export function reconcileDuplicateTaskRecords(): void {
  throw new Error('not written yet');
}
export function syncStoredTaskOutcomes(): Promise<void> {
  throw new Error('not written yet');
}
