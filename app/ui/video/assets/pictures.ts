// Chooses which addresses of a picture this page may load, and in which order. Pictures come from uploads, the local library,
// files just picked, and suppliers, which use many names for the same field. If one address fails, the next is tried.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { isObject } from '../../../rules/records.ts';
import { authState } from '../account/state.ts';
import { currentGenerationProjectId, projectWorkspaceEnabled } from '../project.ts';
import { assetMediaType } from './helpers.ts';
import { assetLibrary } from './state.ts';

const words = (text: string) => text.split(/\s+/);
export const DISPLAY_IMAGE_KEYS = words(`url src preview previewUrl preview_url localPreview local_preview dataUrl data_url
  imageUrl image_url image thumbnailUrl thumbnail_url thumbnail thumb posterUrl poster_url poster coverUrl cover_url cover`);
/** A plain `url` is no cover: it may be the video itself. */
export const COVER_IMAGE_KEYS = words(`coverUrl cover_url cover thumbnailUrl thumbnail_url thumbnail thumb posterUrl poster_url
  poster imageUrl image_url image img photo snapshot still`);

const NO_IMAGE = /\.(?:mp4|webm|mov|m4v|m3u8|mp3|wav|m4a|aac|ogg|flac|opus)(?:[?#]|$)/i;
const LOADABLE = /^(?:data:image\/|blob:|https?:\/\/|\/)/i;
const MAX_LEVEL = 2;

// ---- Addresses in a value

export function mediaUrlStrings(value: unknown): string[] {
  const seen = new Set<object>();
  const search = (part: unknown, level: number): string[] => {
    if (level > MAX_LEVEL) return [];
    if (typeof part === 'string') return [part.trim()];
    if (typeof part !== 'object' || part === null || seen.has(part)) return [];
    seen.add(part);
    if (Array.isArray(part)) return part.flatMap(item => search(item, level + 1));
    const record = part as Record<string, unknown>;
    return DISPLAY_IMAGE_KEYS.filter(key => Object.hasOwn(record, key)).flatMap(key => {
      const field = record[key];
      return typeof field === 'string' ? [field.trim()] : search(field, level + 1);
    });
  };
  return search(value, 0).filter(Boolean);
}

export function isDisplayImageSource(value: unknown): boolean {
  const address = String(value ?? '').trim();
  return LOADABLE.test(address) && !NO_IMAGE.test(address);
}

/** The address in a form that the page can load. Pictures of other hosts are loaded through the cloud. */
function loadableAddress(address: string): string {
  if (/^(?:data:image\/|blob:)/i.test(address)) return address;
  const text = address.startsWith('//') ? `https:${address}` : address;
  if (!URL.canParse(text, location.href)) return '';
  const url = new URL(text, location.href);
  if (url.origin === location.origin) return url.href;
  if (url.protocol !== 'https:') return '';
  const relay = new URL('/api/derodo-download', location.origin);
  for (const [name, part] of Object.entries({ url: url.href, media: 'image', inline: '1' })) relay.searchParams.set(name, part);
  return relay.href;
}

export function displayImageSources(value: unknown): string[] {
  const found = [referenceLibraryPreviewUrl(value, 'image'), ...mediaUrlStrings(value)].filter(isDisplayImageSource);
  // A blob address works only until the page is closed, so other addresses are tried first.
  const inMemory = (address: string) => /^blob:/i.test(address);
  const ordered = [...found.filter(address => !inMemory(address)), ...found.filter(inMemory)];
  return [...new Set(ordered.map(loadableAddress))].filter(Boolean);
}

export const safeImageUrl = (value: unknown): string => displayImageSources(value)[0] ?? '';

export function coverImageValues(value: unknown): unknown {
  if (!isObject(value)) return value;
  const keys = COVER_IMAGE_KEYS.filter(key => Object.hasOwn(value, key));
  return keys.length ? keys.map(key => value[key]) : value;
}

export const safeCoverImageUrl = (value: unknown): string => safeImageUrl(coverImageValues(value));

/**
 * Returns the address of a reference's copy in the library, because the published upload expires. The copy must belong to this
 * account and project, and have the version that the reference names: a newer version would show a picture that was never sent.
 */
export function referenceLibraryPreviewUrl(item: unknown, type: 'image' | 'audio' | 'video' = 'image'): string {
  const user = authState.authenticated ? authState.user?.username : '';
  if (!isObject(item) || !item.assetId || !user || item.originalFile) return '';
  const asset = assetLibrary.assets.find(({ id }) => id === item.assetId);
  if (!asset || !(asset.localSaved || asset.cloudSaved) || asset.mediaMissing || asset.pendingUpload) return '';
  if (asset.sourceImageOwner !== user || (item.sourceImageOwner && item.sourceImageOwner !== user)) return '';
  if (projectWorkspaceEnabled() && asset.projectId !== currentGenerationProjectId()) return '';
  if (assetMediaType(asset) !== type) return '';
  const source = item.librarySourceUrl || (asset.version === 1 ? asset.dataUrl : '');
  if (typeof source !== 'string' || !URL.canParse(source, location.href)) return '';
  const url = new URL(source, location.href);
  const named = resourceOf(url, location.origin);
  const exact = named?.kind === 'libraryAsset' && named.id === asset.id && !url.username && !url.password;
  return exact && /^[1-9]\d*$/.test(url.searchParams.get('version') ?? '') ? url.href : '';
}

// ---- Elements that try the next address when one fails

const FAILED = 'media-load-failed';
const posterFrame = (element: Element) => element.closest('.history-thumb-ready, .task-preview-button');
const markPoster = (element: Element, shown: boolean) => posterFrame(element)?.classList.toggle('has-poster', shown);

/** A new binding ends the old one. With both active, each would replace the other's pictures. */
const bindings = new WeakMap<Element, AbortController>();
function newBinding(element: Element): AbortSignal {
  bindings.get(element)?.abort();
  const binding = new AbortController();
  bindings.set(element, binding);
  return binding.signal;
}

export function bindImageFallback(element: HTMLImageElement | null | undefined, value: unknown): void {
  if (!element) return;
  const signal = newBinding(element);
  const sources = displayImageSources(value);
  if (!sources.length) {
    element.classList.add(FAILED);
    markPoster(element, false);
    return;
  }
  let at = sources.findIndex(source => source === element.currentSrc || source === element.getAttribute('src'));

  const show = (index: number) => {
    at = index;
    element.classList.remove(FAILED);
    element.src = sources[index] ?? '';
  };
  const failed = () => {
    const next = sources.findIndex((source, index) => index > at && source !== element.src);
    if (next >= 0) return show(next);
    element.classList.add(FAILED);
    markPoster(element, false);
    const text = posterFrame(element)?.querySelector('.history-thumb-fallback, .task-thumb-fallback');
    if (text) text.textContent = '预览封面加载失败';
  };
  element.addEventListener('load', () => markPoster(element, true), { signal });
  element.addEventListener('error', failed, { signal });
  if (at < 0) show(0);
  else if (element.complete && element.naturalWidth) markPoster(element, true);
  else if (element.complete) failed();
}

export function bindCoverImageFallback(element: HTMLElement | null | undefined, value: unknown): void {
  if (!element || value === null || value === undefined) return;
  const covers = coverImageValues(value);
  if (!(element instanceof HTMLVideoElement)) {
    if (element instanceof HTMLImageElement) bindImageFallback(element, covers);
    return;
  }
  const signal = newBinding(element);
  const sources = displayImageSources(covers);
  // A video element doesn't tell whether its poster loaded, so an image element loads the same address to find out.
  const attempt = (index: number): void => {
    const source = sources[index];
    markPoster(element, Boolean(source));
    if (!source) {
      element.removeAttribute('poster');
      return;
    }
    element.poster = source;
    const probe = new Image();
    probe.addEventListener('error', () => attempt(index + 1), { signal });
    probe.src = source;
  };
  attempt(0);
}
