// Names and kinds of assets, the library's filter, and an asset list in localStorage for when IndexedDB can't be used. The image
// page reads and writes the same list.
import { Failure } from '../../../rules/failure.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { element } from '../elements.ts';
import { isImageFile, isReferenceMediaFile } from '../files/kinds.ts';
import { assetLibrary, type PageAsset } from './state.ts';

// ---- Names

/** Returns the file name without its extension. */
export const fileStem = (name: string): string => name.replace(/\.[^./\\]+$/, '').trim();

const CHINESE = /[\u3400-\u9fff]+/;

/** Makes a picture's name for prompts: the first Chinese characters in its file name, or else its letters and digits. */
export function extractChineseAssetName(name: string): string {
  const stem = fileStem(name);
  return CHINESE.exec(stem)?.[0] ?? (stem.replace(/[^\w-]/g, '').slice(0, 32) || 'asset');
}

/** Returns the name, with a number if it is taken, and adds it to `used`. */
export function makeUniqueName(base: string, used: Set<string>): string {
  const stem = base.trim() || 'image';
  let name = stem;
  for (let number = 2; used.has(name); number += 1) name = `${stem}_${number}`;
  used.add(name);
  return name;
}

/** Prompts refer to assets by name, so names are unique within a media type. */
export const makeUniqueAssetName = (base: string, ignoreId = '', mediaType: AssetMediaType = 'image'): string =>
  makeUniqueName(
    base,
    new Set(
      assetLibrary.assets.filter(asset => asset.id !== ignoreId && assetMediaType(asset) === mediaType).map(({ name }) => name),
    ),
  );

// ---- Kinds

export type AssetMediaType = 'image' | 'audio' | 'video';
type Typed = Partial<Pick<PageAsset, 'mediaType' | 'type' | 'kind' | 'mimeType'>> | null | undefined;

/** If the type and the MIME type of a record disagree, sound comes before video, and video before pictures. */
export function assetMediaType(asset: Typed): AssetMediaType {
  const word = String(asset?.mediaType || asset?.type || asset?.kind || '').toLowerCase();
  const mime = String(asset?.mimeType ?? '').toLowerCase();
  const is = (type: AssetMediaType) => word === type || mime.startsWith(`${type}/`);
  return is('audio') ? 'audio' : is('video') ? 'video' : 'image';
}

export const isAudioAsset = (asset: Typed): boolean => assetMediaType(asset) === 'audio';

/** Generated videos are results, not references. Assets that wait for review must not be used yet. */
export const isReferenceLibraryAsset = (asset: PageAsset | null | undefined): boolean =>
  Boolean(asset) &&
  asset?.inLibrary !== false &&
  asset?.reviewState !== 'pending' &&
  !(assetMediaType(asset) === 'video' && asset?.taskId);

export const isSaved = (asset: PageAsset): boolean => Boolean(asset.localSaved || asset.cloudSaved);

export const isAssetFile = (file: File | null | undefined): boolean => isImageFile(file) || isReferenceMediaFile(file);

// ---- The fallback list in localStorage

export const DATABASE_WARNING = 'IndexedDB 不可用，已使用兼容存储模式';

/** The part of an asset that can be stored: everything except what exists only in this page's memory. */
export function normalizeAssetForStorage(asset: PageAsset): PageAsset {
  const { previewUrl: _preview, blob: _blob, originalFile: _file, uploading: _uploading, ...stored } = asset;
  return stored;
}

/** The list as last read or written, for when the store can't be read. */
let remembered: PageAsset[] = [];

export function fallbackAssetList(): PageAsset[] {
  try {
    const text = localStorage.getItem(storedKeys.assetLibraryFallback);
    if (text) {
      const list: unknown = JSON.parse(text);
      remembered = Array.isArray(list) ? (list as PageAsset[]) : [];
    }
  } catch {}
  return remembered;
}

/** Returns false if the storage refuses. The stored list then stays as it was, and a warning is shown. */
export function writeFallbackAssets(assets: readonly PageAsset[]): boolean {
  const list = assets.map(normalizeAssetForStorage);
  try {
    localStorage.setItem(storedKeys.assetLibraryFallback, JSON.stringify(list));
    remembered = list;
    if (assetLibrary.assetStorageMode === 'fallback') assetLibrary.set({ assetStorageWarning: DATABASE_WARNING });
    return true;
  } catch {
    assetLibrary.set({ assetStorageWarning: '本地持久存储空间不足，资产未能保存，请下载图片后重试' });
    return false;
  }
}

async function replaceFallbackAssets(assets: readonly PageAsset[]): Promise<void> {
  if (!writeFallbackAssets(assets)) throw new Failure(assetLibrary.assetStorageWarning);
}

export const fallbackAssetGetAll = async (): Promise<PageAsset[]> => fallbackAssetList();
export const fallbackAssetDelete = (id: string): Promise<void> =>
  replaceFallbackAssets(fallbackAssetList().filter(asset => asset.id !== id));
export const fallbackAssetClear = (): Promise<void> => replaceFallbackAssets([]);

// ---- The library's tab and filter, as its controls show them

export type LibraryTab = AssetMediaType | 'skill' | 'text';
const TABS: readonly string[] = ['audio', 'video', 'skill', 'text'];

export function assetLibraryType(): LibraryTab {
  const type = document.getElementById('assetTypeTabs')?.dataset.type ?? '';
  return TABS.includes(type) ? (type as LibraryTab) : 'image';
}

/** The form in which names are compared. */
export const automationAssetKey = (value: unknown): string =>
  String(value ?? '')
    .normalize('NFKC')
    .trim()
    .toLowerCase();

export const assetLibraryFilter = (): { mediaType: LibraryTab; query: string; initial: string } => ({
  mediaType: assetLibraryType(),
  query: automationAssetKey(element('assetSearchInput')?.value),
  initial: element('assetInitialFilters')?.dataset.initial ?? 'all',
});

export const cssEscapeValue = (value: unknown): string => CSS.escape(String(value ?? ''));
