// Follows an accepted task until its result: one loop for each task queries the cloud while the task is "processing". A failed
// query doesn't mark the task as failed, because the cloud may still be making the video.
import { messageOf } from '../../../rules/failure.ts';
import { backOff } from '../../../rules/waits.ts';
import { refreshLoginStatus } from '../account/credits.ts';
import { factsOf } from '../failure.ts';
import { clearUserVideoHistoryState } from '../history/state.ts';
import { taskIsActive } from './activity.ts';
import { persistTaskList } from './entries.ts';
import { safeTaskKey } from './keys.ts';
import {
  isTaskAuthError,
  isTaskDeletedError,
  isTaskTerminalQueryError,
  isTaskTransientQueryError,
  normalizeDerodoQueryTaskResult,
  queryTaskWithFallback,
  recoverTaskFromServerHistory,
} from './query.ts';
import { hasEnded, type VideoTaskRecord } from './record.ts';
import { removeTaskRecordsFromClient } from './removal.ts';
import { sendable, taskList } from './state.ts';

/** Keys of the tasks whose poll loop runs. */
export const pollingTaskIds = new Set<string>();

export const DERODO_POLL_INTERVAL_MS = 8_000;
export const MAX_CONSECUTIVE_POLL_FAILURES = 6;

const HISTORY_WAIT_MS = 60_000;
const stopWaiting = new WeakMap<VideoTaskRecord, () => void>();
const sleep = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms));

/** The first line of an error, for the card. */
export const detailOf = (error: unknown, length: number): string =>
  (messageOf(error).split('\n')[0] ?? '').slice(0, length) || '查询失败';

/** Waits for `delayMs`, but ends early when the browser is online again or the user queries the task. */
export function waitForTaskPollRetry(task: VideoTaskRecord, delayMs: number): Promise<void> {
  return new Promise(resolve => {
    const finish = () => {
      clearTimeout(timer);
      window.removeEventListener('online', finish);
      if (stopWaiting.get(task) === finish) stopWaiting.delete(task);
      resolve();
    };
    const timer = setTimeout(finish, delayMs);
    window.addEventListener('online', finish);
    stopWaiting.set(task, finish);
  });
}

/** Removes a task from the page after it was deleted in the cloud. */
export function dropDeletedTask(task: VideoTaskRecord): void {
  try {
    removeTaskRecordsFromClient(task.parentTaskId ? [task.parentTaskId] : [], [task]);
  } catch {
    // The task has left the list in any case, and the next write removes it from the disk.
  }
  clearUserVideoHistoryState();
}

export async function pollTaskUntilDone(task: VideoTaskRecord): Promise<void> {
  const key = safeTaskKey(task);
  const generation = taskList.taskClearGeneration;
  const running = () => task.status === 'processing' && taskIsActive(task, generation);
  if (pollingTaskIds.has(key) || !task.parentTaskId || !taskIsActive(task, generation)) return;
  pollingTaskIds.add(key);
  let failures = 0;
  try {
    while (running()) {
      try {
        if (navigator.onLine === false) throw new Error('网络连接中断');
        const { data } = await queryTaskWithFallback(task);
        if (!taskIsActive(task, generation)) return;
        // The history may have shown the end of the task by now. An older answer must not undo that.
        if (hasEnded(task)) return refreshBalance();
        failures = 0;
        taskList.update(task, { pollFailureCount: 0 });
        const final = normalizeDerodoQueryTaskResult(task, data);
        if (final || task.status !== 'processing') {
          refreshBalance();
          return;
        }
        const delay = Number(task.nextPollDelayMs) > 0 ? Number(task.nextPollDelayMs) : DERODO_POLL_INTERVAL_MS;
        task.nextPollDelayMs = 0;
        await sleep(delay);
      } catch (error) {
        if (!running()) return;
        if (isTaskDeletedError(error)) return dropDeletedTask(task);
        if (isTaskAuthError(error) || isTaskTerminalQueryError(error)) {
          if ((await reconcileTaskQueryError(task, error, generation)) !== 'processing') return;
          await waitForTaskPollRetry(task, HISTORY_WAIT_MS);
          continue;
        }
        failures += 1;
        const wait = noteFailedQuery(task, error, failures);
        persistTaskList();
        if (wait === null || !running()) return;
        await waitForTaskPollRetry(task, wait);
      }
    }
  } finally {
    pollingTaskIds.delete(key);
    sendable.changed();
  }
}

/** Returns how long to wait before the next query, or null if the polling should stop. */
function noteFailedQuery(task: VideoTaskRecord, error: unknown, failures: number): number | null {
  const detail = detailOf(error, 180);
  const transient = isTaskTransientQueryError(error);
  const asked = factsOf(error).retryAfterMs || 0;
  const known = { pollFailureCount: failures, restorePending: false };
  if (!transient && failures >= MAX_CONSECUTIVE_POLL_FAILURES) {
    const error = `连续 ${failures} 次收到异常响应，已暂停自动查询；服务器仍会继续核对任务，请稍后点“重新查询”：${detail}`;
    taskList.update(task, { ...known, status: 'retry', success: false, error });
    return null;
  }
  const wait = transient ? Math.max(asked, backOff.poll(failures)) : asked || DERODO_POLL_INTERVAL_MS;
  taskList.update(task, { ...known, error: `查询失败，${Math.ceil(wait / 1000)} 秒后重试：${detail}` });
  return wait;
}

const refreshBalance = () => void refreshLoginStatus().catch(() => undefined);

type ReconciledQuery = 'succeeded' | 'failed' | 'processing' | 'retry' | 'inactive';

/** If the cloud doesn't return a task's state, the account's history decides. If that fails too, the user has to query again. */
export async function reconcileTaskQueryError(
  task: VideoTaskRecord,
  error: unknown,
  clearGeneration: number,
): Promise<ReconciledQuery> {
  const result = await recoverTaskFromServerHistory(task);
  if (!taskIsActive(task, clearGeneration)) return 'inactive';
  if (result === 'succeeded' || result === 'failed') {
    refreshBalance();
    return result;
  }
  const known = { restorePending: false, resultPending: false };
  if (result === 'processing') {
    taskList.update(task, {
      ...known,
      pollFailureCount: (task.pollFailureCount ?? 0) + 1,
      error: '云端记录显示任务仍在处理中，稍后自动核对；请勿重复生成',
    });
  } else {
    taskList.update(task, {
      ...known,
      status: 'retry',
      success: false,
      queryStatus: 'unavailable',
      pollFailureCount: 0,
      error: isTaskAuthError(error)
        ? '任务已提交，暂时无权读取状态；请确认登录后重新查询，请勿重复生成'
        : '任务已提交，查询结果暂未确认；请重新查询或同步记录，请勿重复生成',
    });
  }
  persistTaskList();
  return result || 'retry';
}

/** Queries the task now. If its loop is already running, this only ends the loop's wait. */
export async function pollAgain(task: VideoTaskRecord): Promise<void> {
  if (pollingTaskIds.has(safeTaskKey(task))) {
    stopWaiting.get(task)?.();
    return;
  }
  taskList.update(task, {
    historyRecoveryAttempted: false,
    status: 'processing',
    success: true,
    error: '',
    resultPending: false,
    nextPollDelayMs: 0,
    pollFailureCount: 0,
  });
  await pollTaskUntilDone(task);
}
