// Reads the history page by page and brings unfinished rows up to date. An answer is ignored if rows have been removed since its
// request, or the list has been read from the start.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { pool } from '../../../rules/queue.ts';
import { stringOf } from '../../../rules/records.ts';
import { capture } from '../../kit/scope.ts';
import { authRequest } from '../account/request.ts';
import { authState } from '../account/state.ts';
import { historyFilterMatches, historyTaskById, statusFits } from './history.ts';
import { applyHistoryQueryResult, historyTaskExpired, normalizeHistoryTask, timeOf } from './rows.ts';
import { type HistoryTask, userVideoHistoryState as history, setUserVideoHistoryNotice } from './state.ts';

export const USER_VIDEO_HISTORY_LIMIT = 24;
/** How many unfinished rows one refresh updates, and how many of them at the same time. */
export const USER_VIDEO_HISTORY_MAX_REFRESH = 8;
export const USER_VIDEO_HISTORY_REFRESH_CONCURRENCY = 3;

/** The newest videos of the account may all belong to other projects. Then one load reads up to this many pages. */
const MOST_PAGES = 10;

const generation = () => history.generation;

export async function fetchUserVideoHistoryPage(cursor = ''): Promise<{ tasks: HistoryTask[]; nextCursor: string }> {
  const query = new URLSearchParams({ limit: String(USER_VIDEO_HISTORY_LIMIT), ...(cursor && { cursor }) });
  const reply = await authRequest(`/api/user/tasks?${query}`);
  if (!Array.isArray(reply.tasks)) throw new Failure('视频记录接口返回格式不正确');
  return { tasks: reply.tasks.map(normalizeHistoryTask), nextCursor: stringOf(reply.nextCursor ?? reply.next_cursor).trim() };
}

/** The account's list may be older than a task's own answer, so a video that is already known stays. */
function merged(old: HistoryTask, row: HistoryTask): HistoryTask {
  const finished = old.status === 'succeeded' && old.videoUrl && statusFits(row.status, 'active');
  return {
    ...old,
    ...row,
    status: finished ? old.status : row.status,
    videoUrl: row.videoUrl || old.videoUrl,
    coverUrl: row.coverUrl || old.coverUrl,
    error: row.error || old.error,
  };
}

export function mergeUserVideoHistoryTasks(tasks: readonly HistoryTask[], replace = false): void {
  const rows = new Map(replace ? [] : history.tasks.map(row => [row.taskId, row]));
  for (const row of tasks) {
    const old = rows.get(row.taskId);
    if (row.taskId) rows.set(row.taskId, old ? merged(old, row) : row);
  }
  const sorted = [...rows.values()]
    .map(row => ({ row, time: timeOf(row.createdAt) }))
    .sort((a, b) => b.time - a.time)
    .map(({ row }) => row);
  history.set({ tasks: sorted });
}

export async function loadUserVideoHistory({ reset = false, refreshStatuses = false, silent = false } = {}): Promise<void> {
  if (!authState.authenticated || history.loading || history.deleting) return;
  if (reset) {
    history.set({ generation: history.generation + 1 });
    history.selectedTaskIds.clear();
    history.refreshingIds?.clear();
  }
  history.set({ requestId: history.requestId + 1 });
  const scope = capture(generation, () => history.requestId);
  history.set({ loading: true, loadError: '' });
  const shown = () => history.tasks.filter(historyFilterMatches).length;
  const before = reset ? 0 : shown();
  try {
    for (let pages = 1, more = true; more; pages++) {
      const isFirst = reset && pages === 1;
      const page = await fetchUserVideoHistoryPage(isFirst ? '' : history.nextCursor);
      if (!scope.current()) return;
      mergeUserVideoHistoryTasks(page.tasks, isFirst);
      history.set({ nextCursor: page.nextCursor, loaded: true });
      more = page.nextCursor !== '' && shown() <= before && pages < MOST_PAGES;
    }
    history.set({ loading: false });
    if (silent) history.changed();
    else setUserVideoHistoryNotice('');
  } catch (error) {
    if (!scope.current()) return;
    history.set({ loadError: messageOf(error, '视频记录读取失败'), loading: false });
    setUserVideoHistoryNotice(history.loadError, true);
  }
  // If the read has failed, the refresh shows no notice: it would replace the one about the failure.
  if (refreshStatuses && history.loaded) await refreshUserVideoHistoryStatuses({ silent: silent || history.loadError !== '' });
}

/** Returns true if the row was updated. */
export async function refreshOneUserVideoHistoryTask(task: HistoryTask | null, { quiet = false } = {}): Promise<boolean> {
  const running = history.refreshingIds;
  if (!task?.taskId || historyTaskExpired(task) || running.has(task.taskId)) return false;
  const scope = capture(generation);
  running.add(task.taskId);
  history.changed();
  try {
    const reply = await authRequest(`/api/derodo/v1/videos/${encodeURIComponent(task.taskId)}`);
    const row = scope.current() && historyTaskById(task.taskId);
    if (!row) return false;
    const updated = applyHistoryQueryResult(row, reply);
    history.set({ tasks: history.tasks.map(one => (one === row ? updated : one)) });
    if (!quiet) setUserVideoHistoryNotice(updated.status === 'succeeded' ? '视频已生成，可以预览或下载。' : '状态已更新');
    return true;
  } catch (error) {
    if (!quiet && scope.current()) setUserVideoHistoryNotice(messageOf(error, '状态更新失败'), true);
    return false;
  } finally {
    if (scope.current()) {
      running.delete(task.taskId);
      history.changed();
    }
  }
}

export const isRefreshable = (row: HistoryTask): boolean => statusFits(row.status, 'active') && !historyTaskExpired(row);

export async function refreshUserVideoHistoryStatuses({ silent = false } = {}): Promise<void> {
  const scope = capture(generation);
  const say = (text: string) => (silent ? history.changed() : setUserVideoHistoryNotice(text));
  const rows = history.tasks.filter(isRefreshable).slice(0, USER_VIDEO_HISTORY_MAX_REFRESH);
  if (!rows.length) return say('没有需要更新的任务');

  const places = pool(USER_VIDEO_HISTORY_REFRESH_CONCURRENCY);
  const query = async (row: HistoryTask) => scope.current() && refreshOneUserVideoHistoryTask(row, { quiet: true });
  const updated = await Promise.all(rows.map(row => places.run(undefined, () => query(row))));
  if (!scope.current()) return;
  // Read the list again: it gets a video's address only after the cloud has recorded the finished task.
  const page = await fetchUserVideoHistoryPage().catch(() => null);
  if (!scope.current()) return;
  if (page) {
    mergeUserVideoHistoryTasks(page.tasks);
    history.set({ nextCursor: history.nextCursor || page.nextCursor });
  }
  say(`已更新 ${updated.filter(Boolean).length} 条任务状态`);
}
