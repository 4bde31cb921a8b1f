import { Failure } from './failure.ts';

/**
 * Bounds one piece of network work: a limit for the whole, a limit for silence, and the caller's own signal, joined in one
 * signal for the transport.
 */
export interface DeadlineOptions {
  totalMs?: number;
  /** Long transfers: when a total has brought at least so many bytes, another begins. */
  renewBytes?: number;
  /** Longest silence; every `wait` and every `touch` starts it anew. */
  idleMs?: number;
  total?: () => Error;
  idle?: () => Error;
}

export interface Deadline {
  readonly signal: AbortSignal;
  /** Runs one step. It fails as soon as the signal does, even when the step itself ignores the signal. */
  wait<T>(work: () => Promise<T>): Promise<T>;
  /** Data came: silence is counted anew. */
  touch(bytes?: number): void;
  /** Silence doesn't count until the next step: the program is busy itself. */
  rest(): void;
  /** Ends all timers. The signal stays as it is. */
  close(): void;
}

const timedOut = () => new Failure('网络读取超时', { code: 'ETIMEDOUT' });

/** Nobody reads what arrives after the end: an open body would hold its connection. */
function drop(late: unknown): void {
  if (late instanceof Response) late.body?.cancel().catch(() => {});
}

export function deadline(caller: AbortSignal | undefined, options: DeadlineOptions): Deadline {
  const own = new AbortController();
  let idleTimer: ReturnType<typeof setTimeout> | undefined;
  let totalTimer: ReturnType<typeof setTimeout> | undefined;
  let arrived = 0;
  let closed = false;
  // The caller's reason passes unchanged: callers tell their own cancellation from a limit by it.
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
