/**
 * Explains why a paid request couldn't be prepared: one sentence for the user, and a few fields for the page and the log. The
 * sentence consists of fixed texts and numbers, so that no path, asset name or reply of the cloud gets into it.
 */
import { performance } from 'node:perf_hooks';
import { objectOf } from '../rules/records.ts';

/**
 * The keys double as the run-time list of valid stages, and each label starts the sentence for the
 * user. A new stage that talks to the cloud also belongs in `REMOTE_STAGES`, or its HTTP status
 * and connection errors get only a general reason.
 */
const STAGE_LABELS = {
  local_request_read: '提交参数读取失败',
  local_project_read: '本地项目读取失败',
  local_task_binding: '视频任务与项目关联失败',
  local_record_read: '本地任务记录读取失败',
  local_record_write: '本地任务记录保存失败',
  cloud_project_registration: '云端项目确认失败',
  cloud_submission_lookup: '原请求状态核对失败',
  local_catalog_read: '本地素材目录读取失败',
  local_reference_read: '本地参考素材读取失败',
  local_reference_upload: '参考素材上传失败',
  local_request_build: '提交参数准备失败',
  local_reference_publication: '视频提交准备失败',
} as const;

export type PreparationStage = keyof typeof STAGE_LABELS;

const REMOTE_STAGES: ReadonlySet<PreparationStage> = new Set([
  'cloud_project_registration',
  'cloud_submission_lookup',
  'local_reference_upload',
]);

export interface PreparedReference {
  /** Position among all references of the request, from 1. */
  index: number;
  type: string;
}

interface StepRecord {
  stage: PreparationStage;
  elapsedMs: number;
  httpStatus?: number;
  reference?: PreparedReference;
}

/** Kept beside the errors, not on them: only this module needs these records. */
const records = new WeakMap<object, StepRecord>();
/**
 * Keyed by the error object itself, so an entry lives no longer than its error. A `status`
 * property that other code has set on an error is copied along but doesn't reach the explanation.
 */
const httpStatuses = new WeakMap<object, number>();

/** Attaches the status with which the cloud refused a step. The explanation uses only a status that was attached here. */
export function withStatus<E extends Error>(error: E, status: number): E {
  httpStatuses.set(error, status);
  return Object.assign(error, { status });
}

/** Runs one step of a preparation. If steps are nested, the failure is explained by the innermost one that failed. */
export async function preparationStep<T>(
  stage: PreparationStage,
  run: () => Promise<T> | T,
  reference?: PreparedReference,
): Promise<T> {
  const start = performance.now();
  try {
    return await run();
  } catch (error) {
    // An error with a record comes from a nested step. Throwing the same object again keeps the
    // inner stage, time and reference: a failed `local_reference_upload` inside
    // `local_request_build` is still explained as an upload.
    if (error instanceof Error && records.has(error)) throw error;
    const { name, message, status, code, connectionDiagnostic } = objectOf(error) as Record<string, unknown>;
    const text = error instanceof Error ? error.message : message;
    // The new error keeps the message, because `reasonOf` compares it with `KNOWN_MESSAGES`, and
    // carries the original as its cause, where the name, code and nested cause are looked up
    // later.
    const failure = new Error(typeof text === 'string' && text ? text : 'Preparation failed', { cause: error });
    failure.name = error instanceof Error ? error.name : typeof name === 'string' ? name : 'Error';
    for (const [key, value] of Object.entries({ status, code, connectionDiagnostic })) {
      if (value !== undefined) Object.assign(failure, { [key]: value });
    }
    // A stage without a label is replaced here, since it would put "undefined" into the sentence.
    // The HTTP status is looked up by the caught error, so `withStatus` must have been given that
    // very object, not one it wraps.
    records.set(failure, {
      stage: Object.hasOwn(STAGE_LABELS, stage) ? stage : 'local_reference_publication',
      elapsedMs: Math.round(performance.now() - start),
      httpStatus: error instanceof Error ? httpStatuses.get(error) : undefined,
      reference,
    });
    throw failure;
  }
}

