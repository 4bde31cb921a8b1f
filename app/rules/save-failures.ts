/*
 * Turns an error from saving a finished video into a stage, a reason and a message for the user. A
 * failed HTTP response first passes through `videoTaskResponseError`, which already sets the
 * reason on a `SaveError`; errors from elsewhere may carry just a code, a name or a stage.
 * `saveFailure` reads these as plain fields, not by class, and weighs them in a fixed order: disk
 * evidence first, then a reason set on the error, then a conclusion from name, code, stage and
 * status. The message comes from the reason, not from the text of the error.
 */
import { objectOf } from './records.ts';

/** The steps of saving a finished video, and the reasons why saving can fail. */

const SAVE_STAGES = [
  'lookup_task',
  'check_delivery',
  'prepare_file',
  'connect',
  'read_body',
  'write_file',
  'flush_file',
  'validate_file',
  'verify_file',
  'publish_file',
  'record_result',
] as const;
export type SaveStage = (typeof SAVE_STAGES)[number];

/**
 * The keys define `SaveReason`, so a new reason starts here. The text for `http_error` needs the
 * status, so both functions below build it themselves. `slow_transfer` and `cancelled` are
 * reported only if an error names them in `saveReason`; `reasonOf` never concludes them.
 */
const MESSAGES = {
  disk_full: '保存位置空间不足，请腾出空间后点击重试保存',
  disk_permission: '保存文件夹没有写入权限或文件被占用，请检查后重试保存',
  disk_unavailable: '保存位置无法访问，请连接原磁盘后重试保存',
  disk_write: '本地文件写入未完成，请检查保存位置后重试保存',
  record_write: '视频保存记录写入未完成，文件将重新核对，请重试保存',
  timeout: '视频传输等待超时，将自动重试；无需重新生成',
  connection: '视频传输中断，将自动重试；无需重新生成',
  incomplete: '视频传输或文件校验未完成，将自动重试保存',
  invalid_content: '未取得完整有效的视频文件，将自动重试保存',
  slow_transfer: '视频传输持续缓慢，正在重新连接续传；无需重新生成',
  unknown: '视频保存未完成，请重试保存或导出连接诊断',
  cancelled: '本次保存已中止，将保留原任务',
  task_deleted: '该视频任务记录已删除，无法继续保存',
  task_expired: '该视频云端保存期限已到，请检查本地文件',
  task_unavailable: '视频任务已删除或过期，无法继续保存',
  result_pending: '成片文件正在准备，稍后重试保存',
  auth_required: '登录已失效，请重新登录后继续保存',
  http_error: '',
} as const;
type SaveReason = keyof typeof MESSAGES;
/**
 * The reasons as a list for run time, where `saveFailure` checks a `saveReason` that could be any
 * value.
 */
const saveReasons = Object.keys(MESSAGES) as readonly SaveReason[];

/**
 * Keep whitespace off both ends of this text. The split would then yield an empty entry, and
 * `reasonOf` would report an error without a known code as 'connection'.
 */
const NETWORK_CODES = new Set(
  `ECONNRESET ECONNREFUSED ECONNABORTED ETIMEDOUT ENOTFOUND EAI_AGAIN EPIPE ENETDOWN ENETUNREACH EHOSTUNREACH
  MEDIA_IDLE_TIMEOUT VIDEO_IDLE_TIMEOUT VIDEO_SLOW_TRANSFER ERR_FAILED ERR_CONNECTION_RESET ERR_CONNECTION_REFUSED
  ERR_CONNECTION_CLOSED ERR_CONNECTION_ABORTED ERR_CONNECTION_FAILED ERR_CONNECTION_TIMED_OUT ERR_SOCKET_NOT_CONNECTED
  ERR_ADDRESS_UNREACHABLE ERR_NAME_NOT_RESOLVED ERR_DNS_TIMED_OUT ERR_DNS_MALFORMED_RESPONSE ERR_DNS_SERVER_FAILED
  ERR_NETWORK_CHANGED ERR_INTERNET_DISCONNECTED ERR_NETWORK_ACCESS_DENIED ERR_HTTP2_PROTOCOL_ERROR ERR_QUIC_PROTOCOL_ERROR
  ERR_PROXY_CONNECTION_FAILED ERR_TUNNEL_CONNECTION_FAILED ERR_NO_SUPPORTED_PROXIES ERR_PROXY_AUTH_UNSUPPORTED
  ERR_CERT_AUTHORITY_INVALID ERR_CERT_DATE_INVALID ERR_CERT_COMMON_NAME_INVALID ERR_CERT_REVOKED ERR_CERT_INVALID
  ERR_SSL_PROTOCOL_ERROR ERR_SSL_VERSION_OR_CIPHER_MISMATCH ERR_NETWORK_IO_SUSPENDED ERR_TIMED_OUT ERR_ABORTED
  ERR_EMPTY_RESPONSE ERR_CONTENT_LENGTH_MISMATCH ERR_INCOMPLETE_CHUNKED_ENCODING TIMEOUT ABORTED`.split(/\s+/),
);
/**
 * A code in this list isn't enough for a disk reason: EISDIR, EMFILE, ENFILE and EFBIG get one
 * from `diskReason` only together with `localWrite`. Otherwise the named reason or the stage
 * decides.
 */
