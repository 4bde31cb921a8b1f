// The simulated payment platform. It redirects to a payment page, and after the payment back to the cloud. Each of the two
// payment methods has its own page template.
import QRCode from 'qrcode';
import type { Cloud } from '../index.ts';
import { type Order, ordersOf, settle } from './payments.ts';

/** The address in the QR code. Opening it pays, like the button on the page. */
export const paymentCode = (cloud: Pick<Cloud, 'hosts'>, id: string) => `${cloud.hosts.gateway}/pay/${id}/done`;

/** The QR code alone, or small on a poster like those that merchants upload. */
async function codePicture(text: string, poster: boolean): Promise<string> {
  // Returns SVG markup rather than a picture file, so it can be nested inside the poster below.
  const code = await QRCode.toString(text, { type: 'svg', margin: 4, width: 360 });
  if (!poster) return code;
  // The code is 360 wide on a poster of 720, so moving it by (720 - 360) / 2 = 180 centres it.
  return `<svg xmlns="http://www.w3.org/2000/svg" width="720" height="1000"><rect width="720" height="1000" fill="#5b9bf0"/>
<text x="360" y="190" font-size="72" text-anchor="middle" fill="#fff">模拟收款码</text><g transform="translate(180 320)">${code}</g></svg>`;
}

const details = ({ id, amount }: Order) => `<p>商品：创作余额充值</p><p>订单编号：${id}</p><p>应付：¥${amount.toFixed(2)}</p>`;
/**
 * Leads to the same path that paymentCode puts in the QR code, so clicking and scanning end in the
 * same branch of gatewayHost.
 */
const payButton = ({ id }: Order) => `<a class="btn" id="simulatePayment" href="/pay/${id}/done">模拟付款（不扣费）</a>`;

/**
 * The QR image is loaded by a second request to the code path. The minutes are fixed when the page
 * is built and don't count down.
 */
const modern = (order: Order, minutes: number) => `<div class="container"><header class="pay-head">模拟收银台</header>
<main class="pay-main"><div class="checkout">
  <section class="pay-card"><p><span class="channel-name">支付宝</span> <span class="status-chip">等待付款</span></p>
    <div id="qrStage" data-state="ready"><div id="qrBox"><img id="qrImage" src="/pay/${order.id}/code" alt="收款码"></div></div>
    ${payButton(order)}</section>
  <section class="pay-summary">应付金额<div class="amount">¥${order.amount.toFixed(2)}</div>
    <div class="timer">请在 ${minutes} 分钟内完成付款</div><p class="warning">请按显示的金额付款，不可多付或少付。</p></section>
  <section class="receipt">${details(order)}</section>
</div></main><footer class="pay-foot"><span>模拟收银台，不会真实收款</span><span>技术支持</span></footer></div>`;

const legacy = (order: Order, minutes: number) => `<header class="page-header">模拟收银台</header>
<main class="main-content"><div class="container">
  <section class="amount-section">应付金额
    <div class="amount-display">¥<span id="payAmount">${order.amount.toFixed(2)}</span><span>微信支付</span></div>
    <div class="expire-time">请在 ${minutes} 分钟内完成付款</div></section>
  <section class="qr-section"><div id="order-qrcode"><img src="/pay/${order.id}/code" alt="收款码"></div></section>
  <p class="payment-tip">模拟收银台，不会真实收款</p><section class="order-summary">${details(order)}</section>
  <section class="bottom-section"><div class="order-details-footer"><span>${order.id}</span>${payButton(order)}</div></section>
</div></main>`;

/**
 * Finds the order first, since every branch needs it, and then tries the entry redirect, the QR
 * picture and the payment in turn. Whatever is left gets the payment page.
 */
export async function gatewayHost(cloud: Cloud, url: URL): Promise<Response> {
  const orders = ordersOf(cloud);
  // An order id is P and 32 hex digits, as payments.ts creates it. On other paths the match is
  // null, the empty array stands in, and inPath becomes an empty string.
  const [, inPath = '', action] = /^\/pay\/(P[0-9a-f]{32})(?:\/(done|code))?$/.exec(url.pathname) ?? [];
  // The entry address carries the id in its query and the pay pages carry it in the path. The
  // query wins if both are there.
  const order = orders.get(url.searchParams.get('out_trade_no') ?? inPath);
  const reply = (body: string, type: string, status = 200) =>
    new Response(body, { status, headers: { 'Content-Type': `${type}; charset=utf-8` } });
  if (!order) return reply('Unknown order', 'text/plain', 404);

  const go = (to: string) => new Response(null, { status: 302, headers: { Location: to } });
  // Milliseconds until the order expires, negative once it has.
  const left = order.expires - cloud.clock.now();
  if (url.pathname === '/xpay/epay/submit.php') return go(`${cloud.hosts.gateway}/pay/${order.id}`);
  if (action === 'code')
    return reply(await codePicture(paymentCode(cloud, order.id), order.provider === 'alipay'), 'image/svg+xml');
  // A repeated visit finds the order no longer pending, so it skips the booking and just
  // redirects. Marking the payment and settling it run as one unit.
  if (action === 'done') {
    // The platform notifies the cloud itself, so the order is settled even if no page asks about it.
    if (order.status === 'pending' && left > 0)
      cloud.state.together(() => settle(cloud, orders.patch(order.id, { paidAtGateway: true })));
    return go(`${cloud.hosts.cloud}/?payment_return=${order.id}`);
  }
  // Rounded up, so 61 seconds show as 2 minutes, and an expired order shows 0 instead of a
  // negative number.
  const body = (order.provider === 'alipay' ? modern : legacy)(order, Math.max(0, Math.ceil(left / 60_000)));
  const page = reply(
    `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>收银台</title><body>${body}</body></html>`,
    'text/html',
  );
  page.headers.set('Set-Cookie', `cashier=${order.id}; Path=/; Secure`);
  return page;
}