/**
 * The whole message must match, including its punctuation. If the text changes where the error is
 * thrown, change it here too, or the failure falls through to the more general rules of
 * `reasonOf`.
 */
const KNOWN_MESSAGES = new Map<string, readonly [reasonCode: string, hint: string]>([
  ['请先创建或选择一个项目', ['project_required', '请先打开有效项目']],
  ['项目不存在或已移除，请先打开有效项目', ['project_missing', '原项目不存在或已移除，请先打开有效项目']],
  ['视频提交缺少固定任务编号，请刷新后重试', ['request_key_missing', '缺少固定任务编号，请保存当前编辑后刷新工作台']],
  ['同一视频任务不能改存到其他项目', ['project_binding_conflict', '原任务已关联其他项目，请回到原项目处理']],
  [
    '原请求状态需要核对，请保留原任务并使用重新查询',
    ['original_request_requires_lookup', '原请求可能已提交，请保留原任务并使用重新查询'],
  ],
  ['账号已切换', ['account_changed', '登录账号已切换，请回到原账号后重试']],
  ['登录账号已变化，请重新打开本地文件', ['account_changed', '登录账号已切换，请回到原账号后重试']],
  ['未能确认登录，请重新登录后重试', ['account_changed', '未能确认登录，请重新登录后重试']],
  ['该版本没有文件', ['reference_version_missing', '引用版本没有本地文件，请重新选择对应素材']],
  ['本地文件已移动或删除，请从原文件重新导入', ['reference_file_missing', '本地文件无法找到，请检查保存位置或重新添加原文件']],
  ['本地文件不完整，请从原文件重新导入', ['reference_file_incomplete', '本地文件不完整，请重新添加原文件']],
]);

/** Only these codes get into the reply; any other could contain private text. */
const SYSTEM_CODES: ReadonlySet<string> = new Set([
  ...['ENOENT', 'ENOTDIR', 'EISDIR', 'ENOSPC', 'EDQUOT', 'EROFS', 'EACCES', 'EPERM', 'EBUSY'],
  ...['ECONNRESET', 'ECONNREFUSED', 'ETIMEDOUT', 'ENOTFOUND', 'EAI_AGAIN'],
  ...['ERR_CONNECTION_RESET', 'ERR_CONNECTION_REFUSED', 'ERR_CONNECTION_CLOSED', 'ERR_CONNECTION_ABORTED'],
  ...['ERR_NAME_NOT_RESOLVED', 'ERR_NETWORK_CHANGED', 'ERR_INTERNET_DISCONNECTED'],
  ...['ERR_HTTP2_PROTOCOL_ERROR', 'ERR_QUIC_PROTOCOL_ERROR', 'ERR_PROXY_CONNECTION_FAILED', 'ERR_TUNNEL_CONNECTION_FAILED'],
  ...['ERR_CERT_AUTHORITY_INVALID', 'ERR_CERT_DATE_INVALID', 'ERR_CERT_COMMON_NAME_INVALID'],
  ...['ERR_SSL_PROTOCOL_ERROR', 'ERR_SSL_VERSION_OR_CIPHER_MISMATCH'],
  ...['ERR_NETWORK_IO_SUSPENDED', 'ERR_TIMED_OUT', 'ERR_ABORTED'],
]);

/**
 * Looks in four places, from the outside in, and takes the first listed code. Unlisted values are
 * skipped and don't end the search: with an outer code `EPIPE` and a cause with `ECONNRESET`, the
 * result is `ECONNRESET`.
 */
