/*
 * Checks ChatImageStore with canned replies: repeated reads, closing, images stored for later, and
 * failed reads. Stored images outlive the store object that kept them, so cases with the same
 * owner can meet through an address.
 */
import { expect, it, vi } from 'vitest';
import { ChatImageStore } from './store.ts';

const ADDRESS = '/api/image-generation/jobs/job-1/images/0';
const reply = (status: number, type: string) => async () => new Response('x', { status, headers: { 'Content-Type': type } });

it('reads each address only once, and refuses every read after it was closed', async () => {
  const fetcher = vi.fn(reply(200, 'image/png'));
  const store = new ChatImageStore('demo', { fetcher });
  await Promise.all([store.get(ADDRESS), store.get(ADDRESS)]);
  store.close();
  await expect(store.get(ADDRESS)).rejects.toThrow('登录会话已结束');
  expect(fetcher).toHaveBeenCalledOnce();
});

it('keeps an image after the cloud has deleted it, and stops asking for an image that no longer exists', async () => {
  // Another address than ADDRESS, because a stored image is returned before any fetch, and the
  // failing reads below use ADDRESS with the same owner.
  const address = ADDRESS.replace('job-1', 'job-2');
  const expired = { fetcher: reply(410, 'text/plain') };
  await new ChatImageStore('demo', { fetcher: reply(200, 'image/png') }).keep(address);
  const later = new ChatImageStore('demo', expired);
  expect((await later.get(address)).size).toBe(1);
  await expect(new ChatImageStore('other', expired).get(address)).rejects.toThrow('图片已过期');

  // Without a status, the first failure is rethrown and nothing is recorded. The 410 makes keep
  // record the address without an image, so the third call returns before copy: two calls.
  const copy = vi.fn().mockRejectedValueOnce(new Error('offline')).mockRejectedValue({ status: 410 });
  const inProject = () => later.keep(ADDRESS, copy);
  await expect(inProject()).rejects.toThrow('offline');
  await inProject();
  await inProject();
  expect(copy).toHaveBeenCalledTimes(2);
});

it.each([
  ['图片已过期', reply(410, 'image/png')],
  ['图片格式无效', reply(200, 'image/svg+xml')],
  ['原图读取超时', () => new Promise<never>(() => {})],
])('reading an image fails with the message %s', (message, fetcher) =>
  expect(new ChatImageStore('demo', { fetcher, timeoutMs: 200 }).get(ADDRESS)).rejects.toThrow(message),
);
