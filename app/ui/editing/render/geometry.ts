// Calculates the size, frame rate and bit rate of a project's video, and where a clip's picture is drawn in it. A project that is
// too large for the browser is refused, not exported at a lower quality.
import { Failure } from '../../../rules/failure.ts';
import { isPositive } from '../../kit/media/clips/clip.ts';
import { normalizeSettings } from '../plan/settings.ts';

const MAX_PIXELS = 7680 * 4320;
const HIGHEST_FRAME_RATE = 120;
const LEAST_BITRATE = 8_000_000;
const BITS_PER_PIXEL = 0.22;
const RATIOS = { '16:9': 16 / 9, '9:16': 9 / 16, '1:1': 1 };

export interface OutputGeometry {
  /** Width and height are even numbers. */
  width: number;
  height: number;
  frameRate: number;
  videoBitrate: number;
}

export interface SourceInfo {
  width: number;
  height: number;
  frameRate?: number;
  bitrate?: number;
  duration?: number;
  file?: { size: number };
}

const even = (pixels: number) => Math.ceil((pixels - 0.00001) / 2) * 2;

const bitrateOf = ({ bitrate, file, duration }: SourceInfo) =>
  Math.max(isPositive(bitrate) ? bitrate : 0, file && isPositive(duration) ? Math.round((file.size * 8) / duration) : 0);

/** The ratio "source" means the ratio of the first clip in `sources`. */
export function renderGeometry(sources: readonly SourceInfo[], raw?: unknown): OutputGeometry {
  const { ratio, outputShortSide, outputFps } = normalizeSettings(raw);
  const [first] = sources;
  if (!first || !sources.every(({ width, height }) => isPositive(width) && isPositive(height)))
    throw new Failure('项目源视频尺寸无效，请重新导入素材。');
  const aspect = ratio === 'source' ? first.width / first.height : RATIOS[ratio];
  // Large enough for every clip at its own size.
  const base = Math.max(...sources.map(source => Math.max(source.height, source.width / aspect)));
  const full = { width: even(base * aspect), height: even(base) };
  const scale = outputShortSide === 'source' ? 1 : Number(outputShortSide) / Math.min(full.width, full.height);
  const width = even(full.width * scale);
  const height = even(full.height * scale);
  const rates = sources.map(({ frameRate }) => (isPositive(frameRate) ? frameRate : 30));
  const frameRate = outputFps === 'source' ? Math.max(...rates) : Number(outputFps);
  if (!(width * height <= MAX_PIXELS) || frameRate > HIGHEST_FRAME_RATE)
    throw new Failure('源素材超过浏览器可靠导出范围，请使用本地剪辑软件导出；不会自动降低分辨率或帧率。');
  const forPicture = Math.round(width * height * frameRate * BITS_PER_PIXEL);
  return { width, height, frameRate, videoBitrate: Math.max(LEAST_BITRATE, forPicture, ...sources.map(bitrateOf)) };
}

/** Returns where the source is drawn on the canvas: it is fitted first, then zoomed and shifted. The canvas crops the rest. */
export function frameGeometry(
  sourceWidth: number,
  sourceHeight: number,
  canvasWidth: number,
  canvasHeight: number,
  raw?: unknown,
) {
  if (![sourceWidth, sourceHeight, canvasWidth, canvasHeight].every(isPositive)) throw new Failure('画面缩放尺寸无效。');
  const { frameZoom, frameX, frameY } = normalizeSettings(raw);
  const scale = (Math.min(canvasWidth / sourceWidth, canvasHeight / sourceHeight) * frameZoom) / 100;
  const width = sourceWidth * scale;
  const height = sourceHeight * scale;
  return {
    x: (canvasWidth - width) / 2 + (canvasWidth * frameX) / 100,
    y: (canvasHeight - height) / 2 + (canvasHeight * frameY) / 100,
    width,
    height,
  };
}
