/**
 * Sends one request over the network and returns its reply. Doesn't add cookies, follow redirects or try again. Bodies pass in
 * both directions only as fast as the slower side, so even large ones take little memory.
 */
import { type Duplex, Readable, Writable } from 'node:stream';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import type { Dispatcher } from 'undici';
import { urlOf } from '../rules/cloud-paths.ts';
import { Failure } from '../rules/failure.ts';
import type { Fetch } from './fetch.ts';
import { networkError, type Progress } from './network-errors.ts';
import { WholeResponse } from './whole-response.ts';

/** How much of a reply is received before its reader asks for it. */
const READ_AHEAD_BYTES = 256 * 1024;
/** Request bodies up to this size are sent with their length; larger ones are streamed in chunks. */
const WHOLE_BODY = 1 << 20;

/** These headers aren't taken from the request. They belong to one connection, or are set here. */
const OWN_HEADERS = new Set(
  'host connection keep-alive proxy-connection proxy-authorization te trailer transfer-encoding upgrade expect content-length accept-encoding'.split(
    ' ',
  ),
);

/** True if the caller needs the bytes uncompressed, to compare them with a hash or to continue a download. */
const wantsPlain = ({ headers }: Request) => headers.get('accept-encoding') === 'identity';

function requestHeaders(request: Request): string[] {
  const list: string[] = [];
  for (const [name, value] of request.headers) if (!OWN_HEADERS.has(name)) list.push(name, value);
  // A range counts bytes of the file, so the file must come uncompressed.
  list.push('accept-encoding', request.headers.has('range') || wantsPlain(request) ? 'identity' : 'gzip, deflate, br');
  return list;
}

/** Returns a small body as a whole, and a large one in pieces that are read while they are sent. */
async function requestBody(request: Request): Promise<Buffer | Readable | null> {
  if (!request.body) return null;
  const reader = (request.body as ReadableStream<Uint8Array>).getReader();
  const first: Uint8Array[] = [];
  let size = 0;
  while (size <= WHOLE_BODY) {
    const { done, value } = await reader.read();
    if (done) return Buffer.concat(first);
    first.push(value);
    size += value.length;
  }
  const pieces = async function* () {
    try {
      yield* first.splice(0);
      for (let part = await reader.read(); !part.done; part = await reader.read()) yield part.value;
    } finally {
      await reader.cancel().catch(() => {});
    }
  };
  // undici accepts any iterable, though its types don't say so.
  return pieces() as unknown as Readable;
}

const DECODERS = new Map<string, () => Duplex>([
  ['gzip', createGunzip],
  ['x-gzip', createGunzip],
  ['deflate', createInflate],
  ['br', createBrotliDecompress],
]);

/** Limits how much is unpacked before the reader asks for it. The platform's default would count each piece as one byte. */
const unpacking = (decoder: Duplex) =>
  ({
    writable: Writable.toWeb(decoder),
    readable: Readable.toWeb(decoder, { strategy: { highWaterMark: READ_AHEAD_BYTES, size: piece => piece.length } }),
  }) as unknown as TransformStream<Uint8Array, Uint8Array>;

/** Reads each header byte as one character, so that text in any encoding passes through unchanged. */
function replyHeaders(raw: unknown): Headers {
  const headers = new Headers();
  const list = (raw ?? []) as (Buffer | Buffer[])[];
  for (let i = 0; i + 1 < list.length; i += 2) {
    const name = String(list[i]);
    for (const value of [list[i + 1]!].flat()) headers.append(name, value.toString('latin1'));
  }
  return headers;
}

const bodiless = (method: string, status: number) => method === 'HEAD' || status === 204 || status === 205 || status === 304;

export interface Route {
  dispatcher: Dispatcher;
  throughProxy: boolean;
}

