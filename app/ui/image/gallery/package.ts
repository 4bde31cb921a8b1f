// Several images as one package, which goes to the disk while the next images are still being fetched: the browser loses what a
// page hands over as a whole once that is some hundred MiB large.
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

/** False when the user wanted no file. The first image that can't be had ends it, and nothing of the package stays. */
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
    file?.giveUp();
    throw error;
  }
}
