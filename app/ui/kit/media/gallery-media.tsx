// Shows many generated images without reading every one in full. Images near the view get small previews, which are stored for up
// to a day. Only the last few full images stay in memory. A reset to another owner removes the old owner's images from memory.
import { render } from 'preact';
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { databases, recordKeys } from '../../../rules/databases.ts';
import { deadline } from '../../../rules/deadline.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { pool } from '../../../rules/queue.ts';
import { BlobCache } from '../blob-cache.ts';
import { database } from '../database.ts';
import { Button } from '../design/button.tsx';
import { withUserMessage } from '../request.ts';
import { shrink } from './picture.ts';

const MIB = 1024 * 1024;
const READS_AT_ONCE = 3;
const READ_MS = 60_000;
const PREVIEW = { maxSide: 420, type: 'image/webp', quality: 0.8 } as const;
const PREVIEW_ANSWER_BYTES = 2 * MIB;
const PREVIEW_KEPT_MS = 24 * 3_600_000;
const MARGIN = '120px';
/** How many cards load at the same time. The others wait. A waiting card that leaves the view isn't loaded. */
const CARDS_AT_ONCE = 12;

export interface GalleryImage {
  dataUrl?: string;
  remoteDataUrl?: string;
  name?: string;
  localSaved?: boolean;
  expiresAt?: number | string;
}

interface GalleryMediaOptions<Image> {
  /** Runs before a full image is read; the image that it gives is read instead. */
  prepareOriginal?(image: Image): Promise<Image>;
  /** The address of a smaller rendition; empty when there is none. */
  thumbnailSource?(image: Image): string;
}

export interface GalleryMedia<Image> {
  /** Fills an empty container; its preview loads when it comes near the view. */
  mount(container: PreviewContainer, image: Image): void;
  unmount(node: Node): void;
  original(image: Image, options?: { priority?: boolean; previewOnly?: boolean }): Promise<Blob>;
  /** An address of the preview, valid until the next reset. */
  thumbnail(image: Image): Promise<string>;
  reset(owner?: string): void;
  beginRender(): void;
  /** The preview's address if it is loaded already, else empty. */
  preview(image: Image): string;
}

export type PreviewContainer = HTMLElement & { loadThumbnail?(): Promise<void> };

/** When the image expires, in milliseconds since 1970. NaN if the image has no valid time. */
export const expiryOf = ({ expiresAt }: GalleryImage): number =>
  typeof expiresAt === 'number' ? expiresAt : Date.parse(expiresAt ?? '');

/** The cloud's smaller rendition of a job's image; empty for any other address. */
export function jobPreviewSource(address = ''): string {
  if (resourceOf(address, location.origin)?.kind !== 'jobImage') return '';
  const url = new URL(address, location.origin);
  url.searchParams.set('preview', '1');
  return url.pathname + url.search;
}

// ---- Previews on the disk

interface GalleryPreviewRecord {
  key: string;
  blob: Blob;
  until: number;
}

const store = database<{ previews: GalleryPreviewRecord }>(databases.imagePreviews, { keepOpen: true });
/** When the next stored preview expires. Before that, a write needn't look for expired ones. */
let nextPreviewExpiry = 0;

async function storedPreview(key: string): Promise<Blob | undefined> {
  const record = await store.run(['previews'], 'readonly', tx => tx.get('previews', key)).catch(() => undefined);
  return record && record.until > Date.now() ? record.blob : undefined;
}

const storePreview = (record: GalleryPreviewRecord): Promise<void> =>
  store.run(['previews'], 'readwrite', async tx => {
    await tx.put('previews', record);
    const now = Date.now();
    nextPreviewExpiry = Math.min(nextPreviewExpiry, record.until);
    if (nextPreviewExpiry > now) return;
    nextPreviewExpiry = Infinity;
    for (const { key, until } of await tx.all('previews')) {
      if (until <= now) await tx.delete('previews', key);
      else nextPreviewExpiry = Math.min(nextPreviewExpiry, until);
    }
  });

// ---- Reading

async function readImage(address: string, maxBytes: number, signal: AbortSignal): Promise<Blob> {
  const limit = deadline(signal, { totalMs: READ_MS, total: () => new Failure('图片加载失败') });
  try {
    const reply = await limit.wait(() => fetch(address, { credentials: 'same-origin', signal: limit.signal }));
    if (!reply.ok || Number(reply.headers.get('content-length')) > maxBytes) {
      void reply.body?.cancel().catch(() => undefined);
      if (reply.ok) throw new Failure('等待本地原图保存');
      throw new Failure(reply.status === 410 ? '图片已到期，请到“作品中心”查看' : '图片加载失败');
    }
    const bytes = await limit.wait(() => reply.blob());
    if (!bytes.type.startsWith('image/')) throw new Failure('返回内容不是图片');
    // Decode the image before it reaches a cache, so that a damaged one isn't kept.
    const decoded = await createImageBitmap(bytes).catch(cause => Promise.reject(new Failure('图片加载失败', { cause })));
    decoded.close();
    return bytes;
  } catch (error) {
    throw withUserMessage(error);
  } finally {
    limit.close();
  }
}

