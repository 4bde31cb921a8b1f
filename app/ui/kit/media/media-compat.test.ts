/*
 * Tests reading, caching, HEVC detection and conversion through `RozudovuMedia`, with the network
 * and the worker replaced by fakes. `fetch` answers from `replies` and logs its requests in
 * `sent`; the conversion tests also stub `Worker` and answer its jobs by hand. The tested module
 * keeps its session between tests, so `clear` runs after each one. Otherwise a video cached for
 * `TASK` could satisfy the next test without a request.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { hevc, RozudovuMedia } from './media-compat.ts';

const TASK = 'https://cloud.test/api/user/tasks/t1/content';
const video = (bytes: number | Uint8Array<ArrayBuffer>, headers: Record<string, string> = {}, status = 200) =>
  new Response(typeof bytes === 'number' ? new Uint8Array(bytes) : bytes, {
    status,
    headers: { 'Content-Type': 'video/mp4', ...headers },
  });
const json = (status: number, body: object, headers = {}) => Response.json(body, { status, headers });

/** An HEVC sample entry: size, name, then width and height. */
function sampleEntry(size = 90, width = 1920): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(200);
  const data = new DataView(bytes.buffer);
  // The entry starts at byte 20, with its name at 24 and its width and height 32 and 34 bytes
  // after the start. Of the 200 bytes, size 90 ends at 110 and fits; size 190 would end at 210 and
  // doesn't.
  data.setUint32(20, size);
  bytes.set(new TextEncoder().encode('hvc1'), 24);
  data.setUint16(52, width);
  data.setUint16(54, 1080);
  return bytes;
}

