/*
 * Runs OldContent against a library kept in a map, which the stubbed save fills and the stubbed
 * fetch lists. Three rounds of reading, selecting and assigning share that map and the stored
 * records, so each round depends on the one before it.
 */
import { expect, test, vi } from 'vitest';
import { Failure } from '../../../rules/failure.ts';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';
import { OldContent } from './old-content.ts';

test('a lost answer makes no second copy, and an asset whose copy is in the recycle bin is copied again', async () => {
  const assets = new Map([['old', { id: 'old', name: '旧照片', kind: 'image', projectId: '' } as LibraryAsset]]);
  const trashed = new Set<string>();
  let losesAnswer = true;
  const save = async (asset: LibraryAsset) => {
    if (trashed.has(asset.id)) throw new Failure('此素材已从本地素材库移除，请重新导入后使用', { status: 410 });
    // The copy is stored before the failure is thrown, as when the library saves it but the answer
    // gets lost.
    assets.set(asset.id, asset);
    if (losesAnswer) throw new Failure('连接中断');
    return asset;
  };
  vi.stubGlobal('DaveduProjects', { owner: () => 'lin', list: () => [{ id: 'p' }] });
  vi.stubGlobal('rozudovuLibrary', { save, discardPending: async () => {} });
  vi.stubGlobal('fetch', async () => Response.json({ ok: true, assets: [...assets.values()] }));
  const content = new OldContent('lin', () => {});
  const assign = async () => {
    await content.refresh();
    content.target = 'p';
    for (const { key } of content.items) content.selected.add(key);
    await content.assign();
    return [content.message, assets.size, content.items.length];
  };

  expect(await assign()).toEqual([expect.stringContaining('连接中断'), 2, 1]);
  losesAnswer = false;
  // The size stays at 2 because the second try saves under the id recorded by the first.
  expect(await assign()).toEqual(['已归类 1 项。', 2, 0]);
  const [, copy = ''] = assets.keys();
  assets.delete(copy);
  // From here on, save refuses this id with status 410, so the copy needs a new one.
  trashed.add(copy);
  expect(await assign()).toEqual(['已归类 1 项。', 2, 0]);
});
