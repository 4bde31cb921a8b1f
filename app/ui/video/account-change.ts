// What the page does when someone signs in or out.
import { Failure } from '../../rules/failure.ts';
import type { AccountFollower } from './account/sign-in.ts';
import { forgetAssets, loadAssets } from './assets/store.ts';
import { clearUndoHistory } from './composer/editor.ts';
import { composer } from './composer/state.ts';
import { editor } from './elements.ts';
import { clearUserVideoHistoryState } from './history/state.ts';
import { loadDerodoModels } from './models/loading.ts';
import { maybeShowAnnouncement } from './services/announcement.tsx';
import { flushTaskPersistence, persistTaskList } from './tasks/entries.ts';
import { restoreServerTaskHistory, syncStoredTaskOutcomes } from './tasks/history-sync.ts';
import { taskStorageKey } from './tasks/keys.ts';
import { releaseTasks } from './tasks/ownership.ts';
import { pollingTaskIds } from './tasks/polling.ts';
import { forgetStoredTaskLoad, loadStoredTaskIndex, restoreNextStoredTaskBatch } from './tasks/restore.ts';
import { taskSelection } from './tasks/selection.ts';
import { taskList } from './tasks/state.ts';

/** Replaces the old account's tasks with the new account's. */
export async function switchTaskStateForAuth(): Promise<void> {
  // Do this first: from now on, late answers about the old account's tasks are ignored.
  taskList.set({ taskClearGeneration: taskList.taskClearGeneration + 1 });
  pollingTaskIds.clear();
  releaseTasks();
  forgetStoredTaskLoad();
  taskSelection.set({ selectedTaskKeys: new Set() });
  composer.set({ images: [], referenceMedia: [] });
  taskList.set({
    taskClearInFlight: false,
    cancelledTaskKeys: new Set(),
    tasks: [],
    nextTaskNo: 0,
    storedTaskEntries: [],
    storedTaskLoadedCount: 0,
    taskRestoreBatchRunning: false,
    taskStorageReadyKey: '',
  });
  editor()?.replaceChildren();
  clearUndoHistory();

  const loaded = await loadStoredTaskIndex();
  if (!loaded || !taskStorageKey()) return;
  restoreNextStoredTaskBatch().catch(() => undefined);
  restoreServerTaskHistory().catch(() => undefined);
}

/** Paid tasks must be on the disk before the user signs out, so the task list is written once more. */
async function keepTasks(): Promise<void> {
  const key = taskStorageKey();
  if (!key || taskList.taskStorageReadyKey !== key) return;
  const stored = persistTaskList() && (await flushTaskPersistence(key).catch(() => false));
  if (!stored) throw new Failure('任务记录未能保存，请稍后重试。');
}

export const accountFollower: AccountFollower = {
  beforeSignOut: keepTasks,
  async afterSignIn() {
    forgetAssets();
    void loadAssets();
    await switchTaskStateForAuth();
    void loadDerodoModels({ silent: true });
  },
  afterRenewal() {
    void syncStoredTaskOutcomes();
    void loadDerodoModels({ silent: true });
  },
  afterDialogClosed: maybeShowAnnouncement,
  async afterSignOut() {
    forgetAssets();
    clearUserVideoHistoryState();
    await switchTaskStateForAuth();
  },
};
