// Library assets as references of a prompt. An asset becomes a reference when the prompt contains its name. Saved assets are used
// by their address in the library, without an upload. Others are uploaded like any picked file.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { messageOf } from '../../../rules/failure.ts';
import { isId } from '../../../rules/records.ts';
import { capture } from '../../kit/scope.ts';
import { signedInName } from '../account/state.ts';
import { assetToFile } from '../assets/asset-file.ts';
import { assetMediaType, fileStem, isReferenceLibraryAsset, isSaved } from '../assets/helpers.ts';
import { assetLibrary, type PageAsset } from '../assets/state.ts';
import { assetDbGetAll, assetProjectId } from '../assets/store.ts';
import { uid } from '../ids.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import { api } from '../request.ts';
import { setStatus } from '../status-line.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { type ImageUploadOptions, uploadFiles, uploadFilesToImageList } from './image-uploads.ts';
import { exportPrompt } from './prompt-text.ts';
import { composer } from './state.ts';

interface ReferenceOptions {
  /** Returns false once the references are no longer wanted. */
  isCurrent?: () => boolean;
  /** Lists to fill instead of the composer's. */
  targetImages?: ReferenceImageItem[];
  targetMedia?: ReferenceMediaItem[];
  /** Called instead of the composer's own drawing. */
  renderFn?: () => void;
  /** The batch that the references belong to. In a batch, an asset is recognised only by its id, not by its name. */
  automationContextId?: string;
  signal?: AbortSignal;
}

type Clip = ReferenceMediaItem['type'];
const clipTypeOf = (asset: PageAsset): Clip | '' => {
  const type = assetMediaType(asset);
  return type === 'image' ? '' : type;
};

const redraw = () => composer.changed();

const inProject = (asset: PageAsset) => !projectWorkspaceEnabled() || asset.projectId === assetProjectId();

function isPresent(asset: PageAsset, options: ReferenceOptions): boolean {
  const type = clipTypeOf(asset);
  const { targetImages = composer.images, targetMedia = composer.referenceMedia, automationContextId } = options;
  const list: readonly (ReferenceImageItem | ReferenceMediaItem)[] = type
    ? targetMedia.filter(item => item.type === type)
    : targetImages;
  return list.some(item => item.assetId === asset.id || (!automationContextId && item.name === asset.name));
}

// ---- Saved assets, by their address

/** Returns the asset's address if it points into the library, and an empty text otherwise. */
function libraryAddress(asset: PageAsset): string {
  const address = asset.dataUrl || asset.url || '';
  if (!URL.canParse(address, location.href)) return '';
  const url = new URL(address, location.href);
  const resource = resourceOf(url, location.origin);
  return resource?.kind === 'libraryAsset' && isId(resource.id) && !url.username && !url.password ? url.href : '';
}

/** Adds saved assets as references, without downloading or uploading them. */
export function attachSavedPromptAssets(assets: readonly PageAsset[], options: ReferenceOptions = {}): void {
  const {
    targetImages = composer.images,
    targetMedia = composer.referenceMedia,
    automationContextId = '',
    renderFn = redraw,
  } = options;
  const added = { images: false, media: false };
  for (const asset of assets) {
    if (!isReferenceLibraryAsset(asset) || !inProject(asset) || !isSaved(asset) || asset.pendingUpload || asset.mediaMissing)
      continue;
    const url = libraryAddress(asset);
    if (!url || isPresent(asset, options)) continue;
    const item = {
      id: uid(),
      assetId: asset.id,
      name: asset.name,
      originalName: asset.originalName || asset.name,
      automationContextId,
      url,
      preview: url,
      librarySourceUrl: url,
      sourceImageOwner: signedInName(),
      status: 'ok',
      libraryReference: true,
    } as const;
    const type = clipTypeOf(asset);
    if (type) {
      const mimeType = asset.mimeType || (type === 'video' ? 'video/mp4' : 'audio/mpeg');
      targetMedia.push({ ...item, type, mimeType });
    } else targetImages.push(item);
    added[type ? 'media' : 'images'] = true;
  }
  if (added.images || added.media) renderFn();
}

// ---- Other assets, by upload

const filesOf = (assets: readonly PageAsset[], signal?: AbortSignal) =>
  Promise.all(assets.map(asset => assetToFile(asset, { signal })));
const always = () => true;

export async function uploadAssetsToImageList(assets: readonly PageAsset[], options: ReferenceOptions = {}): Promise<void> {
  const { isCurrent = always, targetImages, renderFn = redraw, signal, automationContextId } = options;
  const wanted = assets.filter(asset => !clipTypeOf(asset) && !isPresent(asset, options));
  if (!isCurrent() || !wanted.length) return;
  const files = await filesOf(wanted, signal);
  if (!isCurrent()) return;
  const upload: ImageUploadOptions = {
    isCurrent,
    signal,
    automationContextId,
    displayNames: wanted.map(({ name }) => name),
    assetIds: wanted.map(({ id }) => id),
    librarySources: wanted.map(({ dataUrl }) => dataUrl ?? ''),
  };
  await (targetImages ? uploadFilesToImageList(files, targetImages, renderFn, upload) : uploadFiles(files, upload));
}

