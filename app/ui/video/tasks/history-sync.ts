import type { ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from './record.ts';

/** A row of the cloud's task history, in either spelling. */
export type HistoryRow = Record<string, unknown>;

export function restoreServerTaskHistory(_options?: { silent?: boolean }): Promise<void> {
  throw new Error('not written yet');
}
export function syncVisibleTaskHistory(): void {
  throw new Error('not written yet');
}
export function reconcileTaskHistoryIdentities(): Promise<void> {
  throw new Error('not written yet');
}
export function taskFromHistoryIdentity(_taskId: string, _row: HistoryRow): VideoTaskRecord | null {
  throw new Error('not written yet');
}
export function attachSubmittedTaskIdentity(_task: VideoTaskRecord, _taskId: string): void {
  throw new Error('not written yet');
}
export function taskReferencesFromHistory(_row: HistoryRow): {
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
  recorded: boolean;
} {
  throw new Error('not written yet');
}