/** `root` is the list that scrolls; null is the window. */
export function createImageGalleryMedia<Image extends GalleryImage>(
  root: Element | null,
  { prepareOriginal, thumbnailSource }: GalleryMediaOptions<Image> = {},
): GalleryMedia<Image> {
  let owner = '';
  let epoch = 0;
  const reads = pool(READS_AT_ONCE);
  const originals = new BlobCache({ maxEntries: 4, maxSize: 48 * MIB, keepsOversized: true });
  const previews = new BlobCache<string>({ maxEntries: Infinity, onDrop: address => URL.revokeObjectURL(address) });
  const keyOf = (image: Image) => recordKeys.imagePreview(owner, image.remoteDataUrl || image.dataUrl || '');

  const original: GalleryMedia<Image>['original'] = (image, { priority = false, previewOnly = false } = {}) =>
    originals.load(keyOf(image), async signal => {
      const leave = await reads.enter(signal, { first: priority });
      try {
        const source = prepareOriginal && !previewOnly ? await prepareOriginal(image) : image;
        // The server may ignore the request for a preview. Refuse a full image: `prepareOriginal` must run before it is read.
        const maxBytes = previewOnly && prepareOriginal ? PREVIEW_ANSWER_BYTES : Infinity;
        return await readImage(source.dataUrl ?? '', maxBytes, signal);
      } finally {
        leave();
      }
    });

  async function previewBytes(image: Image, signal: AbortSignal): Promise<Blob> {
    const source = thumbnailSource?.(image);
    if (!source) return original(image);
    try {
      return await original({ ...image, dataUrl: source, remoteDataUrl: source }, { previewOnly: true });
    } catch (error) {
      if (signal.aborted || !prepareOriginal) throw error;
      return original(image);
    }
  }

  function thumbnail(image: Image): Promise<string> {
    const key = keyOf(image);
    return previews.load(key, async signal => {
      const stored = await storedPreview(key);
      signal.throwIfAborted();
      if (stored) return URL.createObjectURL(stored);
      const blob = await shrink(await previewBytes(image, signal), PREVIEW);
      if (!blob) throw new Failure('预览生成失败');
      signal.throwIfAborted();
      const until = Math.min(Date.now() + PREVIEW_KEPT_MS, (!image.localSaved && expiryOf(image)) || Infinity);
      if (until > Date.now()) storePreview({ key, blob, until }).catch(() => undefined);
      return URL.createObjectURL(blob);
    });
  }

  // ---- Cards

  /** The cards near the view whose preview hasn't begun to load. */
  const near = new Set<PreviewContainer>();
  let loading = 0;
  const watch = new IntersectionObserver(
    changes => {
      for (const { target, isIntersecting } of changes) {
        if (isIntersecting) near.add(target as PreviewContainer);
        else near.delete(target as PreviewContainer);
      }
      loadNear();
    },
    { root, rootMargin: MARGIN },
  );

  function forget(container: Element): void {
    watch.unobserve(container);
    near.delete(container as PreviewContainer);
  }

  function loadNear(): void {
    for (const container of near) {
      if (loading >= CARDS_AT_ONCE) return;
      forget(container);
      loading += 1;
      void Promise.resolve(container.loadThumbnail?.()).finally(() => {
        loading -= 1;
        loadNear();
      });
    }
  }

  function mount(container: PreviewContainer, image: Image): void {
    const picture = Object.assign(new Image(), { alt: image.name || '生成图片', decoding: 'async', hidden: true });
    const label = Object.assign(document.createElement('span'), { className: 'preview-status' });
    const mounted = epoch;
    const isShown = () => container.isConnected && epoch === mounted;
    let running = false;

    const load = async () => {
      if (running) return;
      running = true;
      render('正在加载预览…', label);
      container.dataset.state = 'loading';
      try {
        const address = await thumbnail(image);
        if (!isShown()) return;
        picture.src = address;
        await picture.decode();
        if (!isShown()) return;
        picture.hidden = false;
        container.dataset.state = 'ready';
        label.remove();
      } catch (error) {
        if (!isShown()) return;
        container.dataset.state = 'error';
        const reload = (event: Event) => {
          event.stopPropagation();
          void load();
        };
        const again = (
          <Button size="s" title={messageOf(error)} onClick={reload}>
            重新加载
          </Button>
        );
        render(['预览暂未加载', again], label);
      } finally {
        running = false;
      }
    };

    render('正在加载预览…', label);
    container.append(picture, label);
    container.loadThumbnail = load;
    watch.observe(container);
  }

  function beginRender(): void {
    watch.disconnect();
    near.clear();
  }

  return {
    mount,
    unmount(node) {
      if (!(node instanceof Element)) return;
      for (const container of [node, ...node.querySelectorAll('.result-artwork')]) forget(container);
    },
    original,
    thumbnail,
    reset(next = '') {
      if (next === owner) return;
      owner = next;
      epoch += 1;
      beginRender();
      const changed = new Failure('图片所属账号已变化');
      previews.clear(changed);
      originals.clear(changed);
    },
    beginRender,
    preview: image => previews.get(keyOf(image)) ?? '',
  };
}
