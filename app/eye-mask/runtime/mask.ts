// Masks one reference picture: covers its faces or, in one mode, turns the whole picture upside down.
import { isMaskMode, UNKNOWN_MODE } from '../../rules/eye-mask.ts';
import { paintBlackBars, paintSoftBars, paintVeil } from './bars.ts';
import { rotateWithDeclaration } from './declaration.ts';
import { composeFourGrid } from './four-grid.ts';
import { sniffImageHeader } from './header.ts';
import { applyOrientation, decode, encode } from './pictures.ts';
import { classicBarRegions, eyesMouthRegions, softBarRegions } from './regions.ts';
import { paintTurned, type SeenFaces, seeFaces } from './turned-faces.ts';
import { type EyeMaskResult, type MaskRectangle, NO_EYES, type Picture } from './types.ts';

/**
 * Decodes the picture, puts its pixels into the order in which they are shown, and then takes one
 * of three paths: rotation, a four-part sheet or bars painted over the faces. Faces are searched
 * only after the reordering, so their coordinates fit the pixels that get painted. For bars, this
 * table pairs the function that computes the rectangles with the one that paints them; `inclusive`
 * has to match how those rectangles count their last row and column. Painting changes the pixels
 * in place, so encoding comes last.
 */
const BARS = {
  classic: { regions: classicBarRegions, paint: paintBlackBars, inclusive: true },
  'soft-black': { regions: softBarRegions, paint: paintSoftBars },
  'face-eyes-mouth': { regions: eyesMouthRegions, paint: paintVeil },
};

function coverFaces(picture: Picture, { level, turned }: SeenFaces, mode: keyof typeof BARS): MaskRectangle[] {
  const { pixels, width, height } = picture;
  const brush = BARS[mode];
  // Both sets of regions are computed before anything is painted, so an error thrown for one face
  // leaves the pixels unchanged.
  const upright = brush.regions(level, width, height);
  // Each turned face is handled alone in its own square, so these bars use the coordinates of the
  // cut-out. `paintTurned` converts them to those of the picture.
  const others = turned.map(({ row, cutout }) => ({ cutout, bars: brush.regions([row], cutout.side, cutout.side) }));
  brush.paint(pixels, width, height, upright);
  return [...upright, ...others.flatMap(({ cutout, bars }) => paintTurned(picture, cutout, bars, brush))];
}

async function changedResult(picture: Picture, more: Pick<EyeMaskResult, 'faces' | 'rectangles' | 'declaration' | 'panels'>) {
  return { ...(await encode(picture)), changed: true, width: picture.width, height: picture.height, ...more };
}

export async function maskReferenceImage(bytes: Uint8Array, mode: string): Promise<EyeMaskResult> {
  if (!isMaskMode(mode)) throw new Error(UNKNOWN_MODE);
  const header = sniffImageHeader(bytes);
  const stored = await decode(bytes, header);
  const picture = applyOrientation(stored.pixels, stored.width, stored.height, header.orientation);
  const { pixels, width, height } = picture;
  if (mode === 'rotate-ai') {
    const declaration = await rotateWithDeclaration(pixels, width, height);
    return changedResult(picture, { faces: 0, rectangles: [], declaration });
  }

  const seen = seeFaces(picture);
  const faces = seen.level.length + seen.turned.length;
  // This comes before the checks for no faces, so a sheet is composed even if both lists are
  // empty.
  if (mode === 'face-four-grid') {
    const { rectangles, panels, ...sheet } = await composeFourGrid(pixels, width, height, seen.level, seen.turned);
    return changedResult(sheet, { faces, rectangles, panels });
  }
  // Only the first frame was searched, and later frames may show faces. So only the first frame is sent.
  if (!faces && stored.animated) return changedResult(picture, { faces, rectangles: [] });
  if (!faces) return { bytes, changed: false, faces, rectangles: [], width, height };
  const rectangles = coverFaces(picture, seen, mode);
  // Faces were found but no bar was painted, so the picture would go out uncovered. One bar is
  // enough to pass, even if other faces got none.
  if (!rectangles.length) throw new Error(NO_EYES);
  return changedResult(picture, { faces, rectangles });
}