const DISK_CODES = new Set(
  'ENOSPC EDQUOT EACCES EPERM EROFS ENOENT ENODEV ENXIO ENOTDIR EISDIR EIO EBUSY EMFILE ENFILE EFBIG'.split(' '),
);

/** True for known error codes of the network or the disk. */
const isSystemCode = (code: string): boolean => NETWORK_CODES.has(code) || DISK_CODES.has(code);

/** Fields that are added to an error, so that `saveFailure` can find its reason. */
export interface SaveErrorFields {
  status?: number;
  code?: string;
  saveStage?: SaveStage;
  saveReason?: SaveReason;
  /** The local file could not be written, even if the error has a network code. */
  localWrite?: boolean;
  /** The task's video can never be saved: the cloud no longer has it. */
  unavailable?: boolean;
  unavailableReason?: 'deleted' | 'expired' | 'unavailable' | '';
  /** Seconds until the next try; 0 if the cloud gave no time. */
  retryAfter?: number;
}

export class SaveError extends Error {
  /**
   * `declare` adds the type without creating a property, so an instance has only the fields that
   * the constructor was given.
   */
  declare status?: number;
  declare code?: string;
  declare saveStage?: SaveStage;
  declare saveReason?: SaveReason;
  declare localWrite?: boolean;
  declare unavailable?: boolean;
  declare unavailableReason?: 'deleted' | 'expired' | 'unavailable' | '';
  declare retryAfter?: number;

  constructor(message: string, fields: SaveErrorFields = {}, cause?: unknown) {
    // Passing `{ cause: undefined }` would still create a `cause` property, so the options are
    // left out if there is no cause.
    super(message, cause === undefined ? undefined : { cause });
    this.name = 'SaveError';
    Object.assign(this, fields);
  }
}

/** The error for a failed request. The request was for a task's video or, with `readTask`, for the task's record. */
export function videoTaskResponseError(response: Response, detail?: unknown, options: { readTask?: boolean } = {}): SaveError {
  const { status } = response;
  const body = objectOf(detail);
  const inner = objectOf(body['error']);
  // `body.error` may be an object or the message itself. Skipping whatever isn't a non-empty
  // string lets one list of candidates serve both shapes.
  const first = (...values: unknown[]) =>
    values.find((value): value is string => typeof value === 'string' && value !== '') ?? '';
  const code = first(body['code'], inner['code']);
  const text = first(inner['message'], body['error'], body['message']);

  // The body wins over the header, even with a 0. A `Retry-After` header that holds a date becomes
  // NaN here and ends as 0 below.
  const wait = Number(body['retry_after'] ?? response.headers.get('retry-after') ?? 0);
  // Rounds up and caps at five minutes: 2.1 becomes 3, 900 becomes 300, and -5 becomes 0.
  const retryAfter = Number.isFinite(wait) && wait > 0 ? Math.min(300, Math.ceil(wait)) : 0;
  // `unavailable` follows from `unavailableReason`, so the two can't disagree, and a caller that
  // gives no such reason leaves the task open for another try.
  const error = (message: string, saveReason: SaveReason, unavailableReason: SaveErrorFields['unavailableReason'] = '') =>
    new SaveError(message, { status, code, saveReason, unavailable: unavailableReason !== '', unavailableReason, retryAfter });

  // A 404 alone doesn't prove that the task no longer exists. A 410 does, and so do these codes and texts.
  const named = status === 400 || status === 404 || status === 410;
  // The exact codes are tested before the general 410 rule, so that a 410 with `task_expired` gets
  // the more precise message. With a status such as 500 the same code proves nothing and ends as
  // `http_error`.
  if (named && /^(?:video_)?task_deleted$/.test(code)) return error(MESSAGES.task_deleted, 'task_deleted', 'deleted');
  if (named && /^(?:video_)?task_expired$/.test(code)) return error(MESSAGES.task_expired, 'task_expired', 'expired');
  if (status === 410 || (status === 404 && /视频任务不存在|任务已删除|任务已过期/.test(text)))
    return error(MESSAGES.task_unavailable, 'task_unavailable', 'unavailable');
  if (status === 409 && code === 'video_result_pending') return error(MESSAGES.result_pending, 'result_pending');
  if (status === 401) return error(MESSAGES.auth_required, 'auth_required');
  return error(`${options.readTask ? '暂时无法读取视频任务' : '成片暂时无法保存'}（HTTP ${status}）`, 'http_error');
}

