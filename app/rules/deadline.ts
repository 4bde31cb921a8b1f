import { Failure } from './failure.ts';

/** Limits one network operation by its total time, by the time without data, and by the caller's own signal. */
export interface DeadlineOptions {
  totalMs?: number;
  /** For long transfers: if at least this many bytes have arrived within `totalMs`, the total time starts again. */
  renewBytes?: number;
  /** Longest time without data. Every `wait` and every `touch` starts it again. */
  idleMs?: number;
  total?: () => Error;
  idle?: () => Error;
}

export interface Deadline {
  readonly signal: AbortSignal;
  /** Runs one step. Fails as soon as the signal is aborted, even if the step itself ignores the signal. */
  wait<T>(work: () => Promise<T>): Promise<T>;
  /** Call this when data has arrived: the time without data starts again. */
  touch(bytes?: number): void;
  /** Stops counting the time without data until the next step, because the program itself is busy. */
  rest(): void;
  /** Ends all timers. The signal stays as it is. */
  close(): void;
}

const timedOut = () => new Failure('网络读取超时', { code: 'ETIMEDOUT' });

/** Nobody reads a reply that arrives too late. Its body is cancelled, because an open body would keep the connection busy. */
function drop(late: unknown): void {
  if (late instanceof Response) late.body?.cancel().catch(() => {});
}

export function deadline(caller: AbortSignal | undefined, options: DeadlineOptions): Deadline {
  const own = new AbortController();
  let idleTimer: ReturnType<typeof setTimeout> | undefined;
  let totalTimer: ReturnType<typeof setTimeout> | undefined;
  let arrived = 0;
  let closed = false;
  // Pass on the caller's reason unchanged, so that callers can tell their own cancellation from a time limit.
  const leave = () => end(caller?.reason);
  const close = () => {
    closed = true;
    clearTimeout(totalTimer);
    clearTimeout(idleTimer);
    caller?.removeEventListener('abort', leave);
  };
  const end = (reason: unknown) => {
    close();
    own.abort(reason);
  };
  const touch = (bytes = 0) => {
    arrived += bytes;
    if (options.idleMs === undefined || closed) return;
    clearTimeout(idleTimer);
    idleTimer = setTimeout(() => end((options.idle ?? timedOut)()), options.idleMs);
  };
  const beginTotal = () => {
    arrived = 0;
    totalTimer = setTimeout(() => {
      if (options.renewBytes !== undefined && arrived >= options.renewBytes) beginTotal();
      else end((options.total ?? timedOut)());
    }, options.totalMs);
  };
  if (options.totalMs !== undefined) beginTotal();
  if (caller?.aborted) leave();
  else caller?.addEventListener('abort', leave, { once: true });

  return {
    signal: own.signal,
    touch,
    rest: () => clearTimeout(idleTimer),
    close,
    wait<T>(work: () => Promise<T>): Promise<T> {
      return new Promise<T>((resolve, reject) => {
        const { signal } = own;
        if (signal.aborted) return reject(signal.reason);
        touch();
        let over = false;
        const abandon = () => {
          over = true;
          reject(signal.reason);
        };
        signal.addEventListener('abort', abandon, { once: true });
        const settle = () => signal.removeEventListener('abort', abandon);
        Promise.resolve()
          .then(work)
          .then(
            value => {
              settle();
              if (over) return drop(value);
              touch();
              resolve(value);
            },
            error => {
              settle();
              reject(error);
            },
          );
      });
    },
  };
}
