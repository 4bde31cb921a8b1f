// Reads from a public host at an IP address that was checked before. The host name isn't looked up again, because it could now
// lead to another address.
import { request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { isIP, type LookupFunction } from 'node:net';
import { pipeline, Readable, type Transform } from 'node:stream';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { Failure } from '../rules/failure.ts';
import { INVALID_ADDRESS, isWebAddress, NOT_PUBLIC, publicAddress } from './addresses.ts';

/**
 * The caller passes every address it resolved for the request's host. One address that isn't
 * public refuses the whole request, though only one address is used.
 */
export type PinnedFetch = (request: Request, addresses: readonly string[]) => Promise<Response>;

/**
 * These names are compared with names from a Headers object, which are lower case, so they must be
 * lower case too. Node writes the host and connection headers itself.
 */
const NEVER_SENT = [
  'authorization',
  'cookie',
  'proxy-authorization',
  'host',
  'connection',
  'transfer-encoding',
  'content-length',
];
/**
 * Each value is a factory, because every response needs a new decoder stream.
 */
const decoders = new Map<string, () => Transform>([
  ['gzip', createGunzip],
  ['deflate', createInflate],
  ['br', createBrotliDecompress],
]);

function responseOf(incoming: IncomingMessage, method: string): Response {
  const status = incoming.statusCode ?? 0;
  // The Response constructor throws a RangeError outside 200 to 599, so such a status gets a
  // readable error first.
  if (status < 200 || status > 599) throw new Failure('参考图片响应状态无效');
  const headers = new Headers();
  // rawHeaders alternates names and values. Appending keeps repeated headers, such as several
  // Set-Cookie lines.
  for (let at = 0; at < incoming.rawHeaders.length; at += 2)
    headers.append(incoming.rawHeaders[at]!, incoming.rawHeaders[at + 1]!);
  // A Response with status 204, 205 or 304 must have a null body. Resuming discards whatever
  // arrives, so the connection can finish.
  if (method === 'HEAD' || [204, 205, 304].includes(status)) {
    incoming.resume();
    return new Response(null, { status, headers });
  }
  const decoder = decoders.get(headers.get('content-encoding')?.toLowerCase() ?? '');
  // Once the body is decoded, these two headers would describe bytes that the reader no longer
  // gets.
  if (decoder) for (const name of ['content-encoding', 'content-length']) headers.delete(name);
  // The pipeline passes a failure on by destroying the decoder, so the reader of the body sees it.
  // The callback is required, but has nothing left to do.
  const body = decoder ? pipeline(incoming, decoder(), () => {}) : incoming;
  return new Response(Readable.toWeb(body) as ReadableStream<Uint8Array>, { status, headers });
}

export function createPinnedReferenceFetch({ requestHttp = httpRequest, requestHttps = httpsRequest } = {}): PinnedFetch {
  return async (request, addresses) => {
    const { method, signal } = request;
    const url = new URL(request.url);
    if (!isWebAddress(url) || !['GET', 'HEAD'].includes(method)) throw new Failure(INVALID_ADDRESS);
    // Prefers IPv4 and otherwise takes the first address. An empty list leaves this undefined,
    // which the next line refuses.
    const address = addresses.find(one => isIP(one) === 4) ?? addresses[0];
    if (!address || !addresses.every(publicAddress)) throw new Failure(NOT_PUBLIC);
    signal.throwIfAborted();

    const family = isIP(address);
    // Node asks for either a list or a single address, depending on `all`, and both forms must
    // give the checked address. The URL keeps its host name, so TLS still verifies the certificate
    // against that name.
    const lookup: LookupFunction = (_host, { all }, answer) =>
      all ? answer(null, [{ address, family }]) : answer(null, address, family);
    const sent = [...request.headers].filter(([name]) => !NEVER_SENT.includes(name));
    // Asks for an uncompressed body, whatever the caller's headers say. A server may ignore this,
    // which is why the decoders exist.
    const headers = { ...Object.fromEntries(sent), 'accept-encoding': 'identity' };
    const send = url.protocol === 'https:' ? requestHttps : requestHttp;
    const incoming = await new Promise<IncomingMessage>((resolve, reject) => {
      // Without a shared agent, each request opens its own connection and can't reuse a socket
      // that was opened to another address. Node doesn't follow redirects here, so a 3xx response
      // goes back to the caller.
      send(url, { method, headers, lookup, signal, agent: false }, resolve).on('error', reject).end();
    });
    try {
      return responseOf(incoming, method);
    } catch (error) {
      // Nobody will read this body, so the connection is closed instead of waiting for a reader.
      incoming.destroy();
      throw error;
    }
  };
}
