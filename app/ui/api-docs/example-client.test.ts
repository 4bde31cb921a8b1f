/*
 * Runs the downloadable client program from end to end against a simulated service, without
 * network traffic or real waits. Each test calls setUp, which writes a request file into a
 * temporary folder, scripts the replies by URL path and records the requests. The test then calls
 * run, often twice with the same state file, so that the second call shows how an interrupted task
 * goes on.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { runClient } from '../static/api-client-example.mjs';

const SITE = 'https://site.example';
const REQUEST = { model: 'm', parameters: { resolution: '720p', duration: 5, ratio: '16:9' } };
/**
 * The default bytes begin like an MP4 file, with a box length and the ftyp mark. The HTML case
 * below keeps the video/mp4 type, so its bytes have to give it away.
 */
const video = (bytes: string | ReadableStream = '\0\0\0\x18ftypisom', headers = {}) =>
  new Response(bytes, { headers: { 'Content-Type': 'video/mp4', ...headers } });
/**
 * The first chunk must be read before pull runs, so the client gets a valid start and then a
 * broken connection.
 */
const brokenVideo = () =>
  new ReadableStream({
    start(sink) {
      sink.enqueue(new TextEncoder().encode('\0\0\0\x18ftypisom'));
    },
    pull: sink => sink.error(new TypeError('terminated')),
  });
const refusal = (status: number, code: string, more = {}) => Response.json({ error: { code }, ...more }, { status });

/** The simulated service first gives the listed replies for a path, then normal ones. */
function setUp(replies: Record<string, Response[]>) {
  const folder = mkdtempSync(join(tmpdir(), 'example-client-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'state.json');
  // With a byte-order mark, as some Windows editors save files.
  writeFileSync(join(folder, 'request.json'), `\uFEFF${JSON.stringify(REQUEST)}`);
  const usual: Record<string, object> = {
    '/v1/balance': { username: 'demo' },
    '/v1/models': { data: [{ id: 'm', resolutions: [{ value: '720p' }], durations: [5] }] },
    '/v1/videos': { id: 't' },
    '/v1/videos/t': { status: 'succeeded' },
  };
  const sent: { url: string; headers: Record<string, string> }[] = [];
  const fetcher = async (url: string, { headers }: { headers: Record<string, string> }) => {
    const { pathname } = new URL(url);
    sent.push({ url, headers });
    // A listed reply is used up by shift. After that a path gets its usual JSON, in a new Response
    // because a body can be read only once. Other paths, such as /t.mp4, get a film.
    return replies[pathname]?.shift() ?? (usual[pathname] ? Response.json(usual[pathname]) : video());
  };
  const settings = {
    API_BASE: SITE,
    API_KEY: 'key',
    CONFIRM_CREATE: '1',
    CREATE_STATE: file,
    REQUEST_FILE: join(folder, 'request.json'),
  };
  return { sent, file, run: () => runClient({ settings, fetcher, pause: async () => {} } as object) };
}

test('retries keep the idempotency key, and the API key stays on its own site', async () => {
  const { run, sent, file } = setUp({
    '/v1/videos': [new Response('<html>'), refusal(409, 'request_in_progress')],
    '/v1/videos/t': [refusal(503, ''), Response.json({ status: 'succeeded' }, { status: 202 })],
    '/v1/videos/t/content': [Response.redirect('https://files.example/t.mp4')],
  });
  await run();
  const { idempotencyKey, stage } = JSON.parse(readFileSync(file, 'utf8'));
  // Three creation requests are expected: the unreadable HTML reply, the 409, then the usual reply
  // with the id.
  expect(sent.flatMap(({ headers }) => headers['Idempotency-Key'] ?? [])).toEqual(Array(3).fill(idempotencyKey));
  // Polling also takes three requests: the 503, the 202, which does not count as finished even
  // with status succeeded, then the usual 200.
  expect([stage, sent.filter(({ url }) => url.endsWith('/t')).length]).toEqual(['downloaded', 3]);
  expect(sent.at(-1)).toEqual({ url: 'https://files.example/t.mp4', headers: { 'Accept-Encoding': 'identity' } });
  writeFileSync(`${file}.mp4`, 'another film');
  await expect(run()).rejects.toThrow('不覆盖');
});

test.each([
  ['/v1/videos', refusal(429, 'provider_rate_limited'), '创建未确认（HTTP 429）', 'stops'],
  ['/v1/videos', refusal(503, '', { retryable: false }), '提交状态需人工核对', 'stops'],
  ['/v1/videos/t', Response.json({ status: 'failed' }), '任务已结束且未成功', 'stops'],
  ['/v1/videos/t/content', Response.redirect('http://files.example/'), '下载地址不安全', 'resumes'],
  ['/v1/videos/t/content', video('<html></html>'), '成片内容不是支持的', 'resumes'],
  ['/v1/videos/t/content', video(undefined, { 'Content-Length': '99' }), '下载长度不完整', 'resumes'],
  ['/v1/videos/t/content', video(brokenVideo()), '下载长度不完整', 'resumes'],
  ['/v1/videos/t/content', video(undefined, { 'Content-Length': '3000000000' }), '超出下载上限', 'resumes'],
])('if %s fails (%#), the next run creates no second task', async (path, reply, message, then) => {
  const { run, sent, file } = setUp({ [path]: [reply] });
  await expect(run()).rejects.toThrow(message);
  expect(existsSync(`${file}.mp4`)).toBe(false);
  // After a stop, the saved state must block the second run. Otherwise that run gets the usual
  // replies and must finish.
  if (then === 'stops') await expect(run()).rejects.toThrow('此任务已停止自动操作');
  else await run();
  // Counts the creation requests of both runs together.
  expect(sent.filter(({ url }) => url.endsWith('/videos'))).toHaveLength(1);
});
