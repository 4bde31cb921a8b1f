// The pictures of the built-in styles: each is one of the painted scenes, changed to look like the style.
import sharp, { type Sharp } from 'sharp';
import { sceneFile } from '../media/scenes.ts';

const WIDTH = 400;
const HEIGHT = 250;

/**
 * One change to a picture. A step may return an unfinished pipeline, because `paint` renders it
 * before the next step begins.
 */
type Step = (picture: Sharp) => Sharp | Promise<Sharp>;

/**
 * Draws SVG shapes of the full picture size. sharp refuses an overlay larger than its picture, so
 * this mustn't follow a step that has left the picture smaller.
 */
const overlay =
  (shapes: string, blend: 'multiply' | 'screen' | 'overlay' | 'over'): Step =>
  picture =>
    picture.composite([
      {
        input: Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}">${shapes}</svg>`),
        blend,
      },
    ]);

const wash = (colour: string, blend: 'multiply' | 'screen'): Step =>
  overlay(`<rect width="100%" height="100%" fill="${colour}"/>`, blend);

/**
 * Tiles a dot over the picture, turned by 45 degrees. With size 6 the centre is at 3 and the
 * radius is 1.5.
 */
const halftone = (size: number, opacity: number): Step =>
  overlay(
    `<pattern id="p" width="${size}" height="${size}" patternUnits="userSpaceOnUse" patternTransform="rotate(45)"><circle cx="${size / 2}" cy="${size / 2}" r="${size / 4}" opacity="${opacity}"/></pattern><rect width="100%" height="100%" fill="url(#p)"/>`,
    'over',
  );

/**
 * `frequency` is a string because the noise accepts either one value or separate ones for x and y.
 * `0.3 0.05` varies slowly downwards, which stretches the grain into upright strokes.
 */
const grain = (frequency: string, opacity: number): Step =>
  overlay(
    `<filter id="f"><feTurbulence type="fractalNoise" baseFrequency="${frequency}" numOctaves="2"/><feColorMatrix type="saturate" values="0"/></filter><rect width="100%" height="100%" filter="url(#f)" opacity="${opacity}"/>`,
    'overlay',
  );

/**
 * Encodes and reopens the picture, so the reduced palette is already in the pixels. Left as a mere
 * output option, it would be overridden by the `palette: false` in `paint`.
 */
const fewColours =
  (colours: number): Step =>
  async picture =>
    sharp(await picture.png({ palette: true, colours, dither: 0 }).toBuffer());

/** Dark lines where the brightness changes by more than `contrast`. */
const outlines =
  (contrast: number): Step =>
  async picture => {
    // The weights add up to 0, so an even area gives black and only differences from the
    // neighbours remain.
    const kernel = [-1, -1, -1, -1, 8, -1, -1, -1, -1];
    // The clone leaves `picture` itself untouched, as it is needed again below as the base of the
    // composite.
    const edges = await picture
      .clone()
      .removeAlpha()
      .greyscale()
      .convolve({ width: 3, height: 3, kernel, scale: 1 })
      .png()
      .toBuffer();
    // Inverts the edges to dark lines on white. With a contrast of 140, an edge of 0 gives 290,
    // clipped to white; 140 gives 35; from about 160 on it is black. The surplus over 255 keeps
    // faint edges, up to about 19, invisible.
    const lines = await sharp(edges)
      .linear(-255 / contrast, 290)
      .png()
      .toBuffer();
    // Multiplying by white changes nothing, so just the lines darken the picture.
    return picture.composite([{ input: lines, blend: 'multiply' }]);
  };

const vivid =
  (saturation: number, brightness = 1): Step =>
  picture =>
    picture.modulate({ saturation, brightness });

const smooth =
  (size: number): Step =>
  picture =>
    picture.median(size);

/**
 * Steps run from left to right, and their order matters: `pixel` shrinks to 64 by 40, cuts the
 * colours, then enlarges with `nearest`, which gives hard blocks about 6 pixels wide.
 */
const LOOKS: Record<string, [scene: string, ...steps: Step[]]> = {
  real: ['snow', picture => picture.sharpen()],
  anime: ['sea', vivid(1.9, 1.12), smooth(3), outlines(140)],
  '3d': ['dune', vivid(1.25, 1.08), picture => picture.sharpen({ sigma: 2 })],
  watercolor: ['river', vivid(2.4, 1.2), smooth(9), wash('#34404a', 'screen'), grain('0.05', 0.55)],
  cyber: ['street', picture => picture.modulate({ saturation: 2.2, brightness: 1.15, hue: 50 })],
  ink: [
    'river',
    picture => picture.greyscale().normalise(),
    picture => picture.linear(1.7, 12),
    smooth(3),
    wash('#f3eee2', 'multiply'),
    grain('0.6', 0.25),
  ],
  pixel: [
    'inn',
    vivid(1.6, 1.1),
    picture => picture.resize(64, 40),
    fewColours(16),
    picture => picture.resize(WIDTH, HEIGHT, { kernel: 'nearest' }),
  ],
  oil: ['bamboo', wash('#ffc470', 'multiply'), vivid(1.1, 1.15), smooth(5), grain('0.3 0.05', 0.9)],
  flat: ['dune', vivid(1.7, 1.2), smooth(11), fewColours(4)],
  storybook: ['lantern', vivid(1.2, 1.5), smooth(5), wash('#3a2a30', 'screen'), grain('0.7', 0.4)],
  american: ['snow', vivid(2.6, 1.15), smooth(5), fewColours(4), outlines(60), halftone(6, 0.35)],
  suspense: ['night', vivid(0.6), picture => picture.linear(1.35, -28)],
  period: ['inn', vivid(1.3, 1.12), smooth(3), outlines(160), wash('#f7e6c4', 'multiply')],
  comic: ['street', picture => picture.greyscale().normalise().linear(1.7, 0), outlines(90), halftone(4, 0.4)],
};

async function paint([scene, ...steps]: [string, ...Step[]]): Promise<string> {
  // Each step gets the finished picture of the previous step: in one pipeline, sharp would choose the order itself.
  let bytes = await sharp(sceneFile(scene)).resize(WIDTH, HEIGHT).png({ compressionLevel: 0 }).toBuffer();
  // Uncompressed PNG loses nothing between steps and saves the work of packing; the only lossy
  // encoding is the JPEG at the end.
  for (const step of steps) bytes = await (await step(sharp(bytes))).png({ compressionLevel: 0, palette: false }).toBuffer();
  return `data:image/jpeg;base64,${(await sharp(bytes).jpeg({ quality: 78 }).toBuffer()).toString('base64')}`;
}

/**
 * Keeps promises rather than finished pictures, so callers that ask for a style while it is being
 * painted share the same work.
 */
const painted = new Map<string, Promise<string>>();

/** A JPEG data address; empty for a style that has no built-in picture. */
export function stylePreview(id: string): Promise<string> {
  const look = LOOKS[id];
  if (!painted.has(id)) painted.set(id, look ? paint(look) : Promise.resolve(''));
  return painted.get(id)!;
}