function systemCodeOf(error: unknown, underlying: unknown): string | undefined {
  // The spread takes only the error's own enumerable properties. Node's `code` is one of them; the
  // numeric `code` of a `DOMException` is inherited and stays out.
  const { code } = objectOf(error instanceof Error ? { ...error } : error);
  const { code: inner } = objectOf(underlying instanceof Error ? { ...underlying } : underlying);
  // Node's `fetch` reports a lost connection as a general `TypeError` and puts the error with the
  // code into its cause.
  const cause = underlying instanceof Error ? (underlying.cause as { code?: unknown } | undefined) : undefined;
  // Chromium's network errors have their code only in the text: "net::ERR_TIMED_OUT" gives
  // `ERR_TIMED_OUT`.
  const named = underlying instanceof Error ? /\bERR_[A-Z0-9_]+/.exec(underlying.message)?.[0] : undefined;
  return [code, inner, cause?.code, named].find((value): value is string => typeof value === 'string' && SYSTEM_CODES.has(value));
}

function httpHint(status: number, stage: PreparationStage): string {
  if (status === 401) return '登录状态已失效，请重新登录';
  if (status === 403) return '服务器拒绝访问，请联系管理员核对权限';
  // A 409 from another stage gets the general hint at the end.
  if (status === 409 && stage === 'cloud_project_registration') return '项目登记发生冲突，请保留原项目并联系管理员核对';
  if (status === 413) return '参考素材超过上传大小限制，请缩小文件后重试';
  if (status === 429) return '请求过于频繁，请稍后重试';
  if (status >= 500) return '服务器暂时无法完成这一步，请稍后重试';
  return '服务器未接受这一步，请保留任务并联系管理员核对';
}

interface Finding {
  stage: PreparationStage;
  message: string;
  underlying: unknown;
  systemCode?: string;
  httpStatus?: number;
}

/** The first rule that applies gives the reason. */
function reasonOf({
  stage,
  message,
  underlying,
  systemCode = '',
  httpStatus,
}: Finding): readonly [reasonCode: string, hint: string] {
  const known = KNOWN_MESSAGES.get(message);
  if (known) return known;
  const name = underlying instanceof Error ? underlying.name : '';
  const remote = REMOTE_STAGES.has(stage);
  const is = (...codes: string[]) => codes.includes(systemCode);
  // The disk rules come before the rules for stages, so a full disk during `local_record_write` is
  // reported as `local_disk_full`, not as the vaguer `local_record_write_failed`.
  if (is('ENOSPC', 'EDQUOT')) return ['local_disk_full', '本地保存磁盘空间不足，请释放空间后重试'];
  if (is('EACCES', 'EPERM', 'EBUSY', 'EROFS')) return ['local_write_denied', '本地文件被占用或没有访问权限，请检查素材保存目录'];
  if (is('ENOENT', 'ENOTDIR', 'EISDIR')) return ['local_path_unavailable', '本地保存路径不可用，请检查素材保存位置并保留原文件'];
  if (name === 'AbortError' || is('ERR_ABORTED')) return ['preparation_cancelled', '本次准备已取消，请确认当前项目后重试'];
  if (name === 'TimeoutError' || is('ETIMEDOUT', 'ERR_TIMED_OUT')) return ['preparation_timeout', '准备步骤超时，请稍后重试'];
  // A status means that the server did reply, so this comes before the connection rules.
  // `preparationFailure` passes one only for remote stages.
  if (httpStatus !== undefined) return ['preparation_http_error', `${httpHint(httpStatus, stage)}（HTTP ${httpStatus}）`];
  // This rule and the next must stay above the one for `preparation_network_error`, which accepts
  // every code that is left.
  if (remote && /^ERR_(?:CERT|SSL)_/.test(systemCode)) {
    return ['preparation_tls_error', '安全连接或证书校验失败，请保留任务并联系管理员检查连接'];
  }
  if (remote && is('ERR_NETWORK_IO_SUSPENDED'))
    return ['preparation_network_suspended', '系统网络请求已暂停，请待网络恢复后重试'];
  if (remote && systemCode) return ['preparation_network_error', '连接中断或不可用，请检查连接后重试'];
  if (['local_record_read', 'local_catalog_read', 'local_project_read'].includes(stage)) {
    return ['local_record_unreadable', '本地记录无法读取，请保留原文件并检查素材保存位置'];
  }
  if (stage === 'local_record_write') {
    return ['local_record_write_failed', '无法保存本地任务记录，请检查磁盘空间、目录权限或文件占用'];
  }
  // Anything can be thrown, even null, hence the empty object. `invalid_upload_response` isn't in
  // `SYSTEM_CODES`, so it never arrives as `systemCode` and is read from the error directly.
  const { code, cause } = (underlying ?? {}) as { code?: unknown; cause?: unknown };
  const malformed = underlying instanceof SyntaxError || cause instanceof SyntaxError || code === 'invalid_upload_response';
  if (remote && malformed) {
    return ['preparation_invalid_response', '服务器返回的素材信息不完整，请稍后重试'];
  }
  return ['preparation_failed', '请保留当前任务，稍后重试'];
}

