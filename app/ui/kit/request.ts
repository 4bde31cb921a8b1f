// Same-origin JSON requests. Options set what differs between pages: limits, texts, and whether "ok: false" is a failure.
import { deadline } from '../../rules/deadline.ts';
import { Failure, type FailureFields, messageOf } from '../../rules/failure.ts';
import { parsePieces, readPieces } from '../../rules/long-json.ts';
import { notice } from '../../rules/notice.ts';
import { retryAfterMs } from '../../rules/waits.ts';
import { localMode } from './desktop.ts';
import { jsonBody, textBody } from './long-text.ts';

/** Thrown when the server refuses, or when its answer can't be read. `reply` is the parsed answer. */
export class RequestFailure extends Failure {
  readonly reply: Record<string, unknown>;
  constructor(message: string, fields: FailureFields, reply: Record<string, unknown> = {}) {
    super(message, fields);
    this.reply = reply;
  }
}

type Text = string | ((status: number) => string);
const textFor = (text: Text, status: number) => (typeof text === 'string' ? text : text(status));

export interface RequestOptions {
  method?: string;
  json?: unknown;
  form?: FormData;
  /** A body that is already text; give its type in `headers`. */
  text?: string | Blob;
  /** These replace headers that the other options set. */
  headers?: Record<string, string>;
  /** The account that the request is meant for. If another account has signed in, the desktop program can refuse the request. */
  owner?: string;
  timeoutMs?: number;
  /** Refuses a larger reply. */
  maxBytes?: number;
  signal?: AbortSignal;
  /** Sends a GET request a second time after a network error, a timeout, or a gateway error without a `Retry-After` header. */
  retryReads?: boolean;
  /** The message when the reply gives no reason. */
  fallback?: Text;
  timeoutText?: string;
  /** The message when the reply isn't JSON. Without this option, `gatewayMessage`. */
  unreadableText?: Text;
  /** Makes the error message from the reply. The default is `notice.error`. */
  message?: (reply: unknown) => string;
  okFalse?: 'fails' | 'passes';
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const asText = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** The message in the reply itself, for replies whose message is already meant for the user. */
export const messageInReply = (reply: unknown): string => {
  if (!isRecord(reply)) return '';
  const { error } = reply;
  return asText(error) ?? (isRecord(error) ? asText(error.message) : undefined) ?? '';
};

/** The browser's names for a network failure, a time-out, and a reply that isn't JSON or breaks off. */
const BROKEN_CONNECTION = ['TypeError', 'TimeoutError', 'SyntaxError'];

/** Replaces the browser's own error for a broken connection by one whose text is meant for the user. */
export const withUserMessage = (error: unknown): unknown =>
  BROKEN_CONNECTION.includes((error as Partial<Error> | undefined)?.name ?? '')
    ? new Failure('连接中断，请重试', { cause: error })
    : error;

/** The text that a user reads about a failure. */
export const failureText = (error: unknown): string => messageOf(withUserMessage(error), '操作未完成，请重试');

const GATEWAY_FAILURES = new Set([502, 503, 504]);

/** True if the cloud couldn't be reached. The desktop program or a gateway answered instead, so this says nothing about the account. */
export const isOffline = (error: unknown): boolean =>
  error instanceof Failure && (error.code === 'desktop_network_error' || GATEWAY_FAILURES.has(error.status ?? 0));

/**
 * The message for a refusal that isn't JSON. It often comes from a gateway, as a web page or a few English words, so the body is
 * used only if it's a Chinese text.
 */
export function gatewayMessage(status: number, body: string): string {
  if (/\p{Script=Han}/u.test(body) && !/^\s*</.test(body)) return notice.error(body);
  if (status === 413) return '文件或内容太大，服务器没有接收，请压缩后重试';
  if (status === 429) return '操作太频繁，请稍后重试';
  return status >= 500 ? `服务器暂时没有响应，请稍后重试（HTTP ${status}）` : '';
}

async function once<T>(path: string, options: RequestOptions): Promise<T> {
  const headers = new Headers();
  if (options.json !== undefined) headers.set('Content-Type', 'application/json');
  if (options.owner) headers.set('X-Workspace-Owner', encodeURIComponent(options.owner));
  for (const [name, value] of Object.entries(options.headers ?? {})) headers.set(name, value);
  const limit = deadline(options.signal, {
    totalMs: options.timeoutMs,
    total: () => new Failure(options.timeoutText ?? '请求超时', { status: 408, code: 'ETIMEDOUT' }),
  });
  try {
    const { form, text, json } = options;
    const long = form ?? (typeof text === 'string' ? textBody(text) : text) ?? (json === undefined ? undefined : jsonBody(json));
    // Only the library on this computer accepts a stream. For other requests, the whole body is put together first.
    const isNear = localMode() && path.startsWith('/api/library/');
    const body = long instanceof ReadableStream && !isNear ? await limit.wait(() => new Response(long).blob()) : long;
    const init: RequestInit & { duplex?: 'half' } = {
      method: options.method ?? 'GET',
      headers,
      body,
      credentials: 'same-origin',
      cache: 'no-store',
      signal: limit.signal,
    };
    if (body instanceof ReadableStream) init.duplex = 'half';
    const response = await limit.wait(() => fetch(path, init));
    // `response.json()` would freeze the page for seconds when a reply has many megabytes.
    const tooLarge = () => new Failure('云端响应过大，无法读取');
    const pieces = await limit.wait(() => readPieces(response.body, options.maxBytes, tooLarge));
    return read<T>(response, pieces, options);
  } finally {
    limit.close();
  }
}

function read<T>(response: Response, pieces: string[], options: RequestOptions): T {
  const { status } = response;
  const say = options.message ?? notice.error;
  const fallback = textFor(options.fallback ?? '操作失败', status);
  let reply: unknown;
  try {
    reply = pieces.some(piece => piece.trim()) ? parsePieces(pieces) : {};
  } catch {
    const body = pieces.join('');
    const { unreadableText } = options;
    const text = unreadableText === undefined ? gatewayMessage(status, body) || fallback : textFor(unreadableText, status);
    throw new RequestFailure(text, { status, detail: body, retryAfterMs: retryAfterMs(response, { maxMs: 120_000 }) });
  }
  const refused = isRecord(reply) && reply.ok === false && options.okFalse !== 'passes';
  if (response.ok && !refused) return reply as T;
  const fields = isRecord(reply) ? reply : {};
  const inner = isRecord(fields.error) ? fields.error : {};
  throw new RequestFailure(
    say(reply) || fallback,
    {
      status,
      code: asText(fields.code) ?? asText(inner.code),
      detail: asText(fields.detail) ?? asText(inner.detail) ?? asText(fields.message) ?? asText(fields.error),
      retryAfterMs: retryAfterMs(response, { maxMs: 120_000, busyMs: 60_000 }),
    },
    fields,
  );
}

/** Throws a `RequestFailure` if the server refuses, the signal's reason if it is aborted, and other errors if no reply comes. */
export async function request<T = Record<string, unknown>>(path: string, options: RequestOptions = {}): Promise<T> {
  try {
    return await once<T>(path, options);
  } catch (error) {
    const isRead = (options.method ?? 'GET').toUpperCase() === 'GET';
    if (!options.retryReads || !isRead || options.signal?.aborted) throw error;
    const unanswered = !(error instanceof RequestFailure);
    const unavailable = error instanceof RequestFailure && GATEWAY_FAILURES.has(error.status ?? 0) && !error.retryAfterMs;
    if (!unanswered && !unavailable) throw error;
    return once<T>(path, options);
  }
}
