// Removes the selected assets or a whole tab from the library, after asking the user. Assets whose removal the library didn't
// confirm stay in the list and selected, so that the user can try again.
import { type Failure, messageOf } from '../../../rules/failure.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { assetLibraryFilter, fallbackAssetList, isSaved, writeFallbackAssets } from './helpers.ts';
import { MEDIA_TYPE_LABELS } from './import.ts';
import { assetLibrary, type PageAsset } from './state.ts';
import { assetDbDelete, assetMsg, forgetCopies, type Guard, libraryTypeAssets, releaseFile, runAssetMutation } from './store.ts';

type Labelled = keyof typeof MEDIA_TYPE_LABELS;

/** The words for the removal. Local files stay on the disk, so they are only taken out of the library (移出), not deleted. */
export function removalWords(selected: boolean): string {
  const { mediaType } = assetLibraryFilter();
  const verb = window.rozudovuLibrary?.isLocal() ? '移出' : '删除';
  // For selected assets in a local library this gives 移出选中 and the type's label; a type without a
  // label adds nothing.
  return `${verb}${selected ? '选中' : '全部'}${MEDIA_TYPE_LABELS[mediaType as Labelled] ?? ''}`;
}

/** While a filter hides assets, "remove all" isn't possible: it would remove the hidden ones too. */
export function isFiltered(): boolean {
  const { query, initial } = assetLibraryFilter();
  return Boolean(query) || initial !== 'all';
}

/**
 * Drops the assets from the page only; the callers have removed the stored records by then.
 */
function forget(assets: readonly PageAsset[]): void {
  const ids = new Set(assets.map(({ id }) => id));
  for (const asset of assets) releaseFile(asset);
  assetLibrary.set({ assets: assetLibrary.assets.filter(({ id }) => !ids.has(id)) });
  for (const id of ids) assetLibrary.selectedAssetIds.delete(id);
}

export async function deleteAssetBatch(guard: Guard, selection: ReadonlySet<string>): Promise<void> {
  const tab = libraryTypeAssets();
  // Without a selection this takes the whole tab, or nothing under a filter. The list is fixed
  // before the dialog, so the count shown there is the number of assets that will be tried.
  const assets = selection.size ? tab.filter(({ id }) => selection.has(id)) : isFiltered() ? [] : tab;
  if (!assets.length) return;
  const words = removalWords(selection.size > 0);
  const agreed = await siteConfirm({
    variant: 'danger',
    title: `${words}？`,
    description: `共 ${assets.length} 份。`,
    note: window.rozudovuLibrary?.isLocal() ? '本地原文件仍可在“作品中心”中查看或移入回收站。' : undefined,
    confirmText: words,
  });
  // The dialog can stay open for long. If the account or project changes meanwhile, the guard
  // throws and nothing is removed.
  guard();
  if (!agreed) return;
  assetMsg(`正在检查并移除 ${assets.length} 份素材…`);
  if (window.rozudovuLibrary) await removeFromLibrary(guard, assets);
  else await removeFromPage(guard, assets, selection.size > 0);
}

/**
 * Sends only the saved assets to the library. On success the unsaved ones count as removed too; on
 * failure, only the ids that the error lists do. With three saved assets and one unsaved, an error
 * that lists two leaves one of each in the list.
 */
async function removeFromLibrary(guard: Guard, assets: readonly PageAsset[]): Promise<void> {
  const library = window.rozudovuLibrary;
  if (!library) return;
  const [saved, unsaved] = [assets.filter(isSaved), assets.filter(asset => !isSaved(asset))].map(list =>
    list.map(({ id }) => id),
  );
  let failure: unknown;
  let confirmed: string[];
  try {
    const { deleted } = await library.removeMany(saved ?? []);
    confirmed = [...deleted, ...(unsaved ?? [])];
  } catch (error) {
    failure = error;
    confirmed = (error as Failure & { deleted?: string[] }).deleted ?? [];
  }
  guard();
  // An upload that can't be discarded doesn't keep the others from being discarded or the removal
  // from being finished.
  await Promise.allSettled(confirmed.map(id => library.discardPending(id)));
  guard();
  await forgetCopies(confirmed);
  const gone = new Set(confirmed);
  const fallback = fallbackAssetList();
  if (fallback.some(({ id }) => gone.has(id))) writeFallbackAssets(fallback.filter(({ id }) => !gone.has(id)));
  forget(assets.filter(({ id }) => gone.has(id)));
  const kept = gone.size && library.isLocal() ? '；原文件保留，可在“作品中心”中查看或移入回收站' : '';
  const reason = failure ? `；${messageOf(failure)}` : '';
  assetMsg(`已从资产库移除 ${gone.size} 份素材${kept}${reason}`, Boolean(failure));
}

/**
 * Removes one asset at a time and takes it off the list at once. If a deletion throws, the assets
 * before it are gone and the rest stay listed and selected.
 */
async function removeFromPage(guard: Guard, assets: readonly PageAsset[], selected: boolean): Promise<void> {
  for (const asset of assets) {
    await assetDbDelete(asset.id);
    guard();
    forget([asset]);
  }
  const local = assets.filter(({ localSaved }) => localSaved).length;
  const kept = local ? `；${local} 份旧本地素材的原文件保留` : '';
  assetMsg(`已从资产库移除${selected ? '选中' : '全部'}素材 ${assets.length} 份${kept}`);
}

export function deleteSelectedAssets(): Promise<void> {
  // Copies the selection, because `forget` deletes ids from the live set while the batch is still
  // running.
  const selection = new Set(assetLibrary.selectedAssetIds);
  return runAssetMutation(guard => deleteAssetBatch(guard, selection));
}
