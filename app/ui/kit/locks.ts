// Named locks between the pages and windows of the program. The browser frees a lock when its page goes away.

/** Runs `work` under the lock if nobody holds it; else `busy` decides the outcome, by returning or throwing. */
export async function withLockIfFree<T>(name: string, work: () => Promise<T>, busy: () => T): Promise<T> {
  return await navigator.locks.request(name, { ifAvailable: true }, lock => (lock ? work() : busy()));
}

/** Waits for the lock, then runs `work` under it. The signal ends the wait, not the work. */
export async function withLock<T>(name: string, work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  return await navigator.locks.request(name, signal ? { signal } : {}, () => work());
}
