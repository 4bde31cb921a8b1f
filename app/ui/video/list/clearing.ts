// Clears the task list: selected cards, a project's tasks, or all tasks of the account. This removes records, never files, and
// doesn't cancel a generation that the cloud already has.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { authRequest } from '../account/request.ts';
import { authState } from '../account/state.ts';
import { clearUserVideoHistoryState } from '../history/state.ts';
import { currentGenerationProjectId, projectWorkspaceEnabled, requireGenerationProject } from '../project.ts';
import { setStatus } from '../status-line.ts';
import { processTaskQueue } from '../submit/queue.ts';
import { flushTaskPersistence, persistTaskList } from '../tasks/entries.ts';
import { taskSelectionKey } from '../tasks/keys.ts';
import { currentProjectTasks, taskProjectId } from '../tasks/project-scope.ts';
import { storedTaskNeedsRecovery } from '../tasks/query.ts';
import {
  type Deletable,
  deleteTaskBatch,
  markTaskCancelled,
  removeTaskRecordsFromClient,
  taskDeletionCandidates,
  taskDeletionPayload,
} from '../tasks/removal.ts';
import { isSelected, taskSelection, taskVersions } from '../tasks/selection.ts';
import { taskList } from '../tasks/state.ts';
import { clearPersistedTaskList } from '../tasks/stored-list.ts';

/**
 * Upper limit for one deletion request: 250 targets go out as 100, 100 and 50.
 */
const CHUNK = 100;

type ClearAction = typeof clearAllTasksNow | typeof clearSelectedTasks;

/** Asks the user, then clears. Tasks added while the question is open are kept, unless the whole account's list is cleared. */
export async function confirmDeleteAction(action: ClearAction | unknown): Promise<void> {
  if (typeof action !== 'function') return;
  // One string stands for the account, the clear generation and the project. It is compared after
  // the question has been answered: if any of the three changed meanwhile, the answer was about
  // another list and nothing is cleared.
  const world = () => [authState.user?.username, taskList.taskClearGeneration, currentGenerationProjectId()].join('\n');
  const before = world();
  const selecting = action === clearSelectedTasks;
  const byProject = projectWorkspaceEnabled();

  // Stays undefined when the whole account is cleared. The question then shows no count, and the
  // action receives no list.
  let targets: Deletable[] | undefined;
  if (selecting) {
    const selected = currentProjectTasks().filter(isSelected);
    // The versions feature may widen the selection to other versions of the chosen cards; without
    // it the selection itself is used. The spread makes a copy, so the list that is cleared is the
    // one that was counted.
    targets = [...(taskVersions()?.clearTargets?.(selected, taskDeletionCandidates()) ?? selected)];
    if (!targets.length) return setStatus('请先选择需要清除的任务');
  } else if (byProject) targets = taskDeletionCandidates();

  const count = targets?.length ?? 0;
  const [title, description] = selecting
    ? ['清除选中的任务记录？', `将清除所选卡片及其重抽版本，共 ${count} 条任务记录，刷新后不再显示。`]
    : byProject
      ? ['清空当前项目任务记录？', `将清除当前项目的 ${count} 条任务记录，刷新后不再显示；确认期间新增的任务会保留。`]
      : ['清空全部任务记录？', '记录删除后无法恢复，请确认已保存需要的内容。'];
  const running = targets?.some(storedTaskNeedsRecovery);
  const note =
    '已保存到本地的视频和素材不会删除。尚未保存的视频在清除后将无法继续自动保存或下载。' +
    (running ? '包含进行中的任务；已提交的生成不会取消，账务记录仍保留。' : '');
  // If the page has no dialog, the optional call gives undefined, which counts as a refusal.
  const agreed = await window.siteConfirm?.({ variant: 'danger', title, description, note, confirmText: '确认清除' });
  if (!agreed || world() !== before) return;
  try {
    // The list from before the question is handed over, so tasks that were added while it was open
    // aren't in it.
    await (action as (targets?: readonly Deletable[]) => Promise<unknown>)(targets);
  } catch (error) {
    const text = messageOf(error) || '删除失败，请重试';
    setStatus(text, true);
    await window.siteAlert?.(text);
  }
}