const TYPE_NAMES: Readonly<Record<string, string>> = { image: '图片', audio: '音频', video: '视频' };

export interface PreSubmitFailure {
  ok: false;
  code: string;
  stage: PreparationStage;
  reasonCode: string;
  elapsed_ms: number;
  error: string;
  /** False when nothing was submitted; absent when an earlier submission must first be looked up. */
  video_submitted?: false;
  pre_submit_validation?: true;
  reconciliation_required?: true;
  submission_outcome_unknown?: true;
  systemCode?: string;
  preparationStatus?: number;
  reference_index?: number;
  reference_type?: string;
}

/** The reply's body for any failure of a preparation. */
export function preparationFailure(error: unknown): PreSubmitFailure {
  // An error that didn't pass through `preparationStep` has no record. It gets the default stage,
  // an elapsed time of 0 and no HTTP status.
  const record = (error instanceof Error && records.get(error)) || undefined;
  const stage = record?.stage ?? 'local_reference_publication';
  const underlying = (error instanceof Error && error.cause) || error;
  const systemCode = systemCodeOf(error, underlying);
  const status = record?.httpStatus;
  // A 503 counts during an upload, but not in `local_project_read`, and a 302 counts nowhere.
  const counts = REMOTE_STAGES.has(stage) && Number.isInteger(status) && status! >= 400 && status! <= 599;
  const httpStatus = counts ? status : undefined;
  const message = error instanceof Error ? error.message : '';
  const [reasonCode, hint] = reasonOf({ stage, message, underlying, systemCode, httpStatus });
  const common = { stage, reasonCode, elapsed_ms: record?.elapsedMs ?? 0, ...(systemCode && { systemCode }) };

  // The earlier request may have reached the cloud, so this reply must not claim that no video was
  // submitted. The hint is dropped, but `reasonCode` still tells why the lookup failed.
  if (stage === 'cloud_submission_lookup') {
    return {
      ok: false,
      reconciliation_required: true,
      submission_outcome_unknown: true,
      code: 'reconciliation_required',
      ...common,
      error: '原请求状态尚未确认，请保留原任务并使用重新查询；本次未重新提交',
    };
  }

  // The default index 0 fails the range check, so a step without a reference gets no label. An
  // unknown type is called 素材 in the sentence, and `reference_type` is left out, which keeps
  // foreign text out of the reply.
  const { index = 0, type = '' } = record?.reference ?? {};
  const counted = Number.isInteger(index) && index >= 1 && index <= 1000;
  const typeName = Object.hasOwn(TYPE_NAMES, type) ? TYPE_NAMES[type] : undefined;
  const label = counted ? `第 ${index} 项参考${typeName ?? '素材'}：` : '';
  // If the second reference, an image, is refused with 413, `error` is: 第 2
  // 项参考图片：参考素材上传失败：参考素材超过上传大小限制，请缩小文件后重试（HTTP 413）；视频尚未提交.
  return {
    ok: false,
    video_submitted: false,
    pre_submit_validation: true,
    code: 'local_reference_processing_failed',
    ...common,
    ...(httpStatus !== undefined && { preparationStatus: httpStatus }),
    ...(counted && { reference_index: index }),
    ...(typeName && { reference_type: type }),
    error: `${label}${STAGE_LABELS[stage]}：${hint}；视频尚未提交`,
  };
}
