// The video page's tasks, as a batch sees them.
import { state } from '../../state.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { type Attempt, BatchAttempts } from './attempts.ts';
import type { BatchControl, BatchRecord, BatchShot } from './batch.ts';

/** Stored tasks become cards only by and by. Until then each counts as an attempt whose outcome is open. */
export function attemptsOf(
  batch: Pick<BatchRecord, 'id' | 'projectId' | 'execution'>,
  control: BatchControl,
): BatchAttempts<Attempt> {
  const cards = new Set(state.tasks.map(task => task.localId));
  const unread = state.storedTaskEntries
    .slice(state.storedTaskLoadedCount)
    .filter(entry => entry.automationReferences?.batchId === batch.id && !cards.has(entry.localId))
    .map(entry => ({ ...entry, status: 'restoring' }));
  return new BatchAttempts<Attempt>(batch, [...state.tasks, ...unread], control);
}

/** A task that another page has submitted comes here from the cloud's history: only its key still ends in its local id. */
const localIdOf = (task: VideoTaskRecord) => task.localId || (task.idempotencyKey.split(':').at(-1) ?? '');

/** Looks up the tasks of any number of shots. */
export function taskFinder(batch: BatchRecord): (shot: BatchShot) => VideoTaskRecord | undefined {
  const tasks = new Map(state.tasks.filter(task => task.projectId === batch.projectId).map(task => [localIdOf(task), task]));
  return shot => (shot.taskId ? tasks.get(shot.taskId) : undefined);
}
