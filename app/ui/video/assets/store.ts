// The page's list of the account's reusable pictures, sounds and clips. If `window.rozudovuLibrary` exists, the list comes from
// the library, and the page adds the assets that aren't saved yet. Otherwise the records are in the page's own IndexedDB, or in
// localStorage while that fails. Only one change runs at a time, and a read that is out of date is dropped.
import { isLibraryKind } from '../../../rules/asset-kinds.ts';
import { databases } from '../../../rules/databases.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { publicNoticeText } from '../../../rules/notice.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { isAutomationId } from '../../kit/assets/automation-projects.ts';
import { announceLibraryChange } from '../../kit/assets/library-signal.ts';
import type { LibraryListOptions, RozudovuLibrary } from '../../kit/contracts/projects.ts';
import { database } from '../../kit/database.ts';
import { capture } from '../../kit/scope.ts';
import { stored } from '../../kit/stored.ts';
import { signedInName } from '../account/state.ts';
import { element } from '../elements.ts';
import { currentGenerationProjectId, projectWorkspaceEnabled } from '../project.ts';
import {
  type AssetMediaType,
  assetLibraryType,
  assetMediaType,
  DATABASE_WARNING,
  fallbackAssetClear,
  fallbackAssetDelete,
  fallbackAssetList,
  isReferenceLibraryAsset,
  isSaved,
  normalizeAssetForStorage,
  writeFallbackAssets,
} from './helpers.ts';
import { assetLibrary, type PageAsset } from './state.ts';

const isLoaded = ({ kind }: PageAsset) => isLibraryKind(kind) && kind !== 'prompt';

export const assetProjectId = (): string => currentGenerationProjectId();
/** Returns a filter for the open project's assets. The project is read once for a whole list. */
function inProject(): (asset: PageAsset) => boolean {
  if (!projectWorkspaceEnabled()) return () => true;
  const id = assetProjectId();
  return asset => asset.projectId === id;
}

const libraryAssets = (): PageAsset[] =>
  projectWorkspaceEnabled() && !assetProjectId()
    ? []
    : assetLibrary.assets.filter(inProject()).filter(asset => isReferenceLibraryAsset(asset));

/** The loaded assets of one kind that may be references in the open project. */
export const libraryTypeAssets = (type: string = assetLibraryType()): PageAsset[] =>
  libraryAssets().filter(asset => assetMediaType(asset) === type);

export function libraryTypeCounts(): Record<AssetMediaType, number> {
  const counts = { image: 0, audio: 0, video: 0 };
  for (const asset of libraryAssets()) counts[assetMediaType(asset)] += 1;
  return counts;
}

// ---- The message line

const LONGEST_TOOLTIP = 1200;

export function assetMsg(text: string, error = false, details = ''): void {
  const line = element('assetMessage');
  if (!line) return;
  line.textContent = publicNoticeText(text);
  line.title = publicNoticeText(details || text).slice(0, LONGEST_TOOLTIP);
  line.classList.toggle('error', error);
}

export const notifyAssetLibraryChanged = (): void => announceLibraryChange();

// ---- The page's own database

const records = database<{ assets: PageAsset }>(databases.assetLibrary);

async function inDatabase<T>(work: () => Promise<T>, otherwise: string): Promise<T> {
  if (!('indexedDB' in globalThis)) throw new Failure('当前浏览器不支持本地资产库');
  try {
    return await work();
  } catch (error) {
    throw messageOf(error) ? error : new Failure((error as Error | null)?.name || otherwise);
  }
}

const writeRecords = (work: Parameters<typeof records.run<unknown>>[2]): Promise<unknown> =>
  inDatabase(() => records.run(['assets'], 'readwrite', work), '资产库操作失败');
const putRecord = (asset: PageAsset) => writeRecords(tx => tx.put('assets', normalizeAssetForStorage(asset)));

/** Deletes the copies that this page keeps of library records. Never fails. */
export const forgetCopies = (ids: readonly string[]): Promise<unknown> =>
  writeRecords(async tx => {
    for (const id of ids) await tx.delete('assets', id);
  }).catch(() => undefined);

