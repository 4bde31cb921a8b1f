// Works out which shots the next run takes, and what is under way. The start of a run and the panel's buttons both use this, so
// that a button does what it says.
import { messageOf } from '../../../../rules/failure.ts';
import { money } from '../../../../rules/prices.ts';
import { own } from '../../../../rules/records.ts';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import type { TaskOptions } from '../../tasks/record.ts';
import {
  type Attempt,
  type BatchAttempts,
  batchFallbackCost,
  batchFallbackOptions,
  batchRunShots,
  hasFailed,
} from './attempts.ts';
import type { BatchExecution, BatchRecord, BatchSettings, BatchShot } from './batch.ts';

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
  /** What is paid for when the batch starts or continues. `tasks` are those that wait, and failed ones for the backup model. */
  unpaid: { shots: BatchShot[]; tasks: Attempt[] };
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
  const queued = attempts.tasks.filter(task => task.status === 'queued');
  const waiting = queued.length > 0;
  const remaining = new Set(remainingExecution(batch).map(({ id }) => id));
  const unfinished = remaining.size > 0;
  const isSubmitted = selected.length > 0 && !pending.length && !failures.length && !waiting && !unfinished;
  const continuationShots = isSubmitted && !batch.dirty ? batch.shots.filter(shot => !shot.taskId) : [];
  const { fallbackModel, fallbackResolution } = batch;
  const due = attempts.dueForFallback({ running: true, fallbackModel, fallbackResolution });
  // A run that continues makes only its own shots. The user may have left others out.
  const isUnderWay = waiting || unfinished;
  const shots = isUnderWay ? batch.shots.filter(({ id }) => remaining.has(id)) : [...pending, ...continuationShots];
  return {
    selected,
    rangeError,
    pending,
    failures,
    continuationShots,
    waiting,
    unfinished,
    needsFallback: due.length > 0,
    unpaid: { shots, tasks: [...queued, ...due] },
  };
}

/**
 * Counts the videos that are paid for when the batch starts or continues, and adds up their prices. Shots without a task get the
 * model of `settings`. The price is undefined if a model isn't sold.
 */
export function estimate(
  { batch, unpaid }: Pick<BatchProgress, 'unpaid'> & { batch: BatchRecord },
  catalog: readonly VideoServiceModel[],
  { model, resolution, duration }: BatchSettings,
): { count: number; price?: number } {
  const { fallbackModel, fallbackResolution } = batch;
  const modelOf = (wanted?: string) => catalog.find(({ id }) => id === wanted);
  const orders: TaskOptions[] = unpaid.shots.map(() => ({ model, resolution, duration_ms: duration * 1000 }));
  for (const task of unpaid.tasks) {
    try {
      orders.push(hasFailed(task) ? batchFallbackOptions(task, modelOf(fallbackModel), fallbackResolution) : task.options);
    } catch {
      // The backup model can't make this shot.
    }
  }
  let price = 0;
  for (const options of orders) {
    const sold = modelOf(options.model);
    if (!sold) return { count: orders.length };
    price += batchFallbackCost(sold, options);
  }
  return { count: orders.length, price: money(price) };
}
