// Packs several images into one ZIP file, which is written to the disk while the images are fetched. A page can't hand over the
// whole file at the end: the browser loses files of some hundred MiB.
import { Failure } from '../../../rules/failure.ts';
import { BROKEN_OFF } from '../../../rules/manual-downloads.ts';
import { assertZipSize, checksumOf, sizeInZip } from '../../../rules/zip.ts';
import { openPackage } from '../../kit/media/package-file.ts';
import type { GrowingFile } from '../../kit/media/save-file.ts';

const TOO_MANY = '图片过多，请分批选择下载';

export interface PackedImage {
  name: string;
  blob: Blob;
}

/** Returns false if the user has cancelled. If an image can't be fetched, the whole package is given up and leaves no file. */
export async function buildZip(images: AsyncIterable<PackedImage>, count: number, save: () => GrowingFile): Promise<boolean> {
  assertZipSize(count, 0, TOO_MANY);
  let size = 0;
  let file: GrowingFile | undefined;
  try {
    let zip: ReturnType<typeof openPackage> | undefined;
    for await (const { name, blob } of images) {
      size += sizeInZip(name, blob.size);
      assertZipSize(count, size, TOO_MANY);
      const parts: Uint8Array<ArrayBuffer>[] = [];
      const checksum = await checksumOf(blob, slice => parts.push(slice));
      file ??= save();
      zip ??= openPackage(file, count);
      await zip.add(name, { parts, size: blob.size, checksum });
      if (file.end) break;
    }
    const end = await zip?.close();
    if (end?.state !== 'completed' && end?.state !== 'cancelled') throw new Failure(end?.message || BROKEN_OFF);
    return end.state === 'completed';
  } catch (error) {
    file?.cancel();
    throw error;
  }
}
