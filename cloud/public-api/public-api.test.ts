/*
 * Runs the public /v1 interface against a simulated cloud, as a program that holds an API key
 * would. A shared helper signs a person in, makes a key, and then sends requests from a second
 * client that has only this key. It also compares each reply with the OpenAPI description, so an
 * undescribed status or a changed field fails a test even where the test itself doesn't look. The
 * tests cover charging and idempotency, key quotas, access to tasks and their videos, and uploads
 * with rate limits.
 */
import { Ajv2020 } from 'ajv/dist/2020.js';
import { expect, test } from 'vitest';
import { OPENAPI } from '../../app/ui/api-docs/contract/openapi.ts';
import { createCloud } from '../index.ts';
import { client } from '../test-client.ts';

/**
 * It names no duration, ratio or resolution, so the replies also show the defaults: 15 seconds,
 * 16:9 and a charge of 2.7 credits.
 */
const ORDER = { modelId: 'yunjing-2-lite', input: { prompt: '清晨的竹林' } };
/**
 * The address claims JPEG while the upload test expects image/png, so a server that believed the
 * claim would fail there.
 */
const PNG =
  'data:image/jpeg;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
/**
 * The JSON round trip leaves plain data without undefined fields. Strict mode is off because an
 * OpenAPI document has keywords that JSON Schema doesn't know.
 */
const described = new Ajv2020({ strict: false, validateFormats: false }).addSchema(JSON.parse(JSON.stringify(OPENAPI)), 'api');

/** A program with a key. Every reply is checked against the OpenAPI description for its path, method and status. */
async function program(cloud: ReturnType<typeof createCloud>, username = 'demo') {
  const person = await client(cloud, username);
  const { apiKey } = (await person.post('/api/user/api-key', {})).body;
  const stranger = await client(cloud);
  // The caller's headers are spread last, so a test can replace the key, for example with an empty
  // Authorization.
  async function call(method: string, path: string, body?: object, headers = {}) {
    const reply = await stranger.send(method, `/v1${path}`, body, { Authorization: `Bearer ${apiKey.key}`, ...headers });
    // Turns a real path back into its template: /v1/videos/task-1/content?download=1 becomes
    // /v1/videos/{task_id}/content.
    const template = `/v1${path}`.replace(/task-[\w-]+/, '{task_id}').replace(/\?.*/, '');
    const response = (OPENAPI.paths[template]![method.toLowerCase()]!.responses as Record<number, { $ref?: string }>)[
      reply.status
    ];
    expect(response, `${method} ${path} answers ${reply.status}`).toBeDefined();
    // A response is either a reference to a shared one or written in place. In a JSON pointer, a
    // slash inside a name is written ~1, and the braces of the template need URL encoding.
    const place =
      response?.$ref ??
      `#/paths/${encodeURIComponent(template.replaceAll('/', '~1'))}/${method.toLowerCase()}/responses/${reply.status}`;
    if (reply.body) described.validate(`api${place}/content/application~1json/schema`, reply.body);
    expect(described.errors ?? null).toBeNull();
    return reply;
  }
  return { person, apiKey, call };
}

test('the same body is charged once, with or without an idempotency key, and a key is refused for another body', async () => {
  const { call } = await program(createCloud());
  await call('GET', '/models');
  const first = await call('POST', '/videos', ORDER);
  expect(first.body).toMatchObject({ model: 'yunjing-2-lite', duration: 15, ratio: '16:9', amount: 2.7 });
  const again = await call('POST', '/videos', ORDER);
  expect([again.body.id, again.response.headers.get('Idempotent-Replayed')]).toEqual([first.body.id, 'true']);
  // The first order sent no key, yet its reply names one. Sending that key with a changed duration
  // must give 409.
  const key = { 'Idempotency-Key': first.response.headers.get('Idempotency-Key') };
  expect((await call('POST', '/videos', { ...ORDER, parameters: { duration: 5 } }, key)).status).toBe(409);
  const byName = { ...ORDER, modelId: '云境视频 2.0 极速版', parameters: { resolution: '720P' } };
  await call('POST', '/videos', byName, { 'Idempotency-Key': 'second-video' });
  // The newest task comes first, so this page holds the second video, and its cursor leads to the
  // first one.
  const page = (await call('GET', '/videos?limit=1')).body;
  expect((await call('GET', `/videos?cursor=${page.next_cursor}`)).body.data).toMatchObject([{ id: first.body.id }]);
  // Two videos were charged: 500 - 2 × 2.7 = 494.6. The replayed and the refused request cost
  // nothing.
  expect((await call('GET', '/balance')).body).toMatchObject({
    credits: 494.6,
    key_quota: { quotaUsed: 5.4, quotaRemaining: null },
  });
});

test('an API key whose quota is used up creates no more videos, and a refund gives quota back', async () => {
  const cloud = createCloud();
  const { call, person, apiKey } = await program(cloud);
  // A limit of 3 has room for one video at 2.7. The failed one gives its 2.7 back, the next one
  // fits, and a third would need 5.4.
  await person.send('PUT', `/api/user/api-key/${apiKey.id}`, { quotaLimit: 3, quotaRevision: 1 });
  const create = (key: string) => call('POST', '/videos', ORDER, { 'Idempotency-Key': key });
  cloud.arm('video.fail');
  expect((await create('fails-first')).body.status).toBe('failed');
  expect((await create('fits-then')).status).toBe(200);
  expect((await create('one-too-many')).body.error.code).toBe('api_key_quota_exceeded');
});

test('a task is hidden from other accounts; its video is public once it is ready', async () => {
  const cloud = createCloud();
  const { call, person } = await program(cloud);
  cloud.arm('video.pending');
  const path = `/videos/${(await call('POST', '/videos', ORDER)).body.id}`;
  expect((await call('GET', path)).status).toBe(202);
  expect((await call('GET', `${path}/content`)).response.headers.get('Retry-After')).toBe('20');
  // One second more than the announced wait of 20 seconds, so the video is ready.
  cloud.clock.advance(21_000);
  expect((await (await program(cloud, 'studio')).call('GET', path)).status).toBe(404);
  // The person's sign-in doesn't count here: under /v1 this path needs an API key.
  expect((await person.get(`/v1${path}`)).status).toBe(401);
  await call('POST', `${path}/revoke-link`);
  // Sent without a key and after revoke-link, which leaves the public address working.
  expect((await call('GET', `${path}/content`, undefined, { Authorization: '', Range: 'bytes=0-9' })).status).toBe(206);
});

test('the type of a picture is read from its bytes, unreadable pictures cost nothing, and GET requests are limited', async () => {
  const cloud = createCloud();
  const { call } = await program(cloud);
  const { body } = await call('POST', '/uploads/images', { dataUrl: PNG, originalName: 'a.jpg' });
  expect(body.mime_type).toBe('image/png');
  // The second address points to no upload. The reply names it twice: param counts from 0,
  // reference_index from 1.
  const media = [body.url, `${body.url}x`].map(url => ({ type: 'reference_image', url }));
  const refused = await call('POST', '/videos', { ...ORDER, input: { ...ORDER.input, media } });
  expect(refused.body).toMatchObject({ param: 'input.media[1].url', reference_index: 2 });
  // The balance stays readable after apiAccess is switched off. It is still 500, because the
  // refused order wasn't charged.
  cloud.inside.accounts.accounts.patch('demo', { apiAccess: false });
  for (let read = 0; read < 120; read++) expect((await call('GET', '/balance')).body.credits).toBe(500);
  expect((await call('GET', '/balance')).status).toBe(429);
});
