// This page may be open twice with the same stores: in the workspace, and in the frame where the studio makes its batches. A task
// belongs to the page that queued it until its outcome is known. The other page must not send the task, offer to generate it
// again, or tell the cloud to refuse its idempotency key. Otherwise a video could be lost or paid for twice. After a restart, a
// queued shot belongs to no page until its batch continues in one of them.
import { lockNames } from '../../../rules/stored-keys.ts';
import { pause } from '../../../rules/waits.ts';

type Keyed = { idempotencyKey: string };

const claims = new Map<string, { granted: Promise<boolean>; release(): void }>();
/** The keys whose locks this page has, or is just releasing. */
const held = new Set<string>();

/** Claims a task for this page, unless another page has it. */
export function claimTask({ idempotencyKey: key }: Keyed): void {
  if (!key || claims.has(key)) return;
  let release = () => {};
  const over = new Promise<void>(resolve => {
    release = resolve;
  });
  const granted = new Promise<boolean>(tell => {
    const hold = (lock: Lock | null) => {
      tell(Boolean(lock));
      if (!lock) return undefined;
      held.add(key);
      return over;
    };
    const request = async () => navigator.locks.request(lockNames.videoSubmission(key), { ifAvailable: true }, hold);
    // Without locks, claim the task anyway: the cloud makes only one task from two requests with the same key.
    request()
      .catch(() => tell(true))
      .finally(() => held.delete(key));
  });
  claims.set(key, { granted, release });
}

/** Tells whether this page has tried to claim the task. If it hasn't, another page may have a newer record of the task. */
export const isClaimed = ({ idempotencyKey: key }: Keyed): boolean => claims.has(key);

/** Returns whether this page has the task. A "no" is final, because the other page may have sent the task before releasing it. */
export function ownsTask(task: Keyed): Promise<boolean> {
  claimTask(task);
  return claims.get(task.idempotencyKey)?.granted ?? Promise.resolve(true);
}

export function releaseTask({ idempotencyKey: key }: Keyed): void {
  claims.get(key)?.release();
  claims.delete(key);
}

export function releaseTasks(): void {
  for (const idempotencyKey of claims.keys()) releaseTask({ idempotencyKey });
}

async function lockedElsewhere(): Promise<Set<string>> {
  const start = lockNames.videoSubmission('');
  const locks = (await navigator.locks.query()).held ?? [];
  const names = locks.map(lock => lock.name ?? '').filter(name => name.startsWith(start));
  return new Set(names.map(name => name.slice(start.length)).filter(key => !held.has(key)));
}

const LEAVING_MS = 500;

/** The keys of the tasks that other pages are working on; null if the browser can't tell. */
export async function keysOfOtherPages(): Promise<ReadonlySet<string> | null> {
  try {
    const keys = await lockedElsewhere();
    if (!keys.size) return keys;
    // A page that this one has just replaced still has its locks for a moment.
    await pause(LEAVING_MS);
    return await lockedElsewhere();
  } catch {
    return null;
  }
}
