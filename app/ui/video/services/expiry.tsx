// The cloud keeps a video only for a while. This file reads the account's recent tasks and shows a warning above the task list if
// the cloud will soon delete finished videos that aren't on this computer yet.
import { render } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import { Button } from '../../kit/design/button.tsx';
import { Notice } from '../../kit/design/marks.tsx';
import { inView } from '../../kit/page/visible.ts';
import { request } from '../../kit/request.ts';
import { signedInName } from '../account/state.ts';
import { currentView } from '../current-view.ts';
import { openSelectedDownloadModal } from '../downloads/dialog.tsx';
import { taskManualDownloadRecord } from '../downloads/records.ts';
import { element } from '../elements.ts';
import { timeOf } from '../history/rows.ts';
import { userVideoHistoryState } from '../history/state.ts';
import { isModalOpen } from '../modals.tsx';
import { taskSelectionKey } from '../tasks/keys.ts';
import { currentProjectTasks } from '../tasks/project-scope.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { setTaskListFilter, taskSelection } from '../tasks/selection.ts';
import { taskList } from '../tasks/state.ts';

/**
 * Six hours. The text of the notice names the same number and has to change with it.
 */
const WARNING_MS = 6 * 3_600_000;
const TICK_MS = 5_000;
/**
 * Counted from the start of a read. With a tick every 5 seconds, the cloud is asked at about every
 * third tick.
 */
const GAP_MS = 15_000;
const LIMIT_MS = 30_000;

/**
 * Nobody sees the warning in other views or in a hidden page, so `tick` does nothing there and
 * sends no requests.
 */
const isLookedAt = (): boolean => inView() && (currentView() === 'generate' || isModalOpen('userVideoHistoryModal'));

/**
 * Either way of saving is enough: the result kept for the task, or a completed manual download.
 */
const isSaved = (task: VideoTaskRecord): boolean =>
  task.localResult?.state === 'saved' || taskManualDownloadRecord(task).state === 'completed';

/**
 * A succeeded video with 2 hours left counts, one with 7 hours left doesn't yet, and one that has
 * already expired no longer does. A task that the cloud's answer doesn't contain has no row and
 * never counts.
 */
function expiresSoon(row: JsonObject | undefined): boolean {
  const left = timeOf(row?.expiresAt ?? row?.expires_at) - Date.now();
  return row?.status === 'succeeded' && left > 0 && left <= WARNING_MS;
}

/**
 * A task whose local copy failed or is missing goes first, otherwise the first in the list. If
 * that task belongs to a project and the version window is available, only this task is opened
 * there; otherwise all given tasks are selected for the download dialog.
 */
function openSaveDialog(tasks: readonly VideoTaskRecord[]): void {
  const target = tasks.find(task => ['error', 'missing'].includes(task.localResult?.state ?? '')) ?? tasks[0];
  if (!target) return;
  const versions = window.DaveduTaskVersions;
  if (target.projectId && versions?.open) {
    versions.open(target);
    return;
  }
  // Cards that a filter hides can't be selected.
  if (taskSelection.taskListFilter !== 'succeeded') setTaskListFilter('all');
  taskSelection.set({ selectedTaskKeys: new Set(tasks.map(taskSelectionKey)) });
  taskList.changed();
  void openSelectedDownloadModal();
}

/** Shows and updates the warning. Returns a function that finds a task in the cloud's last answer. */
export function installExpiryNotice(): (taskId: string) => JsonObject | undefined {
  // The rows are kept together with the account that they belong to, so `rowOf` finds nothing as
  // soon as another account is signed in, even before the next tick.
  let held = { owner: '', rows: new Map<string, JsonObject>() };
  let readAt = 0;
  let reading = false;

  const rowOf = (taskId: string) => (held.owner === signedInName() ? held.rows.get(taskId) : undefined);
  // A task with a parent is looked up under the parent's id.
  const expiring = () => currentProjectTasks().filter(task => expiresSoon(rowOf(task.parentTaskId || task.id)) && !isSaved(task));

  function draw(): void {
    const banner = element('videoExpiryNotice');
    if (!banner) return;
    const { length } = expiring();
    // The list is worked out again at the click, because videos may have been saved or have
    // expired since the last drawing. An empty list opens nothing.
    const look = () => {
      draw();
      openSaveDialog(expiring());
    };
    const action = (
      <Button size="s" onClick={look}>
        查看待保存视频
      </Button>
    );
    banner.hidden = !length;
    render(
      length > 0 && (
        <Notice icon="clock" action={action}>
          {length} 个视频尚未保存到本地，云端副本将在 6 小时内过期，请检查保存状态。
        </Notice>
      ),
      banner,
    );
  }

  async function read(owner: string): Promise<void> {
    reading = true;
    readAt = Date.now();
    // After a failed read everything stays as it is until the next read.
    const reply = await request('/api/user/tasks?limit=100', { timeoutMs: LIMIT_MS }).catch(() => null);
    // Reset before the checks below, since a flag left at true after an early return would block
    // all later reads.
    reading = false;
    // The account may have changed during the request, and these rows would then belong to someone
    // else.
    if (signedInName() !== owner || !Array.isArray(reply?.tasks)) return;
    held = { owner, rows: new Map(reply.tasks.map(objectOf).map(row => [stringOf(row.taskId ?? row.id), row])) };
    draw();
    // The history uses the returned `rowOf`, so it has to be drawn again when the rows change.
    userVideoHistoryState.changed();
  }

  function tick(atOnce = false): void {
    if (!isLookedAt()) return;
    const owner = signedInName();
    // A change of account drops the old rows and sets `readAt` to 0, so the new account's tasks
    // are read in this same tick.
    if (owner !== held.owner) {
      held = { owner, rows: new Map() };
      readAt = 0;
    }
    // Drawn even without a new answer, because the passing of time alone moves videos into and out
    // of the six hours.
    draw();
    // `atOnce` skips the 15-second gap but not a running read. That flag is needed because a
    // request may take 30 seconds, longer than the gap.
    if (owner && !reading && (atOnce || Date.now() - readAt >= GAP_MS)) void read(owner);
  }

  const returned = () => tick(true);
  setInterval(tick, TICK_MS);
  for (const name of ['focus', 'hashchange']) window.addEventListener(name, returned);
  document.addEventListener('visibilitychange', returned);
  onPageEvent(window, 'workspace:visibility', ({ active }) => active && returned());
  return rowOf;
}
