/*
 * Tests the simulated cloud from outside, with requests that clients of several accounts send to
 * it. Before each test, `start` creates a cloud without a folder and a client for `demo`, whose
 * 500 credits are the basis of the sums below. Closing the cloud afterwards fails the test if a
 * scenario was armed but never met. The small helpers follow one video order from its key to its
 * task and to the credits. Many tests send the same request several times at once, to show that
 * credits move only once.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { createClock } from './core/clock.ts';
import { type CloudOptions, createCloud, type SimulatedCloud } from './index.ts';
import { type Client, client } from './test-client.ts';

let cloud: SimulatedCloud;
let demo: Client;
/**
 * Replaces the cloud and the `demo` client. A test can call it again to get a cloud with other
 * options. After the first test, `afterEach` has already closed the old cloud when this closes it,
 * so `close` must bear a second call.
 */
const start = async (o?: CloudOptions) => {
  await cloud?.close();
  cloud = createCloud(o);
  demo = await client(cloud, 'demo');
};
beforeEach(() => start());
afterEach(() => cloud.close());

/**
 * Fields in `more` replace whole fields of the order. Giving `parameters`, for example, would drop
 * the resolution, ratio and duration set here.
 */
const order = (more: object = {}) => ({
  model: 'yunjing-2-pro',
  input: { prompt: '雨夜长街' },
  parameters: { resolution: '720p', ratio: '16:9', duration: 5 },
  ...more,
});
/**
 * What the cloud charges for the order above. One such video leaves `demo` with 500 - 1.75 =
 * 498.25 credits.
 */
const PRICE = 1.75;
/**
 * The key in the header identifies the order, so a second call with the same key repeats the order
 * instead of placing a new one. The default `by` is evaluated at each call and is therefore the
 * client of the current test.
 */
const submit = (key: string, more?: object, by = demo) =>
  by.post('/api/derodo/v1/videos', order(more), { 'Idempotency-Key': key });
const balance = async (by = demo) => (await by.get('/api/credits')).body.credits;
const read = async (id: string) => (await demo.get(`/api/derodo/v1/videos/${id}`)).body;
/**
 * Asks by key rather than by task ID, as a client must when the reply to its order never arrived.
 */
const lookUp = async (key: string) => (await demo.get(`/api/user/video-submission?key=${key}`)).body;