function useFallback(error: unknown): void {
  assetLibrary.set({ assetStorageMode: 'fallback' });
  if (assetLibrary.assets.length && !fallbackAssetList().length) writeFallbackAssets(assetLibrary.assets);
  const { assetStorageWarning: warning } = assetLibrary;
  // Keep the warning that the storage is full: it is more important.
  if (!warning || warning.startsWith(DATABASE_WARNING))
    assetLibrary.set({ assetStorageWarning: `${DATABASE_WARNING}：${messageOf(error)}` });
}

function setStorageMode(mode: 'database' | 'local' | 'cloud'): void {
  assetLibrary.set({ assetStorageMode: mode, assetStorageWarning: '' });
}

/** True if the database did the work. Otherwise the list in localStorage is used until the database works again. */
async function tryDatabase(work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    setStorageMode('database');
    return true;
  } catch (error) {
    useFallback(error);
    return false;
  }
}

// ---- Reading

const changedAt = (asset: PageAsset) => Number(asset.updatedAt ?? asset.createdAt) || 0;

async function readPageRecords(): Promise<PageAsset[]> {
  let stored: PageAsset[] = [];
  const isRead = await tryDatabase(async () => {
    stored = await inDatabase(() => records.run(['assets'], 'readonly', tx => tx.all('assets')), '读取资产失败');
  });
  const merged = new Map(fallbackAssetList().map(asset => [asset.id, asset]));
  if (isRead) {
    for (const asset of stored) {
      const other = merged.get(asset.id);
      if (!other || changedAt(asset) >= changedAt(other)) merged.set(asset.id, asset);
    }
  }
  return [...merged.values()].filter(inProject());
}

async function readLibrary(library: RozudovuLibrary, options: LibraryListOptions): Promise<PageAsset[]> {
  const user = signedInName();
  library.setOwner(user);
  const byProject = projectWorkspaceEnabled();
  const projectId = assetProjectId();
  if (!user || (byProject && !projectId)) return [];
  const listed: PageAsset[] = await library.list(byProject ? { ...options, projectId } : options);
  setStorageMode(library.isLocal() ? 'local' : 'cloud');
  await library.restorePending();
  const known = new Set(listed.map(({ id }) => id));
  const unconfirmed = [...library.pending.values()].filter(
    asset => !known.has(asset.id) && !isAutomationId(asset.projectId) && (!byProject || asset.projectId === projectId),
  );
  const marked = unconfirmed.map((asset): PageAsset => ({ ...asset, pendingUpload: true, sourceImageOwner: user }));
  return [...listed, ...marked].filter(isLoaded);
}

/** Reads the stored assets. Doesn't change the page's list. */
export function assetDbGetAll(options: LibraryListOptions = {}): Promise<PageAsset[]> {
  const library = window.rozudovuLibrary;
  return library ? readLibrary(library, options) : readPageRecords();
}

// ---- Saving

/** Frees the memory of the picked file. A saved asset is read from where it was saved. */
export function releaseFile(asset: PageAsset): void {
  if (asset.previewUrl) URL.revokeObjectURL(asset.previewUrl);
  delete asset.previewUrl;
  delete asset.blob;
}

/** The library's refusals that no further try can change. */
const REFUSALS: Readonly<Record<number, string>> = {
  413: '文件太大，请压缩后重新上传',
  422: '文件格式不受支持或文件已损坏，请转换后重新上传',
};

async function saveInLibrary(library: RozudovuLibrary, asset: PageAsset): Promise<void> {
  const user = signedInName();
  library.setOwner(user);
  asset.kind ||= 'reference';
  if (!user) throw new Failure('请先登录');
  asset.sourceImageOwner = user;
  try {
    await library.save(asset);
    asset.pendingUpload = false;
    setStorageMode(asset.localSaved ? 'local' : 'cloud');
    releaseFile(asset);
    void putRecord(asset).catch(() => undefined);
  } catch (error) {
    const refusal = REFUSALS[(error as Failure).status ?? 0];
    if (refusal && !isSaved(asset)) {
      // A card that is already in the list stays there until the user removes it.
      if (!asset.pendingUpload) await library.discardPending(asset.id);
      throw new Failure(refusal, { cause: error });
    }
    const message = messageOf(error);
    Object.assign(asset, { pendingUpload: true, saveError: message });
    await putRecord(asset).catch(() => writeFallbackAssets([asset, ...fallbackAssetList().filter(({ id }) => id !== asset.id)]));
    const { duplicateAsset } = error as { duplicateAsset?: PageAsset };
    const failure = new Failure(`${message}；尚未确认保存，可在资产库点击重试保存`, { cause: error });
    throw duplicateAsset ? Object.assign(failure, { duplicateAsset }) : failure;
  }
}

