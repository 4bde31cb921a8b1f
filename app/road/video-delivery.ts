/**
 * Finished videos are large. If the cloud names a signed address at the provider's storage, the program reads the video directly
 * from there. If the direct read fails, the program asks the cloud for the video itself. A direct read sends no cookies, and only
 * the range headers of the page's request.
 */
import { HEADER_NAMES, inClass, urlOf } from '../rules/cloud-paths.ts';
import { readBounded } from '../rules/bytes.ts';
import { deadline } from '../rules/deadline.ts';
import { fileName, nameRules } from '../rules/file-names.ts';
import { contentRange } from '../rules/http-range.ts';
import { copyRequest, type Fetch } from './fetch.ts';
import { allowedRedirect, allowedSource } from './video-sources.ts';

export { allowedSource } from './video-sources.ts';

interface VideoDeliveryOptions {
  origin: string;
  networkFetch: Fetch;
  /** Sends requests without the session's cookies and without a proxy. */
  directFetch?: Fetch;
  connectionTimeoutMs?: number;
  descriptorTimeoutMs?: number;
}

const DESCRIPTOR_TYPE = 'application/vnd.davedu.video-source+json';
const DESCRIPTOR_BYTES = 8192;
/** The kinds of signed address that this program can check. */
const CAPABILITIES = 'mili-v1,kontony-cos-v1,derodo-cdn-v1,vinted-file-v1,kvzm-file-v1,kvzm-multi-entry-v1,result-relay-v1';
const MAX_REDIRECTS = 2;
const COPIED = ['Content-Type', 'Content-Length', 'Content-Range', 'Accept-Ranges', 'ETag', 'Last-Modified'];

const plainFetch: Fetch = request => fetch(request);
const drop = (reply: Response) => void reply.body?.cancel().catch(() => {});
const typeOf = (reply: Response) => reply.headers.get('content-type')?.toLowerCase() ?? '';

