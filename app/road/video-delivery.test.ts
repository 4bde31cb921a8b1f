/*
 * Tests `allowedSource` alone, and then the fetch function that `createVideoDelivery` returns.
 * `setUp` gives that function one handler for the cloud and one for the video's source, and both
 * record their requests. The body shows which way a read went: '0123456789' comes from the source,
 * and 'proxied' from the cloud when the request has no media source header. The recorded requests
 * show what was sent and how often. Each call of `setUp` starts with empty records.
 */
import { describe, expect, it, vi } from 'vitest';
import type { Fetch } from './fetch.ts';
import { allowedSource, createVideoDelivery } from './video-delivery.ts';
import { KVZM_BUCKET, SOURCE_HOSTS } from './video-sources.ts';

const ORIGIN = 'https://cloud.test';
const CONTENT = `${ORIGIN}/api/user/tasks/t1/content`;
/**
 * The letter a is a hexadecimal digit and also a word character, so the result fits both kinds of
 * pattern, and only its length matters.
 */
const hex = (length: number) => 'a'.repeat(length);
const relay = `https://${SOURCE_HOSTS.resultRelay[0]}/video-results/task-${hex(36)}/${hex(64)}.mp4?expires=1900000000&size=100&signature=${hex(64)}`;
const entry = `https://${SOURCE_HOSTS.kvzmEntries[0]}/v/token.${hex(43)}`;
/**
 * Has exactly the six keys that `SIGNED_KEYS` requires, so adding, removing or repeating one makes
 * the redirect fail.
 */
const store = `${KVZM_BUCKET.origin}/${KVZM_BUCKET.name}/m/1234567890/vid_${hex(32)}.mp4?X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Signature=${hex(64)}&X-Amz-Date=20260101T000000Z&X-Amz-Expires=60&X-Amz-Credential=k&X-Amz-SignedHeaders=host`;

/**
 * A string is sent as it is and an object as JSON. The content type is what makes `resolve` read
 * the body as a descriptor instead of passing the reply on.
 */
const source = (body: object | string) =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), {
    headers: { 'Content-Type': 'application/vnd.davedu.video-source+json' },
  });
const clip = (status = 200, headers = {}) =>
  new Response('0123456789', { status, headers: { 'Content-Type': 'video/mp4', ...headers } });

/** The cloud answers `first` if the request accepts the video's direct address, and "proxied" if it doesn't. */
function setUp(first: () => Response | Promise<Response>, media: (request: Request) => Response = () => clip()) {
  const toCloud: Request[] = [];
  const toSource: Request[] = [];
  const networkFetch: Fetch = async request => {
    toCloud.push(request);
    // Only a request that accepts a direct address reaches `first`. The fallback request lacks
    // this header, so it succeeds even when `first` never answers.
    return request.headers.has('x-davedu-media-source') ? first() : new Response('proxied');
  };
  const directFetch: Fetch = async request => {
    toSource.push(request);
    return media(request);
  };
  const fetch = createVideoDelivery({
    origin: ORIGIN,
    networkFetch,
    directFetch,
    connectionTimeoutMs: 100,
    descriptorTimeoutMs: 100,
  });
  return { toCloud, toSource, read: (init?: RequestInit, query = '') => fetch(new Request(CONTENT + query, init)) };
}

describe('allowed sources', () => {
  // The limit for `size` is 300 * 1024 * 1024 = 314572800, so 314572801 is the smallest refused
  // value. `store` is refused here although a redirect may lead to it: the cloud can't name it
  // itself.
  it.each([
    [relay, true],
    [
      `https://${SOURCE_HOSTS.kontonyStore[0]}/kai/result/${hex(32)}/${hex(32)}.mp4?q-sign-algorithm=sha1&q-sign-time=1;2&q-signature=a`,
      true,
    ],
    [relay.replace('size=100', 'size=314572801'), false],
    [`${relay}&more=1`, false],
    [`${relay}#part`, false],
    [relay.replace('https://', 'https://user@'), false],
    [relay.replace('.example/', '.example:8443/'), false],
    [relay.replace('https:', 'http:'), false],
    [relay.replace('results.', 'other.'), false],
    [entry, true],
    [`${entry}?a=1`, false],
    [store, false],
    ['nonsense', false],
  ])('include %s: %s', (address, expected) => expect(allowedSource(address)).toBe(expected));
});

