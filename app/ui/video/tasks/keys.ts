// The keys that identify a task, and the keys under which the account's tasks are stored.
import { storedKeys } from '../../../rules/stored-keys.ts';
import { authState } from '../account/state.ts';
import { uid } from '../ids.ts';
import { displayTaskNo } from './numbers.ts';
import type { VideoTaskRecord } from './record.ts';

export const LOCAL_QUEUE_TASK_PREFIX = 'local-queue-';

const accountKey = (key: (owner: string) => string): string => {
  const owner = authState.user?.username?.trim();
  return authState.authenticated && owner ? key(owner) : '';
};

export const taskStorageKey = (): string => accountKey(storedKeys.taskList);

export const taskRecordsStorageKey = (): string => accountKey(storedKeys.localTaskRecords);

export const replacedTasksKey = (): string => accountKey(storedKeys.replacedTasks);

/** A task or a stored entry. Its field names may be in camelCase or in snake_case. */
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

/** Identifies a task's card. Selected and cancelled tasks are remembered by this key. */
export function taskSelectionKey(task: Identified | null | undefined): string {
  const ids = [task?.localId, task?.local_id, task?.parentTaskId, task?.parent_task_id, task?.id];
  return String(ids.find(Boolean) ?? '') || displayTaskNo(task);
}

export const safeTaskKey = (task: VideoTaskRecord | null | undefined): string =>
  task?.localId || task?.parentTaskId || task?.id || uid();

export const taskUsesDerodo = (task: Pick<VideoTaskRecord, 'channel'> | null | undefined): boolean => task?.channel === 'derodo';

/** The idempotency key of a paid task. It is made before anything is stored or sent, and never changes for the same task. */
export function generationIdempotencyKey(task?: Pick<VideoTaskRecord, 'idempotencyKey' | 'localId'> | null): string {
  if (!task) return `web:${uid()}`;
  if (task.idempotencyKey?.trim()) return task.idempotencyKey;
  task.localId ||= uid();
  return (task.idempotencyKey = `web:${task.localId}`);
}
