// Removes tasks from the page and from the account's records. Files on the disk, submitted generations and bills stay.
import { Failure } from '../../../rules/failure.ts';
import { stringOf } from '../../../rules/records.ts';
import { authRequest } from '../account/request.ts';
import { currentGenerationProjectId } from '../project.ts';
import { taskIsActive, taskIsCancelled } from './activity.ts';
import { flushTaskPersistence, persistTaskList } from './entries.ts';
import { taskSelectionKey } from './keys.ts';
import { isLocalTaskId } from './order.ts';
import { releaseTask } from './ownership.ts';
import { taskInCurrentProject } from './project-scope.ts';
import type { StoredTaskEntry, VideoTaskRecord } from './record.ts';
import { taskSelection } from './selection.ts';
import { sendable, taskList } from './state.ts';

interface DeletionPayload {
  taskIds: string[];
  requestKeys: string[];
}
export type Deletable = VideoTaskRecord | StoredTaskEntry;

const NOT_SAVED = '本机清除结果尚未保存，请保留窗口并重试清除';

const idOf = (task: Deletable): string => String(task.parentTaskId ?? '').trim();
const keyOf = (task: Deletable): string => task.idempotencyKey?.trim() || (task.localId ? `web:${task.localId}` : '');
const distinct = (values: string[]): string[] => [...new Set(values.filter(Boolean))];

export const taskDeletionPayload = (tasks: readonly Deletable[]): DeletionPayload => ({
  taskIds: distinct(tasks.map(idOf)).filter(id => !isLocalTaskId(id)),
  requestKeys: distinct(tasks.map(keyOf)),
});

/** The tasks of the current project that may be deleted. A card and its stored copy count as one. */
export function taskDeletionCandidates(): Deletable[] {
  const met = new Set<string>();
  return [...taskList.tasks, ...taskList.storedTaskEntries].filter(task => {
    if (taskIsCancelled(task) || !taskInCurrentProject(task)) return false;
    const names = { task: idOf(task), local: task.localId, request: task.idempotencyKey };
    const identities = Object.entries(names).flatMap(([kind, value]) => (value ? [`${kind}:${value}`] : []));
    const known = identities.some(identity => met.has(identity));
    for (const identity of identities) met.add(identity);
    return !known;
  });
}

/** Throws unless the cloud confirms every id and key that was sent. */
export async function deleteTaskBatch(payload: DeletionPayload): Promise<DeletionPayload> {
  const answer = await authRequest<Partial<DeletionPayload>>('/api/user/tasks', {
    method: 'DELETE',
    body: JSON.stringify(payload),
    timeoutMs: 30_000,
  });
  const taskIds = (answer.taskIds ?? []).map(String);
  const requestKeys = (answer.requestKeys ?? []).map(String);
  if (!payload.taskIds.every(id => taskIds.includes(id)) || !payload.requestKeys.every(key => requestKeys.includes(key))) {
    throw new Failure('服务器未确认全部清除，请刷新后重试');
  }
  return { taskIds, requestKeys };
}

/** Removes the tasks from the page and from the stored list. Late answers can't bring them back. */
export function removeTaskRecordsFromClient(taskIds: readonly string[], tasks: readonly Deletable[] = []): void {
  const chosen = new Set<object>(tasks);
  const ids = new Set(distinct([...taskIds.map(String), ...tasks.map(idOf)]));
  const localIds = new Set(distinct(tasks.map(task => task.localId)));
  const keys = new Set(taskDeletionPayload(tasks).requestKeys);
  for (const id of ids) taskList.cancelledTaskKeys.add(id);
  for (const key of keys) taskList.cancelledTaskKeys.add(`request:${key}`);
  const matches = (task: Deletable) =>
    chosen.has(task) || ids.has(idOf(task)) || localIds.has(task.localId) || keys.has(keyOf(task));

  const removed = taskList.tasks.filter(matches);
  for (const task of removed) {
    taskSelection.selectedTaskKeys.delete(taskSelectionKey(task));
    markTaskCancelled(task);
  }
  if (removed.length) taskList.set({ tasks: taskList.tasks.filter(task => !removed.includes(task)) });
  const { storedTaskLoadedCount } = taskList;
  const restored = taskList.storedTaskEntries.slice(0, storedTaskLoadedCount).filter(matches).length;
  const storedTaskEntries = taskList.storedTaskEntries.filter((entry, index) => {
    if (!matches(entry)) return true;
    // For an entry with a card, `markTaskCancelled` frees the shot: only the card knows whether the task has been sent by now.
    if (index >= storedTaskLoadedCount && givesNoVideo(entry)) window.DaveduBatchRunner?.freeShot(entry, true);
    taskList.cancelledTaskKeys.add(entry.parentTaskId);
    return false;
  });
  taskList.set({ storedTaskEntries, storedTaskLoadedCount: storedTaskLoadedCount - restored });
  const saved = persistTaskList();
  if (!saved) throw new Failure(NOT_SAVED);
}

