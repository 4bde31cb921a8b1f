// The two ways in which a task gets a second chance. Regeneration makes a new paid task, only when the user asks and the old
// outcome is certain. Recovery settles an uncertain one, only by reading what the cloud knows about its key: the paid request
// itself is never repeated.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { words } from '../../../rules/task-status.ts';
import { authRequest } from '../account/request.ts';
import { currentFixedPrompt, promptForRequest, requireGenerationProject, stripFixedPromptFromEnd } from '../composer/drafts.ts';
import { renderTasks } from '../drawing.ts';
import { factsOf } from '../failure.ts';
import { selectedDerodoModel } from '../models/chosen.ts';
import { taskResolutionFor } from '../models/checks.ts';
import { authState } from '../account/state.ts';
import { claimTask, keysElsewhere } from '../submit/ownership.ts';
import { processTaskQueue } from '../submit/queue.ts';
import { persistSubmittedTaskId, persistTaskList, rememberReplacedTask } from './entries.ts';
import { attachSubmittedTaskIdentity } from './history-sync.ts';
import { displayTaskNo } from './numbers.ts';
import { projectWorkspaceEnabled } from './project-scope.ts';
import { setStatus } from '../status-line.ts';
import { restartTaskPolling } from './polling.ts';
import { taskIsActive, taskIsCancelled } from './activity.ts';
import { submissionLookupDue } from './query.ts';
import {
  type AutomationReferences,
  makeGenerationTask,
  type ReferenceImageItem,
  type ReferenceMediaItem,
  type StoredTaskEntry,
  type VideoTaskRecord,
} from './record.ts';
import { taskSelectionKey } from './keys.ts';
import { taskList } from './list.ts';
import { taskSelection } from './selection.ts';

// ---- Regeneration

/** What is given, even when it is empty, takes the place of the old task's value. */
export interface RegenerateOverrides {
  label?: string;
  prompt?: string;
  fixedPrompt?: string;
  requestPrompt?: string;
  images?: ReferenceImageItem[];
  media?: ReferenceMediaItem[];
  automationReferences?: AutomationReferences | null;
}

type Known = VideoTaskRecord | StoredTaskEntry;
const displayId = (task: Known): string => ('id' in task ? task.id : '');
const idsOf = (task: Known): string[] => [task.localId, task.parentTaskId ?? ''].filter(Boolean);
const firstId = (task: Known): string => idsOf(task)[0] ?? displayId(task);
const groupOf = (task: Known): string => task.versionGroupId || firstId(task);

/** Tells of any task whether a regeneration of it is unfinished, restored or not. Ask for many tasks with one call. */
export function pendingResubmissions(): (task: VideoTaskRecord) => boolean {
  const shown = new Set(taskList.tasks.flatMap(idsOf));
  const open = (task: Known) => !words.settled.has(String(task.status ?? '').toLowerCase()) && !taskIsCancelled(task);
  const entries = taskList.storedTaskEntries.filter(entry => open(entry) && !idsOf(entry).some(id => shown.has(id)));
  const pending = [...taskList.tasks.filter(open), ...entries];
  if (!pending.length) return () => false;
  return source => {
    const sources = idsOf(source).length ? idsOf(source) : [displayId(source)];
    const project = source.projectId || '';
    const group = groupOf(source);
    return pending.some(
      task =>
        task !== source &&
        (task.projectId || '') === project &&
        ((task.sourceTaskId && sources.includes(task.sourceTaskId)) || (project && group && groupOf(task) === group)),
    );
  };
}

export const taskHasPendingResubmission = (task: VideoTaskRecord): boolean => pendingResubmissions()(task);

