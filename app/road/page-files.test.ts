/*
 * Builds a small folder of real files, points the handler under test at it, and checks whole
 * answers: status, headers and body. Requests go through `ask`. The handler either answers from
 * the folder or calls a fake network, which notes the request in `forwarded` and passes it to the
 * current `cloud` function. Both are shared by the tests: a test that replaces `cloud` doesn't put
 * the old one back, so the order of the tests matters to one that relies on the default reply.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { Fetch } from './fetch.ts';
import { createAssetHandler } from './page-files.ts';

const ORIGIN = 'https://cloud.test';
let folder = '';
let handle: Fetch;
const forwarded: Request[] = [];
let cloud: Fetch = async () => new Response('cloud');

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pages-'));
  const root = join(folder, 'ui');
  await mkdir(join(root, 'media-runtime'), { recursive: true });
  // Each file contains its own name, so the text of a reply shows which file was chosen.
  for (const name of ['workspace.html', 'index.html', 'image.html', 'agent.html', 'auto-edit.html']) {
    await writeFile(join(root, name), name);
  }
  // Byte number i has the value i, so the first byte of a partial reply shows where the range
  // really began.
  await writeFile(join(root, 'media-runtime/part.bin'), Buffer.from(Array.from({ length: 100 }, (_, i) => i)));
  await writeFile(join(root, 'empty.css'), '');
  // This file lies next to the root, not in it. The link below and the path `/..%2Fsecret.txt`
  // both aim at it.
  await writeFile(join(folder, 'secret.txt'), 'secret');
  await symlink(join(folder, 'secret.txt'), join(root, 'link.txt'));
  // Create the handler only after the files are written: it lists the folder at once and, without
  // `live`, keeps that list, so a later file would get 404.
  handle = createAssetHandler({
    root,
    origin: ORIGIN,
    networkFetch: request => {
      forwarded.push(request);
      // Looks up `cloud` at each call, so a test can replace it although the handler already
      // exists.
      return cloud(request);
    },
  });
});
afterAll(() => rm(folder, { recursive: true, force: true }));

/**
 * A path is resolved against our origin, while a full address keeps its own host. That is how the
 * tests below reach another host.
 */
const ask = (address: string, init?: RequestInit) => handle(new Request(new URL(address, ORIGIN).href, init));

describe('page files', () => {
  it.each([
    ['/', true, 'workspace.html'],
    ['/image?project=1', true, 'workspace.html'],
    ['/', false, 'index.html'],
    ['/image/', false, 'image.html'],
    ['/team', false, 'agent.html'],
    ['/auto-edit/music/', false, 'auto-edit.html'],
    ['/workspace.html', false, 'workspace.html'],
    ['/auto-edit/other', false, 404],
    ['/link.txt', false, 404],
    ['/%E0', false, 400],
    ['/..%2Fsecret.txt', false, 400],
    ['/a%5Cb', false, 400],
    ['/C:x', false, 400],
  ])('the path %s (opened by the window itself: %s) is answered with %s', async (path, topLevel, expected) => {
    // Either header alone marks a page load by the window, so both are tried with the same
    // expectation.
    for (const headers of topLevel ? [{ 'Sec-Fetch-Dest': 'document' }, { 'X-Desktop-Document': '1' }] : [{}]) {
      const reply = await ask(path, { headers: headers as Record<string, string> });
      expect(reply.ok ? await reply.text() : reply.status).toBe(expected);
    }
  });

  it.each([
    ['bytes=0-9', 206, 'bytes 0-9/100', 10],
    ['bytes=90-', 206, 'bytes 90-99/100', 10],
    ['bytes=-10', 206, 'bytes 90-99/100', 10],
    ['bytes=0-500', 206, 'bytes 0-99/100', 100],
    ['bytes=100-', 416, 'bytes */100', 0],
    ['bytes=0-1,4-5', 416, 'bytes */100', 0],
  ])('answers a request for the range %s with status %i', async (range, status, contentRange, length) => {
    // The handler cuts the range to the file: `bytes=0-500` ends at byte 99, and `bytes=-10`
    // starts at 100 - 10 = 90. Byte 100 is one past the end, so `bytes=100-` gets 416, as does a
    // list of two ranges.
    const reply = await ask('/media-runtime/part.bin', { headers: { Range: range } });
    const bytes = new Uint8Array(await reply.arrayBuffer());
    expect([reply.status, reply.headers.get('content-range'), bytes.length]).toEqual([status, contentRange, length]);
    // The first number in `bytes 90-99/100` is 90, and so is the byte stored there. A 416 has no
    // bytes to compare.
    if (length) expect(bytes[0]).toBe(Number(/\d+/.exec(contentRange)));
  });

  it('answers HEAD with the full length, serves empty files, and refuses writes', async () => {
    // The range is read for GET only, so HEAD gives 200 and the size of the whole file.
    const head = await ask('/media-runtime/part.bin', { method: 'HEAD', headers: { Range: 'bytes=0-9' } });
    expect([head.status, head.headers.get('content-length'), head.body]).toEqual([200, '100', null]);
    // For size 0 the last byte would be -1, which gives a length of 0 and a reply without a body.
    expect((await ask('/empty.css')).headers.get('content-length')).toBe('0');
    const refused = await ask('/image', { method: 'POST' });
    expect([refused.status, refused.headers.get('allow')]).toEqual([405, 'GET, HEAD']);
  });
});

