// Finds out from a reply why a video couldn't be read, and says it in words for the customer.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { customerErrorMessage } from '../../../rules/notice.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { bridgeMessage } from '../../kit/desktop.ts';
import { factsOf } from '../failure.ts';

const ERROR_BYTES = 4_000;
const LONGEST_TEXT = 220;

export const shortReason = (text: string): string => text.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TEXT);

export const safeDownloadErrorText = (text: unknown): string =>
  shortReason(
    String(text ?? '')
      .replace(/<[^>]*>/g, ' ')
      .replace(/https?:\/\/\S+/gi, '[地址已隐藏]'),
  );

export function downloadResponseDetails(value: unknown): { code: string; message: string } {
  const top = objectOf(value);
  const [error, detail, data] = [objectOf(top.error), objectOf(top.detail), objectOf(top.data)];
  const places = [top, error, detail, data, objectOf(data.error), objectOf(data.detail)];
  const codes = places.flatMap(place => [place.code, place.error_code, place.errorCode]);
  const messages = [
    ...[error.message, error.userMessage, top.message, top.userMessage, detail.message],
    ...[objectOf(data.error).message, data.message, top.error, top.detail],
  ];
  return {
    code: codes.map(stringOf).find(Boolean) ?? '',
    message: messages.map(text => (typeof text === 'string' ? text.trim() : '')).find(Boolean) ?? '',
  };
}

/** Reads only the beginning of the body, which may be very large or may break off. */
async function beginningOf(reply: Response): Promise<string> {
  const reader = reply.body?.getReader();
  const bytes = new Uint8Array(ERROR_BYTES);
  let size = 0;
  try {
    while (reader && size < ERROR_BYTES) {
      const { done, value } = await reader.read();
      if (done) break;
      const part = value.subarray(0, ERROR_BYTES - size);
      bytes.set(part, size);
      size += part.length;
    }
  } catch {
    // The status alone still says something.
  }
  reader?.cancel().catch(() => undefined);
  return new TextDecoder().decode(bytes.subarray(0, size));
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

export async function downloadResponseError(reply: Response): Promise<Failure> {
  const { status } = reply;
  const body = await beginningOf(reply);
  const { code, message } = downloadResponseDetails(parsed(body));
  // From status 500 on, the body is often a gateway's error page, which doesn't help a customer.
  const text = safeDownloadErrorText(message || (status < 500 ? body : ''));
  return new Failure(text || `下载请求失败（HTTP ${status}）`, { status, code });
}

const VIDEO_TYPE = /^(?:video\/|application\/(?:octet-stream|binary|mp4)\s*(?:;|$))/i;

/** A login portal or proxy may answer with a page and status 200. Such a page must not be saved as a video. */
export async function requireVideoReply(reply: Response): Promise<void> {
  if (reply.ok && VIDEO_TYPE.test(reply.headers.get('content-type') ?? '')) return;
  const error = await downloadResponseError(reply);
  if (reply.ok && !error.code) error.message = '服务器没有返回视频文件，请刷新任务后重试';
  throw error;
}

/** True if the error says that the video isn't ready yet. */
export function isPendingVideo(error: unknown): boolean {
  const code = String(factsOf(error).code ?? '').toLowerCase();
  return (
    code === 'video_result_pending' ||
    code === 'video_task_processing' ||
    /成片.{0,12}(?:准备|处理中)|视频.{0,12}(?:尚未生成完成|生成中|处理中)/s.test(messageOf(error))
  );
}

/** The message for a customer whose video couldn't be read. */
export function downloadErrorNotice(error: unknown): string {
  if (isPendingVideo(error)) return '成片仍在准备，请稍后重试。';
  const { status = 0, code } = factsOf(error);
  const message = bridgeMessage(error) || '下载失败，请稍后重试';
  return status >= 500 && !code && /^(?:下载请求失败|视频读取失败)/.test(message)
    ? `视频服务暂时无法连接（HTTP ${status}），请稍后重试；若模型列表也无法加载，请检查网络，或在应用菜单导出连接诊断。`
    : customerErrorMessage(message);
}
