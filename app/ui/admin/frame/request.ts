// The console's requests to the cloud. A read has a time limit and gets one more try, a write is never repeated.
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { tries } from '../../../rules/waits.ts';
import { RequestFailure, request as send, withUserMessage } from '../../kit/request.ts';
import { stored } from '../../kit/stored.ts';

export interface ConsoleRequestOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  json?: unknown;
  form?: FormData;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** The time limit of each attempt. By default, 15 s for a read and no limit for a write. */
  timeoutMs?: number;
  /** Called before a read is repeated. */
  onRetry?(attempt: number): void;
}

export const SESSION_PATH = '/auth/me';
const READ_LIMIT_MS = 15_000;
const MAX_REPLY_BYTES = 128 * 1024 * 1024;
const RETRY_PAUSE_MS = 350;
const TEMPORARY_STATUSES = [500, 502, 503, 504];
const KEPT_DIAGNOSTICS = 20;
/** Marks a successful reply that isn't JSON. */
const UNREADABLE = 'unreadable body';

const failedWith = (status: number) => `请求失败（HTTP ${status}）`;
const incomplete = () => new Failure('云端响应不完整，请重试。', { code: 'invalid_response' });

function isComplete(path: string, reply: unknown): boolean {
  if (!reply || Object.keys(reply).length === 0) return Array.isArray(reply);
  if (path !== SESSION_PATH) return true;
  const { authenticated, user } = objectOf(reply);
  const { username, role } = objectOf(user);
  return authenticated === false || (authenticated === true && Boolean(username && role));
}

async function attempt<T>(path: string, options: ConsoleRequestOptions, isRead: boolean): Promise<T> {
  const limitMs = options.timeoutMs ?? (isRead ? READ_LIMIT_MS : 0);
  let reply: unknown = {};
  try {
    reply = await send(path, {
      ...options,
      timeoutMs: limitMs > 0 ? limitMs : undefined,
      maxBytes: MAX_REPLY_BYTES,
      fallback: failedWith,
      unreadableText: status => (status < 300 ? UNREADABLE : failedWith(status)),
    });
  } catch (error) {
    if (options.signal?.aborted) throw options.signal.reason ?? error;
    if (error instanceof Failure && !(error instanceof RequestFailure) && error.code === 'ETIMEDOUT') {
      const text = isRead ? '云端响应超时，已自动重试。请稍后点击“重试”。' : '请求超时，尚未确认操作结果，请稍后核对或重试。';
      throw new Failure(text, { code: 'TIMEOUT' });
    }
    if (!(error instanceof RequestFailure && error.message === UNREADABLE)) throw withUserMessage(error);
  }
  if (isRead && !isComplete(path, reply)) throw incomplete();
  return (reply ?? {}) as T;
}

function diagnosis(error: unknown, signal?: AbortSignal): { status?: number; code: string } {
  if (error instanceof RequestFailure) return { status: error.status, code: 'HTTP_ERROR' };
  if (error instanceof Failure && error.code === 'TIMEOUT') return { code: 'TIMEOUT' };
  if (error instanceof Failure && error.code === 'invalid_response') return { status: 200, code: 'INVALID_RESPONSE' };
  return { code: signal?.aborted ? 'CANCELLED' : 'NETWORK_ERROR' };
}

/** Keeps times, statuses and codes, but never a name or a body. */
function keepDiagnostics(entry: object): void {
  const store = stored(storedKeys.adminDiagnostics);
  let earlier: unknown;
  try {
    earlier = JSON.parse(store.get());
  } catch {
    // Anything unreadable is replaced by a new list.
  }
  store.set(JSON.stringify([...(Array.isArray(earlier) ? earlier : []), entry].slice(-KEPT_DIAGNOSTICS)));
}

/** Throws a `RequestFailure` (`status`, `code`, `reply`) if the cloud refused. The texts of failures are written for the user. */
export function request<T = Record<string, unknown>>(path: string, options: ConsoleRequestOptions = {}): Promise<T> {
  const isRead = (options.method ?? 'GET') === 'GET';
  const again = (error: unknown) => {
    const isTemporary = !(error instanceof RequestFailure) || TEMPORARY_STATUSES.includes(error.status ?? 0);
    if (isTemporary) options.onRetry?.(1);
    return isTemporary;
  };
  return tries({ count: isRead ? 2 : 1, pauseMs: () => RETRY_PAUSE_MS, again, signal: options.signal }, async number => {
    const startedAt = Date.now();
    let outcome: object = { status: 200 };
    try {
      return await attempt<T>(path, options, isRead);
    } catch (error) {
      outcome = diagnosis(error, options.signal);
      throw error;
    } finally {
      if (path === SESSION_PATH)
        keepDiagnostics({ at: new Date().toISOString(), attempt: number, elapsedMs: Date.now() - startedAt, ...outcome });
    }
  });
}

export const statusOf = (error: unknown): number => (error instanceof RequestFailure ? (error.status ?? 0) : 0);

/** Returns true if it is unknown whether the cloud has done what the request asked for. */
export const isUnanswered = (error: unknown): boolean =>
  !(error instanceof Failure) || error.status === undefined || error.status === 408 || error.status >= 500;

/** Returns true if the cloud says that nobody is signed in, or that the user is no administrator. */
export const refusesSignIn = (error: unknown): boolean =>
  [401, 403].includes(statusOf(error)) || (error instanceof Error && /请先登录|只有管理员/.test(error.message));

export const withQuery = (path: string, query: Record<string, string | number>): string =>
  `${path}?${Object.entries(query)
    .map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
    .join('&')}`;
