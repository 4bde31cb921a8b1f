// Queries tasks and applies the cloud's answers to them. A task that isn't archived counts as successful only when it has a video
// address.
import { customerErrorMessage, isInsufficientComputeError } from '../../../rules/notice.ts';
import { isObject, type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import { fieldOf, taskReply } from '../../../rules/task-reply.ts';
import { isFailureWord, statusWord, words } from '../../../rules/task-status.ts';
import { authRequest } from '../account/request.ts';
import { factsOf, VideoFailure } from '../failure.ts';
import { derodoRequest } from '../request.ts';
import { taskIsActive } from './activity.ts';
import { persistTaskList } from './entries.ts';
import { historyFindImageUrl } from './history-addresses.ts';
import { hasEnded, taskRenderSignature, type VideoTaskRecord } from './record.ts';
import { taskList } from './state.ts';
import { derodoVideoUrl } from './video-address.ts';

export { derodoVideoUrl } from './video-address.ts';

// ---- Queries

export const queryDerodoTask = (taskId: string): Promise<unknown> => derodoRequest(`/v1/videos/${encodeURIComponent(taskId)}`);

/**
 * Any other channel is rejected before a request is sent. `pollTaskUntilDone` makes sure that the
 * task has a `parentTaskId`; with an empty one, the request would go to the bare `/v1/videos/`
 * path.
 */
export async function queryTaskByChannel(task: VideoTaskRecord, channel: string): Promise<unknown> {
  if (channel !== 'derodo') throw new VideoFailure('任务通道已升级，请刷新任务列表后重试');
  return queryDerodoTask(task.parentTaskId ?? '');
}

/**
 * Sets the channel on the record first, so a task stored with another channel passes the check in
 * `queryTaskByChannel`.
 */
export async function queryTaskWithFallback(task: VideoTaskRecord): Promise<{ channel: 'derodo'; data: unknown }> {
  task.channel = 'derodo';
  persistTaskList();
  return { channel: 'derodo', data: await queryTaskByChannel(task, 'derodo') };
}

// ---- Applying an answer to the task

type Change = Partial<VideoTaskRecord>;

/** Updates and stores the task. Returns `final`: true ends the polling. */
function apply<Final extends boolean>(task: VideoTaskRecord, final: Final, change: Change): Final {
  // `change` comes last, so it overrides the resets. A caller that wants to keep one of these four
  // fields has to pass its present value.
  Object.assign(task, { resultPending: false, restorePending: false, pollFailureCount: 0, nextPollDelayMs: 0, ...change });
  persistTaskList();
  return final;
}

const PROCESSING: Change = { status: 'processing', success: true, error: '' };
const PENDING_RESULT_MS = 20_000;

/**
 * Returns true when the polling can end. False also covers an answer that isn't an object and a
 * task that is no longer active; neither touches the task.
 */
export function normalizeDerodoQueryTaskResult(task: VideoTaskRecord, answer: unknown): boolean {
  if (!isObject(answer) || !taskIsActive(task)) return false;
  // `takeAnswer` changes the task in place, so the signature has to be taken before it.
  const before = taskRenderSignature(task);
  const final = takeAnswer(task, answer);
  // Each change makes the page compare thousands of cards, so report only answers that change something.
  if (final || taskRenderSignature(task) !== before) taskList.changed();
  return final;
}

/**
 * The order of the checks decides: archive receipt, reconciliation, pending result, success,
 * failure. An answer that fits several is handled by the first, so a pending flag outweighs a
 * status word such as "done".
 */
function takeAnswer(task: VideoTaskRecord, answer: JsonObject): boolean {
  const reply = taskReply(answer);
  const archived = archivedOutcome(answer);
  const billing = isObject(answer.billing) ? answer.billing : null;
  // This has to come before the success check. An archived success has no video address there, so
  // the task would be polled for its video without end. Only a local copy of the video can still
  // be shown.
  if (archived) {
    const success = archived === 'succeed';
    return apply(task, true, {
      status: archived,
      success,
      historyArchived: true,
      mediaExpired: success,
      billing,
      videoUrl: task.localVideoUrl || '',
      error: success ? '' : '任务已结束，原扣款已退回',
    });
  }
  // An earlier answer may have set these fields, so an answer without a receipt takes them back.
  Object.assign(task, { historyArchived: false, mediaExpired: false, billing } satisfies Change);

  const reconciliation = derodoReconciliationMessage(answer);
  // Returns before the status is read, so an answer with "FAILED" and `reconciliation_required`
  // keeps the task in processing. `resultPending` is passed on because `apply` would reset it.
  if (reconciliation) return apply(task, false, { ...PROCESSING, error: reconciliation, resultPending: task.resultPending });

  task.queryStatus = reply.status;
  task.processingStage = stringOf(fieldOf(answer, 'processing_stage'));
  task.message = typeof answer.message === 'string' ? answer.message : '';
  task.remoteTaskId = stringOf(fieldOf(answer, 'task_id', 'id')) || task.remoteTaskId || '';
  task.progress = Number(fieldOf(answer, 'progress')) || 0;

  if (reply.pending) {
    // The poll loop uses `nextPollDelayMs` for its next wait and then sets it back to 0.
    return apply(task, false, { ...PROCESSING, videoUrl: '', resultPending: true, nextPollDelayMs: reply.retryAfterMs });
  }
  if (words.success.has(reply.status)) {
    const videoUrl = derodoVideoUrl(answer);
    if (!videoUrl) {
      // Reported as done, but no playable address was found: the task stays in processing and is
      // queried again after 20 seconds.
      return apply(task, false, { ...PROCESSING, videoUrl: '', resultPending: true, nextPollDelayMs: PENDING_RESULT_MS });
    }
    // An answer without a cover keeps the cover that the task already has.
    const coverUrl = historyFindImageUrl(answer, 'cover') || task.coverUrl || '';
    return apply(task, true, { status: 'succeed', success: true, error: '', videoUrl, coverUrl });
  }
  // Only an explicit `false` in `videoSubmitted` gives "submit_failed". If the answer doesn't say
  // whether the video was submitted, the task is "failed".
  if (isFailureWord(reply.status)) {
    return apply(task, true, {
      status: reply.videoSubmitted === false ? 'submit_failed' : 'failed',
      success: false,
      videoUrl: '',
      error: derodoFailureDetail(answer, reply.status),
    });
  }
  // Running and unknown status words end here. `apply` sets the delay to 0, so the poll loop waits
  // its usual 8 seconds.
  return apply(task, false, { ...PROCESSING, pollFailureCount: task.pollFailureCount });
}

/** Returns how an old task ended, if the cloud keeps only a receipt of it. Returns null for other tasks. */
export function archivedOutcome(answer: JsonObject): 'succeed' | 'failed' | null {
  // A receipt counts only when it is complete. A success needs `media_expired` and
  // `success_receipt`, and a failure needs the refund; otherwise the answer is handled like that
  // of any other task.
  if (answer.history_archived !== true) return null;
  const status = statusWord(answer.status);
  if (status === 'succeeded' && answer.media_expired === true && answer.success_receipt === true) return 'succeed';
  return status === 'failed' && answer.chargeStatus === 'refunded' ? 'failed' : null;
}

const RECONCILING = '任务正在确认中，系统会自动继续处理，请稍候';
export const derodoReconciliationMessage = (payload: unknown): string =>
  objectOf(payload).reconciliation_required === true ? RECONCILING : '';

export const upstreamFailureStatus = (value: unknown): boolean => isFailureWord(stringOf(value));

/**
 * Tries the whole payload first, then the status word alone, then a general text, so a failed task
 * always shows a reason.
 */
export const derodoFailureDetail = (payload: unknown, status?: string): string =>
  customerErrorMessage(payload) || customerErrorMessage({ status }) || '视频生成失败，后端未返回具体原因';

// ---- What a failed query means

const statusOf = (error: unknown): number => Number(factsOf(error).status) || 0;

function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    // `JSON.stringify` returns undefined for a function, for example, and throws for a circular
    // object; both still have to give a text.
    return JSON.stringify(value) ?? '';
  } catch {
    return String(value);
  }
}

