import type { StoredTaskEntry, VideoTaskRecord } from './record.ts';

export function taskIsActive(_task: VideoTaskRecord | null | undefined, _generation?: number): boolean {
  throw new Error('not written yet');
}
export function taskIsCancelled(
  _task: VideoTaskRecord | StoredTaskEntry | { parentTaskId?: string; idempotencyKey?: string } | string | null | undefined,
): boolean {
  throw new Error('not written yet');
}
export function markTaskCancelled(_task: VideoTaskRecord): void {
  throw new Error('not written yet');
}
export function pollTaskUntilDone(_task: VideoTaskRecord): Promise<void> {
  throw new Error('not written yet');
}
export function waitForTaskPollRetry(_task: VideoTaskRecord, _delayMs: number): Promise<void> {
  throw new Error('not written yet');
}
export function reconcileTaskQueryError(
  _task: VideoTaskRecord,
  _error: unknown,
  _clearGeneration: number,
): Promise<'succeeded' | 'failed' | 'processing' | 'retry' | 'inactive'> {
  throw new Error('not written yet');
}
export function restartTaskPolling(_task: VideoTaskRecord): Promise<void> {
  throw new Error('not written yet');
}
