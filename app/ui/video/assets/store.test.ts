/*
 * Checks how assets are saved, read and changed, first through a test library and then with the
 * page's own database and localStorage. Tests put records straight into one of these places, call
 * the store, and look at its answer or at the shared `assetLibrary`. The open project in
 * `project.current` decides which records count, and some tests switch it during a call.
 */
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { databases } from '../../../rules/databases.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { pause } from '../../../rules/waits.ts';
import { database } from '../../kit/database.ts';
import { writeFallbackAssets } from './helpers.ts';
import { assetLibrary, type PageAsset } from './state.ts';
import {
  assetDbDelete,
  assetDbGetAll,
  assetDbPut,
  assetListState,
  followAssetChanges,
  libraryTypeAssets,
  loadAssets,
  runAssetMutation,
} from './store.ts';
import { asset, project, type TestLibrary, testLibrary } from './test-library.ts';

const rows = database<{ assets: PageAsset }>(databases.assetLibrary);
const names = (assets: readonly PageAsset[]) => assets.map(({ name }) => name);
let library: TestLibrary;

beforeEach(async () => {
  library = testLibrary();
  writeFallbackAssets([]);
  localStorage.clear();
  assetLibrary.set({ assetStorageWarning: '' });
  await rows.run(['assets'], 'readwrite', tx => tx.clear('assets'));
});

// `followAssetChanges` stays active after its test. Let the last delayed read end while there is still a window.
afterAll(async () => {
  await pause(150);
  await loadAssets();
});

describe('with the library', () => {
  test('an asset whose save fails is kept as unsaved, even after a reload, until a save succeeds', async () => {
    const lamp = asset('lamp', { localSaved: false, dataUrl: 'data:image/png;base64,AA==' });
    library.beforeSave = () => {
      throw new Error('磁盘已满');
    };
    await expect(assetDbPut(lamp)).rejects.toThrow('磁盘已满；尚未确认保存，可在资产库点击重试保存');
    library.pending.set('lamp', { ...lamp });
    expect(await loadAssets()).toMatchObject([{ id: 'lamp', pendingUpload: true }]);

    // The successful save also ends the pending entry. Otherwise the next read would find the
    // asset both pending and stored.
    library.beforeSave = () => library.pending.clear();
    await assetDbPut(assetLibrary.assets[0] as PageAsset);
    expect(await loadAssets()).toMatchObject([{ id: 'lamp', localSaved: true }]);
    expect(assetLibrary.assets[0]?.pendingUpload).toBeFalsy();
  });

  test('only assets of the open project are shown, the newest first, even if their times have different formats', async () => {
    // A number, an ISO text and a word that is no date. The number lies in 2023, before the ISO
    // time, and the unreadable one goes last.
    const times = { old: 1_700_000_000_000, new: '2026-01-05T08:00:00.000Z', unknown: 'gestern' };
    for (const [id, createdAt] of Object.entries(times)) library.stored.set(id, asset(id, { createdAt }) as never);
    library.stored.set('foreign', asset('foreign', { projectId: 'p2' }) as never);
    library.stored.set('words', asset('words', { kind: 'prompt' }) as never);
    expect(names(await loadAssets())).toEqual(['new', 'old', 'unknown']);
    project.current = null;
    expect([await assetDbGetAll(), libraryTypeAssets('image')]).toEqual([[], []]);
  });

  test('a read is dropped when assets have changed or the project has been switched since it began', async () => {
    library.stored.set('lamp', asset('lamp') as never);
    // This read begins before the change and is awaited inside it, so its answer comes too late to
    // be used.
    const overtaken = loadAssets();
    await runAssetMutation(async () => {
      library.stored.clear();
      await overtaken;
      expect(assetLibrary.assets).toEqual([]);
    });

    const moved = loadAssets();
    project.current = { id: 'p2' };
    await moved;
    expect(assetLibrary.assets).toEqual([]);
  });

  test('a read that a change has stopped or prevented is repeated after the change', async () => {
    followAssetChanges();
    library.stored.set('lamp', asset('lamp') as never);
    // The read isn't awaited, so the change begins while it is under way. The test doesn't ask for
    // another read; the store has to repeat it.
    void loadAssets();
    await runAssetMutation(async () => undefined);
    await vi.waitFor(() => expect([names(assetLibrary.assets), assetListState()]).toEqual([['lamp'], 'read']));

    await runAssetMutation(async () => {
      library.stored.set('boat', asset('boat') as never);
      // Browsers send this event only to other windows, so the test dispatches it by hand, in the
      // middle of a change that holds the read back.
      window.dispatchEvent(new StorageEvent('storage', { key: storedKeys.libraryChanged, newValue: '1' }));
    });
    await vi.waitFor(() => expect(names(assetLibrary.assets)).toContain('boat'));
  });

  test('only one change runs at a time; it ends when the project is switched, and the new project is loaded', async () => {
    library.stored.set('boat', asset('boat', { projectId: 'p2' }) as never);
    const second = vi.fn();
    const change = runAssetMutation(async guard => {
      // A second call isn't queued: it returns undefined without running its function. Waiting for
      // a turn here would never end, since the first change awaits it.
      expect(await runAssetMutation(second)).toBeUndefined();
      project.current = { id: 'p2' };
      // The project is no longer the one in which the change began, so this throws, and the error
      // reaches the caller of `runAssetMutation`.
      guard();
    });
    await expect(change).rejects.toThrow('账号或项目已切换，请重新打开资产库');
    expect(second).not.toHaveBeenCalled();
    await vi.waitFor(() => expect(names(assetLibrary.assets)).toEqual(['boat']));
  });
});