/**
 * An empty list yields nothing, so the callers' loops are skipped and their final steps still run.
 */
function* chunksOf<T>(list: readonly T[]): Generator<T[]> {
  for (let start = 0; start < list.length; start += CHUNK) yield list.slice(start, start + CHUNK);
}

/** Returns true only when everything has been cleared, in the cloud and on this computer. */
export async function clearAllTasksNow(confirmedTasks?: readonly Deletable[]): Promise<boolean | undefined> {
  // Undefined means that this call did nothing because another clearing is running; false is kept
  // for a clearing that didn't finish.
  if (taskList.taskClearInFlight) return;
  return projectWorkspaceEnabled() ? clearProjectTasks(confirmedTasks) : clearAccountTasks();
}

/**
 * Each chunk is deleted in the cloud first and then on the page, so after a failure the remaining
 * chunks still exist in both places and can be tried again. When the generation changes during an
 * await, another clearing has taken over, and this one leaves without touching the shared flag.
 */
async function clearProjectTasks(confirmedTasks?: readonly Deletable[]): Promise<boolean> {
  const project = requireGenerationProject();
  const generation = taskList.taskClearGeneration;
  const overtaken = () => taskList.taskClearGeneration !== generation;
  // Confirmed tasks of another project are dropped here. Without a confirmed list, the candidates
  // are worked out at this moment.
  const targets = confirmedTasks?.filter(task => taskProjectId(task) === project) ?? taskDeletionCandidates();
  taskList.set({ taskClearInFlight: true });
  let done = true;
  try {
    for (const chunk of chunksOf(targets)) {
      const payload = taskDeletionPayload(chunk);
      // A chunk without ids and keys has nothing to name to the cloud. Its empty payload then
      // serves as the answer, and the records are still removed from the page.
      const { taskIds } = payload.taskIds.length || payload.requestKeys.length ? await deleteTaskBatch(payload) : payload;
      if (overtaken()) return false;
      // Both the sent and the answered ids are passed on, so an id that only the answer contains
      // is covered too.
      removeTaskRecordsFromClient([...payload.taskIds, ...taskIds], chunk);
    }
    if (!persistTaskList()) throw new Error('本机清除结果尚未保存，请保留窗口并重试清除');
    await flushTaskPersistence();
  } catch (error) {
    if (overtaken()) return false;
    done = false;
    setStatus(`部分记录未清除：${messageOf(error)}`, true);
  }
  if (overtaken()) return false;
  taskList.set({ taskClearInFlight: false });
  // This also runs after a partial failure, so cards that are left must be selected again.
  taskSelection.selectedTaskKeys.clear();
  processTaskQueue();
  if (done) setStatus(confirmedTasks ? '已清除确认范围内的任务记录' : '已清空当前项目任务记录');
  return done;
}

/**
 * The cloud comes first and the page second: until the cloud has confirmed, the local list stays
 * whole.
 */
