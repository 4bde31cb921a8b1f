// The quick start's requests to the cloud. None of them creates or costs anything, and a pasted key isn't kept.
import { Failure } from '../../rules/failure.ts';
import { objectOf, stringOf } from '../../rules/records.ts';
import { isOffline, messageInReply, RequestFailure, request } from '../kit/request.ts';
import { type CatalogEntry, catalogModels } from './examples.ts';

/**
 * Statuses with a wording of their own; withKey gives any other status a general message that
 * includes its number.
 */
const KEY_REFUSALS: Record<number, string> = { 401: 'Key 无效、已停用或账号未获审核', 429: '请求过于频繁，请稍后检查' };

export async function signedInAccount(): Promise<string> {
  const session = await request<{ authenticated?: boolean; user?: { username?: string } }>('/auth/me', {
    timeoutMs: 15_000,
  }).catch(error => {
    // Swallowing a plain refusal such as 401 leaves session undefined, so the check below reports
    // an expired sign-in. Anything else is rethrown with its own text, or a server that is down
    // would look like a lost session.
    if (isOffline(error) || !(error instanceof RequestFailure)) throw error;
  });
  if (session?.authenticated !== true || !session.user?.username) throw new Failure('登录已失效，请重新打开 API 管理');
  return session.user.username;
}

export async function readCatalog(owner: string): Promise<CatalogEntry[]> {
  const { data } = await request('/api/derodo/pricing?public_api=1', {
    owner,
    timeoutMs: 20_000,
    // Passes on the reply's own message for this one code only. Other replies yield an empty
    // string here.
    message: reply => (objectOf(reply).code === 'desktop_network_error' ? messageInReply(reply) : ''),
    fallback: status => `模型读取失败（HTTP ${status}），请重试`,
  });
  if (!Array.isArray(data)) throw new Failure('模型列表格式异常，请稍后重试');
  return catalogModels(data);
}

/**
 * Sends the pasted key with plain fetch. Cookies are omitted so that the browser's session can't
 * answer in place of the key, and no-store keeps the reply out of the HTTP cache. A redirect or
 * the 15-second limit makes fetch reject, which isUnanswered recognises.
 */
async function withKey(path: string, key: string): Promise<Record<string, unknown>> {
  const reply = await fetch(path, {
    headers: { Authorization: `Bearer ${key}` },
    credentials: 'omit',
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.timeout(15_000),
  });
  if (!reply.ok) {
    // An error body that isn't JSON becomes null, so the parse error can't hide the message chosen
    // by status.
    const { code } = objectOf(await reply.json().catch(() => null));
    throw new Failure(KEY_REFUSALS[reply.status] ?? `检查失败（HTTP ${reply.status}）`, { code: stringOf(code) });
  }
  return reply.json();
}

/** Reads the signed-in account before and after the check, because another account may have signed in. */
export async function testKey(key: string, page: { owner: string; model(): string }): Promise<string> {
  const account = await signedInAccount();
  // An empty owner skips this comparison, and the account read just before is then the one
  // checked.
  if (page.owner && page.owner !== account) throw new Failure('账号已切换，请重新读取模型');
  const { username, unlimited, credits } = await withKey('/v1/balance', key);
  const { data } = await withKey('/v1/models', key);
  if (username !== account) throw new Failure('该 Key 不属于当前登录账号，请核对');
  if (!Array.isArray(data)) throw new Failure('模型列表格式异常');
  if ((await signedInAccount()) !== account) throw new Failure('账号已切换，请重新打开 API 管理');
  // Number.isFinite doesn't convert, so a balance sent as null or as a string counts as not
  // returned.
  const known = Number.isFinite(credits) ? credits : '未返回';
  // The model is read after the requests, so the warning concerns what is selected now. With no
  // selection there is no warning.
  const withdrawn = page.model() && !data.some(model => model?.id === page.model());
  return `地址与 Key 检查通过；可用模型 ${data.length} 个；余额 ${unlimited ? '无限' : known}。${withdrawn ? '当前选定模型已不可用，请刷新列表。' : ''}未提交生成、未扣费。`;
}

/**
 * Tells a request that got no answer from one that was refused. Fetch rejects with a TypeError for
 * network trouble or a forbidden redirect, and with a DOMException when the timeout signal fires.
 */
export const isUnanswered = (error: unknown): boolean =>
  isOffline(error) ||
  error instanceof TypeError ||
  error instanceof DOMException ||
  (error instanceof Failure && error.code === 'ETIMEDOUT');
