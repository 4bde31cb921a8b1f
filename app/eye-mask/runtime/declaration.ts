/*
 * Turns a picture upside down and stamps a declaration onto it. The stamp's artwork is decoded on
 * first use and kept for later pictures. Its size follows the picture's shorter side, and `sample`
 * scales it by mixing neighbouring pixels. The turn must come before the stamp, or the stamp would
 * be upside down too.
 */
import { DECLARATION_PICTURE } from './artwork.ts';
import { applyOrientation, decode } from './pictures.ts';
import type { Box, Picture } from './types.ts';

const SIZE = { width: 256, height: 80 };
const UPSIDE_DOWN = 3;
/**
 * Holds the promise, not the picture, so calls that overlap share one decoding.
 */
let declaration: Promise<Picture> | undefined;

/** Interpolates one channel between four pixels. Outside the picture, the pixels at its edge count. */
function sample({ pixels, width, height }: Picture, x: number, y: number, channel: number): number {
  const inside = (index: number, size: number) => Math.min(size - 1, Math.max(0, index));
  const at = (column: number, row: number) => pixels[4 * (inside(row, height) * width + inside(column, width)) + channel]!;
  const [left, top] = [Math.floor(x), Math.floor(y)];
  // Mixes two neighbours in a row by distance: x = 2.25 takes 0.75 of column 2 and 0.25 of column
  // 3. The return line mixes two such rows in the same way.
  const along = (row: number) => at(left, row) * (1 - (x - left)) + at(left + 1, row) * (x - left);
  return Math.round(along(top) * (1 - (y - top)) + along(top + 1) * (y - top));
}

/** Turns the picture by 180° in place, then stamps "AI 生成" upright into its bottom right corner. Returns the stamp's position. */
export async function rotateWithDeclaration(pixels: Uint8Array, width: number, height: number): Promise<Box> {
  const shorter = Math.min(width, height);
  // Checked before the pixels are touched, so a refused picture stays as it was.
  if (shorter < 64) throw new Error('倒转并声明需要宽高至少 64 像素的图片');
  // A half turn keeps width and height, so the result fits back into the same array.
  pixels.set(applyOrientation(pixels, width, height, UPSIDE_DOWN).pixels);

  declaration ??= decode(Buffer.from(DECLARATION_PICTURE, 'base64'), SIZE);
  const stamp = await declaration;
  // The height is 6.5% of the shorter side, from 16 to 120 pixels. A shorter side of 1000 gives
  // 65, with a width of 208 and a margin of 20.
  const stampHeight = Math.min(120, Math.max(16, Math.round(shorter * 0.065)));
  const stampWidth = Math.round((stampHeight * SIZE.width) / SIZE.height);
  const margin = Math.max(2, Math.round(stampHeight * 0.3));
  const x1 = Math.max(0, width - margin - stampWidth);
  const y1 = height - margin - stampHeight;
  for (let row = 0; row < stampHeight; row++) {
    // Maps pixel centres to pixel centres, hence the two halves. At a stamp height of 16, row 0
    // reads the artwork at 0.5 * 5 - 0.5 = 2.
    const y = ((row + 0.5) * SIZE.height) / stampHeight - 0.5;
    for (let column = 0; column < stampWidth; column++) {
      const x = ((column + 0.5) * SIZE.width) / stampWidth - 0.5;
      const colour = [0, 1, 2].map(channel => sample(stamp, x, y, channel));
      // Alpha is set to 255, so the stamp is opaque even on a transparent picture.
      pixels.set([...colour, 255], 4 * ((y1 + row) * width + x1 + column));
    }
  }
  // x2 and y2 lie just past the stamp's last column and row.
  return { x1, y1, x2: x1 + stampWidth, y2: y1 + stampHeight };
}
