/** A small release server for tests, and a service that reads from it. Waiting times pass quickly, and the disk is real. */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, vi } from 'vitest';
import type { AppRelease } from '../../rules/releases.ts';
import { AppUpdates, type AppUpdatesOptions, type RestartOrder } from './app-updates.ts';
import { ORIGIN, TEST_KEY } from './test-releases.ts';

/** Returns an answer that replaces the server's, or undefined to let the server answer. */
export type Fault = (request: Request) => Response | undefined | Promise<Response | undefined>;

const realPause = globalThis.setTimeout;

/** Moves the fake clock on until the work is done: by 50 ms in each real millisecond. */
export async function finish<T>(work: Promise<T>): Promise<T> {
  let over = false;
  const end = () => (over = true);
  work.then(end, end);
  while (!over) {
    await vi.advanceTimersByTimeAsync(50);
    await new Promise(done => realPause(done, 1));
  }
  return work;
}

export function releaseServer() {
  const served = {
    folder: '',
    feed: { ok: true, revision: 1 } as Record<string, unknown>,
    files: new Map<string, Uint8Array>(),
    /** Answers that replace the server's. Each is used for one request of a file. */
    faults: [] as Fault[],
    /** For each request of a file: the file's name, and the requested range or "whole". */
    asked: [] as string[],
    orders: [] as RestartOrder[],

    publish(release: AppRelease | null, installer?: Uint8Array, revision = Number(served.feed['revision']) + 1) {
      served.feed = { ok: true, revision, availableReleases: { app: release } };
      if (release && installer) served.files.set(new URL(release.downloadUrl).pathname, installer);
    },
    async fetch(request: Request): Promise<Response> {
      const { pathname } = new URL(request.url);
      if (pathname === '/api/client-release') return Response.json(served.feed);
      const range = request.headers.get('range');
      served.asked.push(`${pathname.split('/').at(-1)} ${range ?? 'whole'}`);
      const instead = await served.faults.shift()?.(request);
      if (instead) return instead;
      const file = served.files.get(pathname);
      return file ? fileReply(file, range) : new Response(null, { status: 404 });
    },
    service: (options: Partial<AppUpdatesOptions> = {}) =>
      new AppUpdates({
        directory: served.folder,
        origin: ORIGIN,
        currentVersion: '1.2.0',
        verificationKey: TEST_KEY,
        system: { platform: 'win32', arch: 'x64' },
        fetcher: served.fetch,
        restart: async order => void served.orders.push(order),
        ...options,
      }),
    names: async () => (await readdir(served.folder)).sort(),
    read: (name: string) => readFile(join(served.folder, name)),
    write: (name: string, content: string | Uint8Array) => writeFile(join(served.folder, name), content),
  };
  beforeEach(async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'] });
    served.folder = await mkdtemp(join(tmpdir(), 'installers-'));
    Object.assign(served, { feed: { ok: true, revision: 1 }, files: new Map(), faults: [], asked: [], orders: [] });
  });
  afterEach(async () => {
    vi.useRealTimers();
    await rm(served.folder, { recursive: true });
  });
  return served;
}

export function fileReply(file: Uint8Array, range: string | null): Response {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? [];
  if (first === undefined) return new Response(Buffer.from(file), { headers: { 'Content-Length': String(file.length) } });
  const end = last ? Number(last) : file.length - 1;
  const part = Buffer.from(file.subarray(Number(first), end + 1));
  const headers = { 'Content-Range': `bytes ${first}-${end}/${file.length}`, 'Content-Length': String(part.length) };
  return new Response(part, { status: 206, headers });
}

/** Returns a reply that fails after the first bytes. With `silent`, it only stops sending. */
export function brokenReply(file: Uint8Array, bytes: number, { silent = false } = {}): Response {
  let sent = false;
  const body = new ReadableStream<Uint8Array>({
    pull(sink) {
      if (!sent) sink.enqueue(file.subarray(0, bytes));
      else if (silent) return new Promise(() => {});
      else sink.error(new Error('broken'));
      sent = true;
    },
  });
  return new Response(body, { headers: { 'Content-Length': String(file.length) } });
}
