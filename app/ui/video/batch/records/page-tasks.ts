// Finds the tasks of a batch among the video page's tasks.
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { type Attempt, type AttemptedBatch, BatchAttempts } from './attempts.ts';
import type { BatchControl, BatchRecord, BatchShot } from './batch.ts';

type Named = Pick<VideoTaskRecord, 'localId' | 'idempotencyKey' | 'parentTaskId'>;

/** Tasks of another page come from the cloud's history, which has no local ids. But each task's key ends with its local id. */
const localIdOf = (task: Named) => task.localId || (task.idempotencyKey.split(':').at(-1) ?? '');
const nameOf = (task: Named) => localIdOf(task) || (task.parentTaskId ?? '');

/**
 * Returns the tasks of the batch. A stored task that has no card yet counts as a task whose outcome is unknown, so that its shot
 * isn't paid for again.
 */
export function attemptsOf(batch: AttemptedBatch, control: BatchControl): BatchAttempts<Attempt> {
  const cards = new Set(taskList.tasks.map(nameOf));
  const unread = taskList.storedTaskEntries
    .slice(taskList.storedTaskLoadedCount)
    .filter(entry => (entry.automationReferences?.batchId === batch.id || entry.sourceTaskId) && !cards.has(nameOf(entry)))
    .map(entry => ({ ...entry, status: 'restoring' }));
  const tasks = [...taskList.tasks, ...unread];
  // `sourceTaskId` may be the cloud's id of the source task. Replace it with that task's id from `nameOf`.
  const names = new Map(tasks.flatMap(task => (task.parentTaskId ? [[task.parentTaskId, nameOf(task)]] : [])));
  const named = tasks.map(task => {
    const sourceTaskId = names.get(task.sourceTaskId) ?? task.sourceTaskId;
    const isNamed = task.localId && sourceTaskId === task.sourceTaskId;
    return isNamed ? task : { ...task, localId: nameOf(task), sourceTaskId };
  });
  return new BatchAttempts<Attempt>(batch, named, control);
}

/** Reads the task list only once, so that many shots can be looked up quickly. */
export function taskFinder(batch: BatchRecord): (shot: BatchShot) => VideoTaskRecord | undefined {
  const tasks = new Map(taskList.tasks.filter(task => task.projectId === batch.projectId).map(task => [localIdOf(task), task]));
  return shot => (shot.taskId ? tasks.get(shot.taskId) : undefined);
}
