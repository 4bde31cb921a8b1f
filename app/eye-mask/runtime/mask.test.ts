/*
 * Checks the masking from the network's raw values up to finished files, mostly on pictures that
 * sharp makes on the spot. The first group runs the real network, most often on two portraits, and
 * is skipped where the face data is missing. It checks painted pixels as well as rectangles,
 * because a rectangle alone doesn't show that an eye is covered. The later tests don't need the
 * portraits: they use a hand-made face row, a few pixels or damaged files.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import sharp from 'sharp';
import { describe, expect, it, vi } from 'vitest';
import { faceNetwork } from '../../../scripts/face-network.mjs';
import { frontalPortrait, lacksFaceData, turnedHead } from '../../../tests/face-data.ts';
import { paintSoftBars, paintVeil } from './bars.ts';
import { decodeFaceHeads, suppressOverlaps } from './detector/faces.ts';
import { runYuNetGraph } from './detector/graph.ts';
import { prepareDetectorInput } from './detector/input.ts';
import { composeFourGrid } from './four-grid.ts';
import { sniffImageHeader } from './header.ts';
import { maskReferenceImage } from './mask.ts';
import { applyOrientation, decode, encode } from './pictures.ts';
import { eyesMouthRegions, softBarRegions } from './regions.ts';

// Imports run before this line, which is early enough for the detector, because it reads the
// global when the network is first used and not while loading.
vi.stubGlobal('FACE_NETWORK', faceNetwork());

const plain = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: 'grey' } });
/**
 * Gives the pixels as stored, without applying the orientation. The header has to pass its size
 * check first.
 */
const pixelsOf = (bytes: Uint8Array) => decode(bytes, sniffImageHeader(bytes));
/**
 * Red, green and blue above black, white and yellow. The colours all differ, so a wrong turn or
 * mirroring shows, and the channels are either 0 or 255, so they can be compared as on or off.
 */
const SIX_COLOURS = Buffer.from([255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255, 255, 0]);
const sixColours = () => sharp(SIX_COLOURS, { raw: { width: 3, height: 2, channels: 3 } });
/**
 * A box of 200 by 240 at (100, 100), eyes at (160, 190) and (240, 190), the nose, the mouth
 * corners at (170, 280) and (230, 280), and the score.
 */
const FACE = [100, 100, 200, 240, 160, 190, 240, 190, 200, 230, 170, 280, 230, 280, 0.9];

