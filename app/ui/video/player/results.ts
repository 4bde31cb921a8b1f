// Updates a task whose video isn't ready yet or no longer exists, and downloads videos of the task history.
import { messageOf } from '../../../rules/failure.ts';
import { safePlaybackVideoUrl } from '../../../rules/playback.ts';
import { downloadVideo } from '../downloads/single.ts';
import { factsOf } from '../failure.ts';
import { dropRunningHistoryWork, type HistoryTask, removeHistoryRows, setUserVideoHistoryNotice } from '../history/state.ts';
import { setStatus } from '../status-line.ts';
import { persistTaskList } from '../tasks/entries.ts';
import { pollTaskUntilDone } from '../tasks/polling.ts';
import { removeTaskRecordsFromClient } from '../tasks/removal.ts';
import { taskList } from '../tasks/state.ts';

type MediaErrorKind = 'unsupported' | 'source' | 'network' | 'aborted' | 'unknown';

const KINDS: Record<number, MediaErrorKind> = { 1: 'aborted', 2: 'network', 3: 'unsupported', 4: 'source' };

/** An address that answers with an error also gives "source", so "source" says nothing about the video's format. */
export const videoMediaErrorKind = (player: Pick<HTMLMediaElement, 'error'>): MediaErrorKind =>
  KINDS[player.error?.code ?? 0] ?? 'unknown';

const USUAL_WAIT_S = 20;
const POLL_DELAY_MS = { shortest: 1_000, longest: 120_000 };

/** Polls the task again while the cloud prepares its video. Returns false if the task isn't in the list or has failed. */
export function syncTaskToPendingVideoResult(taskId: string, seconds?: number): boolean {
  const task = taskList.tasks.find(({ parentTaskId }) => parentTaskId === taskId.trim());
  if (!task || task.status === 'failed') return false;
  taskList.update(task, {
    status: 'processing',
    success: true,
    videoUrl: '',
    resultPending: true,
    error: '',
    nextPollDelayMs: Math.min(POLL_DELAY_MS.longest, Math.max(POLL_DELAY_MS.shortest, (seconds || USUAL_WAIT_S) * 1000)),
    pollFailureCount: 0,
    restorePending: false,
  });
  persistTaskList();
  void pollTaskUntilDone(task);
  return true;
}

const GONE = new Set(['task_deleted', 'video_task_deleted', 'video_task_expired']);

/** True only if the cloud clearly says that the task is gone. A bare 404 may come from a failing proxy. */
export function isUnavailableUserTaskContentError(error: unknown): boolean {
  const { status, code } = factsOf(error);
  if (status === 410) return true;
  if (status && status !== 400 && status !== 404) return false;
  const text = messageOf(error);
  return (status !== undefined && GONE.has(String(code))) || /视频任务.*(?:不存在|已删除|已过期)|任务不存在或已过期/s.test(text);
}

export const GONE_TEXT = '该视频任务已删除或过期，已从列表移除';

export function removeUnavailableVideoTask(taskId: string): boolean {
  const id = taskId.trim();
  if (!id) return false;
  let unsaved: unknown;
  try {
    removeTaskRecordsFromClient([id]);
  } catch (error) {
    // The task has left the list, but its stored copy is still there and may bring it back after a restart.
    unsaved = error;
  }
  dropRunningHistoryWork();
  removeHistoryRows([id]);
  setUserVideoHistoryNotice(GONE_TEXT);
  setStatus(unsaved ? messageOf(unsaved) : GONE_TEXT, true);
  return true;
}

export async function downloadUserHistoryVideo(row: HistoryTask, notify = setUserVideoHistoryNotice): Promise<void> {
  const address = safePlaybackVideoUrl(row.videoUrl);
  if (!address) return notify('视频地址已失效，请刷新状态后重试', true);
  await downloadVideo(address, row.taskId, notify);
}
