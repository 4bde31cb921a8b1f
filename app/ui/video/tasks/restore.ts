// Restores an account's tasks after a start or a change of account. Unfinished tasks come first, a few at a time. Finished ones
// follow when the user gets near the end of the list, so a long history doesn't slow down the start.
import { inView } from '../../kit/page/visible.ts';
import { element } from '../elements.ts';
import { setStatus } from '../status-line.ts';
import { taskIsActive, taskIsCancelled } from './activity.ts';
import { batchIdOf } from './batch-references.ts';
import {
  flushTaskPersistence,
  INTERRUPTED_PREPARATION,
  persistTaskList,
  readStoredTaskEntries,
  replacedTaskIds,
} from './entries.ts';
import { replacedTasksKey, taskRecordsStorageKey, taskStorageKey } from './keys.ts';
import { displayTaskNo } from './numbers.ts';
import { sortTasksByCreatedTime } from './order.ts';
import { claimTask, isClaimed, keysOfOtherPages } from './ownership.ts';
import { detailOf, dropDeletedTask, pollTaskUntilDone, reconcileTaskQueryError } from './polling.ts';
import {
  hasRestoringTasks,
  isTaskAuthError,
  isTaskDeletedError,
  isTaskTerminalQueryError,
  normalizeDerodoQueryTaskResult,
  queryTaskWithFallback,
  storedTaskNeedsRecovery,
} from './query.ts';
import { hasEnded, makePlaceholderTask, type StoredTaskEntry, type VideoTaskRecord } from './record.ts';
import { DaveduTaskRecordStore } from './record-store.ts';
import { RECEIPT_MISSING, recoverPendingTaskSubmissions } from './recovery.ts';
import { taskVersions } from './selection.ts';
import { sendable, taskList } from './state.ts';

export const TASK_RESTORE_BATCH_SIZE = 5;

// ---- Loading the stored list

/** Decides what happens to tasks that weren't sent. This page can't send a task on which another page is working. */
function settleUnsent(entries: readonly StoredTaskEntry[], elsewhere: ReadonlySet<string> | null): void {
  for (const entry of entries) {
    // A waiting shot is claimed later, by the page in which its batch continues.
    if (!entry.localOnly || (entry.status === 'queued' && batchIdOf(entry))) continue;
    // If the browser can't tell what other pages work on, a task that looks interrupted may still be running in one of them.
    // Treat it as sent, so that the cloud is asked about it before the user can generate it again.
    const busy = elsewhere ? elsewhere.has(entry.idempotencyKey) : entry.error === INTERRUPTED_PREPARATION;
    if (busy) {
      Object.assign(entry, {
        status: 'reconciliation_required',
        submissionPhase: 'dispatching',
        error: RECEIPT_MISSING,
      } satisfies Partial<StoredTaskEntry>);
    } else if (entry.status === 'queued') claimTask(entry);
    // The shot was interrupted before it was sent, so its batch may send it as a new task.
    else if (entry.error === INTERRUPTED_PREPARATION && batchIdOf(entry)) window.DaveduBatchRunner?.freeShot(entry);
  }
}

function hydrate(elsewhere: ReadonlySet<string> | null): true {
  const entries = readStoredTaskEntries();
  settleUnsent(entries, elsewhere);
  const storedTaskEntries = [
    ...entries.filter(entry => storedTaskNeedsRecovery(entry)),
    ...entries.filter(entry => !storedTaskNeedsRecovery(entry)),
  ];
  const nextQueueSeq = Math.max(taskList.nextQueueSeq, ...entries.map(({ queueSeq }) => queueSeq));
  taskList.set({ storedTaskEntries, storedTaskLoadedCount: 0, nextQueueSeq });
  return true;
}

/** The read that is running, and the key of the list that it reads. */
let loading: { key: string; done: Promise<boolean> | null } = { key: '', done: null };

/** Drops a running read, because it is for the previous account. */
export const forgetStoredTaskLoad = (): void => void (loading = { key: '', done: null });

/** Returns true once the account's list can be read and written. Until then nothing is stored, and no video is submitted. */
export function loadStoredTaskIndex(): boolean | Promise<boolean> {
  if (taskList.taskStorageModuleUnavailable) return false;
  const key = taskStorageKey();
  if (!key) return hydrate(null);
  if (loading.key === key && loading.done) return loading.done;
  const generation = taskList.taskClearGeneration;
  const current = () => taskStorageKey() === key && taskList.taskClearGeneration === generation;

  const load = async (): Promise<boolean> => {
    try {
      // Ask what other pages are working on before reading the list. If another page finishes a task between the two, the task is
      // looked up once more. In the other order, it would look interrupted.
      const elsewhere = await keysOfOtherPages();
      const keys = [key, taskRecordsStorageKey(), replacedTasksKey()];
      await Promise.all(keys.map(name => DaveduTaskRecordStore.ready(name)));
      if (!current()) return false;
      taskList.set({ taskStorageReadyKey: key, taskPersistenceFailure: '' });
      hydrate(elsewhere);
      // The user may have ordered a video already. Its task could be neither stored nor sent until now.
      if (taskList.tasks.some(task => task.status === 'queued')) {
        persistTaskList();
        sendable.changed();
      }
      return true;
    } catch {
      if (current()) {
        taskList.set({ taskStorageReadyKey: '', taskPersistenceFailure: 'unavailable' });
        setStatus('本机任务记录读取失败，原记录保留；请点击“同步记录”重试。暂不提交新视频。', true);
      }
      return false;
    }
  };
  const done = load().finally(() => {
    if (loading.done === done) loading = { key: '', done: null };
  });
  loading = { key, done };
  return done;
}

