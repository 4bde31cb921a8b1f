// Makes a sheet with four copies of the picture. The upper two cover the eyes in two ways, the lower two the mouth.
import { CAPTION_PICTURES } from './artwork.ts';
import { paintVeil } from './bars.ts';
import { decode, resize } from './pictures.ts';
import { gridRegions, NOT_FOUND } from './regions.ts';
import { paintTurned, SCORE_INDEX, scaledFace, type TurnedFace } from './turned-faces.ts';
import type { FaceRow, GridPanel, MaskRectangle, Picture } from './types.ts';

const GUTTER = 4;
/** The largest size of the four panels and their caption bands together, without the gutters. */
const MAX_SIZE = { width: 2044, height: 2020 };
/**
 * The height of a caption band as a share of the panel's height.
 */
const BAND_TO_PANEL = 0.055;
const CAPTION = { width: 152, height: 32 };
/**
 * The order decides the place on the sheet: the first two go in the upper row, the last two in the
 * lower one, left before right.
 */
const PANELS = [
  { id: 'eyes-a', region: 'eyes', variant: 'A' },
  { id: 'eyes-b', region: 'eyes', variant: 'B' },
  { id: 'mouth-a', region: 'mouth', variant: 'A' },
  { id: 'mouth-b', region: 'mouth', variant: 'B' },
] as const;

/**
 * Copies row by row, because the sheet's rows are longer than the picture's. Alpha is copied, not
 * blended. The picture must fit, since a row that is too long would run on into the sheet's next
 * row.
 */
function copyInto(sheet: Picture, { pixels, width, height }: Picture, x: number, y: number): void {
  for (let row = 0; row < height; row++) {
    sheet.pixels.set(pixels.subarray(4 * row * width, 4 * (row + 1) * width), 4 * ((y + row) * sheet.width + x));
  }
}

/**
 * A band of 111 pixels gets a caption 61 high and 290 wide. On a narrow panel the width is cut to
 * the panel's, so the caption is squeezed but doesn't reach its neighbour.
 */
async function addCaption(sheet: Picture, panel: GridPanel, band: number): Promise<void> {
  const height = Math.max(8, Math.round(band * 0.55));
  const width = Math.min(panel.width, Math.round((height * CAPTION.width) / CAPTION.height));
  const caption = await resize(await decode(Buffer.from(CAPTION_PICTURES[panel.id], 'base64'), CAPTION), width, height);
  copyInto(
    sheet,
    caption,
    panel.x + Math.floor((panel.width - width) / 2),
    panel.y + panel.height + Math.floor((band - height) / 2),
  );
}

export async function composeFourGrid(
  pixels: Uint8Array,
  sourceWidth: number,
  sourceHeight: number,
  faces: readonly FaceRow[],
  turned: readonly TurnedFace[] = [],
): Promise<Picture & { rectangles: MaskRectangle[]; panels: GridPanel[] }> {
  // For 3000 × 1500 the width decides: 2044 / 6000 is 0.341, so a panel becomes 1022 × 511. A
  // small picture keeps its size.
  const scale = Math.min(1, MAX_SIZE.width / (2 * sourceWidth), MAX_SIZE.height / (2 * sourceHeight * (1 + BAND_TO_PANEL)));
  const width = Math.max(1, Math.round(sourceWidth * scale));
  const height = Math.max(1, Math.round(sourceHeight * scale));
  const source = { pixels, width: sourceWidth, height: sourceHeight };
  const picture = width === sourceWidth && height === sourceHeight ? source : await resize(source, width, height);
  // Uses the rounded panel size, separately across and down, so that the faces fit the resized
  // pixels. The score at the end of the row stays as it is.
  const scaledFaces = faces.map(row =>
    row.map((value, index) => (index >= SCORE_INDEX ? value : value * (index % 2 ? height / sourceHeight : width / sourceWidth))),
  );

  const scaledTurned = turned.map(face => scaledFace(face, scale));

  const band = Math.max(12, Math.round(height * BAND_TO_PANEL));
  const size = { width: 2 * width + GUTTER, height: 2 * (height + band) + GUTTER };
  // Filled with opaque white, which stays visible in the gutters and behind the captions.
  const sheet = { ...size, pixels: new Uint8Array(4 * size.width * size.height).fill(255) };
  const panels = PANELS.map((panel, n) => ({
    ...panel,
    x: (n % 2) * (width + GUTTER),
    y: Math.floor(n / 2) * (height + band + GUTTER),
    width,
    height,
  }));
  const rectangles: MaskRectangle[] = [];
  for (const panel of panels) {
    const { x, y } = panel;
    copyInto(sheet, picture, x, y);
    const bars = gridRegions(scaledFaces, width, height, panel.region, panel.variant);
    // A missing bar means that a face would stay uncovered, so the whole sheet is refused.
    if (bars.length !== faces.length) throw new Error(NOT_FOUND[panel.region]);
    for (const bar of bars) {
      // The bars are measured within the panel and have to be moved to its place on the sheet
      // before painting.
      const placed = { ...bar, x1: bar.x1 + x, y1: bar.y1 + y, x2: bar.x2 + x, y2: bar.y2 + y, panel: panel.id };
      rectangles.push(placed);
      paintVeil(sheet.pixels, sheet.width, sheet.height, [placed]);
    }
    for (const { row, cutout } of scaledTurned) {
      // These bars are measured in the cut-out's own square. So the cut-out is moved to the panel
      // below, and the bars are passed on unmoved.
      const bars = gridRegions([row], cutout.side, cutout.side, panel.region, panel.variant);
      if (!bars.length) throw new Error(NOT_FOUND[panel.region]);
      const area = { x1: x, y1: y, x2: x + width, y2: y + height };
      const boxes = paintTurned(sheet, { ...cutout, x: cutout.x + x, y: cutout.y + y }, bars, { paint: paintVeil, area });
      rectangles.push(...boxes.map(box => ({ ...box, panel: panel.id })));
    }
    await addCaption(sheet, panel, band);
  }
  return { ...sheet, rectangles, panels };
}