let replies: (Response | Error)[];
let sent: { url: string; proxied: boolean }[];
beforeEach(() => {
  replies = [];
  sent = [];
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    sent.push({ url, proxied: new Headers(init.headers).get('X-Davedu-Media-Proxy') === '1' });
    // The last reply is never removed, so a single entry answers all further requests.
    const reply = replies.length > 1 ? replies.shift() : replies[0];
    if (reply instanceof Error) throw reply;
    // A body can be read only once, and a reply that stays in the list may be served again.
    return reply?.clone();
  });
});
afterEach(() => {
  RozudovuMedia.clear();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

describe('reading a video', () => {
  const whole = { 'Content-Range': 'bytes 0-99/100', 'Content-Length': '100' };
  const part = { 'Content-Range': 'bytes 0-49/100', 'Content-Length': '50' };
  // A list with one failure repeats it for the second attempt. The large file declares one byte
  // more than 128 MiB, so its length header alone gets it refused, although the body holds one
  // byte.
  const cases: [what: string, replies: (Response | Error)[], outcome: number | object, requests: number][] = [
    ['takes a partial reply that is the whole file', [video(100, whole, 206)], 100, 1],
    ['reads a partial file again through the proxy', [video(50, part, 206), video(100)], 100, 2],
    ['reads again after a gateway failure', [json(503, {}), video(7)], 7, 2],
    ['reads again after a broken connection', [new TypeError('Failed to fetch'), video(7)], 7, 2],
    ['reads an incomplete file again', [video(10, { 'Content-Length': '20' }), video(20)], 20, 2],
    ['reports a connection that breaks twice', [new TypeError('x')], { message: '视频连接中断，请重试预览' }, 2],
    ['gives up on a missing video', [json(404, { error: '任务不存在' })], { message: '任务不存在', status: 404 }, 1],
    [
      'refuses an HTML page',
      [new Response('<p>', { headers: { 'Content-Type': 'text/html' } })],
      { message: '服务器没有返回视频文件' },
      1,
    ],
    ['asks to sign in again', [new Response('', { status: 401 })], { message: '登录已过期，请重新登录', retryAfter: 2 }, 1],
    [
      'limits the wait that the server asks for',
      [json(429, { error: { message: '忙' } }, { 'Retry-After': '30' })],
      { message: '忙', retryAfter: 5 },
      1,
    ],
    [
      'refuses a large file and suggests downloading it',
      [video(1, { 'Content-Length': '134217729' })],
      { message: '视频较大，请使用原文件下载' },
      1,
    ],
  ];
  it.each(cases)('%s', async (_, answers, outcome, requests) => {
    replies = answers;
    const result = RozudovuMedia.prepare(TASK);
    if (typeof outcome === 'number') expect((await result).size).toBe(outcome);
    else await expect(result).rejects.toMatchObject(outcome);
    // The first attempt goes direct and the second through the proxy: one request gives [false],
    // two give [false, true].
    expect(sent.map(request => request.proxied)).toEqual([false, true].slice(0, requests));
  });

  it('uses the proxy for task videos only', async () => {
    // A 503 would bring a second attempt for a task's video. Here the demo address gets only one,
    // and the foreign address is refused before any request, which leaves one in total.
    replies = [json(503, {})];
    await expect(RozudovuMedia.prepare('/demo-media/scene-1.webm')).rejects.toThrow('视频读取失败（HTTP 503）');
    await expect(RozudovuMedia.prepare('https://elsewhere.test/a.mp4')).rejects.toThrow('视频地址无效');
    expect(sent).toHaveLength(1);
  });
});

it('shares one read among callers without a signal, and keeps the video', async () => {
  replies = [video(5)];
  const signal = new AbortController().signal;
  // The cache key leaves out `download`, so both addresses name the same video.
  await Promise.all([RozudovuMedia.prepare(TASK), RozudovuMedia.prepare(`${TASK}?download=1`)]);
  expect(sent).toHaveLength(1);
  await RozudovuMedia.prepare(TASK);
  expect(sent).toHaveLength(1);
  // `?a` makes a new key, so the cached video doesn't apply. Each call has its own signal and
  // therefore its own read: 1 + 2 = 3.
  await Promise.all([RozudovuMedia.prepare(`${TASK}?a`, { signal }), RozudovuMedia.prepare(`${TASK}?a`, { signal })]);
  expect(sent).toHaveLength(3);
});

it('reads the original video if the preview video is not ready after a while', async () => {
  vi.useFakeTimers();
  replies = [json(409, { code: 'video_result_pending' }, { 'Retry-After': '5' })];
  const status: string[] = [];
  const result = RozudovuMedia.prepare(TASK, { preview: true, onStatus: text => status.push(text) });
  // Polls come every 5 seconds, and the wait for the preview ends at 65. At 64 the last pause,
  // begun at 60, is still running.
  await vi.advanceTimersByTimeAsync(64_000);
  expect(sent.every(({ url }) => url.endsWith('?preview=1'))).toBe(true);
  // The poll at 65 seconds takes the pending reply and finds no time left; the request for the
  // original address then takes the video.
  replies = [json(409, { code: 'video_result_pending' }), video(9)];
  await vi.advanceTimersByTimeAsync(2000);
  expect((await result).size).toBe(9);
  expect(sent.at(-1)?.url).toBe(TASK);
  expect(status).toContain('流畅预览暂未就绪，正在读取原视频…');
});

it('cancels a running read when the session is cleared', async () => {
  let answer = (_: Response) => {};
  vi.stubGlobal('fetch', () => new Promise<Response>(resolve => (answer = resolve)));
  const result = RozudovuMedia.prepare(TASK);
  RozudovuMedia.clear();
  // The answer arrives after `clear` and must not turn the cancelled read into a result.
  answer(video(5));
  await expect(result).rejects.toMatchObject({ name: 'AbortError', message: '预览已关闭' });
});

// In the text case, the four letters before "hvc1" are read as the entry's size, a number far
// beyond the end of the bytes.
it.each([
  ['a sample entry', sampleEntry(), true],
  ['an entry that runs past the end', sampleEntry(190), false],
  ['an entry without a width', sampleEntry(90, 0), false],
  ['the name in a text', new TextEncoder().encode(`codec hvc1 ${'x'.repeat(200)}`), false],
])('recognises HEVC only by a valid sample entry: %s', (_, bytes, expected) => expect(hevc(bytes)).toBe(expected));

describe('conversion', () => {
  const workers: FakeWorker[] = [];
  class FakeWorker {
    onmessage: (event: { data: object }) => void = () => {};
    onerror: () => void = () => {};
    jobs: { id: number; kind: string }[] = [];
    ended = false;
    constructor() {
      workers.push(this);
    }
    postMessage(job: { id: number; kind: string }) {
      this.jobs.push(job);
    }
    terminate() {
      this.ended = true;
    }
    answer(reply: object) {
      this.onmessage({ data: { id: this.jobs.at(-1)?.id, ...reply } });
    }
  }
  beforeEach(() => {
    workers.length = 0;
    vi.stubGlobal('Worker', FakeWorker);
    // This one reply serves all reads of a test, so every video that is read needs a conversion.
    replies = [video(sampleEntry())];
  });
  // Counts the jobs of all workers since the test began, including finished and failed ones.
  const started = (count: number) => vi.waitFor(() => expect(workers.flatMap(worker => worker.jobs)).toHaveLength(count));
  const result = { bytes: new ArrayBuffer(3), type: 'video/mp4' };

  it('converts videos before waiting posters, all in one worker', async () => {
    const first = RozudovuMedia.prepare(`${TASK}?1`);
    await started(1);
    const poster = RozudovuMedia.poster(`${TASK}?2`);
    await vi.waitFor(() => expect(sent).toHaveLength(2));
    const second = RozudovuMedia.prepare(`${TASK}?3`);
    await vi.waitFor(() => expect(sent).toHaveLength(3));
    // `sent` grows when a request starts, before its bytes are read and its job is queued. The
    // pause lets the poster and the second video both join the queue while the first job still
    // holds the worker; otherwise the order of the jobs would prove nothing.
    await new Promise(resolve => setTimeout(resolve, 20));
    workers[0]?.answer(result);
    expect((await first).size).toBe(3);
    await started(2);
    workers[0]?.answer(result);
    await second;
    await started(3);
    workers[0]?.answer({ ...result, type: 'image/jpeg' });
    expect((await poster).type).toBe('image/jpeg');
    expect(workers).toHaveLength(1);
    expect(workers[0]?.jobs.map(job => job.kind)).toEqual(['video', 'video', 'poster']);
  });

  it('gives the original video when a conversion fails, and uses a new worker after a crash', async () => {
    const failed = RozudovuMedia.prepare(TASK).catch(error => error);
    await started(1);
    workers[0]?.onerror();
    const error = await failed;
    expect(error).toMatchObject({ code: 'conversion_failed', message: '视频兼容处理失败，可点击下载获取原视频文件' });
    // The error carries the video as it was read, all 200 bytes of it, so the user can still save
    // it.
    expect(error.originalBlob.size).toBe(200);
    expect(workers[0]?.ended).toBe(true);
    const again = RozudovuMedia.prepare(TASK);
    // The failed video wasn't cached, so the same address is read and converted again, as job two
    // in a second worker.
    await started(2);
    workers[1]?.answer(result);
    await again;
  });

  it('ends the worker when the session ends', async () => {
    const running = RozudovuMedia.prepare(TASK);
    await started(1);
    RozudovuMedia.clear();
    // A conversion cut off by `clear` reports the changed sign-in, unlike a cancelled read, which
    // reports a closed preview.
    await expect(running).rejects.toThrow('登录状态已改变');
    expect(workers[0]?.ended).toBe(true);
  });
});
