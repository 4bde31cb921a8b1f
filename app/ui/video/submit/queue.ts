// The page's queue of paid video tasks. Tasks are stored before they are sent. Older tasks are sent first, unless they have to
// wait. When the cloud is full, the whole queue waits. `submitQueuedTask` changes a task's status before its first `await`, so
// the queue can't start a task twice.
import { messageOf } from '../../../rules/failure.ts';
import { backOff, tries } from '../../../rules/waits.ts';
import { refreshLoginStatus } from '../account/credits.ts';
import { factsOf, refusal, VideoFailure } from '../failure.ts';
import { validateTaskMedia } from '../models/checks.ts';
import { selectedDerodoModel } from '../models/chosen.ts';
import { projectWorkspaceEnabled, requireGenerationProject } from '../project.ts';
import { setStatus, setStatusSuccess } from '../status-line.ts';
import { taskIsActive } from '../tasks/activity.ts';
import { batchIdOf, filterAutomationImages, filterAutomationMedia } from '../tasks/batch-references.ts';
import { persistSubmittedTaskId, persistTaskList } from '../tasks/entries.ts';
import { historyFindImageUrl } from '../tasks/history-addresses.ts';
import { generationIdempotencyKey, taskStorageKey } from '../tasks/keys.ts';
import { displayTaskNo, isDuplicateGeneratedTask, taskNoBase } from '../tasks/numbers.ts';
import { firstTaskIndexForBase, sortTaskListByDuplicateLabels } from '../tasks/order.ts';
import { claimTask, isClaimed, ownsTask, releaseTask } from '../tasks/ownership.ts';
import { dropDeletedTask, pollTaskUntilDone } from '../tasks/polling.ts';
import { derodoVideoUrl, isTaskDeletedError } from '../tasks/query.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { DaveduTaskRecordStore } from '../tasks/record-store.ts';
import { lookupSubmission, RECEIPT_MISSING, recoverTaskSubmission } from '../tasks/recovery.ts';
import { attachSubmittedTaskIdentity } from '../tasks/removal.ts';
import { sendable, taskList } from '../tasks/state.ts';
import { mayTryAgain, noteAccepted, refusedAt } from './batch/busy-cloud.ts';
import { findObstacle, type Obstacle } from './batch/obstacles.ts';
import { AUTOMATION_SPACING_MS, automationSubmissionDelay } from './batch/pacing.ts';
import { submissionQueue } from './state.ts';
import {
  failureSummary,
  isDerodoSubmissionTimeout,
  recordTaskRequest,
  type SubmissionResult,
  submitDerodoTaskWithRecovery,
} from './submission.ts';

const SLOW_RECEIPT_MS = 4_000;
const UNBOUNDED_WAIT_MS = 1_000;
const MAX_CAPACITY_RETRIES = 6;
const MAX_LOOKUPS = 5;
/** With these codes the cloud was too full to accept a task, so the task may be sent again with the same key. */
const CAPACITY_CODES = new Set([
  'submission_capacity',
  'media_preparation_capacity',
  'admission_unavailable',
  'request_capacity',
]);

interface EnqueueOptions {
  /** New tasks are placed directly above this one, unless they are copies of an earlier task. */
  insertAfter?: VideoTaskRecord | null;
  statusText?: string;
  /** The `taskClearGeneration` that the caller saw. If the task list was cleared after that, nothing is queued. */
  generation?: number;
}

/** Queues the tasks, without those that were cancelled or cleared. If one of the remaining tasks is invalid, none is queued. */
export function enqueueTasks(tasks: readonly VideoTaskRecord[], options: EnqueueOptions = {}): boolean {
  const current = taskList.taskClearGeneration;
  if (!tasks.length || taskList.taskClearInFlight || (options.generation ?? current) !== current) return false;
  const kept = tasks.filter(
    task => task && !task.cancelled && (!Number.isInteger(task.clearGeneration) || task.clearGeneration === current),
  );
  if (!kept.length) return false;
  try {
    for (const task of kept) validateNew(task);
  } catch (error) {
    setStatus(messageOf(error), true);
    return false;
  }
  for (const task of kept) {
    task.projectId ||= String(window.rozudovuLibrary?.currentProject() ?? '');
    task.images = allowedImages(task);
  }
  insert(kept, options.insertAfter);
  kept.forEach(claimTask);
  persistTaskList();
  setStatus(options.statusText || `已加入任务队列：${tasks.length} 条，正在并行提交`);
  processTaskQueue();
  return true;
}

const allowedImages = ({ images, automationReferences: references }: VideoTaskRecord) =>
  references ? filterAutomationImages(images, references) : images;