/** Saves one asset. Saving to the library also changes fields of the given object. */
export async function assetDbPut(asset: PageAsset): Promise<void> {
  const library = window.rozudovuLibrary;
  if (library) return saveInLibrary(library, asset);
  const isStored = await tryDatabase(() => putRecord(asset));
  const list = fallbackAssetList();
  const at = list.findIndex(({ id }) => id === asset.id);
  if (isStored) {
    // Remove the older copy, so that it can't replace this one in a later read.
    if (at >= 0) writeFallbackAssets(list.toSpliced(at, 1));
  } else if (!writeFallbackAssets(at >= 0 ? list.with(at, asset) : [asset, ...list]))
    throw new Failure(assetLibrary.assetStorageWarning);
  notifyAssetLibraryChanged();
}

// ---- Removing

export async function assetDbDelete(id: string): Promise<void> {
  const library = window.rozudovuLibrary;
  if (library) {
    library.setOwner(signedInName());
    const loaded = assetLibrary.assets.find(asset => asset.id === id);
    if (loaded && isSaved(loaded)) await library.remove(id);
    await library.discardPending(id);
    await forgetCopies([id]);
  } else await tryDatabase(() => writeRecords(tx => tx.delete('assets', id)));
  if (fallbackAssetList().some(asset => asset.id === id)) await fallbackAssetDelete(id);
  notifyAssetLibraryChanged();
}

export async function assetDbClear(): Promise<void> {
  if (window.rozudovuLibrary) {
    for (const { id } of [...assetLibrary.assets]) await assetDbDelete(id);
    return;
  }
  await tryDatabase(() => writeRecords(tx => tx.clear('assets')));
  if (fallbackAssetList().length) await fallbackAssetClear();
  notifyAssetLibraryChanged();
}

// ---- The page's list

/** The account and project whose assets are shown. Work that began for another one must stop. */
export const captureScope = () => capture(signedInName, assetProjectId);
export const SWITCHED = '账号或项目已切换，请重新打开资产库';

/** The last finished read: for which account and project, and why it failed. Null if the list hasn't been read yet. */
let lastRead: { scope: ReturnType<typeof captureScope>; failure: string } | null = null;
export const assetListState = (): 'reading' | 'read' | 'failed' =>
  !lastRead?.scope.current() ? 'reading' : lastRead.failure ? 'failed' : 'read';

/** The library gives times as text, this page as numbers. */
const time = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : Date.parse(String(value)) || 0);

function showList(delivered: readonly PageAsset[]): void {
  const user = signedInName();
  const unconfirmed = assetLibrary.assets.filter(asset => asset.pendingUpload && asset.sourceImageOwner === user);
  const list = new Map([...unconfirmed, ...delivered].map(asset => [asset.id, asset]));
  for (const asset of unconfirmed) if (list.get(asset.id) !== asset) releaseFile(asset);
  const loaded = [...list.values()].filter(isLoaded).filter(inProject());
  const times = new Map(loaded.map(asset => [asset, time(asset.createdAt)]));
  assetLibrary.set({ assets: loaded.sort((a, b) => (times.get(b) ?? 0) - (times.get(a) ?? 0)) });
}

/** Goes up with every read and every change. A read that began with an older number is out of date. */
let sequence = 0;

/** Empties the list when the account or project has changed, before the new assets are read. */
export function forgetAssets(): void {
  sequence += 1;
  assetMsg('');
  assetLibrary.set({ assets: [], selectedAssetIds: new Set() });
}

