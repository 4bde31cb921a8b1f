// A paid request whose outcome is uncertain is never sent again. Instead, this file asks the cloud about the request's key.
import { messageOf } from '../../../rules/failure.ts';
import { authRequest } from '../account/request.ts';
import { authState } from '../account/state.ts';
import { factsOf } from '../failure.ts';
import { taskIsActive } from './activity.ts';
import { persistSubmittedTaskId, persistTaskList } from './entries.ts';
import { keysOfOtherPages } from './ownership.ts';
import { pollAgain } from './polling.ts';
import type { VideoTaskRecord } from './record.ts';
import { attachSubmittedTaskIdentity } from './removal.ts';
import { taskList } from './state.ts';

/** What the cloud knows about one idempotency key. */
export interface VideoSubmissionLookup {
  state?: 'found' | 'not_found' | 'not_submitted' | 'deleted' | 'expired' | (string & {});
  taskId?: string;
  message?: string;
}

interface LookupSchedule {
  attempts: number;
  nextAt: number;
  stopped: boolean;
}

const submissionLookupSchedule = new WeakMap<VideoTaskRecord, LookupSchedule>();
/** Tasks whose lookup is running: their cards say "查询中…". */
export const submissionLookupTasks = new WeakSet<VideoTaskRecord>();

const AT_A_TIME = 3;
const LOOKUP_MS = 15_000;
const CLOSE_AFTER_MS = 30_000;
const CLOSE_UNTIL_MS = 86_400_000;

export const lookupSubmission = (key: string): Promise<VideoSubmissionLookup> =>
  authRequest(`/api/user/video-submission?key=${encodeURIComponent(key)}`, { timeoutMs: LOOKUP_MS });

/** Returns when the key was made. `time` can't tell that, because a regenerated task keeps the time of its source. */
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

export function submissionLookupDue(task: VideoTaskRecord): boolean {
  const schedule = submissionLookupSchedule.get(task);
  return !schedule || (!schedule.stopped && schedule.nextAt <= Date.now());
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
    taskList.update(task, { submissionRecovering: automatic && !schedule.stopped, ...change });
    persistTaskList();
  };
  const unsettled = (error: string) => settle({ status: 'reconciliation_required', success: false, error });

  const key = task.idempotencyKey?.trim() || (task.localId ? `web:${task.localId}` : '');
  if (!key) {
    schedule.stopped = true;
    return settle({ error: '缺少原提交编号，请联系管理员核对；请勿重新提交' });
  }

  submissionLookupTasks.add(task);
  taskList.changed();
  try {
    let answer = await lookupSubmission(key);
    if (!open()) return;
    const unknown = answer.state === 'not_found' && key.startsWith('web:');
    // If another page works on this task, it may still be about to send the request, perhaps after a long preparation.
    const elsewhere = unknown && (await keysOfOtherPages())?.has(key);
    if (!open()) return;
    if (elsewhere) return unsettled(RECEIPT_MISSING);
    const requestTime = requestTimeOf(task, key);
    const age = Date.now() - requestTime;
    const isClosing = unknown && age >= CLOSE_AFTER_MS && age <= CLOSE_UNTIL_MS;
    if (isClosing) {
      // An unknown key proves nothing, because the request may still be on its way. So the cloud closes the key: it then refuses
      // a late request, or returns the task if there is one by now.
      const body = JSON.stringify({ key, requestTime });
      answer = await authRequest('/api/user/video-submission/close', { method: 'POST', body, timeoutMs: LOOKUP_MS });
      if (!open()) return;
    }
    if (answer.state === 'found' && answer.taskId) {
      attachSubmittedTaskIdentity(task, answer.taskId);
      task.submissionRecovering = false;
      task.idempotencyKey = key;
      persistSubmittedTaskId(task);
      void pollAgain(task);
      return settle({ submissionRecovering: false });
    }
    const notSubmitted = answer.state === 'not_submitted';
    schedule.stopped = notSubmitted || answer.state === 'deleted' || answer.state === 'expired';
    if (!notSubmitted) return unsettled(answer.message || STILL_OPEN);
    settle({ status: 'submit_failed', success: false, error: answer.message || '原任务未提交成功，可稍后重新生成' });
    // The request never arrived, so no model has failed with this shot, and its batch may give it a new task.
    if (isClosing && task.cutOff) window.DaveduBatchRunner?.freeShot(task);
  } catch (error) {
    if (!open()) return;
    const status = factsOf(error).status ?? 0;
    // After 401 the lookups go on, because the user may sign in again.
    schedule.stopped = [400, 403, 404, 410].includes(status);
    const reason = messageOf(error).slice(0, 180) || '请检查网络后重试';
    unsettled(
      status === 404
        ? '服务端尚未支持按提交编号查询，请先同步记录或联系管理员核对；请勿重新提交'
        : `查询未完成：${reason}；请勿重新提交`,
    );
  } finally {
    submissionLookupTasks.delete(task);
    taskList.changed();
  }
}

/** "重新查询": queries the task now, by its id or by its key. */
export async function restartTaskPolling(task: VideoTaskRecord): Promise<void> {
  if (taskIsActive(task)) await (task.parentTaskId ? pollAgain(task) : recoverTaskSubmission(task));
}
