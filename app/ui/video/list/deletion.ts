// Removes tasks from the account: in the cloud's history, so that they don't come back, then from the page and its stored list.
// Files on the disk stay, submitted generations go on, bills remain.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { authRequest } from '../account/request.ts';
import { clearUserVideoHistoryState, renderTasks, syncTaskSelectionControls } from '../drawing.ts';
import { $ } from '../elements.ts';
import { authState } from '../account/state.ts';
import { pollingTaskIds, markTaskCancelled } from '../tasks/polling.ts';
import { processTaskQueue } from '../submit/queue.ts';
import { flushTaskPersistence, persistTaskList } from '../tasks/entries.ts';
import { restoreServerTaskHistory } from '../tasks/history-sync.ts';
import { currentGenerationProjectId, currentProjectTasks, taskInCurrentProject } from '../tasks/project-scope.ts';
import { isLocalTaskId } from '../tasks/order.ts';
import { setStatus } from '../status-line.ts';
import { taskIsActive, taskIsCancelled } from '../tasks/activity.ts';
import type { StoredTaskEntry, VideoTaskRecord } from '../tasks/record.ts';
import { restoreTaskDetailsOnce } from '../tasks/restore.ts';
import { safeTaskKey, taskSelectionKey } from '../tasks/keys.ts';
import { taskList } from '../tasks/list.ts';
import { taskSelection } from '../tasks/selection.ts';

/**
 * Serves as request and as answer. A task can be named by its cloud id, by its request key or by
 * both, so a submission without an id can still be deleted.
 */
export interface DeletionPayload {
  taskIds: string[];
  requestKeys: string[];
}
export type Deletable = VideoTaskRecord | StoredTaskEntry;

const CHUNK = 100;
const NOT_SAVED = '本机清除结果尚未保存，请保留窗口并重试清除';

/**
 * An empty string means that there is no id. Callers must skip it, or all tasks without an id
 * would look like the same one.
 */
const idOf = (task: Deletable): string => String(task.parentTaskId ?? '').trim();
/**
 * A blank key falls back to the local id: with localId "a1" the result is "web:a1". With neither,
 * it is empty.
 */
const keyOf = (task: Deletable): string => task.idempotencyKey?.trim() || (task.localId ? `web:${task.localId}` : '');
/**
 * Dropping empty values here keeps them out of the payloads and out of the sets that are used for
 * matching.
 */
const distinct = (values: string[]): string[] => [...new Set(values.filter(Boolean))];

/**
 * Local ids are left out of the cloud's list, but the request key of the same task still goes
 * along.
 */
export const taskDeletionPayload = (tasks: readonly Deletable[]): DeletionPayload => ({
  taskIds: distinct(tasks.map(idOf)).filter(id => !isLocalTaskId(id)),
  requestKeys: distinct(tasks.map(keyOf)),
});

/** What a deletion may cover in the current project; a card stands for its stored copy. */
export function taskDeletionCandidates(): Deletable[] {
  // Tasks on the page come before stored entries, so when both describe one task, the stored copy
  // is the one left out.
  const met = new Set<string>();
  return [...taskList.tasks, ...taskList.storedTaskEntries].filter(task => {
    if (taskIsCancelled(task) || !taskInCurrentProject(task)) return false;
    // The kind is put before each value, so that a local id which happens to equal a cloud id
    // doesn't count as the same identity.
    const names = { task: idOf(task), local: task.localId, request: task.idempotencyKey };
    const identities = Object.entries(names).flatMap(([kind, value]) => (value ? [`${kind}:${value}`] : []));
    const known = identities.some(identity => met.has(identity));
    // The names of a dropped duplicate are remembered too. If the first has task 7, the second
    // task 7 and request k, and the third only request k, the third is recognized through the
    // second.
    for (const identity of identities) met.add(identity);
    return !known;
  });
}

/** Done only when the cloud names every id and key that was sent. */
export async function deleteTaskBatch(payload: DeletionPayload): Promise<DeletionPayload> {
  const answer = await authRequest<Partial<DeletionPayload>>('/api/user/tasks', {
    method: 'DELETE',
    body: JSON.stringify(payload),
    timeoutMs: 30_000,
  });
  // Ids are turned into strings because the comparison with the payload is strict. A missing list
  // counts as empty, which is enough only if nothing of that kind was sent.
  const taskIds = (answer.taskIds ?? []).map(String);
  const requestKeys = (answer.requestKeys ?? []).map(String);
  // One unconfirmed name fails the whole batch: with ids 1 and 2 sent and only 1 answered, this
  // throws. Additional names in the answer do no harm.
  if (!payload.taskIds.every(id => taskIds.includes(id)) || !payload.requestKeys.every(key => requestKeys.includes(key))) {
    throw new Failure('服务器未确认全部清除，请刷新后重试');
  }
  return { taskIds, requestKeys };
}