describe('a paid video', () => {
  test('is made and charged once, even if several requests with its key arrive at the same time', async () => {
    const replies = await Promise.all(Array.from({ length: 8 }, () => submit('k1')));
    expect(new Set(replies.map(reply => reply.body.task_id)).size).toBe(1);
    expect(replies[0]!.body).toMatchObject({ ok: true, status: 'PROCESSING' });
    // The reply to an order reports PROCESSING and has no address yet, even though this cloud
    // works at the pace `instant`. The address comes with a later read.
    expect(replies.some(reply => 'video_url' in reply.body)).toBe(false);
    expect(await balance()).toBe(500 - PRICE);
    // All eight requests are in the log, but together they have a single ledger line, so seven of
    // them changed no balance.
    expect(cloud.log.posts('k1')).toBe(8);
    expect(cloud.log.entries.flatMap(entry => entry.ledger)).toEqual([{ kind: 'consume', amount: -PRICE, wallet: 'demo' }]);
  });

  test('has the same state in every reply once it is finished', async () => {
    const { task_id: id } = (await submit('k1', { projectId: 'p1', taskNo: '12' })).body;
    const content = `https://cloud.davedu.example/api/user/tasks/${id}/content`;
    expect(await read(id)).toMatchObject({
      status: 'SUCCEEDED',
      video_url: content,
      billing: { status: 'charged', actual: PRICE },
    });
    const { tasks } = (await demo.get('/api/user/tasks?limit=100')).body;
    expect(tasks).toMatchObject([
      { taskId: id, clientRequestKey: 'k1', status: 'succeeded', videoUrl: content, projectId: 'p1', taskNo: '12' },
    ]);
    expect(await lookUp('k1')).toMatchObject({ state: 'found', taskId: id });
    // The model of this order doesn't upscale, so the ID is listed as inactive and there is no job
    // for it.
    expect((await demo.get(`/api/user/video-upscales?ids=${id}`)).body).toMatchObject({
      jobs: [],
      inactiveIds: [id],
      optionalJobs: [],
    });

    const video = await demo.fetch(content);
    const bytes = new Uint8Array(await video.arrayBuffer());
    const tag = video.headers.get('etag')!;
    expect(video.headers.get('content-type')).toBe('video/mp4');
    // `bytes=-4` asks for the last four bytes, and `If-Range` makes the cloud send a part only if
    // the tag still fits. `slice` copies, so its `buffer` holds just these four bytes; that of a
    // `subarray` would hold the whole video.
    expect(await (await demo.fetch(content, { headers: { Range: 'bytes=-4', 'If-Range': tag } })).arrayBuffer()).toEqual(
      bytes.slice(-4).buffer,
    );
    // The tag without its quotation marks is sent as the hash of the file. The receipt is accepted
    // with the true length and refused with 409 when `bytes` is 1.
    const receipt = { saved: true, preserveCloudCopy: true, savedTaskId: id, bytes: bytes.length, sha256: tag.slice(1, -1) };
    const path = `/api/user/tasks/${id}/local-receipt`;
    expect((await demo.get(path)).body).toMatchObject({ eligible: true, savedTaskId: id });
    expect((await demo.post(path, receipt)).body).toMatchObject({ poolAcknowledged: true, cloudCopyRemoved: false });
    expect((await demo.post(path, { ...receipt, bytes: 1 })).status).toBe(409);
  });

  test('is paid back exactly once when it fails', async () => {
    cloud.arm('video.fail', { error: '内容审核未通过' });
    const { task_id: id } = (await submit('k1')).body;
    expect(await read(id)).toMatchObject({
      status: 'FAILED',
      error: '内容审核未通过',
      billing: { refunded: PRICE, status: 'refunded' },
    });
    // Reading the task, repeating the order and asking for the balance could each trigger a refund
    // again. The balance must still be 500 - 1.75 + 1.75 = 500.
    await Promise.all([read(id), submit('k1'), balance()]);
    expect(await balance()).toBe(500);
    expect((await demo.get(`/api/user/tasks/${id}/content`)).status).toBe(409);
  });

  test("goes through its stages on the cloud's own clock", async () => {
    const clock = createClock();
    await start({ clock, pace: 'staged' });
    clock.speed = 1e6;
    // The two orders differ only in the beginning of their keys, so this alone leads to the
    // different fields expected at 19 seconds.
    const { task_id: id } = (await submit('canvas:1')).body;
    const { task_id: other } = (await submit('web:1')).body;
    clock.speed = 1e-6;
    // Takes the tasks from inside the cloud, because the helper below needs the exact time at
    // which each was created.
    const times = [cloud.inside.tasks.tasks.get(id)!, cloud.inside.tasks.tasks.get(other)!];
    const at = async (ms: number, task: number) => {
      // Advances by the difference between the wanted time and the present one. The task is
      // therefore read `ms` after its own creation, wherever the previous step left the clock.
      clock.advance(times[task]!.createdAt + ms - clock.now());
      return read(times[task]!.id);
    };
    expect(await at(1000, 0)).toMatchObject({ status: 'PROCESSING', processing_stage: 'queued' });
    expect(await at(9000, 0)).toMatchObject({ processing_stage: 'generating', message: '任务已受理，正在生成视频。' });
    // While the file is being prepared, tasks from the canvas and other tasks get different fields.
    expect(await at(19_000, 0)).toMatchObject({ status: 'PROCESSING', retry_after: 1 });
    expect(await at(19_000, 0)).not.toHaveProperty('result_pending');
    expect(await at(19_000, 1)).toMatchObject({ result_pending: true, code: 'video_result_pending', retry_after: 1 });
    expect((await demo.get(`/api/user/tasks/${other}/content`)).body).toMatchObject({
      code: 'video_result_pending',
      retry_after: 1,
    });
    expect(await at(20_000, 1)).toMatchObject({ status: 'SUCCEEDED' });
    // After 25 hours the task still proves that it succeeded, but its video is gone, so the
    // content route answers with `video_task_expired`.
    expect(await at(25 * 3_600_000, 1)).toMatchObject({ history_archived: true, media_expired: true, success_receipt: true });
    expect((await demo.get(`/api/user/tasks/${other}/content`)).body.code).toBe('video_task_expired');
  });
});

