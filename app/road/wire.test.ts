/*
 * Sends requests through createNetwork to small servers on the loopback address and checks what
 * the caller gets back: bodies, headers, error codes and how much is buffered. Most tests start
 * their server with serve(), which keeps it in `server` so that afterEach can close it. They share
 * one network that connects directly; the tests about proxies build a network of their own and
 * close it. The short pauses give data time to move, or the other side time to notice a closed
 * connection.
 */
import { once } from 'node:events';
import { createServer, type RequestListener, type Server, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { type AddressInfo, connect, createServer as createTcpServer } from 'node:net';
import { gzipSync } from 'node:zlib';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { createIdentity } from '../shell/certificate.ts';
import { createNetwork } from './network.ts';
import { networkFailure } from './network-failure.ts';
import { peekJson } from './whole-response.ts';

/**
 * Holds one server at a time. If a test started a second one this way, afterEach could no longer
 * close the first.
 */
let server: Server | undefined;
const network = createNetwork({ proxyFor: async () => 'DIRECT' });

/**
 * Port 0 lets the system pick a free port, which is known only once the server listens, so the
 * address is built after that event.
 */
async function serve(listener: RequestListener): Promise<string> {
  server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
afterEach(() => {
  // close() doesn't cut replies in progress, and several tests leave theirs unfinished, so the
  // connections are ended first.
  server?.closeAllConnections();
  server?.close();
});

/**
 * As large as READ_AHEAD_BYTES in wire.ts, so a single unread piece already fills the read-ahead.
 */
const piece = Buffer.alloc(256 * 1024, 7);
const pause = (ms: number) => new Promise(done => setTimeout(done, ms));

describe('the wire', () => {
  it('stops reading JSON that unpacks to far too much, and keeps little of it in memory', async () => {
    // Gzip members may follow one another. 300 of them unpack to 300 MiB of blanks, and the last
    // adds `{}`. Blanks are allowed in JSON, so the whole would parse: undefined can only mean
    // that peekJson gave up.
    const packed = gzipSync(Buffer.alloc(1 << 20, ' '));
    const address = await serve((_, reply) =>
      reply.writeHead(200, { 'Content-Encoding': 'gzip' }).end(Buffer.concat([...Array(300).fill(packed), gzipSync('{}')])),
    );
    const before = process.memoryUsage().arrayBuffers;
    const reply = await network.exchange(new Request(address));
    expect(await peekJson(reply)).toBeUndefined();
    // Gives the decoder time to unpack more, in case nothing holds it back.
    await pause(500);
    expect(process.memoryUsage().arrayBuffers - before).toBeLessThan(64 << 20);
    await reply.body?.cancel();
  });

  it('passes on a body with an unknown encoding', async () => {
    // `constructor` is a name that every plain object inherits. A decoder table that was a plain
    // object would find a function here; the Map in wire.ts finds nothing.
    const address = await serve((_, reply) => reply.writeHead(200, { 'Content-Encoding': 'constructor' }).end('as it is'));
    expect(await (await network.exchange(new Request(address))).text()).toBe('as it is');
  });

  it('speaks TLS to an https proxy', async () => {
    const proxy = createTcpServer().listen(0, '127.0.0.1');
    await once(proxy, 'listening');
    const through = createNetwork({ proxyFor: async () => `HTTPS localhost:${(proxy.address() as AddressInfo).port}` });
    // The proxy never answers the handshake, so this exchange can't succeed. Its rejection is
    // caught here because nobody awaits it.
    through.exchange(new Request('https://cloud.test/')).catch(() => {});
    const [socket] = await once(proxy, 'connection');
    const [first] = await once(socket, 'data');
    const TLS_HANDSHAKE = 22;
    // The first byte of a TLS record tells its type. An unencrypted CONNECT request would begin
    // with the letter C, which is 67.
    expect(first[0]).toBe(TLS_HANDSHAKE);
    socket.destroy();
    proxy.close();
    await through.close();
  });

  it('checks certificates even if an environment variable turns the check off', async () => {
    vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
    server = createSecureServer(createIdentity(), (_, reply) => reply.end()).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const asked = network.exchange(new Request(`https://127.0.0.1:${(server.address() as AddressInfo).port}`));
    // The variable is restored only after the exchange has settled, because it must still be set
    // while the connection is made.
    await expect(asked.finally(() => vi.unstubAllEnvs())).rejects.toThrow(/CERT/);
  });

  it('slows a fast server down while nobody reads', async () => {
    // Counts what the server has handed to write(), not what the client has received.
    let sent = 0;
    const address = await serve(async (_, reply) => {
      for (let i = 0; i < 400 && !reply.destroyed; i++) {
        sent += piece.length;
        // write() returns false once the reply's buffer is full. Without waiting for 'drain', the
        // loop would queue all 100 MiB in the server, and `sent` would say nothing about the
        // client.
        if (!reply.write(piece)) await once(reply, 'drain').catch(() => {});
      }
      reply.end();
    });
    const { body } = await network.exchange(new Request(address));
    await pause(300);
    // Little more than the buffers that the system keeps for both ends of a connection.
    expect(sent).toBeLessThan(20 << 20);
    // Now that somebody reads, the paused connection must go on and deliver all 400 pieces without
    // a loss.
    let size = 0;
    for await (const part of body!) size += part.length;
    expect(size).toBe(400 * piece.length);
  });

  it.each([
    ['before any reply', () => {}, /^ERR_EMPTY_RESPONSE$/],
    [
      'within a body of known length',
      (reply: ServerResponse) => reply.writeHead(200, { 'Content-Length': 1000 }).write('part'),
      /^ERR_CONTENT_LENGTH_MISMATCH$/,
    ],
    ['within a chunked body', (reply: ServerResponse) => reply.writeHead(200).write('part'), /^ERR_INCOMPLETE_CHUNKED_ENCODING$/],
  ])('reports a connection that breaks %s', async (_, begin, code) => {
    const address = await serve(async (_, reply) => {
      begin(reply);
      await pause(20);
      // Ends the socket below the reply, so neither the missing 996 of 1000 bytes nor the closing
      // chunk is sent.
      reply.socket?.end();
    });
    // A break before the headers rejects exchange() itself; a later one rejects text(). The one
    // catch at the end takes both.
    const error = await network
      .exchange(new Request(address))
      .then(reply => reply.text())
      .catch((error: unknown) => error);
    expect(networkFailure(error).code).toMatch(code);
  });

  it('reports a fault in the body when the body is read, even if it came in one packet with the headers', async () => {
    const address = await serve(request =>
      request.socket.write('HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\nno size'),
    );
    // This must resolve although the faulty chunk size may already have been parsed: fail() in
    // wire.ts first hands out the reply, then puts the error into its body.
    const reply = await network.exchange(new Request(address));
    await expect(reply.text()).rejects.toThrow();
  });

  it('ends the exchange when the caller cancels, before and after the headers', async () => {
    const closed: string[] = [];
    const address = await serve((request, reply) => {
      reply.on('close', () => closed.push(request.url ?? ''));
      // `/silent` gets no reply at all, and `/body` gets headers and a part but no end. So the
      // abort below comes before the headers in one case and after them in the other.
      if (request.url === '/body') reply.writeHead(200).write('part');
    });
    for (const path of ['/silent', '/body']) {
      const caller = new AbortController();
      const exchange = network.exchange(new Request(address + path, { signal: caller.signal })).then(reply => reply.text());
      // The request must have reached the server before the abort, or `closed` would lack its
      // path.
      await pause(50);
      caller.abort(new Error('enough'));
      await expect(exchange).rejects.toThrow('enough');
    }
    // Here the caller drops the body without a signal. The server must notice that too, which
    // gives the second `/body` in the list.
    const { body } = await network.exchange(new Request(`${address}/body`));
    await body!.cancel();
    await pause(50);
    expect(closed).toEqual(['/silent', '/body', '/body']);
  });

  it('unpacks compressed replies, but asks for a range uncompressed, and keeps `Accept-Encoding: identity`', async () => {
    const address = await serve((request, reply) => {
      const packed = request.headers['accept-encoding']?.includes('gzip') || request.url === '/always';
      reply.writeHead(200, packed ? { 'Content-Encoding': 'gzip' } : {}).end(packed ? gzipSync('文字') : 'plain');
    });
    const reply = await network.exchange(new Request(address));
    // The header has to go along with the packing; otherwise a reader would try to unpack the text
    // again.
    expect([await reply.text(), reply.headers.get('content-encoding')]).toEqual(['文字', null]);
    const plain = { 'Accept-Encoding': 'identity' };
    for (const headers of [{ Range: 'bytes=0-4' }, plain]) {
      expect(await (await network.exchange(new Request(address, { headers }))).text()).toBe('plain');
    }
    // This server packs even though the caller asked for plain bytes. The reply stays packed and
    // keeps its header, so the caller can tell.
    const stubborn = await network.exchange(new Request(`${address}/always`, { headers: plain }));
    expect(stubborn.headers.get('content-encoding')).toBe('gzip');
    await stubborn.body?.cancel();
  });

  it('sends small bodies with their length, and large ones in parts without it', async () => {
    const address = await serve(async (request, reply) => {
      let size = 0;
      for await (const part of request) size += (part as Buffer).length;
      // Bytes beyond ASCII in a header pass as they are.
      reply.setHeader('X-Name', Buffer.from('名').toString('latin1'));
      // Sent as a Buffer because Node joins a string body to the headers and would encode both as
      // UTF-8, which changes the bytes of X-Name.
      reply.end(Buffer.from(JSON.stringify([size, request.headers['content-length'] ?? null])));
    });
    const post = (body: RequestInit['body'], headers = {}) =>
      network.exchange(new Request(address, { method: 'POST', body, headers, duplex: 'half' } as RequestInit));
    // Code that replaced the body may have left the old length in the headers.
    expect(await (await post('{"a":1}', { 'Content-Length': '99' })).json()).toEqual([7, '7']);
    // 20 pieces make 5 MiB, more than the 1 MiB up to which wire.ts collects a body. It goes out
    // in chunks, so the server sees no length and answers null.
    let left = 20;
    const large = new ReadableStream({ pull: sink => (left-- ? sink.enqueue(piece) : sink.close()) });
    const reply = await post(large);
    expect(await reply.json()).toEqual([20 * piece.length, null]);
    expect(Buffer.from(reply.headers.get('x-name')!, 'latin1').toString()).toBe('名');
  });
});

describe('a proxy', () => {
  // Status 0 stands for a proxy that doesn't listen. The last column is the body if the exchange
  // succeeds, otherwise the error code.
  it.each([
    ['that connects', 200, 'there'],
    ['that refuses', 403, 'ERR_TUNNEL_CONNECTION_FAILED'],
    ['that is not there', 0, 'ERR_PROXY_CONNECTION_FAILED'],
  ])('%s (status %i) gives "%s"', async (_, status, expected) => {
    const asked: string[] = [];
    const proxy = createServer().on('connect', (request, socket) => {
      asked.push(request.url ?? '');
      if (status !== 200) return socket.end(`HTTP/1.1 ${status} Refused\r\n\r\n`);
      // `address` is declared further down, but this runs only when a request arrives, and by then
      // it is set.
      const target = connect(Number(new URL(address).port), '127.0.0.1', () => {
        socket.write('HTTP/1.1 200 OK\r\n\r\n');
        target.pipe(socket).pipe(target);
      });
    });
    proxy.listen(0, '127.0.0.1');
    await once(proxy, 'listening');
    const { port } = proxy.address() as AddressInfo;
    // Listening first and closing then yields a port where nobody answers.
    if (!status) proxy.close();
    const address = await serve((_, reply) => reply.end('there'));
    const behind = createNetwork({ proxyFor: async () => `PROXY 127.0.0.1:${port}` });
    const ask = () => behind.exchange(new Request(address)).then(reply => reply.text());
    expect(await ask().catch((error: unknown) => networkFailure(error).code)).toBe(expected);
    // One CONNECT for one exchange: a refusal isn't tried again.
    expect(asked.length).toBe(status ? 1 : 0);
    // Takes effect on the existing network, so even the cases that failed above now reach the
    // server.
    behind.setProxy('direct');
    expect(await ask()).toBe('there');
    await behind.close();
    proxy.close();
  });
});
