// Downloads a reference picture completely and with a size limit. Only the cloud gets the user's session, never a public host.
import { lookup } from 'node:dns/promises';
import type { Fetch } from '../road/fetch.ts';
import { readBounded } from '../rules/bytes.ts';
import { MAX_BYTES } from '../rules/eye-mask.ts';
import { Failure } from '../rules/failure.ts';
import { tries } from '../rules/waits.ts';
import { canRelayVirtualReference, INVALID_ADDRESS, isLocalHost, isWebAddress, NOT_PUBLIC, publicAddress } from './addresses.ts';
import { abortable, discard, isTransient, RetryableFailure, statusFailure, within } from './attempts.ts';
import { createPinnedReferenceFetch, type PinnedFetch } from './pinned-fetch.ts';
import { UploadCache } from './upload-cache.ts';

const MAX_REQUESTS = 4;
const OWN_UPLOAD = /^\/api\/uploaded-image\/uploads\/[0-9a-f-]+\.(?:png|jpg|gif|webp|avif)$/;

/** True for the address of a picture that was uploaded to the cloud. The content of such an address never changes. */
export const isOwnUpload = (url: URL, origin: string): boolean =>
  url.origin === origin && !url.search && !url.hash && OWN_UPLOAD.test(url.pathname);

export interface DownloaderOptions {
  origin: string;
  networkFetch: Fetch;
  publicFetch?: PinnedFetch;
  resolveHost?(host: string): Promise<string[]>;
  /** Time limit of one try. */
  timeoutMs?: number;
  retryDelayMs?: number;
  /** Size of the cache for pictures uploaded to the cloud, which the shots of a batch often share. No cache by default. */
  cacheBytes?: number;
  cacheTtlMs?: number;
  getRevision?(): number;
}

/** The size that the body must have, or undefined if the reply doesn't say. */
function expectedSize({ status, headers }: Response): number | undefined {
  const declared =
    headers.has('content-length') && !headers.has('content-encoding') ? Number(headers.get('content-length')) : undefined;
  if (status !== 206) return declared;
  const [, last, whole] = /^bytes 0-(\d+)\/(\d+)$/.exec(headers.get('content-range') ?? '') ?? [];
  const total = Number(whole);
  if (Number(last) + 1 !== total || total > MAX_BYTES || (declared ?? total) !== total)
    throw new Failure('参考图片返回了不完整的内容范围');
  return total;
}

export async function boundedImage(reply: Response, signal: AbortSignal): Promise<Uint8Array> {
  try {
    if (!reply.ok) throw statusFailure(reply, `参考图片读取失败（HTTP ${reply.status}）`);
    if (!reply.body || Number(reply.headers.get('content-length')) > MAX_BYTES) {
      throw new Failure('参考图片为空或超过服务器 300 MiB 传输容量');
    }
    const expected = expectedSize(reply);
    const body = reply.body.pipeThrough(new TransformStream<Uint8Array, Uint8Array>(), { signal });
    const bytes = await readBounded(body, MAX_BYTES, () => new Failure('参考图片超过服务器 300 MiB 传输容量'));
    if (!bytes.length) throw new Failure('参考图片内容为空');
    if (expected !== undefined && bytes.length !== expected) throw new RetryableFailure('参考图片传输不完整，请重试');
    return bytes;
  } catch (error) {
    discard(reply);
    throw error;
  }
}

const systemResolver = async (host: string) => (await lookup(host, { all: true, verbatim: true })).map(({ address }) => address);
const isRedirect = ({ status }: Response) => status >= 300 && status < 400;

function parseAddress(address: string, base?: URL): URL {
  const url = URL.canParse(address, base?.href) ? new URL(address, base) : undefined;
  if (!url || !isWebAddress(url)) throw new Failure(INVALID_ADDRESS);
  return url;
}

export function createReferenceDownloader(options: DownloaderOptions) {
  const { origin, networkFetch, publicFetch = createPinnedReferenceFetch(), resolveHost = systemResolver } = options;
  const { timeoutMs = 30_000, retryDelayMs = 500, cacheBytes = 0, cacheTtlMs = 120_000, getRevision = () => 0 } = options;
  const cache = new UploadCache(cacheBytes, cacheTtlMs);

  const fromCloud = (url: URL, headers: Headers, signal: AbortSignal) =>
    abortable(networkFetch(new Request(url, { headers, signal, credentials: 'include', redirect: 'manual' })), signal);

  async function relayed(target: URL, headers: Headers, signal: AbortSignal): Promise<Response> {
    const query = new URLSearchParams({ url: target.href, media: 'image', inline: '1' });
    const reply = await fromCloud(new URL(`/api/derodo-download?${query}`, origin), headers, signal);
    if (!isRedirect(reply)) return reply;
    discard(reply);
    throw new Failure('参考图片备用读取发生异常跳转，请重新上传这张图片后重试');
  }

  async function fromElsewhere(url: URL, headers: Headers, signal: AbortSignal): Promise<Response> {
    if (isLocalHost(url.hostname)) throw new Failure(NOT_PUBLIC);
    const addresses = await abortable(resolveHost(url.hostname.replace(/^\[|\]$/g, '')), signal);
    if (addresses.length && addresses.every(publicAddress)) {
      return abortable(publicFetch(new Request(url, { signal, credentials: 'omit', redirect: 'manual' }), addresses), signal);
    }
    if (origin.startsWith('https:') && canRelayVirtualReference(url, addresses)) return relayed(url, headers, signal);
    throw new Failure('参考图片地址解析为非公网地址，请检查代理或 DNS 设置，或重新上传这张图片后重试');
  }

  /** Follows redirects and returns the picture. Each address is checked: a redirect can lead from the cloud to any other host. */
  async function follow(first: URL, headers: Headers, fromSource: boolean, signal: AbortSignal): Promise<Uint8Array> {
    let url = first;
    for (let hop = 0; hop < MAX_REQUESTS; hop++) {
      signal.throwIfAborted();
      // On the second try, ask for a range: then the cloud sends the bytes itself and doesn't redirect to the host that failed.
      const sent = fromSource && !hop ? new Headers([...headers, ['Range', 'bytes=0-']]) : headers;
      const reply = await (url.origin === origin ? fromCloud(url, sent, signal) : fromElsewhere(url, headers, signal));
      const location = isRedirect(reply) && reply.headers.get('location');
      if (!location) return boundedImage(reply, signal);
      discard(reply);
      url = parseAddress(location, url);
    }
    throw new Failure('参考图片重定向次数过多');
  }

  /** `current` throws when the account has changed or the caller has cancelled. */
  return async (originalUrl: string, headers: Headers, parentSignal: AbortSignal, current: () => void): Promise<Uint8Array> => {
    current();
    const url = parseAddress(originalUrl);
    const revision = getRevision();
    const ownUpload = isOwnUpload(url, origin);
    const kept = cache.get(originalUrl, revision);
    if (kept) return kept;
    const rule = { count: 2, pauseMs: () => retryDelayMs, again: isTransient, signal: parentSignal };
    const bytes = await tries(rule, attempt => {
      current();
      return within(timeoutMs, parentSignal, signal => follow(url, headers, ownUpload && attempt > 1, signal)).finally(current);
    });
    if (ownUpload && getRevision() === revision) cache.set(originalUrl, bytes, revision);
    return bytes;
  };
}
