// Small copies of library pictures, so that a grid of a thousand doesn't read a thousand originals. Only pictures near the view
// are read, three at a time. The copies are stored on the disk for the next time.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { databases, recordKeys } from '../../../rules/databases.ts';
import { deadline } from '../../../rules/deadline.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { pool, shared } from '../../../rules/queue.ts';
import { isId } from '../../../rules/records.ts';
import { database } from '../../kit/database.ts';
import { shrink } from '../../kit/media/picture.ts';
import { signedInName } from '../account/state.ts';
import type { PageAsset } from './state.ts';

/** Enough for a large project. `bytes` applies only to the disk. */
const CACHE_LIMITS = { previews: 1200, bytes: 20 * 1024 * 1024 };
const READS_AT_ONCE = 3;
const READ_MS = 45_000;
const SIDE = 320;
const QUALITY = 0.78;
const MARGIN = '160px';

interface PreviewRow {
  key: string;
  blob: Blob;
  time: number;
}

const store = database<{ previews: PreviewRow }>(databases.assetThumbnails);

/** The picture has left the view before it was read. */
const LEFT_VIEW = 'passed';
const sessionOver = () => new Failure('登录已结束');

async function smallCopy(file: Blob): Promise<Blob> {
  const small = await shrink(file, { maxSide: SIDE, type: 'image/webp', quality: QUALITY });
  if (!small) throw new Failure('缩略图生成失败');
  return small;
}

export class AssetThumbnails {
  /** Addresses of the copies in memory, oldest first. */
  private readonly urls = new Map<string, string>();
  private readonly join = shared<string>();
  private readonly reads = pool(READS_AT_ONCE);
  private readonly ended = new AbortController();
  private readonly watch: IntersectionObserver;
  private readonly visible = new Set<HTMLImageElement>();
  /** Pictures of the grid that wait for their copy. */
  private waiting = new Set<HTMLImageElement>();

  /** `owner` returns the account that this cache serves, or an empty text after another account has signed in. */
  constructor(private readonly owner: () => string) {
    // `scrollMargin` is the same margin inside lists that scroll.
    const options: IntersectionObserverInit & { scrollMargin: string } = { rootMargin: MARGIN, scrollMargin: MARGIN };
    this.watch = new IntersectionObserver(changes => {
      for (const { target, isIntersecting } of changes) {
        const image = target as HTMLImageElement;
        if (!isIntersecting) this.visible.delete(image);
        else if (!this.visible.has(image)) {
          this.visible.add(image);
          void this.load(image);
        }
      }
    }, options);
    const off = onPageEvent(window, 'workspace:session-end', () => this.dispose());
    window.addEventListener('pagehide', () => this.dispose(), { once: true, signal: this.ended.signal });
    this.ended.signal.addEventListener('abort', off);
  }

  /** The key of a picture's copy. Only library addresses with a version have one: at other addresses, the picture may change. */
  key(address: string): string {
    const owner = this.owner();
    if (this.ended.signal.aborted || !owner || !URL.canParse(address, location.href)) return '';
    const url = new URL(address, location.href);
    const resource = resourceOf(url, location.origin);
    const isFixed = resource?.kind === 'libraryAsset' && isId(resource.id) && resource.version !== undefined;
    return isFixed ? recordKeys.assetThumbnail(owner, url.href) : '';
  }

  /** Returns the address of a small copy, or `address` itself if no copy may be stored. */
  preview(address: string, isWanted: () => boolean = () => true): Promise<string> {
    const key = this.key(address);
    const known = key ? this.urls.get(key) : address;
    if (known) return Promise.resolve(known);
    const isSame = () => {
      if (this.key(address) !== key) throw sessionOver();
    };
    return this.join(key, async () => {
      const stored = await this.stored(key);
      isSame();
      // Copies on the disk are returned immediately, without waiting for other pictures to be read.
      if (stored) return stored;
      return this.reads.run(this.ended.signal, async () => {
        isSame();
        const made = this.urls.get(key);
        if (made) return made;
        if (!isWanted()) throw new Failure('', { code: LEFT_VIEW });
        const small = await smallCopy(await this.read(address));
        isSame();
        return this.keep(key, small);
      });
    });
  }

  private async read(address: string): Promise<Blob> {
    const limit = deadline(this.ended.signal, { totalMs: READ_MS });
    try {
      const init: RequestInit = { mode: 'same-origin', credentials: 'same-origin', signal: limit.signal };
      const reply = await limit.wait(() => fetch(address, init));
      if (!reply.ok) throw new Failure('图片暂不可用');
      return await limit.wait(() => reply.blob());
    } finally {
      limit.close();
    }
  }

  // ---- Memory and disk

  private remember(key: string, blob: Blob): string {
    const known = this.urls.get(key);
    if (known) return known;
    const url = URL.createObjectURL(blob);
    this.urls.set(key, url);
    for (const [oldest, address] of this.urls) {
      if (this.urls.size <= CACHE_LIMITS.previews) break;
      URL.revokeObjectURL(address);
      this.urls.delete(oldest);
      this.lookups.delete(oldest);
    }
    return url;
  }

  private readonly lookups = new Map<string, Promise<string | undefined>>();
  private asked: string[] = [];
  private asking: Promise<Map<string, Blob | undefined>> | undefined;

