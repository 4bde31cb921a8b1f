// Tells whether a task is still in the page's list, and whether it was cancelled.
import { type Identified, taskSelectionKey } from './keys.ts';
import type { VideoTaskRecord } from './record.ts';
import { taskList } from './state.ts';

export const taskClearGenerationFor = (task: VideoTaskRecord | null | undefined): number =>
  Number.isInteger(task?.clearGeneration) ? Number(task?.clearGeneration) : taskList.taskClearGeneration;

/** Returns false for a removed or cancelled task, and for every task from before the last clearing or change of account. */
export function taskIsActive(task: VideoTaskRecord | null | undefined, generation = taskClearGenerationFor(task)): boolean {
  const current = taskList.taskClearGeneration;
  return Boolean(
    task &&
      !task.cancelled &&
      generation === current &&
      taskClearGenerationFor(task) === current &&
      taskList.tasks.includes(task),
  );
}

type Cancellable = Identified & { cancelled?: unknown; idempotencyKey?: unknown; idempotency_key?: unknown };

/** Returns true for cancelled and deleted tasks. `task` may be a task, a stored entry or a key. */
export function taskIsCancelled(task: Cancellable | string | null | undefined): boolean {
  if (!task) return false;
  const cancelled = taskList.cancelledTaskKeys;
  if (typeof task === 'string') return cancelled.has(task);
  if (task.cancelled) return true;
  if (!cancelled.size) return false;
  const id = String(task.parentTaskId || task.parent_task_id || '');
  const key = String(task.idempotencyKey || task.idempotency_key || '');
  return (
    cancelled.has(taskSelectionKey(task)) || (id !== '' && cancelled.has(id)) || (key !== '' && cancelled.has(`request:${key}`))
  );
}
