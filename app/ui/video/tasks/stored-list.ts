import { taskStorageKey } from './keys.ts';
import { DaveduTaskRecordStore } from './record-store.ts';
import { taskList } from './state.ts';

/** Empties the account's stored list. `flushTaskPersistence` tells whether that has reached the disk. */
export function clearPersistedTaskList(): void {
  const key = taskStorageKey();
  if (key && taskList.taskStorageReadyKey === key) DaveduTaskRecordStore.remove(key);
  taskList.set({ storedTaskEntries: [], storedTaskLoadedCount: 0 });
}
