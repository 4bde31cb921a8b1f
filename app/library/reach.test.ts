/*
 * Checks that folder lookups which never end don't keep a later folder from getting its answer.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { reach } from './reach.ts';

const held = vi.hoisted((): string[] => []);
vi.mock('node:fs/promises', async original => ({
  ...(await original<object>()),
  // Never settles, so both places in the pool stay taken. The other folders are asked in workers,
  // which this mock doesn't reach.
  stat: (folder: string) => new Promise(() => held.push(folder)),
}));

it('keeps threads free for the other disks while many folders are looked up on a share that doesn’t answer', async () => {
  for (const n of [1, 2, 3, 4, 5]) reach(`/share/${n}`).catch(() => {});
  expect(await reach(tmpdir())).toBe(true);
  expect(await reach(join(tmpdir(), 'no such folder'))).toBe(false);
  expect(held).toEqual(['/share/1', '/share/2']);
});
