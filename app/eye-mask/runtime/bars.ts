// Paints bars onto RGBA pixels, in place.
import type { Box, MaskRectangle } from './types.ts';

const VEIL_OPACITY = 0.95;
const BLUR_RADIUS = 4;
/**
 * The weights follow exp(-d² / 8) for distances d from -4 to 4, which is a Gaussian with a
 * standard deviation of 2.
 */
const GAUSSIAN = Array.from({ length: 2 * BLUR_RADIUS + 1 }, (_, index) => Math.exp(-((index - BLUR_RADIUS) ** 2) / 8));
/**
 * Scaled to add up to 1, so that the middle of a large enough bar becomes fully black.
 */
const BLUR_WEIGHTS = GAUSSIAN.map(weight => weight / GAUSSIAN.reduce((sum, one) => sum + one));

/** Paints black rectangles, which include their last row and column. */
export function paintBlackBars(pixels: Uint8Array, width: number, _height: number, rectangles: readonly Box[]): void {
  for (const { x1, y1, x2, y2 } of rectangles) {
    // Both ends are included here, unlike in the other two painters: x1 = 2 and x2 = 4 paint three
    // columns. Nothing is clipped, so the rectangle must lie inside the picture.
    for (let y = y1; y <= y2; y++) {
      for (let x = x1; x <= x2; x++) pixels.set([0, 0, 0, 255], 4 * (y * width + x));
    }
  }
}

/** Mirrors an index outside the picture back into it, so that a bar doesn't fade where it touches the picture's edge. */
function mirror(index: number, size: number): number {
  // For a single row or column the period below would be 0, and the remainder NaN.
  if (size === 1) return 0;
  // The pattern repeats every 2 * size - 2 steps, and the edge pixel isn't doubled. With size 5,
  // index -2 becomes 2, and index 6 becomes 8 - 6 = 2.
  const folded = Math.abs(index) % (2 * size - 2);
  return folded < size ? folded : 2 * size - 2 - folded;
}

function inRoundedBar({ x1, y1, x2, y2, radius = 1 }: MaskRectangle, x: number, y: number): boolean {
  if (x < x1 || x >= x2 || y < y1 || y >= y2) return false;
  // These are the centres of the corner circles. A bar from 0 to 10 with radius 3 has them at 3
  // and 6.
  const [left, right, top, bottom] = [x1 + radius, x2 - radius - 1, y1 + radius, y2 - radius - 1];
  // Everything level with the space between the centres is inside. Only the four corner areas need
  // the distance test.
  if ((x >= left && x <= right) || (y >= top && y <= bottom)) return true;
  // Measures from the nearest centre. With centres at 3 and radius 3, pixel (0, 0) gives 9 + 9 =
  // 18 > 9 and is outside, while (1, 1) gives 4 + 4 = 8 and is inside.
  const across = Math.min(Math.abs(x - left), Math.abs(x - right));
  const down = Math.min(Math.abs(y - top), Math.abs(y - bottom));
  return across ** 2 + down ** 2 <= radius ** 2;
}

/** Paints black bars with soft edges. Nothing outside a rectangle changes. */
export function paintSoftBars(pixels: Uint8Array, width: number, height: number, rectangles: readonly MaskRectangle[]): void {
  for (const bar of rectangles) {
    const columns = bar.x2 - bar.x1;
    // The blur runs along the rows first and down the columns afterwards, which takes 9 + 9 steps
    // for a pixel instead of 81. The second pass looks 4 rows up and down, so this buffer has 4
    // extra rows at each end.
    const blurredRows = Float64Array.from({ length: columns * (bar.y2 - bar.y1 + 2 * BLUR_RADIUS) }, (_, index) => {
      const x = bar.x1 + (index % columns);
      const y = mirror(bar.y1 - BLUR_RADIUS + Math.floor(index / columns), height);
      return BLUR_WEIGHTS.reduce(
        (sum, weight, k) => (inRoundedBar(bar, mirror(x + k - BLUR_RADIUS, width), y) ? sum + weight : sum),
        0,
      );
    });
    for (let y = bar.y1; y < bar.y2; y++) {
      for (let x = bar.x1; x < bar.x2; x++) {
        // The buffer starts 4 rows above the bar, so entry y - y1 + k is the picture's row y + k -
        // 4.
        const blurred = BLUR_WEIGHTS.reduce(
          (sum, weight, k) => sum + weight * blurredRows[(y - bar.y1 + k) * columns + x - bar.x1]!,
          0,
        );
        // The weights can add up to slightly more than 1 through rounding, hence the limit.
        // Coverage then moves in steps of 1/255.
        const coverage = Math.round(Math.min(1, blurred) * 255) / 255;
        const at = 4 * (y * width + x);
        // Mixes the colour towards black: 200 at a coverage of 128/255 becomes 99.
        for (let channel = at; channel < at + 3; channel++) pixels[channel] = Math.floor(pixels[channel]! * (1 - coverage));
        // Alpha moves towards 255, so a bar also hides what lies behind a transparent picture.
        pixels[at + 3] = Math.round(pixels[at + 3]! + (255 - pixels[at + 3]!) * coverage);
      }
    }
  }
}

/** Paints translucent white over the rectangles. A pixel inside several rectangles is painted only once. */
export function paintVeil(pixels: Uint8Array, width: number, height: number, rectangles: readonly Box[]): void {
  // Marks painted pixels, because a second coat would make overlapping areas whiter than the rest.
  const veiled = new Uint8Array(width * height);
  for (const { x1, y1, x2, y2 } of rectangles) {
    for (let y = y1; y < y2; y++) {
      for (let index = y * width + x1; index < y * width + x2; index++) {
        if (veiled[index]) continue;
        veiled[index] = 1;
        const at = 4 * index;
        // The share of the old pixel that shows through. It is 0.05 for an opaque pixel, so black
        // becomes 242, and 0 for a transparent one, which turns white with alpha 242.
        const showing = (pixels[at + 3]! / 255) * (1 - VEIL_OPACITY);
        const opacity = VEIL_OPACITY + showing;
        for (let channel = at; channel < at + 3; channel++) {
          // Colours are stored without alpha multiplied in, so the mix is divided by the new
          // opacity.
          pixels[channel] = Math.round((255 * VEIL_OPACITY + pixels[channel]! * showing) / opacity);
        }
        pixels[at + 3] = Math.round(opacity * 255);
      }
    }
  }
}
