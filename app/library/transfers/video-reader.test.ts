import { createHash, randomBytes } from 'node:crypto';
import { open, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { saveFailure } from '../../rules/save-failures.ts';
import { type Answer, testServer, ORIGIN, serve } from './test-server.ts';
import { readVideoResult, type VideoReadEvent, type VideoReadOptions } from './video-reader.ts';

const video = randomBytes(600_000);
const other = randomBytes(500_000);
const sha256 = (data: Uint8Array) => createHash('sha256').update(data).digest('hex');

async function read(answers: Answer[], options: Partial<VideoReadOptions> = {}) {
  await using server = await testServer(...answers);
  const path = join(tmpdir(), `video-${randomBytes(8).toString('hex')}`);
  const handle = await open(path, 'wx+');
  const events: VideoReadEvent[] = [];
  try {
    const outcome = await readVideoResult({
      fetch: server.fetch,
      request: new Request(`${ORIGIN}/api/user/tasks/t1/content`, { headers: { 'X-Workspace-Owner': 'anna' } }),
      handle,
      assertActive: () => {},
      onEvent: event => events.push(event),
      ...options,
    }).catch((error: Error) => error);
    return { outcome, events, asked: server.asked, stored: await readFile(path) };
  } finally {
    await handle.close();
    await rm(path);
  }
}

const half = serve(video, { cutAt: 300_000 });
const WEAK = { ETag: 'W/"one"', 'Last-Modified': 'Mon, 01 Jun 2026 10:00:00 GMT' };
const DATED = 'Mon, 01 Jun 2026 10:00:00 GMT';

describe('a video is complete and correct when', () => {
  it.each<[string, Answer[], Uint8Array, parts: ('all' | 'rest')[]]>([
    ['nothing goes wrong', [serve(video)], video, ['all']],
    ['the connection breaks after half', [half, serve(video)], video, ['all', 'rest']],
    ['the connection breaks twice', [half, serve(video, { cutAt: 200_000 }), serve(video)], video, ['all', 'rest', 'rest']],
    ['the video changes before the second request', [half, serve(other, { tag: '"two"' })], other, ['all', 'rest']],
    ['the server answers a range with the whole video', [half, serve(video, { whole: true })], video, ['all', 'rest']],
    ['another video answers the range', [half, serve(other, { tag: '"one"' }), serve(other)], other, ['all', 'rest', 'all']],
    [
      'the range begins at another byte',
      [half, serve(video, { headers: { 'Content-Range': 'bytes 299000-599999/600000' } }), serve(video)],
      video,
      ['all', 'rest', 'all'],
    ],
    [
      'the video is shorter now',
      [half, (_request, reply) => reply.writeHead(416).end(), serve(other)],
      other,
      ['all', 'rest', 'all'],
    ],
    ['no header identifies the video', [serve(video, { tag: '', cutAt: 9 }), serve(video)], video, ['all', 'all']],
    [
      'only the date identifies the video',
      [serve(video, { headers: WEAK, cutAt: 9 }), serve(video, { tag: DATED, headers: WEAK })],
      video,
      ['all', 'rest'],
    ],
  ])('%s', async (_case, answers, expected, parts) => {
    const { outcome, asked, stored, events } = await read(answers);
    expect(outcome).toEqual({ size: expected.length, head: expected.subarray(0, 64), contentHash: sha256(expected) });
    expect(stored.equals(expected)).toBe(true);
    expect(asked.map(headers => (headers.range ? 'rest' : 'all'))).toEqual(parts);
    // Further attempts don't use the direct route, and every request for a range says which version of the video it continues.
    for (const [n, headers] of asked.entries()) {
      expect(headers['x-davedu-media-proxy']).toBe(n ? '1' : undefined);
      expect(Boolean(headers['if-range'])).toBe(Boolean(headers.range));
    }
    if (asked.length > 1)
      expect(events.at(-1)).toMatchObject({ outcome: 'recovered', reason: 'connection', attempt: asked.length });
  });
});

const json =
  (status: number, body: object): Answer =>
  (_request, reply) =>
    reply.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));

const partOfIt: Answer = (_request, reply) =>
  reply.writeHead(206, { 'Content-Type': 'video/mp4', 'Content-Range': 'bytes 0-9/600000' }).end(video.subarray(0, 10));

/** An empty reply that ends normally, so that the next request takes the same connection. */
const empty: Answer = (_request, reply) => reply.writeHead(200, { 'Content-Type': 'video/mp4' }).end();

