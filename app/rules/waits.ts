/** Waiting times, and repeated tries. */

interface WaitRule {
  /** Also read HTTP dates. Otherwise a date counts as missing. */
  dates?: boolean;
  minMs?: number;
  maxMs: number;
  /** Used if the reply gives no valid time. 0 by default. */
  missingMs?: number;
  /** Replaces `missingMs` if the reply has status 429. */
  busyMs?: number;
}

const limited = (ms: number, rule: WaitRule) => Math.min(rule.maxMs, Math.max(rule.minMs ?? 0, ms));

/** `seconds` comes from a reply's body. Anything but a positive number counts as missing. */
export function waitMs(seconds: unknown, rule: WaitRule): number {
  const value = typeof seconds === 'number' || typeof seconds === 'string' ? Number(seconds) : Number.NaN;
  return Number.isFinite(value) && value > 0 ? limited(value * 1000, rule) : (rule.missingMs ?? 0);
}

/** Returns the wait from the reply's `Retry-After` header in milliseconds, or the rule's default. */
export function retryAfterMs(reply: Response, rule: WaitRule): number {
  const header = reply.headers.get('retry-after')?.trim() ?? '';
  const ms = /^\d+(?:\.\d+)?$/.test(header) ? Number(header) * 1000 : rule.dates ? Date.parse(header) - Date.now() : Number.NaN;
  if (Number.isFinite(ms) && ms > 0) return limited(ms, rule);
  return (reply.status === 429 ? rule.busyMs : undefined) ?? rule.missingMs ?? 0;
}

const growing = (firstMs: number, mostMs: number, factor: number) => (attempt: number) =>
  Math.min(mostMs, firstMs * factor ** (Math.max(1, attempt) - 1));

/** The wait after the n-th unsuccessful try, n from 1. */
export const backOff = {
  poll: growing(20_000, 60_000, 2),
  capacity: growing(5000, 60_000, 2),
  replace: growing(10, 500, 2),
  receipt: growing(15_000, 900_000, 2),
  save: growing(15_000, 300_000, 2),
  reread: (attempt: number) => Math.min(15_000, 3000 * (1 + Math.floor((Math.max(1, attempt) - 1) / 3))),
  job: growing(2500, 15_000, 1.5),
} satisfies Record<string, (attempt: number) => number>;

/** Waits, or fails with the signal's reason as soon as it aborts. */
export function pause(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(signal.reason);
    const stop = () => {
      clearTimeout(timer);
      reject(signal?.reason);
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', stop);
      resolve();
    }, ms);
    signal?.addEventListener('abort', stop, { once: true });
  });
}

interface TryRule {
  /** Number of tries, including the first. */
  count: number;
  /** The pause after the n-th failure, n from 1. */
  pauseMs(n: number): number;
  /** Must return false if another try can't help, or if the request is paid: it could be charged twice. */
  again(error: unknown): boolean;
  signal?: AbortSignal;
}

export async function tries<T>(rule: TryRule, work: (attempt: number) => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work(attempt);
    } catch (error) {
      if (attempt >= rule.count || rule.signal?.aborted || !rule.again(error)) throw error;
    }
    await pause(rule.pauseMs(attempt), rule.signal);
  }
}
