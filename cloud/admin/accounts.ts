// Accounts as operators see and change them.
import { money } from '../../app/rules/prices.ts';
import { type Account, amountOf, type Entry, type Role } from '../account/accounts.ts';
import { type Call, type Json, Refusal, type Route, raw, text } from '../core/http.ts';
import { isOpen, ordersOf } from '../account/payments.ts';
import { becomeTeam } from '../account/team.ts';
import { beijingDay } from '../core/operations.ts';
import type { Cloud } from '../index.ts';
import { accountNamed, invalid, iso, ownerOf, requireSuper } from './common.ts';

/**
 * Typed as `Role[]`, so a value found in it can be used as a role without a cast.
 */
const ROLES: Role[] = ['user', 'studio', 'admin'];

/** True if money came in. Some sample accounts have recharges that nobody paid for. */
export const isRecharge = (entry: Entry): boolean =>
  (entry.kind === 'recharge' || entry.kind === 'team_fund') && (entry.parts.cash ?? 0) > 0;

/**
 * A key that isn't there yet starts from 0.
 */
function addTo(sums: Map<string, number>, key: string, value: number): void {
  sums.set(key, (sums.get(key) ?? 0) + value);
}

/**
 * Lengths of exactly 8 and 256 pass.
 */
function passwordIn(call: Call): string {
  const password = raw(call.body.password);
  if (password.length < 8 || password.length > 256) throw invalid('密码需为 8-256 位', 'invalid_password');
  return password;
}

/**
 * Returns the entry from the list and not the client's value, which may be of any type. A role
 * that isn't in the list is refused.
 */
function roleIn(call: Call): Role {
  const role = ROLES.find(one => one === call.body.role);
  if (!role) throw invalid('账号类型无效');
  return role;
}

/**
 * Gathers the figures for the operators' dashboard by going through video tasks, image jobs and
 * the ledger once each. The counts under `today` cover the current Beijing day, while `held` and
 * `used` have no time limit.
 */
function operations(cloud: Cloud): Json {
  const { accounts, tasks, clock } = cloud;
  // The day starts at 16:00 UTC of the date before: for 2026-01-05 that is 2026-01-04T16:00Z.
  const dayStart = Date.parse(`${beijingDay(clock.now())}T00:00:00+08:00`);
  const today = { tasks: 0, succeeded: 0, failed: 0, processing: 0 };
  const count = (createdAt: number, state: 'succeeded' | 'failed' | 'processing') => {
    if (createdAt < dayStart) return;
    today.tasks += 1;
    today[state] += 1;
  };
  // The price of unfinished work by username, whenever it was started.
  const held = new Map<string, number>();
  for (const task of tasks.tasks.values()) {
    const stage = tasks.stageOf(task);
    const ended = stage === 'succeeded' || stage === 'failed';
    count(task.createdAt, ended ? stage : 'processing');
    if (!ended) addTo(held, task.username, task.amount);
  }
  for (const job of cloud.images.jobs.values()) {
    // A refused job counts neither as a task nor as held money.
    if (job.refused) continue;
    // A job runs until its last picture has ended.
    const running = job.endsAt.some(time => time > clock.now());
    // A job fails only if each of its pictures failed: with 3 failures out of 4 it still counts as
    // succeeded.
    count(job.createdAt, running ? 'processing' : job.failures.length === job.count ? 'failed' : 'succeeded');
    // Pictures already refunded no longer hold money: at a price of 2 with 1 of 4 refunded, 6 is
    // held.
    if (running) addTo(held, job.username, job.price * (job.count - job.refunded));
  }

  const used = new Map<string, number>();
  // A set of wallets, so a user who signs today and makes up a missed day counts once.
  const signedIn = new Set<string>();
  let netUnits = 0;
  let refundUnits = 0;
  for (const entry of accounts.entries.values()) {
    const isToday = entry.at >= dayStart;
    if (entry.kind === 'signin' && isToday) signedIn.add(entry.wallet);
    if (entry.kind !== 'consume' && entry.kind !== 'refund') continue;
    // Negated because charges have negative units; refunds thereby lower the use.
    addTo(used, ownerOf(entry.wallet), -entry.units);
    // Refunds count on the day they are made here, unlike in the team's usage report. Returns for
    // older charges can push today's net below zero.
    if (isToday) netUnits -= entry.units;
    if (isToday && entry.kind === 'refund') refundUnits += entry.units;
  }
  // A name gets a `usage` row once it has a charge or refund in the ledger; `processing` is looked
  // up for those names.
  return {
    today: { ...today, net: amountOf(netUnits), refunds: amountOf(refundUnits), signins: signedIn.size },
    totals: { invitedUsers: [...cloud.rewards.rewards.values()].filter(one => one.invitedBy).length },
    usage: [...used].map(([username, units]) => ({
      username,
      processing: money(held.get(username) ?? 0),
      used: amountOf(units),
    })),
  };
}

