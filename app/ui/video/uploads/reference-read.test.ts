/*
 * Checks how reference files are read, with `fetch` replaced by a list of prepared replies. Full
 * reads show which failures are final, which get a second try, and what progress the error
 * carries. Probes show when callers share a request. The recorded ranges tell both how many
 * requests were sent and what each one asked for.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { checkUploadedReferenceMedia } from './reference-read.ts';

/**
 * The path has the form of an uploaded image, which the range on a second full read depends on.
 */
const ADDRESS = 'https://cloud.test/api/uploaded-image/uploads/0a-1.png';
const image = (body: string | null, headers: Record<string, string> = {}, status = 200) =>
  new Response(body, { status, headers: { 'Content-Type': 'image/png', ...headers } });

/** Answers in this order and notes which range each request asked for. */
function answers(...replies: (Response | Error)[]) {
  // The caller gets this same array, so it keeps growing as later requests arrive.
  const ranges: (string | null)[] = [];
  vi.stubGlobal('fetch', async (_address: string, init: RequestInit) => {
    ranges.push(new Headers(init.headers).get('range'));
    const reply = replies.shift();
    // An `Error` in the list makes `fetch` reject. An unexpected request also rejects, with a
    // plain `Error` rather than the `TypeError` that stands for a network failure.
    if (!(reply instanceof Response)) throw reply ?? new Error('nobody expected another request');
    return reply;
  });
  return ranges;
}
afterEach(() => vi.unstubAllGlobals());

// Only the listed properties are compared. In the cut-off case, 3 of 5 announced bytes arrive each
// time, and the error reports 3 rather than 6 because every attempt counts from zero.
test.each<[what: string, replies: (Response | Error)[], error: object]>([
  [
    'the file is refused, without a second try',
    [image('', {}, 403)],
    { message: '下载失败：HTTP 403', referenceReadAttempts: 1 },
  ],
  [
    'a page comes instead of a picture',
    [image('x', { 'Content-Type': 'text/html' })],
    { message: '下载地址未返回有效的参考素材文件' },
  ],
  [
    'half of the file comes',
    [image('x', { 'Content-Range': 'bytes 0-99/200' }, 206)],
    { message: '参考素材返回了不完整的内容范围' },
  ],
  [
    'the transfer is cut off twice',
    [image('abc', { 'Content-Length': '5' }), image('abc', { 'Content-Length': '5' })],
    { referenceReadStage: 'body', referenceReadBytes: 3 },
  ],
  [
    'the wait in the queue is too long twice',
    [1, 2].map(() => image('', { 'X-Reference-Read-Stage': 'queue' }, 504)),
    { status: 504, referenceReadStage: 'queue', referenceReadAttempts: 2 },
  ],
])('a read fails when %s', async (_what, replies, error) => {
  answers(...replies);
  await expect(checkUploadedReferenceMedia(ADDRESS, 'image', { full: true })).rejects.toMatchObject(error);
});

test('after a temporary failure the file is requested once more, now as a range', async () => {
  // `bytes 0-2/3` starts at 0 and ends at the last of 3 bytes, so this partial answer counts as
  // the whole file.
  const ranges = answers(new TypeError('Failed to fetch'), image('abc', { 'Content-Range': 'bytes 0-2/3' }, 206));
  const { chunks, type } = await checkUploadedReferenceMedia(ADDRESS, 'image', { full: true });
  expect([await new Blob(chunks).text(), type, ranges]).toEqual(['abc', 'image/png', [null, 'bytes=0-']]);
});

test('checks of the same picture at the same time share one request, and a later check sends its own', async () => {
  // Two replies serve four calls, so a failure to share would run out of replies.
  const ranges = answers(image('abc'), image('abc'));
  await Promise.all([1, 2, 3].map(() => checkUploadedReferenceMedia(ADDRESS, 'image')));
  expect(ranges).toEqual(['bytes=0-1023']);
  await checkUploadedReferenceMedia(ADDRESS, 'image');
  // A finished probe isn't remembered, because the file may have stopped being available since.
  expect(ranges).toHaveLength(2);
});
