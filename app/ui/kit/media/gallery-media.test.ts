/*
 * Checks how full images are read: how many at a time, in which order, and what a reset or a bad
 * reply does. The stubbed `fetch` never answers by itself; it records each request in `asked`, and
 * the test answers it by hand. That makes the number and order of requests visible.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createImageGalleryMedia } from './gallery-media.tsx';

let asked: { address: string; answer(reply: Response): void }[];
const picture = (headers = {}) => new Response('x', { headers: { 'Content-Type': 'image/png', ...headers } });
const waitFor = (count: number) => vi.waitFor(() => expect(asked).toHaveLength(count));

beforeEach(() => {
  asked = [];
  vi.stubGlobal('createImageBitmap', async () => ({ close() {} }));
  vi.stubGlobal('fetch', (address: string) => new Promise(answer => asked.push({ address, answer })));
});
afterEach(() => vi.unstubAllGlobals());

test('three images are read at a time, urgent ones come next, and a reset cancels them all', async () => {
  const media = createImageGalleryMedia(null);
  const reads = ['a', 'b', 'c', 'd', 'e'].map(dataUrl =>
    media.original({ dataUrl }, { priority: dataUrl === 'e' }).catch(String),
  );
  await waitFor(3);
  asked[0]?.answer(picture());
  await waitFor(4);
  media.reset('other');
  expect(asked[3]?.address).toBe('e');
  // The first read got its picture, so it is left out. The reset rejects the three that were being
  // read and the one still waiting.
  expect((await Promise.all(reads)).slice(1)).toEqual(Array(4).fill('Failure: 图片所属账号已变化'));
});

test.each([
  [new Response(null, { status: 410 }), '图片已到期'],
  [picture({ 'Content-Type': 'text/html' }), '返回内容不是图片'],
  [picture({ 'Content-Length': String(3 << 20) }), '等待本地原图保存'],
])('refuses an expired, wrong or too large image, and asks for it again the next time (case %#)', async (reply, message) => {
  const media = createImageGalleryMedia(null, { prepareOriginal: async image => image });
  const read = media.original({ dataUrl: 'a' }, { previewOnly: true });
  await waitFor(1);
  asked[0]?.answer(reply);
  await expect(read).rejects.toThrow(message);
  // A second request appears only if the failed read wasn't kept in the cache.
  media.original({ dataUrl: 'a' }).catch(String);
  await waitFor(2);
  media.reset('other');
});
