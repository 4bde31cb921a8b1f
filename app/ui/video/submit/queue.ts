// The one line in which every paid video task of the page waits. Tasks are stored before anything is sent, start in the order
// in which they were made, and all wait when the cloud is full. A task leaves the status "queued" before its submission first
// waits for anything, so no pass of the queue can start it twice.
import { messageOf } from '../../../rules/failure.ts';
import { backOff } from '../../../rules/waits.ts';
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
const MOST_CAPACITY_RETRIES = 6;
/** Refusals that the cloud makes before it admits a task: after them it takes the same key again. */
const CAPACITY_CODES = new Set([
  'submission_capacity',
  'media_preparation_capacity',
  'admission_unavailable',
  'request_capacity',
]);

interface EnqueueOptions {
  /** The new tasks stand directly above this one. */
  insertAfter?: VideoTaskRecord | null;
  statusText?: string;
  /** The clear generation that the caller saw. */
  generation?: number;
}

/** Queues all of the tasks or none. */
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

/** New tasks stand on top, the last one first; copies of an earlier task stand with it. */
function insert(tasks: readonly VideoTaskRecord[], above: VideoTaskRecord | null | undefined): void {
  const bases = new Set(tasks.filter(isDuplicateGeneratedTask).map(task => taskNoBase(displayTaskNo(task))));
  const [base] = bases.size === 1 ? bases : [];
  const group = base ? firstTaskIndexForBase(base) : -1;
  const [place, added] =
    group >= 0 ? [group, tasks] : [above && !base ? Math.max(0, taskList.tasks.indexOf(above)) : 0, tasks.toReversed()];
  taskList.set({ tasks: taskList.tasks.toSpliced(place, 0, ...added) });
  if (base) sortTaskListByDuplicateLabels();
}

// ---- Starting what waits

const SLOTS = 2;

/** Two tasks at most prepare their references. A batch shot that only waits for the cloud's receipt gives its place back. */
export function availableProcessingSlots(): number {
  const held = taskList.tasks.filter(
    task =>
      task.status === 'submitting' &&
      !(task.automationReferences?.batchId?.startsWith('hang-') && task.referencePreparationComplete),
  );
  return Math.max(0, SLOTS - held.length);
}

export const queuedTasksInOrder = (): VideoTaskRecord[] =>
  taskList.tasks
    .filter(task => task.status === 'queued' && taskIsActive(task))
    .sort((a, b) => (a.queueSeq || 0) - (b.queueSeq || 0));

let holdBegan = 0;
/** A clock that shows less than it did when the hold began has been set back: its end may be hours away. */
export const capacityHold = (): number =>
  Date.now() < holdBegan ? 0 : (submissionQueue.submissionCapacityUntil ?? 0) - Date.now();

/** Safe to call at any time and from anywhere. */
export function processTaskQueue(): void {
  const key = taskStorageKey();
  // Nothing is paid for whose record can't be kept.
  if (taskList.taskStorageModuleUnavailable || taskList.taskClearInFlight || !key || taskList.taskStorageReadyKey !== key) return;
  // Nobody else would write down what waits: another page, or the next start, would look for it in vain.
  if (DaveduTaskRecordStore.failure(key)) persistTaskList();
  const hold = capacityHold();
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
      // What the task waits for may be something else by now, and stands on its card.
      taskList.changed();
      scheduleTaskQueue(wait);
      continue;
    }
    slots--;
    void submitQueuedTask(task);
  }
}

/** From here on the queue sends by itself whatever may be sent. */
export const startTaskQueue = (): void => void sendable.onChange(processTaskQueue);

/** One check is armed at a time. A shorter wait that comes later is dropped: every end of a submission runs the queue anyway. */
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
const said = (no: string, text: string) => (no ? `任务 #${no} ${text}` : `任务${text}`);

