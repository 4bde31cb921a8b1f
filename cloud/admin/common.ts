// Functions that the administration's routes share.
import { parseMoney } from '../../app/rules/prices.ts';
import type { Account } from '../account/accounts.ts';
import { type Call, type Json, Refusal } from '../core/http.ts';
import { onceById } from '../core/operations.ts';
import type { Cloud } from '../index.ts';

export const iso = (ms: number): string => new Date(ms).toISOString();

export const invalid = (error: string, code = 'invalid_input'): Refusal => new Refusal(400, error, { code });

export function requireSuper(call: Call): void {
  if (!call.account.primaryAdmin) throw new Refusal(403, '此操作仅限超级管理员', { code: 'forbidden' });
}

export function accountNamed(cloud: Cloud, username = ''): Account {
  const account = cloud.accounts.get(username);
  if (!account) throw new Refusal(404, '用户不存在', { code: 'user_not_found' });
  return account;
}

/** The account whose wallet this is. */
export const ownerOf = (wallet: string): string => wallet.replace(/^team:/, '');

/** Both names of an account, even of a deleted one. */
export const namesOf = (cloud: Cloud, username: string) => ({
  username,
  loginName: cloud.accounts.accounts.get(username)?.loginName ?? username,
});

/** A number above 0 with at most six decimals. */
export function amountIn(value: unknown, max = 1_000_000): number {
  const amount = typeof value === 'number' ? parseMoney(String(value), { max }) : null;
  if (amount === null) throw invalid('数量无效，须大于 0 且最多六位小数', 'invalid_amount');
  return amount;
}

/** Returns a function that tells whether one of its texts contains the request's search text. */
export function searchOf(call: Call): (...texts: (string | undefined)[]) => boolean {
  const wanted = (call.query.get('q') ?? '').trim().toLowerCase();
  return (...texts) => !wanted || texts.some(text => text?.toLowerCase().includes(wanted));
}

/** Returns the requested page of the list, or the last page if the list has fewer. */
export function pageOf<Row>(call: Call, all: readonly Row[], pageSize: number) {
  const pages = Math.max(1, Math.ceil(all.length / pageSize));
  const page = Math.min(pages, Math.max(1, Math.floor(Number(call.query.get('page'))) || 1));
  return { rows: all.slice((page - 1) * pageSize, page * pageSize), total: all.length, page, pages, pageSize };
}

/** No account can have this name. */
const ALL_ADMINISTRATORS = '*administrators';

/**
 * Runs the request's operation only once, even if the user repeats it after signing in as another administrator. The path counts
 * as part of the request, because it may name the account to change. The same id with another path is a conflict.
 */
export function once(cloud: Cloud, call: Call, work: (id: string) => Json, asked: Json = call.body): Json {
  const id = typeof call.body.id === 'string' ? call.body.id : '';
  const result = onceById(cloud.state, ALL_ADMINISTRATORS, id, { path: call.url.pathname, ...asked }, () =>
    work(`${call.account.username}:${id}`),
  );
  if (result.replayed) call.log.replayOf = id;
  else call.log.created = id;
  return result;
}
