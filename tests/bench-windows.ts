/**
 * Opens two windows that load the same pages and read the same bytes from one local https server. One belongs to the program, and
 * its requests go through all of the program's layers. The other is the same browser without the program. Neither is driven by
 * puppeteer, which would slow every request.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { createSecureServer, type Http2ServerRequest, type Http2ServerResponse } from 'node:http2';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { Readable, type Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { WebSocket } from 'undici';
import { pageFile } from '../app/rules/routes.ts';
import { findBrowser } from '../app/shell/browser.ts';
import { createIdentity } from '../app/shell/certificate.ts';
import { buildFolder } from '../scripts/build-folder.mjs';

const headless = process.env['DAVEDU_BENCH_SHOWN'] !== '1';

export interface OpenWindow {
  /** When its process was started, in milliseconds since 1970. */
  readonly startedAt: number;
  /** The main process; for the browser alone, the browser's process. */
  readonly process: ChildProcess;
  /** Runs a function in the page. */
  run<A extends unknown[], T>(work: (...args: A) => T | Promise<T>, ...args: A): Promise<T>;
  close(): Promise<void>;
}

export interface Launcher {
  /**
   * Starts the program and waits until its page has loaded. With `server`, its cloud is the local server, reached through the
   * network like the real one. With `inside`, the simulated cloud runs in the program: only the program's own time is measured.
   */
  openProgram(cloud?: 'server' | 'inside', env?: NodeJS.ProcessEnv): Promise<OpenWindow>;
  /** Starts the browser alone and waits until its page has loaded. */
  openBare(): Promise<OpenWindow>;
  close(): Promise<void>;
}

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'application/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
};
const piece = Buffer.alloc(256 * 1024, 7);

function* pieces(bytes: number) {
  for (let left = bytes; left > 0; left -= piece.length) yield left < piece.length ? piece.subarray(0, left) : piece;
}

/** Serves the page files, a small reply for every path of the cloud, and as many bytes as the query's `bytes` asks for. */
async function answer(request: Http2ServerRequest, reply: Http2ServerResponse): Promise<void> {
  const url = new URL(request.url, 'https://localhost');
  const bytes = Number(url.searchParams.get('bytes'));
  if (bytes) {
    reply.writeHead(200, { 'content-type': 'video/mp4', 'content-length': bytes });
    await pipeline(Readable.from(pieces(bytes)), reply as unknown as Writable);
  } else if (/^\/(?:api|auth|v1)\//.test(url.pathname)) {
    request.resume();
    reply.writeHead(url.pathname === '/auth/me' ? 401 : 200, { 'content-type': 'application/json' });
    reply.end('{"ok":false,"error":"请先登录","authenticated":false,"user":null}');
  } else {
    const top = request.headers['sec-fetch-dest'] === 'document';
    const page = pageFile(url.pathname);
    const name = page ? (top ? 'workspace.html' : page) : url.pathname.slice(1);
    const content = await readFile(join(buildFolder, 'ui', name)).catch(() => null);
    reply.writeHead(content ? 200 : 404, {
      'content-type': TYPES[extname(name)] ?? 'application/octet-stream',
      'cache-control': 'no-store',
    });
    reply.end(content ?? '');
  }
}