/** Suppliers also use status 400 for a missing task. The task may still have been made and charged, so check the history next. */
export function isTaskNotFoundError(error: unknown): boolean {
  // 0 stands for an error without a status, where the text alone decides. With status 500, the
  // same text is a server fault and the query is repeated.
  if (![0, 400, 404, 410].includes(statusOf(error))) return false;
  const { message, code, detail, error: inner } = objectOf(error);
  // Separators become spaces, so "task_not_exist" and "task-not-exist" both match as "task not
  // exist".
  const text = [message, code, detail, inner]
    .filter(value => value !== undefined && value !== null)
    .map(textOf)
    .join(' ')
    .toLowerCase()
    .replace(/[_\\-]+/g, ' ');
  return /\btask\s+not\s+(?:exist|found)\b/.test(text) || /不存在|未找到/.test(text);
}

const messageText = (error: unknown): string => stringOf(objectOf(error).message);

export const isTaskDeletedError = (error: unknown): boolean =>
  statusOf(error) === 410 && (factsOf(error).code === 'task_deleted' || messageText(error).includes('任务已被删除'));

/**
 * Status 410 is included here too, so the poll loop has to ask `isTaskDeletedError` first;
 * otherwise a deleted task would be looked up in the history instead of removed.
 */
export const isTaskTerminalQueryError = (error: unknown): boolean =>
  isTaskNotFoundError(error) || [400, 404, 410, 422].includes(statusOf(error));

