// Lists one account's orders, refunds and gifts, and carries out what operators do with the account's money.
import { own } from '../../app/rules/records.ts';
import { type Account, amountOf, type Entry, type Source, unitsOf } from '../account/accounts.ts';
import { type Call, type Json, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { isRecharge } from './accounts.ts';
import { accountNamed, invalid, iso, once, ownerOf, searchOf } from './common.ts';

/**
 * Derives an account's orders, gifts and events from its wallet entries, and books the corrections
 * that operators make. Changes arrive through `act`, which finds the action by name, lets it work
 * on the wallet and then adds an audit row. A cash refund takes the money when it is reserved;
 * completing it also takes back the inviter's share, and cancelling it returns the money. Revoking
 * a gift that is partly spent leaves a debt in `revocations` and freezes the wallet, and `recover`
 * lowers that debt once spent units have come back.
 */
interface CashRefund {
  id: string;
  username: string;
  orderId: string;
  cents: number;
  units: number;
  state: 'reserved' | 'completed' | 'cancelled';
  proof: string;
}

interface AuditRow {
  username: string;
  created_at: string;
  actor: string;
  action: string;
  reason: string;
}

/** One action: who does it to which account, why, and the id under which it is booked. */
interface Action {
  account: Account;
  wallet: string;
  body: Json;
  /**
   * Spread into the wallet bookings, so these become the id, actor and note of the new entry.
   * `approve` is the exception: it sets its own id.
   */
  facts: { id: string; actor: string; note: string };
}

/**
 * Groups entry kinds for the event list. A kind that is missing here is listed under its own name.
 */
const EVENT_KINDS: Record<string, string> = {
  signin: 'grant',
  invite: 'grant',
  recharge: 'paid',
  team_fund: 'paid',
  adjust: 'change',
  personal_to_team: 'transfer',
  team_allocate: 'transfer',
  team_reclaim: 'transfer',
};
const LISTED_USERS = 50;
const LISTED_EVENTS = 100;

const isGift = (entry: Entry) => entry.kind === 'signin' || entry.kind === 'invite';
const giftSource = (entry: Entry): Source => (entry.kind === 'signin' ? 'signin' : 'invite');

function createAccounting(cloud: Cloud) {
  const { accounts, state } = cloud;
  const { revocations, heldShares, rewards } = cloud.rewards;
  const refunds = state.table<CashRefund>('cash-refunds');
  const audit = state.table<AuditRow>('reward-audit');

  // Oldest first, and the callers rely on that order. Entries are matched by the owner of their
  // wallet, so several wallets of one owner can appear together.
  const entriesOf = (account: Account) =>
    [...accounts.entries.values()].filter(entry => ownerOf(entry.wallet) === account.username).sort((a, b) => a.at - b.at);
  // Units of one source in the account's current wallet, or 0 if the wallet has none of that
  // source.
  const held = (account: Account, source: Source) =>
    unitsOf(accounts.sourcesOf(accounts.walletOf(account)).find(one => one.source === source)?.amount ?? 0);

  /** Returns the paid orders, newest first. The oldest money is spent first, so remaining cash belongs to the newest orders. */
  function ordersOf(account: Account) {
    // The pool that the last step hands out, so that step has to run from the newest order to the
    // oldest. With 150 units left and two unrefunded orders of 100, the newer one gets 100 and the
    // older one 50.
    let left = held(account, 'cash');
    // Reserved refunds count too, because their units have already left the wallet. A cancelled
    // refund frees its order again.
    const taken = [...refunds.values()].filter(refund => refund.username === account.username && refund.state !== 'cancelled');
    return entriesOf(account)
      .filter(isRecharge)
      .reverse()
      .map(entry => {
        const id = entry.about ?? entry.id;
        // Rounds to whole cents because the product can be slightly off: 19.99 * 100 gives
        // 1998.9999999999998.
        const cents = Math.round((entry.cash ?? amountOf(entry.units)) * 100);
        const refunded = taken.filter(refund => refund.orderId === id).reduce((sum, refund) => sum + refund.units, 0);
        const unspent = Math.max(0, Math.min(left, entry.units - refunded));
        left -= unspent;
        // Converts unspent units at the order's own rate: 50 of 200 units bought for 1000 cents
        // give 250. Rounding down avoids offering a cent too much, and the tiny addition keeps a
        // quotient just below a whole number from losing a cent.
        return { id, cents, units: entry.units, refundable_cents: Math.floor((unspent * cents) / entry.units + 1e-6) };
      });
  }

  /**
   * Takes back up to `units` of a gift. What is already spent becomes a debt, and the wallet is frozen. An operator can unfreeze
   * it only when there is no debt left.
   */
  function revoke(account: Account, gift: Entry, units: number, facts: Action['facts']): void {
    const before = revocations.get(gift.id) ?? { units: 0, owed: 0, recovered: 0 };
    // Earlier revocations count against the gift, so repeated calls can't claim more than it gave.
    // If 5 of 100 units were claimed before, at most 95 are due now.
    const due = Math.min(units, gift.units - before.units);
    const source = giftSource(gift);
    const later = entriesOf(account).filter(entry => entry.kind === gift.kind && entry.at > gift.at);
    // What later gifts of the same kind have not had revoked is reserved for them. This treats the
    // units of the oldest gift as spent first.
    const ofLaterGifts = later.reduce((sum, entry) => sum + entry.units - (revocations.get(entry.id)?.units ?? 0), 0);
    // Example: 100 units are due, the wallet holds 120 of this source, and a later gift accounts
    // for 50. Then 70 are taken and 30 become debt. The lower bound of 0 covers a wallet that
    // holds less than the later gifts gave.
    const taken = Math.max(0, Math.min(due, held(account, source) - ofLaterGifts));
    const wallet = accounts.walletOf(account);
    if (taken) accounts.takeFrom({ ...facts, wallet, kind: 'revoke', source, amount: amountOf(taken), about: gift.id });
    // `units` grows by the full amount due, including the part that could not be taken. `at` marks
    // the moment from which `recover` counts returned units.
    revocations.set(gift.id, { ...before, units: before.units + due, owed: before.owed + due - taken, at: cloud.clock.now() });
    if (taken < due) accounts.freezes.set(wallet, { reason: '存在待追回的赠送余额' });
  }

  function giftOf({ account, body }: Action): Entry {
    const gift = accounts.entries.get(text(body.grantId));
    // A missing entry, an entry that is no gift and a gift of another account all get the same
    // answer.
    if (!gift || !isGift(gift) || ownerOf(gift.wallet) !== account.username) throw invalid('赠送记录不存在');
    return gift;
  }

  function reserved({ account, body }: Action): CashRefund {
    const refund = refunds.get(text(body.refundId));
    // A missing refund fails here as well, since undefined differs from the username.
    if (refund?.username !== account.username || refund.state !== 'reserved') throw invalid('这笔退款不在锁定状态');
    return refund;
  }

  // The keys are the action names that a request sends. `act` lets administrator accounts use only
  // names that end in `_refund`, so renaming a key can change who may be its target.
  const actions: Record<string, (action: Action) => void> = {
    reset_device({ account }) {
      // Copies the record without `device` and stores the copy as the whole record, so the other
      // reward data survive.
      const { device, ...unbound } = cloud.rewards.of(account.username);
      rewards.set(account.username, unbound);
    },
    freeze({ wallet, facts }) {
      accounts.freezes.set(wallet, { reason: facts.note });
    },
    unfreeze({ account, wallet }) {
      if (entriesOf(account).some(entry => revocations.get(entry.id)?.owed)) throw invalid('存在待追回奖励，不能解冻');
      accounts.freezes.delete(wallet);
    },
    reserve_refund({ account, wallet, body, facts }) {
      const order = ordersOf(account).find(one => one.id === body.orderId);
      const cents = Number(body.cents);
      if (!order) throw invalid('充值订单不存在');
      // A missing amount becomes NaN and fails the integer test. The limit was computed just above
      // from the current balance, not taken from the request.
      if (!Number.isInteger(cents) || cents < 1 || cents > order.refundable_cents) throw invalid('退款金额超过本订单的可退额度');
      // The reverse of the conversion in `ordersOf`: 250 cents of an order with 200 units for 1000
      // cents are 50 units. The minimum keeps rounding from asking for more cash than the wallet
      // holds.
      const units = Math.min(held(account, 'cash'), Math.round((order.units * cents) / order.cents));
      // Numbers follow the size of the table, starting with R000001. This needs every refund to
      // stay in the table, cancelled ones included; deleting a row would make a number come up
      // twice.
      const id = `R${String(refunds.size + 1).padStart(6, '0')}`;
      // Takes the units at reservation, so they can't be spent while the refund is pending.
      accounts.takeFrom({ ...facts, wallet, kind: 'cash_refund', source: 'cash', amount: amountOf(units), about: id });
      refunds.set(id, { id, username: account.username, orderId: order.id, cents, units, state: 'reserved', proof: '' });
    },
    complete_refund(action) {
      const refund = reserved(action);
      const proof = text(action.body.proof, 200);
      if (!proof) throw invalid('请填写退款凭证编号');
      refunds.patch(refund.id, { state: 'completed', proof });
      // A share that still waits for approval is marked as cancelled, and `approve` then refuses
      // it.
      if (heldShares.has(refund.orderId)) heldShares.patch(refund.orderId, { cancelled: true });
      // A share that was already paid is found by its entry id, `invite:` plus the order id, which
      // `approve` also uses.
      const share = accounts.entries.get(`invite:${refund.orderId}`);
      const inviter = share && accounts.get(ownerOf(share.wallet));
      const order = ordersOf(action.account).find(one => one.id === refund.orderId);
      // Takes back the share in proportion to the refund. For a share of 20 units and a refund of
      // 250 out of 1000 cents, that is 5 units. This calls the function `revoke`, not the action
      // of the same name, and it works on the inviter's account.
      if (share && inviter && order) revoke(inviter, share, Math.round((share.units * refund.cents) / order.cents), action.facts);
    },
    cancel_refund(action) {
      // `reserved` runs before the patch, so a completed or cancelled refund can't be paid back
      // into the wallet.
      const { id, units } = refunds.patch(reserved(action).id, { state: 'cancelled' });
      const { facts, wallet } = action;
      accounts.move({ ...facts, wallet, kind: 'refund_cancel', source: 'cash', amount: amountOf(units), about: id });
    },
    revoke(action) {
      const gift = giftOf(action);
      // Refuses only a gift that is revoked in full. After a partial revocation, the function
      // `revoke` limits the request to the rest.
      if (revocations.get(gift.id)?.units === gift.units) throw invalid('这笔赠送已撤销');
      revoke(action.account, gift, gift.units, action.facts);
    },
    recover(action) {
      const { account, wallet, facts } = action;
      const gift = giftOf(action);
      const source = giftSource(gift);
      const debt = revocations.get(gift.id);
      if (!debt?.owed) throw invalid('这笔赠送没有待追回余额');
      // Adds up the units of this source that came back through refund entries since the debt was
      // last increased.
      const returned = entriesOf(account)
        .filter(entry => entry.refunds && entry.at >= debt.at)
        .reduce((sum, entry) => sum + (entry.parts[source] ?? 0), 0);
      // The sum above always starts at the same moment, so what was recovered before is
      // subtracted. With 30 owed, 40 returned, 20 recovered and 100 held, 20 are taken.
      const taken = Math.min(debt.owed, returned - debt.recovered, held(account, source));
      if (taken <= 0) throw invalid('暂无退回的赠送余额，已保留待追回与冻结状态');
      accounts.takeFrom({ ...facts, wallet, kind: 'revoke', source, amount: amountOf(taken), about: gift.id });
      // Even when the debt reaches 0 the wallet stays frozen, until an operator uses `unfreeze`.
      revocations.patch(gift.id, { owed: debt.owed - taken, recovered: debt.recovered + taken });
    },
    approve({ account, wallet, body, facts }) {
      const orderId = text(body.orderId);
      const share = heldShares.get(orderId);
      if (share?.inviter !== account.username || share.cancelled) throw invalid('这笔奖励不在待审核状态');
      heldShares.delete(orderId);
      const gift = { kind: 'invite', source: 'invite', amount: share.amount, about: share.invitee } as const;
      // The id comes after the spread of `facts` and replaces the action's id. `complete_refund`
      // and `detail` depend on this form to get from the entry to the order.
      accounts.move({ ...facts, ...gift, id: `invite:${orderId}`, wallet });
    },
  };

  function eventsOf(entries: Entry[]): Json[] {
    const balances = new Map<string, number>();
    const events = entries.map(entry => {
      // Adds up a separate running balance for each wallet, starting at 0. It is right only if the
      // entries are complete and oldest first, so the list is shortened afterwards.
      balances.set(entry.wallet, (balances.get(entry.wallet) ?? 0) + entry.units);
      return {
        created_at: iso(entry.at),
        wallet: entry.wallet.startsWith('team:') ? 'team' : 'personal',
        kind: own(EVENT_KINDS, entry.kind) ?? entry.kind,
        delta_units: entry.units,
        balance_units: balances.get(entry.wallet),
        reference: entry.about ?? '',
      };
    });
    return events.slice(-LISTED_EVENTS).reverse();
  }

  function detail(account: Account): Json {
    const { username } = account;
    const wallet = accounts.walletOf(account);
    const entries = entriesOf(account);
    const gifts = entries.filter(isGift).reverse();
    // Granted invitations are read from the entries, whose ids hold the order id after the prefix.
    // Those still waiting or cancelled come from `heldShares`.
    const granted = gifts
      .filter(gift => gift.kind === 'invite')
      .map(gift => ({ order_id: gift.id.slice('invite:'.length), invitee: gift.about, units: gift.units, state: 'granted' }));
    const waiting = [...heldShares.entries()]
      .filter(([, share]) => share.inviter === username)
      .map(([order_id, share]) => ({
        ...{ order_id, invitee: share.invitee, units: unitsOf(share.amount) },
        ...{ state: share.cancelled ? 'cancelled' : 'review', risk: '好友充值时，邀请人的余额处于冻结状态。' },
      }));
    return {
      username,
      refundOnly: account.role === 'admin',
      frozen: accounts.freezes.has(wallet),
      reason: accounts.freezes.get(wallet)?.reason ?? '',
      sources: accounts.sourcesOf(wallet),
      orders: ordersOf(account),
      refunds: [...refunds.values()].filter(refund => refund.username === username).reverse(),
      grants: gifts.map(gift => ({
        ...{ id: gift.id, source: gift.kind, created_at: iso(gift.at), units: gift.units },
        revoked_units: revocations.get(gift.id)?.units ?? 0,
        recovery: amountOf(revocations.get(gift.id)?.owed ?? 0),
      })),
      referrals: [...waiting, ...granted],
      relations: [...rewards.values()]
        .filter(one => one.invitedBy && [one.invitedBy, one.username].includes(username))
        .map(one => ({ inviter: one.invitedBy, invitee: one.username, risk: '' })),
      events: eventsOf(entries),
      audit: [...audit.values()].filter(row => row.username === username).reverse(),
    };
  }

  const act = (call: Call) =>
    once(cloud, call, id => {
      const { body } = call;
      const account = accountNamed(cloud, text(body.username));
      const name = text(body.action);
      const [work, reason, actor] = [own(actions, name), text(body.reason, 500), call.account.username];
      if (!work) throw invalid('未知的账务操作');
      if (reason.length < 3) throw invalid('请填写至少 3 个字的操作原因');
      if (account.role === 'admin' && !name.endsWith('_refund')) throw invalid('管理员账号只能办理现金退款');
      work({ account, wallet: accounts.walletOf(account), body, facts: { id: `accounting:${id}`, actor, note: reason } });
      // Comes after the work, so an action that throws leaves no audit row.
      audit.set(id, { username: account.username, created_at: iso(cloud.clock.now()), actor, action: name, reason });
      return {};
    });

  return { detail, act };
}

export const adminRewardRoutes = (cloud: Cloud): Route[] => {
  const { detail, act } = createAccounting(cloud);

  function read(call: Call): Json {
    const found = searchOf(call);
    // Looked up apart from the search, so the details of an account can be shown even if it is not
    // among the listed users.
    const chosen = cloud.accounts.get(call.query.get('username') ?? '');
    const users = [...cloud.accounts.accounts.values()]
      .filter(account => !account.deletedAt && found(account.username, account.loginName))
      .slice(0, LISTED_USERS)
      .map(account => ({ name: account.loginName, username: account.username }));
    return { canManage: call.account.primaryAdmin === true, users, detail: chosen ? detail(chosen) : null };
  }

  return [
    { method: 'GET', path: '/api/admin/rewards', access: 'admin', answer: read },
    { method: 'POST', path: '/api/admin/rewards', access: 'super', answer: act },
  ];
};