async function uploadClip(item: ReferenceMediaItem, file: File, signal?: AbortSignal): Promise<Partial<ReferenceMediaItem>> {
  const form = new FormData();
  form.append('file', file, file.name || `${item.name}.mp3`);
  form.append('originalName', item.originalName ?? '');
  form.append('mediaType', item.type);
  const { media } = await api<{ media: Partial<ReferenceMediaItem> }>('/api/upload-media', {
    method: 'POST',
    body: form,
    signal,
  });
  return media;
}

export async function uploadAssetsToMediaList(
  assets: readonly PageAsset[],
  options: ReferenceOptions = {},
): Promise<{ total: number; success: number; failed: number }> {
  const { isCurrent = always, targetMedia, automationContextId = '', renderFn, signal } = options;
  const list = () => targetMedia ?? composer.referenceMedia;
  const project = capture(signedInName, assetProjectId);
  // Typing makes `isCurrent` false, but an upload into the composer must continue.
  const isWanted = () => (targetMedia ? isCurrent() : project.current());
  const wanted = assets.flatMap(asset => {
    const type = clipTypeOf(asset);
    return type && !isPresent(asset, options) ? [{ asset, type }] : [];
  });
  const total = wanted.length;
  if (!total || !isCurrent()) return { total: 0, success: 0, failed: 0 };
  const files = await filesOf(
    wanted.map(({ asset }) => asset),
    signal,
  );
  if (!isCurrent()) return { total, success: 0, failed: total };

  const added = wanted.map(
    ({ asset, type }, index): ReferenceMediaItem => ({
      id: uid(),
      assetId: asset.id,
      librarySourceUrl: asset.dataUrl ?? '',
      sourceImageOwner: signedInName(),
      automationContextId,
      type,
      name: asset.name,
      originalName: asset.originalName || asset.name,
      mimeType: files[index]?.type || asset.mimeType || 'audio/mpeg',
      status: 'uploading',
      url: '',
      preview: '',
      originalFile: files[index],
    }),
  );
  list().push(...added);
  renderFn?.();
  // Opening a draft again creates new objects, so find the clip by its id.
  const find = (item: ReferenceMediaItem) => list().find(({ id }) => id === item.id) ?? item;
  const counts = { total, success: 0, failed: 0 };
  await Promise.all(
    added.map(async item => {
      const { id, assetId, type, name, originalName } = item;
      try {
        const media = await uploadClip(item, item.originalFile as File, signal);
        if (!isWanted()) return;
        Object.assign(find(item), media, { id, assetId, automationContextId, type, name, originalName, status: 'ok', error: '' });
        counts.success += 1;
      } catch (error) {
        if (!isWanted()) return;
        Object.assign(find(item), { status: 'failed', error: messageOf(error, '上传失败') });
        counts.failed += 1;
      }
    }),
  );
  if (isWanted()) renderFn?.();
  return counts;
}

// ---- Names in the prompt

const SCAN_AFTER_MS = 150;

/** Goes up with every new or cancelled scan. A scan with a lower number is out of date. */
let scan = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

export function cancelPromptAssetScan(): number {
  clearTimeout(timer);
  return ++scan;
}

/** Looks for names of assets in the prompt when the user pauses. A newer call replaces the previous one. */
export function schedulePromptAssetScan(delay = SCAN_AFTER_MS): void {
  // While a batch shows a shot in the composer, the shot keeps the references that it was reviewed with.
  if (composer.batchComposerDraft) return;
  const mine = cancelPromptAssetScan();
  timer = setTimeout(() => {
    if (scan === mine) autoUploadAssetsFromPrompt(mine).catch(() => undefined);
  }, delay);
}

const nameOf = (asset: PageAsset) => asset.name || fileStem(asset.originalName ?? '') || '资产';

/** Whether the upload of any of these assets has failed. Its error must then stay on the status line. */
const hasFailed = (assets: readonly PageAsset[]): boolean =>
  [...composer.images, ...composer.referenceMedia].some(
    ({ status, assetId }) => status === 'failed' && assets.some(({ id }) => id === assetId),
  );

export async function autoUploadAssetsFromPrompt(generation = scan): Promise<PageAsset[]> {
  const scope = capture(signedInName, assetProjectId);
  const isCurrent = () => !composer.batchComposerDraft && scan === generation && scope.current();
  if (!isCurrent()) return [];
  if (!assetLibrary.assets.length) {
    const read = await assetDbGetAll().catch(() => []);
    if (!isCurrent()) return [];
    assetLibrary.set({ assets: read });
  }
  const prompt = assetLibrary.assets.length ? exportPrompt() : '';
  if (!prompt) return [];
  const named = assetLibrary.assets.filter(
    asset => isReferenceLibraryAsset(asset) && inProject(asset) && asset.name && prompt.includes(asset.name),
  );
  attachSavedPromptAssets(named);
  const missing = named.filter(asset => !isPresent(asset, {}));
  if (!missing.length) {
    if (named.length && !hasFailed(named)) setStatus(`已从资产库关联 ${named.length} 个参考素材`);
    return named;
  }
  await uploadAssetsToImageList(missing, { isCurrent });
  await uploadAssetsToMediaList(missing, { isCurrent, renderFn: redraw });
  if (!isCurrent()) return [];
  if (!hasFailed(missing)) setStatus(`已从资产库自动上传：${missing.map(nameOf).join('、')}`);
  return named;
}
