import type { StoredTaskEntry, VideoTaskRecord } from './record.ts';

export function queryDerodoTask(_taskId: string): Promise<unknown> {
  throw new Error('not written yet');
}
export function queryTaskByChannel(_task: VideoTaskRecord, _channel: string): Promise<unknown> {
  throw new Error('not written yet');
}
export function queryTaskWithFallback(_task: VideoTaskRecord): Promise<{ channel: 'derodo'; data: unknown }> {
  throw new Error('not written yet');
}
/** Applies an answer to the task; true when the task reached a final state. */
export function normalizeDerodoQueryTaskResult(_task: VideoTaskRecord, _answer: unknown): boolean {
  throw new Error('not written yet');
}
export function derodoVideoUrl(_payload: unknown): string {
  throw new Error('not written yet');
}
export function upstreamFailureStatus(_value: unknown): boolean {
  throw new Error('not written yet');
}
export function derodoFailureDetail(_payload: unknown, _status?: string): string {
  throw new Error('not written yet');
}
export function isTaskNotFoundError(_error: unknown): boolean {
  throw new Error('not written yet');
}
export function isTaskDeletedError(_error: unknown): boolean {
  throw new Error('not written yet');
}
export function isTaskTerminalQueryError(_error: unknown): boolean {
  throw new Error('not written yet');
}
export function isTaskAuthError(_error: unknown): boolean {
  throw new Error('not written yet');
}
export function isTaskTransientQueryError(_error: unknown): boolean {
  throw new Error('not written yet');
}
export function recoverTaskFromServerHistory(_task: VideoTaskRecord): Promise<'succeeded' | 'failed' | 'processing' | ''> {
  throw new Error('not written yet');
}
export function hasRestoringTasks(): boolean {
  throw new Error('not written yet');
}
export function storedTaskNeedsRecovery(_entry: Pick<StoredTaskEntry, 'status'>): boolean {
  throw new Error('not written yet');
}
export function submissionLookupDue(_task: VideoTaskRecord): boolean {
  throw new Error('not written yet');
}