export function createVideoDelivery(options: VideoDeliveryOptions): Fetch {
  const { origin, networkFetch, directFetch = plainFetch, connectionTimeoutMs = 15_000, descriptorTimeoutMs = 5000 } = options;

  /** Limits the time until the headers have come. The body has no limit here, but the caller can still cancel it. */
  const connect = async (send: Fetch, request: Request, caller: AbortSignal): Promise<Response> => {
    const own = new AbortController();
    const timedOut = () => own.abort(Object.assign(new Error('Video connection timed out'), { code: 'ERR_TIMED_OUT' }));
    const timer = setTimeout(timedOut, connectionTimeoutMs);
    if (caller.aborted) own.abort(caller.reason);
    else caller.addEventListener('abort', () => own.abort(caller.reason), { once: true });
    try {
      return await deadline(own.signal, {}).wait(() => send(copyRequest(request, { signal: own.signal })));
    } finally {
      clearTimeout(timer);
    }
  };

  const readDescriptor = async (reply: Response, caller: AbortSignal): Promise<string> => {
    const limit = deadline(caller, { totalMs: descriptorTimeoutMs, total: () => new Error('Video descriptor timed out') });
    try {
      if (!reply.body) throw new Error('Empty video descriptor');
      const tooLarge = () => new Error('Invalid video descriptor');
      if (Number(reply.headers.get('content-length')) > DESCRIPTOR_BYTES) throw tooLarge();
      // The time limit must also end the body. If it stayed open, the next request might have to wait for it.
      const body = reply.body.pipeThrough(new TransformStream<Uint8Array, Uint8Array>(), { signal: limit.signal });
      const bytes = await readBounded(body, DESCRIPTOR_BYTES, tooLarge);
      const data: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
      const { url } = (data ?? {}) as { url?: unknown };
      if (typeof url !== 'string' || Object.keys(data as object).length !== 1 || !allowedSource(url)) {
        throw new Error('Invalid video source');
      }
      return url;
    } finally {
      limit.close();
      if (!reply.body?.locked) drop(reply);
    }
  };

  const readMedia = async (request: Request, address: string): Promise<Response> => {
    const headers = new Headers();
    for (const name of ['Range', 'If-Range']) {
      const value = request.headers.get(name);
      if (value !== null) headers.set(name, value);
    }
    // A signed address may be valid only for GET. Reading one byte shows that the file exists, as HEAD would.
    if (request.method === 'HEAD') headers.set('Range', 'bytes=0-0');
    let url = new URL(address);
    for (let followed = 0; ; followed++) {
      const media = new Request(url.href, { headers, credentials: 'omit', redirect: 'manual' });
      const reply = await connect(directFetch, media, request.signal);
      if (![301, 302, 303, 307, 308].includes(reply.status)) {
        const partial = reply.status === 206;
        const usable = (partial || (reply.status === 200 && !headers.has('Range'))) && /^video\/mp4(?:;|$)/.test(typeOf(reply));
        if (usable) return reply;
        drop(reply);
        throw new Error('Video source unavailable');
      }
      drop(reply);
      const location = reply.headers.get('location');
      const target = location !== null && URL.canParse(location, url.href) ? new URL(location, url) : null;
      if (!target || followed === MAX_REDIRECTS || !allowedRedirect(url, target)) throw new Error('Invalid video redirect');
      url = target;
    }
  };

  /** The cloud's own answer, or the bytes of the source it named. Anything else fails. */
  const resolve = async (request: Request): Promise<Response> => {
    const headers = new Headers(request.headers);
    headers.set(HEADER_NAMES.mediaSource, '1');
    headers.set(HEADER_NAMES.mediaCapabilities, CAPABILITIES);
    const reply = await connect(networkFetch, new Request(request.url, { method: 'GET', headers }), request.signal);
    const type = typeOf(reply);
    if (!type.startsWith(DESCRIPTOR_TYPE)) {
      if (reply.ok && /json|text\/html|text\/plain/.test(type)) {
        drop(reply);
        throw new Error('Video bytes required');
      }
      if (request.method === 'GET') return reply;
      drop(reply);
      return new Response(null, reply);
    }
    if (!reply.ok) {
      drop(reply);
      throw new Error('Invalid video descriptor');
    }
    return delivered(request, await readMedia(request, await readDescriptor(reply, request.signal)));
  };

  return async request => {
    if (urlOf(request).origin !== origin || !inClass(request, 'signedDelivery')) return networkFetch(request);
    const headers = new Headers(request.headers);
    const proxied = headers.get(HEADER_NAMES.mediaProxy) === '1';
    if (proxied) headers.delete(HEADER_NAMES.mediaProxy);
    headers.delete(HEADER_NAMES.mediaSource);
    headers.delete(HEADER_NAMES.mediaCapabilities);
    if (!proxied) {
      try {
        return await resolve(request);
      } catch (error) {
        if (request.signal.aborted) throw error;
      }
    }
    return connect(networkFetch, new Request(request, { headers }), request.signal);
  };
}

/** The source's bytes with the headers that the cloud would have given them. */
function delivered(request: Request, media: Response): Response {
  const headers = new Headers({
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    [HEADER_NAMES.videoDelivery]: 'direct',
  });
  for (const name of COPIED) {
    const value = media.headers.get(name);
    if (value !== null) headers.set(name, value);
  }
  const query = urlOf(request).searchParams;
  const name = `${fileName(query.get('filename') ?? '', nameRules.deliveredVideo).replace(/\.mp4$/i, '')}.mp4`;
  const attached = query.get('download') === '1' || query.get('inline') === '0';
  headers.set('Content-Disposition', attached ? `attachment; filename*=UTF-8''${encodeURIComponent(name)}` : 'inline');
  if (request.method === 'GET') return new Response(media.body, { status: media.status, headers });
  drop(media);
  const size = contentRange(headers.get('content-range'))?.size;
  headers.delete('content-range');
  headers.delete('content-length');
  if (size !== undefined) headers.set('Content-Length', String(size));
  return new Response(null, { status: 200, headers });
}
