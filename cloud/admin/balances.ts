// Money that an operator books by hand. The console takes the statuses 400 and 404 to mean that nothing was booked.
import { money } from '../../app/rules/prices.ts';
import { type Account, amountOf, type Entry } from '../account/accounts.ts';
import { rateOf } from '../account/payment-settings.ts';
import { type Call, type Json, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { accountNamed, amountIn, invalid, iso, once, requireSuper } from './common.ts';

const MANUAL_ID_PREFIX = 'manual:';
/** A second funding of the same studio within this time may be a mistake, so it has to be confirmed. */
const RECENT_MS = 10 * 60_000;

export const isBookedByHand = (entry: Entry): boolean => entry.id.startsWith(MANUAL_ID_PREFIX);

export const adminBalanceRoutes = (cloud: Cloud): Route[] => {
  const { accounts, clock } = cloud;
  const factsOf = (call: Call, id: string) => ({
    id: MANUAL_ID_PREFIX + id,
    actor: call.account.username,
    note: text(call.body.note, 500),
  });

  /** The current balance. A repeated operation gets this too, not the balance after its first run. */
  function balanceOf(call: Call): number {
    const account = accounts.accounts.get(call.params.user ?? '');
    return account ? accounts.balanceOf(accounts.walletOf(account)) : 0;
  }

  /** The request says which kind of wallet it means, so an account that has become a studio by now isn't changed by mistake. */
  function target(call: Call): Account {
    const account = accountNamed(cloud, call.params.user);
    if (account.role === 'admin') throw invalid('管理员余额不限，无需调整');
    if ((account.role === 'studio') !== (call.body.wallet === 'studio')) throw invalid('账号类型已变化，请刷新后重试');
    if (account.role === 'studio') requireSuper(call);
    return account;
  }

  function bringIn(call: Call, id: string, account: Account, cash: number, amount: number): void {
    const kind = account.role === 'studio' ? 'team_fund' : 'recharge';
    const about = String(call.body.id);
    accounts.move({ ...factsOf(call, id), wallet: accounts.walletOf(account), kind, source: 'cash', amount, cash, about });
    cloud.rewards.shareRecharge(account, about, cash);
  }

  function recharge(call: Call): Json {
    const result = once(cloud, call, id => {
      const cash = amountIn(call.body.amount);
      const amount = money(cash * rateOf(cloud));
      if (!amount) throw invalid('充值金额过小', 'invalid_amount');
      bringIn(call, id, target(call), cash, amount);
      return { id: call.body.id };
    });
    return { ...result, credits: balanceOf(call) };
  }

  function adjust(call: Call): Json {
    const result = once(cloud, call, id => {
      const wallet = accounts.walletOf(target(call));
      const { mode } = call.body;
      if (mode !== 'add' && mode !== 'deduct' && mode !== 'set') throw invalid('操作方式无效');
      const amount = mode === 'set' && call.body.amount === 0 ? 0 : amountIn(call.body.amount);
      const balance = accounts.balanceOf(wallet);
      const change = { add: amount, deduct: -amount, set: money(amount - balance) }[mode];
      if (money(balance + change) < 0) throw invalid('扣减数量超过当前余额', 'insufficient_credits');
      accounts.move({ ...factsOf(call, id), wallet, kind: 'adjust', amount: change });
      return { id: call.body.id, change };
    });
    return { ...result, credits: balanceOf(call) };
  }

  function fund(call: Call): Json {
    // A request may be sent again with a confirmation, so `confirmPreviousId` isn't part of what `once` compares.
    const { confirmPreviousId, ...asked } = call.body;
    const work = (id: string) => {
      const studio = accountNamed(cloud, call.params.user);
      const amount = amountIn(call.body.amount, 100_000_000);
      if (studio.role !== 'studio') throw invalid('该账号不是工作室');
      if (!Number.isInteger(amount)) throw invalid('充值余额必须为大于 0 的整数', 'invalid_amount');
      const wallet = accounts.walletOf(studio);
      const last = [...accounts.entries.values()].findLast(
        entry => entry.wallet === wallet && entry.kind === 'team_fund' && isBookedByHand(entry),
      );
      if (last && clock.now() - last.at < RECENT_MS && confirmPreviousId !== last.about)
        throw new Refusal(409, '该工作室刚刚已有一笔充值，请核对后再确认是否另充一笔', {
          code: 'recent_team_funding',
          previous: { id: last.about, createdAt: iso(last.at), amount: amountOf(last.units) },
        });
      bringIn(call, id, studio, amount, amount);
      return { id: call.body.id };
    };
    return { ...once(cloud, call, work, asked), wallet: balanceOf(call) };
  }

  return [
    { method: 'POST', path: '/api/admin/users/{user}/recharge', access: 'admin', answer: recharge },
    { method: 'POST', path: '/api/admin/users/{user}/adjust', access: 'admin', answer: adjust },
    { method: 'POST', path: '/api/admin/agents/{user}/wallet', access: 'admin', answer: fund },
  ];
};