function validateNew(task: VideoTaskRecord): void {
  if (projectWorkspaceEnabled()) {
    requireGenerationProject(task.projectId);
    task.versionGroupId ||= task.localId || task.parentTaskId || '';
  }
  const { automationReferences: references, media, options } = task;
  validateTaskMedia(
    options.model || selectedDerodoModel(),
    allowedImages(task),
    references ? filterAutomationMedia(media, references) : media,
    options.video_aspect_ratio || '16:9',
  );
}

/** Puts new tasks in reverse order at the top or above the given task. Copies of an earlier task go next to it. */
function insert(tasks: readonly VideoTaskRecord[], above: VideoTaskRecord | null | undefined): void {
  const bases = new Set(tasks.filter(isDuplicateGeneratedTask).map(task => taskNoBase(displayTaskNo(task))));
  const [base] = bases.size === 1 ? bases : [];
  const group = base ? firstTaskIndexForBase(base) : -1;
  const [place, added] =
    group >= 0 ? [group, tasks] : [above && !base ? Math.max(0, taskList.tasks.indexOf(above)) : 0, tasks.toReversed()];
  taskList.set({ tasks: taskList.tasks.toSpliced(place, 0, ...added) });
  if (base) sortTaskListByDuplicateLabels();
}

// ---- Starting waiting tasks

const SLOTS = 2;

/** At most two tasks are submitted at a time. A batch shot no longer counts when it only waits for the cloud's receipt. */
export function availableProcessingSlots(): number {
  const held = taskList.tasks.filter(
    task =>
      task.status === 'submitting' &&
      !(task.automationReferences?.batchId?.startsWith('hang-') && task.referencePreparationComplete),
  );
  return Math.max(0, SLOTS - held.length);
}

/** Shots that the cloud was too busy for come last, so that one that it always refuses doesn't keep the others from being tried. */
export const queuedTasksInOrder = (): VideoTaskRecord[] =>
  taskList.tasks
    .filter(task => task.status === 'queued' && taskIsActive(task))
    .sort(
      (a, b) => refusedAt(a.automationReferences) - refusedAt(b.automationReferences) || (a.queueSeq || 0) - (b.queueSeq || 0),
    );

let capacityWaitBegan = 0;
/** Returns how much longer to wait for a full cloud. After the clock was set back, don't wait: the end could be hours away. */
export const capacityWaitMs = (): number =>
  Date.now() < capacityWaitBegan ? 0 : (submissionQueue.submissionCapacityUntil ?? 0) - Date.now();

/** Starts the waiting tasks that can be sent now. Safe to call at any time. */
export function processTaskQueue(): void {
  const key = taskStorageKey();
  // No task is paid for while its record can't be stored.
  if (taskList.taskStorageModuleUnavailable || taskList.taskClearInFlight || !key || taskList.taskStorageReadyKey !== key) return;
  // If storing the tasks has failed before, try again: another page, or the next start, finds only stored tasks.
  if (DaveduTaskRecordStore.failure(key)) persistTaskList();
  const hold = capacityWaitMs();
  if (hold > 0) {
    scheduleTaskQueue(hold);
    return;
  }
  let slots = availableProcessingSlots();
  if (!slots) return;
  for (const task of queuedTasksInOrder()) {
    if (!slots) break;
    const wait = automationSubmissionDelay(task);
    if (wait > 0) {
      // Redraw the card: it says what the task waits for, and that may have changed.
      taskList.changed();
      scheduleTaskQueue(wait);
      continue;
    }
    slots--;
    void submitQueuedTask(task);
  }
}

/** From now on the queue runs whenever `sendable` reports that something may be sent. */
export const startTaskQueue = (): void => void sendable.onChange(processTaskQueue);

/** Only one timer runs at a time. A later call with a shorter delay is ignored: the queue also runs after every submission. */
export function scheduleTaskQueue(delay = Number.POSITIVE_INFINITY): void {
  const queue = submissionQueue.legacyTaskQueue;
  if (queue.queueTimer) return;
  queue.queueTimer = setTimeout(
    () => {
      queue.queueTimer = null;
      processTaskQueue();
    },
    Number.isFinite(delay) ? Math.max(1, delay) : UNBOUNDED_WAIT_MS,
  );
}

/** "任务 #12 已受理", or "任务已受理" for a task without number. */
const taskMessage = (no: string, text: string) => (no ? `任务 #${no} ${text}` : `任务${text}`);

