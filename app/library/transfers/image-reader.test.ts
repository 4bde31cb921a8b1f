/*
 * These tests run the picture reader against a local server whose faults are scripted per case,
 * and compare the file on disk and the reported hash with the expected bytes. Each answer serves
 * one request and the last one repeats, so a list such as cut, then whole picture, describes a
 * failure and its recovery. The final two groups leave the server out: one checks which store
 * addresses are accepted, the other passes stand-alone fetch functions to the delivery and records
 * what reaches each.
 */
import { createHash, randomBytes } from 'node:crypto';
import { open, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { allowedImageSource, createImageDelivery, IMAGE_STORE_ORIGIN } from './image-delivery.ts';
import { readImageResult } from './image-reader.ts';
import { transferPolicy } from './policy.ts';
import { type Answer, testServer, ORIGIN, type ServeOptions, serve } from './test-server.ts';

const RANGE = 131_072;
/**
 * The extra byte forces a last range of one byte. The first request takes 131072 bytes, and the
 * remaining 524289 need five more, which gives the six requests expected below.
 */
const picture = randomBytes(5 * RANGE + 1);
const other = randomBytes(3 * RANGE);
const sha256 = (data: Uint8Array) => createHash('sha256').update(data).digest('hex');
const PATH = '/api/image-generation/jobs/j1/images/0';
/**
 * The tag is the quoted hash of the file, the form that the reader compares with the finished
 * content.
 */
const image = (file: Uint8Array, options: ServeOptions = {}) =>
  serve(file, { type: 'image/png', tag: `"${sha256(file)}"`, ...options });

async function read(answers: Answer[], idleMs = 30_000) {
  await using server = await testServer(...answers);
  const file = join(tmpdir(), `picture-${randomBytes(8).toString('hex')}`);
  // The reader hashes through this same handle after writing, so it has to be open for reading
  // too.
  const handle = await open(file, 'wx+');
  try {
    const outcome = await readImageResult({
      fetch: server.fetch,
      request: new Request(ORIGIN + PATH),
      handle,
      assertActive: () => {},
      policy: transferPolicy({ idleMs }),
    }).catch((error: Error) => error);
    // The file is read before the finally block removes it. A failed read arrives here as a value,
    // because its error was caught above.
    return { outcome, asked: server.asked, stored: await readFile(file) };
  } finally {
    await handle.close();
    await rm(file);
  }
}

const cut = image(picture, { cutAt: 1000 });
const silent: Answer = () => {};

describe('a picture is complete and of one version', () => {
  // The last number is the expected count of requests, and 0 leaves it unchecked where it depends
  // on how the lanes interleave. A first range cut at 1000 bytes resumes there: two requests reach
  // byte 132072, and four ranges cover the rest, so six again. Two broken later ranges add two to
  // the usual six.
  it.each<[string, Uint8Array, Answer[], requests: number]>([
    ['over four connections', picture, [image(picture)], 6],
    ['in one range', picture.subarray(0, RANGE), [image(picture.subarray(0, RANGE))], 1],
    ['when the server answers a range with the whole picture', picture, [image(picture, { whole: true })], 1],
    ['when the first range breaks', picture, [cut, image(picture)], 6],
    ['when later ranges break', picture, [image(picture), cut, cut, image(picture)], 8],
    ['when the other ranges come from another version', other, [image(picture), image(other)], 0],
    ['when a range is never answered', picture, [image(picture), silent, image(picture)], 0],
  ])('%s', async (_case, expected, answers, requests) => {
    // An unanswered range is given up after 300 ms here, which keeps the test short.
    const { outcome, stored, asked } = await read(answers, answers.includes(silent) ? 300 : undefined);
    expect(outcome).toMatchObject({ size: expected.length, contentHash: sha256(expected) });
    expect(stored.equals(expected)).toBe(true);
    if (requests) expect(asked.length).toBe(requests);
  });

  // The tag of another file passes the header checks of every range, so only the hash of the
  // finished file exposes it.
  it.each<[string, Answer[]]>([
    ['the tag is weak', [image(picture, { tag: 'W/"a"' })]],
    ['the tag is that of another file', [image(picture, { tag: `"${sha256(other)}"` })]],
    ['a web page comes instead of a picture', [image(picture, { type: 'text/html' })]],
  ])('is refused when %s', async (_case, answers) => {
    const { outcome } = await read(answers);
    expect(outcome).toMatchObject({ message: '图片版本或下载范围已变化，请重试保存', status: 502 });
  });
});

const tag = 'a'.repeat(64);
const expires = Math.floor(Date.now() / 1000) + 600;
const source = `${IMAGE_STORE_ORIGIN}/image-results/${tag}/0/${tag}?expires=${expires}&size=10&signature=${tag}`;

describe('the picture store', () => {
  it.each([
    [source, true],
    [source.replace('size=10', `size=${60 * 1024 ** 2}`), false],
    [`${source}&more=1`, false],
    [source.replace('/0/a', '/0/A'), false],
    [source.replace('https://', 'https://user@'), false],
    [source.replace(IMAGE_STORE_ORIGIN, 'https://elsewhere.example'), false],
  ])('may be requested at the address %s: %s', (address, allowed) => expect(allowedImageSource(address)).toBe(allowed));

  it('gets no session cookies, and the cloud sends the picture if the store sends something else', async () => {
    const toStore: Request[] = [];
    const toCloud: (string | null)[] = [];
    let type = 'image/png';
    const deliver = createImageDelivery({
      origin: ORIGIN,
      // The cloud answers with a store address only when asked for one, so the recorded header
      // values tell the two kinds of request apart.
      networkFetch: async request => {
        const asks = request.headers.get('x-davedu-image-source');
        toCloud.push(asks);
        return asks ? new Response(null, { status: 204, headers: { 'X-Davedu-Image-Source': source } }) : new Response('cloud');
      },
      directFetch: async request => {
        toStore.push(request);
        return new Response('store', { headers: { ETag: `"${tag}"`, 'Content-Type': type } });
      },
    });
    const ask = async (headers = {}) => (await deliver(new Request(ORIGIN + PATH, { headers }))).text();
    expect(await ask({ 'X-Workspace-Owner': 'anna', 'If-Range': '"a"' })).toBe('store');
    // Headers are listed in lower case and sorted. The owner header is gone, while the condition
    // on the version is kept.
    expect([...(toStore[0]?.headers.keys() ?? [])]).toEqual(['accept-encoding', 'if-range']);
    expect(await ask()).toBe('store');
    type = 'image/svg+xml';
    expect(await ask()).toBe('cloud');
    // The second picture came from the store without another question to the cloud. The null
    // belongs to the third, which the cloud had to send itself.
    expect(toCloud).toEqual(['1', null]);
    deliver.retryRoute();
    expect(await ask()).toBe('cloud');
    // The store was asked three times, so the request after retryRoute went past it.
    expect(toStore.length).toBe(3);
  });
});