export function isTaskAuthError(error: unknown): boolean {
  const message = messageText(error);
  // An insufficient balance can also come with status 403. Logging in again wouldn't help there,
  // so it isn't a login error.
  if (isInsufficientComputeError(customerErrorMessage(message))) return false;
  // Some errors carry the status only in their message, as in "HTTP 403". The lookahead keeps a
  // longer number such as 4031 from matching.
  return [401, 403].includes(statusOf(error)) || /HTTP\s*(?:401|403)(?!\d)/i.test(message);
}

const NETWORK =
  /Failed to fetch|fetch failed|NetworkError|network request failed|Load failed|ERR_(?:NETWORK|INTERNET|CONNECTION|HTTP2|QUIC|NAME_NOT_RESOLVED|PROXY|TUNNEL|TIMED_OUT)|ECONNRESET|ECONNREFUSED|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|无法连接云端|网络连接中断/i;

export function isTaskTransientQueryError(error: unknown): boolean {
  const status = statusOf(error);
  // A known status settles the question. The network wording below is checked only for errors
  // without one.
  if (status) return [408, 425, 429].includes(status) || (status >= 500 && status <= 599);
  const { name, code, cause } = objectOf(error);
  if (['TimeoutError', 'AbortError', 'NetworkError'].includes(stringOf(name))) return true;
  // The network code may sit in the error's `cause`, as with `{ message: 'x', cause: { code:
  // 'ECONNRESET' } }`.
  return [code, objectOf(cause).code, messageText(error)].some(text => NETWORK.test(stringOf(text)));
}

// ---- The account's history, for tasks that can't be queried directly

interface HistoryPage {
  tasks?: JsonObject[] | null;
  nextCursor?: string | null;
  next_cursor?: string | null;
  hasMore?: boolean;
  has_more?: boolean;
}

/** Reads the account's history page by page. Stops at a cursor that was read before. Otherwise the reading would never end. */
export async function* historyPages(): AsyncGenerator<JsonObject[], void> {
  // If the cursors come as "a", "b" and "a" again, the loop ends after the page of "b".
  const seen = new Set<string>();
  let cursor = '';
  do {
    seen.add(cursor);
    const path = `/api/user/tasks?limit=100${cursor ? `&cursor=${encodeURIComponent(cursor)}` : ''}`;
    const reply = await authRequest<HistoryPage>(path, { timeoutMs: 15_000 });
    yield (Array.isArray(reply.tasks) ? reply.tasks : []).map(objectOf);
    // Without a sign that more pages exist, the cursor becomes empty and the loop ends, even if
    // the reply still names a next cursor.
    cursor = (reply.hasMore ?? reply.has_more) ? stringOf(reply.nextCursor ?? reply.next_cursor) : '';
  } while (cursor && !seen.has(cursor));
}