export async function submitQueuedTask(task: VideoTaskRecord): Promise<void> {
  if (task?.status !== 'queued' || !taskIsActive(task)) return;
  const wait = Math.max(capacityWaitMs(), automationSubmissionDelay(task));
  if (wait > 0) return scheduleTaskQueue(wait);
  if (task.automationReferences) submissionQueue.legacyTaskQueue.nextSubmissionAt = Date.now() + AUTOMATION_SPACING_MS;
  const generation = taskList.taskClearGeneration;
  const no = displayTaskNo(task);
  taskList.update(task, {
    status: 'submitting',
    submissionPhase: 'preparing',
    isBeingLookedUp: !isClaimed(task),
    referencePreparationComplete: false,
    id: no ? `提交中 #${no}` : '提交中',
    success: true,
    error: '',
    pollFailureCount: 0,
    channel: 'derodo',
  });
  generationIdempotencyKey(task);
  persistTaskList();
  setStatus(no ? `正在提交任务 #${no}...` : '正在提交任务...');
  const slow = setTimeout(() => {
    if (task.status === 'submitting') setStatus(`${no ? `任务 #${no} ` : ''}正在由 DerODO 接收，请稍候...`);
  }, SLOW_RECEIPT_MS);

  const isActive = () => taskIsActive(task, generation);
  try {
    // The answer is applied further down: an error while showing it must not make an accepted task look refused.
    const outcome = await sendIfOwned(task).then(
      result => () => applyResult(task, result, no),
      async (error: unknown) => {
        const obstacle = await obstacleBefore(task, error);
        if (obstacle && obstacle !== 'balance') return () => putBack(task, '本次尚未提交，等待继续');
        return () => {
          applyFailure(task, error, no, isActive);
          // The cloud would refuse the same key again, even when the account has credits. So the shot needs a new task.
          if (obstacle) window.DaveduBatchRunner?.freeShot(task);
          // The user has deleted the card in another page. This is no failure of the model, and the card must not come back.
          else if (isTaskDeletedError(error)) dropDeletedTask(task);
        };
      },
    );
    // If the card is gone by now, it gets no result. The cloud keeps its own record.
    if (isActive()) outcome();
  } finally {
    clearTimeout(slow);
    if (task.status !== 'queued') releaseTask(task);
    refreshLoginStatus().catch(() => {});
    processTaskQueue();
  }
}

/** Finds what has kept a batch shot from being sent, if it wasn't the shot itself. */
async function obstacleBefore(task: VideoTaskRecord, error: unknown): Promise<Obstacle | 'stop' | undefined> {
  if (error instanceof StoppedShot) return 'stop';
  const { taskId, generationFailed } = factsOf(error);
  if (!batchIdOf(task) || taskId || generationFailed || isCapacityError(error)) return undefined;
  const isUnclear = isDerodoSubmissionTimeout(error);
  // An order of the backup model is never repeated once its outcome was unclear.
  const isLast = isUnclear && task.automationReferences?.fallbackOf !== undefined;
  const obstacle = (await findObstacle(task, error)) ?? (!isLast && mayTryAgain(task, error) ? 'busy' : undefined);
  if (!isUnclear) return obstacle;
  // The request may have arrived, so the task is looked up and not put back. `findObstacle` still makes the other shots wait.
  task.cutOff = obstacle === 'line' || obstacle === 'busy';
  return undefined;
}

/** Sends the task. If another page may have sent it already, it is looked up instead, like any task whose receipt is missing. */
async function sendIfOwned(task: VideoTaskRecord): Promise<SubmissionResult> {
  const wasClaimed = isClaimed(task);
  if ((await ownsTask(task)) && (wasClaimed || (await isUnsent(task)))) return submitDerodoTaskWithRecovery(task);
  throw new VideoFailure('任务正在另一页面提交', { submissionOutcomeUnknown: true });
}

/** Thrown if the user has paused or replaced the batch while its shot was being looked up. */
class StoppedShot extends VideoFailure {}

/** Asks the cloud, because a shot that was waiting when this page was opened may have been sent from another page. */
async function isUnsent(task: VideoTaskRecord): Promise<boolean> {
  const assertNotStopped = () => {
    if (batchIdOf(task) && window.DaveduBatchRunner?.isStopped(task)) throw new StoppedShot('批量已暂停，视频尚未提交');
  };
  // If the cloud is only too busy to answer, ask again: a failed shot would be made by the backup model, at its price.
  const again = (error: unknown) => {
    const { status = 0, code } = factsOf(error);
    return taskIsActive(task) && (status === 429 || status >= 500) && code !== 'desktop_network_error';
  };
  const lookup = () => {
    assertNotStopped();
    return lookupSubmission(task.idempotencyKey);
  };
  try {
    const { state } = await tries({ count: MAX_LOOKUPS, pauseMs: backOff.capacity, again }, lookup);
    if (state !== 'not_found') return false;
    assertNotStopped();
    task.isBeingLookedUp = false;
    return true;
  } catch (error) {
    releaseTask(task);
    // This page has sent nothing. So after a broken connection the task waits, like any other shot.
    throw Object.assign(error as VideoFailure, { videoSubmitted: false });
  }
}

/** The cloud's history may show the finished task before its receipt arrives. The late receipt must not reset the task. */
const isSettled = (task: VideoTaskRecord) =>
  Boolean(task.parentTaskId) && (task.status === 'succeed' || task.status === 'failed');

function applyResult(task: VideoTaskRecord, result: SubmissionResult, no: string): void {
  noteAccepted(task);
  const settled = isSettled(task) && task.parentTaskId === result.id;
  task.capacityRetries = 0;
  attachSubmittedTaskIdentity(task, result.id);
  // First of all, store the accepted task with the cloud's id.
  persistSubmittedTaskId(task);
  if (settled) {
    recordTaskRequest(task, result);
    return;
  }

  const { processing_stage: stage, status, message } = result.response;
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  taskList.update(task, {
    processingStage: text(stage),
    queryStatus: text(status).toLowerCase(),
    message: text(message),
    success: true,
    pollFailureCount: 0,
  });
  const videoUrl = result.reconciliationRequired ? '' : derodoVideoUrl({ video_url: result.immediateVideoUrl });
  if (videoUrl) {
    const coverUrl = historyFindImageUrl(result.response, 'cover') || task.coverUrl || '';
    taskList.update(task, { status: 'succeed', error: '', videoUrl, coverUrl });
    setStatusSuccess(taskMessage(no, '已完成'));
  } else {
    taskList.update(task, { status: 'processing', error: result.error ?? '' });
    setStatus(taskMessage(no, result.reconciliationRequired ? '正在确认中，请稍候' : '已受理，可查询进度'));
  }
  recordTaskRequest(task, result);
  persistTaskList();
  if (!videoUrl) void pollTaskUntilDone(task);
}

function applyFailure(task: VideoTaskRecord, thrown: unknown, no: string, isActive: () => boolean): void {
  if (isSettled(task)) {
    persistTaskList();
    return;
  }
  let error = thrown;
  const { taskId, submissionOutcomeUnknown } = factsOf(error);
  if (task.submissionPhase === 'preparing' && !task.parentTaskId && !taskId && !submissionOutcomeUnknown) {
    const facts = factsOf(error);
    error = refusal(messageOf(error, '素材准备未完成'), facts.code, { ...facts });
  }
  if (deferCapacitySubmission(task, error)) return;
  if (taskId) attachSubmittedTaskIdentity(task, taskId);
  recordTaskRequest(task, { failure: failureSummary(error) });
  if (!isActive()) return;

  if (isDerodoSubmissionTimeout(error)) {
    taskList.update(task, { status: 'reconciliation_required', success: false, error: RECEIPT_MISSING });
    setStatus(taskMessage(no, '提交结果正在核对'));
    persistTaskList();
    void recoverTaskSubmission(task, { automatic: true }).then(() => task.parentTaskId && noteAccepted(task));
    return;
  }
  const text = messageOf(error, '任务提交失败');
  taskList.update(task, { status: 'submit_failed', success: false, error: text, id: no ? `失败 #${no}` : '失败' });
  setStatus(taskMessage(no, `提交失败：${text}`), true);
  persistTaskList();
}

function putBack(task: VideoTaskRecord, notice: string, change: Partial<VideoTaskRecord> = {}): void {
  taskList.update(task, { ...change, status: 'queued', success: true, error: notice });
  persistTaskList();
  setStatus(notice);
}

function isCapacityError(error: unknown): boolean {
  const { status = 0, code = '', videoSubmitted } = factsOf(error);
  return [429, 503].includes(status) && videoSubmitted === false && CAPACITY_CODES.has(code);
}

/** If the cloud was too full to accept the task, puts it back into the queue and makes all others wait too. */
export function deferCapacitySubmission(task: VideoTaskRecord, error: unknown): boolean {
  if (!isCapacityError(error)) return false;
  const { retryAfterMs } = factsOf(error);
  const count = Math.min(MAX_CAPACITY_RETRIES, (task.capacityRetries ?? 0) + 1);
  // The random part keeps pages that were refused together from trying again at the same moment.
  const wait = Math.max(retryAfterMs || 5_000, backOff.capacity(count)) + Math.floor(Math.random() * 2_000);
  submissionQueue.set({ submissionCapacityUntil: Date.now() + Math.max(capacityWaitMs(), wait) });
  capacityWaitBegan = Date.now();
  putBack(task, '提交繁忙，正在排队重试，本次尚未受理', { capacityRetries: count });
  scheduleTaskQueue(capacityWaitMs());
  return true;
}
