// Converts between encoded pictures and pixels.
import sharp from 'sharp';
import { decodeBmp } from './bmp.ts';
import { type ImageHeader, isBmp } from './header.ts';
import type { Picture } from './types.ts';

const MAX_PNG_BYTES = 8 * 1024 * 1024;
const JPEG_QUALITY = 95;

// The library's cache belongs to the process and would keep pixels after the worker has gone.
sharp.cache(false);

const imageOf = ({ pixels, width, height }: Picture) => sharp(pixels, { raw: { width, height, channels: 4 } });

async function pixelsOf(image: sharp.Sharp): Promise<Picture> {
  const { data, info } = await image.toColourspace('srgb').ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  return { pixels: data, width: info.width, height: info.height };
}

interface StoredPicture extends Picture {
  /** True if the file has more frames than the one that was read. */
  animated?: boolean;
}

/** Decodes the picture without rotating it. Before unpacking, refuses a file whose size isn't the one in `header`. */
export async function decode(bytes: Uint8Array, header: Pick<ImageHeader, 'width' | 'height'>): Promise<StoredPicture> {
  if (isBmp(bytes)) return decodeBmp(bytes, header.width, header.height);
  const unreadable = (cause: unknown) => {
    throw new Error('图片已损坏，无法读取，请重新上传', { cause });
  };
  const image = sharp(bytes, { failOn: 'error' });
  const { width, height, pages = 1 } = await image.metadata().catch(unreadable);
  if (width !== header.width || height !== header.height) throw new Error('图片尺寸校验失败');
  return { ...(await pixelsOf(image).catch(unreadable)), animated: pages > 1 };
}

export const resize = (picture: Picture, width: number, height: number): Promise<Picture> =>
  pixelsOf(imageOf(picture).resize(width, height, { fit: 'fill', kernel: 'lanczos3' }));

/** Encodes as PNG. If the PNG is too large, encodes as JPEG on a white background; this also changes `picture` itself. */
export async function encode(picture: Picture): Promise<{ bytes: Uint8Array; mimeType: string }> {
  const png = await imageOf(picture).png({ compressionLevel: 3, adaptiveFiltering: true }).toBuffer();
  if (png.length <= MAX_PNG_BYTES) return { bytes: png, mimeType: 'image/png' };
  const { pixels } = picture;
  for (let at = 0; at < pixels.length; at += 4) {
    const alpha = pixels[at + 3]! / 255;
    if (alpha === 1) continue;
    for (let channel = at; channel < at + 3; channel++)
      pixels[channel] = Math.round(pixels[channel]! * alpha + 255 * (1 - alpha));
    pixels[at + 3] = 255;
  }
  return { bytes: await imageOf(picture).jpeg({ quality: JPEG_QUALITY }).toBuffer(), mimeType: 'image/jpeg' };
}

/** Puts the pixels into the order in which the picture is shown. Orientations 5 to 8 swap width and height. */
export function applyOrientation(pixels: Uint8Array, width: number, height: number, orientation: number): Picture {
  if (orientation === 1) return { pixels, width, height };
  const swaps = orientation >= 5;
  const mirrorsX = [2, 3, 7, 8].includes(orientation);
  const mirrorsY = [3, 4, 6, 7].includes(orientation);
  const shown = new Uint8Array(pixels.length);
  for (let y = 0, from = 0; y < height; y++) {
    const row = mirrorsY ? height - 1 - y : y;
    for (let x = 0; x < width; x++) {
      const column = mirrorsX ? width - 1 - x : x;
      const to = 4 * (swaps ? column * height + row : row * width + column);
      for (let channel = 0; channel < 4; channel++) shown[to + channel] = pixels[from++]!;
    }
  }
  return swaps ? { pixels: shown, width: height, height: width } : { pixels: shown, width, height };
}