/** The running read, and the one that will follow it. */
let reading: { isCurrent(): boolean; done: Promise<readonly PageAsset[]>; next?: Promise<readonly PageAsset[]> } | null = null;

/** True if a change made by this page has stopped a read or kept one from starting. The list is then read after the change. */
let isReadingDue = false;

/** Reads the list again. Never rejects: errors are shown in the message line. */
export function loadAssets(): Promise<readonly PageAsset[]> {
  isReadingDue = assetLibrary.assetMutationBusy;
  if (isReadingDue) return Promise.resolve(assetLibrary.assets);
  // When the page opens, several features ask at the same time. They share one more read, which starts after the running one and
  // so contains the latest changes.
  if (reading?.isCurrent()) {
    reading.next ??= reading.done.then(loadAssets);
    return reading.next;
  }
  const mine = ++sequence;
  const scope = captureScope();
  const isCurrent = () => !assetLibrary.assetMutationBusy && sequence === mine && scope.current();
  const read: NonNullable<typeof reading> = { isCurrent, done: readList(scope, isCurrent) };
  reading = read;
  void read.done.then(() => {
    if (reading === read) reading = null;
  });
  return read.done;
}

async function readList(scope: ReturnType<typeof captureScope>, isCurrent: () => boolean): Promise<readonly PageAsset[]> {
  try {
    const onUpdate = (assets: PageAsset[]) => isCurrent() && showList(assets);
    // Show the newest assets of a long list before all of it has been read.
    const onFirst = (assets: PageAsset[]) => isCurrent() && !assetLibrary.assets.length && showList(assets);
    const read = await assetDbGetAll({ progressive: true, onFirst, onUpdate });
    if (!isCurrent()) return assetLibrary.assets;
    lastRead = { scope, failure: '' };
    assetLibrary.changed();
    // If `read` has only the local assets, the complete list comes later, through `onUpdate`. Until then, keep the assets of the
    // cloud in view.
    const kept = window.rozudovuLibrary?.isLocal() ? assetLibrary.assets.filter(asset => asset.cloudSaved) : [];
    showList([...kept, ...read]);
    if (assetLibrary.assetStorageWarning) assetMsg(assetLibrary.assetStorageWarning);
  } catch (error) {
    if (!isCurrent()) return assetLibrary.assets;
    lastRead = { scope, failure: messageOf(error, '资产库读取失败') };
    assetMsg(lastRead.failure, true);
    assetLibrary.changed();
  }
  return assetLibrary.assets;
}

// ---- One change at a time

export type Guard = () => void;

/** Runs `action` unless another change is running. `guard` throws if the account or project has changed since the start. */
export async function runAssetMutation<T>(action: (guard: Guard) => Promise<T>): Promise<T | undefined> {
  if (assetLibrary.assetMutationBusy) {
    assetMsg('正在处理素材，请稍候');
    return undefined;
  }
  const scope = captureScope();
  const guard = () => scope.guard(SWITCHED);
  isReadingDue = reading?.isCurrent() ?? false;
  assetLibrary.set({ assetMutationBusy: true });
  sequence += 1;
  try {
    const library = window.rozudovuLibrary;
    return await (library ? library.batch(() => action(guard)) : action(guard));
  } finally {
    assetLibrary.set({ assetMutationBusy: false });
    if (isReadingDue || !scope.current()) void loadAssets();
  }
}

// ---- Changes elsewhere

const RELOAD_AFTER_MS = 100;
let reload: ReturnType<typeof setTimeout> | undefined;

/** A burst of changes reloads the list once. */
function reloadSoon(): void {
  clearTimeout(reload);
  reload = setTimeout(() => void loadAssets().catch(() => undefined), RELOAD_AFTER_MS);
}

export function followAssetChanges(): void {
  window.addEventListener('focus', reloadSoon);
  onPageEvent(window, 'workspace:visibility', ({ active }) => (active ? reloadSoon() : assetLibrary.changed()));
  // What this page changes itself is in its list already.
  onPageEvent(window, 'library-changed', () => assetLibrary.assetMutationBusy || reloadSoon());
  for (const key of [storedKeys.libraryChanged, storedKeys.assetLibraryFallback]) stored(key).onChange(reloadSoon);
}