export function buildReplacementTask(sourceTask: VideoTaskRecord, overrides: RegenerateOverrides = {}): VideoTaskRecord {
  const label = overrides.label || displayTaskNo(sourceTask);
  const fixedPrompt = overrides.fixedPrompt ?? sourceTask.fixedPrompt ?? currentFixedPrompt();
  const prompt = overrides.prompt ?? stripFixedPromptFromEnd(sourceTask.prompt, fixedPrompt);
  const model = sourceTask.options?.model || selectedDerodoModel();
  return makeGenerationTask({
    taskNo: label,
    label,
    prompt,
    fixedPrompt,
    requestPrompt: promptForRequest(prompt, fixedPrompt),
    styleRef: sourceTask.styleRef,
    images: (overrides.images ?? sourceTask.images ?? []).filter(Boolean),
    media: overrides.media ?? sourceTask.media ?? [],
    automationReferences:
      overrides.automationReferences === undefined ? sourceTask.automationReferences : overrides.automationReferences,
    options: { ...sourceTask.options, resolution: taskResolutionFor(model, sourceTask.options?.resolution) },
    requestIndex: sourceTask.requestIndex || 1,
    count: 1,
    // The list is in order of time, and the new attempt keeps the old one's place.
    insertTime: sourceTask.time || Date.now(),
    projectId: sourceTask.projectId || '',
    versionGroupId: groupOf(sourceTask),
    sourceTaskId: firstId(sourceTask),
  });
}

/** Queues a new paid task in place of a finished one, or beside it as a further version. */
export function regenerateTask(sourceTask: VideoTaskRecord, overrides: RegenerateOverrides = {}): boolean {
  if (!words.pageFinal.has(sourceTask.status) || !taskIsActive(sourceTask) || taskList.taskClearInFlight) return false;
  if (taskHasPendingResubmission(sourceTask)) {
    setStatus('已重新提交，请等待该次任务结束后再试', true);
    return false;
  }
  const versions = projectWorkspaceEnabled();
  if (versions) {
    try {
      if (requireGenerationProject(sourceTask.projectId) !== sourceTask.projectId) {
        throw new Failure('请打开该任务所属项目后操作；项目已删除时不能重新生成');
      }
    } catch (error) {
      setStatus(messageOf(error), true);
      return false;
    }
  }
  const label = displayTaskNo(sourceTask);
  const task = buildReplacementTask(sourceTask, { ...overrides, label });
  if (overrides.requestPrompt !== undefined) task.requestPrompt = overrides.requestPrompt;
  if (sourceTask.referencesRecorded !== undefined) task.referencesRecorded = sourceTask.referencesRecorded;
  if (versions) sourceTask.versionGroupId ||= firstId(sourceTask);
  taskSelection.selectedTaskKeys.delete(taskSelectionKey(sourceTask));
  taskList.set({
    tasks: taskList.tasks.flatMap(known => (known !== sourceTask ? [known] : versions ? [task, sourceTask] : [task])),
  });
  claimTask(task);
  persistTaskList();
  // Only after the new task is on its way to the disk: whatever ends the page now, one of the two comes back.
  if (!versions) rememberReplacedTask(sourceTask);
  renderTasks();
  window.DaveduBatchRunner?.authoriseRetry(task);
  setStatus(label ? `任务 #${label} 已加入等待队列` : '任务已加入等待队列');
  processTaskQueue();
  return true;
}

// ---- Recovery of an uncertain submission

