// Stores assets in the account's library or, on a page without the library's client, in the browser.
import { Failure } from '../../../rules/failure.ts';
import { isObject } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { LibraryAsset, RozudovuLibrary } from '../../kit/contracts/projects.ts';
import { stored } from '../../kit/stored.ts';
import { inAssetDb } from '../records/database.ts';

type AssetStorage = 'local' | 'cloud' | 'database' | 'fallback';

export interface AssetCatalog {
  entries: Map<string, { asset: LibraryAsset; storage: AssetStorage }>;
  /** Returns true if an asset that isn't listed was really deleted from this storage, and false if the list may be incomplete. */
  provesAbsence(storage: string | undefined): boolean;
}

export interface AssetStore {
  assetCatalog(): Promise<AssetCatalog>;
  /** Resolves once the asset is stored and confirmed. */
  storeAsset(asset: LibraryAsset, signal?: AbortSignal): Promise<{ asset: LibraryAsset; storage: AssetStorage }>;
}

const storageOf = (asset: LibraryAsset): AssetStorage => (asset.localSaved ? 'local' : 'cloud');

export const libraryStore = (library: RozudovuLibrary): AssetStore => ({
  async assetCatalog() {
    const kept = (await library.list()).filter(asset => asset.inLibrary !== false);
    // If there is a warning, the cloud's assets are missing from the list.
    const isWhole = !library.lastWarning;
    return {
      entries: new Map(kept.map(asset => [asset.id, { asset, storage: storageOf(asset) }])),
      provesAbsence: storage => isWhole || storage === 'local',
    };
  },
  async storeAsset(asset, signal) {
    const saved = await library.save(asset, { signal });
    return { asset: saved, storage: storageOf(saved) };
  },
});

const UNCONFIRMED = '资产写入后校验失败';
const changedAt = (asset: LibraryAsset) => Number(asset.updatedAt ?? asset.createdAt) || 0;

async function assetDbPut(asset: LibraryAsset): Promise<void> {
  await inAssetDb('assets', 'readwrite', { failed: '资产库操作失败', aborted: '资产库操作已中止' }, tx =>
    tx.put('assets', asset),
  );
  if (!(await inAssetDb('assets', 'readonly', { failed: '资产校验失败' }, tx => tx.get('assets', asset.id))))
    throw new Failure(UNCONFIRMED);
}

/** Writes to IndexedDB, or to a list in localStorage after the database has failed. Reads both. */
export function browserStore(): AssetStore {
  const place = stored(storedKeys.assetLibraryFallback);
  let databaseWorks = true;
  let lastList: LibraryAsset[] = [];

  function readList(): LibraryAsset[] | null {
    try {
      const value: unknown = JSON.parse(place.get() || '[]');
      if (!Array.isArray(value)) return null;
      lastList = value.filter((asset): asset is LibraryAsset => isObject(asset) && Boolean(asset.id));
      return lastList;
    } catch {
      return null;
    }
  }

  return {
    async assetCatalog() {
      const list = readList();
      const entries: AssetCatalog['entries'] = new Map(list?.map(asset => [asset.id, { asset, storage: 'fallback' }]));
      const rows = await inAssetDb('assets', 'readonly', { failed: '资产读取失败' }, tx => tx.all('assets')).catch(() => null);
      databaseWorks = rows !== null;
      for (const asset of rows ?? []) {
        const other = entries.get(asset.id)?.asset;
        if (!other || changedAt(asset) >= changedAt(other)) entries.set(asset.id, { asset, storage: 'database' });
      }
      return { entries, provesAbsence: storage => list !== null && (rows !== null || storage === 'fallback') };
    },
    async storeAsset(asset) {
      try {
        if (databaseWorks) return await assetDbPut(asset).then(() => ({ asset, storage: 'database' }));
      } catch {
        databaseWorks = false;
      }
      const list = readList() ?? lastList;
      const at = list.findIndex(({ id }) => id === asset.id);
      lastList = at < 0 ? [asset, ...list] : list.with(at, asset);
      if (!place.set(JSON.stringify(lastList))) throw new Failure('浏览器存储空间不足，图片未能存入资产库');
      if (!readList()?.some(({ id }) => id === asset.id)) throw new Failure(UNCONFIRMED);
      return { asset, storage: 'fallback' };
    },
  };
}
