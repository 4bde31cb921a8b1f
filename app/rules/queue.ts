/** Queues for asynchronous work. */

export interface Pool {
  /** Waits for a free place, in order of arrival; callers with `first` go ahead. Call the returned function to free the place. */
  enter(signal?: AbortSignal, options?: { first?: boolean }): Promise<() => void>;
  run<T>(signal: AbortSignal | undefined, task: () => Promise<T>): Promise<T>;
  readonly active: number;
  readonly waiting: number;
}

export function pool(limit: number): Pool {
  const ahead = new Set<() => void>();
  const waiting = new Set<() => void>();
  let active = 0;

  const place = (): (() => void) => {
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      const [next] = ahead.size ? ahead : waiting;
      // Pass the place on directly, so that a new caller can't take it before the next one in the queue.
      if (next) next();
      else active--;
    };
  };

  const enter: Pool['enter'] = (signal, options) =>
    new Promise<() => void>((resolve, reject) => {
      if (signal?.aborted) return reject(signal.reason);
      if (active < limit) {
        active++;
        return resolve(place());
      }
      const line = options?.first ? ahead : waiting;
      const admit = () => {
        leave();
        resolve(place());
      };
      const abort = () => {
        leave();
        reject(signal?.reason);
      };
      const leave = () => {
        line.delete(admit);
        signal?.removeEventListener('abort', abort);
      };
      line.add(admit);
      signal?.addEventListener('abort', abort, { once: true });
    });

  return {
    enter,
    async run(signal, task) {
      const release = await enter(signal);
      try {
        return await task();
      } finally {
        release();
      }
    },
    get active() {
      return active;
    },
    get waiting() {
      return ahead.size + waiting.size;
    },
  };
}

/** Runs one task after another, in the order of the calls. A failure goes to its caller and never blocks the next task. */
export function serial(): <T>(task: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return task => {
    const run = last.then(task);
    last = run.catch(() => {});
    return run;
  };
}

/** Callers of the same key join the call that is already running. */
export function shared<T>(): (key: string, make: () => Promise<T>) => Promise<T> {
  const running = new Map<string, Promise<T>>();
  return (key, make) => {
    const joined = running.get(key);
    if (joined) return joined;
    const run = Promise.resolve()
      .then(make)
      .finally(() => running.delete(key));
    running.set(key, run);
    return run;
  };
}

/** Writes values one at a time. A newer value replaces one that is still waiting, and both calls get the same promise. */
export function newestWriter<T>(write: (value: T) => Promise<void>): { put(value: T): Promise<void>; flush(): Promise<void> } {
  let waiting: { value: T } | null = null;
  let last: Promise<void> = Promise.resolve();
  return {
    put(value) {
      if (waiting) {
        waiting.value = value;
        return last;
      }
      const mine = { value };
      const begin = () => {
        waiting = null;
        return write(mine.value);
      };
      waiting = mine;
      last = last.then(begin, begin);
      last.catch(() => {}); // callers may ignore the promise; `flush` reports a failure of the last write
      return last;
    },
    /** Waits until the newest value is written. */
    flush: () => last,
  };
}
