import { once } from 'node:events';
import type { Http2ServerRequest, Http2ServerResponse } from 'node:http2';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type { Fetch } from '../road/fetch.ts';

/** Small bodies are taken whole: a stream costs more than they do. */
const smallBody = 65_536;

/** The browser shows what these ask for as a document of its own. */
export const documentKinds: ReadonlySet<string> = new Set(['document', 'iframe', 'frame', 'object', 'embed']);

/** Cookies are this process's own business; the rest belongs to one connection and may not pass to another. */
const keptBack = new Set([
  'set-cookie',
  'cookie',
  'connection',
  'keep-alive',
  'proxy-connection',
  'transfer-encoding',
  'upgrade',
]);

async function requestOf(incoming: Http2ServerRequest, signal: AbortSignal): Promise<Request> {
  const headers = new Headers();
  for (const [name, value] of Object.entries(incoming.headers)) {
    if (value !== undefined && name[0] !== ':' && !keptBack.has(name)) headers.set(name, String(value));
  }
  const { method } = incoming;
  const init: RequestInit = {
    method,
    headers,
    signal,
    // A redirected document must get the address, and with it the origin, of the place it came from: the browser follows.
    redirect: documentKinds.has(headers.get('sec-fetch-dest') ?? '') ? 'manual' : 'follow',
  };
  if (method !== 'GET' && method !== 'HEAD') {
    if (Number(incoming.headers['content-length']) <= smallBody) init.body = Buffer.concat(await incoming.toArray());
    else Object.assign(init, { body: Readable.toWeb(incoming), duplex: 'half' });
  }
  return new Request(`https://${incoming.authority ?? incoming.headers.host}${incoming.url}`, init);
}

/** Sends the body as fast as the browser takes it, never faster. */
async function send(body: ReadableStream<Uint8Array>, outgoing: Http2ServerResponse, signal: AbortSignal): Promise<void> {
  const reader = body.getReader();
  const cancel = () => void reader.cancel(signal.reason).catch(() => {});
  if (signal.aborted) return cancel();
  signal.addEventListener('abort', cancel, { once: true });
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    if (!outgoing.write(part.value)) await once(outgoing, 'drain', { signal });
  }
}

/** Makes a standard request of what the browser sent, and sends the standard reply back. */
export const serve = (answer: Fetch) => async (incoming: Http2ServerRequest, outgoing: Http2ServerResponse) => {
  const abort = new AbortController();
  // The outgoing side closes in the same way after success: only this event tells that the page no longer waits.
  incoming.on('aborted', () => abort.abort());
  outgoing.on('error', () => {});
  try {
    const reply = await answer(await requestOf(incoming, abort.signal));
    const body = reply.body as ReadableStream<Uint8Array> | null;
    if (abort.signal.aborted) return void body?.cancel().catch(() => {});
    outgoing.writeHead(reply.status, Object.fromEntries([...reply.headers].filter(([name]) => !keptBack.has(name))));
    if (body) await send(body, outgoing, abort.signal);
    outgoing.end();
  } catch {
    // Ending the stream in order would make half a body look complete.
    outgoing.stream?.destroy(new Error('reply broke off'));
  }
};