describe.skipIf(lacksFaceData)('the face network', () => {
  /** The expected values come from published runtimes, for the unscaled picture padded with zeros to 640 × 640. */
  async function bestFace(file: string) {
    // 512 and 128 make 640, so the picture isn't scaled and the results are in its own pixels.
    const padded = sharp(file).extend({ right: 128, bottom: 128, background: 'black' });
    const input = prepareDetectorInput((await pixelsOf(await padded.png().toBuffer())).pixels, 640, 640, 640);
    return suppressOverlaps(decodeFaceHeads(runYuNetGraph(input.data, 640, 640), input, 0.75))[0]!;
  }

  it('finds the same values as other runtimes', async () => {
    const face = await bestFace(frontalPortrait);
    // The box and the first two landmarks, which are the eyes. Later tests look for black near
    // these points, (200, 102) and (247, 102).
    for (const [index, value] of [178.2, 62.9, 89.9, 113.3, 200.1, 101.8, 247.1, 102.6].entries()) {
      expect(Math.abs(face[index]! - value)).toBeLessThan(0.5);
    }
    expect(Math.abs(face[14]! - 0.9323)).toBeLessThan(0.001);
    expect(Math.abs((await bestFace(turnedHead))[14]! - 0.8927)).toBeLessThan(0.001);
  });

  it('covers both eyes of a face in a picture that is stored on its side', async () => {
    // Orientation 6 asks for a quarter turn clockwise. Together with the 270° here that is a full
    // turn, so the picture appears upright and the eyes are at their usual place.
    const stored = await sharp(frontalPortrait).rotate(270).withMetadata({ orientation: 6 }).jpeg().toBuffer();
    const { pixels, width } = await pixelsOf((await maskReferenceImage(stored, 'classic')).bytes);
    for (const x of [200, 247]) expect([...pixels.subarray(4 * (102 * width + x)).subarray(0, 4)]).toEqual([0, 0, 0, 255]);
    expect((await maskReferenceImage(readFileSync(turnedHead), 'classic')).rectangles).toHaveLength(1);
  });

  it('places the bar of a level face by the eyes found in the whole picture, not in a cut-out of the face', async () => {
    const { rectangles } = await maskReferenceImage(readFileSync(frontalPortrait), 'classic');
    expect(rectangles).toEqual([{ x1: 188, y1: 93, x2: 260, y2: 110 }]);
  });

  it('covers both eyes of a level face beside a tilted head', async () => {
    const head = await sharp(frontalPortrait)
      .extract({ left: 168, top: 40, width: 110, height: 145 })
      .resize(80)
      .png()
      .toBuffer();
    // The corners that the rotation adds are transparent, so they don't hide the level face when
    // the head is pasted beside it.
    const tilted = await sharp(head).rotate(35, { background: '#0000' }).png().toBuffer();
    const pair = await sharp(frontalPortrait)
      .composite([{ input: tilted, left: 255, top: 40 }])
      .png()
      .toBuffer();
    const { bytes, rectangles } = await maskReferenceImage(pair, 'classic');
    const { pixels, width } = await pixelsOf(bytes);
    expect(rectangles).toHaveLength(2);
    for (const x of [200, 247]) expect([...pixels.subarray(4 * (102 * width + x)).subarray(0, 4)]).toEqual([0, 0, 0, 255]);
  });

  it('covers both eyes of a small level face close to a large tilted head', async () => {
    const portrait = sharp(frontalPortrait);
    const head = await portrait.clone().extract({ left: 133, top: 20, width: 180, height: 190 }).resize(350).png().toBuffer();
    const large = await sharp(head).rotate(35, { background: '#0000' }).png().toBuffer();
    const small = await portrait.clone().extract({ left: 168, top: 48, width: 110, height: 138 }).resize(44).png().toBuffer();
    const both = await sharp({ create: { width: 640, height: 640, channels: 3, background: 'grey' } })
      .composite([{ input: large }, { input: small, left: 244, top: 371 }])
      .png()
      .toBuffer();
    const { pixels, width } = await pixelsOf((await maskReferenceImage(both, 'classic')).bytes);
    // The small head is scaled by 44 / 110 = 0.4. Its first eye is at 244 + (200 - 168) * 0.4 =
    // 257 across and 371 + (102 - 48) * 0.4 = 393 down, and the second at 276 across.
    for (const x of [257, 276]) expect([...pixels.subarray(4 * (393 * width + x)).subarray(0, 3)]).toEqual([0, 0, 0]);
  });

  // Small tilts are the hardest to recognise.
  it.each([-25, -16, 12, 20, 90, 125, 225])('covers both eyes of a head turned by %i° in three modes', async angle => {
    const turned = await sharp(frontalPortrait).rotate(angle, { background: 'grey' }).png().toBuffer();
    const [sin, cos] = [Math.sin((angle * Math.PI) / 180), Math.cos((angle * Math.PI) / 180)];
    // The red value expected at the eyes: black in the first two modes, almost white in the third.
    for (const [mode, colour] of [
      ['classic', 0],
      ['soft-black', 0],
      ['face-eyes-mouth', 245],
    ] as const) {
      const { bytes, rectangles } = await maskReferenceImage(turned, mode);
      const { pixels, width, height } = await pixelsOf(bytes);
      // The eyes as distances from the centre of the upright picture, which stays the centre when
      // the rotation enlarges the canvas. At 90° the first eye, 55 to the left and 154 up, moves
      // to 154 to the right and 55 up.
      for (const across of [201 - 256, 247 - 256]) {
        const down = 102 - 256;
        const x = Math.round(width / 2 + across * cos - down * sin);
        const y = Math.round(height / 2 + across * sin + down * cos);
        expect(Math.abs(pixels[4 * (y * width + x)]! - colour), mode).toBeLessThan(10);
        expect(rectangles.some(({ x1, y1, x2, y2 }) => x >= x1 && x <= x2 && y >= y1 && y <= y2)).toBe(true);
      }
    }
  });

  it('covers a lying head on each of the four panels', async () => {
    const { rectangles } = await maskReferenceImage(await sharp(frontalPortrait).rotate(90).png().toBuffer(), 'face-four-grid');
    // One rectangle per panel, in the order in which the panels are filled.
    expect(rectangles.map(({ panel }) => panel)).toEqual(['eyes-a', 'eyes-b', 'mouth-a', 'mouth-b']);
  });

  it.each(['gif', 'webp'] as const)('keeps only the first frame of an animated %s', async format => {
    const frames = await Promise.all(
      ['grey', 'red'].map(background =>
        sharp({ create: { width: 60, height: 40, channels: 3, background } })
          .png()
          .toBuffer(),
      ),
    );
    const moving = await sharp(frames, { join: { animated: true } })
      .toFormat(format)
      .toBuffer();
    const { bytes, changed, faces } = await maskReferenceImage(moving, 'classic');
    // The result counts as changed although no face is found, because the other frames are gone.
    // sharp may leave `pages` out for a single picture.
    expect([changed, faces, (await sharp(bytes).metadata()).pages ?? 1]).toEqual([true, 0, 1]);
    // 128 is the grey of the first frame. Red would give 255.
    expect((await pixelsOf(bytes)).pixels[0]).toBe(128);
  });

  it('returns a picture without a face unchanged', async () => {
    // Orientation 6 swaps the sides, so the reported size is 40 × 60 while the bytes stay the
    // same.
    const bytes = await plain(60, 40).withMetadata({ orientation: 6 }).jpeg().toBuffer();
    expect(await maskReferenceImage(bytes, 'soft-black')).toEqual({
      bytes,
      changed: false,
      faces: 0,
      rectangles: [],
      width: 40,
      height: 60,
    });
  });
});

