import { dataAddress } from '../../kit/media/picture.ts';
import { VideoFailure } from '../failure.ts';

/** Marks a picture that `optimizeImageForUpload` has prepared. */
export const IMAGE_NORMALIZATION = '300-2048-ratio-v2';

const MIN_SIDE_PX = 300;
const MAX_SIDE_PX = 2048;
/** Types that the generation service reads as they are. */
const ACCEPTED_TYPES = new Set(['image/png', 'image/jpeg', 'image/webp']);

const isDrawing = ({ type, name }: File) => type === 'image/svg+xml' || /\.svg$/i.test(name);

/**
 * Draws an SVG as large as the service allows, because an SVG has no size in pixels. Only an image element can read an SVG, and
 * one that contains HTML text may be drawn only from a data address.
 */
async function rasterize(file: File): Promise<ImageBitmap> {
  const drawing = new Image();
  drawing.src = await dataAddress(new Blob([file], { type: 'image/svg+xml' }));
  await drawing.decode();
  const scale = MAX_SIDE_PX / Math.max(drawing.naturalWidth, drawing.naturalHeight);
  const canvas = new OffscreenCanvas(Math.round(drawing.naturalWidth * scale), Math.round(drawing.naturalHeight * scale));
  canvas.getContext('2d')?.drawImage(drawing, 0, 0, canvas.width, canvas.height);
  return canvas.transferToImageBitmap();
}

/**
 * Returns the picture in a size that the generation service accepts: no side above 2048, and none below 300 if the ratio allows
 * that. A PNG, JPEG or WebP picture that fits is uploaded as it is, because every new encoding costs quality.
 */
export async function optimizeImageForUpload(file: File): Promise<File> {
  let picture: ImageBitmap;
  try {
    picture = await (isDrawing(file) ? rasterize(file) : createImageBitmap(file, { imageOrientation: 'from-image' }));
  } catch {
    throw new VideoFailure('图片无法读取，请更换图片后重试');
  }
  try {
    const { width, height } = picture;
    const enlarge = Math.max(1, MIN_SIDE_PX / Math.min(width, height));
    const scale = Math.min(enlarge, MAX_SIDE_PX / Math.max(width, height));
    if (scale === 1 && ACCEPTED_TYPES.has(file.type)) return file;
    const canvas = new OffscreenCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
    const pen = canvas.getContext('2d');
    if (!pen) throw new VideoFailure('图片处理失败，请重试');
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
    // A JPEG stays a JPEG. Every other picture may be transparent and becomes a PNG.
    const type = file.type === 'image/jpeg' ? file.type : 'image/png';
    const made = await canvas.convertToBlob({ type, quality: 0.92 });
    const name = file.name.replace(/\.[^.]+$/, '') || 'image';
    return new File([made], `${name}.${type === 'image/jpeg' ? 'jpg' : 'png'}`, { type });
  } finally {
    picture.close();
  }
}
