import { once } from 'node:events';
import type { IncomingHttpHeaders, OutgoingHttpHeaders, ServerHttp2Stream } from 'node:http2';
import type { Fetch } from '../road/fetch.ts';
import { WholeResponse } from '../road/whole-response.ts';

/** Small bodies are taken whole: a stream costs more than they do. */
const SMALL_BODY = 65_536;

/** Pieces gather up to this size while the ones before them leave: each write to the browser costs the same, however small. */
const SEND_AHEAD = 512 * 1024;

/** The browser shows what these ask for as a document of its own. */
export const DOCUMENT_KINDS: ReadonlySet<string> = new Set(['document', 'iframe', 'frame', 'object', 'embed']);

/** Cookies are this process's own business; the rest belongs to one connection and may not pass to another. */
const KEPT_BACK = new Set([
  'set-cookie',
  'cookie',
  'connection',
  'keep-alive',
  'proxy-connection',
  'transfer-encoding',
  'upgrade',
]);

/** What the page sends, taken as fast as it is read. The stream also carries the reply, so a reader that leaves mustn't end it. */
function upload(stream: ServerHttp2Stream, signal: AbortSignal): ReadableStream<Uint8Array> {
  const parts = stream.iterator({ destroyOnReturn: false });
  let whole = false;
  // The page reads no reply before its body has left, and would wait for ever for somebody to take the rest.
  stream.once('finish', () => whole || stream.close());
  return new ReadableStream<Uint8Array>(
    {
      async pull(sink) {
        const part = await parts.next();
        // A body that the page gave up ends like a whole one.
        signal.throwIfAborted();
        whole = part.done === true;
        if (part.done) sink.close();
        else sink.enqueue(part.value);
      },
      cancel: () => void parts.return?.().then(() => stream.resume()),
    },
    { highWaterMark: 0 },
  );
}

async function requestOf(stream: ServerHttp2Stream, head: IncomingHttpHeaders, signal: AbortSignal): Promise<Request> {
  const method = head[':method'];
  const init: RequestInit = {
    method,
    signal,
    // A redirected document must get the address, and with it the origin, of the place it came from: the browser follows.
    redirect: DOCUMENT_KINDS.has(String(head['sec-fetch-dest'])) ? 'manual' : 'follow',
  };
  if (method !== 'GET' && method !== 'HEAD') {
    if (Number(head['content-length']) <= SMALL_BODY) init.body = Buffer.concat(await stream.toArray());
    else Object.assign(init, { body: upload(stream, signal), duplex: 'half' });
    signal.throwIfAborted();
  }
  const request = new Request(`https://${head[':authority'] ?? head.host}${head[':path']}`, init);
  // Given to the constructor, each would be checked and copied twice more.
  for (const name in head) if (name[0] !== ':' && !KEPT_BACK.has(name)) request.headers.append(name, String(head[name]));
  return request;
}

function headOf(reply: Response): OutgoingHttpHeaders {
  const head: OutgoingHttpHeaders = { ':status': reply.status };
  for (const [name, value] of reply.headers) if (!KEPT_BACK.has(name)) head[name] = value;
  return head;
}

/** Sends the body as fast as the browser takes it, never faster. */
async function send(body: ReadableStream<Uint8Array>, stream: ServerHttp2Stream, signal: AbortSignal): Promise<void> {
  const reader = body.getReader();
  signal.addEventListener('abort', () => void reader.cancel(signal.reason).catch(() => {}), { once: true });
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    if (!stream.write(part.value) && stream.writableLength >= SEND_AHEAD) await once(stream, 'drain', { signal });
  }
}

/** Makes a standard request of what the browser sent, and sends the standard reply back. With `cookies` the browser keeps its own. */
export const serve =
  (answer: Fetch, { cookies = false } = {}) =>
  async (stream: ServerHttp2Stream, head: IncomingHttpHeaders) => {
    const abort = new AbortController();
    // The stream closes in the same way after success: only this event tells that the page no longer waits.
    stream.on('aborted', () => abort.abort());
    stream.on('error', () => {});
    try {
      const request = await requestOf(stream, head, abort.signal);
      if (cookies && head.cookie) request.headers.set('cookie', head.cookie);
      const reply = await answer(request);
      const replyHead = headOf(reply);
      if (cookies) replyHead['set-cookie'] = reply.headers.getSetCookie();
      if (!abort.signal.aborted) stream.respond(replyHead);
      // The page has left, or the reply is of a kind that ends with its headers.
      if (stream.writableEnded || abort.signal.aborted) return void reply.body?.cancel().catch(() => {});
      // Headers, bytes and end of a whole reply leave together, and wake the browser once.
      const content = WholeResponse.contentOf(reply);
      if (!content && reply.body) await send(reply.body, stream, abort.signal);
      stream.end(content);
    } catch {
      // Ending the stream in order would make half a body look complete.
      stream.destroy(new Error('reply broke off'));
    }
  };
