// What downloads, the account's history and the batch runner offer the rest of the page.
import { isObject, stringOf } from '../../rules/records.ts';
import { Failure } from '../../rules/failure.ts';
import { type AssetMediaType, assetMediaType, isReferenceLibraryAsset } from './assets/helpers.ts';
import { type PageAsset, state } from './state.ts';
import { currentGenerationProjectId, projectWorkspaceEnabled } from './tasks/order.ts';
import type { AutomationReferences, ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from './tasks/record.ts';

// ---- Covers in answers of any form

const COVER_KEYS =
  `coverUrl cover_url thumbnailUrl thumbnail_url thumbnail thumb posterUrl poster_url poster imageUrl image_url image
  img photo snapshot still`.split(/\s+/);
const COVER_KEY = /image|img|thumbnail|thumb|poster|cover|photo|snapshot|still/i;
const NOT_COVER_KEY = /audio|voice|sound|music|video|movie|stream|playback/i;
const NOT_IMAGE = /\.(?:mp4|webm|mov|m4v|m3u8|mp3|wav|m4a|aac|ogg|flac|opus)$/i;
const IMAGE = /\.(?:png|jpe?g|gif|webp|avif|bmp)$/i;

function historyImageValue(value: unknown, key: string): string {
  const address = typeof value === 'string' ? value.trim() : '';
  if (!/^(?:https?:\/\/|\/|data:image\/|blob:)/i.test(address) || NOT_COVER_KEY.test(key)) return '';
  const path = address.replace(/[?#].*$/s, '');
  return !NOT_IMAGE.test(path) && (COVER_KEY.test(key) || IMAGE.test(path)) ? address : '';
}

/** The first cover or thumbnail address in a value and in everything nested in it. */
export function historyFindImageUrl(value: unknown, key: string, seen = new Set<object>()): string {
  const own = historyImageValue(value, key);
  if (own || typeof value !== 'object' || value === null || seen.has(value)) return own;
  seen.add(value);
  const record = value as Record<string, unknown>;
  for (const name of [...COVER_KEYS, ...Object.keys(record).filter(name => COVER_KEY.test(name))]) {
    const found = historyFindImageUrl(record[name], name, seen);
    if (found) return found;
  }
  return '';
}

// ---- The references that a batch shot was reviewed with

/** Only the images that the shot's bindings name and its lists allow, in the order of the bindings. */
export function filterAutomationImages(
  images: readonly ReferenceImageItem[],
  references: AutomationReferences | null | undefined,
  readyOnly = true,
): ReferenceImageItem[] {
  if (!references?.contextId) return [];
  const ids = (list: readonly unknown[]) => [...new Set(list.map(id => stringOf(id).trim()).filter(Boolean))];
  const bound = ids(
    (references.bindings ?? [])
      .filter(isObject)
      .map(({ type, assetId }) => (type === 'audio' || type === 'video' ? '' : assetId)),
  );
  const allowed = Array.isArray(references.allowedAssetIds) ? ids(references.allowedAssetIds) : bound;
  return bound.flatMap(id => {
    const image = images.find(
      item => item.assetId === id && item.automationContextId === references.contextId && (!readyOnly || item.status === 'ok'),
    );
    return image && allowed.includes(id) ? [image] : [];
  });
}

/** The clips that the shot's bindings name and its list allows, in the order of the bindings. */
export function filterAutomationMedia(
  media: readonly ReferenceMediaItem[],
  references: AutomationReferences | null | undefined,
): ReferenceMediaItem[] {
  const bound = new Set((references?.bindings ?? []).map(({ assetId }) => stringOf(assetId).trim()));
  return [...bound].flatMap(id => {
    const clip = media.find(item => item.assetId === id && item.automationContextId === references?.contextId);
    return clip && references?.allowedMediaAssetIds?.includes(id) ? [clip] : [];
  });
}

// ---- When a batch shot may be sent. Only the batch runner releases one; on a page without it a shot stays in line.

export const automationSubmissionDelay = (task: VideoTaskRecord): number =>
  task.automationReferences ? Number.POSITIVE_INFINITY : 0;

/** The last check of a shot against the references that it was reviewed with. */
export function prepareAutomationTask(task: VideoTaskRecord): void {
  if (task.automationReferences) throw new Failure('镜头引用快照缺失，已阻止提交');
}

/** Spaces the requests of batch shots. `send` must start its request in the turn in which it is called. */
export const waitForAutomationRequestTurn = <T>(_task: VideoTaskRecord, send: () => Promise<T>): Promise<T> => send();

// ---- Library assets as references: the asset library replaces these

/** Finds assets that the prompt names and takes them as references. */
export function schedulePromptAssetScan(_delay?: number): void {}

interface AttachOptions {
  isCurrent?: () => boolean;
  renderFn?: () => void;
}
export function attachSavedPromptAssets(_assets: readonly PageAsset[], _options?: AttachOptions): void {}
export async function uploadAssetsToMediaList(_assets: readonly PageAsset[], _options?: AttachOptions): Promise<unknown> {
  return undefined;
}

/** The loaded assets of one kind that may be references in the open project. */
export const libraryTypeAssets = (type: AssetMediaType): PageAsset[] =>
  state.assets.filter(
    asset =>
      isReferenceLibraryAsset(asset) &&
      assetMediaType(asset) === type &&
      (!projectWorkspaceEnabled() || (Boolean(asset.projectId) && asset.projectId === currentGenerationProjectId())),
  );

/** Gives a clip its poster. */
export function primeVideoThumbnail(
  video: HTMLVideoElement | null | undefined,
  { readyClass, errorClass }: { readyClass: string; errorClass: string },
): void {
  if (!video?.dataset.thumbnailSrc) return;
  const mark = (shown: boolean) => {
    video.classList.toggle(readyClass, shown);
    video.classList.toggle(errorClass, !shown);
  };
  video.onloadeddata = () => mark(true);
  video.onerror = () => mark(false);
  video.preload = 'metadata';
  video.src = `${video.dataset.thumbnailSrc}#t=0.1`;
}

// ---- The edit dialog draws its own references

export function renderEditImages(): void {}

// ---- What the page calls at its start, and whose feature it doesn't have yet

export function bindAssetLibraryUi(): void {}
export function bindEditPromptUi(): void {}
export function bindDownloadUi(): void {}
export function bindUserVideoHistoryUi(): void {}
export function renderAssetLibrary(): void {}
export function syncUserApiKeyOwner(): void {}
export async function loadApiKeyStatus(): Promise<void> {}