it.each([1, 2, 3, 4, 5, 6, 7, 8])('reads and applies orientation %i as the image library would', async orientation => {
  for (const format of ['png', 'webp', 'jpeg'] as const) {
    const bytes = await sixColours().withMetadata({ orientation }).toFormat(format).toBuffer();
    expect(sniffImageHeader(bytes)).toEqual({ width: 3, height: 2, orientation });
    const shown = applyOrientation((await pixelsOf(bytes)).pixels, 3, 2, orientation);
    // Without an angle, `rotate` applies the stored orientation. Both sides decode the same bytes,
    // so the losses of JPEG don't matter.
    expect([...shown.pixels]).toEqual([...(await sharp(bytes).rotate().ensureAlpha().raw().toBuffer())]);
  }
});

it.each(['bgr24', 'bgra', 'rgb565le', 'rgb555le', 'rgb8'])('reads a BMP of %s that another program wrote', async format => {
  // Wide stripes, because the BMP writer mixes the colours of neighbouring pixels.
  const input = await sixColours().resize(27, 2, { fit: 'fill', kernel: 'nearest' }).png().toBuffer();
  const bmp = execFileSync(ffmpeg.path, `-v error -i - -vf format=bgra -c:v bmp -pix_fmt ${format} -f image2pipe -`.split(' '), {
    input,
  });
  // A stripe is 27 / 3 = 9 pixels wide. This keeps red, green and blue of columns 4, 13 and 22,
  // the middles of the stripes, which leaves 18 values like those in `SIX_COLOURS`.
  const colours = (await pixelsOf(bmp)).pixels.filter((_, index) => index % 4 < 3 && (index >> 2) % 9 === 4);
  // Formats with few bits don't reach the exact colours, so values are compared as bright or dark.
  expect([...colours].map(value => value > 127)).toEqual([...SIX_COLOURS].map(Boolean));
  // A file that lacks its last four bytes must be refused, not read in part.
  await expect(pixelsOf(bmp.subarray(0, -4))).rejects.toThrow('BMP');
});