export function createWire(routeTo: (url: URL) => Promise<Route>): Fetch {
  return async request => {
    const { signal, method } = request;
    signal.throwIfAborted();
    const url = urlOf(request);
    const [{ dispatcher, throughProxy }, body] = await Promise.all([routeTo(url), requestBody(request)]);
    signal.throwIfAborted();

    // The handler below keeps the request in memory. Without that, the caller's abort might not arrive.
    return new Promise<Response>((resolve, reject) => {
      let connection: Dispatcher.DispatchController | undefined;
      let sink: ReadableStreamDefaultController<Uint8Array> | undefined;
      let progress: Progress = 'no-reply';
      let over = false;
      /** A reply whose headers have just come. If its end is in the same packet, it is passed on complete and needs no stream. */
      let arriving: { head: ResponseInit; parts: Buffer[]; size: number } | undefined;

      const stream = (head: ResponseInit, decoder?: () => Duplex) => {
        let bytes = new ReadableStream<Uint8Array>(
          {
            start: start => void (sink = start),
            pull: () => connection?.resume(),
            cancel: reason => {
              end();
              leave(reason);
            },
          },
          new ByteLengthQueuingStrategy({ highWaterMark: READ_AHEAD_BYTES }),
        );
        if (decoder) bytes = bytes.pipeThrough(unpacking(decoder()));
        resolve(new Response(bytes, head));
      };
      const streamArriving = () => {
        if (!arriving) return;
        const { head, parts } = arriving;
        arriving = undefined;
        stream(head);
        for (const part of parts) sink?.enqueue(part);
      };

      const end = () => {
        over = true;
        signal.removeEventListener('abort', abort);
      };
      const fail = (error: unknown) => {
        if (over) return;
        end();
        // Once the headers have come, report the failure through the body, so that the layers above don't send the request again.
        streamArriving();
        if (sink) sink.error(error);
        else reject(error);
      };
      const leave = (reason: unknown) =>
        connection?.abort(reason instanceof Error ? reason : new Error(`${request.method} request was given up`));
      const abort = () => {
        fail(signal.reason);
        leave(signal.reason);
      };
      signal.addEventListener('abort', abort, { once: true });

      dispatcher.dispatch(
        {
          origin: url.origin,
          path: url.pathname + url.search,
          method,
          headers: requestHeaders(request),
          body,
          headersTimeout: 0,
          bodyTimeout: 0,
        },
        {
          onRequestStart(controller) {
            connection = controller;
            if (over) leave(signal.reason);
          },
          onResponseStart(controller, status, _headers, statusText) {
            if (status < 200 || over) return;
            if (status > 599) throw new Failure('网络响应状态无效');
            const headers = replyHeaders(controller.rawHeaders);
            const packing = wantsPlain(request) ? '' : headers.get('content-encoding');
            const decoder = DECODERS.get(packing?.trim().toLowerCase() ?? '');
            progress = headers.has('content-length') ? 'sized-body' : 'chunked-body';
            const head = { status, statusText: /^[\t\x20-\x7e]*$/.test(statusText ?? '') ? statusText : '', headers };
            if (bodiless(method, status)) {
              resolve(new Response(null, head));
            } else if (decoder) {
              headers.delete('content-encoding');
              headers.delete('content-length');
              stream(head, decoder);
            } else {
              arriving = { head, parts: [], size: 0 };
              queueMicrotask(streamArriving);
            }
          },
          onResponseData(controller, chunk) {
            if (arriving) {
              arriving.parts.push(chunk);
              arriving.size += chunk.length;
              if (arriving.size >= READ_AHEAD_BYTES) streamArriving();
            } else if (!over) sink?.enqueue(chunk);
            if (!over && sink && (sink.desiredSize ?? 0) <= 0) controller.pause();
          },
          onResponseEnd() {
            if (over) return;
            end();
            if (arriving) resolve(new WholeResponse(Buffer.concat(arriving.parts), arriving.head));
            else sink?.close();
            arriving = undefined;
          },
          onResponseError(_controller, error) {
            fail(error instanceof Failure ? error : networkError(error, progress, throughProxy));
          },
        },
      );
    });
  };
}
