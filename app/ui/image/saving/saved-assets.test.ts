/*
 * Checks that asset storage draws no conclusions from unclear answers. The first test compares a
 * local file's record with the library after different replies, and the second removes the
 * database between two saves in the browser store.
 */
import { expect, test, vi } from 'vitest';
import { startWorld } from '../../../../tests/image-world.ts';
import { browserStore } from './asset-stores.ts';

test('a file counts as missing, or as found again, only after a clear answer from the library', async () => {
  const page = await (await startWorld()).open();
  await page.generate();
  const id = page.results.all[0]?.id ?? '';
  page.results.update(id, { localSaved: true, localSaveState: 'saved', assetId: 'a' });
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true });
  const stateAfter = async (status: number) => {
    vi.stubGlobal('fetch', async () => (status ? new Response(null, { status }) : Promise.reject(new TypeError('offline'))));
    await page.savedAssets.syncSavedAssets();
    return page.results.get(id)?.localSaveState;
  };
  const states = [];
  // Status 0 makes the request fail. It leaves the state as it was both before and after the 404,
  // and only the 200 brings the file back.
  for (const status of [0, 503, 404, 0, 200]) states.push(await stateAfter(status));
  expect(states).toEqual(['saved', 'saved', 'missing', 'missing', 'saved']);
});

test('when the database fails, assets are stored in the fallback list', async () => {
  await startWorld();
  const store = browserStore();
  expect((await store.storeAsset({ id: 'a', name: '甲' })).storage).toBe('database');
  vi.stubGlobal('indexedDB', undefined);
  expect((await store.storeAsset({ id: 'b', name: '乙' })).storage).toBe('fallback');
  const catalog = await store.assetCatalog();
  // Asset `a` is in the database, which can't be read now, so its absence from the list proves
  // nothing.
  expect([[...catalog.entries.keys()], catalog.provesAbsence('database')]).toEqual([['b'], false]);
});
