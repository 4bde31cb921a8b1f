import { once } from 'node:events';
import type { IncomingHttpHeaders, OutgoingHttpHeaders, ServerHttp2Stream } from 'node:http2';
import type { Fetch } from '../road/fetch.ts';
import { WholeResponse } from '../road/whole-response.ts';

/** Bodies up to this size are read as a whole, because a stream would cost more. */
const SMALL_BODY = 65_536;

/** While one piece is being sent, later ones are collected up to this size: a few large writes cost less than many small ones. */
const SEND_BUFFER_BYTES = 512 * 1024;

/** Values of `Sec-Fetch-Dest` for which the browser shows the reply as a document. */
export const DOCUMENT_KINDS: ReadonlySet<string> = new Set(['document', 'iframe', 'frame', 'object', 'embed']);

/** Headers that aren't copied: cookies are handled separately, and the others belong to one connection. */
const OMITTED_HEADERS = new Set([
  'set-cookie',
  'cookie',
  'connection',
  'keep-alive',
  'proxy-connection',
  'transfer-encoding',
  'upgrade',
]);

/**
 * The body that the page sends, read only as fast as the reader asks for it. The stream also carries the reply, so it must stay
 * open when the reader stops early.
 */
function upload(stream: ServerHttp2Stream, signal: AbortSignal): ReadableStream<Uint8Array> {
  const parts = stream.iterator({ destroyOnReturn: false });
  let whole = false;
  // The page reads the reply only after it has sent its whole body. If nobody reads the rest, the page would wait forever.
  stream.once('finish', () => whole || stream.close());
  return new ReadableStream<Uint8Array>(
    {
      async pull(sink) {
        const part = await parts.next();
        // A body that the page has cancelled ends like a complete one.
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
    // The browser must follow a document's redirects itself. Otherwise the document would get the wrong address and origin.
    redirect: DOCUMENT_KINDS.has(String(head['sec-fetch-dest'])) ? 'manual' : 'follow',
  };
  if (method !== 'GET' && method !== 'HEAD') {
    if (Number(head['content-length']) <= SMALL_BODY) init.body = Buffer.concat(await stream.toArray());
    else Object.assign(init, { body: upload(stream, signal), duplex: 'half' });
    signal.throwIfAborted();
  }
  const request = new Request(`https://${head[':authority'] ?? head.host}${head[':path']}`, init);
  // Set the headers here, because the constructor would check and copy each of them twice more.
  for (const name in head) if (name[0] !== ':' && !OMITTED_HEADERS.has(name)) request.headers.append(name, String(head[name]));
  return request;
}

function headOf(reply: Response): OutgoingHttpHeaders {
  const head: OutgoingHttpHeaders = { ':status': reply.status };
  for (const [name, value] of reply.headers) if (!OMITTED_HEADERS.has(name)) head[name] = value;
  return head;
}

/** Sends the body, and waits whenever the browser falls behind. */
async function send(body: ReadableStream<Uint8Array>, stream: ServerHttp2Stream, signal: AbortSignal): Promise<void> {
  const reader = body.getReader();
  signal.addEventListener('abort', () => void reader.cancel(signal.reason).catch(() => {}), { once: true });
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    if (!stream.write(part.value) && stream.writableLength >= SEND_BUFFER_BYTES) await once(stream, 'drain', { signal });
  }
}

/** Turns what the browser sent into a standard request, and sends the reply back. With `cookies`, the browser handles cookies. */
export const serve =
  (answer: Fetch, { cookies = false } = {}) =>
  async (stream: ServerHttp2Stream, head: IncomingHttpHeaders) => {
    const abort = new AbortController();
    // The stream's 'close' event also follows a success. Only 'aborted' tells that the page no longer waits.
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
      // The headers, the body and the end of a complete reply are sent together, so that the browser wakes up only once.
      const content = WholeResponse.contentOf(reply);
      if (!content && reply.body) await send(reply.body, stream, abort.signal);
      stream.end(content);
    } catch {
      // Ending the stream normally would make half a body look complete.
      stream.destroy(new Error('reply broke off'));
    }
  };