export async function submitQueuedTask(task: VideoTaskRecord): Promise<void> {
  if (task?.status !== 'queued' || !taskIsActive(task)) return;
  const wait = Math.max(capacityHold(), automationSubmissionDelay(task));
  if (wait > 0) return scheduleTaskQueue(wait);
  if (task.automationReferences) submissionQueue.legacyTaskQueue.nextSubmissionAt = Date.now() + AUTOMATION_SPACING_MS;
  const generation = taskList.taskClearGeneration;
  const no = displayTaskNo(task);
  taskList.update(task, {
    status: 'submitting',
    submissionPhase: 'preparing',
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
    // Whatever goes wrong while an answer is put on the card must not make an accepted task look refused.
    const outcome = await sendOwn(task).then(
      result => () => applyResult(task, result, no),
      async (error: unknown) => {
        const obstacle = await obstacleBefore(task, error);
        if (obstacle && obstacle !== 'balance') return () => putBack(task, '本次尚未提交，等待继续');
        return () => {
          applyFailure(task, error, no, isActive);
          // The cloud keeps its refusal with the key: once there is money again, the shot needs another task.
          if (obstacle) window.DaveduBatchRunner?.freeShot(task);
          // The user has deleted its card in another page: no model has failed with it, and it must not come back.
          else if (isTaskDeletedError(error)) dropDeletedTask(task);
        };
      },
    );
    // The cloud keeps what it recorded; a card that is gone gets no result.
    if (isActive()) outcome();
  } finally {
    clearTimeout(slow);
    if (task.status !== 'queued') releaseTask(task);
    refreshLoginStatus().catch(() => {});
    processTaskQueue();
  }
}

/** What has kept a shot from being sent, other than itself. */
async function obstacleBefore(task: VideoTaskRecord, error: unknown): Promise<Obstacle | undefined> {
  const { taskId, generationFailed } = factsOf(error);
  if (!batchIdOf(task) || taskId || generationFailed || isFull(error)) return undefined;
  const obstacle = findObstacle(task, error);
  if (!isDerodoSubmissionTimeout(error)) return obstacle;
  // It may have arrived: the run waits all the same, and the task is looked up.
  void obstacle.then(found => (task.cutOff = found === 'line'));
  return undefined;
}

/** What another page may have sent already is looked up like any task whose receipt is missing. */
async function sendOwn(task: VideoTaskRecord): Promise<SubmissionResult> {
  const wasClaimed = isClaimed(task);
  if ((await ownsTask(task)) && (wasClaimed || (await isUnsent(task)))) return submitDerodoTaskWithRecovery(task);
  throw new VideoFailure('任务正在另一页面提交', { submissionOutcomeUnknown: true });
}

/** A shot that has waited since the page was opened may have been sent from another one meanwhile. */
async function isUnsent(task: VideoTaskRecord): Promise<boolean> {
  try {
    return (await lookupSubmission(task.idempotencyKey)).state === 'not_found';
  } catch (error) {
    releaseTask(task);
    throw error;
  }
}

/** The history may have finished the task while its receipt was still under way; a late answer never winds it back. */
const isSettled = (task: VideoTaskRecord) =>
  Boolean(task.parentTaskId) && (task.status === 'succeed' || task.status === 'failed');

function applyResult(task: VideoTaskRecord, result: SubmissionResult, no: string): void {
  const settled = isSettled(task) && task.parentTaskId === result.id;
  task.capacityRetries = 0;
  attachSubmittedTaskIdentity(task, result.id);
  // The stored list names the accepted task by the cloud's id before anything else happens.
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
    setStatusSuccess(said(no, '已完成'));
  } else {
    taskList.update(task, { status: 'processing', error: result.error ?? '' });
    setStatus(said(no, result.reconciliationRequired ? '正在确认中，请稍候' : '已受理，可查询进度'));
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
    setStatus(said(no, '提交结果正在核对'));
    persistTaskList();
    void recoverTaskSubmission(task, { automatic: true });
    return;
  }
  const text = messageOf(error, '任务提交失败');
  taskList.update(task, { status: 'submit_failed', success: false, error: text, id: no ? `失败 #${no}` : '失败' });
  setStatus(said(no, `提交失败：${text}`), true);
  persistTaskList();
}

function putBack(task: VideoTaskRecord, notice: string, change: Partial<VideoTaskRecord> = {}): void {
  taskList.update(task, { ...change, status: 'queued', success: true, error: notice });
  persistTaskList();
  setStatus(notice);
}

function isFull(error: unknown): boolean {
  const { status = 0, code = '', videoSubmitted } = factsOf(error);
  return [429, 503].includes(status) && videoSubmitted === false && CAPACITY_CODES.has(code);
}

/** Puts a task back in line that the cloud was too full to admit, and lets everything else wait with it. */
export function deferCapacitySubmission(task: VideoTaskRecord, error: unknown): boolean {
  if (!isFull(error)) return false;
  const { retryAfterMs } = factsOf(error);
  const count = Math.min(MOST_CAPACITY_RETRIES, (task.capacityRetries ?? 0) + 1);
  // Pages that were refused together must not come back together.
  const wait = Math.max(retryAfterMs || 5_000, backOff.capacity(count)) + Math.floor(Math.random() * 2_000);
  submissionQueue.set({ submissionCapacityUntil: Date.now() + Math.max(capacityHold(), wait) });
  holdBegan = Date.now();
  putBack(task, '提交繁忙，正在排队重试，本次尚未受理', { capacityRetries: count });
  scheduleTaskQueue(capacityHold());
  return true;
}
