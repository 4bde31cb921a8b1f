// Knows which videos are saved on this computer. The desktop program saves finished videos without telling the pages. So this
// page asks while a video is being saved, and when saved files may have changed.
import { onPageEvent } from '../../../rules/events.ts';
import { isObject, stringOf } from '../../../rules/records.ts';
import { cleanTaskNo } from '../../../rules/work-numbers.ts';
import { onLibraryChange } from '../../kit/assets/library-signal.ts';
import { localMode } from '../../kit/desktop.ts';
import { inView, poll } from '../../kit/page/visible.ts';
import { messageInReply, request, RequestFailure } from '../../kit/request.ts';
import { capture, owner } from '../../kit/scope.ts';
import { inPortions, SAVED_FILES } from '../../kit/trash.ts';
import { persistTaskList } from '../tasks/entries.ts';
import type { LocalResult, VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';

const EVERY_MS = 5_000;
const GAP_MS = 4_000;
const NUMBERS_AT_ONCE = 200;
export const READ_MS = 15_000;

/**
 * After so many reads, stop waiting for a video that the desktop program doesn't list: its project may be on another computer
 * only.
 */
const MAX_LOOKS = 12;

export const RESULTS = '/api/desktop-local/project-results';

export const actOnFiles = <Reply>(path: string, json: object): Promise<Reply> =>
  request<Reply>(path, { method: 'POST', json, owner: stringOf(owner()), message: messageInReply, fallback: '文件操作失败' });

// ---- Reading

const REASONS = new Set(['deleted', 'expired', 'unavailable']);

function recordOf(row: LocalResult): LocalResult {
  const saveState = stringOf(row.state);
  const reason = stringOf(row.unavailableReason);
  const progress = isObject(row.progress) ? row.progress : null;
  return {
    id: stringOf(row.id),
    taskId: stringOf(row.taskId),
    projectId: stringOf(row.projectId),
    workNo: stringOf(row.workNo),
    state: saveState,
    unavailableReason: REASONS.has(reason) ? reason : '',
    progress: progress && {
      downloadedBytes: Number(progress.downloadedBytes) || 0,
      totalBytes: Number(progress.totalBytes) || 0,
    },
    assetId: stringOf(row.assetId),
    filePath: stringOf(row.filePath),
    error: stringOf(row.error),
    localVideoUrl: saveState === 'saved' ? stringOf(row.localVideoUrl) : '',
    upscale: row.upscale ?? null,
    upscaleAttempt: Number(row.upscaleAttempt) || 0,
    deliveryVerified: row.deliveryVerified === true,
  };
}

const ON_ITS_WAY = new Set(['waiting', 'queued', 'saving']);

/**
 * Returns true if the task's card may have to change. `failure` says why the desktop program can't write its records. While it
 * can't, no finished video is being saved, even if its row says so.
 */
function applyRow(task: VideoTaskRecord, row: LocalResult, failure = ''): boolean {
  const saved = recordOf(row);
  if (failure && isFinished(task) && ON_ITS_WAY.has(stringOf(saved.state)))
    Object.assign(saved, { state: 'error', error: failure });
  const address = stringOf(saved.localVideoUrl);
  const before = stringOf(task.localVideoUrl);
  const same = JSON.stringify(saved) === JSON.stringify(task.localResult) && address === before;
  if (same) return false;
  task.localResult = saved;
  task.localVideoUrl = address;
  // The file is gone, so its address can't be played any more.
  if (!address && before && task.videoUrl === before) task.videoUrl = '';
  return true;
}

const looks = new WeakMap<VideoTaskRecord, number>();

/**
 * Lists videos whose number the desktop program doesn't know yet, with the number on their card. The desktop program names a
 * video's file by this number, so videos that are already saved are left out.
 */
function missingNumbers(rows: ReadonlyMap<string, LocalResult>): { taskId: string; projectId: string; taskNo: string }[] {
  return taskList.tasks.flatMap(({ parentTaskId: taskId = '', projectId, taskNoLabel, taskNo: number, requestIndex }) => {
    const row = rows.get(taskId);
    if (!row || row.projectId !== projectId || row.state === 'saved' || row.taskNo) return [];
    const taskNo = cleanTaskNo(taskNoLabel || number || requestIndex);
    return taskNo ? [{ taskId, projectId, taskNo }] : [];
  });
}

const LIBRARY_AWAY = 503;

/** Shows the failure on the videos that still have to be saved, even if they finished after the library was last read. */
function showSaveFailure(failure: string): void {
  let changed = false;
  for (const task of taskList.tasks) {
    const { localId, parentTaskId: taskId, projectId } = task;
    const row = task.localResult ?? (localId && isFinished(task) ? { taskId, projectId, state: 'waiting' } : null);
    if (row) changed = applyRow(task, row, failure) || changed;
  }
  if (changed) taskList.changed();
}

async function read(): Promise<void> {
  const account = owner();
  if (!localMode() || typeof account !== 'string' || !account) return;
  const scope = capture(owner);
  const options = { owner: account, timeoutMs: READ_MS, message: messageInReply };
  const reply = await request<{ owner?: string; results?: LocalResult[]; saveFailure?: string }>(RESULTS, options).catch(
    error => {
      if (scope.current() && error instanceof RequestFailure && error.status === LIBRARY_AWAY) showSaveFailure(error.message);
      throw error;
    },
  );
  if (!scope.current() || reply.owner !== account) return;
  const rows = new Map<string, LocalResult>();
  for (const row of reply.results ?? []) if (row.taskId && !rows.has(row.taskId)) rows.set(row.taskId, row);

  let changed = false;
  let adopted = false;
  for (const task of taskList.tasks) {
    const row = rows.get(task.parentTaskId ?? '');
    if (!row) {
      if (isFinished(task)) looks.set(task, (looks.get(task) ?? 0) + 1);
      // `showSaveFailure` made this result while the library was missing. The library is back now.
      if (task.localResult?.id === '') {
        task.localResult = null;
        changed = true;
      }
      continue;
    }
    if (!task.projectId && row.projectId) {
      task.projectId = row.projectId;
      adopted = true;
    }
    if (task.projectId === row.projectId) changed = applyRow(task, row, reply.saveFailure) || changed;
  }
  if (adopted) persistTaskList();
  if (adopted || changed) taskList.changed();
  // This comes after the redraw, so that saved files are shown even if these requests hang.
  for (const tasks of inPortions(missingNumbers(rows), NUMBERS_AT_ONCE))
    if (scope.current()) await actOnFiles(RESULTS, { action: 'task-numbers', tasks });
}

// ---- When to read

const isFinished = (task: VideoTaskRecord): boolean => task.status === 'succeed' && !task.historyArchived;

/** A save that failed is tried again by the desktop program, so it counts as under way. */
const UNDER_WAY = new Set(['waiting', 'queued', 'saving', 'error', 'upscale_waiting']);

/**
 * Returns true while a finished video is being saved. A video deleted on the cloud counts too, until the desktop program notices.
 */
const isSaving = (task: VideoTaskRecord): boolean =>
  task.localResult?.state
    ? task.status === 'succeed' && UNDER_WAY.has(task.localResult.state)
    : isFinished(task) && (looks.get(task) ?? 0) < MAX_LOOKS;

const isListShown = (): boolean => (document.body.dataset.studioView ?? 'generate') === 'generate';

let last: Promise<void> = Promise.resolve();

/** Reads one after the other, so that an older read can't replace the result of a newer one. */
function readInTurn(): Promise<void> {
  // After a failed read the cards stay as they are until the next read.
  last = last.then(read).catch(() => undefined);
  return last;
}

const mayRead = (): boolean => inView() && isListShown();

/** Reads what is saved. Unless forced, it does so only while the list is visible and one of its videos is being saved. */
export async function pollSavedVideos(force = false): Promise<void> {
  if (force || (mayRead() && taskList.tasks.some(isSaving))) await readInTurn();
}

export function followSavedVideos(): void {
  poll(readInTurn, {
    everyMs: EVERY_MS,
    gapMs: GAP_MS,
    when: () => isListShown() && localMode() && taskList.tasks.some(isSaving),
    on: ['hash'],
  });
  // Other pages also remove, move and save files.
  const force = () => void readInTurn();
  onPageEvent(window, 'davedu:project-change', force);
  onPageEvent(window, 'workspace:visibility', ({ active }) => active && force());
  onLibraryChange(() => mayRead() && force());
  // In another program, the user may have deleted or moved a file.
  window.addEventListener('focus', () => mayRead() && force());
}

// ---- What a card's button does

async function act(path: string, action: string, id: unknown): Promise<void> {
  // Read again even after a failure: the file may be gone, while the card still shows it as saved.
  await actOnFiles(path, { action, ids: [id] }).finally(() => pollSavedVideos(true));
}

export const revealSavedVideo = (task: VideoTaskRecord): Promise<void> => act(SAVED_FILES, 'reveal', task.localResult?.assetId);
export const retrySaving = (task: VideoTaskRecord): Promise<void> => act(RESULTS, 'retry', task.localResult?.id);
