/*
 * Sends real HTTP/2 requests over loopback to a server whose streams go through `serve`, and
 * checks both what `answer` receives and what the client gets back. The tests share one server and
 * one client connection, and each sets `answer` before it asks. Several end a stream early, from
 * either side, to show that a partial body fails instead of looking complete and that abandoned
 * work is cancelled.
 */
import { once } from 'node:events';
import { type ClientHttp2Stream, connect, createServer } from 'node:http2';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { Fetch } from '../road/fetch.ts';
import { serve } from './serve.ts';

let answer: Fetch;
/**
 * The arrow function looks up `answer` at each request. Passing `answer` itself would hand over
 * `undefined`, because no test has set it yet.
 */
const server = createServer().on(
  'stream',
  serve(request => answer(request)),
);
let client: ReturnType<typeof connect>;
beforeAll(async () => {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  client = connect(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
});
afterAll(() => {
  client.destroy();
  server.close();
});

const ask = (headers: Record<string, string> = {}, body?: Buffer): ClientHttp2Stream => {
  const stream = client.request({ ':path': '/a?b=1', ':authority': 'cloud.test', ...headers }, { endStream: !body });
  if (body) stream.end(body);
  return stream;
};
const read = async (stream: ClientHttp2Stream) => Buffer.concat(await stream.toArray()).toString();

it('turns what the browser sent into a request, and keeps cookies in this process', async () => {
  let seen: Request | undefined;
  answer = async request => {
    seen = request;
    return new Response(await request.text(), { headers: { 'Set-Cookie': 'a=b', 'X-Kept': 'yes', Connection: 'close' } });
  };
  // No content-length is sent, so the comparison with the small-body limit is made with NaN and
  // fails. The body therefore takes the streaming path through `upload`.
  const large = Buffer.alloc(200_000, 'x');
  const stream = ask({ ':method': 'POST', cookie: 'from=page', 'sec-fetch-dest': 'empty' }, large);
  const [headers] = await once(stream, 'response');
  expect(await read(stream)).toHaveLength(large.length);
  expect(seen?.url).toBe('https://cloud.test/a?b=1');
  expect(seen?.headers.get('cookie')).toBeNull();
  expect(seen?.redirect).toBe('follow');
  expect(headers).toMatchObject({ ':status': 200, 'x-kept': 'yes' });
  expect(headers).not.toHaveProperty('set-cookie');

  await read(ask({ 'sec-fetch-dest': 'iframe' }));
  expect(seen?.redirect).toBe('manual');
});

it('answers HEAD without a body, and cancels the body of the reply', async () => {
  let cancelled = false;
  // This body never delivers anything or ends, so the test would hang if `serve` tried to send it.
  // For HEAD, `respond` already ends the stream, and `serve` then cancels the body.
  answer = async () => new Response(new ReadableStream({ cancel: () => void (cancelled = true) }), { status: 503 });
  const stream = ask({ ':method': 'HEAD' });
  const [headers] = await once(stream, 'response');
  expect([headers[':status'], await read(stream), cancelled]).toEqual([503, '', true]);
});

it('never makes half a body look complete', async () => {
  answer = async () => {
    let first = true;
    return new Response(
      new ReadableStream({
        // The first pull delivers 'half' and the second one fails, after the headers have already
        // been sent. Only a destroyed stream can still tell the client about the failure.
        pull(controller) {
          if (first) controller.enqueue(Buffer.from('half'));
          else controller.error(new Error('broke off'));
          first = false;
        },
      }),
    );
  };
  await expect(read(ask())).rejects.toThrow();
});

it('never makes half an upload look complete, and answers even if nobody reads the whole upload', async () => {
  // Leaves the upload open after 200,000 bytes, so the caller decides whether it is aborted or
  // ended.
  const begin = () => {
    const abort = new AbortController();
    const stream = client.request({ ':path': '/', ':authority': 'cloud.test', ':method': 'POST' }, { signal: abort.signal });
    stream.on('error', () => {}).write(Buffer.alloc(200_000));
    return { stream, abort };
  };
  let received: Promise<string> | undefined;
  answer = async request => {
    received = request.text();
    return new Response(await received);
  };
  const { abort } = begin();
  // Abort only once `answer` is reading the body. Earlier, `received` would still be undefined and
  // there would be no reader to fail.
  await expect.poll(() => received !== undefined).toBe(true);
  abort.abort();
  await expect(received).rejects.toThrow();

  // Reads one piece and gives up. Cancelling makes `upload` resume the stream, which discards the
  // rest, so the client can finish sending and get its reply.
  answer = async request => {
    const reader = request.body!.getReader();
    await reader.read();
    await reader.cancel();
    return new Response('enough');
  };
  expect(await read(begin().stream.end())).toBe('enough');
});

it('reads only as fast as the page does, and stops when the page leaves', async () => {
  let pulled = 0;
  let cancelled = false;
  answer = async () =>
    new Response(
      new ReadableStream({
        pull(controller) {
          pulled++;
          controller.enqueue(new Uint8Array(256 * 1024));
        },
        cancel() {
          cancelled = true;
        },
      }),
    );
  const stream = ask();
  await once(stream, 'response');
  // Nobody reads the reply yet, so the pulls must stop once the buffers are full. The first pause
  // gives them time to fill, and the second shows that nothing more is pulled.
  await pause(100);
  const stopped = pulled;
  await pause(100);
  expect(pulled).toBe(stopped);
  // Twenty pieces of 256 KiB would be 5 MiB, far above the 512 KiB at which `send` waits for the
  // stream to drain.
  expect(stopped).toBeLessThan(20);
  stream.close();
  await expect.poll(() => cancelled).toBe(true);
});

it('cancels the work when the page gives up before the reply', async () => {
  let signal: AbortSignal | undefined;
  answer = request => {
    signal = request.signal;
    // The reply never comes, so only the client's close can abort the signal.
    return new Promise(() => {});
  };
  const stream = ask();
  await expect.poll(() => signal).toBeDefined();
  stream.close();
  await expect.poll(() => signal?.aborted).toBe(true);
});
