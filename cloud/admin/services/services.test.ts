/*
 * Tests the administration's services by sending requests to a whole simulated cloud. The
 * `operator` makes the changes, and `demo`, an ordinary user, shows what customers see of them and
 * places the order for a video. Each test starts with a new cloud, so changes don't carry over and
 * ids such as provider 1 can be written out. Time passes through `cloud.clock`, and upstream
 * conditions are set with `cloud.arm`, so nothing here waits or needs a network.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createCloud, type SimulatedCloud } from '../../index.ts';
import { type Client, client } from '../../test-client.ts';
import { adminServiceRoutes } from './services.ts';

/**
 * Serves both as a key and as an activation code, so a single search of the replies finds either.
 */
const SECRET = 'sk-never-to-be-seen-again';
let cloud: SimulatedCloud;
let operator: Client;
let demo: Client;
beforeEach(async () => {
  cloud = createCloud();
  [operator, demo] = await Promise.all([client(cloud, 'operator'), client(cloud, 'demo')]);
});
afterEach(() => cloud.close());

/**
 * Does not check the status, so a refused change shows only in what a test expects afterwards.
 */
const put = (path: string, body: object) => operator.send('PUT', `/api/admin/${path}`, body);
const read = async (path: string) => (await operator.get(`/api/admin/${path}`)).body;
const onSale = async () => (await demo.get('/api/derodo/pricing')).body.data.map((model: { id: string }) => model.id);

test('every path refuses an ordinary user', async () => {
  // Each placeholder becomes 1, so `/apis/{id}/standby-keys/{key}` is sent as
  // `/apis/1/standby-keys/1`. The path stands in the compared value so that a failure names the
  // route.
  for (const { method, path } of adminServiceRoutes(cloud.inside))
    expect([path, (await demo.send(method, path.replace(/\{\w+\}/g, '1'))).status]).toEqual([path, 403]);
});

test('a model is on sale only while it and its provider are enabled, and an outdated form cannot change that', async () => {
  await put('apis/1', { enabled: false });
  expect(await onSale()).not.toContain('yunjing-2-pro');
  await put('apis/1', { enabled: true });
  // This save makes revision 0 outdated, so the next one with the same revision must get 409. If
  // it passed, the model would be back on sale and the last list would be longer.
  await put('models/yunjing-2-lite/visibility', { archived: true, revision: '0' });
  expect((await put('models/yunjing-2-lite/visibility', { archived: false, revision: '0' })).status).toBe(409);
  await operator.send('DELETE', '/api/admin/apis/2');
  expect(await onSale()).toEqual(['yunjing-2-pro', 'heyan-cinema', 'shiguang-story']);
});

test("a form left open for a removed provider can't change a provider that is added later", async () => {
  const add = () => operator.post('/api/admin/apis', { name: '新渠道', apiBaseUrl: 'https://new.example', apiKey: SECRET });
  const { id } = (await add()).body.api;
  await operator.send('DELETE', `/api/admin/apis/${id}`);
  await add();
  // If the second provider had received the id of the first, this would replace its key. The id
  // stays taken, so nothing is found.
  expect((await put(`apis/${id}`, { apiKey: 'the removed one' })).status).toBe(404);
});

test("a renamed model keeps its place and the accounts' own prices, but a reused id doesn't get the old prices", async () => {
  // An account's own price is stored under the model's id and resolution, so a rename has to move
  // it.
  cloud.inside.accounts.accounts.patch('demo', { prices: { 'yunjing-2-pro:720p': 0.01 } });
  const [first] = (await read('models')).models;
  const rename = (id: string) => operator.post('/api/admin/models/yunjing-2-pro/rename', { ...first, id });
  expect((await rename('heyan-cinema')).status).toBe(409);
  await rename('renamed');
  // Index 0 checks the place in the list, and 0.01 checks that the account's price moved along.
  expect((await demo.get('/api/derodo/pricing')).body.data[0]).toMatchObject({ id: 'renamed', price: 0.01 });
  await operator.send('DELETE', '/api/admin/models/renamed');
  await operator.post('/api/admin/models', { ...first, id: 'renamed' });
  // The new model stands at the end and has the general price of 0.35, so deleting the old one
  // must have removed the account's price for that id.
  expect((await demo.get('/api/derodo/pricing')).body.data.at(-1)).toMatchObject({ id: 'renamed', price: 0.35 });
});

