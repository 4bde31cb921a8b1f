// One reference picture in, its masked form out.
import { isMaskMode, UNKNOWN_MODE } from '../../rules/eye-mask.ts';
import { paintBlackBars, paintSoftBars, paintVeil } from './bars.ts';
import { rotateWithDeclaration } from './declaration.ts';
import { detectFaces } from './detector/faces.ts';
import { composeFourGrid } from './four-grid.ts';
import { sniffImageHeader } from './header.ts';
import { applyOrientation, decode, encode } from './pictures.ts';
import { classicBarRegions, eyesMouthRegions, softBarRegions } from './regions.ts';
import { type EyeMaskResult, NO_EYES, type Picture } from './types.ts';

const REGIONS = { classic: classicBarRegions, 'soft-black': softBarRegions, 'face-eyes-mouth': eyesMouthRegions };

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

  const faces = detectFaces(pixels, width, height);
  if (mode === 'face-four-grid') {
    const { rectangles, panels, ...sheet } = await composeFourGrid(pixels, width, height, faces);
    return changedResult(sheet, { faces: faces.length, rectangles, panels });
  }
  if (!faces.length) return { bytes, changed: false, faces: 0, rectangles: [], width, height };
  const rectangles = REGIONS[mode](faces, width, height);
  if (!rectangles.length) throw new Error(NO_EYES);
  if (mode === 'classic') paintBlackBars(pixels, width, rectangles);
  else if (mode === 'soft-black') paintSoftBars(pixels, width, height, rectangles);
  else paintVeil(pixels, width, height, rectangles);
  return changedResult(picture, { faces: faces.length, rectangles });
}
