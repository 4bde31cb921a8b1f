import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCloud, type SimulatedCloud } from '../../../../cloud/index.ts';
import { client } from '../../../../cloud/test-client.ts';
import { authState } from '../account/state.ts';
import { ApiKeys, parseQuota, userApiKeyOwner } from './keys.ts';

let cloud: SimulatedCloud;
let keys: ApiKeys;
const say = vi.fn();
const store = { texts: new Map<string, string>(), locked: false };
const keptUnder = (name: string) => JSON.parse(store.texts.get(name) ?? '{}');
/**
 * Without `apiAccessEnabled`, loading and creating would return at once, before any request.
 */
const signIn = (username: string) =>
  Object.assign(authState, { authenticated: true, user: { username, apiAccessEnabled: true } });

beforeEach(async () => {
  cloud = createCloud();
  const demo = await client(cloud, 'demo');
  vi.stubGlobal('fetch', (path: string, { method, body }: RequestInit) => demo.fetch(path, { method, body }));
  vi.stubGlobal('DaveduProtectedText', {
    read: async (name: string) => (store.locked ? Promise.reject(new Error('locked')) : (store.texts.get(name) ?? '')),
    // Writing works even while the store is locked. A save that ignored the failed read would
    // therefore replace the old text, and the first test would notice.
    write: async (name: string, text: string) => Boolean(store.texts.set(name, text)),
  });
  Object.assign(store, { texts: new Map(), locked: false });
  say.mockClear();
  signIn('demo');
  keys = new ApiKeys({ say, changed() {} });
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await cloud.close();
});

test('stored values that can’t be read yet are kept, and are merged with newer ones later', async () => {
  const name = userApiKeyOwner();
  store.texts.set(name, '{"old":"first"}');
  store.locked = true;
  await keys.loadApiKeyStatus();
  await keys.createApiKeyForUser();
  expect(say).toHaveBeenLastCalledWith('API Key 已创建，但本设备保存失败，请立即复制保存', true);
  expect(keptUnder(name)).toEqual({ old: 'first' });

  store.locked = false;
  await keys.loadApiKeyStatus();
  // The new value was held only in memory until this load, whose closing save reads the store
  // first and then writes both values.
  const { id = '', value } = keys.state.revealed ?? {};
  expect(keptUnder(name)).toEqual({ old: 'first', [id]: value });
});

test('values that an older version stored without protection move into the protected store', async () => {
  const name = userApiKeyOwner();
  localStorage.setItem(name, '{"old":"first"}');
  await keys.loadApiKeyStatus();
  expect([keptUnder(name), localStorage.getItem(name)]).toEqual([{ old: 'first' }, null]);
});

test('a key that arrives after a change of account is stored for the account that created it, and not shown', async () => {
  const name = userApiKeyOwner();
  // Not awaited: the call runs up to its request and has by then captured the state of "demo", so
  // the switch below happens while the answer is pending.
  const created = keys.createApiKeyForUser();
  signIn('other');
  keys.syncUserApiKeyOwner();
  await created;
  expect([Object.keys(keptUnder(name)).length, keptUnder(userApiKeyOwner())]).toEqual([1, {}]);
  expect([keys.state.revealed, keys.state.keys, say.mock.calls]).toEqual([null, [], []]);
});

// The attempts are functions because this table is built before `beforeEach` has assigned `keys`.
test.each([
  ['creation', 'POST', () => keys.createApiKeyForUser()],
  ['change', 'PUT', () => keys.updateApiKeyForUser('any', { enabled: false })],
])('after a failed %s that interrupts the reading of the list, the list is read again', async (_, method, attempt) => {
  await keys.createApiKeyForUser();
  // A new object starts with an empty list, so the one key expected below can only come from a
  // read.
  keys = new ApiKeys({ say, changed() {} });
  const reading = keys.loadApiKeyStatus();
  // Only the attempt's method is refused. The attempt has raised `requestId`, so the first list is
  // dropped, and `reading` ends through the second read.
  cloud.arm('refuse', { match: { method } });
  await Promise.all([reading, attempt()]);
  expect(say).toHaveBeenLastCalledWith(expect.any(String), true);
  expect(keys.state).toMatchObject({ keys: [{}], total: 1, loaded: true, reading: false, creating: false });
});

test('a limit is a plain number with at most six decimals, or empty', () => {
  // Null stands for no limit, so invalid text must give undefined instead. "1e3" fails although
  // `Number` would accept it, and 1000000000.5 has a valid form but exceeds the maximum.
  expect(['0', ' 1.5 ', '1000000000', ''].map(parseQuota)).toEqual([0, 1.5, 1_000_000_000, null]);
  for (const text of ['1.1234567', '-1', '1e3', '1,000', '1000000000.5']) expect(parseQuota(text)).toBeUndefined();
});
