/** A real server on this computer, which fails in the ways that a test asks for. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Fetch } from '../../road/fetch.ts';

export type Answer = (request: IncomingMessage, reply: ServerResponse) => unknown;

export const ORIGIN = 'https://cloud.test';

/** Each request takes the next answer. The last answer is used for all later requests. */
export async function testServer(...answers: Answer[]) {
  const asked: IncomingMessage['headers'][] = [];
  const server = createServer((request, reply) => {
    asked.push(request.headers);
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    answer?.(request, reply);
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  const { port } = server.address() as AddressInfo;
  const fetch: Fetch = request => {
    const { pathname, search } = new URL(request.url);
    return globalThis.fetch(new Request(`http://127.0.0.1:${port}${pathname}${search}`, request));
  };
  const close = async () => {
    server.closeAllConnections();
    await new Promise(done => server.close(done));
  };
  return { asked, fetch, [Symbol.asyncDispose]: close };
}

export interface ServeOptions {
  type?: string;
  tag?: string;
  /** Break the connection after this many bytes. */
  cutAt?: number;
  /** Answer a request for a range with the whole file. */
  whole?: boolean;
  /** Send this many bytes at a time, with a pause between. */
  trickle?: number;
  headers?: Record<string, string>;
}

/** Serves a file with ranges, as the cloud does, except for the faults in the options. */
export const serve =
  (file: Uint8Array, options: ServeOptions = {}): Answer =>
  async (request, reply) => {
    const { type = 'video/mp4', tag = '"one"', cutAt = Number.POSITIVE_INFINITY, trickle } = options;
    const condition = request.headers['if-range'];
    const range =
      options.whole || (condition && condition !== tag) ? null : /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '');
    const start = Number(range?.[1] ?? 0);
    const end = Math.min(range?.[2] ? Number(range[2]) : file.length - 1, file.length - 1);
    if (start >= file.length) return reply.writeHead(416).end();
    const part = file.subarray(start, end + 1);
    const headers = { 'Content-Type': type, 'Content-Length': part.length, 'Accept-Ranges': 'bytes', ...(tag && { ETag: tag }) };
    const partial = range && { 'Content-Range': `bytes ${start}-${end}/${file.length}` };
    reply.writeHead(range ? 206 : 200, { ...headers, ...partial, ...options.headers });
    const sent = part.subarray(0, cutAt);
    for (let at = 0; trickle && at < sent.length && !reply.destroyed; at += trickle) {
      reply.write(sent.subarray(at, at + trickle));
      await new Promise(done => setTimeout(done, 10));
    }
    if (!trickle) await new Promise(done => reply.write(sent, done));
    // Give the client time to receive the bytes: breaking the connection earlier could lose them.
    if (sent.length < part.length) setTimeout(() => reply.destroy(), 50);
    else reply.end();
  };