// 3001 × 1500 is 4,501,500 pixels, just over the limit, and 8193 is one over the longest side. The
// cut file keeps its header, so the decoder has to notice the damage. The GIF claims 70 × 70 but
// holds 300 × 300.
it.each<[string, () => Promise<Buffer>, string]>([
  ['another format', () => plain(70, 70).tiff().toBuffer(), '图片格式无法识别或尺寸信息损坏'],
  ['too many pixels', () => plain(3001, 1500).png().toBuffer(), '图片尚未完成自动缩放，请重新上传'],
  ['too long a side', () => plain(8193, 10).jpeg().toBuffer(), '图片尚未完成自动缩放，请重新上传'],
  ['a cut file', async () => (await plain(500, 500).png().toBuffer()).subarray(0, 300), '图片已损坏'],
  [
    'a header that hides the size',
    async () => (await plain(300, 300).gif().toBuffer()).fill(Buffer.from([70, 0]), 6, 10),
    '图片尺寸校验失败',
  ],
  ['too small a picture', () => plain(63, 500).png().toBuffer(), '倒转并声明需要宽高至少 64 像素的图片'],
])('refuses %s', async (_, bytes, text) => {
  // This mode needs 64 pixels a side, yet the 8193 × 10 picture must fail for its length, so the
  // header's limits have to be checked first.
  await expect(maskReferenceImage(await bytes(), 'rotate-ai')).rejects.toThrow(text);
});

it('feathers a soft bar inward, and leaves it solid at the picture’s edge', () => {
  const [bar] = softBarRegions([FACE], 400, 400);
  // The eyes are 80 apart. The bar reaches 40 beyond each of them, and 18 above and below their
  // height of 190.
  expect(bar).toEqual({ x1: 120, y1: 172, x2: 280, y2: 208, radius: 6, frontal: true });
  const pixels = new Uint8Array(400 * 400 * 4).fill(255);
  paintSoftBars(pixels, 400, 400, [bar!, { ...bar!, y1: 0, y2: 36 }]);
  const red = (x: number, y: number) => pixels[4 * (y * 400 + x)];
  // From left to right: just outside the bar, on its soft edge, in its middle, and on the top row
  // of the bar that touches the picture's edge.
  expect([red(119, 190), red(120, 190), red(200, 190), red(200, 0)]).toEqual([255, 101, 0, 0]);
  // Place 7 is the height of the second eye. At 330 it lies 140 below the first but only 80 beside
  // it, and the face no longer counts as frontal.
  expect(softBarRegions([FACE.with(7, 330)], 400, 400)).toMatchObject([{ x1: 98, x2: 223, frontal: false }]);
});

it('paints the veil only once on a pixel that several bars cover', () => {
  const pixels = Uint8Array.from([0, 0, 0, 255, 9, 9, 9, 0]);
  const bar = { x1: 0, y1: 0, x2: 2, y2: 1 };
  paintVeil(pixels, 2, 1, [bar, bar]);
  // A second coat would lift the black pixel above 242. The transparent pixel turns white and gets
  // the veil's own opacity.
  expect([...pixels]).toEqual([242, 242, 242, 255, 255, 255, 255, 242]);
});

it('refuses a picture if it can’t find the mouth of a face', async () => {
  // Places 11 and 13 are the heights of the mouth corners. At 150 they lie above the eyes at 190.
  // One such face is enough to refuse the picture, although the other is fine.
  const faces = [FACE, FACE.with(11, 150).with(13, 150)];
  expect(() => eyesMouthRegions(faces, 400, 400)).toThrow('嘴部');
  await expect(composeFourGrid(new Uint8Array(400 * 400 * 4), 400, 400, faces)).rejects.toThrow('嘴部');
});

it.each([
  [3000, 1500, 2048, 1082],
  [400, 300, 804, 638],
  [1500, 3000, 962, 2024],
])('turns a picture of %i × %i into a four-panel picture of %i × %i', async (across, down, width, height) => {
  // The 400 × 300 picture keeps its size: 2 * 400 + 4 is 804 across, and with bands of 17 pixels 2
  // * (300 + 17) + 4 is 638 down.
  const sheet = await composeFourGrid(new Uint8Array(across * down * 4), across, down, [FACE]);
  expect([sheet.width, sheet.height, sheet.rectangles.length]).toEqual([width, height, 4]);
});

it('writes a JPEG where the PNG would be too large', async () => {
  // Noise hardly shrinks in a lossless format, so the PNG becomes large.
  const noise = { type: 'gaussian', mean: 128, sigma: 90 } as const;
  const pixels = await sharp({ create: { width: 1600, height: 1600, channels: 4, background: 'grey', noise } })
    .raw()
    .toBuffer();
  expect((await encode({ pixels, width: 1600, height: 1600 })).mimeType).toBe('image/jpeg');
});
