// Time limits, cancelling and sharing for the eye mask's requests, and the failures after which a request is tried again.
import { type NetworkCategory, networkFailure } from '../road/network-failure.ts';
import { deadline } from '../rules/deadline.ts';
import { isRetryableStatus } from '../rules/eye-mask.ts';
import { Failure } from '../rules/failure.ts';

const TRANSIENT_CATEGORIES: readonly NetworkCategory[] = ['dns', 'timeout', 'offline', 'connection', 'protocol'];

export class RetryableFailure extends Failure {}

export const nameOf = (error: unknown): string => String((error as { name?: unknown } | null)?.name);

export const isTransient = (error: unknown): boolean =>
  error instanceof RetryableFailure ||
  ['TimeoutError', 'TypeError'].includes(nameOf(error)) ||
  TRANSIENT_CATEGORIES.includes(networkFailure(error).category);

export const discard = (reply: Response): void => void reply.body?.cancel().catch(() => {});

export const statusFailure = ({ status }: Response, message: string): Failure =>
  new (isRetryableStatus(status) ? RetryableFailure : Failure)(message, { status });

export const isSignedOut = ({ status }: Response): boolean => status === 401 || status === 403;

/** Runs `work` until the time is up or the parent signal aborts. The caller then gets that reason, whatever `work` reports. */
export async function within<T>(
  ms: number | undefined,
  parent: AbortSignal,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const limit = deadline(parent, { totalMs: ms, total: () => new DOMException('signal timed out', 'TimeoutError') });
  try {
    return await limit.wait(() => work(limit.signal));
  } finally {
    limit.close();
  }
}

/** Waits for an operation that can't be cancelled, but stops waiting when the signal aborts. */
export function abortable<T>(operation: Promise<T>, signal: AbortSignal): Promise<T> {
  operation.catch(() => {});
  return within(undefined, signal, () => operation);
}

interface SharedWork<T> {
  result: Promise<T>;
  stop: AbortController;
  users: number;
  /** When the result expires. Infinity while the work is running. */
  until: number;
}

/** Callers with the same key share one piece of work. It stops when all of them have left. Its result is kept for `keepMs`. */
export function sharedWork<T>(keepMs = 0) {
  const works = new Map<string, SharedWork<T>>();

  function start(key: string, begin: (signal: AbortSignal) => Promise<T>): SharedWork<T> {
    const stop = new AbortController();
    const work: SharedWork<T> = { result: begin(stop.signal), stop, users: 0, until: Number.POSITIVE_INFINITY };
    const end = (ms: number) => () => void (work.until = Date.now() + ms);
    work.result.then(end(keepMs), end(0));
    works.set(key, work);
    return work;
  }

  return async (key: string, signal: AbortSignal, begin: (signal: AbortSignal) => Promise<T>): Promise<T> => {
    for (const [old, { until }] of works) if (until <= Date.now()) works.delete(old);
    const work = works.get(key) ?? start(key, begin);
    work.users++;
    try {
      return await abortable(work.result, signal);
    } finally {
      if (--work.users === 0 && work.until === Number.POSITIVE_INFINITY) {
        if (works.get(key) === work) works.delete(key);
        work.stop.abort();
      }
    }
  };
}
