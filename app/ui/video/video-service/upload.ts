/*
 * Turns one file into a reference that a submission can carry: images are optimized first and go
 * to one endpoint, other kinds go unchanged to another, and both replies are reduced to the same
 * shape.
 */
import { objectOf, stringOf } from '../../../rules/records.ts';
import type { ReferenceKind, VideoReference } from '../../../rules/workflow/video-run.ts';
import { api } from '../request.ts';
import { IMAGE_NORMALIZATION, optimizeImageForUpload } from '../uploads/upload-image.ts';
import { throwUnlessSignedIn, whileSignedIn, refused } from './account.ts';

/** Uploads a file and returns its reference for a submission. `noAddress` is the error's text if the upload gives no address. */
export async function uploadReference(
  owner: string,
  original: File,
  type: ReferenceKind,
  noAddress: string,
): Promise<Omit<VideoReference, 'id' | 'name'>> {
  throwUnlessSignedIn(owner);
  const isImage = type === 'image';
  const file = isImage ? await whileSignedIn(owner, optimizeImageForUpload(original)) : original;
  const body = new FormData();
  // Optimizing may return another File, so the original name is passed explicitly.
  body.set('file', file, original.name);
  body.set('originalName', original.name);
  if (!isImage) body.set('mediaType', type);
  const reply = await whileSignedIn(owner, api(isImage ? '/api/upload-image' : '/api/upload-media', { method: 'POST', body }));
  const item = objectOf(isImage ? reply.image : reply.media);
  const url = stringOf(item.url);
  // Only an absolute http or https address passes; a relative path or a missing url is refused
  // with 502.
  if (!/^https?:\/\//i.test(url)) throw refused(noAddress, 502);
  return {
    type,
    url,
    status: 'ok',
    contentType: stringOf(item.mimeType) || file.type,
    audioNormalization: stringOf(item.audioNormalization),
    ...(isImage && { imageNormalization: IMAGE_NORMALIZATION }),
  };
}
