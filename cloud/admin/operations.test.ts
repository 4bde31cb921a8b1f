/*
 * Sends requests to a simulated cloud as different kinds of users, then checks the answers and the
 * wallets behind them. Each test starts with a fresh cloud and two signed-in administrators:
 * `owner` is the super administrator, `operator` an ordinary one. Many expected numbers rest on
 * the balances of the sample accounts, so a change to the sample data can break them. Where time
 * matters, a test moves the cloud's clock instead of waiting.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createCloud, type SimulatedCloud } from '../index.ts';
import { type Client, client } from '../test-client.ts';
import { adminOperationRoutes } from './operations.ts';

let cloud: SimulatedCloud;
let owner: Client;
let operator: Client;
/**
 * An account that `linxi` invited, so refunding its money also reduces the gift to `linxi`.
 */
const INVITED = '沙海旅人剧组';
/**
 * A personal wallet goes by the username, a studio's wallet by `team:` and the username.
 */
const balanceOf = (wallet: string) => cloud.inside.accounts.balanceOf(wallet);

beforeEach(async () => {
  cloud = createCloud({ sampleWorks: true });
  [owner, operator] = await Promise.all([client(cloud, 'owner'), client(cloud, 'operator')]);
});
// Reads `cloud` when it runs, so it closes the replacement if a test has created one. Such a test
// has to close the first cloud itself.
afterEach(() => cloud.close());

// The paths come from the route list itself, so a route added there is covered without a change
// here. Nobody signed in means 401, the wrong role 403.
test('no path answers a visitor, a user or a studio', async () => {
  const callers = [
    [await client(cloud), 401],
    [await client(cloud, 'demo'), 403],
    [await client(cloud, 'studio'), 403],
  ] as const;
  for (const { method, path } of adminOperationRoutes(cloud.inside))
    for (const [caller, status] of callers)
      expect((await caller.send(method, path.replace(/\{\w+\}/g, 'demo'))).status, `${method} ${path}`).toBe(status);
});

test('an ordinary administrator cannot do what only the super administrator may do', async () => {
  const id = randomUUID();
  // Some of these are refused for the action, others for the account or record concerned: an
  // operator may adjust a user's balance but not a studio's, and may delete costs, but not those
  // of another person.
  const refused: [string, string, object?][] = [
    ['POST', 'users', { username: 'second', email: 'a@b.example', password: 'long enough', role: 'admin' }],
    ['POST', 'users/demo/role', { role: 'admin' }],
    ['GET', 'users/demo/pricing'],
    ['POST', 'users/owner/password', { password: 'long enough' }],
    ['POST', 'users/studio/password', { password: 'long enough' }],
    ['POST', 'users/studio/block'],
    ['DELETE', 'users/studio'],
    ['POST', 'users/studio/adjust', { id, mode: 'add', amount: 1, wallet: 'studio' }],
    ['GET', 'ledger?kind=recharge'],
    ['GET', 'super/recharges'],
    ['DELETE', 'costs/sample-models'],
    ['POST', 'rewards', { id, username: 'demo', action: 'freeze', reason: '核对中的账号' }],
  ];
  for (const [method, path, body] of refused)
    expect((await operator.send(method, `/api/admin/${path}`, body)).status, path).toBe(403);
  // The page itself stays open to the operator; just the revenue is missing from it.
  expect((await operator.get('/api/admin/finance')).body).not.toHaveProperty('revenue');
  const { rows } = (await operator.get('/api/admin/ledger?q=linxi')).body;
  expect(rows.map((row: { kind: string }) => row.kind)).not.toContain('recharge');
});

// `lowfund` starts with 0.5 credits, so deducting 0.2 leaves 0.3, and every later step must keep
// it there.
test('an id changes a balance only once, and is refused for another request or account', async () => {
  const body = { id: randomUUID(), mode: 'deduct', amount: 0.2 };
  const adjust = (name: string, sent = body) => owner.post(`/api/admin/users/${name}/adjust`, sent);
  expect((await adjust('lowfund')).body).toMatchObject({ credits: 0.3, change: -0.2 });
  expect((await adjust('lowfund')).body).toMatchObject({ credits: 0.3, change: -0.2, replayed: true });
  // Another administrator who sends the same request gets the first result, because the ids of all
  // administrators are kept together.
  expect((await operator.post('/api/admin/users/lowfund/adjust', body)).body).toMatchObject({ credits: 0.3, replayed: true });
  expect((await adjust('lowfund', { ...body, amount: 0.1 })).status).toBe(409);
  // The body is the same, but the path names another account, and the path is part of what is
  // compared.
  expect((await adjust('demo')).status).toBe(409);
  // A new id makes this a new operation, which fails because 1 is more than the remaining 0.3.
  expect((await adjust('lowfund', { ...body, id: randomUUID(), amount: 1 })).status).toBe(400);
  expect(balanceOf('lowfund')).toBe(0.3);
});

