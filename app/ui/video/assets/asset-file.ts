// Reads the file of a library asset, and finds the file extension for a MIME type.
import { fromBase64 } from '../../../rules/bytes.ts';
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { assetMediaType, isSaved } from './helpers.ts';
import type { PageAsset } from './state.ts';

/**
 * One limit for the request and the body together, not for each of them.
 */
const READ_MS = 60_000;
const USUAL_TYPES = { video: 'video/mp4', audio: 'audio/mpeg', image: 'image/png' } as const;
export const usualTypeOf = (asset: Pick<PageAsset, 'mediaType'>): string => USUAL_TYPES[assetMediaType(asset)];

/**
 * The first match wins, so the order matters. The video rules come first: `video/mp4` gives .mp4,
 * while `audio/mp4` falls through to .m4a. `audio/ogg; codecs=opus` gives .ogg, because that rule
 * stands before the one for opus.
 */
const EXTENSIONS = [
  [/^video\/.*webm/, '.webm'],
  [/^video\/.*quicktime/, '.mov'],
  [/^video\//, '.mp4'],
  [/mpeg/, '.mp3'],
  [/wav/, '.wav'],
  [/mp4|m4a/, '.m4a'],
  [/aac/, '.aac'],
  [/ogg/, '.ogg'],
  [/flac/, '.flac'],
  [/opus/, '.opus'],
  [/jpeg/, '.jpg'],
  [/webp/, '.webp'],
  [/gif/, '.gif'],
  [/svg/, '.svg'],
  [/avif/, '.avif'],
  [/bmp/, '.bmp'],
] as const;

/** Matches loosely, because MIME types come in many spellings. An unknown type counts as a picture. */
export function extensionFromMimeType(type: string): string {
  const plain = type.toLowerCase();
  return EXTENSIONS.find(([pattern]) => pattern.test(plain))?.[1] ?? '.png';
}

/**
 * Stops at the first semicolon or comma, so `data:image/PNG;base64,...` gives `image/png`. An
 * address without a type gives an empty string, which lets callers choose a default.
 */
export const mimeTypeFromDataUrl = (dataUrl: string): string => /^data:([^;,]*)/i.exec(dataUrl)?.[1]?.toLowerCase() ?? '';

export function dataUrlToFile(dataUrl: string, name: string): File {
  const comma = dataUrl.indexOf(',');
  if (comma < 0) throw new Failure('资产图片数据无效');
  const type = mimeTypeFromDataUrl(dataUrl) || 'image/png';
  // Everything after the first comma is decoded as base64.
  const bytes = fromBase64(dataUrl.slice(comma + 1)) as Uint8Array<ArrayBuffer>;
  return new File([bytes], (name || 'asset') + extensionFromMimeType(type), { type });
}

async function readSaved(asset: PageAsset, name: string, signal?: AbortSignal): Promise<File> {
  const limit = deadline(signal, { totalMs: READ_MS, total: () => new Failure('素材读取超时，请稍后重试') });
  try {
    const address = asset.dataUrl || asset.url || '';
    const reply = await limit.wait(() => fetch(address, { credentials: 'include', cache: 'no-store', signal: limit.signal }));
    if (!reply.ok) {
      // The body of a refused reply isn't needed, so it is cancelled. A failure to cancel is
      // swallowed, or it would surface as an unhandled rejection beside the real error.
      void reply.body?.cancel().catch(() => undefined);
      throw new Failure('资产文件读取失败，请刷新后重试');
    }
    const data = await limit.wait(() => reply.blob());
    // A reply can succeed and still carry the wrong thing, such as an HTML page in place of a
    // picture. The type must therefore begin with the asset's own media type.
    if (!data.size || !data.type.startsWith(`${assetMediaType(asset)}/`)) throw new Failure('资产文件类型无效');
    return new File([data], name + extensionFromMimeType(data.type), { type: data.type });
  } finally {
    // Runs on success and failure alike, so the deadline doesn't outlive the read.
    limit.close();
  }
}

export async function assetToFile(asset: PageAsset, { signal }: { signal?: AbortSignal } = {}): Promise<File> {
  signal?.throwIfAborted();
  if (asset.mediaMissing) throw new Failure(`“${asset.name}”原文件已失效，请在项目资产库重新上传`);
  const name = asset.name || 'asset';
  // A saved asset is read from its address even if it also has a blob in memory.
  if (isSaved(asset)) return readSaved(asset, name, signal);
  const { blob } = asset;
  // With no data URL either, the empty string has no comma, so this ends in a Failure and not in
  // an empty file.
  if (!blob) return dataUrlToFile(asset.dataUrl ?? '', name);
  const extension = extensionFromMimeType(asset.mimeType || blob.type || usualTypeOf(asset));
  return new File([blob], name + extension, { type: asset.mimeType || blob.type || 'image/png' });
}
