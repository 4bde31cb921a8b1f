// The list when somebody else signs in.
import { composer } from '../composer/content.ts';
import { editor } from '../elements.ts';
import { releaseTasks } from '../submit/ownership.ts';
import { restoreServerTaskHistory } from './history-sync.ts';
import { taskStorageKey } from './keys.ts';
import { taskList } from './list.ts';
import { pollingTaskIds } from './polling.ts';
import { forgetStoredTaskLoad, loadStoredTaskIndex, restoreNextStoredTaskBatch } from './restore.ts';
import { taskSelection } from './selection.ts';

/** Leaves the old account's tasks behind and brings the new one's. */
export async function switchTaskStateForAuth(): Promise<void> {
  // From here on, every late answer for the old account finds its task inactive.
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

  const loaded = await loadStoredTaskIndex();
  if (!loaded || !taskStorageKey()) return;
  restoreNextStoredTaskBatch().catch(() => undefined);
  restoreServerTaskHistory().catch(() => undefined);
}
