// How the administration console names, filters and sorts accounts.
import type { ConsoleData } from '../frame/data.ts';
import type { UserAccount } from '../frame/records.ts';

const SCOPED_NAME = /^subsite:([A-Za-z0-9-]{16,64}):(.+)$/s;

export function adminAccountIdentity(user: Partial<UserAccount>): { name: string; customer: boolean; site: string } {
  const raw = user.loginName || user.username || '';
  const scoped = SCOPED_NAME.exec(raw);
  const siteId = user.subsiteId || scoped?.[1] || SCOPED_NAME.exec(user.username ?? '')?.[1];
  return { name: scoped?.[2] || raw || '—', customer: Boolean(user.subsiteCustomer || siteId), site: user.subsiteName ?? '' };
}

export function adminAccountName(user: Partial<UserAccount>): string {
  const { name, customer, site } = adminAccountIdentity(user);
  return customer ? `${name} · ${site || '子站客户'}` : name;
}

/** Returns the account's name, even if the account isn't in the list. */
export const nameIn = (data: ConsoleData, username: string): string => adminAccountName(data.user(username) ?? { username });

export const STATUS_LABELS = { active: '正常', blocked: '已拉黑', pending: '历史未审核（非停用）', unknown: '未知' };

export function adminUserStatus(user: UserAccount): keyof typeof STATUS_LABELS {
  if (user.blocked) return 'blocked';
  if (user.role === 'admin' || user.role === 'studio' || user.approved === true || user.approved === 1) return 'active';
  return user.approved === false || user.approved === 0 ? 'pending' : 'unknown';
}

function accountType(user: UserAccount): string {
  if (adminAccountIdentity(user).customer) return 'subsite';
  return user.role === 'user' && user.agentUsername ? 'employee' : (user.role ?? '');
}

/** Returns the account's balance. For a studio, this is the balance of its team's wallet. */
export const balanceOf = (user: UserAccount): number | undefined => (user.role === 'studio' ? user.agentBalance : user.credits);

export const hasApiAccess = (user: UserAccount): boolean => user.apiAccessEnabled === true || user.apiAccessEnabled === 1;

export interface UserFilters {
  search: string;
  type: string;
  /** The studio whose employees are wanted. */
  team: string;
  status: string;
}

/**
 * Returns the matching accounts: administrators last, the others with the highest balance first. Among equal balances, the
 * account whose whole name was searched for comes first.
 */
export function findUsers(users: readonly UserAccount[], { search, type, team, status }: UserFilters): UserAccount[] {
  const query = search.trim().toLowerCase();
  const matches: { user: UserAccount; admin: number; balance: number; exact: number }[] = [];
  for (const user of users) {
    if ((type && accountType(user) !== type) || (status && adminUserStatus(user) !== status)) continue;
    if (team && (accountType(user) !== 'employee' || user.agentUsername !== team)) continue;
    let exact = 0;
    if (query) {
      const { name, site } = adminAccountIdentity(user);
      const names = [user.username, user.loginName, name].map(text => text?.toLowerCase());
      if (![...names, user.email?.toLowerCase(), site.toLowerCase()].some(text => text?.includes(query))) continue;
      exact = Number(names.includes(query));
    }
    const balance = Number.parseFloat(String(balanceOf(user)));
    matches.push({
      user,
      admin: Number(user.role === 'admin'),
      balance: Number.isFinite(balance) ? balance : -Number.MAX_VALUE,
      exact,
    });
  }
  return matches.sort((a, b) => a.admin - b.admin || b.balance - a.balance || b.exact - a.exact).map(match => match.user);
}

/** The choices of the filter for a studio's employees: all studios, other owners of employees, and the studio chosen now. */
export function ownerOptions(users: readonly UserAccount[], chosen: string): { value: string; label: string }[] {
  const owners = new Map<string, string>();
  for (const user of users) if (user.role === 'studio') owners.set(user.username, user.loginName || user.username);
  for (const name of [...users.map(user => user.agentUsername), chosen]) if (name && !owners.has(name)) owners.set(name, name);
  return [...owners].map(([value, label]) => ({ value, label }));
}

export const userPath = (username: string, action = ''): string =>
  `/api/admin/users/${encodeURIComponent(username)}${action && `/${action}`}`;
