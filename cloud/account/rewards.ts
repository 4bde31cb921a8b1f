/*
 * Runs the daily sign-in and invitation gifts. The `rewards` table holds a record per account,
 * which is first stored when the account is invited, enrols or changes its device; until then `of`
 * builds a passing one for each call. A request first passes the staff check, then `current`
 * brings the cycle up to today, and `act` goes through its refusals before it writes anything. The
 * gifts themselves are ledger movements made through `accounts`, with ids built from the day or
 * the order, so records, ledger and revocations can be matched.
 */
import { randomBytes, randomInt } from 'node:crypto';
import { money } from '../../app/rules/prices.ts';
import { type Account, amountOf } from './accounts.ts';
import { type Call, type Json, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { beijingDay } from '../core/operations.ts';
import { DAY } from '../video/tasks.ts';

/** An account's record for the two gift activities, daily sign-in and invitations. */
interface Rewards {
  username: string;
  /** The code in this account's invitation link. */
  code: string;
  /**
   * Set by the `enroll` action. `byCode` skips records without it, so an invitation code works
   * only after enrolment.
   */
  enrolled?: true;
  /** The device on which the account collects its daily gifts. */
  device?: string;
  /**
   * Time of the last device reset in milliseconds. Without it the first reset is allowed at once.
   */
  resetAt?: number;
  /**
   * Request ids of the resets that were carried out, kept so that a repeated request isn't refused
   * as too early.
   */
  resets: string[];
  /**
   * First day of the current cycle, a date in Beijing time. Days are compared as strings, which
   * needs the year-month-day form.
   */
  start: string;
  /**
   * The days signed in this cycle, in the order of signing. A make-up can therefore stand after a
   * later date.
   */
  signed: { day: string; makeup: boolean }[];
  /**
   * Tells the user that the previous cycle was cut short or ended with a gap.
   */
  restarted?: true;
  invitedBy?: string;
}

const CYCLE_DAYS = 7;
/**
 * The index counts from zero: 0 to 5 give 2 and 6 gives 10, so a full cycle is worth 6 × 2 + 10 =
 * 22.
 */
const gift = (index: number) => (index === CYCLE_DAYS - 1 ? 10 : 2);
/**
 * A client must send back exactly this value with its actions. Changing it makes `act` refuse
 * clients that still hold the old terms.
 */
const TERMS_VERSION = '2026-01';
const terms = [
  '签到与补签需在最近 72 小时内有成功充值，且可用充值余额大于零',
  '前六天每天赠送 ¥2，第七天赠送 ¥10，每轮可免费补签一次',
  '好友通过专属邀请链接注册后，每次实际充值赠送实付金额的 5%',
  '赠送余额 ¥1 可抵 ¥1 站内消费，不可提现或转赠',
  '每个账号只能绑定一台领奖设备，每 7 天可自行重置一次',
  '退款会撤回对应奖励，员工账号不参与活动',
]
  .map(sentence => `${sentence}。`)
  .join('');

/**
 * Counts from midnight in Beijing, so the result doesn't depend on the server's time zone. For
 * example, 2026-01-30 plus 3 days is 2026-02-02.
 */
const addDays = (from: string, days: number) => beijingDay(Date.parse(`${from}T00:00:00+08:00`) + days * DAY);

export function createRewards({ state, accounts, clock }: Pick<Cloud, 'state' | 'accounts' | 'clock'>) {
  const rewards = state.table<Rewards>('rewards');
  /** Revoked gifts. Each key is the id of the gift's ledger entry. `owed` is the part that was spent and must still be repaid. */
  const revocations = state.table<{ units: number; owed: number; at: number; recovered: number }>('revocations');
  /** The inviters' shares that wait for an administrator's review, by order id. */
  const heldShares = state.table<{ inviter: string; invitee: string; amount: number; cancelled?: true }>('held-shares');
  // Doesn't store the record that it makes up. Its random code differs at the next call, so it
  // mustn't be shown to anyone before the record is saved.
  const of = (username: string): Rewards =>
    rewards.get(username) ?? {
      username,
      code: randomBytes(16).toString('hex'),
      resets: [],
      start: beijingDay(clock.now()),
      signed: [],
    };
  return {
    rewards,
    revocations,
    heldShares,
    of,
    byCode: (code: string) => [...rewards.values()].find(one => one.code === code && one.enrolled),
    /** Links a new account to the one that invited it. An unknown code is ignored. */
    invite(username: string, code: string) {
      // Goes through `this`, so `invite` has to be called on the service object and not as a
      // detached function.
      const inviter = this.byCode(code);
      // Spreading the record from `of` keeps what is already stored for the account. An account
      // can't be its own inviter.
      if (inviter && inviter.username !== username) rewards.set(username, { ...of(username), invitedBy: inviter.username });
    },
    /** Gives the inviter their share of a recharge. */
    shareRecharge(account: Account, order: string, paid: number) {
      const inviter = rewards.get(account.username)?.invitedBy;
      const owner = inviter ? accounts.get(inviter) : undefined;
      if (!owner) return;
      // The id comes from the order, which ties the gift to the recharge that earned it.
      const movement = { id: `invite:${order}`, wallet: accounts.walletOf(owner), kind: 'invite', source: 'invite' as const };
      // The share is 5% of the amount paid: 100 gives 5.
      const amount = money(paid * 0.05);
      // A frozen wallet gets no credit now; the share is parked under the order id instead.
      if (accounts.freezes.has(movement.wallet))
        heldShares.set(order, { inviter: owner.username, invitee: account.username, amount });
      else accounts.move({ ...movement, amount, about: account.username });
    },
  };
}

export type RewardService = ReturnType<typeof createRewards>;

export const rewardRoutes = (cloud: Cloud): Route[] => {
  const { accounts, clock, state } = cloud;
  const { rewards, of } = cloud.rewards;

  const conditions = (account: Account) => {
    const wallet = accounts.walletOf(account);
    // Looks at the paid source alone, so a balance made up of gifts still counts as needing a
    // recharge.
    const cash = accounts.sourcesOf(wallet).find(one => one.source === 'cash')?.amount ?? 0;
    // Refund entries are left out, because cash that comes back from a refund isn't a new payment.
    const recent = [...accounts.entries.values()].some(
      entry => entry.wallet === wallet && (entry.parts.cash ?? 0) > 0 && !entry.refunds && entry.at > clock.now() - 3 * DAY,
    );
    return { rechargeRequired: cash <= 0, signinRechargeRequired: !recent };
  };
  const deviceReset = (own: Rewards) => {
    // An account that never reset counts from time 0, so its next allowed time is long past.
    const next = (own.resetAt ?? 0) + 7 * DAY;
    const available = clock.now() >= next;
    return { supported: true, available, ...(available ? {} : { nextAllowedAt: new Date(next).toISOString() }) };
  };

  /** A cycle ends after its seven days, or as soon as the user has missed more days than they can make up for. */
  const current = (own: Rewards): Rewards => {
    const today = beijingDay(clock.now());
    // The days of the cycle before today. Today is left out because it can still be signed.
    const past = Array.from({ length: CYCLE_DAYS }, (_, n) => addDays(own.start, n)).filter(date => date < today);
    const missed = past.filter(date => !own.signed.some(one => one.day === date)).length;
    const over = past.length === CYCLE_DAYS;
    // One gap is allowed while the make-up is unused, none afterwards. With a start on the 1st,
    // only the 1st signed and today the 4th, the 2nd and 3rd are missed: 2 > 1, so a new cycle
    // starts on the 4th.
    const broken = missed > (own.signed.some(one => one.makeup) ? 0 : 1);
    if (!over && !broken) return own;
    // Drops the old flag, so that it doesn't carry over into a cycle that follows a complete one.
    const { restarted, ...rest } = own;
    // The code, device and inviter stay. The flag is set only if a day was missed and at least one
    // was signed; an untouched cycle moves on silently. The new cycle isn't stored here, callers
    // do that.
    return { ...rest, start: today, signed: [], ...(missed && own.signed.length ? { restarted: true } : {}) };
  };

  const view = (account: Account, stored: Rewards): Json => {
    // Harmless for a record that `current` has already renewed: a cycle that starts today has no
    // past days and comes back unchanged.
    const own = current(stored);
    const wallet = accounts.walletOf(account);
    const invited = [...rewards.values()].filter(one => one.invitedBy === account.username).length;
    const admin = account.role === 'admin';
    return {
      adminPreview: admin,
      enrolled: own.enrolled === true,
      frozen: accounts.freezes.has(wallet),
      reason: accounts.freezes.get(wallet)?.reason ?? '',
      ...(admin ? { rechargeRequired: false, signinRechargeRequired: false } : conditions(account)),
      participationExcluded: false,
      days: Array.from({ length: CYCLE_DAYS }, (_, n) => {
        const date = addDays(own.start, n);
        const signed = own.signed.find(one => one.day === date);
        return { day: date, amount: gift(n), signed: signed !== undefined, makeup: signed?.makeup === true };
      }),
      today: beijingDay(clock.now()),
      start: own.start,
      restarted: own.restarted === true,
      makeupUsed: own.signed.some(one => one.makeup),
      inviteUrl: own.enrolled ? `${cloud.hosts.cloud}/invite.html?ref=${own.code}` : '',
      invites: invited,
      reviews: [...cloud.rewards.heldShares.values()].filter(one => one.inviter === account.username && !one.cancelled).length,
      sources: accounts.sourcesOf(wallet),
      records: [...accounts.entries.values()]
        .filter(entry => entry.wallet === wallet && (entry.kind === 'signin' || entry.kind === 'invite'))
        .sort((a, b) => b.at - a.at)
        .map(entry => ({
          source: entry.kind,
          created_at: new Date(entry.at).toISOString(),
          amount: amountOf(entry.units),
          revoked: amountOf(cloud.rewards.revocations.get(entry.id)?.units ?? 0),
        })),
      terms,
      termsVersion: TERMS_VERSION,
      deviceReset: deviceReset(own),
    };
  };

  const participant = (call: Call): Account => {
    if (call.account.studio)
      throw new Refusal(409, '员工号不在此次活动内', { code: 'participation_excluded', participationExcluded: true });
    return call.account;
  };

  const signIn = (account: Account, own: Rewards, asked: string): Rewards => {
    const today = beijingDay(clock.now());
    const date = asked || today;
    // Gives -1 for a date outside the cycle, which the check below refuses.
    const index = Array.from({ length: CYCLE_DAYS }, (_, n) => addDays(own.start, n)).indexOf(date);
    // Must come before the make-up check, or repeating a successful make-up would be refused. The
    // same object comes back and no second gift is paid.
    if (own.signed.some(one => one.day === date)) return own;
    const makeup = date < today;
    if (index < 0 || date > today || (makeup && own.signed.some(one => one.makeup)))
      throw new Refusal(409, '所选日期不能补签', { code: 'makeup_unavailable' });
    const signed = [...own.signed, { day: date, makeup }];
    // The amount depends on how many days are signed, not on which day this is.
    const movement = { id: `signin:${account.username}:${date}`, wallet: accounts.walletOf(account), kind: 'signin' };
    // With the 3rd of seven days missed, signing the 7th is the sixth signature and pays 2; making
    // up the 3rd afterwards is the seventh and pays 10.
    accounts.move({ ...movement, source: 'signin', amount: gift(signed.length - 1) });
    return { ...own, signed };
  };

  const act = (call: Call): Json => {
    const account = participant(call);
    const { action, activity, terms: accepted } = call.body;
    const device = text(call.body.device, 100);
    const own = current(of(account.username));
    const refuse = (error: string, code: string, more: Json = {}) => new Refusal(409, error, { code, ...more });
    if (account.role === 'admin') throw refuse('管理员无需参与活动', 'administrator');
    if (accounts.freezes.has(accounts.walletOf(account))) throw refuse('余额已冻结，暂不能领取奖励', 'balance_frozen');
    if (!device) throw new Refusal(400, '缺少领奖设备编号', { code: 'device_required' });
    if (accepted !== TERMS_VERSION) throw refuse('活动规则已更新，请刷新后重新确认', 'terms_changed');
    const taken = [...rewards.values()].some(one => one.device === device && one.username !== account.username);

    // Handled before the recharge conditions, so an account without recent payments can still move
    // to another device.
    if (action === 'reset_device') {
      const requestId = text(call.body.requestId, 100);
      // Comes before the seven-day check, since the first run has set `resetAt` and a retry would
      // fail that check.
      if (own.resets.includes(requestId)) return { ...view(account, own), deviceResetResult: 'replayed' };
      // Asking for the device already bound doesn't use up the weekly reset.
      if (own.device === device) return { ...view(account, own), deviceResetResult: 'unchanged' };
      if (!deviceReset(own).available)
        throw refuse('每 7 天只能重置一次领奖设备', 'reset_too_early', { deviceReset: deviceReset(own) });
      if (taken) throw refuse('此设备已绑定其他账号', 'device_taken');
      const next = rewards.set(account.username, { ...own, device, resetAt: clock.now(), resets: [...own.resets, requestId] });
      return { ...view(account, next), deviceResetResult: 'reset' };
    }

    const { rechargeRequired, signinRechargeRequired } = conditions(account);
    // Enrolling for the sign-in activity needs a recent recharge too; enrolling for another
    // activity needs just a cash balance.
    const signing = action === 'signin' || activity === 'signin';
    if (rechargeRequired) throw refuse('当前没有可用充值余额，请充值后再参与活动', 'recharge_required', { rechargeRequired });
    if (signing && signinRechargeRequired)
      throw refuse('最近 72 小时内没有成功充值，暂不能签到', 'signin_recharge_required', { signinRechargeRequired });
    if (taken) throw refuse('此设备已绑定其他账号', 'device_taken');
    // Keeps a device that is already bound, so enrolling again from elsewhere can't get round the
    // reset limit.
    if (action === 'enroll')
      return view(account, rewards.set(account.username, { ...own, enrolled: true, device: own.device ?? device }));
    if (action !== 'signin') throw new Refusal(400, '未知的活动操作', { code: 'invalid_action' });
    if (!own.enrolled) throw refuse('请先开启每日签到', 'not_enrolled');
    if (own.device !== device)
      throw refuse('请在已绑定的领奖设备上签到，或重置领奖设备', 'other_device', { deviceReset: deviceReset(own) });
    // The gift and the signed day belong together: a gift without its day would let the user ask
    // for that day again.
    return state.together(() => view(account, rewards.set(account.username, signIn(account, own, text(call.body.day, 10)))));
  };

  return [
    {
      method: 'GET',
      path: '/api/user/rewards',
      access: 'account',
      // Reading stores nothing. A lapsed cycle is shown as renewed, but the table changes only at
      // the next action that writes.
      answer: call => view(participant(call), of(call.account.username)),
    },
    { method: 'POST', path: '/api/user/rewards', access: 'account', answer: act },
    {
      method: 'GET',
      path: '/api/invitations/download',
      access: 'open',
      // The simulation has no installer. It delivers the file in which an installer would leave the invitation.
      answer({ query }) {
        const code = query.get('ref') ?? '';
        if (!cloud.rewards.byCode(code)) throw new Refusal(404, '邀请链接不存在', { code: 'invitation_not_found' });
        const proof = cloud.deliveries.sign(`invitation:${code}`);
        const lines = ['[Invitation]', `Code=${code}`, `Proof=${proof}`, `Receipt=${clock.now()}-${randomInt(1_000_000)}`, ''];
        const headers = {
          'Content-Type': 'application/octet-stream',
          'Content-Disposition': 'attachment; filename="invitation.ini"',
        };
        // The empty last element makes the text end with a line break.
        return new Response(lines.join('\r\n'), { headers });
      },
    },
  ];
};
