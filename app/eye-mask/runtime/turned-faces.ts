// Finds heads that are tilted, lying or upside down, and paints the bars over their eyes at the same angle. The detector places
// the eyes as if every head were upright. So a face that the detector isn't sure of is cut out and examined in every direction.
import { detectFaces } from './detector/faces.ts';
import type { Box, FaceRow, MaskRectangle, Picture } from './types.ts';

export const SCORE_INDEX = 14;
/** Detection scores, from 0 to 1. A face with this score is level or tilted only a little, so other directions aren't tried. */
const CLEAR_SCORE = 0.93;
const FACE_SCORE = 0.75;
/** An upside-down head may get a score as low as this at first. */
const LOWEST_SCORE = 0.4;
/** A turned face needs this score, and must score higher by `gain` than the same face examined as level. */
const TURNED = { score: 0.9, gain: 0.015 };

const DIRECTIONS = 12;
const STEP_ANGLE = (2 * Math.PI) / DIRECTIONS;
/** 8°, counted in steps. With a smaller tilt, a level bar still covers both eyes. */
const MIN_TILT_STEPS = 8 / 30;
const isNearLevel = (step: number) => [0, 1, DIRECTIONS - 1].includes(step);
const CUTOUT_TO_FACE = 2.2;
const DETECTOR_SIDE = 160;

/** A square of the picture around (x, y), turned until the head in it is upright. */
interface Cutout {
  x: number;
  y: number;
  side: number;
  angle: number;
}

export interface TurnedFace {
  /** In the coordinates of the cut-out, at the scale of the picture. */
  row: FaceRow;
  cutout: Cutout;
}

export interface SeenFaces {
  level: FaceRow[];
  turned: TurnedFace[];
}

const scaled = (row: FaceRow, factor: number): FaceRow =>
  row.map((value, index) => (index < SCORE_INDEX ? value * factor : value));

export const scaledFace = ({ row, cutout: { x, y, side, angle } }: TurnedFace, factor: number): TurnedFace => ({
  row: scaled(row, factor),
  cutout: { x: x * factor, y: y * factor, side: side * factor, angle },
});

/** Returns the cut-out as a small picture. Areas outside the original picture are grey. */
function cut({ pixels, width, height }: Picture, { x, y, side, angle }: Cutout): Uint8Array {
  const seen = new Uint8Array(4 * DETECTOR_SIDE ** 2).fill(128);
  const step = side / DETECTOR_SIDE;
  const [across, down] = [Math.cos(angle) * step, Math.sin(angle) * step];
  for (let row = 0, at = 0; row < DETECTOR_SIDE; row++) {
    for (let column = 0; column < DETECTOR_SIDE; column++, at += 4) {
      const [u, v] = [column + 0.5 - DETECTOR_SIDE / 2, row + 0.5 - DETECTOR_SIDE / 2];
      const px = Math.floor(x + u * across - v * down);
      const py = Math.floor(y + u * down + v * across);
      if (px < 0 || py < 0 || px >= width || py >= height) seen[at + 3] = 255;
      else for (let channel = 0; channel < 4; channel++) seen[at + channel] = pixels[4 * (py * width + px) + channel]!;
    }
  }
  return seen;
}

/**
 * Estimates the exact direction of a face between two steps: the top of a curve through three scores. Returns the distance from
 * the middle one, in steps.
 */
function peakOffset([before = 0, middle = 0, after = 0]: number[]): number {
  const bend = 2 * middle - before - after;
  return bend > 0 ? Math.max(-0.5, Math.min(0.5, (after - before) / (2 * bend))) : 0;
}

/** Returns undefined if the face is level, or if it is no face. */
function findTurnedFace(picture: Picture, face: FaceRow): TurnedFace | undefined {
  const [x = 0, y = 0, w = 0, h = 0] = face;
  const side = Math.ceil(CUTOUT_TO_FACE * Math.max(w, h));
  const look = (angle: number): TurnedFace => {
    const cutout = { x: x + w / 2, y: y + h / 2, side, angle };
    const seen = detectFaces(cut(picture, cutout), DETECTOR_SIDE, DETECTOR_SIDE, {
      scoreThreshold: LOWEST_SCORE,
      multiScale: false,
    });
    // A face beside this one may be in the cut-out too, and may score higher.
    const row = seen.find(
      ([x = 0, y = 0, w = 0, h = 0]) => Math.hypot(x + (w - DETECTOR_SIDE) / 2, y + (h - DETECTOR_SIDE) / 2) < DETECTOR_SIDE / 4,
    );
    return { row: row ? scaled(row, side / DETECTOR_SIDE) : [], cutout };
  };
  const scoreOf = (seen: TurnedFace | undefined) => seen?.row[SCORE_INDEX] ?? 0;
  const isSure = face[SCORE_INDEX]! >= CLEAR_SCORE;
  const looks = Array.from({ length: DIRECTIONS }, (_, step) =>
    isSure && !isNearLevel(step) ? undefined : look(step * STEP_ANGLE),
  );
  const scores = looks.map(scoreOf);
  const best = scores.indexOf(Math.max(...scores));
  const isTurned = scores[best]! >= Math.max(TURNED.score, scores[0]! + TURNED.gain);
  const guess = best + peakOffset([-1, 0, 1].map(by => scores[(best + by + DIRECTIONS) % DIRECTIONS]!));
  // A head with a small tilt scores nearly as high when examined as level, so `isTurned` misses it.
  const isTilted = isNearLevel(best) && Math.min(Math.abs(guess), DIRECTIONS - guess) >= MIN_TILT_STEPS;
  if (!isTurned && !isTilted) return undefined;
  const exact = look((guess + peakOffset([-1, 0, 1].map(by => scoreOf(look((guess + by) * STEP_ANGLE))))) * STEP_ANGLE);
  if (scoreOf(exact) >= TURNED.score) return exact;
  return isTurned ? looks[best] : undefined;
}

