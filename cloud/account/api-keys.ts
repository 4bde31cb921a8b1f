/*
 * Lets an account list, create, change and delete its own API keys, and tells whether it may use
 * the API at all. The routes that touch keys pass through allowed, which refuses accounts without
 * API access, and those that name one key go through own, which also checks the owner. Keys live
 * in the api-keys table as hashes, and viewOf turns a stored row into the answer.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { API_KEY_PREFIX } from '../../app/rules/brand.ts';
import { parseMoney } from '../../app/rules/prices.ts';
import { type Call, type Json, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { quotaOf } from '../public-api/keys.ts';

export interface ApiKey {
  id: string;
  username: string;
  name: string;
  enabled: boolean;
  prefix: string;
  /** The key itself is shown once and never kept. */
  hash: string;
  createdAt: number;
  lastUsedAt?: number;
  quotaLimit: number | null;
  quotaUsed: number;
  quotaRevision: number;
}

const PAGE_SIZE = 20;

/**
 * The hash is taken out before the rest is spread, so it never reaches an answer. The username
 * goes back in just for quotaOf, whose result is spread last and overrides stored fields of the
 * same name.
 */
const viewOf = (cloud: Cloud, { username, hash, createdAt, lastUsedAt, ...key }: ApiKey): Json => ({
  ...key,
  createdAt: new Date(createdAt).toISOString(),
  ...(lastUsedAt ? { lastUsedAt: new Date(lastUsedAt).toISOString() } : {}),
  ...quotaOf(cloud, { ...key, username }),
});

export const apiKeyRoutes = (cloud: Cloud): Route[] => {
  const keys = cloud.state.table<ApiKey>('api-keys');
  const allowed = (call: Call) => {
    if (!call.account.apiAccess && call.account.role !== 'admin')
      throw new Refusal(403, '当前账号未开通 API 权限', { code: 'api_access_required' });
    return call.account.username;
  };
  const own = (call: Call): ApiKey => {
    const key = keys.get(call.params.id!);
    // A missing key gives undefined here, which differs from any username, so unknown keys and
    // other people's keys get the same 404. An account without access gets its 403 first, because
    // allowed throws during the comparison.
    if (key?.username !== allowed(call)) throw new Refusal(404, 'API Key 不存在', { code: 'key_not_found' });
    return key;
  };

  return [
    {
      method: 'GET',
      path: '/api/user/api-access',
      access: 'account',
      answer: ({ account }) => ({ enabled: account.apiAccess || account.role === 'admin' }),
    },
    {
      method: 'GET',
      path: '/api/user/api-key',
      access: 'account',
      answer(call) {
        const username = allowed(call);
        // Newest first. Keys created in the same millisecond are ordered by id, so the order stays
        // fixed between requests, as the cursor needs.
        const all = [...keys.values()]
          .filter(key => key.username === username)
          .sort((a, b) => b.createdAt - a.createdAt || (a.id < b.id ? 1 : -1));
        const cursor = call.query.get('cursor');
        // The cursor is the id of the last key already shown. If that key is gone, findIndex gives
        // -1 and the list starts again at 0.
        const from = cursor ? all.findIndex(key => key.id === cursor) + 1 : 0;
        const page = all.slice(from, from + PAGE_SIZE);
        // With 45 keys, the second page starts at 20 and holds 20, and 40 < 45 means more. The
        // third holds 5 and ends the list.
        const hasMore = from + page.length < all.length;
        return {
          apiKeys: page.map(key => viewOf(cloud, key)),
          total: all.length,
          hasMore,
          nextCursor: hasMore ? page.at(-1)!.id : null,
          capabilities: { keyQuota: true },
        };
      },
    },
    {
      method: 'POST',
      path: '/api/user/api-key',
      access: 'account',
      answer(call) {
        const username = allowed(call);
        const value = `${API_KEY_PREFIX}${randomBytes(24).toString('base64url')}`;
        const id = randomUUID();
        const key = keys.set(id, {
          ...{
            id,
            username,
            name: text(call.body.name, 80),
            enabled: true,
            prefix: `${value.slice(0, API_KEY_PREFIX.length + 6)}…`,
          },
          ...{ hash: createHash('sha256').update(value).digest('hex'), createdAt: cloud.clock.now() },
          ...{ quotaLimit: null, quotaUsed: 0, quotaRevision: 1 },
        });
        return { apiKey: { ...viewOf(cloud, key), key: value } };
      },
    },
    {
      method: 'PUT',
      path: '/api/user/api-key/{id}',
      access: 'account',
      answer(call) {
        const key = own(call);
        const { name, enabled, quotaLimit, quotaRevision } = call.body;
        if (typeof name === 'string') keys.patch(key.id, { name: text(name, 80) });
        else if (typeof enabled === 'boolean') keys.patch(key.id, { enabled });
        else if (quotaLimit !== undefined) {
          // Of two pages that both read revision 3, the first to save makes it 4 and the second is
          // refused, so it can't overwrite a limit it hasn't seen.
          if (quotaRevision !== key.quotaRevision)
            throw new Refusal(409, '额度已在其他页面更新，请刷新后重试', { code: 'revision_conflict' });
          const limit =
            quotaLimit === null || quotaLimit === 0 ? quotaLimit : parseMoney(String(quotaLimit), { max: 1_000_000_000 });
          // Null is a valid input but also what parseMoney gives for a bad amount, so the input
          // has to be looked at too.
          if (quotaLimit !== null && limit === null) throw new Refusal(400, '额度格式错误', { code: 'invalid_quota' });
          keys.patch(key.id, { quotaLimit: limit, quotaRevision: key.quotaRevision + 1 });
        } else throw new Refusal(400, '没有可保存的修改', { code: 'invalid_input' });
        return { message: 'API Key 已更新' };
      },
    },
    {
      method: 'DELETE',
      path: '/api/user/api-key/{id}',
      access: 'account',
      answer(call) {
        keys.delete(own(call).id);
        return { message: 'API Key 已删除' };
      },
    },
  ];
};
