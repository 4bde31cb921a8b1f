/*
 * Tests that `updateProjectPaths` asks about several projects at once. The mocked `reach` rejects
 * only when two folders are waiting, so asking one after the other would hang until the test times
 * out.
 */
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { updateProjectPaths } from './project-places.ts';

/** No question is answered before both disks have been asked. */
const waiting = vi.hoisted(() => new Map<string, () => void>());
vi.mock('./reach.ts', () => ({
  reach: (folder: string) =>
    new Promise((_resolve, reject) => {
      waiting.set(folder, () => reject(new Error('The disk does not answer')));
      if (waiting.size === 2) for (const end of waiting.values()) end();
    }),
}));

it('asks all disks that do not answer at the same time', async () => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'places-')));
  const [before, now] = ['server', 'desktop'].map(place => join(folder, place)) as [string, string];
  // The parents `a` and `b` must differ: `waiting` is keyed by folder, and a shared parent would
  // never bring it to two entries.
  const rootsIn = (place: string) => ['a/film', 'b/film'].map(name => join(place, name));
  // The old folders exist as well, so the new roots are recorded only because `reach` fails for
  // the old ones.
  for (const path of [...rootsIn(before), ...rootsIn(now), join(now, 'library/amy')]) await mkdir(path, { recursive: true });
  const index = join(now, 'library/amy/素材索引.json');
  await writeFile(index, JSON.stringify({ projects: { a: { root: rootsIn(before)[0] }, b: { root: rootsIn(before)[1] } } }));
  await updateProjectPaths(join(before, 'library'), join(now, 'library'));
  const { projects } = JSON.parse(await readFile(index, 'utf8'));
  expect([projects.a.root, projects.b.root]).toEqual(rootsIn(now));
  await rm(folder, { recursive: true });
});
