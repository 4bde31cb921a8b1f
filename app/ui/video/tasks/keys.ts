// What names a task, and where the account's tasks are stored.
import { storedKeys } from '../../../rules/stored-keys.ts';
import { authState, uid } from '../state.ts';
import { displayTaskNo } from './numbers.ts';
import type { VideoTaskRecord } from './record.ts';

const accountKey = (key: (owner: string) => string): string => {
  const owner = authState.user?.username?.trim();
  return authState.authenticated && owner ? key(owner) : '';
};

export const taskStorageKey = (): string => accountKey(storedKeys.taskList);

export const taskRecordsStorageKey = (): string => accountKey(storedKeys.localTaskRecords);

export const replacedTasksKey = (): string => accountKey(storedKeys.replacedTasks);

/** A task or a stored entry, in either spelling. */
export interface Identified {
  localId?: unknown;
  local_id?: unknown;
  parentTaskId?: unknown;
  parent_task_id?: unknown;
  id?: unknown;
  taskNo?: unknown;
  taskNoLabel?: unknown;
  requestIndex?: unknown;
}

/** Names the card: selection and cancellation marks go by it. */
export function taskSelectionKey(task: Identified | null | undefined): string {
  const ids = [task?.localId, task?.local_id, task?.parentTaskId, task?.parent_task_id, task?.id];
  return String(ids.find(Boolean) ?? '') || displayTaskNo(task);
}

export const safeTaskKey = (task: VideoTaskRecord | null | undefined): string =>
  task?.localId || task?.parentTaskId || task?.id || uid();