/** Connects to the browser's page. The browser writes the number of its debugging port into its profile. */
async function attach(
  profile: string,
  origin: string,
): Promise<{ send(method: string, params: object): Promise<unknown>; close(): void }> {
  const file = join(profile, 'DevToolsActivePort');
  while (!existsSync(file) || !readFileSync(file, 'utf8').includes('\n')) await pause(5);
  const [port, path] = readFileSync(file, 'utf8').split('\n');
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`);
  await new Promise((resolve, reject) => {
    socket.onopen = resolve;
    socket.onerror = reject;
  });
  const waiting = new Map<number, (message: { result?: unknown; error?: { message: string } }) => void>();
  socket.onmessage = event => {
    const message = JSON.parse(String(event.data));
    waiting.get(message.id)?.(message);
    waiting.delete(message.id);
  };
  let id = 0;
  const send = (method: string, params: object, sessionId?: string) =>
    new Promise<unknown>((resolve, reject) => {
      waiting.set(++id, ({ result, error }) => (error ? reject(new Error(error.message)) : resolve(result)));
      socket.send(JSON.stringify({ id, method, params, sessionId }));
    });
  for (;;) {
    const { targetInfos } = (await send('Target.getTargets', {})) as {
      targetInfos: { type: string; url: string; targetId: string }[];
    };
    const page = targetInfos.find(target => target.type === 'page' && target.url.startsWith(origin));
    if (page) {
      const { sessionId } = (await send('Target.attachToTarget', { targetId: page.targetId, flatten: true })) as {
        sessionId: string;
      };
      return { send: (method, params) => send(method, params, sessionId), close: () => socket.close() };
    }
    await pause(5);
  }
}

export async function openLauncher(): Promise<Launcher> {
  const identity = createIdentity(Date.now(), 'localhost');
  const server = createSecureServer({ key: identity.key, cert: identity.cert, allowHTTP1: true }, (request, reply) => {
    answer(request, reply).catch(() => reply.stream?.destroy());
  });
  server.on('sessionError', () => {});
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const origin = `https://localhost:${(server.address() as AddressInfo).port}`;
  const folder = mkdtempSync(join(tmpdir(), 'davedu-bench-'));
  const certificate = join(folder, 'server.pem');
  writeFileSync(certificate, identity.cert);
  const children = new Set<ChildProcess>();
  // Close the windows also when the run fails or is interrupted.
  process.on('exit', () => {
    for (const child of children) child.kill();
  });
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => process.exit(1));

  const side = async (child: ChildProcess, startedAt: number, profile: string, at = origin): Promise<OpenWindow> => {
    children.add(child);
    child.once('exit', () => children.delete(child));
    const ended = once(child, 'exit').then(() => Promise.reject(new Error('It ended instead of opening')));
    const page = await Promise.race([attach(profile, at), ended]);
    ended.catch(() => {});
    const opened: OpenWindow = {
      startedAt,
      process: child,
      async run(work, ...args) {
        // The compiler wraps named functions in calls of `__name`, which doesn't exist in the page.
        const expression = `globalThis.__name ??= value => value; (${work})(...${JSON.stringify(args)})`;
        const { result, exceptionDetails } = (await page.send('Runtime.evaluate', {
          expression,
          awaitPromise: true,
          returnByValue: true,
        })) as {
          result: { value: never };
          exceptionDetails?: { exception?: { description?: string } };
        };
        if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? 'The page failed');
        return result.value;
      },
      async close() {
        page.close();
        const ended = child.exitCode === null ? once(child, 'exit') : undefined;
        child.kill('SIGTERM');
        await ended;
        rmSync(join(profile, 'DevToolsActivePort'), { force: true });
      },
    };
    // While the page is loading, the browser may still replace it. A call that is running in it then fails.
    while (!(await opened.run(() => location.protocol === 'https:' && document.readyState === 'complete').catch(() => false))) {
      await pause(20);
    }
    return opened;
  };

  return {
    openProgram(cloud = 'server', env = {}) {
      const userData = join(folder, `program-${cloud}`);
      const startedAt = Date.now();
      const child = spawn(process.execPath, [join(buildFolder, 'main.cjs'), `--user-data-dir=${userData}`], {
        // The program ends when this channel closes, so it also ends when this process crashes.
        stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
        env: {
          ...process.env,
          HOME: folder,
          ...(cloud === 'server' ? { DAVEDU_CLOUD_ORIGIN: origin } : { DAVEDU_CLOUD: join(folder, 'cloud') }),
          DAVEDU_DEBUGGING: '1',
          DAVEDU_HEADLESS: headless ? '1' : '',
          NODE_EXTRA_CA_CERTS: certificate,
          NODE_NO_WARNINGS: '1',
          ...env,
        },
      });
      return side(child, startedAt, join(userData, 'browser'), cloud === 'server' ? origin : 'https://');
    },
    openBare() {
      const profile = join(folder, 'bare');
      const startedAt = Date.now();
      const child = spawn(
        findBrowser(),
        [
          ...(headless ? ['--headless=new'] : []),
          ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
          `--user-data-dir=${profile}`,
          `--ignore-certificate-errors-spki-list=${identity.fingerprint}`,
          '--remote-debugging-port=0',
          ...'--test-type --no-first-run --no-default-browser-check --password-store=basic --force-dark-mode --disable-quic'.split(
            ' ',
          ),
          ...'--disable-background-networking --disable-component-update --disable-sync --window-size=1440,940'.split(' '),
          `--app=${origin}/`,
        ],
        { stdio: 'ignore' },
      );
      return side(child, startedAt, profile);
    },
    async close() {
      server.close();
      // The browser's last processes may still write for a moment.
      await rm(folder, { recursive: true, force: true, maxRetries: 20 }).catch(() => {});
    },
  };
}

export const median = (values: number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;
export const round = (value: number, digits = 2): number => Number(value.toFixed(digits));
