// When a batch task may leave the queue, and the distance that the requests of such tasks keep from each other.
import { Failure } from '../../../../rules/failure.ts';
import { pause } from '../../../../rules/waits.ts';
import { taskIsActive } from '../../tasks/activity.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { submissionQueue } from '../state.ts';
import { wayToCloud } from './obstacles.ts';

export const AUTOMATION_SPACING_MS = 2_000;
const LOOK_MS = 250;
const MOST_AT_ONCE = 10;
const NEVER = Number.POSITIVE_INFINITY;

/** What neither counts as running beside a batch nor keeps it from being over. */
export const FINAL_STATUSES: ReadonlySet<string> = new Set(['succeed', 'failed', 'submit_failed', 'cancelled']);

export const queueConcurrency = (unset: number): number =>
  Math.min(MOST_AT_ONCE, Math.max(1, Math.floor(submissionQueue.legacyTaskQueue.concurrency || unset)));

/** A task whose outcome is unknown counts: it may have been accepted. */
export const automationActiveTaskCount = (): number =>
  taskList.tasks.filter(
    task => task.automationReferences && task.status !== 'queued' && !FINAL_STATUSES.has(task.status) && taskIsActive(task),
  ).length;

/** Whether an earlier shot of the batch has yet to send its request: a shot with a slow reference is not overtaken. */
export const followsUnsentShot = (task: VideoTaskRecord): boolean =>
  taskList.tasks.some(
    other =>
      other.status === 'submitting' &&
      batchIdOf(other) === batchIdOf(task) &&
      (!other.referencePreparationComplete || other.automationWaitingForRequest),
  );

/** What is left of the distance to the task before. More than the whole of it only comes from a clock that was set back. */
function leftOfSpacing(end = 0): number {
  const left = end - Date.now();
  return Number.isFinite(left) && left > AUTOMATION_SPACING_MS ? 0 : Math.max(0, left);
}

/** How long the queue has to hold the task. A page without the batch runner holds a batch task for ever. */
export function automationSubmissionDelay(task: VideoTaskRecord): number {
  if (!task.automationReferences) return 0;
  const isFree = batchIdOf(task)
    ? !wayToCloud.obstacle && window.DaveduBatchRunner?.canSubmit(task) && !followsUnsentShot(task)
    : automationActiveTaskCount() < queueConcurrency(MOST_AT_ONCE);
  return isFree ? leftOfSpacing(submissionQueue.legacyTaskQueue.nextSubmissionAt) : NEVER;
}

/** `send` calls `dispatching` right before its request leaves: storing the task first takes time that must not count. */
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
