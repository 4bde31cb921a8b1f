/*
 * Runs the deadline, queue and retry helpers on a fake clock, so that time passes only when a test
 * advances it. The asynchronous advance also lets promise callbacks run, which is why the order of
 * lines matters: work is started first, then the clock moves, then the result is awaited. An
 * expected rejection gets its handler before the clock moves, or it would be reported as
 * unhandled.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { deadline } from './deadline.ts';
import { newestWriter, pool, serial, shared } from './queue.ts';
import { backOff, pause, retryAfterMs, tries, waitMs } from './waits.ts';

// The fixed start is a whole second, because an HTTP date can't carry milliseconds.
beforeEach(() => void vi.useFakeTimers({ now: 1_700_000_000_000 }));
afterEach(() => void vi.useRealTimers());

/**
 * A promise that the test settles by hand. The executor runs at once, so the real resolver has
 * replaced the empty one before the return.
 */
const gate = <T = void>() => {
  let resolve: (value: T) => void = () => {};
  const promise = new Promise<T>(done => {
    resolve = done;
  });
  return { promise, resolve };
};

describe('deadline', () => {
  it('ends a transfer when no data arrives for too long, and closes late replies', async () => {
    const idle = new Error('idle');
    const limit = deadline(undefined, { totalMs: 1000, idleMs: 100, idle: () => idle });
    // Five waits of 90 ms add up to 450, far beyond the idle limit of 100, yet none fails: the
    // idle time starts again with each wait.
    for (let step = 0; step < 5; step++) {
      const chunk = limit.wait(() => pause(90));
      await vi.advanceTimersByTimeAsync(90);
      await chunk;
    }
    const late = gate<Response>();
    const cancel = vi.fn();
    const stuck = expect(limit.wait(() => late.promise)).rejects.toBe(idle);
    // The total is now about 551 ms of 1000, so only the idle limit can have ended the wait.
    await vi.advanceTimersByTimeAsync(101);
    await stuck;
    expect(limit.signal.reason).toBe(idle);
    // The reply arrives after its caller has given up. Its body must be cancelled, since nobody
    // will read it.
    late.resolve(new Response(new ReadableStream({ cancel })));
    await vi.advanceTimersByTimeAsync(0);
    expect(cancel).toHaveBeenCalled();
  });

  it("passes the caller's own reason on, and leaves no timer behind", async () => {
    const caller = new AbortController();
    const limit = deadline(caller.signal, { totalMs: 1000, idleMs: 100 });
    // This promise never settles, so only the caller's abort can end the wait.
    const work = expect(limit.wait(() => new Promise(() => {}))).rejects.toBe('mine');
    caller.abort('mine');
    await work;
    expect(vi.getTimerCount()).toBe(0);
  });
});

describe('queues', () => {
  it('let callers in one after another, and skip callers that have cancelled', async () => {
    const lane = pool(1);
    const first = await lane.enter();
    const order: string[] = [];
    const quitter = new AbortController();
    const quit = lane.enter(quitter.signal).catch(() => order.push('quit'));
    const second = lane.run(undefined, async () => order.push('second'));
    const third = lane.run(undefined, async () => order.push('third'));
    expect([lane.active, lane.waiting]).toEqual([1, 3]);
    quitter.abort();
    first();
    // Releasing twice must free only one place; the counts at the end have to return to exactly 0.
    first();
    await Promise.all([quit, second, third]);
    expect(order).toEqual(['quit', 'second', 'third']);
    expect([lane.active, lane.waiting]).toEqual([0, 0]);
  });

  it('continue after a failure, and do the same work only once for callers that ask at the same time', async () => {
    const line = serial();
    const failed = line(() => Promise.reject(new Error('no')));
    await expect(Promise.all([failed, line(async () => 1)])).rejects.toThrow('no');
    await expect(line(async () => 2)).resolves.toBe(2);
    const join = shared<number>();
    const make = vi.fn(async () => 3);
    expect(await Promise.all([join('a', make), join('a', make)])).toEqual([3, 3]);
    // The earlier run has finished, so this call starts a second one: results are shared while
    // work is under way, not cached.
    await join('a', make);
    expect(make).toHaveBeenCalledTimes(2);
  });

  it('write the newest value last and skip those between', async () => {
    const written: number[] = [];
    const first = gate();
    const writer = newestWriter<number>(async value => {
      if (value === 1) await first.promise;
      if (value === 9) throw new Error('full');
      written.push(value);
    });
    writer.put(1);
    // Lets the write of 1 begin and stop at the gate. Then 2 and 3 arrive during it, and 3
    // replaces 2.
    await vi.advanceTimersByTimeAsync(0);
    writer.put(2);
    const skipped = writer.put(3);
    first.resolve();
    await skipped;
    expect(written).toEqual([1, 3]);
    // The failed write surfaces in flush, and the writer still accepts 4 afterwards.
    writer.put(9);
    await expect(writer.flush()).rejects.toThrow('full');
    await writer.put(4);
    expect(written).toEqual([1, 3, 4]);
  });
});

