// Asks for one byte of a video. The answer shows whether the video can be played, is still being prepared, or is gone.
import { deadline } from '../../../rules/deadline.ts';
import { Failure, type FailureFields, messageOf } from '../../../rules/failure.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { isFilled } from '../../../rules/text.ts';
import { retryAfterMs } from '../../../rules/waits.ts';

const LIMIT_MS = 20_000;
const TIMED_OUT = 'video_connection_timeout';
const ERROR_BYTES = 4000;
const ERROR_CHARACTERS = 220;
const FIRST_BYTES = 256;
const VIDEO_TYPE = /^(?:video\/|application\/(?:octet-stream|binary|mp4)$)/i;
const ERROR_DOCUMENT = /^\s*(?:[<{[]|(?:error|not found|unauthorized|forbidden)\b)/i;

class MediaReadFailure extends Failure {
  constructor(
    message: string,
    fields: FailureFields,
    readonly upstreamStatus: number,
  ) {
    super(message, fields);
  }
}

const codeOf = (error: unknown) => stringOf(objectOf(error).code).toLowerCase();

const isGone = (error: unknown) =>
  (error instanceof MediaReadFailure && error.upstreamStatus === 404) || codeOf(error) === 'video_source_not_found';

export const adminTaskMediaPending = (error: unknown): boolean =>
  ['video_result_pending', 'video_task_processing'].includes(codeOf(error)) ||
  /成片.{0,12}(?:准备|处理中)|视频.{0,12}(?:尚未生成完成|生成中|处理中)/.test(messageOf(error));

export function adminTaskMediaTransient(error: unknown): boolean {
  const busy = error instanceof Failure && [408, 429, 502, 503, 504].includes(error.status ?? 0);
  return !isGone(error) && (busy || codeOf(error) === TIMED_OUT || error instanceof TypeError);
}

export function adminTaskMediaErrorMessage(error: unknown): string {
  if (isGone(error)) return '上游视频文件不存在或已失效（404），请联系渠道核查成片；任务生成记录仍保留。';
  if (adminTaskMediaPending(error)) return '成片仍在准备，请稍后重试。';
  // Don't show the browser's own text for a broken connection.
  return messageOf(error instanceof TypeError ? '' : error, '视频读取失败，请稍后重试');
}

/** Reads at least `enough` bytes and returns at most `most` of them as text, or null if the body is empty. */
async function beginningOf(response: Response, enough: number, most: number): Promise<string | null> {
  const reader = response.body?.getReader();
  const bytes: number[] = [];
  while (reader && bytes.length < enough) {
    const { value } = await reader.read();
    if (!value) break;
    bytes.push(...value.subarray(0, most - bytes.length));
  }
  reader?.cancel().catch(() => undefined);
  return bytes.length ? new TextDecoder().decode(Uint8Array.from(bytes)) : null;
}

function payloadOf(body: string): Record<string, unknown> {
  try {
    return objectOf(JSON.parse(body));
  } catch {
    return {};
  }
}

/** Services put the code and the message of an error in different places. */
function adminTaskMediaErrorDetails(payload: Record<string, unknown>) {
  const [error, detail, data] = [objectOf(payload.error), objectOf(payload.detail), objectOf(payload.data)];
  const dataError = objectOf(data.error);
  const code = [payload, error, detail, data, dataError]
    .flatMap(part => [part.code, part.error_code, part.errorCode])
    .find(Boolean);
  const messages = [error.message, error.userMessage, payload.message, payload.userMessage, detail.message, dataError.message];
  const message = [...messages, data.message, payload.error, payload.detail].find(text => isFilled(text));
  return { code: stringOf(code), message, upstreamStatus: Number(payload.upstreamStatus ?? error.upstreamStatus) || 0 };
}

async function adminTaskMediaResponseError(response: Response): Promise<MediaReadFailure> {
  const { status } = response;
  const body = (await beginningOf(response, ERROR_BYTES, ERROR_BYTES)) ?? '';
  const { code, message, upstreamStatus } = adminTaskMediaErrorDetails(payloadOf(body));
  const text = (message ?? body)
    .replace(/<[^>]*>/g, ' ')
    .replace(/https?:\/\/\S+/gi, '[地址已隐藏]')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, ERROR_CHARACTERS);
  return new MediaReadFailure(
    text || (status === 401 ? '登录已过期，请重新登录' : `视频读取失败（HTTP ${status}）`),
    { status, code, retryAfterMs: retryAfterMs(response, { dates: true, minMs: 1000, maxMs: 120_000 }) },
    upstreamStatus,
  );
}

/** Resolves when the address serves video bytes. */
export async function probeAdminTaskMedia(url: string, signal?: AbortSignal): Promise<void> {
  const limit = deadline(signal, {
    totalMs: LIMIT_MS,
    total: () => new Failure('视频连接超时，请稍后重试', { code: TIMED_OUT }),
  });
  try {
    await limit.wait(async () => {
      const response = await fetch(url, { headers: { Range: 'bytes=0-0' }, cache: 'no-store', signal: limit.signal });
      const type = response.headers.get('content-type')?.split(';')[0]?.trim() ?? '';
      if (![200, 206].includes(response.status) || !VIDEO_TYPE.test(type)) throw await adminTaskMediaResponseError(response);
      const beginning = await beginningOf(response, 1, FIRST_BYTES);
      if (beginning === null) throw new Failure('服务器返回的视频文件为空');
      if (ERROR_DOCUMENT.test(beginning)) throw new Failure('服务器返回了错误文档，无法作为视频下载');
    });
  } finally {
    limit.close();
  }
}
