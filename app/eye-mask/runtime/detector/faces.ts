// Finds the faces in a picture. The network runs at two sizes, because at the larger one it misses faces that fill the picture.
import type { FaceRow } from '../types.ts';
import { runYuNetGraph, STRIDES } from './graph.ts';
import { type DetectorInput, prepareDetectorInput } from './input.ts';
import type { Tensor } from './network.ts';

/**
 * Counts pixels of the unscaled picture. At four bytes a pixel, the largest accepted buffer has 96
 * million bytes.
 */
const MAX_PIXELS = 24_000_000;
const MAX_CANDIDATES = 5000;
/**
 * A row holds x, y, width and height, then five landmark points as x and y at 4 to 13, so the
 * score comes at 14.
 */
const SCORE_INDEX = 14;

interface DetectionSettings {
  /** The long side of the picture is reduced to this in the first pass, and to half of it in the second. */
  maxSide?: number;
  scoreThreshold?: number;
  multiScale?: boolean;
}

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

/**
 * Turns the raw outputs into rows in the picture's coordinates. A cell has one value in `cls` and
 * `obj`, four in `bbox` and ten in `kps`, and cells are counted row by row.
 */
export function decodeFaceHeads(heads: Map<string, Tensor>, input: DetectorInput, scoreThreshold: number): FaceRow[] {
  const rows: FaceRow[] = [];
  for (const stride of STRIDES) {
    const head = (kind: string) => heads.get(`${kind}_${stride}`)!.data;
    const [classes, objects, boxes, landmarks] = [head('cls'), head('obj'), head('bbox'), head('kps')];
    const columns = input.width / stride;
    for (let cell = 0; cell < classes.length; cell++) {
      // The score is the geometric mean of both values: 0.9 and 0.4 give the root of 0.36, which
      // is 0.6.
      const score = Math.sqrt(clamp(classes[cell]!, 0, 1) * clamp(objects[cell]!, 0, 1));
      // Written as a negation so that a NaN score is dropped too.
      if (!(score >= scoreThreshold)) continue;
      const column = cell % columns;
      const row = Math.floor(cell / columns);
      const [shiftX = 0, shiftY = 0, logWidth = 0, logHeight = 0] = boxes.subarray(4 * cell, 4 * cell + 4);
      const [width, height] = [Math.exp(logWidth), Math.exp(logHeight)];
      const points = Array.from(landmarks.subarray(10 * cell, 10 * cell + 10), (value, n) => value + (n % 2 ? row : column));
      // With stride 8, column 5, row 3, shifts of 0.5 and log sizes of 0, the box is one cell wide
      // and starts at 5, so at pixel 40 before `xScale`.
      const inCells = [column + shiftX - width / 2, row + shiftY - height / 2, width, height, ...points];
      // Horizontal values sit at even places and vertical ones at odd places, so the place picks
      // the factor. The score is added afterwards and stays unscaled.
      rows.push([...inCells.map((value, n) => value * stride * (n % 2 ? input.yScale : input.xScale)), score]);
    }
  }
  return rows;
}

/**
 * Two 10 by 10 boxes that are 5 apart across share 50 of 150, which is 0.33 and just under the
 * default threshold.
 */
function intersectionOverUnion([xa = 0, ya = 0, wa = 0, ha = 0]: FaceRow, [xb = 0, yb = 0, wb = 0, hb = 0]: FaceRow): number {
  const across = Math.max(0, Math.min(xa + wa, xb + wb) - Math.max(xa, xb));
  const down = Math.max(0, Math.min(ya + ha, yb + hb) - Math.max(ya, yb));
  return (across * down) / (wa * ha + wb * hb - across * down);
}

/** If boxes overlap a lot, only the one with the highest score stays. */
export function suppressOverlaps(rows: readonly FaceRow[], threshold = 0.35, limit = 100): FaceRow[] {
  const kept: FaceRow[] = [];
  for (const row of rows.toSorted((a, b) => b[SCORE_INDEX]! - a[SCORE_INDEX]!).slice(0, MAX_CANDIDATES)) {
    if (!kept.some(other => intersectionOverUnion(row, other) >= threshold)) kept.push(row);
    if (kept.length >= limit) break;
  }
  return kept;
}

/** The faces of a picture, highest score first. */
export function detectFaces(rgba: Uint8Array, width: number, height: number, settings: DetectionSettings = {}): FaceRow[] {
  const whole = [width, height].every(side => Number.isInteger(side) && side >= 1);
  if (!whole || width * height > MAX_PIXELS || !ArrayBuffer.isView(rgba) || rgba.byteLength !== width * height * 4) {
    throw new Error('Invalid face detection image');
  }
  const maxSide = clamp(Number(settings.maxSide) || 640, 320, 960);
  const threshold = clamp(Number(settings.scoreThreshold) || 0.75, 0.4, 0.99);
  // A 300 by 200 picture isn't reduced in either pass, so the second would repeat the first and is
  // skipped.
  const searched = new Set<string>();
  const candidates = (settings.multiScale === false ? [maxSide] : [maxSide, maxSide / 2]).flatMap(side => {
    const input = prepareDetectorInput(rgba, width, height, side);
    const size = `${input.resizedWidth}x${input.resizedHeight}`;
    if (searched.has(size)) return [];
    searched.add(size);
    // The network must finish with one size before the next is prepared, because both sizes use
    // the same input buffer.
    return decodeFaceHeads(runYuNetGraph(input.data, input.width, input.height), input, threshold);
  });
  return suppressOverlaps(candidates);
}
