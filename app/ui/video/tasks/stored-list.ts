// The account's stored task list.
import { state } from '../state.ts';
import { taskStorageKey } from './keys.ts';
import { DaveduTaskRecordStore } from './record-store.ts';

/** Empties the account's stored list. Whether that reached the disk, `flushTaskPersistence` tells. */
export function clearPersistedTaskList(): void {
  const key = taskStorageKey();
  if (key && state.taskStorageReadyKey === key) DaveduTaskRecordStore.remove(key);
  state.storedTaskEntries = [];
  state.storedTaskLoadedCount = 0;
}
