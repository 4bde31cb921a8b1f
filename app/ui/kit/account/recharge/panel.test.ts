/*
 * Drives a real RechargePanel, with stub dialogs, against two kinds of server. Most tests use
 * `opened`, which answers with scripted order states under a fake clock and records what was sent,
 * so they can examine timing, request ids and late answers. The test of a later confirmation runs
 * against the in-process cloud instead, where it can count the orders that exist. In both cases
 * `fetch` is replaced before the panel is opened, because opening already requests the config.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ordersOf } from '../../../../../cloud/account/payments.ts';
import type { ScenarioName } from '../../../../../cloud/core/scenarios.ts';
import { createCloud } from '../../../../../cloud/index.ts';
import { client } from '../../../../../cloud/test-client.ts';
import { CASHIER_ORIGIN } from '../../../../rules/cashier.ts';
import { RechargePanel } from './panel.ts';

// Each test opens the panel as `demo`, so a request id left in session storage could be restored
// by the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  sessionStorage.clear();
});

/** Each reply has the next of the given order states; the last state repeats. */
async function opened(...states: string[]) {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const sent: { path: string; requestId?: string; kept: string | null }[] = [];
  vi.stubGlobal('fetch', async (path: string, { body = '{}' }) => {
    // The config uses up none of the states and isn't recorded. Its range of 30 to 300 excludes
    // the panel's initial amount of 10, so opening moves the amount to 50, the first preset inside
    // the range.
    if (path.endsWith('config')) return Response.json({ channels: [{ provider: 'alipay', min: 30, max: 300 }] });
    sent.push({ path, ...JSON.parse(body), kept: sessionStorage.getItem('davedu-payment-request:demo') });
    const status = states.length > 1 ? states.shift() : states[0];
    // Each reply expires a minute after it is made, so a polled order doesn't run out during a
    // test.
    const order = { id: 'P1', provider: 'alipay', amount: 50, status, expires: Date.now() + 60_000, qr: 'pay-me' };
    return Response.json({ order: { ...order, checkoutUrl: `${CASHIER_ORIGIN}/pay/1` } });
  });
  const panel = new RechargePanel({ draw() {}, isOpen: () => true, reopen() {}, presentScan() {}, closeScan() {} });
  await panel.open('demo');
  return { panel, sent, checks: () => sent.filter(({ path }) => path.endsWith('/check')).length };
}

test('if the order of a request id is closed, one new id is tried, and each id is stored before it is sent', async () => {
  const { panel, sent } = await opened('closed');
  expect(panel.amount).toBe(50);
  await panel.confirm();
  // The first closed order leads to a second creation with a new id. That one is closed too, and
  // is shown as it is instead of being replaced again.
  expect(new Set(sent.map(({ requestId }) => requestId)).size).toBe(2);
  for (const { requestId, kept } of sent) expect(kept).toContain(requestId);
  expect([panel.scan.title, sessionStorage.length]).toEqual(['订单已关闭', 0]);
});

interface Later {
  paid?: true;
  fault?: ScenarioName;
  /** The panel was never closed, and its order is still shown. */
  shown?: true;
  /** HTTP status of the reply to the check. */
  status?: number;
}