  /** Copies that are asked for at the same time are looked up in one transaction. */
  private stored(key: string): Promise<string | undefined> {
    const known = this.lookups.get(key);
    if (known) return known;
    this.asked.push(key);
    this.asking ??= Promise.resolve().then(() => {
      const keys = this.asked;
      this.asked = [];
      this.asking = undefined;
      return store.run(['previews'], 'readonly', async tx => {
        const rows = await Promise.all(keys.map(one => tx.get('previews', one)));
        return new Map(keys.map((one, index) => [one, rows[index]?.blob]));
      });
    });
    const lookup = this.asking.then(
      found => {
        const blob = found.get(key);
        return blob && !this.ended.signal.aborted ? this.remember(key, blob) : undefined;
      },
      () => undefined,
    );
    this.lookups.set(key, lookup);
    return lookup;
  }

  private keep(key: string, blob: Blob): string {
    // Don't wait for the disk.
    this.write(key, blob).catch(() => undefined);
    return this.remember(key, blob);
  }

  /** Sizes of the copies on the disk, the oldest first. */
  private sizes: Promise<Map<string, number>> | undefined;

  /** Loads all copies of this account into memory the first time. Reading them one by one is too slow for fast scrolling. */
  private readAll(): Promise<Map<string, number>> {
    this.sizes ??= store
      .run(['previews'], 'readonly', tx => tx.all('previews'))
      .then(rows => {
        const mine = this.owner() && recordKeys.assetThumbnail(this.owner(), '').slice(0, -2);
        for (const { key, blob } of this.ended.signal.aborted ? [] : rows)
          if (mine && key.startsWith(mine)) this.remember(key, blob);
        return new Map(rows.sort((a, b) => a.time - b.time).map(({ key, blob }) => [key, blob.size]));
      });
    return this.sizes;
  }

  private async write(key: string, blob: Blob): Promise<void> {
    const sizes = await this.readAll();
    sizes.delete(key);
    sizes.set(key, blob.size);
    let bytes = 0;
    for (const size of sizes.values()) bytes += size;
    const dropped: string[] = [];
    for (const [oldest, size] of sizes) {
      if (sizes.size <= CACHE_LIMITS.previews && bytes <= CACHE_LIMITS.bytes) break;
      bytes -= size;
      sizes.delete(oldest);
      dropped.push(oldest);
    }
    await store.run(['previews'], 'readwrite', async tx => {
      await tx.put('previews', { key, blob, time: Date.now() });
      for (const old of dropped) await tx.delete('previews', old);
    });
  }

  // ---- Pictures of the page

  private show(image: HTMLImageElement, address: string, source: string): void {
    if (this.ended.signal.aborted || !image.isConnected || image.dataset.thumbnailSrc !== address) return;
    image.src = source;
    this.forget(image);
  }

  private forget(image: HTMLImageElement): void {
    this.watch.unobserve(image);
    this.visible.delete(image);
    this.waiting.delete(image);
  }

  /** Shows the copies that are stored already. Missing copies are made when their pictures come near the view. */
  attach(root: ParentNode): void {
    if (this.ended.signal.aborted) return;
    const images = new Set(root.querySelectorAll<HTMLImageElement>('img[data-thumbnail-src]:not([src])'));
    for (const image of this.waiting) if (!images.has(image)) this.forget(image);
    for (const image of images) {
      if (this.waiting.has(image)) continue;
      this.waiting.add(image);
      const address = image.dataset.thumbnailSrc ?? '';
      const key = this.key(address);
      const known = this.urls.get(key);
      if (known) this.show(image, address, known);
      else
        void this.stored(key).then(found => {
          if (found) this.show(image, address, found);
          else if (this.waiting.has(image)) this.watch.observe(image);
        });
    }
    // Load the other copies later, because the pictures in view come first.
    if (images.size && !this.sizes) setTimeout(() => this.readAll().catch(() => undefined), 500);
  }

  async load(image: HTMLImageElement): Promise<void> {
    const address = image.dataset.thumbnailSrc ?? '';
    try {
      this.show(image, address, await this.preview(address, () => this.visible.has(image)));
    } catch (error) {
      if ((error as Failure).code !== LEFT_VIEW) this.show(image, address, address);
      // The picture came back into view while its request was being dropped.
      else if (this.visible.has(image)) await this.load(image);
    }
  }

  /** Makes the small copy from a file that the caller already has, instead of reading the picture. */
  async seed(address: string, file: Blob): Promise<void> {
    const key = this.key(address);
    if (!key) return;
    const small = await smallCopy(file);
    if (this.key(address) === key) this.keep(key, small);
  }

  /** Frees the copies in memory. Those on the disk stay for the next time the account signs in. */
  dispose(): void {
    if (this.ended.signal.aborted) return;
    this.ended.abort(sessionOver());
    this.watch.disconnect();
    for (const url of this.urls.values()) URL.revokeObjectURL(url);
    this.urls.clear();
  }
}

// ---- The page's cache for the signed-in account

let cache: { user: string; thumbnails: AssetThumbnails } | undefined;

export function assetThumbnailCache(): AssetThumbnails | undefined {
  const user = signedInName();
  if (cache?.user !== user) {
    cache?.thumbnails.dispose();
    cache = user ? { user, thumbnails: new AssetThumbnails(() => (signedInName() === user ? user : '')) } : undefined;
  }
  return cache?.thumbnails;
}

export const hydrateAssetLibraryThumbnails = (grid: ParentNode): void => assetThumbnailCache()?.attach(grid);

/** The address that a picture's small copy is made from. */
export const thumbnailSource = (asset: PageAsset): string => String(asset.thumbnailUrl || asset.dataUrl || asset.url || '');

/** Errors don't matter: a picture without a small copy is read when it comes into view. */
export async function seedAssetThumbnail(asset: PageAsset, file: Blob): Promise<void> {
  try {
    await assetThumbnailCache()?.seed(thumbnailSource(asset), file);
  } catch {}
}
