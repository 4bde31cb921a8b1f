// Decides when a batch task may leave the queue, and keeps the requests of such tasks at least two seconds apart.
import { Failure } from '../../../../rules/failure.ts';
import { pause } from '../../../../rules/waits.ts';
import { taskIsActive } from '../../tasks/activity.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { submissionQueue } from '../state.ts';
import { wasJustRefused } from './busy-cloud.ts';
import { cloudAccess } from './obstacles.ts';

export const AUTOMATION_SPACING_MS = 2_000;
const LOOK_MS = 250;
const MAX_AT_ONCE = 10;
const NEVER = Number.POSITIVE_INFINITY;

export const FINAL_STATUSES: ReadonlySet<string> = new Set(['succeed', 'failed', 'submit_failed', 'cancelled']);

export const queueConcurrency = (unset: number): number =>
  Math.min(MAX_AT_ONCE, Math.max(1, Math.floor(submissionQueue.legacyTaskQueue.concurrency || unset)));

/** A task with an unknown outcome counts too: the cloud may have accepted it. */
export const automationActiveTaskCount = (): number =>
  taskList.tasks.filter(
    task => task.automationReferences && task.status !== 'queued' && !FINAL_STATUSES.has(task.status) && taskIsActive(task),
  ).length;

/** Returns true if another shot of the same batch is being prepared or waits for its turn. This one must then wait, too. */
export const followsUnsentShot = (task: VideoTaskRecord): boolean =>
  taskList.tasks.some(
    other =>
      other.status === 'submitting' &&
      batchIdOf(other) === batchIdOf(task) &&
      (!other.referencePreparationComplete || other.automationWaitingForRequest),
  );

/** How long to wait until `end`. A finite wait longer than the spacing means that the clock was set back. Then don't wait. */
function leftOfSpacing(end = 0): number {
  const left = end - Date.now();
  return Number.isFinite(left) && left > AUTOMATION_SPACING_MS ? 0 : Math.max(0, left);
}

/** How long the queue must hold the task. A page without the batch runner never sends a batch task. */
export function automationSubmissionDelay(task: VideoTaskRecord): number {
  if (!task.automationReferences) return 0;
  const isFree = batchIdOf(task)
    ? !cloudAccess.obstacle &&
      !wasJustRefused(task.automationReferences) &&
      window.DaveduBatchRunner?.canSubmit(task) &&
      !followsUnsentShot(task)
    : automationActiveTaskCount() < queueConcurrency(MAX_AT_ONCE);
  return isFree ? leftOfSpacing(submissionQueue.legacyTaskQueue.nextSubmissionAt) : NEVER;
}

/** `send` calls `dispatching` right before its request leaves. The spacing starts there, because storing the task takes time. */
export async function waitForAutomationRequestTurn<T>(
  task: VideoTaskRecord,
  send: (dispatching: () => void) => Promise<T>,
): Promise<T> {
  if (!task.automationReferences) return send(() => {});
  const queue = submissionQueue.legacyTaskQueue;
  const left = () => leftOfSpacing(queue.nextRequestAt);
  task.automationWaitingForRequest = true;
  while (taskIsActive(task) && left() > 0) await pause(Math.min(LOOK_MS, left()));
  task.automationWaitingForRequest = false;
  if (!taskIsActive(task)) throw new Failure('任务已停止或清空，未发送生成请求');

  queue.nextRequestAt = NEVER;
  task.automationRequestStartedAt ??= Date.now();
  let holdsTurn = true;
  const giveTurnBack = () => {
    if (holdsTurn) queue.nextRequestAt = Date.now() + AUTOMATION_SPACING_MS;
    holdsTurn = false;
  };
  return send(giveTurnBack).finally(giveTurnBack);
}