export const rowId = (row: JsonObject): string => stringOf(row.taskId ?? row.task_id ?? row.id).trim();
export const rowVideoUrl = (row: JsonObject): string =>
  stringOf(row.videoUrl ?? row.video_url ?? row.contentUrl ?? row.content_url).trim();
export const rowPending = (row: JsonObject): boolean => row.result_pending === true || row.resultPending === true;

/**
 * Looks for the task in the history and applies its row. An empty result means that the history
 * decides nothing: no row, an unknown status, a failed request, a task that is no longer active,
 * or another search for it still running.
 */
export async function recoverTaskFromServerHistory(task: VideoTaskRecord): Promise<'succeeded' | 'failed' | 'processing' | ''> {
  const generation = taskList.taskClearGeneration;
  if (!task.parentTaskId || task.historyRecoveryAttempted || !taskIsActive(task, generation)) return '';
  task.historyRecoveryAttempted = true;
  try {
    for await (const rows of historyPages()) {
      // The list may have been cleared while the page was loading. A late row must not change a
      // task that is gone.
      if (!taskIsActive(task, generation)) return '';
      const row = rows.find(found => rowId(found) === task.parentTaskId?.trim());
      // The task may be on a later page. Returning from the loop once it is found also stops
      // further pages from being requested.
      if (!row) continue;
      taskList.changed();
      return applyHistoryRow(task, row);
    }
    return '';
  } catch {
    return '';
  } finally {
    // The flag covers only the running search, so a later failed query can search the history
    // again.
    task.historyRecoveryAttempted = false;
  }
}

function applyHistoryRow(task: VideoTaskRecord, row: JsonObject): 'succeeded' | 'failed' | 'processing' | '' {
  const word = statusWord(row.status ?? row.state);
  const succeeded = words.success.has(word);
  const videoUrl = rowVideoUrl(row);
  // A success without an address doesn't end the task. Unless it is archived, it falls through to
  // the last step and waits there with `resultPending`.
  if (succeeded && videoUrl) {
    apply(task, true, { status: 'succeed', success: true, error: '', videoUrl });
    return 'succeeded';
  }
  if (succeeded && task.historyArchived) {
    // The cloud has no video for an archived task, so waiting for its address would never end.
    apply(task, true, { status: task.mediaExpired ? 'succeed' : 'failed', success: Boolean(task.mediaExpired) });
    return task.mediaExpired ? 'succeeded' : 'failed';
  }
  if (words.rowFailed.has(word)) {
    apply(task, true, { status: 'failed', success: false, error: stringOf(row.error) || '视频生成失败' });
    return 'failed';
  }
  // For an unknown word the task stays as it was, and the caller decides what to do.
  if (!succeeded && !words.rowRunning.has(word)) return '';
  apply(task, false, {
    ...PROCESSING,
    resultPending: succeeded || rowPending(row),
    processingStage: stringOf(row.processing_stage),
    message: stringOf(row.message ?? row.error),
  });
  return 'processing';
}

// ---- Other checks

export const hasRestoringTasks = (): boolean => taskList.tasks.some(task => task.status === 'restoring' || task.restorePending);

/**
 * Further words that count as ended, such as "succeeded" beside the "succeed" that this module
 * writes.
 */
const LEGACY_ENDED_STATUSES = new Set(['succeeded', 'success', 'completed', 'cancelled', 'canceled']);

/** Whether the cloud has to be asked about a stored task. Other tasks are shown as they are. */
export function storedTaskNeedsRecovery(entry: { status?: unknown }): boolean {
  const status = statusWord(entry.status);
  return !hasEnded({ status }) && !LEGACY_ENDED_STATUSES.has(status);
}
