/**
 * Fetches generated pictures from the cloud or from the picture store, which uses signed addresses that soon expire. Which of
 * them is faster depends on the user's connection, so the caller can switch between them. If the store gives no usable reply,
 * the picture comes from the cloud.
 */
import type { Fetch } from '../../road/fetch.ts';
import { HEADER_NAMES, resourceOf } from '../../rules/cloud-paths.ts';
import { deadline } from '../../rules/deadline.ts';

/** Change this if the cloud uses another picture store. Addresses on any other server are refused. */
export const IMAGE_STORE_ORIGIN = 'https://images.davedu.example';

export const LARGEST_IMAGE = 50 * 1024 ** 2;
export const RANGE_BYTES = 131_072;

const HEADERS_WITHIN_MS = 10_000;
const LEAST_LIFE_MS = 5000;

/** Accepts only the exact form that the store signs, so that a wrong address from the cloud can't lead to another server. */
export function allowedImageSource(value: string): boolean {
  if (value.length >= 1024 || !URL.canParse(value)) return false;
  const { origin, username, password, pathname, searchParams: query } = new URL(value);
  const form = { expires: /^\d{10}$/, size: /^[1-9]\d{0,7}$/, signature: /^[0-9a-f]{64}$/ };
  return (
    origin === IMAGE_STORE_ORIGIN &&
    !username &&
    !password &&
    !value.includes('#') &&
    /^\/image-results\/[0-9a-f]{64}\/[0-3]\/[0-9a-f]{64}$/.test(pathname) &&
    [...query.keys()].length === 3 &&
    Object.entries(form).every(([name, pattern]) => pattern.test(query.get(name) ?? '')) &&
    Number(query.get('size')) <= LARGEST_IMAGE
  );
}

interface ImageDeliveryOptions {
  networkFetch: Fetch;
  /** A client without the session's cookies. */
  directFetch?: Fetch;
  origin: string;
}

export interface ImageDelivery {
  (request: Request, options?: { alternate?: boolean }): Promise<Response>;
  /** Switches between the cloud and the store for further requests of the same picture. */
  retryRoute(): void;
}

const drop = (reply: Response | undefined) => void reply?.body?.cancel().catch(() => {});

export function createImageDelivery(options: ImageDeliveryOptions): ImageDelivery {
  const { networkFetch, directFetch = request => fetch(request), origin } = options;
  let path = '';
  let source: URL | undefined;
  let originFirst = false;

  const fromCloud = (request: Request): Promise<Response> => {
    const headers = new Headers(request.headers);
    headers.delete(HEADER_NAMES.imageSource);
    return networkFetch(new Request(request, { headers }));
  };

  const fromStore = async (request: Request, address: URL): Promise<Response> => {
    const headers = new Headers({ 'Accept-Encoding': 'identity' });
    for (const name of ['Range', 'If-Range']) {
      const value = request.headers.get(name);
      if (value !== null) headers.set(name, value);
    }
    // Limits only the wait for the headers. The body is read for as long as the caller wants.
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(new Error('The picture store does not answer')), HEADERS_WITHIN_MS);
    const signal = AbortSignal.any([request.signal, late.signal]);
    try {
      const asked = new Request(address, { headers, signal, credentials: 'omit', redirect: 'manual' });
      const reply = await deadline(signal, {}).wait(() => directFetch(asked));
      const usable =
        (reply.status === 200 || reply.status === 206) &&
        reply.headers.get('etag') === `"${address.pathname.split('/').at(-1)}"` &&
        !reply.headers.has('content-encoding') &&
        /^image\/(?:png|jpeg|webp|gif|avif)\s*(?:;|$)/i.test(reply.headers.get('content-type') ?? '');
      if (usable) return reply;
      drop(reply);
      throw new Error('The picture store gave something else');
    } finally {
      clearTimeout(timer);
    }
  };

  const deliver = async (request: Request, { alternate = false } = {}): Promise<Response> => {
    const url = new URL(request.url);
    const image = request.method === 'GET' && !url.search ? resourceOf(url, origin) : null;
    if (image?.kind !== 'jobImage') return networkFetch(request);
    if (path !== url.pathname) {
      path = url.pathname;
      source = undefined;
      const [, first, last] = /^bytes=(\d+)-(\d+)$/.exec(request.headers.get('range') ?? '') ?? [];
      originFirst = last !== undefined && Number(last) - Number(first) < RANGE_BYTES;
    }
    if (originFirst && !alternate) return fromCloud(request);
    try {
      if (source && Number(source.searchParams.get('expires')) * 1000 <= Date.now() + LEAST_LIFE_MS) source = undefined;
      if (!source) {
        const headers = new Headers(request.headers);
        headers.set(HEADER_NAMES.imageSource, '1');
        const reply = await networkFetch(new Request(request, { headers }));
        if (reply.status !== 204) return reply;
        drop(reply);
        const address = reply.headers.get(HEADER_NAMES.imageSource) ?? '';
        if (!allowedImageSource(address)) throw new Error('Invalid picture source');
        source = new URL(address);
      }
      return await fromStore(request, source);
    } catch {
      request.signal.throwIfAborted();
      source = undefined;
      return fromCloud(request);
    }
  };

  return Object.assign(deliver, {
    retryRoute() {
      originFirst = !originFirst;
      source = undefined;
    },
  });
}