describe('a key', () => {
  test('can be used again if the cloud was too busy, but not after an invalid order', async () => {
    // The cloud refuses before it accepts the order. The key stays unused, the lookup finds
    // nothing, and the same key succeeds on the next attempt.
    cloud.arm('video.capacity', { code: 'request_capacity', status: 429 });
    expect(await submit('k1')).toMatchObject({ status: 429, body: { video_submitted: false, code: 'request_capacity' } });
    expect(await lookUp('k1')).toMatchObject({ state: 'not_found' });
    expect((await submit('k1')).status).toBe(200);

    const refused = await submit('k2', { model: 'unknown' });
    expect(refused).toMatchObject({ status: 400, body: { ok: false, video_submitted: false, pre_submit_validation: true } });
    // This order is valid, but the key `k2` is bound to its first answer, so the earlier refusal
    // comes back unchanged. A corrected order needs a new key.
    expect(await submit('k2')).toMatchObject({ status: 400, body: refused.body });
    expect(await lookUp('k2')).toMatchObject({ state: 'not_submitted' });
    expect(await balance()).toBe(500 - PRICE);
  });

  test('that was closed or deleted can no longer order a video', async () => {
    // Closing an unused key reserves it, so that an order arriving late is refused with 409.
    // Closing a key that already has a task, as with `k2` below, changes nothing and gives the
    // task.
    expect((await demo.post('/api/user/video-submission/close', { key: 'k1' })).body.state).toBe('not_submitted');
    expect(await submit('k1')).toMatchObject({ status: 409, body: { code: 'submission_closed' } });
    const { task_id: id } = (await submit('k2')).body;
    expect((await demo.post('/api/user/video-submission/close', { key: 'k2' })).body).toMatchObject({
      state: 'found',
      taskId: id,
    });

    // Holds an ID and a key that the cloud has never seen. Both are accepted, and `k3` is blocked
    // from then on just like the used key `k2`.
    const deletion = { taskIds: [id, 'task-unknown'], requestKeys: ['k2', 'k3'] };
    expect((await demo.send('DELETE', '/api/user/tasks', deletion)).body).toEqual({ ok: true, ...deletion });
    for (const key of ['k2', 'k3']) expect(await submit(key)).toMatchObject({ status: 410, body: { code: 'task_deleted' } });
    expect((await demo.get(`/api/derodo/v1/videos/${id}`)).status).toBe(410);
    expect((await demo.get('/api/user/tasks')).body.tasks).toEqual([]);
    // Deleting the task gives no refund: the 1.75 credits for `k2` stay spent.
    expect(await balance()).toBe(500 - PRICE);
  });

  test.each([
    ['drop-after', 'found'],
    ['drop-before', 'not_found'],
    ['video.uncertain', 'found'],
    ['video.no-id', 'found'],
    ['video.reconcile', 'found'],
  ] as const)('can be looked up after "%s", and gives "%s"', async (name, state) => {
    // Limits the scenario to the order itself. Without `method`, the lookup, a GET for the same
    // key, could meet it too.
    cloud.arm(name, { match: { key: 'k1', method: 'POST' } });
    // When the connection is dropped, the request rejects instead of giving a reply. The error is
    // swallowed because the test is about what the lookup says afterwards.
    await submit('k1').catch(() => {});
    expect((await lookUp('k1')).state).toBe(state);
    // `drop-before` breaks off before the handler runs, so nothing is charged. In the other cases
    // the order went through, although the client may not have learned that.
    expect(await balance()).toBe(state === 'found' ? 500 - PRICE : 500);
  });
});

