/*
 * Lets the owner of a team manage employees, share out credits and read the team's usage, videos
 * and ledger. An employee is an account whose `studio` holds the owner's username, and it spends
 * from a wallet under its own name, while the owner's team wallet is found through `walletOf`.
 * Handlers first pass `manager` or `employee`, which settle who may act on whom. Deleting an
 * employee only marks the account, so usage, videos and the ledger can still show its history.
 */
import { employeeLoginNames } from '../../app/rules/employee-names.ts';
import { messageOf } from '../../app/rules/failure.ts';
import { money } from '../../app/rules/prices.ts';
import { type Account, amountOf } from './accounts.ts';
import { type Call, type Json, Refusal, type Route, raw, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { beijingDay, onceById } from '../core/operations.ts';
import { videoAddress } from '../video/video-views.ts';

const PAGE_SIZE = 50;
const time = (ms: number) => new Date(ms).toISOString();

/** Makes a user the owner of a team. The team gets all of the user's personal credits. */
export function becomeTeam({ accounts, state }: Cloud, account: Account, actor: string): void {
  state.together(() => {
    // Credits, freeze and role change in one group, because a half-made team would have its
    // credits in one wallet and its role pointing to another.
    accounts.passToTeam(account.username, actor);
    const freeze = accounts.freezes.get(account.username);
    // Without this copy, a user with a frozen balance could spend it again once it sits in the
    // team's wallet.
    if (freeze) accounts.freezes.set(`team:${account.username}`, freeze);
    accounts.accounts.patch(account.username, { role: 'studio' });
  });
}

export const teamRoutes = (cloud: Cloud): Route[] => {
  const { accounts, tasks, state, clock } = cloud;

  const refused = () => new Refusal(403, '团队模式请联系管理员开通权限', { code: 'team_access_required' });
  // The primary administrator manages a team without having the `studio` role. Other
  // administrators don't pass.
  const isManager = (account: Account) => account.role === 'studio' || account.primaryAdmin === true;
  const manager = (call: Call): Account => {
    if (!isManager(call.account)) throw refused();
    return call.account;
  };
  // Includes deleted employees, which the history views need. Use `employees` for the current
  // staff.
  const everybody = (owner: Account) => [...accounts.accounts.values()].filter(account => account.studio === owner.username);
  const employees = (owner: Account) => everybody(owner).filter(account => !account.deletedAt);
  const employee = (call: Call): Account => {
    const found = accounts.accounts.get(call.params.username!);
    // For a manager, an unknown name and an employee of another team get the same answer. Deleted
    // employees are found too, so a caller that must not touch them has to check `deletedAt`
    // itself.
    if (!found || found.studio !== manager(call).username)
      throw new Refusal(404, '员工账号不存在', { code: 'employee_not_found' });
    return found;
  };
  const viewOf = (account: Account): Json => ({
    username: account.username,
    loginName: account.loginName,
    email: account.email,
    teamNote: account.teamNote ?? '',
    credits: accounts.balanceOf(account.username),
    createdAt: time(account.createdAt),
  });
  const pageOf = <T>(call: Call, all: T[]): T[] => {
    // A missing, non-numeric, zero or negative page becomes 1. Page 2 covers the rows at index 50
    // to 99, and a page past the end is empty.
    const page = Math.max(1, Number(call.query.get('page')) || 1);
    return all.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE);
  };

  // Serves both the single and the batch route. Names, password and email are checked before the
  // first write, so one bad name stops the whole batch.
  const create = (call: Call): Account[] => {
    const owner = manager(call);
    const { body } = call;
    let names: string[];
    try {
      // Throws on names it doesn't accept; the message goes to the client as a 400.
      names = employeeLoginNames(body.username, Number(body.count ?? 1));
    } catch (error) {
      throw new Refusal(400, messageOf(error), { code: 'invalid_employee_name' });
    }
    const password = raw(body.password);
    if (password.length < 8 || password.length > 256)
      throw new Refusal(400, '密码长度须为 8 至 256 位', { code: 'invalid_password' });
    // A batch gets no email, since one address can't belong to several accounts. The empty string
    // also skips the check for a used address.
    const email = names.length === 1 ? text(body.email, 254).toLowerCase() : '';
    // A new name mustn't match the key of an account or anything that somebody signs in with,
    // because it becomes both here.
    const taken = names.find(name => accounts.accounts.has(name) || accounts.byLogin(name));
    if (taken) throw new Refusal(409, `员工账号 ${taken} 已存在`, { code: 'username_taken' });
    if (email && accounts.byLogin(email)) throw new Refusal(409, '邮箱已被使用', { code: 'email_taken' });
    // Hashed once: the accounts of a batch share the same first password and hash.
    const hash = accounts.hashPassword(password);
    return state.together(() =>
      names.map(name =>
        accounts.accounts.set(name, {
          ...{ username: name, loginName: name, email, role: 'user', password: hash, createdAt: clock.now(), apiAccess: false },
          ...{ studio: owner.username, teamNote: text(body.teamNote, 500) },
        }),
      ),
    );
  };

  return [
    {
      method: 'GET',
      path: '/api/agent/access',
      access: 'account',
      answer({ account }) {
        // Employees may ask as well; for them `owner` below is their studio and not themselves.
        if (!isManager(account) && !account.studio) throw refused();
        return { owner: account.studio ?? account.username, manager: isManager(account) };
      },
    },
    {
      method: 'GET',
      path: '/api/agent/profile',
      access: 'account',
      answer({ account }) {
        if (!isManager(account) && !account.studio) throw refused();
        return {
          agent: {
            username: account.username,
            owner: account.studio ?? account.username,
            role: account.role,
            primaryAdmin: account.primaryAdmin === true,
            unlimited: account.primaryAdmin === true,
            balance: accounts.balanceOf(accounts.walletOf(account)),
          },
        };
      },
    },
    {
      method: 'GET',
      path: '/api/agent/customers',
      access: 'account',
      answer: call => ({ customers: employees(manager(call)).map(viewOf) }),
    },
    {
      method: 'GET',
      path: '/api/agent/usage',
      access: 'account',
      answer(call) {
        // Deleted employees stay in the report, so past days keep their sums.
        const all = everybody(manager(call));
        const date = call.query.get('date') || beijingDay(clock.now());
        const asked = call.query.get('employee');
        // Without an `employee` parameter the whole team is chosen. The check below therefore
        // fires only for a name that isn't in this team.
        const chosen = all.filter(account => !asked || account.username === asked);
        if (asked && !chosen.length) throw new Refusal(404, '员工账号不存在', { code: 'employee_not_found' });
        // A refund counts against the day of the charge that it returns.
        const entries = [...accounts.entries.values()];
        // Lets a refund find the charge it returns, and so the day it belongs to.
        const charges = new Map(entries.filter(entry => entry.kind === 'consume').map(entry => [entry.id, entry]));
        const rows = chosen.map(account => {
          const sums = { dayCharged: 0, dayRefunded: 0, totalUsed: 0 };
          for (const entry of entries) {
            if (entry.wallet !== account.username || (entry.kind !== 'consume' && entry.kind !== 'refund')) continue;
            // A refund whose charge can't be found still lowers `totalUsed`, but belongs to no
            // day.
            const charge = entry.refunds ? charges.get(entry.refunds) : entry;
            // Charges have negative units and refunds positive ones, so subtracting both gives the
            // net use: -30 and +10 make 30 - 10 = 20.
            sums.totalUsed -= entry.units;
            // Compares the day of the charge. A charge on the 1st that is refunded on the 3rd
            // lowers the use of the 1st and leaves the 3rd alone.
            if (!charge || beijingDay(charge.at) !== date) continue;
            if (entry.kind === 'consume') sums.dayCharged -= entry.units;
            else sums.dayRefunded += entry.units;
          }
          return {
            ...{ username: account.username, loginName: account.loginName, teamNote: account.teamNote ?? '' },
            ...(account.deletedAt ? { deletedAt: time(account.deletedAt) } : {}),
            dayCharged: amountOf(sums.dayCharged),
            dayRefunded: amountOf(sums.dayRefunded),
            dayUsed: amountOf(sums.dayCharged - sums.dayRefunded),
            totalUsed: amountOf(sums.totalUsed),
          };
        });
        // Adds up the chosen employees before paging, so the summary is the same on each page.
        const sum = (field: 'dayUsed' | 'totalUsed') => money(rows.reduce((total, row) => total + row[field], 0));
        return {
          date,
          employees: all.map(({ username, loginName, teamNote = '', deletedAt }) => ({
            ...{ username, loginName, teamNote },
            ...(deletedAt ? { deletedAt: time(deletedAt) } : {}),
          })),
          total: rows.length,
          pageSize: PAGE_SIZE,
          summary: { dayUsed: sum('dayUsed'), totalUsed: sum('totalUsed') },
          rows: pageOf(call, rows),
        };
      },
    },
    {
      method: 'GET',
      path: '/api/agent/videos',
      access: 'account',
      answer(call) {
        const { account } = call;
        if (!isManager(account) && !account.studio) throw refused();
        // An employee sees just their own videos; a manager sees their own and those of the team,
        // deleted members included.
        const team = isManager(account) ? [account, ...everybody(account)] : [account];
        // Serves twice: its keys decide whose tasks are visible, and its values are searched along
        // with the id and prompt.
        const notes = new Map(team.map(one => [one.username, one.teamNote ?? '']));
        // The filter is ignored for employees, whose list holds one person anyway.
        const asked = isManager(account) ? call.query.get('employee') : null;
        // An empty search keeps every task, as each string includes the empty one.
        const search = (call.query.get('q') ?? '').trim().toLowerCase();
        const found = [...tasks.tasks.values()]
          .filter(task => notes.has(task.username) && (!asked || task.username === asked) && !tasks.archived(task))
          .filter(task => [task.id, task.prompt, notes.get(task.username)!].some(part => part.toLowerCase().includes(search)))
          .sort((a, b) => b.createdAt - a.createdAt);
        // Folds the stages that aren't final into one status for the client.
        const statusOf = (stage: string) => (stage === 'succeeded' || stage === 'failed' ? stage : 'processing');
        return {
          total: found.length,
          pageSize: PAGE_SIZE,
          tasks: pageOf(call, found).map(task => {
            const status = statusOf(tasks.stageOf(task));
            // Sends a path without a host, with `/user/` replaced by `/agent/`. Unfinished and
            // failed tasks get an empty string.
            const videoUrl =
              status === 'succeeded' ? new URL(videoAddress(cloud, task)).pathname.replace('/user/', '/agent/') : '';
            const { id: taskId, username, prompt } = task;
            return { taskId, username, teamNote: notes.get(username), status, createdAt: time(task.createdAt), prompt, videoUrl };
          }),
        };
      },
    },
    {
      method: 'GET',
      path: '/api/agent/ledger',
      access: 'account',
      answer(call) {
        const owner = manager(call);
        // The owner's wallet comes from `walletOf`, whereas employees' wallets are named after
        // them.
        const team = new Set([accounts.walletOf(owner), ...everybody(owner).map(account => account.username)]);
        const rows = [...accounts.entries.values()]
          .filter(entry => team.has(entry.wallet))
          // An allocation has one entry in the team's wallet and one in the employee's: show only the team's. Allocations by the
          // super administrator have just the employee's entry.
          .filter(entry => owner.primaryAdmin || !entry.kind.startsWith('team_') || entry.wallet === accounts.walletOf(owner))
          .sort((a, b) => b.at - a.at);
        // Allocation rows take the employee's name from `about`, because the entry may sit in the
        // team's wallet. Other rows take it from the wallet, without the `team:` prefix.
        return {
          rows: pageOf(call, rows).map(entry => ({
            createdAt: time(entry.at),
            username: /^team_(?:allocate|reclaim)$/.test(entry.kind) ? entry.about : entry.wallet.replace(/^team:/, ''),
            ...{
              kind: entry.kind === 'recharge' ? 'team_fund' : entry.kind,
              amount: amountOf(entry.units),
              actor: entry.actor,
              note: entry.note,
            },
          })),
          total: rows.length,
          pageSize: PAGE_SIZE,
        };
      },
    },
    { method: 'POST', path: '/api/agent/employees', access: 'account', answer: call => ({ employee: viewOf(create(call)[0]!) }) },
    {
      method: 'POST',
      path: '/api/agent/employees/batch',
      access: 'account',
      answer: call => ({ employees: create(call).map(viewOf) }),
    },
    {
      method: 'PUT',
      path: '/api/agent/employees/{username}',
      access: 'account',
      answer(call) {
        const account = employee(call);
        // Asks for one character more than allowed, so that a note that is too long can be told
        // from one of exactly 500.
        const teamNote = text(call.body.teamNote, 501);
        if (teamNote.length > 500) throw new Refusal(400, '备注最多 500 字符', { code: 'invalid_input' });
        return { teamNote: accounts.accounts.patch(account.username, { teamNote }).teamNote };
      },
    },
    {
      method: 'DELETE',
      path: '/api/agent/employees/{username}',
      access: 'account',
      answer(call) {
        const account = employee(call);
        // A repeated deletion succeeds without reclaiming credits again or moving the time of
        // deletion.
        if (account.deletedAt) return { replayed: true, reclaimed: 0 };
        return state.together(() => {
          // Takes the remaining credits back while the account still counts as a member; the
          // amount goes into the reply.
          const reclaimed = accounts.leaveTeam(account);
          accounts.accounts.patch(account.username, { deletedAt: clock.now() });
          accounts.closeOthers(account.username);
          return { replayed: false, reclaimed };
        });
      },
    },
    {
      method: 'POST',
      path: '/api/agent/customers/{username}/credits',
      access: 'account',
      answer(call) {
        const owner = manager(call);
        const account = employee(call);
        if (account.deletedAt) throw new Refusal(404, '员工账号不存在', { code: 'employee_not_found' });
        const { mode } = call.body;
        const amount = Number(call.body.amount);
        // `Number.isInteger` also turns away the NaN that a missing or non-numeric amount gives.
        // Both 1 and 1000000 are accepted.
        if ((mode !== 'add' && mode !== 'deduct') || !Number.isInteger(amount) || amount < 1 || amount > 1_000_000)
          throw new Refusal(400, '请输入大于 0 且不超过 1000000 的整数余额', { code: 'invalid_amount' });
        const id = text(call.body.id, 101);
        return onceById(state, owner.username, id, call.body, () => {
          // The payer is whoever loses the credits: the team when adding, the employee when
          // deducting. The error code tells the client whose balance is short.
          const [payer, code] =
            mode === 'add'
              ? [accounts.walletOf(owner), 'team_balance_too_low']
              : [account.username, 'team_employee_balance_too_low'];
          // A freeze stops credits from leaving the team's wallet, but not from being taken back
          // into it.
          if (mode === 'add' && accounts.freezes.has(payer))
            throw new Refusal(403, '团队余额已冻结，暂不能分配，请联系客服', { code: 'balance_frozen' });
          // The primary administrator can add without covering the amount from a balance. A
          // deduction is limited by the employee's balance for everyone.
          if (!(mode === 'add' && owner.primaryAdmin) && accounts.balanceOf(payer) < amount)
            throw new Refusal(400, '余额不足', { code });
          // The sign gives the direction: deducting 200 passes -200.
          accounts.allocate(owner, account.username, id, mode === 'add' ? amount : -amount);
          return { credits: accounts.balanceOf(account.username), wallet: accounts.balanceOf(accounts.walletOf(owner)) };
        });
      },
    },
  ];
};
