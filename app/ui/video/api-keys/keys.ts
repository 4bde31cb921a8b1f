// The account's keys for the public API. If another account has signed in by the time an answer arrives, the page shows nothing
// of that answer.
import { messageOf } from '../../../rules/failure.ts';
import { isObject, type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { capture } from '../../kit/scope.ts';
import { authRequest } from '../account/request.ts';
import { apiAccessAllowed, signedInName } from '../account/state.ts';
import { localServerUrl } from '../configuration.ts';
import { writeClipboard } from '../status-line.ts';
import { KeptKeyValues } from './kept-values.ts';

export interface ApiKey {
  id: string;
  name: string;
  enabled: boolean;
  prefix: string;
  createdAt: unknown;
  lastUsedAt: unknown;
  /** Null if the key has no limit. */
  quotaLimit: number | null;
  quotaUsed: number;
  quotaRemaining: number | null;
  quotaRevision: unknown;
}

type KeyChange = { name: string } | { enabled: boolean } | { quotaLimit: number | null; quotaRevision: unknown };

const KEYS_PATH = '/api/user/api-key';
const MAX_QUOTA = 1_000_000_000;

const amountOf = (value: unknown): number | null => (value === null || value === undefined ? null : Number(value));

const keyOf = (record: JsonObject): ApiKey => ({
  id: stringOf(record.id),
  name: stringOf(record.name),
  enabled: record.enabled === true,
  prefix: stringOf(record.prefix),
  createdAt: record.createdAt,
  lastUsedAt: record.lastUsedAt,
  quotaLimit: amountOf(record.quotaLimit),
  quotaUsed: amountOf(record.quotaUsed) ?? 0,
  quotaRemaining: amountOf(record.quotaRemaining),
  quotaRevision: record.quotaRevision,
});

function recordsIn({ apiKeys, apiKey }: JsonObject): JsonObject[] {
  if (Array.isArray(apiKeys)) return apiKeys.map(objectOf);
  return isObject(apiKey) && apiKey.configured === true ? [apiKey] : [];
}

/** Reads a typed limit: null means no limit, undefined means that the text isn't valid. */
export function parseQuota(typed: string): number | null | undefined {
  const text = typed.trim();
  if (!text) return null;
  return /^\d+(?:\.\d{1,6})?$/.test(text) && Number(text) <= MAX_QUOTA ? Number(text) : undefined;
}

/** The storage name of the keys' values: one for each service and account, empty while nobody is signed in. */
export function userApiKeyOwner(): string {
  const user = signedInName();
  return user ? storedKeys.userApiKeys(new URL(localServerUrl('/'), location.href).origin, user) : '';
}

const stateOf = (owner: string) => ({
  owner,
  keys: [] as ApiKey[],
  total: 0,
  nextCursor: null as string | null,
  creating: false,
  values: new KeptKeyValues(owner),
  quotaSupported: false,
  /**
   * Goes up with every read, creation and change. A list that was requested with an earlier number is out of date and is dropped,
   * so creations and changes read the list again at the end, even if they have failed.
   */
  requestId: 0,
  loaded: false,
  reading: false,
  readFailure: '',
  /** The name that is typed for the next key. */
  newName: '',
  /** The key that was created last in this page. */
  revealed: null as { id: string; value: string } | null,
  /** Keys that are being changed or deleted. */
  busy: new Set<string>(),
});

interface ApiKeysOptions {
  say(text: string, error?: boolean): void;
  changed(): void;
}

export class ApiKeys {
  /** Each account gets a new object, so that running work notices when another account has signed in. */
  state = stateOf('');

  constructor(private readonly options: ApiKeysOptions) {}

  syncUserApiKeyOwner(): string {
    const owner = userApiKeyOwner();
    if (owner === this.state.owner) return owner;
    this.state = stateOf(owner);
    if (owner) void this.state.values.load().then(this.options.changed);
    this.options.changed();
    return owner;
  }

  /** The state of the signed-in account, and a scope that tells after a wait whether it is still signed in. */
  private begin() {
    this.syncUserApiKeyOwner();
    return { state: this.state, scope: capture(userApiKeyOwner, () => this.state) };
  }

  private set(fields: Partial<ApiKeys['state']>): void {
    Object.assign(this.state, fields);
    this.options.changed();
  }

  setNewName(newName: string): void {
    this.set({ newName });
  }

  async saveUserApiKeyValues(): Promise<boolean> {
    const { owner, values } = this.state;
    return owner !== '' && owner === userApiKeyOwner() && values.save();
  }

  async loadApiKeyStatus({ append = false } = {}): Promise<void> {
    if (!apiAccessAllowed()) return;
    const { state, scope } = this.begin();
    const requestId = ++state.requestId;
    const current = () => scope.current() && state.requestId === requestId;
    this.set({ reading: true, readFailure: '' });
    try {
      const reply = await authRequest(
        append && state.nextCursor ? `${KEYS_PATH}?cursor=${encodeURIComponent(state.nextCursor)}` : KEYS_PATH,
      );
      if (!current()) return;
      const records = recordsIn(reply);
      for (const { id, key } of records) state.values.set(stringOf(id), stringOf(key));
      const page = records.map(keyOf);
      const earlier = append ? state.keys.filter(key => !page.some(({ id }) => id === key.id)) : [];
      const keys = [...earlier, ...page];
      this.set({
        keys,
        total: Number(reply.total ?? keys.length),
        nextCursor: (reply.hasMore === true && stringOf(reply.nextCursor)) || null,
        quotaSupported: objectOf(reply.capabilities).keyQuota === true,
        loaded: true,
        reading: false,
      });
      await this.saveUserApiKeyValues();
      this.options.changed();
    } catch (error) {
      if (current()) this.set({ reading: false, readFailure: messageOf(error, 'API Key 状态读取失败') });
    }
  }

  async createApiKeyForUser(): Promise<void> {
    const { state, scope } = this.begin();
    if (!apiAccessAllowed() || state.creating) return;
    this.set({ creating: true, requestId: state.requestId + 1 });
    try {
      const reply = await authRequest(KEYS_PATH, { method: 'POST', body: JSON.stringify({ name: state.newName.trim() }) });
      const key = keyOf(objectOf(reply.apiKey));
      const value = stringOf(objectOf(reply.apiKey).key);
      // Store the value even if another account has signed in by now: the cloud never gives it again.
      state.values.set(key.id, value);
      const kept = (await state.values.save()) && state.values.get(key.id) !== '';
      if (!scope.current()) return;
      if (key.id) this.set({ total: state.total + 1, keys: [key, ...state.keys.filter(({ id }) => id !== key.id)] });
      this.set({ revealed: value ? { id: key.id, value } : null, newName: '' });
      if (kept) this.options.say('API Key 已创建并保存在本设备，之后可随时复制');
      else this.options.say('API Key 已创建，但本设备保存失败，请立即复制保存', true);
    } catch (error) {
      if (scope.current()) this.options.say(messageOf(error, 'API Key 创建失败'), true);
    }
    if (scope.current()) await this.loadApiKeyStatus();
    if (scope.current()) this.set({ creating: false });
  }

  /** Changes or deletes one key. After a success, `done` is called. */
  private async send(id: string, change: KeyChange | null, texts: [done: string, failed: string], done?: () => Promise<unknown>) {
    const { state, scope } = this.begin();
    if (!state.owner || state.busy.has(id)) return;
    state.busy.add(id);
    this.set({ requestId: state.requestId + 1 });
    try {
      const options = change ? { method: 'PUT', body: JSON.stringify(change) } : { method: 'DELETE' };
      const reply = await authRequest(`${KEYS_PATH}/${encodeURIComponent(id)}`, options);
      if (scope.current()) await done?.();
      if (scope.current()) this.options.say(stringOf(reply.message) || texts[0]);
    } catch (error) {
      if (scope.current()) this.options.say(messageOf(error, texts[1]), true);
    }
    if (scope.current()) await this.loadApiKeyStatus();
    state.busy.delete(id);
    this.options.changed();
  }

  updateApiKeyForUser(id: string, change: KeyChange): Promise<void> {
    return this.send(id, change, ['API Key 已更新', 'API Key 更新失败']);
  }

  async deleteApiKeyForUser({ id, name }: ApiKey): Promise<void> {
    const { state, scope } = this.begin();
    const agreed = await window.siteConfirm?.(`确定删除“${name || '这个 API Key'}”？使用该 Key 的程序会立即无法调用。`);
    if (!agreed || !scope.current()) return;
    await this.send(id, null, ['API Key 已删除', 'API Key 删除失败'], () => {
      state.values.delete(id);
      const revealed = state.revealed?.id === id ? null : state.revealed;
      this.set({ keys: state.keys.filter(key => key.id !== id), total: Math.max(0, state.total - 1), revealed });
      return this.saveUserApiKeyValues();
    });
  }

  async rename({ id, name }: ApiKey): Promise<void> {
    const { scope } = this.begin();
    const typed = await window.sitePrompt?.('修改 Key 名称', name, { maxLength: 40 });
    if (typeof typed !== 'string' || !scope.current()) return;
    if (!typed.trim()) return this.options.say('Key 名称不能为空', true);
    await this.updateApiKeyForUser(id, { name: typed.trim() });
  }

  async limit({ id, name, quotaLimit: limit, quotaUsed, quotaRevision }: ApiKey): Promise<void> {
    const { scope } = this.begin();
    const typed = await window.sitePrompt?.(`设置“${name || '未命名 Key'}”的额度`, String(limit ?? ''), {
      confirmText: '保存额度',
      maxLength: 24,
      inputLabel: '累计额度（留空不限额）',
      inputMode: 'decimal',
      description: `设置累计消费上限，留空表示不限额，0 表示不允许新增付费调用。已用 ${quotaUsed}，提高上限不会重置已用额度。`,
      note: '单位与账号余额相同，实际调用仍需账号余额充足。统计从额度功能启用后开始，不含此前调用；失败退款会恢复额度。',
    });
    if (typeof typed !== 'string' || !scope.current()) return;
    const quotaLimit = parseQuota(typed);
    if (quotaLimit === undefined) return this.options.say('请输入 0 到 1000000000 的额度，最多六位小数；不限额请留空', true);
    await this.updateApiKeyForUser(id, { quotaLimit, quotaRevision });
  }

  async copyUserApiKey(value: string): Promise<void> {
    if (!this.state.owner || this.state.owner !== userApiKeyOwner()) return;
    if (!value) return this.options.say('此设备未保存该 Key 的完整值，请创建新 Key', true);
    const copied = await writeClipboard(value, 'API Key 已复制', '复制失败，请手动复制');
    this.options.say(copied ? 'API Key 已复制' : '复制失败，请手动选择密钥复制', !copied);
  }
}
