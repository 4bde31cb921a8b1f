export interface DetectorInput {
  /** Blue, green and red planes with values from 0 to 255. The next call overwrites them. */
  data: Float32Array;
  /** The picture's size after resizing, rounded up to multiples of 32. The added pixels are 0. */
  width: number;
  height: number;
  /** Factors from the detector's coordinates to the picture's. */
  xScale: number;
  yScale: number;
  resizedWidth: number;
  resizedHeight: number;
}

let buffer = new Float32Array(0);

/** Reduces a picture to `maxSide` (never enlarges it) and puts it on a white background. */
export function prepareDetectorInput(
  rgba: Uint8Array,
  sourceWidth: number,
  sourceHeight: number,
  maxSide: number,
): DetectorInput {
  const scale = Math.min(1, maxSide / Math.max(sourceWidth, sourceHeight));
  const resizedWidth = Math.max(1, Math.round(sourceWidth * scale));
  const resizedHeight = Math.max(1, Math.round(sourceHeight * scale));
  const width = Math.ceil(resizedWidth / 32) * 32;
  const height = Math.ceil(resizedHeight / 32) * 32;
  if (buffer.length < 3 * width * height) buffer = new Float32Array(3 * width * height);
  const data = buffer.subarray(0, 3 * width * height).fill(0);
  const xScale = sourceWidth / resizedWidth;
  const yScale = sourceHeight / resizedHeight;

  const onWhite = (x: number, y: number, channel: number) => {
    const at = 4 * (y * sourceWidth + x);
    const alpha = rgba[at + 3]! / 255;
    return rgba[at + channel]! * alpha + 255 * (1 - alpha);
  };
  for (let row = 0; row < resizedHeight; row++) {
    const y = Math.max(0, (row + 0.5) * yScale - 0.5);
    const y0 = Math.floor(y);
    const y1 = Math.min(sourceHeight - 1, y0 + 1);
    for (let column = 0; column < resizedWidth; column++) {
      const x = Math.max(0, (column + 0.5) * xScale - 0.5);
      const x0 = Math.floor(x);
      const x1 = Math.min(sourceWidth - 1, x0 + 1);
      for (let plane = 0; plane < 3; plane++) {
        const upper = onWhite(x0, y0, 2 - plane) * (1 - (x - x0)) + onWhite(x1, y0, 2 - plane) * (x - x0);
        const lower = onWhite(x0, y1, 2 - plane) * (1 - (x - x0)) + onWhite(x1, y1, 2 - plane) * (x - x0);
        data[(plane * height + row) * width + column] = Math.round(upper * (1 - (y - y0)) + lower * (y - y0));
      }
    }
  }
  return { data, width, height, xScale, yScale, resizedWidth, resizedHeight };
}
