// Small copies of library pictures. A grid of a thousand would otherwise read a thousand originals: only what comes near the view is
// read, three at a time, and the small copy is kept for this account and this very version, so that the next opening reads nothing.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { databases, recordKeys } from '../../../rules/databases.ts';
import { deadline } from '../../../rules/deadline.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { pool, shared } from '../../../rules/queue.ts';
import { isId } from '../../../rules/records.ts';
import { database } from '../../kit/database.ts';
import type { PageAsset } from '../state.ts';
import { signedInUser } from './store.ts';

/** Room for all pictures of a large project, in memory as on the disk. */
const most = { previews: 1200, bytes: 20 * 1024 * 1024 };
const readsAtOnce = 3;
const readMs = 45_000;
const side = 320;
const quality = 0.78;
const margin = '160px';

interface PreviewRow {
  key: string;
  blob: Blob;
  time: number;
}

const store = database<{ previews: PreviewRow }>(databases.assetThumbnails);

/** Nobody looks at the picture any more. */
const PASSED = 'passed';
const sessionOver = () => new Failure('登录已结束');

async function shrink(file: Blob): Promise<Blob> {
  const picture = await createImageBitmap(file);
  try {
    const scale = Math.min(1, side / Math.max(picture.width, picture.height));
    const scaled = (length: number) => Math.max(1, Math.round(length * scale));
    const canvas = new OffscreenCanvas(scaled(picture.width), scaled(picture.height));
    const pen = canvas.getContext('2d');
    if (!pen) throw new Failure('缩略图生成失败');
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
    return await canvas.convertToBlob({ type: 'image/webp', quality });
  } finally {
    picture.close();
  }
}

export class AssetThumbnails {
  /** Addresses of the copies in memory, the first made first. */
  private readonly urls = new Map<string, string>();
  private readonly join = shared<string>();
  private readonly reads = pool(readsAtOnce);
  private readonly ended = new AbortController();
  private readonly watch: IntersectionObserver;
  private readonly visible = new Set<HTMLImageElement>();
  private watched = new Set<HTMLImageElement>();

