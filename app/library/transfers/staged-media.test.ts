/*
 * These tests stage media from inline data or from a scripted reply, then compare the temporary
 * file, the reported hash and the requests made. The stage helper gives each call a new numbered
 * file in a shared folder and records the owner header and path of each request, which shows both
 * the chosen source and whether the network was used at all. Failure cases match only the fields
 * that matter, such as the status. The last test covers the limits of the transfer budgets.
 */
import { createHash } from 'node:crypto';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { format } from '../asset.ts';
import { video, picture } from '../test-media.ts';
import { transferPolicy } from './policy.ts';
import { stageMedia } from './staged-media.ts';

let folder: string;
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'staged-'))));
// Removes the files of all cases together, including those that refused cases left behind.
afterAll(() => rm(folder, { recursive: true }));

const ORIGIN = 'https://cloud.test';
const png = picture(1);
const mp4 = video(1);
const sha256 = (data: Uint8Array) => createHash('sha256').update(data).digest('hex');
const ASSET_PATH = '/api/library/assets/a1/content?version=3';

interface Case {
  kind?: string;
  input: { dataUrl?: string; taskId?: string; _expectedHash?: string };
  reply?: () => Response;
}

/**
 * The next file name is predictable from this counter, and the test about existing files relies on
 * that.
 */
let files = 0;
/**
 * Unless a case says otherwise, an image is staged and the reply is the small PNG without an
 * announced length.
 */
async function stage({ kind = 'image', input, reply = () => new Response(png.bytes) }: Case) {
  const file = join(folder, String(files++));
  const asked: string[] = [];
  const staged = await stageMedia({
    file,
    input,
    kind,
    request: new Request(ORIGIN, { headers: { 'X-Workspace-Owner': 'anna' } }),
    fetch: async request => {
      // The origin is cut off, so expected entries read like "anna
      // /api/library/assets/a1/content?version=3".
      asked.push(`${request.headers.get('x-workspace-owner')} ${request.url.slice(ORIGIN.length)}`);
      return reply();
    },
    assertActive: () => {},
    format,
    policy: transferPolicy(),
  });
  return { staged, asked, bytes: await readFile(file) };
}

/**
 * Announces any length, whatever the body holds. With 100 the download looks cut; with 60 MiB it
 * exceeds the picture limit before a byte is stored.
 */
const sized =
  (length: number, headers = {}) =>
  () =>
    new Response(png.bytes, { headers: { 'Content-Length': `${length}`, ...headers } });
/**
 * Passing false keeps the status and code but breaks the flag, which turns the wait into an
 * ordinary failure.
 */
const pending =
  (retry_after: number, result_pending = true) =>
  () =>
    Response.json({ code: 'video_result_pending', result_pending, retry_after }, { status: 409 });

describe('staged media', () => {
  // The cases fix the order of sources: inline data first, then the task if the kind is video,
  // then the library path. The task "t/1" is requested as "t%2F1", so its slash can't add a path
  // segment.
  it.each<[string, Case, string[], Uint8Array]>([
    [
      'inline data, even if a task is given',
      { kind: 'video', input: { dataUrl: `data:video/mp4;base64,${mp4.toString('base64')}`, taskId: 't' } },
      [],
      mp4,
    ],
    [
      'the video of a task',
      { kind: 'video', input: { taskId: 't/1', dataUrl: ASSET_PATH }, reply: () => new Response(mp4) },
      ['anna /api/user/tasks/t%2F1/content'],
      mp4,
    ],
    [
      'a library asset for an image, even if a task is given',
      { input: { dataUrl: ASSET_PATH, taskId: 't1' } },
      [`anna ${ASSET_PATH}`],
      png.bytes,
    ],
    [
      'a compressed reply, although its announced length differs',
      { input: { dataUrl: ASSET_PATH }, reply: sized(9, { 'Content-Encoding': 'gzip' }) },
      [`anna ${ASSET_PATH}`],
      png.bytes,
    ],
  ])('stages %s', async (_case, how, requests, expected) => {
    const { staged, asked, bytes } = await stage(how);
    expect(bytes.equals(expected)).toBe(true);
    expect(staged).toMatchObject({ size: expected.length, contentHash: sha256(expected) });
    // An empty list proves that inline data was staged without a request.
    expect(asked).toEqual(requests);
  });

  // The cut video has no announced length, so the size comparison is skipped and the check of the
  // MP4 structure has to catch it. A requested wait of 500 seconds is reported as 120, the upper
  // bound.
  it.each<[string, Case, object]>([
    ['the reply is shorter than announced', { input: { dataUrl: ASSET_PATH }, reply: sized(100) }, { status: 502 }],
    [
      'the file is too large',
      { input: { dataUrl: ASSET_PATH }, reply: sized(60 * 1024 ** 2) },
      { status: 400, message: '文件超过本地保存上限' },
    ],
    [
      'the file is of another kind',
      { kind: 'audio', input: { dataUrl: png.dataUrl } },
      { status: 422, message: '文件内容与素材类型不一致' },
    ],
    [
      'the video is cut',
      { kind: 'video', input: { taskId: 't' }, reply: () => new Response(mp4.subarray(0, -3)) },
      { status: 502 },
    ],
    ['other bytes were expected', { input: { dataUrl: png.dataUrl, _expectedHash: sha256(mp4) } }, { status: 502 }],
    [
      'the source address has an unknown query',
      { input: { dataUrl: `${ASSET_PATH}&x=1` } },
      { status: 400, message: '请提供完整素材文件' },
    ],
    ['the source is on another host', { input: { dataUrl: '//evil.test/api/library/assets/a1/content' } }, { status: 400 }],
    ['the result is not ready', { kind: 'video', input: { taskId: 't' }, reply: pending(500) }, { status: 409, retryAfter: 120 }],
    [
      'the reply about an unfinished result is malformed',
      { kind: 'video', input: { taskId: 't' }, reply: pending(5, false) },
      { status: 502 },
    ],
  ])('are refused when %s', async (_case, how, error) => {
    await expect(stage(how)).rejects.toMatchObject(error);
  });

  it('never writes into a file that exists', async () => {
    // Read without raising the counter, this is the name that the next call of stage will use.
    const file = join(folder, String(files));
    await writeFile(file, 'mine');
    await expect(stage({ input: { dataUrl: png.dataUrl } })).rejects.toMatchObject({ code: 'EEXIST' });
    // The refusal alone isn't enough: the earlier content must also be intact.
    expect(await readFile(file, 'utf8')).toBe('mine');
  });
});

// The values take four ways: 10 rises to the minimum 50, 9 falls to the maximum 4, 2.9 is rounded
// down to 2, and the text "5000" isn't a number, so the usual 30000 applies.
it('keeps transfer budgets within their limits', () => {
  const limits = { idleMs: 10, videoConcurrency: 9, imageConcurrency: 2.9, statusMs: '5000' as unknown as number };
  expect(transferPolicy(limits)).toMatchObject({ idleMs: 50, videoConcurrency: 4, imageConcurrency: 2, statusMs: 30_000 });
});