describe('forwarded requests', () => {
  it('never sends requests for a removed feature to the cloud', async () => {
    // Empties the shared list, so that the last check sees this request alone.
    forwarded.length = 0;
    const reply = await ask('/api/skill-market/list', { method: 'POST' });
    expect([reply.status, await reply.json()]).toEqual([410, { ok: false, error: '创作集市已移除' }]);
    expect(forwarded).toEqual([]);
  });

  it('marks only requests to the cloud as coming from the desktop', async () => {
    // The page's own value must be overwritten, not kept.
    await ask('/api/user/tasks', { headers: { 'X-Davedu-Client': 'other' } });
    await ask('https://pictures.test/1.png');
    expect(forwarded.slice(-2).map(request => request.headers.get('x-davedu-client'))).toEqual(['desktop', null]);
  });

  it('makes the window ask the cloud before it reuses a cached reply', async () => {
    cloud = async () => new Response('private', { headers: { 'Cache-Control': 'private, max-age=600' } });
    const kept = async (address: string) => (await ask(address)).headers.get('cache-control');
    expect(await kept('/api/user/tasks')).toBe('no-cache');
    expect(await kept('https://pictures.test/1.png')).toBe('private, max-age=600');
  });

  it('answers a failure with its log number, unless the page has cancelled the request', async () => {
    const connectionDiagnostic = { id: 'N1', code: 'ERR_TIMED_OUT', category: 'timeout', reason: '云端连接超时' };
    // The diagnostic hangs on the error object, where `diagnosticOf` looks for it.
    cloud = async () => Promise.reject(Object.assign(new Error('lost'), { connectionDiagnostic }));
    const reply = await ask('/api/user/tasks');
    // This refusal also passes through `asData`, which leaves an existing `no-store` as it is
    // instead of setting `no-cache`.
    expect([reply.status, reply.headers.get('cache-control'), await reply.json()]).toEqual([
      503,
      'no-store',
      {
        ok: false,
        code: 'desktop_network_error',
        error: '云端连接超时（ERR_TIMED_OUT）；可在应用菜单导出连接诊断。诊断编号：N1',
        diagnosticId: 'N1',
        networkCode: 'ERR_TIMED_OUT',
      },
    ]);
    cloud = async () => Promise.reject(new Error('lost'));
    expect(await (await ask('https://pictures.test/1.png')).json()).toEqual({
      ok: false,
      error: '无法连接云端，请检查网络后重试。',
    });
    // The signal is aborted from the start, so the handler throws the network's error on instead
    // of turning it into a 503.
    await expect(ask('/api/user/tasks', { signal: AbortSignal.abort() })).rejects.toThrow('lost');
  });
});