export const adminAccountRoutes = (cloud: Cloud): Route[] => {
  const { accounts, clock, state } = cloud;
  const living = () => [...accounts.accounts.values()].filter(account => !account.deletedAt);
  const hasEmployees = (studio: Account) => living().some(one => one.studio === studio.username);

  /** True while something that the studio pays for is still running. If that fails, the studio must still get a refund. */
  function isAtWork({ username }: Account): boolean {
    // Maps the id of each running task or job to its user. The key type allows undefined so that
    // entries without `about` can be looked up below.
    const running = new Map<string | undefined, string>();
    for (const task of cloud.tasks.tasks.values()) if (!cloud.tasks.ended(task)) running.set(task.id, task.username);
    for (const job of cloud.images.jobs.values())
      if (!job.refused && job.endsAt.some(time => time > clock.now())) running.set(job.jobId, job.username);
    // True for the studio itself and for accounts that belong to it now.
    const isOwn = (name: string) => name === username || accounts.accounts.get(name)?.studio === username;
    // The ledger test adds work that was booked to this studio by someone who isn't among its
    // accounts any more. The user's name alone would miss it.
    return (
      [...running.values()].some(isOwn) ||
      [...accounts.entries.values()].some(entry => entry.studio === username && running.has(entry.about))
    );
  }

  /** The account in the path, if the caller may change it. Administrators are protected; studios need the super administrator. */
  function managed(call: Call): Account {
    const account = accountNamed(cloud, call.params.user);
    // Comes before the studio check, so not even the super administrator can change an
    // administrator through the routes that use this.
    if (account.role === 'admin') throw new Refusal(403, '管理员账号受保护', { code: 'forbidden' });
    if (account.role === 'studio') requireSuper(call);
    return account;
  }

  function list(): Json {
    // Summed once before the rows are built, which saves a pass through the ledger for each
    // account.
    const recharged = new Map<string, number>();
    for (const entry of accounts.entries.values()) if (isRecharge(entry)) addTo(recharged, ownerOf(entry.wallet), entry.units);
    const row = (account: Account): Json => {
      const wallet = accounts.walletOf(account);
      const sources = accounts.sourcesOf(wallet);
      // What remains of one kind of gift in the wallet, or 0 if the wallet has no such source.
      const left = (gift: string) => sources.find(({ source }) => source === gift)?.amount ?? 0;
      return {
        username: account.username,
        loginName: account.loginName,
        email: account.email,
        role: account.role,
        primaryAdmin: account.primaryAdmin === true,
        approved: true,
        blocked: account.blocked === true,
        machineCount: account.machines?.length ?? 0,
        credits: accounts.balanceOf(account.username),
        ...(account.role === 'studio' && { agentBalance: accounts.balanceOf(wallet) }),
        ...(account.studio && { agentUsername: account.studio }),
        rechargeTotal: amountOf(recharged.get(account.username) ?? 0),
        signinBalance: left('signin'),
        inviteBalance: left('invite'),
        apiAccessEnabled: account.apiAccess,
        createdAt: iso(account.createdAt),
      };
    };
    return { users: living().map(row), capabilities: { managedUserDeletion: true } };
  }

  function create(call: Call): Json {
    const role = roleIn(call);
    if (role !== 'user') requireSuper(call);
    // Allows one character more than the pattern below, so that a name of 65 is refused and not
    // cut down to a valid 64.
    const username = text(call.body.username, 65);
    // Lower case, so that the same address in other letters is found as taken.
    const email = text(call.body.email, 254).toLowerCase();
    if (!/^[\p{L}\p{N}_.-]{3,64}$/u.test(username)) throw invalid('用户名须为 3 至 64 位文字、数字、点、横线或下划线');
    if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) throw invalid('邮箱格式错误');
    const password = accounts.hashPassword(passwordIn(call));
    // Looks at keys and login names, because the new name is used as both.
    if (accounts.accounts.has(username) || accounts.byLogin(username))
      throw new Refusal(409, '用户名已被使用', { code: 'username_taken' });
    if (accounts.byLogin(email)) throw new Refusal(409, '邮箱已被使用', { code: 'email_taken' });
    accounts.accounts.set(username, {
      username,
      loginName: username,
      email,
      role,
      password,
      createdAt: clock.now(),
      apiAccess: false,
    });
    return { username };
  }

  function changeRole(call: Call): Json {
    const account = accountNamed(cloud, call.params.user);
    const role = roleIn(call);
    // Answered first, so sending an account's present role is no error, even for the primary
    // administrator or a studio.
    if (role === account.role) return { role };
    if (account.primaryAdmin) throw invalid('不能修改超级管理员的权限');
    if (account.role === 'studio') throw invalid('工作室账号不能改为其他类型');
    // An employee can't own a team and an administrator can't become one. What is left is a plain
    // user without a studio.
    if (role === 'studio' && (account.studio || account.role === 'admin')) throw invalid('只有普通用户可以设为工作室');
    // Becoming a studio moves the credits into a team wallet, so it has its own path. The other
    // branch takes the account out of its team first.
    if (role === 'studio') becomeTeam(cloud, account, call.account.username);
    else
      state.together(() => {
        accounts.leaveTeam(account);
        // An administrator belongs to no team.
        const { studio, teamNote, ...own } = account;
        // Writes the whole record without `studio` and `teamNote`; as long as `studio` is there,
        // the account counts as an employee.
        accounts.accounts.set(account.username, { ...own, role });
      });
    return { role };
  }

  function remove(call: Call): Json {
    const account = managed(call);
    // An open order could still bring in money after the account is gone.
    const awaitsMoney = [...ordersOf(cloud).values()].some(order => order.username === account.username && isOpen(cloud, order));
    // Worked out for any account but applied to studios. A plain user can be deleted with a
    // balance left.
    const unsettled = hasEmployees(account) || accounts.balanceOf(accounts.walletOf(account)) > 0 || awaitsMoney;
    if (account.role === 'studio' && unsettled)
      throw new Refusal(409, '请先处理工作室成员、结清余额和待确认充值订单', { code: 'studio_not_settled' });
    if (account.role === 'studio' && isAtWork(account))
      throw new Refusal(409, '工作室还有任务正在生成，请等任务结束后再删除', { code: 'studio_not_settled' });
    // Read once, so the stored time and the one in the reply agree.
    const deletedAt = clock.now();
    state.together(() => {
      accounts.leaveTeam(account);
      // The record stays and is only marked, which keeps its username and login name taken and its
      // ledger entries explained.
      accounts.accounts.patch(account.username, { deletedAt });
      accounts.closeOthers(account.username);
    });
    return { username: account.username, deletedAt: iso(deletedAt) };
  }

  function stats(): Json {
    const all = living();
    const users = all.filter(account => account.role === 'user');
    // Adds the balances of accounts with the role `user`, employees included. Credits in studio
    // wallets aren't part of the sum.
    const credits = money(users.reduce((sum, account) => sum + accounts.balanceOf(account.username), 0));
    return { stats: { total: all.length, users: users.length, admins: all.filter(one => one.role === 'admin').length, credits } };
  }

  /** Changes an account and ends its sessions. */
  const signOutWith = (account: Account, change: Partial<Account>) =>
    state.together(() => {
      // Both steps go together, so a session opened with the old password, or before a block,
      // doesn't outlive the change.
      accounts.accounts.patch(account.username, change);
      accounts.closeOthers(account.username);
    });

  return [
    { method: 'GET', path: '/api/admin/stats', access: 'admin', answer: stats },
    { method: 'GET', path: '/api/admin/operations', access: 'admin', answer: () => operations(cloud) },
    { method: 'GET', path: '/api/admin/users', access: 'admin', answer: list },
    { method: 'POST', path: '/api/admin/users', access: 'admin', answer: create },
    { method: 'DELETE', path: '/api/admin/users/{user}', access: 'admin', answer: remove },
    { method: 'POST', path: '/api/admin/users/{user}/role', access: 'super', answer: changeRole },
    {
      method: 'POST',
      path: '/api/admin/users/{user}/password',
      access: 'admin',
      answer(call) {
        // The arguments are worked out first: the right to change the account, then the password's
        // length. Nothing is written if either is refused.
        signOutWith(managed(call), { password: accounts.hashPassword(passwordIn(call)) });
        return {};
      },
    },
    {
      method: 'POST',
      path: '/api/admin/users/{user}/block',
      access: 'admin',
      answer(call) {
        const account = managed(call);
        signOutWith(account, { blocked: true });
        return { message: `已拉黑账号“${account.loginName}”及其 ${account.machines?.length ?? 0} 台已登记机器。` };
      },
    },
    {
      method: 'PUT',
      path: '/api/admin/users/{user}/api-access',
      access: 'admin',
      answer(call) {
        // Doesn't use `managed`, so an ordinary administrator can set this for a studio too.
        const account = accountNamed(cloud, call.params.user);
        const { enabled } = call.body;
        // Insists on a real boolean, since a string such as "false" would count as true.
        // Administrators can't be changed here.
        if (typeof enabled !== 'boolean' || account.role === 'admin') throw invalid('API 入口设置无效');
        accounts.accounts.patch(account.username, { apiAccess: enabled });
        return { apiAccessEnabled: enabled, message: `已为“${account.loginName}”${enabled ? '开启' : '关闭'} API 入口。` };
      },
    },
  ];
};