/** Reads the stored list unless it has been read already. A second read would forget which entries already have cards. */
export const ensureStoredTaskIndex = (): boolean | Promise<boolean> =>
  (taskList.taskStorageReadyKey !== '' && taskList.taskStorageReadyKey === taskStorageKey()) || loadStoredTaskIndex();

// ---- Cards, a few at a time

/** Adds cards for the next stored entries, at the end of the list. */
function addNextCards(count = TASK_RESTORE_BATCH_SIZE): VideoTaskRecord[] {
  const start = taskList.storedTaskLoadedCount;
  const entries = taskList.storedTaskEntries.slice(start, start + count);
  taskList.set({ storedTaskLoadedCount: start + entries.length });
  const replaced = replacedTaskIds();
  const known = new Set(taskList.tasks.flatMap(task => [task.parentTaskId, task.localId, task.idempotencyKey]));
  const placeholders: VideoTaskRecord[] = [];
  for (const entry of entries) {
    const ids = [entry.parentTaskId, entry.localId, entry.idempotencyKey].filter(Boolean);
    if (taskIsCancelled(entry) || replaced.has(entry.parentTaskId) || ids.some(id => known.has(id))) continue;
    for (const id of ids) known.add(id);
    placeholders.push(makePlaceholderTask(entry));
  }
  taskList.set({ tasks: [...taskList.tasks, ...placeholders] });
  return placeholders;
}

/** Makes sure that new tasks get higher numbers than all tasks in the list. */
export function raiseNextTaskNumber(): void {
  for (const task of taskList.tasks) {
    taskList.set({
      nextTaskNo: Math.max(taskList.nextTaskNo, Number(/^\d+/.exec(displayTaskNo(task))?.[0] ?? 0)),
      nextQueueSeq: Math.max(taskList.nextQueueSeq, task.queueSeq || 0),
    });
  }
}

export async function restoreNextStoredTaskBatch(): Promise<void> {
  if (taskList.taskRestoreBatchRunning || hasRestoringTasks()) return;
  if (taskList.storedTaskLoadedCount >= taskList.storedTaskEntries.length) return;
  const generation = taskList.taskClearGeneration;
  taskList.set({ taskRestoreBatchRunning: true });
  try {
    const placeholders = addNextCards();
    if (!placeholders.length) return;
    // Immediately show videos that are saved on this computer, without waiting for the cloud.
    void taskVersions()?.poll?.(true);
    raiseNextTaskNumber();
    sortTasksByCreatedTime();
    persistTaskList();
    // A queued task was never sent, so the queue continues with it.
    if (placeholders.some(task => task.status === 'queued')) sendable.changed();
    recoverPendingTaskSubmissions();
    await Promise.all(placeholders.filter(task => !task.localOnly && taskIsActive(task, generation)).map(restoreTaskDetailsOnce));
  } finally {
    // After a change of account, `taskRestoreBatchRunning` belongs to the new account.
    if (taskList.taskClearGeneration === generation) {
      taskList.set({ taskRestoreBatchRunning: false });
      setTimeout(maybeRestoreNextStoredTaskBatch);
    }
  }
}

/** Returns the wanted tasks that other pages have stored since this page read the list. Also updates cards of waiting shots. */
async function newEntries(isWanted: (entry: StoredTaskEntry) => boolean): Promise<StoredTaskEntry[]> {
  const [key, generation] = [taskStorageKey(), taskList.taskClearGeneration];
  const elsewhere = await keysOfOtherPages();
  await flushTaskPersistence().catch(() => undefined);
  const text = await DaveduTaskRecordStore.newest(key);
  if (taskStorageKey() !== key || taskList.taskClearGeneration !== generation) return [];
  // If nothing is new, don't parse thousands of tasks: this would be noticeable at every change of page.
  if (text === DaveduTaskRecordStore.get(key)) return [];
  const known = new Set([...taskList.tasks, ...taskList.storedTaskEntries].map(({ localId }) => localId));
  // A waiting shot that this page hasn't claimed may have been edited or sent in another page, or have failed there.
  const waiting = taskList.tasks.filter(task => task.status === 'queued' && batchIdOf(task) && !isClaimed(task));
  const cards = new Map(waiting.map(task => [task.localId, task]));
  const entries = readStoredTaskEntries(text).filter(
    entry => cards.has(entry.localId) || (!known.has(entry.localId) && isWanted(entry)),
  );
  settleUnsent(entries, elsewhere);
  return entries.filter(entry => {
    const card = cards.get(entry.localId);
    if (card) taskList.update(card, makePlaceholderTask(entry));
    if (card?.parentTaskId) void restoreTaskDetailsOnce(card);
    return !card;
  });
}

