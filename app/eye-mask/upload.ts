// Sends a masked picture to the cloud. Uploading costs nothing, so a failed upload may be tried again.
import { cloudJson } from '../road/cloud-json.ts';
import type { Fetch } from '../road/fetch.ts';
import { Failure } from '../rules/failure.ts';
import { objectOf, stringOf } from '../rules/records.ts';
import { tries } from '../rules/waits.ts';
import { isSignedOut, isTransient, statusFailure } from './attempts.ts';
import type { EyeMaskResult } from './runtime/types.ts';

/**
 * Tested against the path alone, so a query string in the address doesn't matter. The file's name
 * may hold only lower-case hex digits and hyphens.
 */
const STORED_UPLOAD = /^\/api\/uploaded-image\/uploads\/[0-9a-f-]+\.(?:png|jpg)$/;

export interface UploaderOptions {
  origin: string;
  networkFetch: Fetch;
  /** Time limit of one try. */
  timeoutMs?: number;
  retryDelayMs?: number;
}

const refused = (reply: Response) =>
  statusFailure(reply, isSignedOut(reply) ? '登录或素材权限已失效，请重新登录后重试' : '本地挡眼图片上传失败，请重试');

export function createReferenceUploader({ origin, networkFetch, timeoutMs = 45_000, retryDelayMs = 800 }: UploaderOptions) {
  // `current` runs before each request is built and again once it has settled. If it throws after
  // the request, its error replaces the reply or the request's own error.
  return async (
    result: Pick<EyeMaskResult, 'bytes' | 'mimeType'>,
    headers: Headers,
    signal: AbortSignal,
    current: () => void,
  ): Promise<string> => {
    const body = new FormData();
    const name = result.mimeType === 'image/jpeg' ? 'eye-cover.jpg' : 'eye-cover.png';
    body.set('file', new Blob([new Uint8Array(result.bytes)], { type: result.mimeType }), name);
    // The pause grows with the number that `tries` passes in: 800 ms for 1 and 1600 ms for 2 with
    // the default delay.
    const reply = await tries({ count: 3, pauseMs: n => retryDelayMs * n, again: isTransient, signal }, () => {
      current();
      // A `Request` body can be read only once, so each try builds a new request from the same
      // form data.
      const request = new Request(`${origin}/api/upload-image`, { method: 'POST', headers, body, signal });
      return cloudJson(networkFetch, request, { ms: timeoutMs, failure: refused }).finally(current);
    });
    const address = stringOf(objectOf(objectOf(reply).image).url);
    if (!URL.canParse(address)) throw new Failure('本地挡眼图片上传未返回有效地址，请检查图片存储配置');
    const url = new URL(address);
    // `URL.origin` has no trailing slash, so the `origin` option must be written without one to
    // match.
    if (url.origin !== origin || !STORED_UPLOAD.test(url.pathname))
      throw new Failure('本地挡眼图片未保存到云端，请检查图片存储配置');
    return url.href;
  };
}
