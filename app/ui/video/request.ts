// How the video page talks to the cloud: `requestJson` and `api` for general requests and reference uploads, `derodoRequest`
// for the video service. If `derodoRequest` fails, its error tells whether a paid video may have been accepted. The submission
// queue then either looks the task up or lets the user try again.
import { deadline } from '../../rules/deadline.ts';
import { customerErrorMessage } from '../../rules/notice.ts';
import { objectOf, stringOf } from '../../rules/records.ts';
import { taskId } from '../../rules/task-reply.ts';
import { retryAfterMs } from '../../rules/waits.ts';
import { gatewayMessage, RequestFailure, request } from '../kit/request.ts';
import { authState } from './account/state.ts';
import { apiUrl, FIXED_BACKEND_BASE, localServerUrl, pageConfiguration } from './configuration.ts';
import { VideoFailure } from './failure.ts';
import { clientId } from './ids.ts';
import { checkUploadedReferenceMedia, uploadedAddress } from './uploads/reference-read.ts';

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return (
    typeof value === 'object' &&
    value !== null &&
    !Array.isArray(value) &&
    !(value instanceof ArrayBuffer) &&
    !ArrayBuffer.isView(value) &&
    !(value instanceof Blob) &&
    !(value instanceof FormData) &&
    !(value instanceof URLSearchParams)
  );
}

/** The provider's name for error texts, found by the configured address of the video service. */
const PROVIDERS: readonly [host: RegExp, label: string][] = [
  [/kontony/i, 'Kontony SD2 接口'],
  [/xingliu/i, '星流视频接口'],
  [/minimaxh3/i, 'MiniMaxH3 接口'],
  [/bagege/i, '巴格格接口'],
  [/videogogo/i, 'VideoGoGo 接口'],
  [/nannan/i, '囡囡接口'],
  [/weijin/i, '微金 ONE API'],
];

export function derodoConfig(): { apiBaseUrl: string; endpoint: string } {
  const { apiBaseUrl, endpoint } = pageConfiguration().ROZUDOVU_DERODO_CONFIG ?? {};
  const base = (apiBaseUrl || `${FIXED_BACKEND_BASE}/api/derodo`).replace(/\/+$/, '');
  return {
    apiBaseUrl: base.startsWith('/') ? localServerUrl(base) : base,
    endpoint: endpoint || '/v1/videos',
  };
}

export function appendQueryParam(rawUrl: string, key: string, value: string): string {
  if (!value) return rawUrl;
  try {
    const url = new URL(rawUrl, location.href);
    url.searchParams.set(key, value);
    return url.href;
  } catch {
    return `${rawUrl}${rawUrl.includes('?') ? '&' : '?'}${encodeURIComponent(key)}=${encodeURIComponent(value)}`;
  }
}

// ---- General requests

