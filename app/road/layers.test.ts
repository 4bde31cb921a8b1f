/*
 * Checks when a broken read is repeated, which requests bypass caches, and how lanes and time
 * limits treat slow transfers. Each test builds the whole chain with `createCloudNetworkFetch` and
 * supplies the innermost `fetch`, so it decides when replies and bytes arrive. Time is faked:
 * limits and pauses pass only when a test calls `tick`. An expected rejection therefore gets its
 * `expect` before the clock moves, or it would count as unhandled.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Fetch } from './fetch.ts';
import { createCloudNetworkFetch } from './layers.ts';

const ORIGIN = 'https://cloud.test';
const TRANSFER_OPTIONS = { idleMs: 60, statusMs: 150, mediaTotalMs: 400 };
const at = (path: string, init?: RequestInit) => new Request(ORIGIN + path, init);
const probe = () => at('/api/uploaded-image/uploads/ab-12.png', { headers: { Range: 'bytes=0-1023' } });
/**
 * Also lets waiting promises run, so `tick()` without a time is enough to let started reads get as
 * far as they can.
 */
const tick = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** A body that gives one piece for each call of `next`. `left` lists the reasons with which it was cancelled. */
function slowBody() {
  let sink!: ReadableStreamDefaultController<Uint8Array>;
  const left: unknown[] = [];
  // `start` runs inside the constructor, so `sink` is set before `slowBody` returns.
  const body = new ReadableStream<Uint8Array>({ start: start => void (sink = start), cancel: reason => void left.push(reason) });
  return { reply: new Response(body), left, next: (bytes = 8) => sink.enqueue(new Uint8Array(bytes)), end: () => sink.close() };
}

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const lost = (code: string) => Object.assign(new Error(code), { code });

describe('repeated reads', () => {
  // Only a video read with a repeatable code is sent again. A failed name lookup, a read of the
  // task list and a POST each fail at the first attempt.
  it.each([
    ['GET', '/api/user/tasks/1/content', 'ERR_CONNECTION_RESET', 3],
    ['GET', '/api/user/tasks/1/content', 'ERR_NAME_NOT_RESOLVED', 1],
    ['GET', '/api/user/tasks', 'ERR_CONNECTION_RESET', 1],
    ['POST', '/api/derodo/v1/videos', 'ERR_CONNECTION_RESET', 1],
  ])('a %s of %s that fails with %s is sent %i times', async (method, path, code, times) => {
    const fetch = vi.fn<Fetch>(async () => Promise.reject(lost(code)));
    const reading = createCloudNetworkFetch({ origin: ORIGIN, fetch })(at(path, { method }));
    const failed = expect(reading).rejects.toThrow(code);
    // The pauses are 250 and 750 ms. At 249 ms no repeat has started; at 249 + 751 = 1000 ms the
    // third and last attempt has been made.
    await tick(249);
    expect(fetch).toHaveBeenCalledTimes(1);
    await tick(751);
    await failed;
    expect(fetch).toHaveBeenCalledTimes(times);
  });

  it('turns caches off for reads of the cloud, and for nothing else', async () => {
    const seen: (string | null)[] = [];
    const read = createCloudNetworkFetch({
      origin: ORIGIN,
      fetch: async request => {
        seen.push(request.headers.get('cache-control'));
        return new Response(null, { status: 500 });
      },
    });
    // A cloud read, a cloud write and a read from another origin, in the order of `seen`. The 500
    // is a reply, not a broken connection, so it is passed on.
    for (const request of [at('/auth/me'), at('/auth/login', { method: 'POST' }), new Request('https://pictures.test/1.png')]) {
      expect((await read(request)).status).toBe(500);
    }
    expect(seen).toEqual(['no-cache, no-store', null, null]);
  });
});

describe('transfer limits', () => {
  it('let polls and probes pass while whole videos stream', async () => {
    const bodies = Array.from({ length: 4 }, slowBody);
    let started = 0;
    const read = createCloudNetworkFetch({
      origin: ORIGIN,
      fetch: async request => (request.url.includes('/tasks/') ? bodies[started++]!.reply : new Response('small')),
    });
    // Not awaited together, because the fourth read gets no reply until a place in its lane is
    // free.
    const videos = bodies.map((_, i) => read(at(`/api/user/tasks/${i}/content`)));
    await tick();
    expect(started).toBe(3);
    expect(await (await read(at('/v1/videos/1'))).text()).toBe('small');
    expect(await (await read(probe())).text()).toBe('small');

    // The fourth video starts after the body of another one has been read to its end.
    const text = (await videos[0]!).text();
    bodies[0]!.end();
    await text;
    await tick();
    expect(started).toBe(4);
    // Cancelling must reach the source with its reason, so that the transfer really stops.
    await (await videos[1]!).body?.cancel('enough');
    expect(bodies[1]!.left).toEqual(['enough']);
  });

  it('end a body that sends nothing more, and a body that sends too little', async () => {
    const bodies = [slowBody(), slowBody()];
    const read = createCloudNetworkFetch({
      origin: ORIGIN,
      transferOptions: TRANSFER_OPTIONS,
      fetch: async () => bodies.shift()!.reply,
    });
    // Taken before the first read, because `fetch` removes each body from the list.
    const [silent, endless] = [...bodies];
    const first = (await read(at('/api/user/tasks/1/content'))).text();
    const failed = expect(first).rejects.toMatchObject({ message: '网络读取长时间无响应', code: 'MEDIA_IDLE_TIMEOUT' });
    silent!.next();
    await tick(59);
    // This piece, at 59 ms, restarts the idle limit of 60 ms. The next silence lasts 61 ms and
    // ends the read, long before the total limit of 400 ms.
    silent!.next();
    await tick(61);
    await failed;
    expect(silent!.left.length).toBe(1);

    const second = expect((await read(at('/api/user/tasks/1/content'))).text()).rejects.toThrow('网络读取超时');
    endless!.next(8 << 20);
    // Pieces come every 50 ms, so the idle limit never strikes. The first 8 MiB count as progress
    // and extend the total limit: the body is still open after 15 steps, or 750 ms. The 8-byte
    // pieces earn no further extension, so it fails by 850 ms.
    for (let i = 0; i < 17; i++) {
      // Adding to a cancelled stream would throw.
      if (!endless!.left.length) endless!.next();
      await tick(50);
      if (i === 14) expect(endless!.left).toEqual([]);
    }
    await second;
  });

  it('answer a stuck probe with an error before the page gives up', async () => {
    const read = createCloudNetworkFetch({
      origin: ORIGIN,
      transferOptions: { ...TRANSFER_OPTIONS, idleMs: 10_000 },
      fetch: () => new Promise(() => {}),
    });
    // The probe's limit is the smaller of 15 s and `statusMs`, here 150 ms. The long idle limit
    // keeps silence from ending it first. The stage is 'response' because the probe had already
    // left the queue.
    const stuck = read(probe());
    await tick(150);
    expect([(await stuck).status, (await stuck).headers.get('x-reference-read-stage')]).toEqual([504, 'response']);
    const caller = new AbortController();
    // Only the probe's own time limit becomes a 504. If the caller aborts, its own error comes
    // back.
    const left = read(new Request(probe(), { signal: caller.signal }));
    caller.abort(new Error('enough'));
    await expect(left).rejects.toThrow('enough');
  });
});