/** What the cloud knows about one idempotency key. */
export interface VideoSubmissionLookup {
  state?: 'found' | 'not_found' | 'not_submitted' | 'deleted' | 'expired' | (string & {});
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

const AT_A_TIME = 3;
const LOOKUP_MS = 15_000;
const GRACE_MS = 30_000;
const CLOSABLE_MS = 86_400_000;

export const lookupSubmission = (key: string): Promise<VideoSubmissionLookup> =>
  authRequest(`/api/user/video-submission?key=${encodeURIComponent(key)}`, { timeoutMs: LOOKUP_MS });

/** When the key was made. A regenerated task carries its source's `time`, which only orders the list. */
function requestTimeOf(task: VideoTaskRecord, key: string): number {
  return Number(/^web:j2:(\d{13}):/.exec(key)?.[1] ?? task.time);
}

export function recoverPendingTaskSubmissions(): void {
  if (!authState.authenticated || taskList.taskClearInFlight) return;
  taskList.tasks
    .filter(task => task.status === 'reconciliation_required' && !task.parentTaskId && taskIsActive(task))
    .filter(task => !submissionLookupTasks.has(task) && submissionLookupDue(task))
    .slice(0, AT_A_TIME)
    .forEach(task => void recoverTaskSubmission(task, { automatic: true }));
}

export const RECEIPT_MISSING = '提交回执暂未收到，正在自动确认原任务；系统不会重复创建任务';
const STILL_OPEN = '任务结果尚未确认，请联系管理员核对；请勿重新提交';

export async function recoverTaskSubmission(task: VideoTaskRecord, options: { automatic?: boolean } = {}): Promise<void> {
  const automatic = options.automatic === true;
  if (!taskIsActive(task) || task.parentTaskId || submissionLookupTasks.has(task)) return;
  if (automatic && !submissionLookupDue(task)) return;

  const attempts = Math.min(4, ((automatic && submissionLookupSchedule.get(task)?.attempts) || 0) + 1);
  const schedule: LookupSchedule = { attempts, nextAt: Date.now() + Math.min(60_000, 15_000 * attempts), stopped: false };
  submissionLookupSchedule.set(task, schedule);
  task.submissionRecovering = automatic;

  const generation = taskList.taskClearGeneration;
  const owner = authState.user?.username;
  const listed = () => taskIsActive(task, generation) && authState.user?.username === owner;
  const open = () => listed() && !task.parentTaskId;
  const settle = (change: Partial<VideoTaskRecord>) => {
    Object.assign(task, { submissionRecovering: automatic && !schedule.stopped, ...change });
    persistTaskList();
    renderTasks();
  };
  const unsettled = (error: string) => settle({ status: 'reconciliation_required', success: false, error });

  const key = task.idempotencyKey?.trim() || (task.localId ? `web:${task.localId}` : '');
  if (!key) {
    schedule.stopped = true;
    return settle({ error: '缺少原提交编号，请联系管理员核对；请勿重新提交' });
  }

  submissionLookupTasks.add(task);
  renderTasks();
  try {
    let answer = await lookupSubmission(key);
    if (!open()) return;
    const unknown = answer.state === 'not_found' && key.startsWith('web:');
    // Another page is about to send it, perhaps after a long preparation.
    const elsewhere = unknown && (await keysElsewhere())?.has(key);
    if (!open()) return;
    if (elsewhere) return unsettled(RECEIPT_MISSING);
    const requestTime = requestTimeOf(task, key);
    const age = Date.now() - requestTime;
    if (unknown && age >= GRACE_MS && age <= CLOSABLE_MS) {
      // An absent key proves nothing: the request may still be on its way. The cloud shuts the key first; an order that
      // exists by then wins.
      const body = JSON.stringify({ key, requestTime });
      answer = await authRequest('/api/user/video-submission/close', { method: 'POST', body, timeoutMs: LOOKUP_MS });
      if (!open()) return;
    }
    if (answer.state === 'found' && answer.taskId) {
      attachSubmittedTaskIdentity(task, answer.taskId);
      task.submissionRecovering = false;
      task.idempotencyKey = key;
      persistSubmittedTaskId(task);
      void restartTaskPolling(task);
      return settle({ submissionRecovering: false });
    }
    const notSubmitted = answer.state === 'not_submitted';
    schedule.stopped = notSubmitted || answer.state === 'deleted' || answer.state === 'expired';
    if (!notSubmitted) return unsettled(answer.message || STILL_OPEN);
    settle({ status: 'submit_failed', success: false, error: answer.message || '原任务未提交成功，可稍后重新生成' });
  } catch (error) {
    if (!open()) return;
    const status = factsOf(error).status ?? 0;
    schedule.stopped = [400, 401, 403, 404, 410].includes(status);
    const reason = messageOf(error).slice(0, 180) || '请检查网络后重试';
    unsettled(
      status === 404
        ? '服务端尚未支持按提交编号查询，请先同步记录或联系管理员核对；请勿重新提交'
        : `查询未完成：${reason}；请勿重新提交`,
    );
  } finally {
    submissionLookupTasks.delete(task);
    if (listed()) renderTasks();
  }
}
