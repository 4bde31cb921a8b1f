// The images of replies. The cloud marks them as not cacheable, so the last ones shown are held in memory. The cloud deletes them
// after a day, so an image that isn't in a project's folder is stored here.
import { databases } from '../../../rules/databases.ts';
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { BlobCache } from '../../kit/blob-cache.ts';
import { database } from '../../kit/database.ts';
import { GONE } from '../../kit/image-copy.ts';

const IMAGE_ADDRESS = /^\/api\/image-generation\/jobs\/[A-Za-z0-9_-]+\/images\/[0-3]$/;
const ENDED = '登录会话已结束';
const ENDINGS: Record<string, string> = { 'image/png': 'png', 'image/jpeg': 'jpg', 'image/webp': 'webp' };

/** Returns the file extension for the image, or undefined if the cloud doesn't make images of this type. */
export const imageEnding = (image: Blob): string | undefined => ENDINGS[image.type.replace(/\s*;.*/, '')];

export function imageAddress(url: unknown): string {
  if (typeof url !== 'string' || !IMAGE_ADDRESS.test(url)) throw new Failure('图片地址无效');
  return url;
}

interface KeptImage {
  owner: string;
  url: string;
  /** Absent when the image is in a project's folder, or no longer exists. */
  image?: Blob;
}

const kept = database<{ images: KeptImage }>(databases.chatImages, { durable: true });

interface StoreOptions {
  fetcher?: typeof fetch;
  maxBytes?: number;
  maxEntries?: number;
  timeoutMs?: number;
}

export class ChatImageStore {
  private readonly cache: BlobCache;
  private closed = false;

  constructor(
    private readonly owner: string,
    private readonly options: StoreOptions = {},
  ) {
    this.cache = new BlobCache({ maxEntries: options.maxEntries ?? 12, maxSize: options.maxBytes ?? 64 * 1024 * 1024 });
  }

  async get(url: string): Promise<Blob> {
    if (this.closed) throw new Failure(ENDED);
    return this.cache.load(imageAddress(url), signal => this.read(url, signal));
  }

  /**
   * Makes sure that the image is still there after the cloud has deleted it. `copy` saves it into a project's folder; without
   * `copy`, the image is saved in this store.
   */
  async keep(url: string, copy?: () => Promise<unknown>): Promise<void> {
    if (await this.kept(url)) return;
    let image: Blob | undefined;
    try {
      if (copy) await copy();
      else image = await this.get(url);
    } catch (error) {
      if (objectOf(error)['status'] !== GONE) throw error;
    }
    await kept.run(['images'], 'readwrite', tx => tx.put('images', { owner: this.owner, url, image }));
  }

  async forget(urls: readonly string[]): Promise<void> {
    await kept.run(['images'], 'readwrite', tx => Promise.all(urls.map(url => tx.delete('images', [this.owner, url]))));
  }

  close(): void {
    this.closed = true;
    this.cache.clear(new Failure(ENDED));
  }

  private kept(url: string): Promise<KeptImage | undefined> {
    return kept.run(['images'], 'readonly', tx => tx.get('images', [this.owner, url]));
  }

  private async read(url: string, signal: AbortSignal): Promise<Blob> {
    const own = await this.kept(url).catch(() => undefined);
    if (own?.image) return own.image;
    const { fetcher = fetch, timeoutMs = 60_000 } = this.options;
    const limit = deadline(signal, { totalMs: timeoutMs, total: () => new Failure('原图读取超时，请重试') });
    const headers = { 'X-Workspace-Owner': encodeURIComponent(this.owner) };
    try {
      const reply = await limit.wait(() => fetcher(url, { credentials: 'same-origin', headers, signal: limit.signal }));
      const { ok, status } = reply;
      if (!ok) throw new Failure(status === GONE ? '图片已过期，请到“作品中心”查看' : '图片读取失败，请重试', { status });
      const image = await limit.wait(() => reply.blob());
      if (!image.size || !imageEnding(image)) throw new Failure('图片格式无效');
      return image;
    } finally {
      limit.close();
    }
  }
}
