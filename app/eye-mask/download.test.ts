import { createServer, request as httpRequest, type RequestOptions } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { expect, it, vi } from 'vitest';
import { createReferenceDownloader, type DownloaderOptions } from './download.ts';
import { createPinnedReferenceFetch } from './pinned-fetch.ts';

const ORIGIN = 'https://cloud.test';
const UPLOAD = `${ORIGIN}/api/uploaded-image/uploads/ab-12.png`;
const PUBLIC = '93.184.216.34';
const HOSTS: Record<string, string[]> = {
  'pictures.test': [PUBLIC],
  'router.test': ['192.168.1.10'],
  'both.test': [PUBLIC, '10.0.0.1'],
  'proxied.test': ['198.18.0.5'],
};
const redirect = (location: string) => new Response(null, { status: 302, headers: { location } });

function setUp(replies: Response[] = [], options: Partial<DownloaderOptions> = {}) {
  const sent: Request[] = [];
  const answer = async (request: Request) => {
    sent.push(request);
    return replies.shift() ?? new Response('picture');
  };
  const resolveHost = async (host: string) => HOSTS[host] ?? [host];
  const download = createReferenceDownloader({
    origin: ORIGIN,
    networkFetch: answer,
    publicFetch: answer,
    resolveHost,
    retryDelayMs: 0,
    ...options,
  });
  const read = async (address: string) =>
    Buffer.from(
      await download(address, new Headers({ Authorization: 'secret' }), new AbortController().signal, () => {}),
    ).toString();
  return { read, sent };
}

it.each([
  'file:///etc/passwd',
  'https://name:word@pictures.test/a',
  'http://localhost/a',
  'http://printer.LOCAL/a',
  'http://0x7f.1/a',
  'http://169.254.169.254/a',
  'http://[::1]/a',
  'http://[::ffff:10.0.0.1]/a',
  'http://[2002:7f00:1::]/a',
  'http://[2001::1]/a',
  'https://router.test/a',
  'https://both.test/a',
  'http://proxied.test/a',
  'https://proxied.test:8443/a',
])('never connects to %s, directly or after a redirect', async address => {
  const { read, sent } = setUp([redirect(address)]);
  for (const first of [address, UPLOAD]) await expect(read(first)).rejects.toThrow(/地址无效|公网地址/);
  expect(sent.map(request => request.url)).toEqual([UPLOAD]);
});

it('sends the session only to the cloud, and lets the cloud read a picture if a proxy hides its real address', async () => {
  const { read, sent } = setUp([redirect('https://pictures.test/a'), redirect('https://proxied.test/b')]);
  expect(await read(UPLOAD)).toBe('picture');
  expect(sent.map(request => [request.url, request.headers.get('Authorization')])).toEqual([
    [UPLOAD, 'secret'],
    ['https://pictures.test/a', null],
    [`${ORIGIN}/api/derodo-download?url=https%3A%2F%2Fproxied.test%2Fb&media=image&inline=1`, 'secret'],
  ]);
});

it('connects to the address that it checked, even if the name now has another one', async () => {
  const server = createServer((_, reply) => reply.setHeader('Content-Encoding', 'gzip').end(gzipSync('picture')));
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening));
  const looked: unknown[] = [];
  const requestHttp = ((url: URL, options: RequestOptions, answered: () => void) => {
    options.lookup?.(url.hostname, { all: true }, (_, found) => looked.push(found));
    return httpRequest(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, options, answered);
  }) as typeof httpRequest;
  const answers = [[PUBLIC], ['127.0.0.1']];
  const { read } = setUp([], {
    resolveHost: async () => answers.shift()!,
    publicFetch: createPinnedReferenceFetch({ requestHttp }),
  });
  expect([await read('http://changing.test/a'), looked]).toEqual(['picture', [[{ address: PUBLIC, family: 4 }]]]);
  server.close();
});

it.each([
  ['a missing picture', () => new Response('', { status: 404 }), '参考图片读取失败（HTTP 404）', 1],
  ['a busy host', () => new Response('', { status: 503 }), '参考图片读取失败（HTTP 503）', 2],
  ['a short body', () => new Response('pict', { headers: { 'Content-Length': '7' } }), '参考图片传输不完整，请重试', 2],
  ['a part', () => new Response('pict', { status: 206, headers: { 'Content-Range': 'bytes 0-3/7' } }), '不完整的内容范围', 1],
  ['a huge picture', () => new Response('p', { headers: { 'Content-Length': '314572801' } }), '300 MiB', 1],
  ['a silent body', () => new Response(new ReadableStream()), 'timed out', 2],
  ['endless redirects', () => redirect(UPLOAD), '参考图片重定向次数过多', 4],
])('refuses %s', async (name, reply, text, requests) => {
  const { read, sent } = setUp(Array.from({ length: 9 }, reply), { timeoutMs: name === 'a silent body' ? 100 : 30_000 });
  await expect(read(UPLOAD)).rejects.toThrow(text);
  expect(sent).toHaveLength(requests);
  if (requests === 2) expect(sent.map(request => request.headers.get('Range'))).toEqual([null, 'bytes=0-']);
});

it('keeps an upload for two minutes, for one account, and only while there is room', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  let revision = 0;
  const { read, sent } = setUp([], { cacheBytes: 10, getRevision: () => revision });
  const requestsFor = async (address: string) => {
    sent.length = 0;
    await read(address);
    return sent.length;
  };
  expect([await requestsFor(UPLOAD), await requestsFor(UPLOAD), await requestsFor(`${UPLOAD}?v`)]).toEqual([1, 0, 1]);
  for (const end of [() => vi.advanceTimersByTime(120_000), () => revision++, () => read(UPLOAD.replace('ab', 'cd'))]) {
    await end();
    expect([await requestsFor(UPLOAD), await requestsFor(UPLOAD)]).toEqual([1, 0]);
  }
  vi.useRealTimers();
});