/** Reads what other pages have stored about the tasks with these ids or keys, because the cloud knows less about them. */
export async function readTasksOfOtherPages(names: ReadonlySet<string>): Promise<void> {
  const added = await newEntries(entry => names.has(entry.parentTaskId) || names.has(entry.idempotencyKey));
  if (added.length) taskList.set({ storedTaskEntries: [...taskList.storedTaskEntries, ...added] });
}

/** Tells whether another page has generated one of this page's cards again. Such a card must not be paid for twice. */
const isVersionOfCard = ({ versionGroupId }: StoredTaskEntry) =>
  taskList.tasks.some(task => (task.versionGroupId || task.localId || task.parentTaskId) === versionGroupId);

/** True for a task that the cloud doesn't know, if it was made for a shot or replaces another task. */
const isUnsent = (entry: StoredTaskEntry) => entry.localOnly && Boolean(batchIdOf(entry) || entry.sourceTaskId);

/**
 * Reads what other pages have done with the shots of batches and with this page's cards, and updates the cards. Other tasks come
 * from the cloud's history. Rejects if the disk can't be read.
 */
export async function readShotsOfOtherPages(): Promise<void> {
  if (!taskList.taskStorageReadyKey) return;
  const added = await newEntries(entry => isUnsent(entry) || isVersionOfCard(entry));
  const start = taskList.storedTaskLoadedCount;
  const known = taskList.storedTaskEntries.slice(start);
  const now = [...added, ...known.filter(isUnsent)];
  if (!now.length) return;
  const later = known.filter(entry => !now.includes(entry));
  taskList.set({ storedTaskEntries: [...taskList.storedTaskEntries.slice(0, start), ...now, ...later] });
  const cards = addNextCards(now.length);
  raiseNextTaskNumber();
  sortTasksByCreatedTime();
  persistTaskList();
  // The batch may already be running in this page. Without this signal, nothing would send the waiting shot.
  if (cards.some(task => task.status === 'queued')) sendable.changed();
  recoverPendingTaskSubmissions();
  for (const task of cards) if (!task.localOnly) void restoreTaskDetailsOnce(task);
}

export function maybeRestoreNextStoredTaskBatch(): void {
  const next = taskList.storedTaskEntries[taskList.storedTaskLoadedCount];
  if (!next || taskList.taskRestoreBatchRunning || hasRestoringTasks()) return;
  if (storedTaskNeedsRecovery(next) || taskListNearBottom()) restoreNextStoredTaskBatch().catch(() => undefined);
}

const NEAR_PX = 80;

/** Tells whether the list is scrolled near its end. False for a hidden list, which would otherwise load the whole history. */
export function taskListNearBottom(): boolean {
  const list = element('taskList');
  if (!list || !taskList.tasks.length || !inView() || !list.getClientRects().length || !list.clientHeight) return false;
  return list.scrollTop + list.clientHeight >= list.scrollHeight - NEAR_PX;
}

export function bindTaskRestoreScroll(): void {
  const soon = () => void setTimeout(maybeRestoreNextStoredTaskBatch);
  element('taskList')?.addEventListener('scroll', maybeRestoreNextStoredTaskBatch, { passive: true });
  window.addEventListener('hashchange', soon);
  window.addEventListener('workspace:visibility', event => {
    if ((event as CustomEvent<{ active?: boolean }>).detail?.active) soon();
  });
  document.addEventListener('visibilitychange', soon);
}

// ---- Details

/** Queries a restored task once. If it isn't finished, polling continues from there. */
export async function restoreTaskDetailsOnce(task: VideoTaskRecord): Promise<void> {
  const generation = taskList.taskClearGeneration;
  if (!task.parentTaskId || !taskIsActive(task, generation)) return;
  taskList.update(task, {
    status: 'restoring',
    success: true,
    restorePending: true,
    error: '查询中',
  });
  try {
    const { data } = await queryTaskWithFallback(task);
    if (!taskIsActive(task, generation)) return;
    if (!hasEnded(task)) normalizeDerodoQueryTaskResult(task, data);
    if (task.status === 'restoring') followAgain(task, '');
  } catch (error) {
    if (!taskIsActive(task, generation)) return;
    if (isTaskDeletedError(error)) return dropDeletedTask(task);
    if (isTaskAuthError(error) || isTaskTerminalQueryError(error)) {
      await reconcileTaskQueryError(task, error, generation);
    } else {
      followAgain(task, `恢复查询失败，稍后自动重试：${detailOf(error, 140)}`);
      persistTaskList();
    }
  }
  if (task.status === 'processing') void pollTaskUntilDone(task);
}

const followAgain = (task: VideoTaskRecord, error: string) =>
  taskList.update(task, { status: 'processing', success: true, restorePending: false, error });
