/**
 * Decides what a request of the window is: a page file, answered from disk; a removed feature; or something for the cloud or
 * another host. When the window itself loads a page route, it gets the workspace host, which opens the page in a frame.
 */
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { readdir, realpath } from 'node:fs/promises';
import { extname, join, relative, sep } from 'node:path';
import { HEADER_NAMES, isCloudRoute, urlOf } from '../rules/cloud-paths.ts';
import { refuse } from '../rules/failure.ts';
import { readRange } from '../rules/http-range.ts';
import { pageFiles } from '../rules/page-files.ts';
import { pageFile, removedFeature } from '../rules/routes.ts';
import { type Fetch, setHeaders } from './fetch.ts';
import { fileBody, PIECE_BYTES } from './file-body.ts';
import { diagnosticOf } from './network-failure.ts';
import { WholeResponse, withHeaders } from './whole-response.ts';

export { isCloudRoute } from '../rules/cloud-paths.ts';
export { pageFile } from '../rules/routes.ts';

interface AssetHandlerOptions {
  /** Folder of the page files. */
  root: string;
  origin: string;
  /** Takes the requests that aren't answered here. */
  networkFetch: Fetch;
  /** Look up the files again for each request, for pages under development. */
  live?: boolean;
}

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'application/javascript; charset=utf-8',
  '.mjs': 'application/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.webm': 'video/webm',
  '.mp4': 'video/mp4',
  '.wav': 'audio/wav',
};

const COMMON_HEADERS = {
  [HEADER_NAMES.asset]: 'bundled',
  'Cache-Control': 'no-store',
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'no-referrer',
  'X-Frame-Options': 'SAMEORIGIN',
  'Content-Security-Policy': "frame-ancestors 'self'; object-src 'none'",
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Permissions-Policy': 'camera=(), microphone=(), geolocation=()',
  'Accept-Ranges': 'bytes',
  Vary: 'Sec-Fetch-Dest',
};

/** Maps each file's path in an address to its place on disk. Links are left out, because they could lead to any file. */
async function findFiles(root: string): Promise<Map<string, string>> {
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  const files = entries.filter(entry => entry.isFile()).map(entry => join(entry.parentPath, entry.name));
  return new Map(files.map(file => [relative(root, file).split(sep).join('/'), file]));
}

/** Returns the decoded path, or null if it can't be decoded or could name a file outside the root. */
function decodedPath(pathname: string): string | null {
  try {
    const path = decodeURIComponent(pathname);
    return /[\\\0:]/.test(path) || path.split('/').some(part => part === '.' || part === '..') ? null : path;
  } catch {
    return null;
  }
}

const empty = (status: number, headers?: Record<string, string>) => new Response(null, { status, headers });

function unreachable(error: unknown): Response {
  const diagnostic = diagnosticOf(error);
  if (!diagnostic) return refuse(503, '无法连接云端，请检查网络后重试。');
  const { id, code, reason } = diagnostic;
  return refuse(503, `${reason}（${code}）；可在应用菜单导出连接诊断。诊断编号：${id}`, {
    code: 'desktop_network_error',
    diagnosticId: id,
    networkCode: code,
  });
}

/**
 * Makes sure that the answer of a cloud route is treated as data. Opened as a page of our origin, it could control the program.
 *
 * Without `no-cache`, the window's own cache could give stored answers to the next account, or old ones to a page.
 */
function asData(reply: Response): Response {
  const asks = /no-store|no-cache/i.test(reply.headers.get('cache-control') ?? '');
  return withHeaders(reply, {
    // The window may show such an answer as its page. Without `allow-modals`, it would then close without asking the user.
    'Content-Security-Policy': 'sandbox allow-modals',
    'X-Content-Type-Options': 'nosniff',
    ...(!asks && { 'Cache-Control': 'no-cache' }),
  });
}

export function createAssetHandler({ root, origin, networkFetch, live = false }: AssetHandlerOptions): Fetch {
  let known: Promise<Map<string, string>> | undefined;
  const files = () => {
    if (live || !known) {
      known = findFiles(root);
      // After a failure, the next request reads the list again.
      known.catch(() => (known = undefined));
    }
    return known;
  };
  const realRoot = realpath(root);
  realRoot.catch(() => {});
  // Start now, so that the first page doesn't have to wait for the list.
  files();

  const forward: Fetch = async request => {
    try {
      return await networkFetch(request);
    } catch (error) {
      // Nobody waits for an answer to a request that the page gave up.
      if (request.signal.aborted) throw error;
      return unreachable(error);
    }
  };

  /**
   * Finds a file's path and size, and the content of a small file. Returns null if the file is gone or outside the root. The
   * calls are synchronous: a page needs dozens of small files when it opens, and asynchronous calls would take longer.
   */
  const locate = async (name: string): Promise<{ path: string; size: number; content?: Buffer } | null> => {
    const file = (await files()).get(name);
    if (!file) return null;
    try {
      const path = realpathSync.native(file);
      if (!path.startsWith((await realRoot) + sep)) return null;
      const { size } = statSync(path);
      if (size > PIECE_BYTES) return { path, size };
      const content = readFileSync(path);
      return { path, size: content.length, content };
    } catch {
      return null;
    }
  };

  return async request => {
    const url = urlOf(request);
    if (url.origin !== origin) return forward(request);
    const removed = removedFeature(url.pathname);
    if (removed) {
      const headers: Record<string, string> = removed.noStore ? { 'Cache-Control': 'no-store' } : {};
      return Response.json({ ok: false, error: removed.error }, { status: 410, headers });
    }
    if (isCloudRoute(url.pathname)) {
      return asData(await forward(setHeaders(request, { [HEADER_NAMES.client]: 'desktop' })));
    }

    const { method, headers } = request;
    if (method !== 'GET' && method !== 'HEAD') return empty(405, { Allow: 'GET, HEAD' });
    const path = decodedPath(url.pathname);
    if (path === null) return empty(400);
    const topLevel = headers.get('sec-fetch-dest') === 'document' || headers.get(HEADER_NAMES.desktopDocument) === '1';
    const page = pageFile(path);
    const name = page ? (topLevel ? pageFiles.host : page) : path.slice(1);
    const file = await locate(name);
    if (!file) return empty(404);

    const range = method === 'GET' ? readRange(headers.get('range'), file.size) : 'whole';
    if (range === 'unsatisfiable') return empty(416, { 'Content-Range': `bytes */${file.size}` });
    const { start, end } = range === 'whole' ? { start: 0, end: file.size - 1 } : range;
    const length = Math.max(0, end - start + 1);
    const head = {
      status: range === 'whole' ? 200 : 206,
      headers: {
        ...COMMON_HEADERS,
        'Content-Type': TYPES[extname(name)] ?? 'application/octet-stream',
        'Content-Length': String(length),
        ...(range !== 'whole' && { 'Content-Range': `bytes ${start}-${end}/${file.size}` }),
      },
    };
    if (method === 'HEAD' || !length) return new Response(null, head);
    if (file.content) return new WholeResponse(file.content.subarray(start, end + 1), head);
    return new Response(fileBody(file.path, start, end), head);
  };
}
