import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { Fetch } from '../road/fetch.ts';
import { withHeaders } from '../road/whole-response.ts';
import { urlOf } from '../rules/cloud-paths.ts';
import { type DownloadEnd, PAGE_FILE_PATH } from '../rules/manual-downloads.ts';
import { createDownload, type DownloadSource, withoutEndMark } from './downloads.ts';
import { PRIVATE_PATHS, type SentAhead } from './messages.ts';
import { DOCUMENT_KINDS } from './serve.ts';
import type { DesktopDownload, DesktopSession } from './types.ts';

const nothing = () => new Response(null, { status: 204 });
const nameIn = (url: URL) => url.searchParams.get('name') ?? '';
const refused = () => new Response(null, { status: 403 });

/**
 * Removes a header that makes the browser replace the page's process by a new one, which takes time. The header protects a
 * document from the windows that it opens or that opened it. Our document doesn't need this: nobody opens it, every window that
 * it opens is closed immediately, and the private window for other sites shares nothing with it.
 */
const withoutOpenerPolicy = (reply: Response) => withHeaders(reply, { 'Cross-Origin-Opener-Policy': null });

/** Bytes are deleted if no bridge call fetches them within this time, for example because the page was closed. */
const FORGET_BYTES_MS = 60_000;

export interface WindowSession extends DesktopSession {
  /** Answers the window's requests. */
  readonly answer: Fetch;
  /** Downloads the file behind a link. */
  download(url: string, name: string): Promise<void>;
  /** Returns the argument of a bridge call with its bytes, which the page has sent ahead in a separate request. */
  fetchBytes(value: unknown): unknown;
}

export function createSession(options: { origin: string; title: string; icon: string }): WindowSession {
  const { origin } = options;
  let road: Fetch = async () => new Response(null, { status: 503 });
  const handlers = new Set<(download: DesktopDownload) => Promise<DownloadEnd>>();
  const bytes = new Map<string, Uint8Array>();

  /** Resolves when the download has been saved, cancelled or interrupted. */
  async function start(source: DownloadSource): Promise<DownloadEnd> {
    const download = createDownload(source);
    const [handler] = handlers;
    try {
      return (await handler?.(download)) ?? { state: 'cancelled' };
    } finally {
      // Stops the download if no handler has saved it. A download that has ended isn't affected.
      download.cancel();
    }
  }

  const manifest = () => ({
    id: '/',
    start_url: '/',
    scope: '/',
    name: options.title,
    display_override: ['window-controls-overlay', 'standalone'],
    display: 'standalone',
    theme_color: '#171717',
    background_color: '#171717',
    icons: [{ src: PRIVATE_PATHS.icon, sizes: '512x512', type: 'image/png' }],
  });

  const own: Record<string, (request: Request, url: URL) => Promise<Response> | Response> = {
    [PRIVATE_PATHS.install]: () =>
      new Response(`<!doctype html><link rel="manifest" href="${PRIVATE_PATHS.manifest}">`, {
        headers: { 'Content-Type': 'text/html' },
      }),
    [PRIVATE_PATHS.manifest]: () => Response.json(manifest()),
    [PRIVATE_PATHS.icon]: async () => new Response(await readFile(options.icon), { headers: { 'Content-Type': 'image/png' } }),
    [PRIVATE_PATHS.download]: async (request, url) => {
      const { url: address, size, lost } = Object.fromEntries(url.searchParams);
      const headers: Record<string, string> = size ? { 'Content-Length': size } : {};
      const reply = new Response(request.body, { headers, status: lost ? 404 : 200 });
      return Response.json(await start({ urlChain: address ? [address] : [], name: nameIn(url), reply }));
    },
    [PAGE_FILE_PATH]: async (request, url) => {
      const mark = url.searchParams.get('mark');
      if (!mark || !request.body) return refused();
      const page = new AbortController();
      const leave = () => page.abort();
      request.signal.addEventListener('abort', leave);
      const reply = new Response(request.body.pipeThrough(withoutEndMark(mark, leave)));
      // An address that no other download has. With it the program can tell the user the result and show the file.
      const urlChain = [`blob:${origin}/${encodeURIComponent(mark)}`];
      return Response.json(await start({ urlChain, name: nameIn(url), reply, maker: page.signal }));
    },
    [PRIVATE_PATHS.bytes]: async request => {
      const id = randomUUID();
      bytes.set(id, new Uint8Array(await request.arrayBuffer()));
      setTimeout(() => bytes.delete(id), FORGET_BYTES_MS).unref();
      return new Response(id);
    },
  };

  return {
    handle(answer) {
      road = answer;
    },
    onDownload(handler) {
      handlers.add(handler);
      return () => handlers.delete(handler);
    },

    async answer(request) {
      const url = urlOf(request);
      const kind = request.headers.get('sec-fetch-dest') ?? '';
      const site = request.headers.get('sec-fetch-site');
      // Requests of the browser itself: no page made them.
      if (site === 'none' && kind === 'empty') return refused();
      // Another host could redirect a page's write request to the cloud, and it would be sent with the user's session.
      const writes = request.method !== 'GET' && request.method !== 'HEAD';
      if (writes && url.origin === origin && site !== 'same-origin') return refused();
      const asDocument = DOCUMENT_KINDS.has(kind);
      // Links are checked before they are followed, but redirects aren't. So refuse documents of other hosts here.
      if (asDocument && url.origin !== origin) return nothing();
      const answerOwn = url.origin === origin ? own[url.pathname] : undefined;
      if (answerOwn) return answerOwn(request, url);

      const reply = await road(request);
      if (!asDocument || !/^\s*attachment\b/i.test(reply.headers.get('content-disposition') ?? '')) {
        return kind === 'document' ? withoutOpenerPolicy(reply) : reply;
      }
      const again = () => road(new Request(request.url, { headers: request.headers }));
      start({ urlChain: [request.url], reply, again }).catch(() => {});
      return nothing();
    },

    async download(address, name) {
      const ask = () => road(new Request(address, { headers: { 'Sec-Fetch-Dest': 'empty', 'Sec-Fetch-Site': 'same-origin' } }));
      const reply = await ask();
      const urlChain = reply.url && reply.url !== address ? [address, reply.url] : [address];
      await start({ urlChain, name, reply, again: ask });
    },

    fetchBytes: function restore(value: unknown): unknown {
      if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
      const id = (value as SentAhead).$bytes;
      if (typeof id === 'string') {
        const found = bytes.get(id);
        bytes.delete(id);
        return found;
      }
      return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, restore(part)]));
    },
  };
}
