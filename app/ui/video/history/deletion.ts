// Deletes rows of the history. A row disappears only when the cloud has confirmed its deletion; files on the disk stay.
import { messageOf } from '../../../rules/failure.ts';
import { capture } from '../../kit/scope.ts';
import { signedInName } from '../account/state.ts';
import { clearAllTasksNow } from '../list/clearing.ts';
import { currentGenerationProjectId, projectWorkspaceEnabled } from '../project.ts';
import { processTaskQueue } from '../submit/queue.ts';
import { currentProjectTasks, taskInCurrentProject } from '../tasks/project-scope.ts';
import { type Deletable, deleteTaskBatch, removeTaskRecordsFromClient } from '../tasks/removal.ts';
import { taskList } from '../tasks/state.ts';
import {
  dropRunningHistoryWork,
  userVideoHistoryState as history,
  removeHistoryRows,
  setUserVideoHistoryNotice,
} from './state.ts';

const IDS_PER_REQUEST = 100;
const NOTE =
  '已下载到本地的视频文件不受影响。尚未保存的视频在清除后将无法继续自动保存或下载；已提交的生成不会取消，账务记录仍保留。';

const isBusy = (): boolean => history.deleting || taskList.taskClearInFlight;

/** True if the user agrees. False if the account, the project or the list has changed while the question was open. */
async function confirmed(title: string, description: string): Promise<boolean> {
  const scope = capture(signedInName, currentGenerationProjectId, () => history.generation);
  const agreed = await window.siteConfirm?.({ title, description, note: NOTE });
  return agreed === true && scope.current() && !isBusy();
}

async function deleteRows(taskIds: readonly string[]): Promise<void> {
  const inProject = new Set(history.tasks.filter(taskInCurrentProject).map(row => row.taskId));
  const ids = [...new Set(taskIds.map(id => id.trim()))].filter(id => id && (!projectWorkspaceEnabled() || inProject.has(id)));
  if (!ids.length) return setUserVideoHistoryNotice('请先选择要删除的视频', true);
  if (!(await confirmed(`删除 ${ids.length} 条视频记录？`, `确定删除选中的 ${ids.length} 条视频记录吗？删除后不能恢复。`)))
    return;

  dropRunningHistoryWork();
  const rows = capture(() => history.generation);
  const tasks = capture(() => taskList.taskClearGeneration);
  history.set({ deleting: true });
  taskList.set({ taskClearInFlight: true });
  let deleted = 0;
  try {
    while (deleted < ids.length) {
      const slice = ids.slice(deleted, deleted + IDS_PER_REQUEST);
      const answer = await deleteTaskBatch({ taskIds: slice, requestKeys: [] });
      if (!tasks.current()) return;
      removeTaskRecordsFromClient(answer.taskIds);
      removeHistoryRows(answer.taskIds);
      deleted += slice.length;
    }
    setUserVideoHistoryNotice(`已删除 ${deleted} 条视频记录`);
  } catch (error) {
    if (tasks.current()) setUserVideoHistoryNotice(`已删除 ${deleted} 条，其余未删除：${messageOf(error, '请稍后重试')}`, true);
  } finally {
    if (tasks.current()) {
      taskList.set({ taskClearInFlight: false });
      processTaskQueue();
    }
    if (rows.current()) {
      history.set({ deleting: false });
    }
  }
}

/** The page's own records of the open project. A task that has a card and a stored copy counts once. */
function projectRecords(): Deletable[] {
  const records = [...taskList.storedTaskEntries.filter(taskInCurrentProject), ...currentProjectTasks()];
  return [...new Map(records.map(record => [record.localId || record.parentTaskId, record])).values()];
}

async function deleteAll(): Promise<void> {
  const range = projectWorkspaceEnabled() ? projectRecords() : undefined;
  const question = range
    ? `确定删除当前项目的 ${range.length} 条任务记录吗？确认期间新增的任务会保留。`
    : '确定删除当前账号的全部视频记录吗？删除后不能恢复。';
  if (!(await confirmed('删除全部视频记录？', question))) return;

  const before = taskList.taskClearGeneration;
  // Rows that are still being read come from before the deletion and would appear again.
  dropRunningHistoryWork();
  history.set({ deleting: true });
  const done = (await clearAllTasksNow(range).catch(() => false)) === true;
  // Clearing the whole account raises the counter by one. Stop after any other change, such as another account signing in.
  if (taskList.taskClearGeneration !== before + (done && !range ? 1 : 0)) return;

  history.set({ deleting: false });
  if (!done) return setUserVideoHistoryNotice('清空未完成，请稍后重试', true);
  removeHistoryRows((range ?? []).map(record => record.parentTaskId ?? ''));
  history.set({ loaded: true });
  setUserVideoHistoryNotice(range ? '已删除确认范围内的视频记录' : '已删除全部视频记录');
}

export async function deleteUserVideoHistoryTasks(taskIds: readonly string[], { all = false } = {}): Promise<void> {
  if (!isBusy()) await (all ? deleteAll() : deleteRows(taskIds));
}