test('a stored key is never used for another origin', async () => {
  const elsewhere = 'https://elsewhere.example/v1';
  const monitor = { name: '平台', adapter: 'custom', path: '/b', divisor: 1, threshold: 1, origin: 'https://here.example' };
  const { id } = (await operator.post('/api/admin/balance-monitor', { ...monitor, credential: SECRET })).body;
  const [reasoning] = (await read('inference-settings')).settings;
  // Each request names another origin but gives no new key, so a reply other than `key_required`
  // would mean that the stored key went along.
  const replies = [
    await put('apis/1', { apiBaseUrl: elsewhere, apiKey: '' }),
    await put('image-settings', { ...(await read('image-settings')).settings, endpoint: elsewhere }),
    await put('inference-settings', { ...reasoning, endpoint: elsewhere }),
    await operator.post('/api/admin/inference-settings/models', { ...reasoning, endpoint: elsewhere }),
    await put('video-upscale-settings', { endpoint: elsewhere }),
    await operator.post('/api/admin/video-upscale-models', { endpoint: elsewhere }),
    await put(`balance-monitor/${id}`, { ...monitor, revision: 1, origin: elsewhere }),
    await operator.post('/api/admin/balance-monitor/inspect', { ...monitor, id, origin: elsewhere }),
  ];
  // The expected list is as long as the replies, so a mismatch shows which request it was.
  expect(replies.map(reply => reply.body.code)).toEqual(replies.map(() => 'key_required'));
});

test('no reply or log contains a key or an activation code, and videos count for the key they were made with', async () => {
  const order = { model: 'yunjing-2-lite', input: { prompt: '竹林' }, parameters: { duration: 5 } };
  await demo.post('/api/derodo/v1/videos', order, { 'Idempotency-Key': 'web:counted-once' });
  // Gives the video time to finish, and puts the change of key clearly after the order.
  cloud.clock.advance(60_000);
  const providerOptions = { default_model_config: { request_config: { fixed: { activationCode: SECRET } } } };
  const saved = await put('apis/1', { apiKey: SECRET, providerOptions });
  const standby = await operator.post('/api/admin/apis/1/standby-keys', { apiKey: `${SECRET}-2` });
  // With its model gone, the video can be matched to the provider only through the task's own
  // `providerId`.
  await operator.send('DELETE', '/api/admin/models/yunjing-2-lite');
  const stats = await read('apis/1/key-stats');
  // The newest key comes first. The video was ordered during the period of the old key, so it
  // counts there.
  expect(stats.keys).toMatchObject([
    { current: true, usageCount: 0 },
    { current: false, successCount: 1 },
  ]);
  // The standby key begins with the same text, so this search covers it too.
  expect(JSON.stringify([saved.body, standby.body, stats, await read('apis'), cloud.log.entries])).not.toContain(SECRET);
});

test('a failed query keeps the last balance, and a platform is not asked twice in 30 s', async () => {
  const monitor = { name: '平台', adapter: 'newapi', origin: 'https://here.example', divisor: 10, threshold: 5, enabled: true };
  await operator.post('/api/admin/balance-monitor', { ...monitor, credential: SECRET });
  const refresh = async () => (await operator.post('/api/admin/balance-monitor/refresh', {})).body;
  // The divisor of 10 turns the raw 50 into a balance of 5. That equals the threshold, which is
  // already enough for the warning expected below.
  cloud.arm('upstream.balance', { value: 50 });
  expect([await refresh(), await refresh()]).toMatchObject([{ checked: 1 }, { skipped: 1 }]);
  // Exactly 30 s later the platform may be asked again, so the next refresh really meets the
  // failure.
  cloud.clock.advance(30_000);
  cloud.arm('upstream.down');
  await refresh();
  // The failure is counted while the balance stays 5, and the single event shows that it adds no
  // second one.
  expect(await read('balance-monitor')).toMatchObject({
    monitors: [{ status: 'error', balance: 5, failures: 1 }],
    events: [{ message: expect.stringContaining('余额不足') }],
  });
});
