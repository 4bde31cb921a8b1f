// Confirming a top-up twice makes only one order, which is paid in a window that has no access to the program.
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import jsQR from 'jsqr';
import sharp from 'sharp';
import { CASHIER_ORIGIN } from '../../app/rules/cashier.ts';
import { paymentCode } from '../../cloud/account/gateway.ts';
import { ordersOf } from '../../cloud/account/payments.ts';
import { press, says } from '../finished-videos.ts';
import { cloudOrigin } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * Used both to arm the lost reply and to count the requests for an order.
 */
const ORDERS = { method: 'POST', path: '/api/payments/orders' };

export default {
  title: 'A top-up is ordered once, paid in a window without access to the program, and credited once',
  async run({ start, tell }) {
    // A set, so that repeated requests with the same cookie leave one entry. Requests without a
    // cookie add null.
    const gatewayCookies = new Set<string | null>();
    const app = await start({
      as: 'demo',
      // Stands between the program and the cloud. Only requests to the cashier's origin are
      // recorded or answered here: one path redirects to the cloud, one offers a download, and the
      // rest pass through unchanged.
      async between(request, cloud) {
        const { origin, pathname } = new URL(request.url);
        if (origin !== CASHIER_ORIGIN) return cloud(request);
        gatewayCookies.add(request.headers.get('cookie'));
        if (pathname === '/pay/away') return Response.redirect(`${cloudOrigin}/api/away`);
        if (pathname === '/pay/file')
          return new Response('file', { headers: { 'Content-Disposition': 'attachment; filename=cashier.txt' } });
        return cloud(request);
      },
    });
    const { gateway } = app.cloud.hosts;
    // Reads the orders that the cloud has stored, whereas the log counts requests. The difference
    // shows that two requests made one order.
    const orders = () => [...ordersOf(app.cloud.inside).values()];
    const cashierTargets = () => app.browser.targets().filter(target => target.url().startsWith(gateway));
    const openPanel = async () => {
      const frame = await app.open('/#generate');
      await press(frame, '#rechargeEntryBtn:not([hidden])');
      await frame.waitForSelector('#paymentCreate:enabled');
      return frame;
    };
    // Uses `video`, which is assigned further down, so it may be called only after the panel is
    // open. It expects exactly one cashier window, so the previous one must have closed.
    const cashierWindow = async () => {
      await says(video, '#paymentScanDialog', '查询支付结果');
      await app.until(() => cashierTargets().length === 1);
      const page = await cashierTargets()[0]!.asPage();
      await page.waitForSelector('#davedu-cashier-header');
      return page;
    };

    let video = await app.open('/#generate');
    await video.waitForSelector('#rechargeEntryBtn:not([hidden])');
    await video.$eval('#rechargeEntryBtn', button => ((button as HTMLElement).dataset.owner = ''));
    // Set before the press, so that opening the panel meets the failed connection and has to show
    // its message. It is switched back before the panel is closed, because everything after it
    // needs the cloud.
    app.unreachable = true;
    await press(video, '#rechargeEntryBtn');
    await says(video, '#rechargeEntryStatus', '可在应用菜单导出连接诊断');
    app.unreachable = false;
    await press(video, '#closeOnlineRecharge');
    await video.waitForSelector('#rechargeCodeModal', { hidden: true });

    video = await openPanel();
    await press(video, '[data-amount="50"]');
    // The cloud makes the order, but its reply is lost. The program can't know at this point
    // whether the order exists.
    app.cloud.arm('drop-after', { match: ORDERS });
    await press(video, '#paymentCreate');
    await says(video, '#paymentScanTitle', '订单暂未就绪');
    await app.reload();
    await says(await app.open('billing'), '#billingBalance', '当前余额 ¥500');
    video = await openPanel();
    // The chosen amount is still there after the reload, so confirming again repeats the same
    // top-up.
    await says(video, '#paymentSelectedAmount', '¥50.00');
    await press(video, '#paymentCreate');
    let cashier = await cashierWindow();
    // Both confirmations reached the cloud, and the second was answered with the order of the
    // first.
    assert.equal(app.cloud.log.find(ORDERS).length, 2);
    assert.equal(orders().length, 1);
    const { id } = orders()[0]!;
    tell('after a lost reply and a reload, the second confirmation found the first order');

    // Reads the code from a screenshot, as a phone camera would see it. jsQR expects four bytes
    // per pixel, which is why an alpha channel is added before the raw pixels are taken.
    const crop = await cashier.waitForSelector('canvas#davedu-cashier-qr', { visible: true });
    const { data, info } = await sharp(await crop!.screenshot())
      .ensureAlpha()
      .raw()
      .toBuffer({ resolveWithObject: true });
    assert.equal(jsQR(new Uint8ClampedArray(data), info.width, info.height)?.data, paymentCode(app.cloud, id));
    assert.equal(await cashier.title(), 'Rezove DA · 收银台');
    tell("the QR code on the screen contains the gateway's payment code");

    const pages = () => app.browser.targets().filter(target => target.type() === 'page').length;
    // Counted with the cashier window already open, so the windows that the attempts below try to
    // open would come on top.
    const before = pages();
    // Ways for the payment page to leave or to reach the cloud: direct addresses, a redirect, an
    // empty page, a download, new windows and an embedded frame.
    const attempts = [
      `location.href = '${cloudOrigin}/api/away'`,
      `location.href = '${cloudOrigin}/?payment_return=P${'0'.repeat(32)}'`,
      "location.href = '/pay/away'",
      "location.href = 'about:blank'",
      "location.href = '/pay/file'",
      `window.open('${cloudOrigin}/api/away')`,
      `Object.assign(document.createElement('a'), { href: '${cloudOrigin}/api/away', target: '_blank' }).click()`,
      `void document.body.append(Object.assign(document.createElement('iframe'), { src: '${cloudOrigin}/api/away' }))`,
    ];
    for (const attempt of attempts) {
      await cashier.evaluate(attempt);
      // Gives a request caused by the attempt time to reach the log before the next attempt
      // begins.
      await app.cloud.log.quiet(200);
    }
    await app.until(() => pages() === before);
    // The page can't read the answer to a `no-cors` request, so its status is looked up in the
    // cloud's log. The query `cashier` tells this request from the program's own.
    const seen = await cashier.evaluate(async origin => {
      await fetch(`${origin}/auth/me?cashier`, { mode: 'no-cors', credentials: 'include' });
      const bridges = Object.keys(window).filter(name => /^(Davedu|Rozudovu|__desktop)/.test(name));
      return { address: location.href, bridges, notifications: Notification.permission };
    }, cloudOrigin);
    assert.deepEqual(seen, { address: `${gateway}/pay/${id}`, bridges: [], notifications: 'denied' });
    assert.deepEqual(app.cloud.log.find({ path: '/api/away' }), []);
    // The status 401 shows that the request did reach the cloud, but without the sign-in of the
    // program.
    assert.equal(app.cloud.log.find({ path: '/auth/me' }).find(entry => 'cashier' in entry.query)?.status, 401);
    // Dropping null leaves the cookies that were really sent. The only one is the cashier's own
    // for this order, and none of the program's are among them.
    assert.deepEqual([...gatewayCookies].filter(Boolean), [`cashier=${id}`]);
    assert.deepEqual(
      readdirSync(app.home, { recursive: true }).filter(name => String(name).includes('cashier.txt')),
      [],
    );
    tell('the payment page stayed where it was, opened and saved nothing, and had only its own cookies');

    // The click runs from a timer, so `evaluate` returns first. Paying closes this window, which
    // could otherwise cut off the call.
    await cashier.evaluate("setTimeout(() => document.getElementById('simulatePayment').click())");
    await says(video, '#paymentScanTitle', '充值已到账');
    // 500 from the start plus the 50 of this order.
    await says(video, '#creditText', '550');
    // The next order also opens a cashier window, and `cashierWindow` accepts only a single one.
    await app.until(() => cashierTargets().length === 0);
    await press(video, '#paymentScanClose');
    await video.waitForSelector('#paymentScanDialog:not([open])');

    await press(video, '#paymentProviderOptions [value="wechat"]');
    await press(video, '#paymentCreate');
    cashier = await cashierWindow();
    await cashier.waitForSelector('#order-qrcode');
    // This time the payment is started from the program's own panel, and the cashier window has to
    // close all the same.
    await press(video, '#paymentDemoPay');
    await app.until(() => cashierTargets().length === 0);
    await says(video, '#creditText', '600');
    await press(video, '#paymentScanClose');
    await video.waitForSelector('#paymentScanDialog:not([open])');
    await press(video, '.payment-history > summary');
    await says(video, '#paymentOrders', '支付宝 ¥50.00 · 已到账');
    // The total agrees with the balance: 500 + 50 + 50.
    await says(await app.open('billing'), '#billingSources', '实际充值 ¥600.00');
    tell('two payments closed their windows, raised the balance once each, and are listed in the orders and the totals');
  },
} satisfies Journey;
