import type { VideoTaskRecord } from '../tasks/record.ts';

export interface SubmissionResult {
  /** The id to follow. */
  id: string;
  /** The id that the reply names. */
  task_id: string;
  immediateVideoUrl?: string;
  reconciliationRequired?: boolean;
  error?: string;
  response: Record<string, unknown>;
}

export function submitDerodoTask(_task: VideoTaskRecord, _options: { isActive?: () => boolean } = {}): Promise<SubmissionResult> {
  throw new Error('not written yet');
}
export function submitDerodoTaskWithRecovery(_task: VideoTaskRecord): Promise<SubmissionResult> {
  throw new Error('not written yet');
}
export function isDerodoSubmissionTimeout(_error: unknown): boolean {
  throw new Error('not written yet');
}
export function derodoReconciliationMessage(_payload: unknown): string {
  throw new Error('not written yet');
}
export function generationResultIsPending(_payload: unknown): boolean {
  throw new Error('not written yet');
}
export function derodoMediaFromTask(_task: VideoTaskRecord): { type: string; url: string; name?: string }[] {
  throw new Error('not written yet');
}
export function recordTaskRequest(_task: VideoTaskRecord, _data: object): void {
  throw new Error('not written yet');
}