test('an account with too few credits pays nothing and gets nothing', async () => {
  const poor = await client(cloud, 'lowfund');
  const reply = await submit('k1', {}, poor);
  // The account has 0.5 credits and the video costs 1.75. The refusal names both amounts, and
  // neither a task nor a charge is left behind.
  expect(reply).toMatchObject({ status: 402, body: { code: 'insufficient_credits', credits: 0.5, requiredCredits: PRICE } });
  expect(reply.body).not.toHaveProperty('upstreamStatus');
  expect((await poor.get('/api/user/tasks')).body.tasks).toEqual([]);
  expect(await balance(poor)).toBe(0.5);
});

test('pictures are charged together, and failed ones are refunded one by one', async () => {
  cloud.arm('image.partial', { count: 2, error: '未通过审核' });
  const job = { jobId: 'job-00000001', prompt: '红灯笼', ratio: '16:9', count: 3, resolution: '2k' };
  // Both requests carry the same `jobId`, so they get the same job, which is charged once. Three
  // pictures at 0.25 cost 0.75, the two failed ones give back 0.5, and 499.75 credits remain.
  const made = await Promise.all([1, 2].map(() => demo.post('/api/image-generation/jobs', job)));
  expect(made[0]!.body).toMatchObject({
    status: 'completed',
    failed: 2,
    billing: { expected: 0.75, refunded: 0.5, status: 'partial_refund' },
    credits: 499.75,
  });
  expect(made[1]!.body).toEqual(made[0]!.body);
  const picture = await demo.fetch(made[0]!.body.images[0].dataUrl);
  expect(picture.headers.get('content-type')).toBe('image/png');
  expect((await demo.get('/api/image-generation/jobs/job-00000001/images/2')).status).toBe(404);
});

test('if a model upscales its videos, the customer gets the upscaled video', async () => {
  const { task_id: id } = (await submit('k1', { model: 'heyan-cinema' })).body;
  expect((await demo.get(`/api/user/video-upscales?ids=${id}`)).body).toMatchObject({
    jobs: [{ taskId: id, status: 'succeeded', attempt: 1 }],
    inactiveIds: [],
  });
  // Once the upscaled video exists, the receipt is for that file, whose ID is the task's own with
  // `-upscale-1` added. The different tags below show that it isn't the source under another name.
  expect((await demo.get(`/api/user/tasks/${id}/local-receipt`)).body.savedTaskId).toBe(`${id}-upscale-1`);
  const [source, final] = await Promise.all([id, `${id}-upscale-1`].map(one => demo.fetch(`/api/user/tasks/${one}/content`)));
  expect(final!.status).toBe(200);
  expect(final!.headers.get('etag')).not.toBe(source!.headers.get('etag'));
});

test('a signed address serves the video without a session, but is refused after it was changed', async () => {
  const { task_id: id } = (await submit('k1')).body;
  // Armed after the order, so that the request for the content gets JSON with a signed address
  // instead of the video itself.
  cloud.arm('video.signed-source');
  const path = `/api/user/tasks/${id}/content`;
  const reply = await demo.fetch(path, { headers: { 'X-Davedu-Media-Source': '1' } });
  expect(reply.headers.get('content-type')).toBe('application/vnd.davedu.video-source+json');
  const { url } = (await reply.json()) as { url: string };
  // Goes to the cloud directly instead of through `demo`, so no session is sent along. The address
  // alone must be enough.
  const video = await cloud.fetch(new Request(url, { headers: { Range: 'bytes=0-99' } }));
  expect(video.status).toBe(206);
  expect(video.headers.get('etag')).toBe((await demo.fetch(path, { method: 'HEAD' })).headers.get('etag'));
  // The size is part of what the signature covers, so changing it makes the address invalid.
  expect((await cloud.fetch(new Request(url.replace(/size=\d+/, 'size=1')))).status).toBe(403);
});

