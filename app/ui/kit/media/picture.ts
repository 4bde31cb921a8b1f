// Smaller copies of pictures: previews for lists, and pictures small enough to be sent inside a request.
import { toBase64 } from '../../../rules/bytes.ts';

/** A file, or something that can be drawn as it is. */
export type Picture = Blob | { source: CanvasImageSource; width: number; height: number };

interface Encoding {
  type: 'image/webp' | 'image/jpeg' | 'image/png';
  /** JPEG has no transparency: without a white background, transparent parts turn black. */
  whiteGround?: boolean;
}

async function withDrawable<T>(picture: Picture, use: (drawable: Exclude<Picture, Blob>) => Promise<T>): Promise<T> {
  if ('source' in picture) return use(picture);
  const bitmap = await createImageBitmap(picture);
  try {
    return await use({ source: bitmap, width: bitmap.width, height: bitmap.height });
  } finally {
    bitmap.close();
  }
}

/**
 * Returns a copy whose longer side is at most `maxSide`. Smaller pictures aren't enlarged. Returns null if the encoder fails, and
 * throws if the file is broken.
 */
export const shrink = (picture: Picture, options: Encoding & { maxSide: number; quality?: number }): Promise<Blob | null> =>
  withDrawable(picture, async ({ source, width, height }) => {
    const scale = Math.min(1, options.maxSide / Math.max(width, height));
    const scaled = (length: number) => Math.max(1, Math.round(length * scale));
    const canvas = new OffscreenCanvas(scaled(width), scaled(height));
    // Draw in memory, because reading a picture back from the graphics card would hold up the page.
    const pen = canvas.getContext('2d', { willReadFrequently: true });
    if (!pen) return null;
    if (options.whiteGround) {
      pen.fillStyle = 'white';
      pen.fillRect(0, 0, canvas.width, canvas.height);
    }
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(source, 0, 0, canvas.width, canvas.height);
    return canvas.convertToBlob({ type: options.type, quality: options.quality }).catch(() => null);
  });

export const dataAddress = async (image: Blob): Promise<string> =>
  `data:${image.type};base64,${toBase64(new Uint8Array(await image.arrayBuffer()))}`;

/** Tries each size with each quality, in the given order. Returns the first data address that is short enough, or null. */
export const shrinkToFit = (
  picture: Picture,
  options: Encoding & { maxSides: readonly number[]; qualities: readonly number[]; maxLength: number },
): Promise<string | null> =>
  withDrawable(picture, async drawable => {
    for (const maxSide of options.maxSides)
      for (const quality of options.qualities) {
        const small = await shrink(drawable, { ...options, maxSide, quality });
        const address = small && (await dataAddress(small));
        if (address && address.length <= options.maxLength) return address;
      }
    return null;
  });
