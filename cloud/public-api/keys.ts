// Finds the account of a public API key, limits the account's requests per minute, and adds up the key's used quota.
import { createHash } from 'node:crypto';
import { money } from '../../app/rules/prices.ts';
import { API_LIMITS, UPLOAD_ERRORS } from '../../app/rules/public-api.ts';
import type { Account } from '../account/accounts.ts';
import type { ApiKey } from '../account/api-keys.ts';
import { type Call, type Json, Refusal } from '../core/http.ts';
import type { Cloud } from '../index.ts';

const MINUTE = 60_000;

export const standardError = (code: keyof typeof UPLOAD_ERRORS, more: Json = {}) =>
  new Refusal(UPLOAD_ERRORS[code].status, UPLOAD_ERRORS[code].message, { code, ...more });

export interface Caller {
  account: Account;
  key: ApiKey;
}

/** The used quota is added up from the key's tasks, because refunds give quota back. */
export function quotaOf({ tasks }: Pick<Cloud, 'tasks'>, key: Pick<ApiKey, 'id' | 'username' | 'quotaUsed' | 'quotaLimit'>) {
  // The sum starts from the key's stored `quotaUsed`. With 5 stored and tasks of 3 and 2, the
  // second refunded, 8 are used; a limit of 10 leaves 2. If the limit is below the used amount,
  // the remainder is 0, not negative.
  const paid = tasks.of(key.username).filter(task => task.apiKeyId === key.id && task.refundedAt === undefined);
  const quotaUsed = money(paid.reduce((sum, task) => sum + task.amount, key.quotaUsed));
  return { quotaUsed, quotaRemaining: key.quotaLimit === null ? null : Math.max(0, money(key.quotaLimit - quotaUsed)) };
}

export function createCallers({ state, accounts, clock }: Cloud): (call: Call) => Caller {
  const keys = state.table<ApiKey>('api-keys');
  // Request times by account and kind, oldest first. They are kept in memory, so a new set of
  // callers starts with no counts.
  const recent = new Map<string, number[]>();

  function count(username: string, method: string): void {
    // All keys of an account share its two counts, and POST requests don't use up the count for
    // reading.
    const name = `${method === 'POST' ? 'write' : 'read'}:${username}`;
    const now = clock.now();
    const times = (recent.get(name) ?? []).filter(time => time > now - MINUTE);
    if (times.length >= API_LIMITS.perMinute) {
      // The wait lasts until the oldest request leaves the window: one made at 10,000 ms, seen at
      // 45,500 ms, gives 24.5 s, rounded up to 25. A refused request isn't recorded, so it doesn't
      // lengthen the wait.
      throw standardError('rate_limit_exceeded', { retry_after: Math.ceil((times[0]! + MINUTE - now) / 1000) });
    }
    recent.set(name, [...times, now]);
  }

  return ({ request, log }) => {
    const secret = /^Bearer (\S+)$/i.exec(request.headers.get('authorization') ?? '')?.[1] ?? '';
    const hash = createHash('sha256').update(secret).digest('hex');
    const key = [...keys.values()].find(one => one.hash === hash && one.enabled);
    const account = key && accounts.get(key.username);
    // An unknown key, a disabled key and a blocked account get the same error, so the answer
    // doesn't tell them apart.
    if (!key || !account || account.blocked) throw standardError('invalid_api_key');
    // Set before counting, so that a request over the limit is still logged with its account.
    log.account = account.username;
    count(account.username, request.method);
    return { account, key: keys.patch(key.id, { lastUsedAt: clock.now() }) };
  };
}
