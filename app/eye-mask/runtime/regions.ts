// Computes which areas of a face are covered. Eyes and mouth corners at implausible places in a face are left out.
import type { Box, FaceRegion, FaceRow, MaskRectangle } from './types.ts';

/**
 * Turns rows from the face detector into the rectangles to be covered; the painting happens
 * elsewhere. A row holds the box, then five points (two eyes, nose, two mouth corners), then the
 * score. The region functions share one path: keep the landmarks at plausible places, take their
 * span, size a bar from the face's box and fit it into the given width and height. They differ on
 * failure: `eyesMouthRegions` throws, while the others leave out the face. Only the classic
 * rectangles include `x2` and `y2`; in the others these lie just past the bar.
 */
type Point = { x: number; y: number };
type Face = Point & { w: number; h: number; eyes: [Point, Point]; nose: Point; mouth: [Point, Point] };

/** A vertical range, in heights of the face's box. */
type HeightRange = readonly [from: number, to: number];
/**
 * For a box with y = 50 and h = 100, this allows points from y = 35 to y = 165.
 */
const WHOLE_FACE: HeightRange = [-0.15, 1.15];
const SOFT_EYES: HeightRange = [-0.15, 0.65];
const REGION_RANGES: Record<FaceRegion, HeightRange> = { eyes: [-0.15, 0.7], mouth: [0.35, 1.15] };

export const NOT_FOUND: Record<FaceRegion, string> = {
  eyes: '未能定位参考图片眼部，请换一张清晰图片',
  mouth: '未能定位参考图片嘴部，请换一张清晰图片',
};

/**
 * The score at index 14 is the last value needed, hence 15. An empty row fails on its length, and
 * a single NaN or infinite value rejects the whole row.
 */
const isValid = (row: FaceRow) => row.length >= 15 && row.every(Number.isFinite) && row[2]! > 0 && row[3]! > 0;

function faceOf(row: FaceRow): Face {
  const point = (at: number) => ({ x: row[at]!, y: row[at + 1]! });
  return { ...point(0), w: row[2]!, h: row[3]!, eyes: [point(4), point(6)], nose: point(8), mouth: [point(10), point(12)] };
}

/**
 * Sideways the tolerance is the same for every range: 15% of the width beyond either edge. Points
 * exactly on a limit count as inside.
 */
const isInRange = ({ x, y }: Point, face: Face, [from, to]: HeightRange) =>
  x >= face.x - 0.15 * face.w && x <= face.x + 1.15 * face.w && y >= face.y + from * face.h && y <= face.y + to * face.h;

export const landmarkInFace = (point: Point, row: FaceRow): boolean => isInRange(point, faceOf(row), WHOLE_FACE);

export function isFrontalFace(row: FaceRow): boolean {
  const { w, nose, eyes } = faceOf(row);
  const [first, second] = eyes;
  const distance = Math.hypot(first.x - second.x, first.y - second.y);
  // The first test also protects the divisions below from a distance of zero. With w = 100 and
  // level eyes 40 apart, the ratio is 0.4, and the nose may be up to 18 pixels from their middle.
  return (
    distance > 1 &&
    distance / Math.max(1, w) >= 0.28 &&
    Math.abs(nose.x - (first.x + second.x) / 2) / distance <= 0.45 &&
    Math.abs(first.y - second.y) / distance <= 0.35
  );
}

export function roundHalfEven(value: number): number {
  // `Math.round` takes halves upwards, so only an odd result of a half needs correcting: 2.5 gives
  // 3 and becomes 2, while 3.5 gives 4 and stays.
  const rounded = Math.round(value);
  return rounded - value === 0.5 && rounded % 2 ? rounded - 1 : rounded;
}

/** The middle of some points, and how far they spread. */
function spanOf(points: readonly Point[]): Point & { across: number; down: number } {
  // Needs at least one point: with none, the minimum is Infinity and the middle becomes NaN. A
  // single point gives a spread of zero.
  const xs = points.map(point => point.x);
  const ys = points.map(point => point.y);
  const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
  return { x: (left + right) / 2, y: (top + bottom) / 2, across: right - left, down: bottom - top };
}

