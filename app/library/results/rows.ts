/**
 * What the journal knows of a video that lands by itself: the binding ties a paid submission to its project before it leaves, the
 * row follows the task until its film stands in that project's folder. Both change only inside a journal write.
 */
import { createHash } from 'node:crypto';
import { Failure } from '../../rules/failure.ts';
import { own, setOwn, stringOf, objectOf } from '../../rules/records.ts';
import type { SaveFailure } from '../../rules/save-failures.ts';
import { isFailureWord, words } from '../../rules/task-status.ts';
import { taskReply } from '../../rules/task-reply.ts';
import { cleanTaskNo } from '../../rules/work-numbers.ts';
import { validId } from '../storage.ts';

/** A `nextAt` that never comes. */
export const never = Number.MAX_SAFE_INTEGER;

export interface SubmissionBinding {
  requestKey: string;
  projectId: string;
  projectName: string;
  taskNo: string;
  name: string;
  versionGroupId: string;
  sourceTaskId: string;
  createdAt: number;
  /** No lookup by key before this time. */
  nextAt?: number;
  /** Once known it never changes. */
  taskId?: string;
  workVersion?: number;
  workNo?: string;
}

export type ResultState =
  | 'waiting'
  | 'queued'
  | 'saving'
  | 'saved'
  | 'error'
  | 'upscale_waiting'
  | 'discarded'
  | 'expired'
  | 'generation_failed'
  | 'source_only';

export interface UpscaleJob {
  status: string;
  attempt: number;
  resolution: string;
  error: string;
}

export type SaveReceipt =
  | { state: 'confirmed'; at: number; bytes: number; sha256: string }
  | { state: 'not_required'; at: number }
  | { state: 'pending'; attempts: number; nextAt: number; message: string };

export interface LocalResultRow {
  /** Also the asset id of the saved film. */
  id: string;
  taskId: string;
  projectId: string;
  projectName: string;
  name: string;
  kind: 'video';
  state: ResultState;
  /** 2 since results belong to projects; rows without it are shown and never touched. */
  protocol?: number;
  attempts: number;
  nextAt?: number;
  createdAt: number;
  taskNo?: string;
  requestKey?: string;
  versionGroupId?: string;
  sourceTaskId?: string;
  /** The cloud reported the film as finished. */
  completed?: boolean;
  error?: string;
  saveFailure?: Omit<SaveFailure, 'message'>;
  unavailableReason?: string;
  assetId?: string;
  savedAt?: number;
  /** The task number came after the file had its name. */
  numberPending?: boolean;
  workVersion?: number;
  workNo?: string;
  upscale?: UpscaleJob;
  upscaleCheckAt?: number;
  /** It is settled which film is the final one. */
  upscaleDone?: boolean;
  /** The row of the upscaled film, when that is the final one. */
  primaryResultId?: string;
  upscaleSourceTaskId?: string;
  upscaleAttempt?: number;
  optionalUpscaleId?: string;
  optionalUpscaleStatuses?: Record<string, string>;
  optionalUpscalePending?: boolean;
  /** Older releases kept some films only as sources for upscaling. */
  sourceOnly?: boolean;
  poolSaveReceipt?: SaveReceipt;
}

export interface ResultRecords {
  results: Record<string, LocalResultRow>;
  bindings: Record<string, SubmissionBinding>;
}

export const resultId = (taskId: string): string =>
  `auto-${createHash('sha256').update(`video:${taskId}`).digest('hex').slice(0, 32)}`;
