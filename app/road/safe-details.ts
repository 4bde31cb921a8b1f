/**
 * Reduces requests and video saves to what the failure log may hold. Support gets to see this log, so a text is taken only if it
 * is in a closed list or has a strict form.
 */
import { urlOf } from '../rules/cloud-paths.ts';

interface SafeRequestDetails {
  method: string;
  route: string;
  taskId?: string;
}

const TASK_PATH = /^(\/api\/derodo\/v1\/videos|\/v1\/videos|\/api\/user\/tasks)\/([A-Za-z0-9_-]{1,160})(\/content)?$/;

const adminResources = new Set(
  'stats operations users apis models announcement ledger finance tasks image-tasks customer-service'
    .split(' ')
    .map(name => `/api/admin/${name}`),
);

const NAMED_ROUTES = new Set([
  '/auth/me',
  '/auth/login',
  '/auth/logout',
  '/api/derodo/pricing',
  '/api/derodo/v1/videos',
  '/api/derodo/v1/chat/completions',
  '/api/user/tasks',
  '/api/user/video-submission',
  '/api/upload-image',
  '/api/upload-media',
  '/api/library/workflow',
]);

/** Returns undefined for a request to another origin. */
export function safeRequestDetails(request: Request, origin: string): SafeRequestDetails | undefined {
  const url = urlOf(request);
  if (url.origin !== origin) return undefined;
  const { method } = request;
  const task = TASK_PATH.exec(url.pathname);
  if (task) return { method, route: `${task[1]}/:taskId${task[3] ?? ''}`, taskId: task[2] };
  if (url.pathname.startsWith('/api/admin/')) {
    return { method, route: adminResources.has(url.pathname) ? url.pathname : '/api/admin/:resource' };
  }
  return { method, route: NAMED_ROUTES.has(url.pathname) ? url.pathname : '/other-cloud-route' };
}

/** One step of saving a video, as the media library reports it. The values aren't trusted: every field is checked here. */
export interface VideoSaveEvent {
  taskId: string;
  reason?: string;
  route?: string;
  stage?: string;
  outcome?: string;
  systemCode?: string;
  status?: number;
  downloadedBytes?: number;
  totalBytes?: number;
  elapsedMs?: number;
  attempt?: number;
}

const words = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));

const reasons = words(`task_deleted task_expired task_unavailable result_pending http_error auth_required connection timeout
  slow_transfer incomplete invalid_content disk_full disk_permission disk_unavailable disk_write record_write cancelled unknown`);
const routes = words('direct proxy unknown');
const stages = words(`lookup_task check_delivery prepare_file connect read_body write_file flush_file validate_file verify_file
  publish_file record_result`);
const outcomes = words('failed recovered saved retrying');
// Only these codes are logged: an unknown text that begins with ERR_ could hold a user's name or an address.
const systemCodes = words(`ENOENT ENOTDIR EISDIR ENOSPC EDQUOT EROFS EACCES EPERM EBUSY EIO ENODEV ENXIO EMFILE ENFILE EFBIG
  ECONNRESET ECONNREFUSED ECONNABORTED ETIMEDOUT ENOTFOUND EAI_AGAIN EPIPE ENETDOWN ENETUNREACH EHOSTUNREACH TIMEOUT
  MEDIA_IDLE_TIMEOUT VIDEO_IDLE_TIMEOUT VIDEO_SLOW_TRANSFER ABORTED UNKNOWN ERR_FAILED ERR_CONNECTION_RESET
  ERR_CONNECTION_REFUSED ERR_CONNECTION_CLOSED ERR_CONNECTION_ABORTED ERR_CONNECTION_FAILED ERR_CONNECTION_TIMED_OUT
  ERR_SOCKET_NOT_CONNECTED ERR_ADDRESS_UNREACHABLE ERR_NAME_NOT_RESOLVED ERR_DNS_TIMED_OUT ERR_DNS_MALFORMED_RESPONSE
  ERR_DNS_SERVER_FAILED ERR_NETWORK_CHANGED ERR_INTERNET_DISCONNECTED ERR_NETWORK_ACCESS_DENIED ERR_HTTP2_PROTOCOL_ERROR
  ERR_QUIC_PROTOCOL_ERROR ERR_PROXY_CONNECTION_FAILED ERR_TUNNEL_CONNECTION_FAILED ERR_NO_SUPPORTED_PROXIES
  ERR_PROXY_AUTH_UNSUPPORTED ERR_CERT_AUTHORITY_INVALID ERR_CERT_DATE_INVALID ERR_CERT_COMMON_NAME_INVALID ERR_CERT_REVOKED
  ERR_CERT_INVALID ERR_SSL_PROTOCOL_ERROR ERR_SSL_VERSION_OR_CIPHER_MISMATCH ERR_NETWORK_IO_SUSPENDED ERR_TIMED_OUT ERR_ABORTED
  ERR_EMPTY_RESPONSE ERR_CONTENT_LENGTH_MISMATCH ERR_INCOMPLETE_CHUNKED_ENCODING`);

const WEEK_MS = 604_800_000;
const TEBIBYTE = 1_099_511_627_776;
const NUMBER_RANGES: readonly [keyof VideoSaveEvent, number, number][] = [
  ['status', 100, 599],
  ['downloadedBytes', 0, TEBIBYTE],
  ['totalBytes', 0, TEBIBYTE],
  ['elapsedMs', 0, WEEK_MS],
  ['attempt', 1, 1000],
];

const CLIENT_VERSION_FORM = /^\d{1,4}\.\d{1,4}\.\d{1,6}(?:-(?:dev|alpha|beta|rc)(?:\.\d{1,6})?)?$/;

const among = (set: ReadonlySet<string>, value: unknown): string | undefined =>
  typeof value === 'string' && set.has(value) ? value : undefined;

/** Returns undefined without a valid task id. Fields without a value are left out when the entry is written. */
export function safeVideoSaveDetails(entry: VideoSaveEvent, clientVersion: string): Record<string, unknown> | undefined {
  if (typeof entry?.taskId !== 'string' || !/^[A-Za-z0-9_-]{1,180}$/.test(entry.taskId)) return undefined;
  const details: Record<string, unknown> = {
    taskId: entry.taskId,
    reason: among(reasons, entry.reason) ?? 'unknown',
    route: among(routes, entry.route) ?? 'unknown',
    stage: among(stages, entry.stage),
    outcome: among(outcomes, entry.outcome),
    systemCode: among(systemCodes, entry.systemCode),
  };
  for (const [name, least, most] of NUMBER_RANGES) {
    const value = entry[name];
    if (Number.isSafeInteger(value) && Number(value) >= least && Number(value) <= most) details[name] = value;
  }
  if (CLIENT_VERSION_FORM.test(clientVersion)) details.clientVersion = clientVersion;
  return details;
}