describe('without a library', () => {
  const fallback = () => JSON.parse(localStorage.getItem(storedKeys.assetLibraryFallback) ?? '[]') as PageAsset[];
  // Runs after the outer hook, so these tests find no library on the window.
  beforeEach(() => {
    Object.assign(window, { rozudovuLibrary: undefined });
  });

  test('the newer of two copies is shown; if they are equally new, the one from the database', async () => {
    // `a` is newer in the list (2 against 1), and `b` is equally new in both places (5), so one
    // name comes from each.
    const copies = (from: string, a: number, b: number) => [
      asset('a', { name: `a ${from}`, updatedAt: a }),
      asset('b', { name: `b ${from}`, updatedAt: b }),
    ];
    localStorage.setItem(storedKeys.assetLibraryFallback, JSON.stringify(copies('list', 2, 5)));
    await rows.run(['assets'], 'readwrite', async tx => {
      for (const row of copies('database', 1, 5)) await tx.put('assets', row);
    });
    expect(names(await assetDbGetAll()).sort()).toEqual(['a list', 'b database']);
  });

  test('assets are saved in localStorage while the database fails', async () => {
    const broken = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
      throw new Error('gesperrt');
    });
    await assetDbPut(asset('lamp'));
    expect([names(fallback()), assetLibrary.assetStorageWarning]).toEqual([['lamp'], 'IndexedDB 不可用，已使用兼容存储模式']);

    // Now both places fail, so the save must be rejected instead of passing as done.
    const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError');
    });
    await expect(assetDbPut(asset('boat'))).rejects.toThrow('本地持久存储空间不足，资产未能保存，请下载图片后重试');
    full.mockRestore();
    broken.mockRestore();

    // With the database back, the save moves the record there and takes it out of the fallback
    // list, which would otherwise keep an old copy.
    await assetDbPut(asset('lamp', { name: '宫灯' }));
    expect([fallback(), names(await assetDbGetAll())]).toEqual([[], ['宫灯']]);
    await assetDbDelete('lamp');
    expect(await assetDbGetAll()).toEqual([]);
  });
});