test('a second funding soon after the first needs a confirmation', async () => {
  const before = balanceOf('team:studio');
  const fund = (body: object) => operator.post('/api/admin/agents/studio/wallet', { amount: 10, note: '', ...body });
  const [first, second] = [randomUUID(), randomUUID()];
  await fund({ id: first });
  // The refusal names the earlier funding, whose id the next request has to send back as
  // confirmation. It doesn't use up the second id, which succeeds below.
  expect((await fund({ id: second })).body).toMatchObject({ code: 'recent_team_funding', previous: { id: first, amount: 10 } });
  await fund({ id: second, confirmPreviousId: first });
  // Counts as a repetition although the confirmation is missing now, since `confirmPreviousId`
  // isn't compared. That is why the wallet grows by 20 and not by 30.
  await fund({ id: second });
  expect(balanceOf('team:studio')).toBe(before + 20);
});

test("a studio's prices apply to its employees, and a new studio keeps its credits", async () => {
  const prices = { 'yunjing-2-lite:720p': 0.05, 'image:1k': 0.01 };
  await owner.send('PUT', '/api/admin/users/studio/pricing', { revision: 0, prices });
  // The first save has moved the revision on, so a second one that still names 0 is out of date.
  expect((await owner.send('PUT', '/api/admin/users/studio/pricing', { revision: 0, prices: {} })).status).toBe(409);
  const employee = await client(cloud, 'studio01');
  const { data } = (await employee.get('/api/derodo/pricing')).body;
  expect(data.find((model: { id: string }) => model.id === 'yunjing-2-lite').price).toBe(0.05);
  expect((await employee.get('/api/image-generation/config')).body.settings.price).toBe(0.01);

  const before = balanceOf('linxi');
  await owner.post('/api/admin/users/linxi/role', { role: 'studio' });
  // Becoming a studio moves the whole personal balance to the team wallet.
  expect([balanceOf('linxi'), balanceOf('team:linxi')]).toEqual([0, before]);
});

test('a new studio gets refunds of its earlier charges into its team wallet; a pending order prevents deletion', async () => {
  const user = await client(cloud, 'demo');
  const { accounts } = cloud.inside;
  accounts.charge({ id: 'charge:later', wallet: 'demo', kind: 'consume', amount: 2.7 });
  await owner.post('/api/admin/users/demo/role', { role: 'studio' });
  // The refund names just the charge, not a wallet. The 500 credits were 497.3 after the charge
  // and moved to the team wallet, so the 2.7 must follow them there to make 500 again.
  accounts.refund({ charge: 'charge:later', amount: 2.7 });
  expect([balanceOf('demo'), balanceOf('team:demo')]).toEqual([0, 500]);

  // Empties the wallet so that the order alone can stand in the way of the deletion.
  await owner.post('/api/admin/users/demo/adjust', { id: randomUUID(), mode: 'set', amount: 0, wallet: 'studio' });
  const remove = async () => (await owner.send('DELETE', '/api/admin/users/demo')).status;
  const pay = { requestId: 'first-order', provider: 'alipay', amount: '10' };
  const { id } = (await user.post('/api/payments/orders', pay)).body.order;
  expect(await remove()).toBe(409);
  // After 16 minutes an unpaid order no longer prevents the deletion, as the last step shows, but
  // one that was paid at the gateway still does.
  cloud.clock.advance(16 * 60_000);
  cloud.inside.state.table('orders').patch(id, { paidAtGateway: true });
  expect(await remove()).toBe(409);
  cloud.inside.state.table('orders').patch(id, { paidAtGateway: undefined });
  expect(await remove()).toBe(200);
});

test('only unspent money can be refunded in cash, and the inviter loses the matching part of the gift', async () => {
  const detailOf = async (name: string) => (await owner.get(`/api/admin/rewards?username=${name}`)).body.detail;
  // Every call gets a new id, so none of them is taken for a repetition of an earlier one.
  const act = (more: object) =>
    owner.post('/api/admin/rewards', { id: randomUUID(), username: INVITED, reason: '客户申请', ...more });
  const [order] = (await detailOf(INVITED)).orders;
  const before = balanceOf(INVITED);
  expect(order.refundable_cents).toBe(before * 100);
  // A single cent above the refundable amount is too much.
  expect((await act({ action: 'reserve_refund', orderId: order.id, cents: order.refundable_cents + 1 })).status).toBe(400);
  await act({ action: 'reserve_refund', orderId: order.id, cents: 10_000 });
  const [refund] = (await detailOf(INVITED)).refunds;
  await act({ action: 'complete_refund', refundId: refund.id, proof: 'RF-1' });
  // A completed refund can't be cancelled, so the 100 credits, which are 10,000 cents, stay
  // deducted.
  expect((await act({ action: 'cancel_refund', refundId: refund.id })).status).toBe(400);
  expect(balanceOf(INVITED)).toBe(before - 100);
  // Units are millionths of a credit: 5 of the 10 credits given are taken back.
  expect((await detailOf('linxi')).grants[0]).toMatchObject({ units: 10_000_000, revoked_units: 5_000_000 });
});