/** Whether a deleted task will never give a video: it has failed, or it is deleted before its request is sent. */
const givesNoVideo = ({ parentTaskId, status, submissionPhase }: Deletable) =>
  status === 'failed' ||
  status === 'submit_failed' ||
  ((!parentTaskId || isLocalTaskId(parentTaskId)) &&
    (status === 'queued' || (status === 'submitting' && submissionPhase === 'preparing')));

export function markTaskCancelled(task: VideoTaskRecord): void {
  if (givesNoVideo(task)) window.DaveduBatchRunner?.freeShot(task, true);
  task.cancelled = true;
  releaseTask(task);
  taskList.cancelledTaskKeys.add(taskSelectionKey(task));
  if (task.parentTaskId) taskList.cancelledTaskKeys.add(task.parentTaskId);
  if (task.idempotencyKey) taskList.cancelledTaskKeys.add(`request:${task.idempotencyKey}`);
}

/** Deletes one version of a video, for the version dialog. Throws if that isn't allowed or fails. */
export async function removeSingleProjectTask(task: VideoTaskRecord): Promise<void> {
  if (taskList.taskClearInFlight || !taskIsActive(task)) throw new Failure('任务正在变化，请稍后重试');
  const owner = window.DaveduProjects?.owner();
  const generation = taskList.taskClearGeneration;
  if (!owner || !task.projectId || task.projectId !== currentGenerationProjectId())
    throw new Failure('项目已切换，请重新选择视频');
  const payload = taskDeletionPayload([task]);
  taskList.set({ taskClearInFlight: true });
  try {
    const { taskIds } = payload.taskIds.length || payload.requestKeys.length ? await deleteTaskBatch(payload) : payload;
    if (taskList.taskClearGeneration !== generation || window.DaveduProjects?.owner() !== owner) {
      throw new Failure('账号或任务列表已变化，请刷新核对');
    }
    removeTaskRecordsFromClient([...payload.taskIds, ...taskIds], [task]);
    await flushTaskPersistence();
  } finally {
    if (taskList.taskClearGeneration === generation) {
      taskList.set({ taskClearInFlight: false });
      // The queue stops while tasks are being removed.
      sendable.changed();
    }
  }
}

// ---- One card for each task

/** Gives the task the cloud's id, and removes a second card that a history row has made for the same task. */
export function attachSubmittedTaskIdentity(task: VideoTaskRecord, taskId: string): void {
  const id = stringOf(taskId).trim();
  if (!id || !taskIsActive(task)) return;
  taskList.update(task, { parentTaskId: id, id, localOnly: false });
  if (taskList.tasks.some(other => other !== task && other.parentTaskId === id)) {
    taskList.set({ tasks: taskList.tasks.filter(other => other === task || other.parentTaskId !== id) });
  }
}

/** Keeps one object for each cloud task: the one that this page's submission and polling use. */
export function reconcileDuplicateTaskRecords(): void {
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
    if (first === task) continue;
    const [winner, loser] = !first.localId && task.localId ? [task, first] : [first, task];
    kept.set(id, winner);
    if (taskSelection.selectedTaskKeys.delete(taskSelectionKey(loser)))
      taskSelection.selectedTaskKeys.add(taskSelectionKey(winner));
  }
  if (!found) return;
  taskList.set({ tasks: [...new Set(taskList.tasks)].filter(task => !idOf(task) || kept.get(idOf(task)) === task) });
  persistTaskList();
}