interface JsonRequestOptions {
  method?: string;
  headers?: Record<string, string>;
  /** A plain object is sent as JSON text. GET and HEAD requests send no body. */
  body?: string | FormData | Record<string, unknown> | null;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export async function requestJson<T = Record<string, unknown>>(targetUrl: string, options: JsonRequestOptions = {}): Promise<T> {
  const { timeoutMs = 120_000, signal } = options;
  const method = options.method?.toUpperCase() ?? 'GET';
  const body = method === 'GET' || method === 'HEAD' ? null : options.body;
  const text = isPlainObject(body) ? JSON.stringify(body) : typeof body === 'string' ? body : undefined;
  try {
    return await request<T>(appendQueryParam(targetUrl, 'clientId', clientId()), {
      method,
      timeoutMs,
      signal,
      text,
      form: body instanceof FormData ? body : undefined,
      // With this type a request to another origin needs no preflight request. The cloud reads the body as JSON anyway.
      headers: { ...(text === undefined ? {} : { 'Content-Type': 'text/plain;charset=UTF-8' }), ...options.headers },
    });
  } catch (error) {
    // Add the reply's own `error` as it was sent.
    if (error instanceof RequestFailure) Object.assign(error, { error: error.reply.error ?? error.detail });
    throw error;
  }
}

interface UploadedItem {
  url?: string;
  type?: string;
  audioNormalization?: string;
  [field: string]: unknown;
}

const UPLOADS = { '/api/upload-image': 'image', '/api/upload-media': 'media' } as const;

/** Sends a request to the chosen server. An upload returns only after its public address has answered. */
export async function api<T = Record<string, unknown>>(path: string, options: JsonRequestOptions = {}): Promise<T> {
  const part = Object.hasOwn(UPLOADS, path) ? UPLOADS[path as keyof typeof UPLOADS] : undefined;
  if (!part || !(options.body instanceof FormData)) return requestJson<T>(apiUrl(path), options);

  const owner = authState.user?.username;
  let form = options.body;
  let profile = '';
  if (part === 'media') {
    const { prepareReferenceAudioUpload } = await import('./uploads/reference-audio.ts');
    ({ form, profile } = await prepareReferenceAudioUpload(form, { signal: options.signal }));
  }
  if (authState.user?.username !== owner) throw new VideoFailure('登录账号已变化，请重新添加参考素材');

  const reply = await requestJson<Record<string, unknown>>(apiUrl(path), { ...options, body: form });
  const item = objectOf(reply[part]) as UploadedItem;
  const address = uploadedAddress(item.url, part);
  if (!address) throw new VideoFailure('上传未返回可公开下载的素材链接，请检查云端存储配置');
  const kind = part === 'image' ? 'image' : String(form.get('mediaType') || item.type || '');
  await checkUploadedReferenceMedia(address, kind);
  item.url = address;
  if (profile) item.audioNormalization = profile;
  return reply as T;
}

// ---- The video service

const CREATION_PATHS = new Set(['/v1/videos', '/v1/chat/completions']);
const PICTURES = new Set(['reference_image', 'first_frame', 'last_frame']);

/**
 * A submission with pictures may take long before the cloud even sees it: the policy for hiding faces is read (up to 76 s), the
 * pictures wait for others that this machine is preparing (up to 15 minutes), they are prepared themselves (180 s, and 60 s for
 * each further one), and then the cloud answers (180 s).
 */
function creationTimeout(body: unknown): number | null {
  if (typeof body !== 'string') return null;
  let input: unknown;
  try {
    input = objectOf(JSON.parse(body)).input;
  } catch {
    return null;
  }
  const media = objectOf(input).media;
  const pictures = (Array.isArray(media) ? media.map(objectOf) : []).filter(item =>
    PICTURES.has(stringOf(item.type).toLowerCase()),
  );
  if (!pictures.length) return null;
  const distinct = new Set(pictures.map(item => stringOf(item.url))).size;
  return 1_380_000 + 60_000 * (Math.min(9, distinct) - 1);
}

interface DerodoRequestOptions extends Omit<RequestInit, 'signal'> {
  timeoutMs?: number;
  /** With a signal there is no time limit. */
  signal?: AbortSignal;
}

export async function derodoRequest<T = Record<string, unknown>>(path: string, options: DerodoRequestOptions = {}): Promise<T> {
  if (!authState.authenticated) throw new VideoFailure('请先登录账号');
  const { apiBaseUrl } = derodoConfig();
  const label = PROVIDERS.find(([host]) => host.test(apiBaseUrl))?.[1] ?? '视频接口';
  const { timeoutMs, signal, headers: callerHeaders, ...rest } = options;
  const creates = rest.method?.toUpperCase() === 'POST' && CREATION_PATHS.has(path);
  const wanted = Number.isFinite(timeoutMs) ? Number(timeoutMs) : 120_000;
  const totalMs = (creates ? creationTimeout(rest.body) : null) ?? Math.min(180_000, Math.max(1_000, wanted));

  const headers = new Headers(typeof rest.body === 'string' ? { 'Content-Type': 'application/json' } : undefined);
  for (const [name, value] of new Headers(callerHeaders)) headers.set(name, value);
  const address = `${apiBaseUrl}${path.startsWith('/') ? '' : '/'}${path}`;
  const limit = deadline(signal, signal ? {} : { totalMs });
  let reply: Response;
  let text: string;
  try {
    const init: RequestInit = { ...rest, headers, credentials: 'include', cache: 'no-store', signal: limit.signal };
    reply = await limit.wait(() => fetch(address, init));
    text = (await limit.wait(() => reply.text())).replace(/^\uFEFF/, '');
  } catch (error) {
    // Status 504 already tells the caller that the outcome is unknown.
    if (limit.signal.aborted) throw new VideoFailure(`${label}请求超时，请稍后重试`, { status: 504, retryAfterMs: 5_000 });
    throw Object.assign(error instanceof Error ? error : new VideoFailure(String(error)), { submissionOutcomeUnknown: true });
  } finally {
    limit.close();
  }

  let data: unknown;
  try {
    data = text.trim() ? JSON.parse(text) : {};
  } catch {
    if (reply.ok) {
      throw new VideoFailure(`${label}返回格式不正确（HTTP ${reply.status}）`, { submissionOutcomeUnknown: true });
    }
    data = gatewayMessage(reply.status, text);
  }
  if (reply.ok) return data as T;
  throw new VideoFailure(
    customerErrorMessage(data) || `${label}请求失败（HTTP ${reply.status}）`,
    refusalFields(reply, objectOf(data)),
  );
}

function refusalFields(reply: Response, data: Record<string, unknown>) {
  const submitted = data.video_submitted ?? data.videoSubmitted;
  return {
    status: reply.status,
    taskId: taskId(data, 'tracking'),
    code: stringOf(objectOf(data.error).code) || stringOf(data.code),
    // Three states: yes, no, and nobody knows.
    ...(typeof submitted === 'boolean' ? { videoSubmitted: submitted } : {}),
    preSubmitValidation: data.pre_submit_validation === true,
    submissionOutcomeUnknown: data.reconciliation_required === true || data.submission_outcome_unknown === true,
    stage: stringOf(data.stage),
    networkCode: stringOf(data.networkCode),
    reasonCode: stringOf(data.reasonCode),
    preparationStatus: Number(data.preparationStatus) || undefined,
    referenceIndex: (data.reference_index ?? null) as number | null,
    elapsedMs: (data.elapsed_ms ?? null) as number | null,
    retryAfterMs: retryAfterMs(reply, { dates: true, maxMs: 2_147_483_647, busyMs: 60_000 }),
  };
}

// ---- Texts of failed requests

export function formatResponseError(reply: {
  label?: string;
  res?: { status: number } | null;
  text?: string;
  data?: unknown;
}): string {
  return (
    customerErrorMessage(reply.data ?? reply.text ?? '') || `${reply.label || '请求'}失败（HTTP ${reply.res?.status ?? '未知'}）`
  );
}

export function formatNetworkError(error: unknown, _targetUrl?: string, _timeoutMs?: number, _label?: string): string {
  const name = error instanceof Error || error instanceof DOMException ? error.name : '';
  if (name === 'AbortError' || name === 'TimeoutError') return '请求超时，请稍后重试';
  return customerErrorMessage(error instanceof Error ? error.message : '') || '网络连接失败，请稍后重试';
}
