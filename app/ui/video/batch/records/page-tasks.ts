// The video page's tasks, as a batch sees them.
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { type Attempt, BatchAttempts } from './attempts.ts';
import type { BatchControl, BatchRecord, BatchShot } from './batch.ts';

/** What a regeneration calls the task that it was made for. A task from the cloud's history has no local id. */
const nameOf = (task: { localId: string; parentTaskId?: string }) => task.localId || (task.parentTaskId ?? '');

/** Stored tasks become cards only by and by. Until then each counts as an attempt whose outcome is open. */
export function attemptsOf(
  batch: Pick<BatchRecord, 'id' | 'projectId' | 'execution'>,
  control: BatchControl,
): BatchAttempts<Attempt> {
  const cards = new Set(taskList.tasks.map(nameOf));
  const unread = taskList.storedTaskEntries
    .slice(taskList.storedTaskLoadedCount)
    .filter(entry => (entry.automationReferences?.batchId === batch.id || entry.sourceTaskId) && !cards.has(nameOf(entry)))
    .map(entry => ({ ...entry, status: 'restoring' }));
  const named = [...taskList.tasks, ...unread].map(task =>
    task.localId || !task.sourceTaskId ? task : { ...task, localId: nameOf(task) },
  );
  return new BatchAttempts<Attempt>(batch, named, control);
}

/** A task that another page has submitted comes here from the cloud's history: only its key still ends in its local id. */
const localIdOf = (task: VideoTaskRecord) => task.localId || (task.idempotencyKey.split(':').at(-1) ?? '');

/** Looks up the tasks of any number of shots. */
export function taskFinder(batch: BatchRecord): (shot: BatchShot) => VideoTaskRecord | undefined {
  const tasks = new Map(taskList.tasks.filter(task => task.projectId === batch.projectId).map(task => [localIdOf(task), task]));
  return shot => (shot.taskId ? tasks.get(shot.taskId) : undefined);
}
