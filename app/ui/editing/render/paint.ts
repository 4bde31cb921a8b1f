// Paints the frames of both the preview and the export, so that the exported video looks like the preview. The colours and sizes
// belong to the video, not to the page's theme.
import { Failure } from '../../../rules/failure.ts';
import { type EditingSettings, normalizeSettings } from '../plan/settings.ts';
import type { Cue } from '../plan/types.ts';
import type { Interval } from '../plan/values.ts';
import { frameGeometry } from './geometry.ts';

const FONT = '"Microsoft YaHei", system-ui, sans-serif';
/**
 * This floor only limits the shrinking in `paintCaption`. A very small canvas can start below it:
 * a short side of 300 gives 14 px, which is then kept.
 */
const SMALLEST_CAPTION = 18;
const CAPTION_LINES = 4;

export interface Introduction extends Interval {
  name: string;
}

type Context = CanvasRenderingContext2D;
type Size = { width: number; height: number };

/** A video element shows one frame after another; a `VideoFrame` never changes. */
type Picture = HTMLVideoElement | VideoFrame;

/**
 * A video element reports a width of 0 until its metadata has loaded, and `paintFrame` relies on
 * that to skip the picture.
 */
const sizeOf = (picture: Picture): Size =>
  'videoWidth' in picture
    ? { width: picture.videoWidth, height: picture.videoHeight }
    : { width: picture.displayWidth, height: picture.displayHeight };

const shortSide = ({ width, height }: Size) => Math.min(width, height);

/**
 * The end is exclusive, so of two cues that meet at 1 s, only the second shows at time 1.
 */
export const isActive = ({ start, end }: Interval, time: number): boolean => start <= time && time < end;

/** Breaks between any two characters: Chinese has no spaces to break at. */
export function wrapText(context: Pick<Context, 'measureText'>, content: string | undefined, width: number): string[] {
  const lines: string[] = [];
  for (const paragraph of (content ?? '').split(/\r?\n/)) {
    let line = '';
    for (const character of paragraph) {
      // The check for a non-empty `line` lets a character wider than `width` stand on a line of
      // its own instead of pushing an empty line before it.
      if (line && context.measureText(line + character).width > width) {
        lines.push(line);
        line = '';
      }
      line += character;
    }
    // Pushed even when empty, so blank lines in the text keep their height, and missing content
    // gives one empty line.
    lines.push(line);
  }
  return lines;
}

function fillBox(context: Context, box: Size & { x: number; y: number }, radius: number, opacity: number): void {
  context.fillStyle = `rgba(0, 0, 0, ${opacity})`;
  context.beginPath();
  context.roundRect(box.x, box.y, box.width, box.height, radius);
  context.fill();
}

function paintCaption(context: Context, canvas: Size, text: string): void {
  const width = 0.88 * canvas.width;
  // Sets the font as a side effect, because `measureText` depends on it. The last call also leaves
  // the font in place for the `fillText` below, so nothing may change it in between.
  const linesAt = (size: number) => {
    context.font = `600 ${size}px ${FONT}`;
    return wrapText(context, text, width - 32);
  };
  let size = Math.round(0.048 * shortSide(canvas));
  let lines = linesAt(size);
  // Shrinks in steps of 2 px until the text fits. On a canvas of 720 × 1280, 75 characters as wide
  // as the font size have 601.6 px per line: 35 px and 33 px both need five lines, 31 px holds 19
  // characters and needs four. If the floor is reached first, the caption keeps more than four
  // lines and none are dropped.
  while (lines.length > CAPTION_LINES && size - 2 >= SMALLEST_CAPTION) {
    size -= 2;
    lines = linesAt(size);
  }
  const lineHeight = 1.4 * size;
  // The 20 px are the padding of 10 px above and below the text; the `y + 10` in the last line has
  // to match.
  const height = lineHeight * lines.length + 20;
  // The bottom edge is fixed at 94% of the height, so longer captions grow upwards.
  const y = 0.94 * canvas.height - height;
  fillBox(context, { x: (canvas.width - width) / 2, y, width, height }, 9, 0.76);
  context.fillStyle = '#fff';
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  for (const [index, line] of lines.entries()) context.fillText(line, canvas.width / 2, y + 10 + lineHeight * (index + 0.5));
}

function paintCharacterCard(context: Context, canvas: Size, name: string, index: number): void {
  const margin = Math.round(0.035 * shortSide(canvas));
  const size = Math.round(0.032 * shortSide(canvas));
  const width = Math.min(canvas.width - 2 * margin, 0.62 * canvas.width);
  const height = 1.6 * size + 26;
  // Cards stack downwards with gaps of 12 px. With a short side of 1080, the margin is 38 and the
  // height 82, so the second card begins at 132.
  const y = margin + index * (height + 12);
  fillBox(context, { x: margin, y, width, height }, 10, 0.78);
  context.font = `700 ${Math.round(1.2 * size)}px ${FONT}`;
  context.fillStyle = '#fde68a';
  context.textAlign = 'left';
  context.textBaseline = 'top';
  // The last argument makes the canvas squeeze a long name into the card instead of letting it run
  // over the edge.
  context.fillText(name, margin + 16, y + 12, width - 32);
}