  /** `owner` names the account that this cache serves, and nobody once another one has signed in. */
  constructor(private readonly owner: () => string) {
    // The second margin counts inside lists that scroll.
    const options: IntersectionObserverInit & { scrollMargin: string } = { rootMargin: margin, scrollMargin: margin };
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

  /** Only a numbered version of a library picture never changes; anything else has no key and isn't kept. */
  key(address: string): string {
    const owner = this.owner();
    if (this.ended.signal.aborted || !owner || !URL.canParse(address, location.href)) return '';
    const url = new URL(address, location.href);
    const resource = resourceOf(url, location.origin);
    const isFixed = resource?.kind === 'libraryAsset' && isId(resource.id) && resource.version !== undefined;
    return isFixed ? recordKeys.assetThumbnail(owner, url.href) : '';
  }

  /** An address that shows the picture small; the address itself where nothing may be kept. */
  preview(address: string, isWanted: () => boolean = () => true): Promise<string> {
    const key = this.key(address);
    const known = key ? this.urls.get(key) : address;
    if (known) return Promise.resolve(known);
    const isSame = () => {
      if (this.key(address) !== key) throw sessionOver();
    };
    return this.join(key, async () => {
      const row = await store.run(['previews'], 'readonly', tx => tx.get('previews', key)).catch(() => undefined);
      isSame();
      if (row) return this.remember(key, row.blob);
      return this.reads.run(this.ended.signal, async () => {
        isSame();
        const made = this.urls.get(key);
        if (made) return made;
        if (!isWanted()) throw new Failure('', { code: PASSED });
        const small = await shrink(await this.read(address));
        isSame();
        await this.write(key, small).catch(() => undefined);
        isSame();
        return this.remember(key, small);
      });
    });
  }

  private async read(address: string): Promise<Blob> {
    const limit = deadline(this.ended.signal, { totalMs: readMs });
    try {
      const init: RequestInit = { mode: 'same-origin', credentials: 'same-origin', signal: limit.signal };
      const reply = await limit.wait(() => fetch(address, init));
      if (!reply.ok) throw new Failure('图片暂不可用');
      return await limit.wait(() => reply.blob());
    } finally {
      limit.close();
    }
  }

  private write(key: string, blob: Blob): Promise<void> {
    return store.run(['previews'], 'readwrite', async tx => {
      await tx.put('previews', { key, blob, time: Date.now() });
      // Looking through all of them takes longer than making one: the last of a burst does it.
      if (this.reads.waiting) return;
      const rows = (await tx.all('previews')).sort((a, b) => b.time - a.time);
      let bytes = 0;
      for (const [index, row] of rows.entries()) {
        bytes += row.blob.size;
        if (index >= most.previews || bytes > most.bytes) await tx.delete('previews', row.key);
      }
    });
  }

  private remember(key: string, blob: Blob): string {
    const known = this.urls.get(key);
    if (known) return known;
    const url = URL.createObjectURL(blob);
    this.urls.set(key, url);
    for (const [oldest, address] of this.urls) {
      if (this.urls.size <= most.previews) break;
      URL.revokeObjectURL(address);
      this.urls.delete(oldest);
    }
    return url;
  }

  /** Follows the pictures that wait for their copy. What is in memory already is shown at once. */
  attach(root: ParentNode): void {
    if (this.ended.signal.aborted) return;
    const images = new Set(
      [...root.querySelectorAll<HTMLImageElement>('img[data-thumbnail-src]')].filter(image => !image.getAttribute('src')),
    );
    for (const image of images) {
      const address = image.dataset.thumbnailSrc ?? '';
      const known = this.urls.get(this.key(address));
      if (known) {
        image.src = known;
        images.delete(image);
      } else if (!this.watched.has(image)) this.watch.observe(image);
    }
    for (const image of this.watched) if (!images.has(image)) this.forget(image);
    this.watched = images;
  }

  private forget(image: HTMLImageElement): void {
    this.watch.unobserve(image);
    this.visible.delete(image);
  }

  async load(image: HTMLImageElement): Promise<void> {
    const address = image.dataset.thumbnailSrc ?? '';
    const show = (source: string) => {
      if (this.ended.signal.aborted || !image.isConnected || image.dataset.thumbnailSrc !== address) return;
      image.src = source;
      this.forget(image);
      this.watched.delete(image);
    };
    try {
      show(await this.preview(address, () => this.visible.has(image)));
    } catch (error) {
      if ((error as Failure).code !== PASSED) show(address);
      // It came back into view while its turn was being refused.
      else if (this.visible.has(image)) await this.load(image);
    }
  }

  /** Keeps the copy of a picture that the caller holds: it will never have to be read. */
  async seed(address: string, file: Blob): Promise<void> {
    const key = this.key(address);
    if (!key) return;
    const small = await shrink(file);
    if (this.key(address) !== key) return;
    this.remember(key, small);
    await this.write(key, small).catch(() => undefined);
  }

  /** What is on the disk stays, for the next time the account signs in. */
  dispose(): void {
    if (this.ended.signal.aborted) return;
    this.ended.abort(sessionOver());
    this.watch.disconnect();
    for (const url of this.urls.values()) URL.revokeObjectURL(url);
    this.urls.clear();
  }
}

// ---- The page's own, one for each account

let cache: { user: string; thumbnails: AssetThumbnails } | undefined;

export function assetThumbnailCache(): AssetThumbnails | undefined {
  const user = signedInUser();
  if (cache?.user !== user) {
    cache?.thumbnails.dispose();
    cache = user ? { user, thumbnails: new AssetThumbnails(() => (signedInUser() === user ? user : '')) } : undefined;
  }
  return cache?.thumbnails;
}

export const hydrateAssetLibraryThumbnails = (grid: ParentNode): void => assetThumbnailCache()?.attach(grid);

/** Where a picture's small copy is read from. */
export const thumbnailSource = (asset: PageAsset): string => String(asset.thumbnailUrl || asset.dataUrl || asset.url || '');

export const seedAssetThumbnail = async (asset: PageAsset, file: Blob): Promise<void> =>
  assetThumbnailCache()
    ?.seed(thumbnailSource(asset), file)
    .catch(() => undefined);
