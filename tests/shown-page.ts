// Shows one page in a real browser, without the program around it, to test what only a browser can do: focus, the keyboard,
// playing media, workers. The page's files come from the build. The test adds a module with the functions that it needs.
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { build } from 'esbuild';
import { type Browser, launch, type Page } from 'puppeteer-core';
import { findBrowser } from '../app/shell/browser.ts';
import { buildFolder } from '../scripts/build-folder.mjs';
import { MAX_WAIT_MS } from './harness.ts';

const root = join(import.meta.dirname, '..');
const built = join(buildFolder, 'ui');
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.mp4': 'video/mp4',
  '.wav': 'audio/wav',
};

/** Starts a browser without the program. */
export const launchBrowser = (): Promise<Browser> =>
  launch({
    executablePath: findBrowser(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    timeout: MAX_WAIT_MS,
    protocolTimeout: 0,
  });

interface ShownPage {
  page: Page;
  close(): Promise<void>;
}

interface ShownPageOptions {
  /** Code of a module that puts what the test needs on `window`. Its imports are relative to the repository's root. */
  code: string;
  body?: string;
  /** Further files by path, such as clips. */
  files?: Record<string, Uint8Array>;
  reducedMotion?: boolean;
}

export async function showPage({ code, body = '', files = {}, reducedMotion = false }: ShownPageOptions): Promise<ShownPage> {
  const { outputFiles } = await build({
    stdin: { contents: code, resolveDir: root, loader: 'tsx' },
    bundle: true,
    write: false,
    outdir: '/',
    format: 'esm',
    jsx: 'automatic',
    jsxImportSource: 'preact',
    loader: { '.svg': 'text', '.css': 'empty' },
    logLevel: 'error',
  });
  const html = `<!doctype html><html lang="zh-CN"><head><meta charset="utf-8"><title>Test</title><link rel="icon" href="data:,">
    <script src="/theme.js"></script><link rel="stylesheet" href="/workspace-runtime.css">
    <script type="module" src="/workspace-runtime.js"></script></head>
    <body>${body}<script type="module" src="/test.js"></script></body></html>`;
  const own: Record<string, string | Uint8Array> = { '/test.html': html, '/test.js': outputFiles[0]?.contents ?? '', ...files };

  const server = createServer(async (request, response) => {
    const path = new URL(request.url ?? '/', 'http://localhost').pathname;
    const content = own[path] ?? (await readFile(join(built, path)).catch(() => null));
    response.writeHead(content === null ? 404 : 200, {
      'Content-Type': TYPES[extname(path)] ?? 'application/octet-stream',
      ...(content === null ? {} : { 'Content-Length': Buffer.byteLength(content) }),
    });
    response.end(content);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));

  let browser: Browser | undefined;
  const close = async () => {
    await browser?.close();
    server.closeAllConnections();
    server.close();
  };
  try {
    browser = await launchBrowser();
    const page = await browser.newPage();
    page.setDefaultTimeout(MAX_WAIT_MS);
    const failures: string[] = [];
    page.on('pageerror', error => failures.push(String(error)));
    await page.setViewport({ width: 960, height: 680 });
    if (reducedMotion) await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
    await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/test.html`, { waitUntil: 'load' });
    if (failures.length) throw new Error(`The page failed: ${failures.join('\n')}`);
    return { page, close };
  } catch (error) {
    await close();
    throw error;
  }
}