/** Takes the tasks off the page and out of the stored list; late answers can't bring them back. */
export function removeTaskRecordsFromClient(taskIds: readonly string[], tasks: readonly Deletable[] = []): void {
  const chosen = new Set<object>(tasks);
  const ids = new Set(distinct([...taskIds.map(String), ...tasks.map(idOf)]));
  const localIds = new Set(distinct(tasks.map(task => task.localId)));
  const keys = new Set(taskDeletionPayload(tasks).requestKeys);
  // Ids and request keys share one set of cancelled names; the prefix "request:" keeps them apart.
  for (const id of ids) taskList.cancelledTaskKeys.add(id);
  for (const key of keys) taskList.cancelledTaskKeys.add(`request:${key}`);
  // One common name is enough, so a stored copy that is a different object is found as well. The
  // sets hold no empty strings, so two tasks that both lack an id don't match through it.
  const matches = (task: Deletable) =>
    chosen.has(task) || ids.has(idOf(task)) || localIds.has(task.localId) || keys.has(keyOf(task));

  const removed = taskList.tasks.filter(matches);
  for (const task of removed) {
    taskSelection.selectedTaskKeys.delete(taskSelectionKey(task));
    markTaskCancelled(task);
  }
  if (removed.length) taskList.set({ tasks: taskList.tasks.filter(task => !removed.includes(task)) });
  // The loaded count is the length of the front part of the stored list, so it must shrink by the
  // entries removed from that part. With 10 loaded, 3 removed among them and 2 behind them, it
  // becomes 7. This has to be counted before the list is replaced.
  const restored = taskList.storedTaskEntries.slice(0, taskList.storedTaskLoadedCount).filter(matches).length;
  const storedTaskEntries = taskList.storedTaskEntries.filter(entry => {
    if (!matches(entry)) return true;
    // An entry may have matched by its key or local id alone, so its own id is not necessarily
    // among the cancelled names yet.
    taskList.cancelledTaskKeys.add(entry.parentTaskId);
    return false;
  });
  taskList.set({ storedTaskEntries, storedTaskLoadedCount: taskList.storedTaskLoadedCount - restored });
  // The result is checked only after drawing, so the page shows the removal even when saving has
  // failed.
  const saved = persistTaskList();
  renderTasks();
  if (!saved) throw new Failure(NOT_SAVED);
}

/** "清除选中": the confirmed tasks, or the selected cards. Chunks that the cloud confirmed stay deleted when a later one fails. */
export async function clearSelectedTasks(confirmedTasks?: readonly Deletable[]): Promise<void> {
  if (taskList.taskClearInFlight) return;
  const targets =
    confirmedTasks ?? currentProjectTasks().filter(task => taskSelection.selectedTaskKeys.has(taskSelectionKey(task)));
  if (!targets.length) return setStatus('请先选择需要清除的任务');
  const generation = taskList.taskClearGeneration;
  const overtaken = () => taskList.taskClearGeneration !== generation;
  taskList.set({ taskClearInFlight: true });
  syncTaskSelectionControls();
  setStatus(`正在清除 ${targets.length} 条任务记录…`);

  const deleted: Deletable[] = [];
  const ids: string[] = [];
  let failure: unknown = null;
  try {
    for (let start = 0; start < targets.length; start += CHUNK) {
      const chunk = targets.slice(start, start + CHUNK);
      const payload = taskDeletionPayload(chunk);
      if (payload.taskIds.length || payload.requestKeys.length) ids.push(...(await deleteTaskBatch(payload)).taskIds);
      else if (chunk.some(task => task.status === 'submitting')) throw new Failure('旧版任务仍在提交，请收到任务编号后再清除');
      // Returns without lowering the flag, which now belongs to the clearing that raised the
      // generation.
      if (overtaken()) return;
      // Reached only after the cloud's answer, so a chunk that failed is never removed from the
      // page.
      deleted.push(...chunk);
    }
  } catch (error) {
    failure = error;
  }
  if (overtaken()) return;
  try {
    // Read now: a submission may have been answered during the deletion.
    if (deleted.length) removeTaskRecordsFromClient([...ids, ...taskDeletionPayload(deleted).taskIds], deleted);
    await flushTaskPersistence();
  } catch (error) {
    failure ??= error;
  }
  if (overtaken()) return;
  taskList.set({ taskClearInFlight: false });
  syncTaskSelectionControls();
  clearUserVideoHistoryState();
  processTaskQueue();
  if (!failure) return setStatus(`已清除 ${deleted.length} 条任务记录，本地文件保留`);
  const text = `已清除 ${deleted.length} 条，其余未清除：${messageOf(failure) || '服务器未确认删除'}，可重试`;
  setStatus(text, true);
  await window.siteAlert?.(text);
}

