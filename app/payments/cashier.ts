/** Shows the payment gateway's pages (the "cashier") in a separate window. There is at most one such window. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Fetch } from '../road/fetch.ts';
import { CASHIER_ORIGIN, type CashierReturn, cashierUrl, isOrderId } from '../rules/cashier.ts';
import { Failure } from '../rules/failure.ts';
import { objectOf } from '../rules/records.ts';
import type { Channels, DesktopWindow, OpenPrivateWindow, PrivateWindow } from '../shell/types.ts';

const REFUSED_ADDRESS = '不允许的收银台地址';
const BACKGROUNDS = { light: '#f8f8f6', dark: '#141414' };
type Theme = keyof typeof BACKGROUNDS;

interface CheckoutOptions {
  channels: Channels;
  openWindow: OpenPrivateWindow;
  getWindow(): Pick<DesktopWindow, 'url' | 'bringForward'> | null;
  /** Network access without the user's session. */
  network: Fetch;
  /** The folder with the program's own pages and pictures. */
  assetRoot(): string;
  /** The file of the script that restyles the gateway's page. */
  script: string;
}

interface Cashier {
  address: string;
  orderId: string;
  window: Promise<PrivateWindow>;
}

export function registerPaymentCheckout({ channels, openWindow, getWindow, network, assetRoot, script }: CheckoutOptions): void {
  // It is set before the window exists, so a second request for the same address waits for the
  // same window instead of opening another.
  let current: Cashier | null = null;
  let scriptText: Promise<string> | undefined;

  const isActive = (orderId: unknown) => current !== null && current.orderId === orderId && isOrderId(current.orderId);
  // Waits until the window has opened, so a window that is still being created is closed too.
  // Failures are swallowed. With no cashier the result is undefined, which is why callers use `?.`
  // or `Promise.resolve`.
  const close = (cashier: Cashier | null) => cashier?.window.then(window => window.close()).catch(() => {});

  /** Restyles the gateway's page. If that fails, the user can still pay there. */
  async function decorate(window: PrivateWindow, theme: Theme): Promise<void> {
    try {
      scriptText ??= readFile(script, 'utf8');
      const source = await scriptText;
      const logo = await readFile(join(assetRoot(), 'playful-davedu.svg'), 'base64').then(
        picture => `data:image/svg+xml;base64,${picture}`,
        () => '',
      );
      // The outer braces keep `cashierLook` out of the page script's global scope.
      // `JSON.stringify` turns both values into a valid literal, whatever characters they contain.
      await window.runIsolated(`{const cashierLook=${JSON.stringify({ theme, logo })};${source}}`);
    } catch {}
    // This stands outside the `try`, so the window also comes forward when restyling has failed.
    window.bringForward();
  }

  async function open(address: string, theme: Theme): Promise<{ ready: true; loadMs: number }> {
    const began = Date.now();
    const orderId = new URL(address).searchParams.get('out_trade_no') ?? '';
    // Without a main window, or with an address that can't be parsed, this is undefined. Then no
    // address counts as a return, because a parsed URL has a text as its origin.
    const merchant = URL.parse(getWindow()?.url() ?? '')?.origin;
    let reason: CashierReturn['reason'] = 'closed';

    // For order `A1`, `/?payment_return=A1` on the merchant's origin matches, but
    // `/done?payment_return=A1` doesn't.
    const isReturn = (url: URL | null) =>
      url !== null && url.origin === merchant && url.pathname === '/' && url.searchParams.get('payment_return') === orderId;
    function allows(target: string, mainFrame: boolean): boolean {
      // `reason` must change before the window closes, because the message sent after closing
      // reads it.
      if (mainFrame && current === cashier && isActive(orderId) && isReturn(URL.parse(target))) {
        reason = 'merchant-return';
        close(cashier)?.then(() => getWindow()?.bringForward());
      }
      return cashierUrl(target);
    }

    // `close(current)` runs while `current` is still the previous cashier, so the old window
    // closes before the new one opens. `allows` may refer to `cashier` because `openWindow` runs
    // in a later microtask, after both variables are set.
    const cashier: Cashier = {
      address,
      orderId,
      window: Promise.resolve(close(current)).then(() =>
        openWindow({
          title: 'Rezove DA · 收银台',
          background: BACKGROUNDS[theme],
          // A width of 800 gives 760 and a width of 1200 gives 780. Below 600 the result stays at
          // 560.
          size: ({ width, height }) => ({
            width: Math.max(560, Math.min(780, width - 40)),
            height: Math.max(480, Math.min(580, height - 40)),
          }),
          network,
          allows,
        }),
      ),
    };
    current = cashier;
    cashier.window
      .then(window => window.closed)
      .catch(() => {})
      .then(() => {
        // A replaced cashier closes after `current` already points to its successor, which must
        // not be cleared.
        if (current === cashier) current = null;
        if (orderId) channels.push('desktop:payment-return', { orderId, reason } satisfies CashierReturn);
      });

    try {
      const window = await cashier.window;
      let decorated = Promise.resolve();
      await window.load(address, () => {
        decorated = decorate(window, theme);
      });
      await decorated;
      return { ready: true, loadMs: Date.now() - began };
    } catch (cause) {
      // Without this, a window that opened but failed to load would stay current, and a retry with
      // the same address would only bring it forward.
      await close(cashier);
      throw new Failure('收银台加载失败，请重试打开原订单', { cause });
    }
  }

  channels.handle('desktop:payment-checkout', REFUSED_ADDRESS, async (address: unknown, options: unknown) => {
    if (!cashierUrl(address)) throw new Failure(REFUSED_ADDRESS);
    if (current?.address !== address) return open(address, objectOf(options).theme === 'light' ? 'light' : 'dark');
    (await current.window).bringForward();
    return true;
  });

  channels.handle('desktop:payment-warm', '不允许的调用', () => {
    // These connections stay open after the request. The payment page can use them without waiting, so it loads faster.
    for (let count = 0; count < 2; count++) {
      network(new Request(CASHIER_ORIGIN, { method: 'HEAD', signal: AbortSignal.timeout(10_000) })).catch(() => {});
    }
    return true;
  });

  channels.handle('desktop:payment-complete', '不允许的调用', async (orderId: unknown) => {
    if (!isActive(orderId)) return false;
    await close(current);
    getWindow()?.bringForward();
    return true;
  });
}
