import { expect, test } from 'vitest';
import { CASHIER_ORIGIN, cashierUrl } from '../rules/cashier.ts';
import type { Channels, PrivateWindowOptions } from '../shell/types.ts';
import { registerPaymentCheckout } from './cashier.ts';

const CLOUD = 'https://cloud.example';
const orderOf = (letter: string) => `P${letter.repeat(32)}`;
const addressOf = (letter: string) => `${CASHIER_ORIGIN}/xpay/epay/submit.php?out_trade_no=${orderOf(letter)}`;

test.each([
  [`${CASHIER_ORIGIN}/pay/a/b_1?x=.#y`, true],
  [`${CASHIER_ORIGIN}/pay/`, false],
  [`${CASHIER_ORIGIN}/pay/a.html`, false],
  [`${CASHIER_ORIGIN}.example/pay/a`, false],
  [`${CASHIER_ORIGIN.replace('//', '//me@')}/pay/a`, false],
])('%s is a cashier address: %s', (address, is) => expect(cashierUrl(address)).toBe(is));

test('opens one payment window at a time, and reports for each why it closed', async () => {
  const handlers = new Map<string, unknown>();
  const returns: unknown[] = [];
  const windows: PrivateWindowOptions[] = [];
  const channels: Channels = {
    handle: (name, _refusal, answer) => handlers.set(name, answer),
    listen() {},
    push: (_name, value) => returns.push(value),
  };
  const call = (name: string, value: string) => (handlers.get(`desktop:payment-${name}`) as (value: string) => unknown)(value);
  registerPaymentCheckout({
    ...{ channels, network: fetch, assetRoot: () => '', script: '' },
    getWindow: () => ({ url: () => `${CLOUD}/agent`, bringForward() {} }),
    async openWindow(options) {
      windows.push(options);
      let end = () => {};
      const closed = new Promise<void>(resolve => {
        end = resolve;
      });
      const load = async (url: string) => (url === addressOf('c') ? Promise.reject(new Error('unreachable')) : undefined);
      return { closed, load, close: async () => end(), runIsolated: async () => {}, bringForward() {} };
    },
  });

  await call('checkout', addressOf('a'));
  expect(await call('checkout', addressOf('a'))).toBe(true);
  await call('checkout', addressOf('b'));
  expect(await call('complete', orderOf('a'))).toBe(false);
  windows[1]!.allows(`${CLOUD}/?payment_return=${orderOf('b')}`, true);
  await expect(call('checkout', addressOf('c'))).rejects.toThrow('收银台加载失败');
  const reasons = { a: 'closed', b: 'merchant-return', c: 'closed' };
  await expect
    .poll(() => returns)
    .toEqual(Object.entries(reasons).map(([letter, reason]) => ({ orderId: orderOf(letter), reason })));
});