async function clearAccountTasks(): Promise<boolean | undefined> {
  // Not a constant, because this function raises the generation itself further down, and
  // overtaken() must then compare with the new number.
  let generation = taskList.taskClearGeneration;
  const overtaken = () => taskList.taskClearGeneration !== generation;
  taskList.set({ taskClearInFlight: true });
  try {
    // Delete every request by its key first. The cloud then also refuses the requests that it hasn't received yet.
    for (const chunk of chunksOf([...taskList.tasks, ...taskList.storedTaskEntries])) {
      const payload = taskDeletionPayload(chunk);
      // Chunks that have only task ids are skipped, since the request for all tasks below covers
      // them.
      if (payload.requestKeys.length) await deleteTaskBatch(payload);
      if (overtaken()) return;
    }
    await authRequest('/api/user/tasks', { method: 'DELETE', body: JSON.stringify({ all: true }), timeoutMs: 30_000 });
  } catch (error) {
    if (overtaken()) return;
    taskList.set({ taskClearInFlight: false });
    setStatus(`清空失败：${messageOf(error) || '服务器未确认删除'}`, true);
    return false;
  }
  if (overtaken()) return;

  // Both copies of the number rise together. If it was 4, a clearing that remembers 4 now finds
  // itself overtaken, while this one compares 5 with 5 and goes on.
  generation += 1;
  taskList.set({ taskClearGeneration: generation });
  // Must run before the list is emptied, because the tasks are read from it.
  for (const task of taskList.tasks) markTaskCancelled(task);
  for (const entry of taskList.storedTaskEntries) taskList.cancelledTaskKeys.add(entry.parentTaskId);
  taskList.set({ tasks: [] });
  taskSelection.selectedTaskKeys.clear();
  taskList.set({ nextTaskNo: 0 });
  clearPersistedTaskList();
  clearUserVideoHistoryState();
  setStatus('正在清空本地任务列表…');
  try {
    await flushTaskPersistence();
  } catch {
    // The cloud has already confirmed and the page's list is empty; only the local save failed.
    // Hence the separate message, and the lowered flag that allows another try.
    if (overtaken()) return false;
    taskList.set({ taskClearInFlight: false });
    setStatus('云端清除已确认，但本机记录尚未保存，请保留窗口并重试清空。', true);
    return false;
  }
  if (overtaken()) return false;
  taskList.set({ taskClearInFlight: false });
  setStatus('已清空任务列表');
  processTaskQueue();
  return true;
}

/** Clears the confirmed tasks or, without them, the selected cards. If one chunk fails, the chunks before it stay deleted. */
export async function clearSelectedTasks(confirmedTasks?: readonly Deletable[]): Promise<void> {
  if (taskList.taskClearInFlight) return;
  const targets =
    confirmedTasks ?? currentProjectTasks().filter(task => taskSelection.selectedTaskKeys.has(taskSelectionKey(task)));
  if (!targets.length) return setStatus('请先选择需要清除的任务');
  const generation = taskList.taskClearGeneration;
  const overtaken = () => taskList.taskClearGeneration !== generation;
  taskList.set({ taskClearInFlight: true });
  setStatus(`正在清除 ${targets.length} 条任务记录…`);

  // Only chunks that went through are collected. If the third chunk of 250 targets fails, 200
  // records are still taken off the page and reported as cleared.
  const deleted: Deletable[] = [];
  const ids: string[] = [];
  let failure: unknown = null;
  try {
    for (const chunk of chunksOf(targets)) {
      const payload = taskDeletionPayload(chunk);
      // A chunk that can't be named to the cloud is cleared locally only, but a task in it that is
      // still being submitted stops the run.
      if (payload.taskIds.length || payload.requestKeys.length) ids.push(...(await deleteTaskBatch(payload)).taskIds);
      else if (chunk.some(task => task.status === 'submitting')) throw new Failure('旧版任务仍在提交，请收到任务编号后再清除');
      if (overtaken()) return;
      deleted.push(...chunk);
    }
  } catch (error) {
    failure = error;
  }
  if (overtaken()) return;
  try {
    // Build the payload again, because a submission may have got its task id during the deletion.
    if (deleted.length) removeTaskRecordsFromClient([...ids, ...taskDeletionPayload(deleted).taskIds], deleted);
    await flushTaskPersistence();
  } catch (error) {
    // The first failure wins, so a storage error doesn't hide the cloud's refusal.
    failure ??= error;
  }
  if (overtaken()) return;
  taskList.set({ taskClearInFlight: false });
  clearUserVideoHistoryState();
  processTaskQueue();
  if (!failure) return setStatus(`已清除 ${deleted.length} 条任务记录，本地文件保留`);
  const text = `已清除 ${deleted.length} 条，其余未清除：${messageOf(failure) || '服务器未确认删除'}，可重试`;
  setStatus(text, true);
  await window.siteAlert?.(text);
}