describe('an account', () => {
  // The refusals show the order of the checks. Paths that the desktop answers get 501 and unknown
  // paths get 404 before the session counts; only a known route of the cloud leads to 401.
  test.each([
    ['GET', '/auth/me', 401, { authenticated: false, user: null }],
    ['GET', '/api/user/tasks', 401, { authenticated: false }],
    ['GET', '/api/nothing', 404, { code: 'not_found' }],
    ['POST', '/api/library/assets', 501, { code: 'answered_by_the_desktop' }],
    ['GET', '/api/library/projects?storage=local', 501, {}],
  ])('gets nothing without a sign-in: %s %s is refused with %i', async (method, path, status, fields) => {
    const reply = await (await client(cloud)).send(method, path);
    expect(reply).toMatchObject({ status, body: { ok: false, error: expect.any(String), ...fields } });
  });

  test('keeps its session after a mistyped password; a new password ends its other sessions', async () => {
    const second = await client(cloud, 'demo');
    const wrong = await demo.post('/auth/reset-password', { currentPassword: 'no', password: 'another-one' });
    expect(wrong).toMatchObject({ status: 400 });
    // A wrong current password must look different from a lost session, whose refusal carries
    // `authenticated: false` and the status 401.
    expect(wrong.body).not.toHaveProperty('authenticated');
    // The space at the beginning belongs to the new password and isn't trimmed. That is why
    // signing in without it is refused with 401 below.
    const changed = await demo.post('/auth/reset-password', { currentPassword: 'davedu-demo', password: ' another-one' });
    expect(changed.body).toMatchObject({ authenticated: true, user: { username: 'demo', credits: 500 } });
    expect((await second.get('/auth/me')).status).toBe(401);
    expect((await demo.post('/auth/login', { username: 'demo', password: 'another-one' })).status).toBe(401);
    expect(JSON.stringify(cloud.log.entries)).not.toMatch(/another-one|davedu-demo/);
  });

  test('registers with the code from its mail, and the code works only once', async () => {
    const guest = await client(cloud);
    const sent = await guest.post('/auth/register/email-code', { email: 'new@davedu.example' });
    // The simulated cloud puts the code in the message of its reply, so the test needs no mailbox.
    const emailCode = /\d{6}/.exec(sent.body.message)![0];
    expect((await guest.post('/auth/register/email-code', { email: 'new@davedu.example' })).status).toBe(429);
    const form = { username: 'newcomer', email: 'new@davedu.example', password: 'long-enough', emailCode };
    // Neither the attempt without a code nor the one with a taken name uses up the code. The third
    // attempt succeeds with it.
    expect((await guest.post('/auth/register', { ...form, emailCode: '' })).status).toBe(400);
    expect((await guest.post('/auth/register', { ...form, username: 'demo' })).status).toBe(409);
    expect((await guest.post('/auth/register', form)).body).toMatchObject({
      authenticated: true,
      user: { username: 'newcomer', credits: 0 },
    });
    expect(
      (await (await client(cloud)).post('/auth/register', { ...form, username: 'again', email: 'x@davedu.example' })).status,
    ).toBe(400);
  });

  test("can't see another account's work, but an administrator can", async () => {
    const { task_id: id } = (await submit('k1')).body;
    const other = await client(cloud, 'studio');
    // The other account gets 404, just as for a task that doesn't exist, so the reply doesn't
    // reveal that the ID is in use.
    for (const path of [`/api/derodo/v1/videos/${id}`, `/api/user/tasks/${id}/content`, `/api/user/tasks/${id}/local-receipt`])
      expect((await other.get(path)).status).toBe(404);
    expect((await other.get(`/api/admin/tasks/${id}/content`)).status).toBe(404);
    // The header names the account that the client believes to be signed in. It differs from the
    // session's account, so the request is refused before its handler runs.
    expect((await other.get('/auth/me', { 'X-Workspace-Owner': 'demo' })).body.code).toBe('account_changed');
    expect((await (await client(cloud, 'operator')).get(`/api/admin/tasks/${id}/content`)).status).toBe(200);
  });
});