// The columns are the name, what happens during the hour, the number of orders in the cloud
// afterwards, and the title after each further confirmation. Two titles mean that the first
// confirmation fails and the next one gets through with the same order.
test.each<[string, Later, number, string[]]>([
  ['finds an order that was paid', { paid: true }, 1, ['充值已到账']],
  ['replaces an order that was not paid', {}, 2, ['收银台付款']],
  ['replaces an order that the cloud refuses to check', { fault: 'refuse' }, 2, ['收银台付款']],
  ['keeps an order while the gateway fails', { paid: true, fault: 'refuse', status: 502 }, 1, ['订单暂未就绪', '充值已到账']],
  ['keeps an order while the cloud is too busy', { paid: true, fault: 'refuse', status: 429 }, 1, ['订单暂未就绪', '充值已到账']],
  ['keeps an order whose check is lost', { paid: true, fault: 'drop-before', shown: true }, 1, ['订单暂未就绪', '充值已到账']],
])('confirming again after an hour %s', async (_, { paid, fault, shown, status = 409 }, count, titles) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const cloud = createCloud({ pace: 'instant' });
  vi.stubGlobal('fetch', (await client(cloud, 'demo')).fetch);
  const orders = ordersOf(cloud.inside);
  // With `isOpen` false and no payment window open, poll() sets no timer, so the checks come from
  // confirm() alone.
  const panel = new RechargePanel({ draw() {}, isOpen: () => false, reopen() {}, presentScan() {}, closeScan() {} });
  await panel.open('demo');
  await panel.confirm();
  if (paid) orders.patch(panel.order!.id, { paidAtGateway: true });
  vi.setSystemTime(Date.now() + 3_600_000);
  if (fault) cloud.arm(fault, { status, match: { path: /\/check$/ } });
  // Reopening drops the order, and the stored request id has to find it again. With `shown`, the
  // panel still holds the order and checks it directly.
  if (!shown) await panel.open('demo');
  // Choosing the same amount must not discard the order or its request id.
  panel.choose({ amount: panel.amount });
  for (const title of titles) {
    await panel.confirm();
    expect([orders.size, panel.scan.title]).toEqual([count, title]);
  }
  await cloud.close();
});

test('the panel asks the payment gateway every 12 s, and at once when the gateway sends the user back', async () => {
  const { panel, checks } = await opened('pending');
  await panel.confirm();
  expect([panel.code?.payload, panel.locked]).toEqual(['pay-me', true]);
  // Polls at 2 to 10 s only read the order. The return at 11 s restarts the timer, so the next
  // poll is at about 13 s, past the 12 s limit, and makes the one check expected by 21 s.
  await vi.advanceTimersByTimeAsync(11_000);
  await panel.cashierReturned({ orderId: 'P1', reason: 'closed' });
  await panel.cashierReturned({ orderId: 'P2', reason: 'merchant-return' });
  expect(checks()).toBe(0);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(checks()).toBe(1);
  await panel.cashierReturned({ orderId: 'P1', reason: 'merchant-return' });
  expect(checks()).toBe(2);
});

test('a payment window that failed to open stays reported until the user tries again', async () => {
  // The real error comes from the top window, so it isn't an instance of this page's Error.
  const refusal = { message: "Error invoking remote method 'desktop:payment-checkout': Error: 收银台加载失败，请重试打开原订单" };
  const open = vi.fn().mockRejectedValueOnce(refusal).mockResolvedValue(true);
  vi.stubGlobal('DaveduPaymentCheckout', { open, warm: async () => true, complete: async () => true, onReturn: () => () => {} });
  const { panel } = await opened('pending');
  await panel.confirm();
  await panel.cashierReturned({ orderId: 'P1', reason: 'closed' });
  await vi.advanceTimersByTimeAsync(5000);
  expect([panel.scan.title, panel.scan.result]).toEqual(['收银台连接未完成', '收银台加载失败，请重试打开原订单']);
  await panel.openCashier();
  // Trying again changes only the hint and the loading state. The title follows with the next
  // poll, so time has to pass first.
  await vi.advanceTimersByTimeAsync(5000);
  expect(panel.scan.title).toBe('收银台付款');
});

test('a payment is announced once, and not to the next account', async () => {
  const announced = vi.fn();
  window.addEventListener('recharge:paid', announced);
  const { panel } = await opened('paid');
  await panel.confirm();
  panel.pick(panel.order!);
  // This confirmation is still under way when the session ends. endSession() also forgets which
  // payments were announced, so a late answer that was wrongly accepted would raise the count to
  // 2.
  const late = panel.confirm();
  panel.endSession();
  await late;
  expect([announced.mock.calls.length, panel.order]).toEqual([1, null]);
});
