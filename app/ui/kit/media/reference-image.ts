// Reference images for image jobs: which files are allowed, their upload, and the only form of address that a job may use.
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { cut } from '../../../rules/text.ts';
import type { ImageReference } from '../contracts/image.ts';
import { type ImageRequestOptions, imageRequest } from '../image-job.ts';
import { withUserMessage } from '../request.ts';

export const REFERENCE_TYPES: readonly string[] = ['image/png', 'image/jpeg', 'image/webp'];
export const UPLOAD_FAILED = '参考图上传失败，请重新选择';
const UPLOAD_MS = 60_000;
const NAME_LENGTH = 120;

export const isReferenceFile = (file: Blob | undefined): boolean =>
  file !== undefined && REFERENCE_TYPES.includes(file.type) && file.size > 0;

/** The path of an image that was uploaded to this site; fails for any other address. */
export function referenceUrl(value: unknown): string {
  const url = typeof value === 'string' && URL.canParse(value, location.origin) ? new URL(value, location.origin) : null;
  const isPlain = url?.origin === location.origin && !url.username && !url.password && !url.search && !url.hash;
  if (!isPlain || !/^\/api\/uploaded-image\/uploads\/[0-9a-f-]+\.(?:png|jpg|webp)$/i.test(url.pathname))
    throw new Failure('参考图上传地址无效，请重新上传');
  return url.pathname;
}

/** Checks a reference that was stored, or that another page sent. Throws if its address isn't allowed. */
export function referenceOf(value: unknown, defaultName = '参考图片'): ImageReference {
  const { url, name } = objectOf(value);
  return { url: referenceUrl(url), name: cut((typeof name === 'string' && name) || defaultName, NAME_LENGTH) };
}

export async function uploadReferenceImage(file: File, options: ImageRequestOptions = {}): Promise<ImageReference> {
  const form = new FormData();
  form.append('file', file, file.name);
  const reply = await imageRequest<{ ok?: unknown; image?: unknown } | null>('/api/upload-image', {
    method: 'POST',
    form,
    timeoutMs: UPLOAD_MS,
    timeoutText: '参考图上传超时，请重新选择',
    ...options,
  }).catch(error => Promise.reject(withUserMessage(error)));
  const { url } = objectOf(reply?.image);
  if (!reply?.ok || typeof url !== 'string') throw new Failure(UPLOAD_FAILED);
  return referenceOf({ url, name: file.name }, '参考图');
}