describe('a reply without a whole video is refused:', () => {
  it.each<[string, Answer, object, number]>([
    ['a web page', serve(video, { type: 'text/html; charset=utf-8' }), { status: 502, code: 'invalid_video_source' }, 1],
    ['a deleted task', json(410, { code: 'task_deleted' }), { saveReason: 'task_deleted', unavailable: true }, 1],
    ['an unfinished video', json(409, { code: 'video_result_pending', retry_after: 30 }), { status: 409, retryAfter: 30 }, 1],
    ['a part of a video', partOfIt, { saveReason: 'incomplete', message: '视频返回范围不完整' }, 1],
    ['a connection that always breaks', serve(video, { cutAt: 10_000 }), { saveStage: 'read_body' }, 3],
    ['an empty reply', empty, { message: '成片文件为空，未确认保存' }, 3],
  ])('%s', async (_case, answer, error, requests) => {
    const { outcome, asked } = await read([answer]);
    expect(outcome).toBeInstanceOf(Error);
    expect(outcome).toMatchObject(error);
    expect(asked.length).toBe(requests);
  });
});

describe('a slow video', () => {
  const clip = video.subarray(0, 400_000);
  const slow = serve(clip, { trickle: 4000 });
  const limits = { slowWindowMs: 30, slowBytesPerSecond: 4_000_000, minBytesToReconnect: 100_000 };
  const silent: Answer = (_request, reply) =>
    reply
      .writeHead(200, { 'Content-Type': 'video/mp4', 'Content-Length': clip.length, ETag: '"one"' })
      .write(clip.subarray(0, 9));

  /** Fake time, which moves on only after the reader has received a piece. */
  const passing = (msAfter: (bytes: number) => number): Partial<VideoReadOptions> => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    let read = 0;
    return {
      onProgress({ downloadedBytes }) {
        if (downloadedBytes > read) setImmediate(() => vi.advanceTimersByTime(msAfter(downloadedBytes)));
        read = downloadedBytes;
      },
    };
  };
  afterEach(() => void vi.useRealTimers());

  it.each<[string, Answer[], Partial<VideoReadOptions>, range: RegExp]>([
    [
      'is read in blocks, and a broken block is read again',
      [slow, serve(clip, { cutAt: 99 }), serve(clip)],
      {},
      /^bytes=\d+-\d+$/,
    ],
    [
      'continues without the direct route',
      [serve(clip, { trickle: 4000, headers: { 'X-Davedu-Video-Delivery': 'direct' } }), serve(clip)],
      {},
      /^bytes=\d+-$/,
    ],
  ])('%s', async (_case, answers, options, range) => {
    const { outcome, stored, asked, events } = await read(answers, { limits, ...options });
    expect(outcome).toMatchObject({ contentHash: sha256(clip) });
    expect(stored.equals(clip)).toBe(true);
    for (const headers of asked.slice(1)) expect(headers.range).toMatch(range);
    expect(events.map(event => event.outcome).at(-1)).toBe('recovered');
  });

  it('continues after the connection was silent', async () => {
    const { stored, asked, events } = await read(
      [silent, serve(clip)],
      passing(bytes => (bytes === 9 ? 30_000 : 0)),
    );
    expect(stored.equals(clip)).toBe(true);
    expect(asked[1]?.range).toBe('bytes=9-');
    expect(events.at(-1)?.outcome).toBe('recovered');
  });

  it('is read from the start when a block belongs to another video', async () => {
    const { stored, asked } = await read([slow, serve(other, { tag: '"two"' })], { limits });
    expect(stored.equals(other)).toBe(true);
    expect(asked.at(-1)?.range).toBeUndefined();
  });

  it('may take as long as it needs while enough arrives', async () => {
    const within = (minBytesPerTerm: number) => read([slow], { ...passing(() => 10), limits: { termMs: 60, minBytesPerTerm } });
    expect((await within(2000)).stored.equals(clip)).toBe(true);
    const { outcome, events, asked } = await within(300_000);
    expect(outcome).toMatchObject({ name: 'TimeoutError' });
    expect(events).toMatchObject([{ outcome: 'failed', reason: 'timeout' }]);
    expect(asked.length).toBe(1);
  });

  it('ends immediately when the disk is full', async () => {
    const handle = await open('/dev/full', 'w');
    const { outcome, asked } = await read([serve(clip)], { handle });
    await handle.close();
    expect(saveFailure(outcome)).toMatchObject({ reason: 'disk_full', stage: 'write_file' });
    expect(asked.length).toBe(1);
  });

  it('ends when the caller aborts, and reports no failure', async () => {
    const request = new Request(`${ORIGIN}/api/user/tasks/t1/content`, { signal: AbortSignal.timeout(50) });
    const { outcome, events } = await read([slow], { request });
    expect(outcome).toBe(request.signal.reason);
    expect(events).toEqual([]);
  });
});
