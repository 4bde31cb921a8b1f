import type { AutomationReferences, ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from './record.ts';

export interface RegenerateOverrides {
  label?: string;
  prompt?: string;
  fixedPrompt?: string;
  requestPrompt?: string;
  images?: ReferenceImageItem[];
  media?: ReferenceMediaItem[];
  automationReferences?: AutomationReferences | null;
}

/** What the cloud knows about one idempotency key. */
export interface VideoSubmissionLookup {
  ok: boolean;
  state: 'found' | 'not_found' | 'not_submitted' | 'deleted' | 'expired' | (string & {});
  taskId?: string;
  message?: string;
}

export interface LookupSchedule {
  attempts: number;
  nextAt: number;
  stopped: boolean;
}

export const submissionLookupSchedule = new WeakMap<VideoTaskRecord, LookupSchedule>();
/** Tasks whose lookup is in flight: their cards say "查询中…". */
export const submissionLookupTasks = new WeakSet<VideoTaskRecord>();

export function regenerateTask(_sourceTask: VideoTaskRecord, _overrides?: RegenerateOverrides): boolean {
  throw new Error('not written yet');
}
export function buildReplacementTask(_sourceTask: VideoTaskRecord, _overrides?: RegenerateOverrides): VideoTaskRecord {
  throw new Error('not written yet');
}
export function taskHasPendingResubmission(_sourceTask: VideoTaskRecord): boolean {
  throw new Error('not written yet');
}
export function recoverPendingTaskSubmissions(): void {
  throw new Error('not written yet');
}
export function recoverTaskSubmission(_task: VideoTaskRecord, _options?: { automatic?: boolean }): Promise<void> {
  throw new Error('not written yet');
}
