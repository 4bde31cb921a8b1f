/*
 * Runs `VideoThumbnails` against a stubbed `fetch` and `IntersectionObserver`, so each test
 * decides when a video is in view and when a request is answered. Requests collect in `asked` in
 * the order they start, and an aborted one rejects with its signal's reason. `add` puts a video on
 * the page and `settle` lets pending work finish before the next check. The picture cache and the
 * list of failures belong to the module, so they outlive a single test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { VideoThumbnails } from './video-posters.ts';

const videos: { add(video: Element): void; see(video: Element, seen: boolean): void } = { add: () => {}, see: () => {} };
let asked: { id: string; answer(reply: Response): void; signal: AbortSignal }[];
let owner = 'demo';
let posters: VideoThumbnails;
let account = 0;

const picture = () => new Response(new Uint8Array([1, 2]), { headers: { 'Content-Type': 'image/jpeg' } });
/** Gives the database time to answer. The simulated clock moves only 30 ms. */
const settle = async () => {
  for (let turn = 0; turn < 30; turn++) {
    await vi.advanceTimersByTimeAsync(1);
    // `setImmediate` stays real, so work outside the simulated clock gets a turn between the
    // steps.
    await new Promise(setImmediate);
  }
};

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  asked = [];
  // Cache and failure keys contain the owner, so a new one per test keeps earlier pictures and
  // failures out.
  owner = `demo${++account}`;
  vi.stubGlobal('RozudovuLocalFiles', { runtimeReady: true });
  vi.stubGlobal(
    'fetch',
    (url: URL, { signal }: RequestInit) =>
      new Promise((answer, fail) => {
        signal?.addEventListener('abort', () => fail(signal.reason));
        // For `/api/library/assets/a/content`, piece 4 of the split path is `a`.
        asked.push({ id: url.pathname.split('/')[4] ?? '', answer, signal: signal as AbortSignal });
      }),
  );
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(heard: (seen: object[]) => void) {
        videos.see = (target, isIntersecting) => heard([{ target, isIntersecting }]);
      }
      observe() {}
      unobserve() {}
    },
  );
  posters = new VideoThumbnails(() => owner);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const add = (id: string, isSeen = true) => {
  const video = document.body.appendChild(document.createElement('video'));
  const result = vi.fn();
  posters.add(video, `/api/library/assets/${id}/content?version=1`, result);
  if (isSeen) videos.see(video, true);
  return { video, result };
};

test('pictures are read for two videos at a time, and only while the videos are in view', async () => {
  const [a, b, c] = [add('a'), add('b'), add('c')];
  add('far', false);
  await settle();
  expect(asked.map(({ id }) => id)).toEqual(['a', 'b']);
  // Aborting `a` frees its place, which `c` takes.
  videos.see(a.video, false);
  await settle();
  expect(asked.map(({ id, signal }) => [id, signal.aborted])).toEqual([
    ['a', true],
    ['b', false],
    ['c', false],
  ]);
  asked[1]?.answer(picture());
  videos.see(a.video, true);
  await settle();
  expect([b.video.poster, b.result.mock.calls]).toEqual(['data:image/jpeg;base64,AQI=', [[true]]]);
  expect(asked.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'a']);
  // `b` is now cached, so this second video gets its picture without a fifth request.
  const again = add('b');
  await settle();
  expect([again.result.mock.calls, asked.length]).toEqual([[[true]], 4]);
  // `c` was requested for the former owner, so its late answer must neither set a poster nor call
  // `result`.
  owner = 'somebody else';
  asked[2]?.answer(picture());
  await settle();
  expect([c.result.mock.calls, c.video.poster]).toEqual([[], '']);
});

test('after a temporary failure, a picture is requested once more, and then not again for half a minute', async () => {
  const { result } = add('slow');
  await settle();
  asked[0]?.answer(new Response('', { status: 503 }));
  await settle();
  expect(result).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(500);
  asked[1]?.answer(new Response('', { status: 503 }));
  await settle();
  const second = add('slow');
  await settle();
  expect([result.mock.calls, second.result.mock.calls, asked.length]).toEqual([[[false]], [[false]], 2]);
  await vi.advanceTimersByTimeAsync(30_000);
  add('slow');
  const gone = add('gone');
  await settle();
  asked.find(({ id }) => id === 'gone')?.answer(new Response('', { status: 404 }));
  await settle();
  // Four requests: two early ones for `slow`, one after the pause, and one for `gone`, because a
  // 404 isn't retried.
  expect([asked.length, gone.result.mock.calls]).toEqual([4, [[false]]]);
});