/** A wallet's balance, added up from its ledger entries. */
const sumOf = (wallet: string) =>
  [...cloud.inside.accounts.entries.values()].reduce((sum, entry) => sum + (entry.wallet === wallet ? entry.units : 0), 0) / 1e6;

/** Orders a video that is still being made and will fail later. */
async function orderInVain(customer: Client): Promise<void> {
  // The failure is set up before the order is sent. The order itself is still accepted with 200,
  // and the video fails once the clock has moved on.
  cloud.arm('video.fail', { match: { path: '/api/derodo/v1/videos' } });
  const parameters = { resolution: '720p', ratio: '16:9', duration: 5 };
  const order = { model: 'yunjing-2-lite', input: { prompt: '雨夜长街' }, parameters };
  expect((await customer.post('/api/derodo/v1/videos', order, { 'Idempotency-Key': randomUUID() })).status).toBe(200);
}

// The ways to leave are functions because the test replaces the cloud and its clients first; they
// must use the new ones, not those from `beforeEach`.
test.each([
  ['is deleted by the studio', () => client(cloud, 'studio').then(one => one.send('DELETE', '/api/agent/employees/studio01'))],
  ['is deleted by an operator', () => operator.send('DELETE', '/api/admin/users/studio01')],
  ['becomes an administrator', () => owner.post('/api/admin/users/studio01/role', { role: 'admin' })],
])('the credits of an employee who %s go to the team, and so do later refunds', async (_, leave) => {
  await cloud.close();
  cloud = createCloud({ pace: 'demo' });
  [owner, operator] = await Promise.all([client(cloud, 'owner'), client(cloud, 'operator')]);
  const studio = await client(cloud, 'studio');
  await orderInVain(await client(cloud, 'studio01'));
  expect((await leave()).status).toBe(200);
  // The video is still unfinished here, so its price isn't part of the 2079 credits yet.
  expect([balanceOf('studio01'), balanceOf('team:studio')]).toEqual([0, 2079]);
  expect((await studio.post('/api/agent/customers/studio01/credits', { id: randomUUID(), mode: 'add', amount: 1 })).status).toBe(
    404,
  );

  await studio.send('DELETE', '/api/agent/employees/studio02');
  await owner.post('/api/admin/users/studio/adjust', { id: randomUUID(), mode: 'set', amount: 0, wallet: 'studio' });
  const remove = async () => (await owner.send('DELETE', '/api/admin/users/studio')).status;
  // The wallet is empty, but the former employee's unfinished video may still bring a refund, so
  // the studio can't be deleted.
  expect(await remove()).toBe(409);
  cloud.clock.advance(60_000);
  // The video has failed by now, and its refund of 1 credit is in the team wallet, which prevents
  // the deletion in turn.
  expect(await remove()).toBe(409);
  expect([balanceOf('studio01'), balanceOf('team:studio')]).toEqual([0, 1]);
  // The stored balance must match the ledger, so no credit may move without an entry.
  for (const wallet of ['studio01', 'team:studio']) expect(sumOf(wallet)).toBe(balanceOf(wallet));
});

test('a frozen studio can take credits back from employees, but gives them none until it is unfrozen', async () => {
  const studio = await client(cloud, 'studio');
  const act = (action: string) =>
    owner.post('/api/admin/rewards', { id: randomUUID(), username: 'studio', action, reason: '核对充值凭证' });
  const move = async (id: string, mode: string) =>
    (await studio.post('/api/agent/customers/studio01/credits', { id, mode, amount: 10 })).status;
  const [first, second] = [randomUUID(), randomUUID()];
  const before = balanceOf('studio01');
  await act('freeze');
  expect([await move(first, 'add'), await move(second, 'deduct')]).toEqual([403, 200]);
  await act('unfreeze');
  // The refused id works after the unfreeze, because a refusal isn't remembered as the result.
  // Adding 10 makes up for the 10 taken back, hence the unchanged balance.
  expect([await move(first, 'add'), balanceOf('studio01')]).toEqual([200, before]);
});

test('a payment at the gateway is booked even if no page asks about it afterwards', async () => {
  const demo = await client(cloud, 'demo');
  const pay = { requestId: 'first-order', provider: 'alipay', amount: '10' };
  const { id } = (await demo.post('/api/payments/orders', pay)).body.order;
  const before = balanceOf('demo');
  // The gateway's page is opened twice, as a reload would do, and the payment must still be booked
  // once. The order isn't requested again in between.
  for (const _ of [1, 2]) await cloud.fetch(new Request(`${cloud.hosts.gateway}/pay/${id}/done`));
  expect([balanceOf('demo'), sumOf('demo')]).toEqual([before + 10, before + 10]);
});

test('an account can sign in for the first time even if the model of its sample works was deleted', async () => {
  const { models } = cloud.inside.catalog;
  // Has to happen before `heavy` signs in, or the test wouldn't cover a first sign-in without the
  // model. All 2000 works must still be there.
  models.delete('yunjing-2-pro');
  expect((await (await client(cloud, 'heavy')).get('/api/user/tasks')).body.total).toBe(2000);
});