describe('waits', () => {
  const reply = (status: number, after?: string) =>
    new Response(null, { status, headers: after ? { 'retry-after': after } : {} });
  const json = { maxMs: 120_000, busyMs: 60_000 };
  // The maximum is the longest delay that setTimeout can hold, so 300 seconds stay whole here,
  // while the rule above cuts them to 120,000 ms.
  const dated = { maxMs: 2_147_483_647, dates: true, busyMs: 60_000 };
  const minute = new Date(1_700_000_060_000).toUTCString();
  // With no usable header, 429 falls back to busyMs but 503 gives 0. A date counts only where the
  // rule allows dates. A header of "0" is treated as missing and gives 2000, not the minimum of
  // 1000.
  it.each([
    [reply(429, '300'), json, 120_000],
    [reply(429, '300'), dated, 300_000],
    [reply(429), json, 60_000],
    [reply(503), json, 0],
    [reply(503, minute), json, 0],
    [reply(503, minute), dated, 60_000],
    [reply(429, 'soon'), dated, 60_000],
    [reply(202, '0'), { minMs: 1000, maxMs: 5000, missingMs: 2000 }, 2000],
    [reply(202, '30'), { minMs: 1000, maxMs: 5000, missingMs: 2000 }, 5000],
  ])('reads Retry-After (%#)', (answer, rule, ms) => expect(retryAfterMs(answer, rule)).toBe(ms));

  it('reads waiting times in replies, and waits longer after more tries', () => {
    const pending = { minMs: 1000, maxMs: 120_000, missingMs: 20_000 };
    // Values are seconds: 0.5 would be 500 ms and is raised to 1000, and 0 counts as missing.
    expect([300, 0, undefined, 0.5, '7', {}].map(value => waitMs(value, pending))).toEqual([
      120_000, 20_000, 20_000, 1000, 7000, 20_000,
    ]);
    expect([1, 2, 3, 4].map(backOff.poll)).toEqual([20_000, 40_000, 60_000, 60_000]);
    // The wait grows by 3000 ms after every three tries, so try 4 waits 6000 and try 7 waits 9000,
    // up to 15,000.
    expect([1, 3, 4, 7, 99].map(backOff.reread)).toEqual([3000, 3000, 6000, 9000, 15_000]);
  });

  it('tries again only if that can help, and never after the caller has cancelled', async () => {
    // Attempts count from 1: two resets are retried, and the third error, "refused", ends the work
    // well before the limit of 9.
    const work = vi.fn(async (attempt: number) => {
      throw new Error(attempt < 3 ? 'reset' : 'refused');
    });
    const caller = new AbortController();
    const rule = {
      count: 9,
      pauseMs: () => 10,
      again: (error: unknown) => (error as Error).message === 'reset',
      signal: caller.signal,
    };
    const refused = expect(tries(rule, work)).rejects.toThrow('refused');
    await vi.advanceTimersByTimeAsync(100);
    await refused;
    expect(work).toHaveBeenCalledTimes(3);
    const left = expect(tries(rule, work)).rejects.toBe('gone');
    // Stops halfway through the pause of 10 ms, so the abort must end the pause itself. One more
    // call makes 4, and the caller's reason replaces the last error.
    await vi.advanceTimersByTimeAsync(5);
    caller.abort('gone');
    await left;
    expect(work).toHaveBeenCalledTimes(4);
  });
});
