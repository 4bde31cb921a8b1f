// The admin console's ledger, recharges and costs, and the settings and orders of the payment channels.
import { randomUUID } from 'node:crypto';
import { money } from '../../app/rules/prices.ts';
import { own } from '../../app/rules/records.ts';
import { amountOf, type Entry } from '../account/accounts.ts';
import { type Channel, channelsOf, rateOf, savedChannels, setRate } from '../account/payment-settings.ts';
import { ordersOf, viewOf } from '../account/payments.ts';
import { type Call, type Json, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { isRecharge } from './accounts.ts';
import { isBookedByHand } from './balances.ts';
import { amountIn, invalid, iso, namesOf, once, ownerOf, pageOf, requireSuper, searchOf } from './common.ts';

/**
 * `addCost` makes sure that `cost_date` is text in the form YYYY-MM-DD, so comparing two dates as
 * text also puts them in order of time. `actor` decides who may delete the record again.
 */
export interface Cost {
  id: string;
  cost_date: string;
  amount: number;
  note: string;
  actor: string;
}

const PAGE_SIZE = 25;
/**
 * Limits the two lists that `figures` returns without pages. Its totals are computed from the full
 * lists before they are cut.
 */
const RECENT = 50;
/**
 * Ledger entries of these kinds are shown as corrections, because the console has no such kinds. An entry without a note of its
 * own gets the one that is given here.
 */
const CORRECTIONS: Record<string, string> = {
  signin: '签到赠送',
  invite: '邀请赠送',
  revoke: '撤销赠送',
  cash_refund: '现金退款锁定',
  refund_cancel: '取消退款锁定',
  team_allocate: '团队分配',
  team_reclaim: '团队收回',
};

const sum = (values: number[]) => money(values.reduce((total, value) => total + value, 0));

export const costsOf = (cloud: Cloud) => cloud.state.table<Cost>('costs');

function ledgerRoutes(cloud: Cloud): Route[] {
  const costs = costsOf(cloud);
  // Reversing comes first because the sort is stable: of two entries with the same time, the one
  // that was stored later is then listed first.
  const newest = (wanted: (entry: Entry) => boolean) =>
    [...cloud.accounts.entries.values()]
      .filter(wanted)
      .reverse()
      .sort((a, b) => b.at - a.at);
  // The ledger filters by this shown kind, so `kind=adjust` also finds sign-in gifts and team
  // transfers, while `kind=signin` finds nothing.
  const kindOf = (entry: Entry) => (own(CORRECTIONS, entry.kind) ? 'adjust' : entry.kind);
  const names = (entry: Entry) => namesOf(cloud, ownerOf(entry.wallet));

  // The note falls back from the entry's own text to its correction label and then to `about`. For
  // entries booked by hand `about` is the id of the request, which tells the reader nothing, so
  // the note stays empty.
  const row = (entry: Entry) => ({
    created_at: iso(entry.at),
    ...names(entry),
    kind: kindOf(entry),
    amount: amountOf(entry.units),
    cash: entry.cash ?? null,
    note: entry.note || own(CORRECTIONS, entry.kind) || (isBookedByHand(entry) ? '' : (entry.about ?? '')),
    ...(entry.actor && { actor: entry.actor }),
  });
  // The rate is worked back from the entry itself, so a later change of the setting doesn't alter
  // old rows: 100 in cash that brought 120 credits shows 1.2. Without cash, or with 0, there is
  // nothing to divide by and the rate is null.
  const rechargeRow = (entry: Entry) => ({
    ...row(entry),
    createdAt: iso(entry.at),
    rate: entry.cash ? money(amountOf(entry.units) / entry.cash) : null,
  });

  function ledger(call: Call): Json {
    const kind = call.query.get('kind');
    // Asking for recharges outright is refused with 403. Without that filter the request succeeds,
    // and `visible` leaves the recharges out of both the rows and the total.
    if (kind === 'recharge') requireSuper(call);
    const found = searchOf(call);
    const visible = (entry: Entry) => call.account.primaryAdmin || (entry.kind !== 'recharge' && !isRecharge(entry));
    const entries = newest(entry => visible(entry) && (!kind || kindOf(entry) === kind) && found(...Object.values(names(entry))));
    const { rows, total, page } = pageOf(call, entries, PAGE_SIZE);
    return { rows: rows.map(row), total, page };
  }

  // The summary covers every entry that matches the search, not just the page. A person's own
  // wallet and team wallet count as one user, because `ownerOf` removes the prefix.
  function audit(call: Call): Json {
    const found = searchOf(call);
    const entries = newest(
      entry => isRecharge(entry) && isBookedByHand(entry) && found(entry.actor, entry.note, ...Object.values(names(entry))),
    );
    const { rows, total, page } = pageOf(call, entries, PAGE_SIZE);
    const summary = {
      cashTotal: sum(entries.map(entry => entry.cash ?? 0)),
      creditsTotal: sum(entries.map(entry => amountOf(entry.units))),
      adminCount: new Set(entries.map(entry => entry.actor)).size,
      userCount: new Set(entries.map(entry => ownerOf(entry.wallet))).size,
    };
    return { summary, rows: rows.map(rechargeRow), total, page };
  }

  function figures(call: Call): Json {
    // Charges have negative units and refunds positive ones, so subtracting both gives net
    // consumption: a charge of 2.7 credits that is refunded in full adds 0.
    let consumedUnits = 0;
    for (const entry of cloud.accounts.entries.values())
      if (entry.kind === 'consume' || entry.kind === 'refund') consumedUnits -= entry.units;
    // Costs of the same day keep the reversed order, with the latest addition first.
    const allCosts = [...costs.values()].reverse().sort((a, b) => b.cost_date.localeCompare(a.cost_date));
    const common = {
      rate: rateOf(cloud),
      costs: sum(allCosts.map(cost => cost.amount)),
      consumed: amountOf(consumedUnits),
      costRows: allCosts.slice(0, RECENT),
    };
    // Ordinary administrators get no `revenue` field at all, rather than a 0 that could be taken
    // for a real figure.
    if (!call.account.primaryAdmin) return { ...common, canViewRecharges: false, recharges: [] };
    const recharges = newest(entry => isRecharge(entry) && entry.cash !== undefined);
    const revenue = sum(recharges.map(entry => entry.cash ?? 0));
    return { ...common, canViewRecharges: true, revenue, recharges: recharges.slice(0, RECENT).map(rechargeRow) };
  }

  // The `id` that comes back is the new record's own, which `removeCost` expects. The id in the
  // request serves only to recognize a repetition.
  const addCost = (call: Call) =>
    once(cloud, call, () => {
      const date = text(call.body.date, 11);
      const note = text(call.body.note, 500);
      // The pattern fixes the width that sorting by text relies on, and `Date.parse` refuses what
      // the pattern lets through, such as month 13.
      if (!/^\d{4}-\d\d-\d\d$/.test(date) || Number.isNaN(Date.parse(date))) throw invalid('成本日期无效');
      if (!note) throw invalid('请填写成本备注');
      const id = randomUUID();
      // `amountIn` throws while the record is still being put together, so an invalid amount
      // stores nothing.
      costs.set(id, { id, cost_date: date, amount: amountIn(call.body.amount), note, actor: call.account.username });
      return { id };
    });

  function removeCost(call: Call): Json {
    const cost = costs.get(call.params.id ?? '');
    if (!cost) throw new Refusal(404, '成本记录不存在', { code: 'cost_not_found' });
    // Administrators may delete the costs they entered themselves; those of others need the super
    // administrator.
    if (cost.actor !== call.account.username) requireSuper(call);
    costs.delete(cost.id);
    return {};
  }

  return [
    { method: 'GET', path: '/api/admin/ledger', access: 'admin', answer: ledger },
    { method: 'GET', path: '/api/admin/super/recharges', access: 'super', answer: audit },
    { method: 'GET', path: '/api/admin/finance', access: 'admin', answer: figures },
    { method: 'PUT', path: '/api/admin/finance', access: 'admin', answer: call => setRate(cloud, amountIn(call.body.rate)) },
    { method: 'POST', path: '/api/admin/costs', access: 'admin', answer: addCost },
    { method: 'DELETE', path: '/api/admin/costs/{id}', access: 'admin', answer: removeCost },
  ];
}

function paymentRoutes(cloud: Cloud): Route[] {
  // The notification address contains the channel's id, so it changes whenever `save` gives the
  // channel a new one.
  const settingsOf = (channel: Channel) => ({
    protocol: 'epay',
    ...channel,
    notifyUrl: `${cloud.hosts.cloud}/api/payments/notify/${channel.id}`,
  });

  // Each save replaces the channel under a new id, which doubles as its revision. A form that was
  // loaded before someone else's save still carries the old id and gets 409 instead of overwriting
  // the newer settings.
  function save(call: Call): Json {
    const { body } = call;
    const before = channelsOf(cloud).find(channel => channel.provider === call.params.provider);
    if (!before || body.protocol !== 'epay') throw invalid('支付渠道无效');
    if (body.id !== before.id) throw new Refusal(409, '渠道配置已在别处修改，请重新加载', { code: 'revision_conflict' });
    const [gateway, pid] = [text(body.gateway, 500), text(body.pid, 40)];
    const [min, max] = [amountIn(body.min, 5000), amountIn(body.max, 5000)];
    // `URL.parse` returns null for text that isn't a URL, so that case fails here too instead of
    // throwing a different error.
    if (URL.parse(gateway)?.protocol !== 'https:') throw invalid('支付网关须为 HTTPS 地址');
    if (!/^\d+$/.test(pid)) throw invalid('商户 ID 须为数字');
    // `amountIn` accepts amounts down to 0.000001, so the smallest payable amount of 0.01 needs
    // its own check.
    if (min < 0.01 || min > max) throw invalid('单笔最低金额不能高于最高金额');
    // Only the origin of the gateway counts: a new path on the same host keeps the merchant, while
    // another host, port or merchant number requires the key to be entered again.
    const sameMerchant = pid === before.pid && new URL(gateway).origin === new URL(before.gateway).origin;
    if (!text(body.merchantKey) && !sameMerchant) throw invalid('更换网关或商户 ID 时请重新填写商户密钥');
    const { provider } = before;
    const channel = { id: `${provider}-${randomUUID().slice(0, 8)}`, provider, gateway, pid, min, max };
    const more = { channelId: text(body.channelId, 40), enabled: body.enabled === true, merchantKeySaved: true };
    return { settings: settingsOf(savedChannels(cloud).set(provider, { ...channel, ...more })) };
  }

  // The `undefined` values must follow the spread to override what `viewOf` returns; JSON then
  // omits both fields. `pageOf` never goes past the last page, so `more` is false there.
  function orders(call: Call): Json {
    const all = [...ordersOf(cloud).values()].sort((a, b) => b.createdAt - a.createdAt);
    const { rows, page, pages } = pageOf(call, all, PAGE_SIZE);
    // Only the payer may see the address and the QR code of the payment page.
    return {
      orders: rows.map(order => ({ ...viewOf(cloud, order), checkoutUrl: undefined, qr: undefined })),
      more: page < pages,
    };
  }

  const base = '/api/admin/payments';
  // A function, so that the channels are read anew for each request and a saved change shows at
  // once.
  const settings = () => ({ paymentProtocols: ['epay'], channels: channelsOf(cloud).map(settingsOf) });
  return [
    { method: 'GET', path: `${base}/settings`, access: 'admin', answer: settings },
    { method: 'PUT', path: `${base}/settings/{provider}`, access: 'admin', answer: save },
    { method: 'GET', path: `${base}/orders`, access: 'admin', answer: orders },
  ];
}

export const adminFinanceRoutes = (cloud: Cloud): Route[] => [...ledgerRoutes(cloud), ...paymentRoutes(cloud)];