/**
 * `x` is the point that `align` refers to: the right edge of the text on the right, its left edge
 * on the left. Positions without "bottom" go to the top.
 */
function watermarkPlace(canvas: Size, position: EditingSettings['watermarkPosition'], margin: number) {
  if (position === 'center') return { x: canvas.width / 2, y: canvas.height / 2, align: 'center' } as const;
  const y = position.includes('bottom') ? canvas.height - margin : margin;
  return position.includes('right')
    ? ({ x: canvas.width - margin, y, align: 'right' } as const)
    : ({ x: margin, y, align: 'left' } as const);
}

function paintWatermark(
  context: Context,
  canvas: Size,
  { watermark, watermarkPosition, watermarkOpacity }: EditingSettings,
): void {
  if (!watermark || watermarkOpacity <= 0) return;
  const size = Math.round(0.032 * shortSide(canvas));
  const margin = Math.round(1.2 * size);
  const { x, y, align } = watermarkPlace(canvas, watermarkPosition, margin);
  // Applies to both the outline and the fill, and stays set until the `restore()` in `paintFrame`.
  // Anything painted after the watermark would be translucent too.
  context.globalAlpha = watermarkOpacity;
  context.font = `600 ${size}px ${FONT}`;
  context.textAlign = align;
  context.textBaseline = 'middle';
  context.lineWidth = 3;
  // Pointed joins would stick out of the characters as spikes.
  context.lineJoin = 'round';
  context.strokeStyle = 'rgba(0, 0, 0, 0.8)';
  // The outline comes first, so that the fill covers its inner half and the strokes of the
  // characters stay clear.
  context.strokeText(watermark, x, y, canvas.width - 2 * margin);
  context.fillStyle = '#fff';
  context.fillText(watermark, x, y, canvas.width - 2 * margin);
}

/** The source picture, and the band that hides subtitles which are burnt into it. */
function paintPicture(context: Context, canvas: Size, picture: Picture, settings: EditingSettings): void {
  const source = sizeOf(picture);
  const { x, y, width, height } = frameGeometry(source.width, source.height, canvas.width, canvas.height, settings);
  context.drawImage(picture, x, y, width, height);
  if (settings.subtitleCleanup === 'off') return;
  const top = Math.round((canvas.height * settings.subtitleTop) / 100);
  // `subtitleTop` and `subtitleHeight` are percentages of the canvas height. The minimum ends the
  // band at the bottom edge: on 1280 px, a top of 90 leaves at most 128 px.
  const band = Math.min(canvas.height - top, Math.round((canvas.height * settings.subtitleHeight) / 100));
  // Keeps the clip and the blur from reaching the caption, cards and watermark, which are painted
  // later on the same context.
  context.save();
  context.beginPath();
  context.rect(0, top, canvas.width, band);
  if (settings.subtitleCleanup === 'cover') {
    context.fillStyle = '#111';
    context.fill();
  } else {
    // The picture is drawn again at the same place, but only the band lets it through. The clip
    // must be set before the drawing.
    context.clip();
    context.filter = `blur(${Math.max(12, Math.round(0.025 * canvas.height))}px)`;
    context.drawImage(picture, x, y, width, height);
  }
  context.restore();
}

/** Paints one frame. Without a picture, the frame is a black flash with only the watermark. */
export function paintFrame(
  context: Context,
  canvas: Size,
  picture: Picture | null,
  time: number,
  settings: EditingSettings,
  cues: readonly Cue[] = [],
  introductions: readonly Introduction[] = [],
): void {
  // With the `finally` below, the caller gets its context state back even if the drawing throws.
  context.save();
  try {
    // Erases the previous frame and leaves black wherever the picture doesn't reach.
    context.fillStyle = '#000';
    context.fillRect(0, 0, canvas.width, canvas.height);
    if (picture && sizeOf(picture).width) {
      paintPicture(context, canvas, picture, settings);
      // Cues may overlap. Their texts then share one box, one below the other in the order of
      // `cues`.
      const spoken = settings.subtitles ? cues.filter(cue => isActive(cue, time)) : [];
      if (spoken.length) paintCaption(context, canvas, spoken.map(cue => cue.text).join('\n'));
      const introduced = settings.characters ? introductions.filter(introduction => isActive(introduction, time)) : [];
      // `index` counts only the cards visible now, so the stack has no gaps.
      for (const [index, { name }] of introduced.entries()) paintCharacterCard(context, canvas, name, index);
    }
    paintWatermark(context, canvas, settings);
  } finally {
    context.restore();
  }
}

/** Paints one frame of the preview. The canvas must already have the size that `renderGeometry` returns. */
export function paintPreview(
  canvas: HTMLCanvasElement,
  video: HTMLVideoElement | null,
  settings: unknown,
  { timelineTime, cues }: { timelineTime?: number; cues?: readonly Cue[] } = {},
): HTMLCanvasElement {
  if (!canvas?.getContext) throw new Failure('无法创建项目预览画布。');
  const context = canvas.getContext('2d');
  if (!context) throw new Failure('无法读取项目预览画布。');
  // `paintFrame` expects complete settings, so raw ones are normalized here. A missing or `NaN`
  // time counts as 0.
  paintFrame(context, canvas, video, timelineTime || 0, normalizeSettings(settings), Array.isArray(cues) ? cues : []);
  return canvas;
}