export interface SaveFailure {
  stage: SaveStage | 'unknown';
  reason: SaveReason;
  /**
   * Holds only codes from the two lists above; any other code is not passed on.
   */
  systemCode: string;
  status: number;
  message: string;
}

/**
 * Null means that the disk isn't to blame and the next evidence counts. `localWrite` turns even
 * ECONNRESET into `disk_write`, but ENOSPC stays `disk_full`, because the specific codes are
 * tested first.
 */
const diskReason = (code: string, localWrite: boolean): SaveReason | null => {
  if (code === 'ENOSPC' || code === 'EDQUOT') return 'disk_full';
  if (code === 'EACCES' || code === 'EPERM' || code === 'EROFS') return 'disk_permission';
  if (['ENOENT', 'ENODEV', 'ENXIO', 'ENOTDIR'].includes(code)) return 'disk_unavailable';
  return localWrite || code === 'EIO' || code === 'EBUSY' ? 'disk_write' : null;
};

function reasonOf(stage: SaveStage | 'unknown', name: unknown, rawCode: string, systemCode: string, status: number): SaveReason {
  const timeouts = ['ETIMEDOUT', 'MEDIA_IDLE_TIMEOUT', 'VIDEO_IDLE_TIMEOUT', 'TIMEOUT'];
  // Must come before the network test: ETIMEDOUT and the other timeout codes are in
  // `NETWORK_CODES` too and would end as 'connection'.
  if (name === 'TimeoutError' || timeouts.includes(systemCode) || systemCode.endsWith('_TIMED_OUT')) return 'timeout';
  // An abort counts as a broken connection, which holds only because callers keep their own
  // cancellations away from `saveFailure`.
  if (name === 'AbortError' || NETWORK_CODES.has(systemCode)) return 'connection';
  // Needs the raw code: `invalid_video_source` is in neither list, so it never reaches
  // `systemCode`.
  if (stage === 'validate_file' || rawCode === 'invalid_video_source') return 'invalid_content';
  // There is no default case, so that under strict null checks the compiler reports a new stage
  // that has no reason yet.
  switch (stage) {
    case 'verify_file':
      return 'incomplete';
    case 'record_result':
      return 'record_write';
    case 'connect':
    case 'read_body':
    case 'lookup_task':
    case 'check_delivery':
      // A status shows that the server answered; 0 means that no answer was recorded.
      return status ? 'http_error' : 'connection';
    case 'write_file':
    case 'flush_file':
    case 'publish_file':
    case 'prepare_file':
      return 'disk_write';
    case 'unknown':
      return 'unknown';
  }
}

/** Finds the reason for any error of a save. Don't use it for a save that its own caller has cancelled. */
export function saveFailure(error: unknown, stage: SaveStage | 'unknown' = 'unknown'): SaveFailure {
  const fields = objectOf(error);
  const noted = fields['saveStage'];
  // A valid stage noted on the error wins over the caller's, which is only the fallback.
  const at = SAVE_STAGES.includes(noted as SaveStage) ? (noted as SaveStage) : stage;
  const codeOf = (value: unknown) => {
    const code = objectOf(value)['code'];
    return typeof code === 'string' ? code : '';
  };
  // Wrappers often hide the code: a failed `fetch` in Node throws a TypeError with the code in its
  // `cause`. Only one level of `cause` is searched.
  const rawCode = codeOf(error) || codeOf(fields['cause']) || codeOf(fields['connectionDiagnostic']);
  const systemCode = isSystemCode(rawCode) ? rawCode : '';
  const status = Number(fields['status']) || 0;
  const named = fields['saveReason'];
  // A 503 from `videoTaskResponseError` has no disk code, so its named `http_error` is taken and
  // `reasonOf` isn't asked. A name that isn't in `MESSAGES` gives 'unknown' and also ends the
  // search.
  const reason =
    diskReason(systemCode, fields['localWrite'] === true) ??
    (named ? (saveReasons.includes(named as SaveReason) ? (named as SaveReason) : 'unknown') : null) ??
    reasonOf(at, fields['name'], rawCode, systemCode, status);
  const message = reason === 'http_error' ? `成片暂时无法保存（HTTP ${status}），将自动重试` : MESSAGES[reason];
  return { stage: at, reason, systemCode, status, message };
}
