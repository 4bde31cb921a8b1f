import { stopError } from '../../../kit/durable-request.ts';
import type { StudioTask } from '../contract.ts';

export const STUDIO_DESCRIPTION_CONCURRENCY = 3;

/** Only stops the waiting. Requests that were sent stay in the draft, and their answers can be read later. */
export const abortStudioRequests = (task: Pick<StudioTask, 'aborter'>): void => task.aborter.abort(stopError());

/**
 * Works through the items, a few at the same time. Nothing new starts after a stop or the first failure. The call returns only
 * when all workers have ended, because the user must not edit the shots until the last one is saved.
 */
export async function studioWorkQueue<Item>(
  items: readonly Item[],
  task: Pick<StudioTask, 'stop' | 'halt' | 'aborter'>,
  worker: (item: Item, index: number) => Promise<void>,
  limit = STUDIO_DESCRIPTION_CONCURRENCY,
): Promise<void> {
  const unclaimed = items.entries();
  const failures: unknown[] = [];
  async function work(): Promise<void> {
    for (const [index, item] of unclaimed) {
      if (task.stop || task.halt) return;
      try {
        await worker(item, index);
      } catch (error) {
        failures.push(error);
        task.halt = true;
        abortStudioRequests(task);
      }
    }
  }
  await Promise.all(Array.from({ length: limit }, work));
  if (failures.length > 0) throw failures[0];
}