/** One version of a video, from the version dialog. Throws on refusal and on failure. */
export async function removeSingleProjectTask(task: VideoTaskRecord): Promise<void> {
  // All refusals come before the flag is raised and outside the try block; otherwise the finally
  // block would lower a flag that another clearing had set.
  if (taskList.taskClearInFlight || !taskIsActive(task)) throw new Failure('任务正在变化，请稍后重试');
  const owner = window.DaveduProjects?.owner();
  const generation = taskList.taskClearGeneration;
  if (!owner || !task.projectId || task.projectId !== currentGenerationProjectId())
    throw new Failure('项目已切换，请重新选择视频');
  const payload = taskDeletionPayload([task]);
  taskList.set({ taskClearInFlight: true });
  try {
    const { taskIds } = payload.taskIds.length || payload.requestKeys.length ? await deleteTaskBatch(payload) : payload;
    // The cloud has deleted the task by now, but the list on the page may belong to someone else,
    // so it isn't touched.
    if (taskList.taskClearGeneration !== generation || window.DaveduProjects?.owner() !== owner) {
      throw new Failure('账号或任务列表已变化，请刷新核对');
    }
    removeTaskRecordsFromClient([...payload.taskIds, ...taskIds], [task]);
    await flushTaskPersistence();
  } finally {
    // A change of owner alone still lowers the flag; a new generation means that another clearing
    // is responsible for it.
    if (taskList.taskClearGeneration === generation) {
      taskList.set({ taskClearInFlight: false });
      syncTaskSelectionControls();
    }
  }
}

/** One object for each cloud task: the one that the submission and the polling of this page hold. */
export function reconcileDuplicateTaskRecords(): void {
  // Maps each cloud id to the record that stays.
  const kept = new Map<string, VideoTaskRecord>();
  let found = false;
  for (const task of taskList.tasks) {
    const id = idOf(task);
    if (!id) continue;
    const first = kept.get(id);
    if (!first) {
      kept.set(id, task);
      continue;
    }
    found = true;
    // The same object is listed twice, so there is nothing to choose. The Set below drops the
    // repetition.
    if (first === task) continue;
    // The record with a local id wins; if both or neither have one, the earlier record stays.
    const [winner, loser] = !first.localId && task.localId ? [task, first] : [first, task];
    kept.set(id, winner);
    // The selection moves to the winner only if the loser was selected. Deleting before adding
    // also works when both have the same key.
    if (taskSelection.selectedTaskKeys.delete(taskSelectionKey(loser)))
      taskSelection.selectedTaskKeys.add(taskSelectionKey(winner));
  }
  if (!found) return;
  // Tasks without an id are never compared and stay in the list.
  taskList.set({ tasks: [...new Set(taskList.tasks)].filter(task => !idOf(task) || kept.get(idOf(task)) === task) });
  persistTaskList();
}

const UNFINISHED = new Set(['processing', 'restoring', 'retry', 'reconciliation_required']);
const WORKERS = 3;

/** "同步记录": the account's history, then every unfinished task that nobody is asking about. */
export async function syncStoredTaskOutcomes(): Promise<void> {
  const button = $<HTMLButtonElement>('#refreshTaskHistoryBtn');
  if (!authState.authenticated || taskList.taskClearInFlight || button?.disabled) return;
  const generation = taskList.taskClearGeneration;
  const current = () => taskList.taskClearGeneration === generation && !taskList.taskClearInFlight;
  await restoreServerTaskHistory();
  if (!current()) return;
  const label = (text: string, disabled: boolean) => button && Object.assign(button, { textContent: text, disabled });
  label('核对旧任务…', true);
  try {
    const waiting = taskList.tasks.filter(task => task.parentTaskId && UNFINISHED.has(task.status));
    // The workers share one queue. Taking a task is synchronous, so no two workers get the same
    // one, and a clearing stops each of them before its next task.
    const work = async () => {
      for (let task = waiting.shift(); task && current(); task = waiting.shift()) {
        // Checked when the task's turn comes, because polling may have started since the queue was
        // built.
        if (!pollingTaskIds.has(safeTaskKey(task))) await restoreTaskDetailsOnce(task);
      }
    };
    // Two waiting tasks start two workers; with none, this resolves at once.
    await Promise.all(Array.from({ length: Math.min(WORKERS, waiting.length) }, work));
  } finally {
    if (taskList.taskClearGeneration === generation) label('同步记录', false);
  }
}