/** Returns the whole pixels of the picture that a bar around `centre` touches, or undefined if the bar is outside the picture. */
function barAround(centre: Point, barWidth: number, barHeight: number, width: number, height: number): Box | undefined {
  // Rounds outwards, so partly touched pixels are covered: a centre of 10 and a width of 5 give
  // 7.5 to 12.5, hence x1 = 7 and x2 = 13.
  const x1 = Math.max(0, Math.floor(centre.x - barWidth / 2));
  const y1 = Math.max(0, Math.floor(centre.y - barHeight / 2));
  const x2 = Math.min(width, Math.ceil(centre.x + barWidth / 2));
  const y2 = Math.min(height, Math.ceil(centre.y + barHeight / 2));
  return x2 > x1 && y2 > y1 ? { x1, y1, x2, y2 } : undefined;
}

/** The rectangles include their last row and column. A turned or tilted face gets a taller bar: its landmarks are less exact. */
export function classicBarRegions(faces: readonly FaceRow[], width: number, height: number): MaskRectangle[] {
  return faces.filter(isValid).flatMap(row => {
    const { w, h, eyes } = faceOf(row);
    const kept = eyes.filter(eye => landmarkInFace(eye, row));
    if (!kept.length) return [];
    const span = spanOf(kept);
    const frontal = isFrontalFace(row);
    // For a frontal face with w = 100 and eyes 40 apart, 74 loses to the minimum of 80, so the
    // half is 40. With eyes 50 apart, 84 wins. If only one eye was kept, the spread is 0 and the
    // minimum decides.
    const halfWidth = Math.max(span.across + 0.34 * w, (frontal ? 0.8 : 0.6) * w) / 2;
    const halfHeight = (span.down + (frontal ? 0.15 : 0.19) * h) / 2;
    const x1 = Math.max(0, roundHalfEven(span.x - halfWidth));
    const y1 = Math.max(0, roundHalfEven(span.y - halfHeight));
    // The last valid column is `width - 1` because it belongs to the bar. For the same reason x1 =
    // x2 is still a bar, one pixel wide.
    const x2 = Math.min(width - 1, roundHalfEven(span.x + halfWidth));
    const y2 = Math.min(height - 1, roundHalfEven(span.y + halfHeight));
    return x1 <= x2 && y1 <= y2 ? [{ x1, y1, x2, y2 }] : [];
  });
}

/** Largest face first. A bar that would begin outside the picture is moved in; one that would end outside is cut. */
export function softBarRegions(faces: readonly FaceRow[], width: number, height: number): MaskRectangle[] {
  // `filter` and `map` build new arrays, so sorting doesn't reorder the caller's faces.
  const bySize = faces
    .filter(isValid)
    .map(faceOf)
    .sort((a, b) => b.w * b.h - a.w * a.h);
  return bySize.flatMap(face => {
    const { w, h } = face;
    const kept = face.eyes.filter(eye => isInRange(eye, face, SOFT_EYES));
    if (!kept.length) return [];
    const span = spanOf(kept);
    // This is a separate test from `isFrontalFace`: it ignores the nose and needs both eyes to
    // have been kept.
    const frontal = kept.length === 2 && span.across >= 0.18 * Math.max(w, 1) && span.down <= 0.2 * Math.max(h, 1);
    // Unless the face is frontal, the bar is centred on one eye, the kept one furthest to the
    // right.
    const centre = frontal ? span : kept.reduce((first, second) => (second.x > first.x ? second : first));
    // With w = 100, a frontal face gets 80 pixels; otherwise 62.5 is rounded to the even 62.
    const barWidth = Math.max(8, roundHalfEven(w * (frontal ? 0.64 : 0.5) * 1.25));
    const barHeight = Math.max(6, roundHalfEven(h * 0.12 * 1.25));
    const x1 = Math.max(0, roundHalfEven(centre.x - barWidth / 2));
    const y1 = Math.max(0, roundHalfEven(centre.y - barHeight / 2));
    const x2 = Math.min(width, x1 + barWidth);
    const y2 = Math.min(height, y1 + barHeight);
    // Uses the size before cutting, so a bar at the edge of the picture keeps the same radius. A
    // bar of 80 by 15 gets 2.
    const radius = Math.max(1, Math.floor(Math.min(barWidth, barHeight) / 6));
    return x2 - x1 >= 3 && y2 - y1 >= 3 ? [{ x1, y1, x2, y2, radius, frontal }] : [];
  });
}

