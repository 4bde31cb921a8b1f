import type { VideoTaskRecord } from '../tasks/record.ts';

export interface EnqueueOptions {
  /** The new tasks stand directly above this one. */
  insertAfter?: VideoTaskRecord | null;
  clearInputs?: boolean;
  statusText?: string;
  /** The clear generation that the caller saw. */
  generation?: number;
}

export function handleGenerateClick(): Promise<void> {
  throw new Error('not written yet');
}
export function generate(): Promise<void> {
  throw new Error('not written yet');
}
export function enqueueTasks(_tasks: readonly VideoTaskRecord[], _options: EnqueueOptions = {}): boolean {
  throw new Error('not written yet');
}
export function processTaskQueue(): void {
  throw new Error('not written yet');
}
export function scheduleTaskQueue(_delay?: number): void {
  throw new Error('not written yet');
}
export function queuedTasksInOrder(): VideoTaskRecord[] {
  throw new Error('not written yet');
}
export function submitQueuedTask(_task: VideoTaskRecord): Promise<void> {
  throw new Error('not written yet');
}
export function deferCapacitySubmission(_task: VideoTaskRecord, _error: unknown): boolean {
  throw new Error('not written yet');
}