describe('video delivery', () => {
  it('reads from the source and sends it only the range', async () => {
    // `X-Other` isn't in `COPIED`, so it must be missing from the reply below.
    const range = { 'Content-Range': 'bytes 100-109/200', 'X-Other': '1' };
    const { toSource, toCloud, read } = setUp(
      () => source({ url: relay }),
      () => clip(206, range),
    );
    // The file name has a slash, which must become an underscore, and an upper-case ending, which
    // must become `.mp4`.
    const reply = await read(
      { headers: { Range: 'bytes=100-', Cookie: 'sid=1', 'X-Workspace-Owner': 'me' } },
      `?download=1&filename=${encodeURIComponent('片/1.MP4')}`,
    );
    // The headers are compared as a whole, so one that slips through from the source fails the
    // test.
    expect([reply.status, await reply.text(), Object.fromEntries(reply.headers)]).toEqual([
      206,
      '0123456789',
      {
        'cache-control': 'no-store',
        'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent('片_1.mp4')}`,
        'content-range': 'bytes 100-109/200',
        'content-type': 'video/mp4',
        'x-content-type-options': 'nosniff',
        'x-davedu-video-delivery': 'direct',
      },
    ]);
    // The cookie and the workspace header of the page's request must not reach the source.
    expect(Object.fromEntries(toSource[0]!.headers)).toEqual({ range: 'bytes=100-' });
    expect(toCloud.length).toBe(1);
  });

  it('answers HEAD by reading one byte', async () => {
    const { toSource, read } = setUp(
      () => source({ url: relay }),
      () => clip(206, { 'Content-Range': 'bytes 0-0/200' }),
    );
    // The source answers 206 with `bytes 0-0/200`. The total after the slash becomes the content
    // length, and status and headers then describe the whole file, not the one byte that was read.
    const reply = await read({ method: 'HEAD' });
    expect([reply.status, reply.headers.get('content-length'), reply.headers.get('content-range'), reply.body]).toEqual([
      200,
      '200',
      null,
      null,
    ]);
    expect([toSource[0]?.method, toSource[0]?.headers.get('range')]).toEqual(['GET', 'bytes=0-0']);
  });

  // Each of these answers makes `resolve` fail before `readMedia` starts, so the source gets no
  // request. The 9000 spaces push the body above 8192 bytes, and with no Content-Length header the
  // excess shows only while reading. The silent cloud is given up after the 100 ms connection
  // limit.
  it.each([
    ['an unknown host', () => source({ url: 'https://elsewhere.test/1.mp4' })],
    ['an unexpected second field', () => source({ url: relay, more: 1 })],
    ['too many bytes', () => source({ url: relay + ' '.repeat(9000) })],
    ['an error page in place of a video', () => Response.json({ ok: true })],
    ['a silent cloud', () => new Promise<Response>(() => {})],
  ])('reads the video through the cloud, with one more request, after %s', async (_, first) => {
    const { toCloud, toSource, read } = setUp(first);
    expect(await (await read()).text()).toBe('proxied');
    expect([toCloud.length, toSource.length]).toEqual([2, 0]);
  });

  it('cancels a reply whose address never comes', async () => {
    const left = vi.fn();
    // This stream never delivers a byte or ends, so the descriptor's time limit has to end it.
    // `source('')` only lends its headers.
    const { read } = setUp(() => new Response(new ReadableStream({ cancel: left }), { headers: source('').headers }));
    expect(await (await read()).text()).toBe('proxied');
    expect(left).toHaveBeenCalled();
  });

  // A 200 reply is refused when a range was asked for, because its bytes start at 0 and not at the
  // requested position. The redirect fails because the relay host isn't one of `kvzmEntries`.
  it.each([
    ['the whole file', () => clip()],
    ['not a video', () => new Response('<html>', { status: 206, headers: { 'Content-Type': 'text/html' } })],
    ['a refusal', () => clip(403)],
    ['a redirect elsewhere', () => new Response(null, { status: 302, headers: { Location: 'https://elsewhere.test/1.mp4' } })],
  ])('reads the video through the cloud when the answer to a range request is %s', async (_, media) => {
    const { toCloud, read } = setUp(() => source({ url: relay }), media);
    expect(await (await read({ headers: { Range: 'bytes=1-' } })).text()).toBe('proxied');
    // The last request to the cloud is the fallback. It must repeat the range, or the page would
    // get the wrong part of the video.
    expect(toCloud.at(-1)?.headers.get('range')).toBe('bytes=1-');
  });

  it.each([
    [store, '0123456789'],
    [`${store}&more=1`, 'proxied'],
    [store.replace(KVZM_BUCKET.origin, 'https://elsewhere.test'), 'proxied'],
  ])('follows the redirect of an entry address only to its own storage: %s', async (target, expected) => {
    // The source redirects only the entry address, so a target that is accepted gets the clip with
    // the second request.
    const { read } = setUp(
      () => source({ url: entry }),
      request => (request.url === entry ? new Response(null, { status: 302, headers: { Location: target } }) : clip()),
    );
    expect(await (await read()).text()).toBe(expected);
  });

  it('passes on an error of the cloud, and reads the video through the cloud if the request asks for that', async () => {
    // Status 404 makes this the cloud's own answer, passed on without a second request. The same
    // JSON with status 200 would count as a failed direct read.
    const refused = () => Response.json({ ok: false }, { status: 404 });
    const first = setUp(refused);
    expect([(await first.read()).status, first.toCloud.length]).toEqual([404, 1]);
    const proxied = setUp(refused);
    expect(await (await proxied.read({ headers: { 'X-Davedu-Media-Proxy': '1', 'X-Davedu-Media-Source': '1' } })).text()).toBe(
      'proxied',
    );
    // Both headers steer only this program's choice of path, so they are removed before the
    // request leaves.
    expect([...proxied.toCloud[0]!.headers.keys()]).toEqual([]);
  });

  it('stops when its caller cancels, without asking again', async () => {
    const caller = new AbortController();
    const { toCloud, read } = setUp(() => new Promise<Response>(() => {}));
    const reading = read({ signal: caller.signal });
    caller.abort(new Error('enough'));
    await expect(reading).rejects.toThrow('enough');
    // The abort follows the call at once, so there may be no request or one, but a second would
    // mean that the fallback ran.
    expect(toCloud.length).toBeLessThan(2);
  });
});
