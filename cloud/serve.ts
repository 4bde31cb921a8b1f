// Runs the simulated cloud as a web server of its own, for tests and for browsers on this computer:
//   npx tsx cloud/serve.ts --port 8787 --folder DIR [--pace demo|staged|instant] [--pages DIR] [--releases DIR]
//     [--cert FILE --key FILE]
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize } from 'node:path';
import { parseArgs } from 'node:util';
import type { Fetch } from '../app/road/fetch.ts';
import { type CloudOptions, createCloud, type SimulatedCloud } from './index.ts';
import { answerHttpRequest } from './remote.ts';
import { sampleAccounts } from './sample.ts';
import { SAMPLE_PASSWORD } from './account/accounts.ts';

export interface ServeOptions extends Omit<CloudOptions, 'hosts' | 'pages'> {
  /** 0 takes any free port. */
  port?: number;
  /** Folder of the built pages. */
  pages?: string;
  /** With certificate and key the server speaks https. */
  tls?: { cert: string; key: string };
}

/** Listens on this machine only: everybody knows the sample accounts' password. */
export async function openCloudServer(
  o: ServeOptions = {},
): Promise<{ origin: string; cloud: SimulatedCloud; close(): Promise<void> }> {
  // The cloud needs to know its origin, and the origin contains a port that is known only after
  // listening. So the server starts with this substitute, and `handle` reads both variables anew
  // at each request, which lets the real values take over later.
  let answer: Fetch = async () => new Response(null, { status: 503 });
  let origin = '';
  const handle = (incoming: IncomingMessage, outgoing: ServerResponse) =>
    void answerHttpRequest(incoming, outgoing, answer, new URL(incoming.url ?? '/', origin).href);
  const server = o.tls ? createSecureServer(o.tls, handle) : createServer(handle);
  // A port that is already in use is reported as an `error` event, not as an exception. Without
  // the listener for it, the caller's promise would never reject.
  await new Promise<void>((done, fail) => server.once('error', fail).listen(o.port ?? 0, '127.0.0.1', done));
  // Asks the server for the port instead of using `o.port`, which may be 0 or absent.
  origin = `${o.tls ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // `port` and `tls` concern only the server. `pages` is a folder name here, but the cloud expects
  // a function that answers requests, so it is converted below.
  const { port, pages, tls, ...options } = o;
  const cloud = createCloud({ ...options, hosts: { cloud: origin }, ...(pages ? { pages: pageFiles(pages) } : {}) });
  answer = cloud.fetch;
  return {
    origin,
    cloud,
    async close() {
      // `server.close` calls back only when no connection is left, so a browser's open connections
      // are cut first. The cloud closes last, when the server no longer passes requests to it.
      server.closeAllConnections();
      await new Promise(done => server.close(done));
      await cloud.close();
    },
  };
}

const TYPES: Record<string, string> = {
  ...{ '.html': 'text/html; charset=utf-8', '.js': 'text/javascript; charset=utf-8', '.css': 'text/css; charset=utf-8' },
  ...{ '.svg': 'image/svg+xml', '.png': 'image/png', '.json': 'application/json', '.wasm': 'application/wasm' },
};

const pageFiles =
  (folder: string): Fetch =>
  async request => {
    // `/` becomes `/index.html` and `/docs/` becomes `/docs/index.html`. A path without an
    // extension, such as `/home`, gets `.html` further down.
    const path = normalize(decodeURIComponent(new URL(request.url).pathname)).replace(/\/$/, '/index.html');
    try {
      // A normalised absolute path can't lead out of the folder it is joined to.
      const file = extname(path) ? path : `${path}.html`;
      return new Response(await readFile(join(folder, file)), {
        headers: { 'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream' },
      });
    } catch {
      // Any failure to read ends here, for instance when the path names a folder, not just a
      // missing file.
      return new Response('Not found', { status: 404, headers: { 'Content-Type': 'text/plain' } });
    }
  };

// True only when Node was started with this module, so importing `openCloudServer` elsewhere
// starts nothing.
if (process.argv[1] === import.meta.filename) {
  const text = { type: 'string' } as const;
  const { values } = parseArgs({
    options: { port: text, folder: text, pace: text, pages: text, releases: text, cert: text, key: text },
  });
  // Both options are needed for https; with only one of them the server speaks plain http.
  const tls =
    values.cert && values.key ? { cert: readFileSync(values.cert, 'utf8'), key: readFileSync(values.key, 'utf8') } : undefined;
  const { origin, cloud, close } = await openCloudServer({
    port: Number(values.port ?? 8787),
    folder: values.folder,
    pace: (values.pace ?? 'demo') as CloudOptions['pace'],
    sampleWorks: true,
    pages: values.pages ?? join(import.meta.dirname, '../build/ui'),
    releases: values.releases,
    ...(tls ? { tls } : {}),
  });
  const accounts = sampleAccounts(cloud.inside)
    .map(({ username, role, balance }) => `  ${username.padEnd(10)}${role.padEnd(8)}${balance}`)
    .join('\n');
  // The restart test takes the first `http:` address in this output as the origin, so the origin
  // must stay ahead of other addresses.
  console.log(
    `Simulated cloud: ${origin}\nDownload site: ${origin}/home\nAccounts, all with the password ${SAMPLE_PASSWORD}:\n${accounts}`,
  );
  // `once` removes the handler after its first call, so a repeated Ctrl+C ends the program at once
  // if closing hangs. `finally` exits even if closing fails.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void close().finally(() => process.exit()));
}
