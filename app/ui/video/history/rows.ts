// Turns each task that the cloud reports into one row. The cloud names fields and states in several ways; a row has fixed fields
// and one of five states.
import { customerErrorMessage } from '../../../rules/notice.ts';
import { money } from '../../../rules/prices.ts';
import { isObject, type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import { type HistoryStatus, historyStatus } from '../../../rules/task-status.ts';
import { modelDisplayName } from '../models/catalog.ts';
import { historyFindImageUrl, historyFindVideoUrl } from '../tasks/history-addresses.ts';
import { taskProjectId } from '../tasks/project-scope.ts';
import { taskList } from '../tasks/state.ts';
import type { HistoryTask } from './state.ts';

const RECONCILING = '任务正在确认中，系统会自动继续处理，请稍候';
const EXPIRES_AFTER_MS = 24 * 3_600_000;

export const historyTaskStatus = (value: unknown): HistoryStatus => historyStatus(stringOf(value));

/** Milliseconds since the epoch; 0 if the value isn't a time. */
export const timeOf = (value: unknown): number =>
  (typeof value === 'number' || typeof value === 'string' ? new Date(value).getTime() : 0) || 0;

/**
 * A row without a readable expiry counts as not expired. At the exact moment of expiry it is
 * already expired.
 */
export function historyTaskExpired(row: { expiresAt?: unknown }): boolean {
  const end = timeOf(row.expiresAt);
  return end > 0 && end <= Date.now();
}

/** The first value that exists. All fields of the first record are tried before the next record. */
const present = (records: readonly JsonObject[], ...fields: string[]): unknown =>
  records.flatMap(record => fields.map(field => record[field])).find(value => value !== undefined && value !== null);

const text = (value: unknown): string => stringOf(value).trim();
/**
 * Numbers stay numbers because `new Date` takes a number as milliseconds, but parses a string as a
 * written date.
 */
const moment = (value: unknown): string | number => (typeof value === 'number' ? value : stringOf(value));

/**
 * Used when a record brings no expiry of its own. If the creation time can't be read, the result
 * is empty, and `historyTaskExpired` then treats the row as not expired.
 */
function expiryOf(createdAt: unknown): string {
  const end = new Date(timeOf(createdAt) + EXPIRES_AFTER_MS);
  // A creation time close to the largest possible date becomes invalid once a day is added, and
  // `toISOString` would throw. `getTime()` is then NaN, so the expiry is left empty.
  return timeOf(createdAt) > 0 && end.getTime() ? end.toISOString() : '';
}

/**
 * Accepts a plain record, a record wrapped as `{ task: … }`, or a finished row with changes, which
 * is how `applyHistoryQueryResult` uses it. Names given to `own` are looked up in the task only;
 * those given to `either` fall back to the wrapper.
 */
export function normalizeHistoryTask(raw: unknown, index = 0): HistoryTask {
  const outer = objectOf(raw);
  const inner = isObject(outer.task) ? outer.task : outer;
  const own = (...fields: string[]) => present([inner], ...fields);
  const either = (...fields: string[]) => present([inner, outer], ...fields);
  const parameters = objectOf(inner.parameters);

  // Merging keys rows by `taskId` and skips empty ones, so a record without an id gets a made-up
  // one. The index keeps two such records of the same page apart.
  const taskId = text(either('taskId', 'task_id', 'id')) || `history-${index}-${Date.now()}`;
  const modelId = text(own('modelId', 'model_id', 'model'));
  const modelName = text(own('modelName', 'model_name'));
  const status = historyTaskStatus(own('status', 'state', 'taskStatus'));
  // The flag may stand on either level, but counts only while the task is processing, so it
  // doesn't replace the error of a failed row.
  const reconciling = status === 'processing' && [inner, outer].some(record => record.reconciliation_required === true);
  // A missing amount gives NaN here and null in the row. That differs from 0:
  // `historyTaskMetaText` leaves out the price for null, but shows it for 0.
  const amount = Number(either('amount', 'cost', 'credits', 'price'));
  const createdAt = moment(either('createdAt', 'created_at'));
  // The spread comes first, so the fixed fields below replace raw ones of the same name and the
  // other raw fields survive.
  return {
    ...inner,
    taskId,
    projectId: taskProjectId(inner) || taskProjectId(taskList.tasks.find(task => task.parentTaskId === taskId)),
    source: text(own('source', 'channel')) || '网页',
    modelId,
    modelName,
    model: modelDisplayName(modelId || modelName, modelName),
    prompt: text(inner.prompt ?? objectOf(inner.input).prompt),
    resolution: text(own('resolution', 'requestedResolution') ?? parameters.resolution),
    ratio: text(own('ratio', 'video_aspect_ratio') ?? parameters.ratio),
    duration: Number(own('duration', 'durationSeconds') ?? Number(inner.duration_ms) / 1000) || 0,
    status,
    videoUrl: historyFindVideoUrl(inner, 'video') || historyFindVideoUrl(outer, 'video'),
    coverUrl: historyFindImageUrl(inner, 'cover') || historyFindImageUrl(outer, 'cover'),
    error: reconciling ? RECONCILING : customerErrorMessage(own('error', 'errorMessage', 'message')).trim(),
    amount: Number.isFinite(amount) ? money(amount) : null,
    billing: isObject(inner.billing) ? inner.billing : null,
    chargeStatus: stringOf(inner.chargeStatus),
    createdAt,
    updatedAt: moment(own('updatedAt', 'updated_at') ?? createdAt),
    completedAt: moment(own('completedAt', 'completed_at')),
    expiresAt: moment(either('expiresAt', 'expires_at') ?? expiryOf(createdAt)),
    _index: index,
  };
}

/**
 * Finds the task in an answer by trying `task`, `data.task`, `data` and `result` in that order;
 * failing these, the answer itself is the task.
 */
export function historyQueryPayload(reply: unknown): JsonObject {
  const { task, data, result } = objectOf(reply);
  if (isObject(task)) return task;
  if (isObject(data)) return objectOf(data.task ?? data);
  return isObject(result) ? result : objectOf(reply);
}

export function applyHistoryQueryResult(task: HistoryTask, reply: unknown): HistoryTask {
  const answer = historyQueryPayload(reply);
  const word = present([answer], 'status', 'state', 'taskStatus', 'task_status');
  // A missing word must not go through `historyTaskStatus`, which would make it `queued`. Left
  // undefined, it lets the row keep its status.
  const reported = word === undefined ? undefined : historyTaskStatus(word);
  const reconciling = answer.reconciliation_required === true;
  const status = reconciling ? 'reconciliation_required' : (reported ?? task.status);
  const found = historyFindVideoUrl(answer, 'video');
  // An address alone proves a finished video only if the answer has no status word and the row
  // hasn't failed. With `running` and an address, the task is still processing.
  const ready = status === 'succeeded' || (!text(word) && found !== '' && status !== 'failed');
  const playable = ready && Boolean(found || task.videoUrl);
  const reason = customerErrorMessage(present([answer], 'error', 'errorMessage', 'message'));
  // The changes are normalised again as a raw record. `error` is set even when empty: an empty
  // string counts as present, so `message` isn't shown in its place, and a `processing` answer
  // without a reason clears the old error.
  return normalizeHistoryTask({
    ...task,
    status: playable ? 'succeeded' : status,
    processingStage: '',
    processing_stage: stringOf(answer.processing_stage),
    message: typeof answer.message === 'string' ? answer.message : '',
    // Use the account's own route, not the supplier's address: the route checks the owner and can send parts of the video.
    videoUrl: playable ? `/api/user/tasks/${encodeURIComponent(task.taskId)}/content` : '',
    coverUrl: historyFindImageUrl(answer, 'cover') || task.coverUrl,
    error: reconciling ? RECONCILING : reason || (reported === 'processing' ? '' : task.error),
    updatedAt: answer.updatedAt || answer.updated_at || new Date().toISOString(),
    completedAt: answer.completedAt || answer.completed_at || task.completedAt,
  });
}