const landmarksOf = (face: Face, region: FaceRegion) =>
  face[region].filter(point => isInRange(point, face, REGION_RANGES[region]));

/** Relative to the width and height of the face. */
const THIN_BARS = {
  eyes: { width: 0.72, margin: 0.24, height: 0.14, shift: 0 },
  mouth: { width: 0.42, margin: 0.12, height: 0.12, shift: 0.01 },
};

export function eyesMouthRegions(faces: readonly FaceRow[], width: number, height: number): MaskRectangle[] {
  return faces.flatMap(row => {
    if (!isValid(row)) throw new Error('未能定位参考图片人脸，请换一张清晰图片');
    const face = faceOf(row);
    // Both regions are required: one face without a usable eye or mouth corner stops the work for
    // all faces.
    return (['eyes', 'mouth'] as const).map(region => {
      const kept = landmarksOf(face, region);
      if (!kept.length) throw new Error(NOT_FOUND[region]);
      const span = spanOf(kept);
      const size = THIN_BARS[region];
      // With w = 100 and eyes 40 apart, 72 beats 64. With eyes 55 apart, the spread plus its
      // margin wins with 79.
      const barWidth = Math.max(3, size.width * face.w, span.across + size.margin * face.w);
      const barHeight = Math.max(3, size.height * face.h, span.down + 0.07 * face.h);
      const bar = barAround({ x: span.x, y: span.y + size.shift * face.h }, barWidth, barHeight, width, height);
      if (!bar) throw new Error('人脸遮挡区域超出图片，请换一张清晰图片');
      return { ...bar, region };
    });
  });
}

/**
 * `A` and `B` are vertical shifts in heights of the face; negative values move the bar up.
 */
const GRID_BARS = {
  eyes: { width: 0.8, height: 0.33, A: -0.02, B: 0.045 },
  mouth: { width: 0.58, height: 0.27, A: -0.028, B: 0.015 },
};

/** The grid mode shows the picture four times. Returns the bars for one copy. A face whose `region` can't be found gets none. */
export function gridRegions(
  faces: readonly FaceRow[],
  width: number,
  height: number,
  region: FaceRegion,
  variant: 'A' | 'B',
): MaskRectangle[] {
  return faces.filter(isValid).flatMap(row => {
    const face = faceOf(row);
    const kept = landmarksOf(face, region);
    if (!kept.length) return [];
    const span = spanOf(kept);
    const size = GRID_BARS[region];
    const shift = size[variant] * face.h;
    // If the eyes are far enough apart, the mouth bar is also centred on the box. This measures
    // both eyes, including any left out of `kept`.
    const x = spanOf(face.eyes).across >= 0.18 * face.w ? face.x + face.w / 2 : span.x;
    const barWidth = Math.max(4, size.width * face.w, span.across + 0.15 * face.w);
    // Twice the shift is added because moving the bar takes cover from one side. With h = 100, a
    // spread of 20 and a shift of 4.5, the height is 41, which still leaves 6 pixels beyond the
    // landmarks on the near side.
    const barHeight = Math.max(4, size.height * face.h, span.down + 0.12 * face.h + 2 * Math.abs(shift));
    const bar = barAround({ x, y: span.y + shift }, barWidth, barHeight, width, height);
    return bar ? [{ ...bar, region, variant }] : [];
  });
}
