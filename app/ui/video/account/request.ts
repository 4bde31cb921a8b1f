// Sends requests about the account and its task records to the cloud, and turns errors into messages for the user. Orders and
// uploads go through `../request.ts`. Only reads of the task history are retried automatically: they change nothing, and the
// list waits for them.
import { customerErrorMessage } from '../../../rules/notice.ts';
import { objectOf } from '../../../rules/records.ts';
import { RequestFailure, request } from '../../kit/request.ts';

export const AUTH_REQUEST_TIMEOUT_MS = 30_000;
export const AUTH_MUTATION_TIMEOUT_MS = 60_000;

interface AuthRequestOptions {
  method?: string;
  /** JSON text. */
  body?: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  timeoutMs?: number;
}

export async function authRequest<T = Record<string, unknown>>(path: string, options: AuthRequestOptions = {}): Promise<T> {
  const { method = 'GET', body, headers, signal } = options;
  const timeoutMs = Number(options.timeoutMs) > 0 ? Number(options.timeoutMs) : AUTH_REQUEST_TIMEOUT_MS;
  const history = /^\/api\/user\/tasks(?:\?|$)/.test(path) && method.toUpperCase() === 'GET';
  const label = history ? '任务记录读取' : path.startsWith('/auth/') ? '认证请求' : '服务请求';
  try {
    return await request<T>(path, {
      method,
      text: body,
      headers: { ...(body === undefined ? {} : { 'Content-Type': 'application/json' }), ...headers },
      signal,
      timeoutMs,
      retryReads: history,
      message: reply => customerErrorMessage(objectOf(reply).error),
      fallback: status => `${label}失败（HTTP ${status}）`,
      unreadableText: status => `${label}返回格式不正确（HTTP ${status}）`,
      timeoutText: history
        ? '任务记录读取超时，请检查网络后点击刷新；已有记录已保留'
        : `${label}超时（超过 ${Math.round(timeoutMs / 1000)} 秒），请检查网络后重试`,
    });
  } catch (error) {
    if (signal?.aborted) throw error;
    if (error instanceof RequestFailure) {
      const seconds = Number(error.reply.retryAfter ?? (error.retryAfterMs ?? 0) / 1000);
      throw Object.assign(error, { retryAfter: Number.isFinite(seconds) ? seconds : 0 });
    }
    const timedOut = error instanceof Error && (error as { code?: unknown }).code === 'ETIMEDOUT';
    throw timedOut ? Object.assign(error, { name: 'TimeoutError' }) : error;
  }
}