test('a team moves credits once for each operation, and never more than it has', async () => {
  const studio = await client(cloud, 'studio');
  const move = (id: string, mode: string, amount: number) =>
    studio.post('/api/agent/customers/studio01/credits', { id, username: 'studio01', mode, amount });
  const replies = await Promise.all([1, 2, 3].map(() => move('operation-1', 'add', 100)));
  // The team had 2000 credits and the employee 80. One move of 100 gives 1900 and 180, and the two
  // repeats return the same figures.
  expect(replies.map(reply => reply.body)).toMatchObject(replies.map(() => ({ ok: true, credits: 180, wallet: 1900 })));
  // The ID stands for one particular move. Using it again with another amount is a conflict, not a
  // repeat.
  expect((await move('operation-1', 'add', 200)).status).toBe(409);
  expect((await move('operation-2', 'deduct', 181)).body.code).toBe('team_employee_balance_too_low');
  expect((await move('operation-3', 'add', 1901)).body.code).toBe('team_balance_too_low');
  // Removing the employee returns the remaining 180 credits to the team: 1900 + 180 = 2080. The
  // second removal only repeats the result.
  expect((await studio.send('DELETE', '/api/agent/employees/studio01')).body).toMatchObject({ reclaimed: 180, replayed: false });
  expect((await studio.send('DELETE', '/api/agent/employees/studio01')).body.replayed).toBe(true);
  expect((await studio.get('/api/agent/profile')).body.agent.balance).toBe(2080);
  expect((await demo.get('/api/agent/access')).status).toBe(403);
});

test('an order is credited once, and the customer’s inviter gets a reward; the daily sign-in counts once a day', async () => {
  const form = { device: 'device-1', terms: (await demo.get('/api/user/rewards')).body.termsVersion };
  const enrolled = await demo.post('/api/user/rewards', { action: 'enroll', activity: 'invite', ...form });
  const referral = new URL(enrolled.body.inviteUrl).searchParams.get('ref');
  const friend = await client(cloud);
  const mail = await friend.post('/auth/register/email-code', { email: 'f@davedu.example' });
  const emailCode = /\d{6}/.exec(mail.body.message)![0];
  await friend.post('/auth/register', {
    username: 'friend',
    email: 'f@davedu.example',
    password: 'long-enough',
    emailCode,
    referral,
  });

  const request = { amount: '50', provider: 'alipay', requestId: 'request-1' };
  const order = () => friend.post('/api/payments/orders', request);
  // The same `requestId` gives the same order. Paying it twice also credits it once: the friend
  // starts with 0 and ends with 50.
  const [{ body }, again] = await Promise.all([order(), order()]);
  expect(again!.body.order.id).toBe(body.order.id);
  await Promise.all([1, 2].map(() => friend.post(`/api/payments/orders/${body.order.id}/demo-pay`, {})));
  expect(await balance(friend)).toBe(50);
  // The inviter gets 2.5 credits for the friend's order of 50.
  expect(await balance()).toBe(502.5);

  const signed = await Promise.all([1, 2].map(() => demo.post('/api/user/rewards', { action: 'signin', ...form })));
  expect(signed.map(reply => reply.status)).toEqual([200, 200]);
  // Both sign-ins succeed, but together they add only 2 credits: 502.5 + 2 = 504.5.
  expect(await balance()).toBe(504.5);
  const { sources } = (await demo.get('/api/user/rewards')).body;
  // The listed sources must explain the whole balance: the 500 at the start, 2.5 for the
  // invitation and 2 for the sign-in.
  expect(sources.reduce((sum: number, one: { amount: number }) => sum + one.amount, 0)).toBe(504.5);
});
