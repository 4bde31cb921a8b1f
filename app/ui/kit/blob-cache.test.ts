/*
 * Checks the order in which the cache removes values, and what becomes of a running load when the
 * cache is cleared.
 */
import { expect, test } from 'vitest';
import { BlobCache } from './blob-cache.ts';

test('when there are too many values or bytes, the least recently used value is removed first', () => {
  const dropped: string[] = [];
  const cache = new BlobCache<string>({ maxEntries: 2, maxSize: 5, keepsOversized: true, onDrop: value => dropped.push(value) });
  for (const value of ['a', 'b']) cache.set(value, value);
  // Reading a makes b the oldest, so c pushes out b. The text 'oversized' has 9 characters against
  // a limit of 5, so a and c go too and it stays alone.
  cache.get('a');
  for (const value of ['c', 'oversized']) cache.set(value, value);
  expect([dropped, cache.get('oversized')]).toEqual([['b', 'a', 'c'], 'oversized']);
});

test('callers share a running load, and its result is not kept if the cache was cleared', async () => {
  const cache = new BlobCache<string>({ maxEntries: 2 });
  const old = cache.load('a', async () => 'old');
  expect(cache.load('a', async () => 'other')).toBe(old);
  cache.clear(new Error('changed'));
  const fresh = cache.load('a', async () => 'new');
  await expect(old).rejects.toThrow('changed');
  expect([await fresh, cache.get('a')]).toEqual(['new', 'new']);
});