/** True if the box lies on a turned head that was already found. */
const isOn = ([x = 0, y = 0, w = 0, h = 0]: FaceRow, { cutout }: TurnedFace) =>
  Math.hypot(x + w / 2 - cutout.x, y + h / 2 - cutout.y) < cutout.side / 4;

export function seeFaces(picture: Picture): SeenFaces {
  const seen: SeenFaces = { level: [], turned: [] };
  for (const row of detectFaces(picture.pixels, picture.width, picture.height, { scoreThreshold: LOWEST_SCORE })) {
    // A clear face is a face of its own, even if it is close to the head.
    if (row[SCORE_INDEX]! < FACE_SCORE && seen.turned.some(face => isOn(row, face))) continue;
    const turned = findTurnedFace(picture, row);
    if (turned) seen.turned.push(turned);
    else if (row[SCORE_INDEX]! >= FACE_SCORE) seen.level.push(row);
  }
  return seen;
}

interface Brush {
  paint(pixels: Uint8Array, width: number, height: number, bars: readonly MaskRectangle[]): void;
  /** The rectangles include their last row and column. */
  inclusive?: boolean;
  /** Paint only inside this box. Without it, paint on the whole picture. */
  area?: Box;
}

/** Paints bars, which lie upright in the cut-out, onto the picture. Returns the upright box around each painted bar. */
export function paintTurned(picture: Picture, cutout: Cutout, bars: readonly MaskRectangle[], brush: Brush): MaskRectangle[] {
  const { x, y, side, angle } = cutout;
  const { paint, inclusive = false, area = { x1: 0, y1: 0, x2: picture.width, y2: picture.height } } = brush;
  const last = Number(inclusive);
  const size = Math.ceil(side);
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return bars.flatMap(bar => {
    const layer = new Uint8Array(4 * size ** 2);
    paint(layer, size, size, [bar]);
    const corners = [bar.x1, bar.x2 + last].flatMap(u => [bar.y1, bar.y2 + last].map(v => [u - side / 2, v - side / 2] as const));
    const xs = corners.map(([u, v]) => x + u * cos - v * sin);
    const ys = corners.map(([u, v]) => y + u * sin + v * cos);
    const x1 = Math.max(area.x1, Math.floor(Math.min(...xs)));
    const y1 = Math.max(area.y1, Math.floor(Math.min(...ys)));
    const x2 = Math.min(area.x2, Math.ceil(Math.max(...xs)));
    const y2 = Math.min(area.y2, Math.ceil(Math.max(...ys)));
    for (let py = y1; py < y2; py++) {
      for (let px = x1; px < x2; px++) {
        const [dx, dy] = [px + 0.5 - x, py + 0.5 - y];
        const u = Math.floor(dx * cos + dy * sin + side / 2);
        const v = Math.floor(dy * cos - dx * sin + side / 2);
        if (u >= 0 && v >= 0 && u < size && v < size)
          blend(picture.pixels, 4 * (py * picture.width + px), layer, 4 * (v * size + u));
      }
    }
    return x1 < x2 && y1 < y2 ? [{ ...bar, x1, y1, x2: x2 - last, y2: y2 - last }] : [];
  });
}

function blend(under: Uint8Array, at: number, over: Uint8Array, from: number): void {
  const opacity = over[from + 3]! / 255;
  if (!opacity) return;
  const showing = (under[at + 3]! / 255) * (1 - opacity);
  for (let channel = 0; channel < 3; channel++)
    under[at + channel] = Math.round((over[from + channel]! * opacity + under[at + channel]! * showing) / (opacity + showing));
  under[at + 3] = Math.round(255 * (opacity + showing));
}
