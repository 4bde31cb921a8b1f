// Works out which shots the next run takes, and what is under way. The start of a run and the panel's buttons both use this, so
// that a button does what it says.
import { messageOf } from '../../../../rules/failure.ts';
import { own } from '../../../../rules/records.ts';
import { type Attempt, type BatchAttempts, batchRunShots } from './attempts.ts';
import type { BatchExecution, BatchRecord, BatchShot } from './batch.ts';

export const runRange = ({ runScope, runFrom = 1, runTo, shots }: BatchRecord): { from: number; to: number } =>
  runScope === 'range' ? { from: Number(runFrom), to: Number(runTo ?? shots.length) } : { from: 1, to: shots.length };

/** The items of the current run that are still to be prepared. */
export function remainingExecution({ execution, shots }: BatchRecord): BatchExecution['items'] {
  const open = new Set(shots.filter(shot => !shot.taskId).map(({ id }) => id));
  return execution?.items.filter(({ id }) => open.has(id) && own(execution.errors, id) === undefined) ?? [];
}

/** True when the current run has no shot left to submit, no task to wait for, and no failure to try on the backup model. */
export const runIsOver = (batch: BatchRecord, attempts: BatchAttempts<Attempt>): boolean =>
  !remainingExecution(batch).length && !attempts.areOpen && !attempts.dueForFallback().length;

export interface BatchProgress {
  /** The shots of the run range; none when the range is invalid. */
  selected: BatchShot[];
  rangeError: string;
  /** Selected shots without a task. */
  pending: BatchShot[];
  /** Selected shots that may be retried. */
  failures: BatchShot[];
  /** The shots that still have no task after the whole range was submitted. Empty until then, and while a shot may be retried. */
  continuationShots: BatchShot[];
  /** True while a task of the batch is queued. */
  waiting: boolean;
  /** True while the current run has shots left to prepare. */
  unfinished: boolean;
  /** True when a failed task would go to the backup model if the batch ran. */
  needsFallback: boolean;
}

export function batchProgress(batch: BatchRecord, attempts: BatchAttempts<Attempt>): BatchProgress {
  const { from, to } = runRange(batch);
  let selected: BatchShot[] = [];
  let rangeError = '';
  try {
    selected = batchRunShots({ ...batch, runFrom: from, runTo: to });
  } catch (error) {
    rangeError = messageOf(error);
  }
  const pending = selected.filter(shot => !shot.taskId);
  const failures = selected.filter(shot => attempts.canRetry(shot));
  const waiting = attempts.tasks.some(task => task.status === 'queued');
  const unfinished = remainingExecution(batch).length > 0;
  const isSubmitted = selected.length > 0 && !pending.length && !failures.length && !waiting && !unfinished;
  const { fallbackModel, fallbackResolution } = batch;
  return {
    selected,
    rangeError,
    pending,
    failures,
    continuationShots: isSubmitted && !batch.dirty ? batch.shots.filter(shot => !shot.taskId) : [],
    waiting,
    unfinished,
    needsFallback: attempts.dueForFallback({ running: true, fallbackModel, fallbackResolution }).length > 0,
  };
}
