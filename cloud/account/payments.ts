/*
 * Takes top-up orders from creation to booked credits and lists what a wallet was charged. An
 * order starts as pending, the gateway or a scenario marks it with paidAtGateway, and settle then
 * books the credits and sets it to paid. The gateway calls settle itself, and the check and
 * demo-pay routes call it too, so it has to tolerate repeated calls. Orders leave through viewOf,
 * which works out expiry at the moment of the answer.
 */
import { randomBytes } from 'node:crypto';
import { money, parseMoney } from '../../app/rules/prices.ts';
import { type Account, amountOf } from './accounts.ts';
import { openChannels, rateOf } from './payment-settings.ts';
import { type Call, type Json, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import type { ScenarioName } from '../core/scenarios.ts';

export interface Order {
  id: string;
  username: string;
  provider: 'alipay' | 'wechat';
  amount: number;
  /**
   * Fixed when the order is created, so a later change of the rate doesn't alter what the payer
   * gets.
   */
  credits: number;
  wallet: 'team' | 'personal';
  status: 'creating' | 'pending' | 'unknown' | 'paid' | 'closed';
  /**
   * Starting a checkout again moves this forward, so it isn't always createdAt plus the validity.
   */
  expires: number;
  createdAt: number;
  /** The gateway has the money. */
  paidAtGateway?: true;
  tradeId?: string;
}

const VALID_MS = 15 * 60_000;

/**
 * What each scenario changes in an order when check runs. They are applied in this order, so a
 * later entry can overwrite a field set by an earlier one.
 */
const OUTCOMES: [ScenarioName, Partial<Order>][] = [
  ['payment.paid', { paidAtGateway: true }],
  ['payment.closed', { status: 'closed' }],
  ['payment.expired', { expires: 0 }],
  ['payment.unknown', { status: 'unknown' }],
];

export const ordersOf = (cloud: Cloud) => cloud.state.table<Order>('orders');

/** True while the money may still come, or when it has come and isn't booked yet. */
export const isOpen = (cloud: Cloud, { status, paidAtGateway, expires }: Order): boolean =>
  status !== 'paid' && (paidAtGateway === true || (status !== 'closed' && expires > cloud.clock.now()));

/**
 * Leaves out paidAtGateway and adds the payment address just while the order is pending and
 * unexpired, so a client can take a missing checkoutUrl as "can't be paid now".
 */
export function viewOf(cloud: Cloud, order: Order): Json {
  const expired = order.expires <= cloud.clock.now();
  const { paidAtGateway, ...fields } = order;
  const payable = order.status === 'pending' && !expired;
  return {
    ...fields,
    expired,
    ...(payable ? { checkoutUrl: `${cloud.hosts.gateway}/xpay/epay/submit.php?out_trade_no=${order.id}` } : {}),
  };
}

/** Books a paid order's credits and the inviter's share. Calling it again books nothing more. */
export function settle(cloud: Cloud, order: Order): Order {
  // This makes repeated calls harmless: a paid order comes back as it is, and one without the
  // gateway's mark isn't booked.
  if (order.status === 'paid' || !order.paidAtGateway) return order;
  const { accounts, state } = cloud;
  const account = accounts.accounts.get(order.username)!;
  // Credits, the inviter's share and the paid status belong together. If the status were saved
  // apart from the credits, a failure in between could book them twice or not at all.
  return state.together(() => {
    accounts.move({
      ...{ id: `order:${order.id}`, wallet: accounts.walletOf(account), source: 'cash' },
      kind: order.wallet === 'team' ? 'team_fund' : 'recharge',
      ...{ amount: order.credits, cash: order.amount, about: order.id, actor: account.username },
    });
    // The share is based on the money paid, not on the credits bought.
    cloud.rewards.shareRecharge(account, order.id, order.amount);
    return ordersOf(cloud).patch(order.id, { status: 'paid', tradeId: `T${order.id.slice(1, 17)}` });
  });
}

export const paymentRoutes = (cloud: Cloud): Route[] => {
  const { accounts, clock } = cloud;
  const orders = ordersOf(cloud);
  const requests = cloud.state.table<{ order: string }>('order-requests');

  // Gives the kind of wallet for display and for the order. The wallet that is actually booked
  // comes from accounts.walletOf.
  const walletOf = (account: Account) => (account.role === 'studio' ? 'team' : 'personal');
  const own = (call: Call): Order => {
    const order = orders.get(call.params.id!);
    if (!order || order.username !== call.account.username) throw new Refusal(404, '订单不存在', { code: 'order_not_found' });
    return order;
  };

  // The client's request id makes creation repeatable: sending the same id again returns the first
  // order, even if the amount or provider now differs.
  const create = (call: Call): Order => {
    const { account, body } = call;
    // The limit is one more than the pattern accepts, so an id that fills it fails the test.
    const requestId = text(body.requestId, 101);
    if (!/^[\w-]{8,100}$/.test(requestId)) throw new Refusal(400, '请求编号无效', { code: 'invalid_request' });
    // The username keeps equal request ids of two users apart.
    const key = `${account.username}/${requestId}`;
    const known = requests.get(key);
    if (known) {
      call.log.replayOf = known.order;
      return orders.get(known.order)!;
    }
    const channel = openChannels(cloud).find(one => one.provider === body.provider);
    // Without a matching channel the maximum is 0, and the check below refuses the order in any
    // case.
    const amount = parseMoney(String(body.amount ?? ''), { max: channel?.max ?? 0 });
    if (!channel || amount === null || amount < channel.min)
      throw new Refusal(400, '充值金额或支付方式无效', { code: 'invalid_amount' });
    const now = clock.now();
    return cloud.state.together(() => {
      const id = `P${randomBytes(16).toString('hex')}`;
      requests.set(key, { order: id });
      call.log.created = id;
      // At a rate of 1.5, an amount of 20 yuan buys 30 credits.
      return orders.set(id, {
        ...{ id, username: account.username, provider: channel.provider, amount, credits: money(amount * rateOf(cloud)) },
        ...{ wallet: walletOf(account), status: 'pending', expires: now + VALID_MS, createdAt: now },
      });
    });
  };

  const check = (call: Call): Order => {
    let order = own(call);
    // Returns before the scenarios, which could otherwise turn a booked order back into a closed
    // or unknown one.
    if (order.status === 'paid') return order;
    for (const [name, change] of OUTCOMES) if (call.scenario(name, { task: order.id })) order = orders.patch(order.id, change);
    return settle(cloud, order);
  };

  const post = (action: string, work: (call: Call) => Order): Route => ({
    method: 'POST',
    path: `/api/payments/orders${action}`,
    access: 'account',
    answer: call => ({ order: viewOf(cloud, work(call)) }),
  });

  return [
    {
      method: 'GET',
      path: '/api/payments/config',
      access: 'account',
      answer: call => ({
        demo: true,
        channels: call.account.studio ? [] : openChannels(cloud),
        rate: rateOf(cloud),
        wallet: walletOf(call.account),
      }),
    },
    {
      method: 'GET',
      path: '/api/payments/orders',
      access: 'account',
      answer: call => ({
        orders: [...orders.values()]
          .filter(order => order.username === call.account.username)
          .sort((a, b) => b.createdAt - a.createdAt)
          .map(order => viewOf(cloud, order)),
      }),
    },
    {
      method: 'GET',
      path: '/api/payments/orders/{id}',
      access: 'account',
      answer: call => ({ order: viewOf(cloud, own(call)) }),
    },
    post('', create),
    post('/{id}/check', check),
    post('/{id}/checkout', call => {
      // An unknown or expired order becomes payable again for another 15 minutes. Paid and closed
      // orders are final here and come back unchanged.
      const order = own(call);
      return order.status === 'paid' || order.status === 'closed'
        ? order
        : orders.patch(order.id, { status: 'pending', expires: clock.now() + VALID_MS });
    }),
    post('/{id}/demo-pay', call => {
      const order = own(call);
      // A closed or expired order isn't an error. It comes back unchanged, and its status and
      // expired field tell the client why nothing was paid.
      if (order.status === 'closed' || order.expires <= clock.now()) return order;
      return order.status === 'paid' ? order : settle(cloud, orders.patch(order.id, { paidAtGateway: true }));
    }),
    {
      method: 'GET',
      path: '/api/user/billing',
      access: 'account',
      answer(call) {
        const wallet = accounts.walletOf(call.account);
        // Missing, unreadable and negative offsets all become 0.
        const offset = Math.max(0, Number(call.query.get('offset')) || 0);
        const search = (call.query.get('q') ?? '').trim();
        const all = [...accounts.entries.values()];
        // Units given back for each charge, by the charge's id. Several refunds of one charge add
        // up, and all entries are read because a refund is an entry of its own.
        const back = new Map<string, number>();
        for (const entry of all) if (entry.refunds) back.set(entry.refunds, (back.get(entry.refunds) ?? 0) + entry.units);
        const charges = all
          .filter(entry => entry.wallet === wallet && entry.kind === 'consume' && (!search || entry.about?.includes(search)))
          .sort((a, b) => b.at - a.at);
        const page = charges.slice(offset, offset + 30);
        // With 65 charges the pages start at 0, 30 and 60. The last holds 5, so next is 65 and no
        // nextOffset is sent.
        const next = offset + page.length;
        return {
          balance: accounts.balanceOf(wallet),
          sources: accounts.sourcesOf(wallet).map(source => ({ ...source, wallet: walletOf(call.account) })),
          records: page.map(entry => {
            // Charges are stored as negative units. An entry of -500 with 200 given back shows 500
            // charged, 200 refunded and 300 actual, as a partial refund. The comparison uses
            // stored units, before amountOf converts them.
            const charged = -entry.units;
            const refunded = back.get(entry.id) ?? 0;
            return {
              kind: /^charge:(image|inference):/.exec(entry.id)?.[1] ?? 'video',
              status: !refunded ? 'charged' : refunded === charged ? 'refunded' : 'partial_refund',
              createdAt: new Date(entry.at).toISOString(),
              id: entry.about ?? entry.id,
              expected: amountOf(charged),
              charged: amountOf(charged),
              refunded: amountOf(refunded),
              actual: amountOf(charged - refunded),
            };
          }),
          ...(next < charges.length ? { nextOffset: next } : {}),
        };
      },
    },
  ];
};
