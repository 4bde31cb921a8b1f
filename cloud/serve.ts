// Runs the simulated cloud as a web server of its own, for tests and browsers that reach it over the network:
//   npx tsx cloud/serve.ts --port 8787 --folder DIR [--pace demo|staged|instant] [--pages DIR] [--cert FILE --key FILE]
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { parseArgs } from 'node:util';
import type { Fetch } from '../app/road/fetch.ts';
import { type CloudOptions, createCloud, type SimulatedCloud } from './index.ts';
import { samplePassword } from './sample.ts';

export interface ServeOptions extends Omit<CloudOptions, 'hosts' | 'pages'> {
  /** 0 takes any free one. */
  port?: number;
  /** Folder of the built pages. */
  pages?: string;
  /** With certificate and key the server speaks https. */
  tls?: { cert: string; key: string };
}

/** Listens on this machine only: everybody knows the sample accounts' password. */
export async function serveCloud(
  o: ServeOptions = {},
): Promise<{ origin: string; cloud: SimulatedCloud; close(): Promise<void> }> {
  let answer: Fetch = async () => new Response(null, { status: 503 });
  let origin = '';
  const handle = (message: IncomingMessage, reply: ServerResponse) =>
    void pass(message, reply, origin, answer).catch(() => message.socket.destroy());
  const server = o.tls ? createSecureServer(o.tls, handle) : createServer(handle);
  await new Promise<void>((done, fail) => server.once('error', fail).listen(o.port ?? 0, '127.0.0.1', done));
  origin = `${o.tls ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { port, pages, tls, ...options } = o;
  const cloud = createCloud({ ...options, hosts: { cloud: origin }, ...(pages ? { pages: pageFiles(pages) } : {}) });
  answer = cloud.fetch;
  return {
    origin,
    cloud,
    async close() {
      server.closeAllConnections();
      await new Promise(done => server.close(done));
      await cloud.close();
    },
  };
}

async function pass(message: IncomingMessage, reply: ServerResponse, origin: string, answer: Fetch): Promise<void> {
  const gone = new AbortController();
  reply.once('close', () => gone.abort());
  const headers = new Headers();
  for (const [name, value] of Object.entries(message.headers)) if (value !== undefined) headers.set(name, String(value));
  const method = message.method ?? 'GET';
  const body = method === 'GET' || method === 'HEAD' ? undefined : Readable.toWeb(message);
  const init = { method, headers, signal: gone.signal, ...(body ? { body, duplex: 'half' } : {}) } as RequestInit;
  const response = await answer(new Request(new URL(message.url ?? '/', origin), init));
  const sent = Object.fromEntries([...response.headers].filter(([name]) => name !== 'set-cookie'));
  reply.writeHead(response.status, { ...sent, 'set-cookie': response.headers.getSetCookie() });
  if (response.body) await pipeline(Readable.fromWeb(response.body as Parameters<typeof Readable.fromWeb>[0]), reply);
  else reply.end();
}

const types: Record<string, string> = {
  ...{ '.html': 'text/html; charset=utf-8', '.js': 'text/javascript; charset=utf-8', '.css': 'text/css; charset=utf-8' },
  ...{ '.svg': 'image/svg+xml', '.png': 'image/png', '.json': 'application/json', '.wasm': 'application/wasm' },
};

const pageFiles =
  (folder: string): Fetch =>
  async request => {
    const path = normalize(decodeURIComponent(new URL(request.url).pathname)).replace(/\/$/, '/index.html');
    try {
      // A normalised absolute path can't lead out of the folder it is joined to.
      const file = extname(path) ? path : `${path}.html`;
      return new Response(await readFile(join(folder, file)), {
        headers: { 'Content-Type': types[extname(file)] ?? 'application/octet-stream' },
      });
    } catch {
      return new Response('Not found', { status: 404, headers: { 'Content-Type': 'text/plain' } });
    }
  };

if (process.argv[1] === import.meta.filename) {
  const text = { type: 'string' } as const;
  const { values } = parseArgs({ options: { port: text, folder: text, pace: text, pages: text, cert: text, key: text } });
  const tls =
    values.cert && values.key ? { cert: readFileSync(values.cert, 'utf8'), key: readFileSync(values.key, 'utf8') } : undefined;
  const { origin, close } = await serveCloud({
    port: Number(values.port ?? 8787),
    folder: values.folder,
    pace: (values.pace ?? 'demo') as CloudOptions['pace'],
    sampleWorks: true,
    pages: values.pages,
    ...(tls ? { tls } : {}),
  });
  console.log(`Simulated cloud: ${origin}\nAccounts: demo, studio, owner and others; password ${samplePassword}`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void close().finally(() => process.exit()));
}
