// The images of replies, kept in memory: the cloud marks them as not cacheable.
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { BlobCache } from '../../kit/blob-cache.ts';

const IMAGE_ADDRESS = /^\/api\/image-generation\/jobs\/[A-Za-z0-9_-]+\/images\/[0-3]$/;
const ENDED = '登录会话已结束';
const ENDINGS: Record<string, string> = { 'image/png': 'png', 'image/jpeg': 'jpg', 'image/webp': 'webp' };

/** Undefined for anything but the three kinds of picture that the cloud makes. */
export const imageEnding = (image: Blob): string | undefined => ENDINGS[image.type.replace(/\s*;.*/, '')];

export function imageAddress(url: unknown): string {
  if (typeof url !== 'string' || !IMAGE_ADDRESS.test(url)) throw new Failure('图片地址无效');
  return url;
}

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

  close(): void {
    this.closed = true;
    this.cache.clear(new Failure(ENDED));
  }

  private async read(url: string, signal: AbortSignal): Promise<Blob> {
    const { fetcher = fetch, timeoutMs = 60_000 } = this.options;
    const limit = deadline(signal, { totalMs: timeoutMs, total: () => new Failure('原图读取超时，请重试') });
    const headers = { 'X-Workspace-Owner': encodeURIComponent(this.owner) };
    try {
      const reply = await limit.wait(() => fetcher(url, { credentials: 'same-origin', headers, signal: limit.signal }));
      if (!reply.ok) throw new Failure(reply.status === 410 ? '图片已过期，请到“作品中心”查看' : '图片读取失败，请重试');
      const image = await limit.wait(() => reply.blob());
      if (!image.size || !imageEnding(image)) throw new Failure('图片格式无效');
      return image;
    } finally {
      limit.close();
    }
  }
}
