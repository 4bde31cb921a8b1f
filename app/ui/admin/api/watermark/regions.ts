// The watermark regions of one model while they are edited: one for each aspect ratio.
import { Failure } from '../../../../rules/failure.ts';
import { isValidRegion, type Region } from '../../../../rules/video-models.ts';

/**
 * The field contents stay strings, so that an empty or half-typed number can be kept.
 */
type RegionTexts = Record<keyof Region, string>;
export interface Point {
  x: number;
  y: number;
}
export interface FrameSize {
  width: number;
  height: number;
}

export const MAIN_ASPECTS = ['16:9', '9:16'];
const USUAL_ASPECTS = ['1:1', '4:3', '3:4', '3:2', '2:3', '7:3'];
const EDGE_PIXELS = 2;
const MIN_PIXELS = 4;

/**
 * Euclid's algorithm: 1920 and 1080 leave 840, 240, 120 and then 0, so the divisor is 120 and the
 * aspect is 16:9.
 */
const divisor = (one: number, other: number): number => (other ? divisor(other, one % other) : one);
/**
 * The exact reduced ratio serves as the key of a region, so 854×480 gives 427:240 and not 16:9.
 * Both sizes must be above zero.
 */
export const aspectOf = ({ width, height }: FrameSize): string =>
  `${width / divisor(width, height)}:${height / divisor(width, height)}`;

export function aspectLabel(aspect: string): string {
  const [width = 0, height = 0] = aspect.split(':').map(Number);
  return `${width > height ? '横屏' : width < height ? '竖屏' : '方形'} ${aspect}`;
}

/** Moves a point, given in percent of the frame, away from the edges. */
export function insideFrame({ x, y }: Point, { width, height }: FrameSize): Point {
  const kept = (percent: number, pixels: number) => {
    // For 1920 pixels the margin is about 0.104 percent, which keeps x between 0.104 and 99.886.
    // The extra 0.01 leaves room for applyDrawn(), which rounds position and size separately.
    const margin = (100 * EDGE_PIXELS) / pixels;
    return Math.min(Math.max(percent, margin), 100 - margin - 0.01);
  };
  return { x: kept(x, width), y: kept(y, height) };
}

export const spanning = (from: Point, to: Point): Region => ({
  x: Math.min(from.x, to.x),
  y: Math.min(from.y, to.y),
  w: Math.abs(to.x - from.x),
  h: Math.abs(to.y - from.y),
});

const mapped = <From, To>({ x, y, w, h }: Record<keyof Region, From>, map: (value: From) => To) => ({
  x: map(x),
  y: map(y),
  w: map(w),
  h: map(h),
});

export class Regions {
  /** Values in the four fields that have not been applied. */
  private readonly typed = new Map<string, RegionTexts>();
  /**
   * Regions given to the constructor are taken as they are; later ones must pass apply().
   */
  private readonly applied: Map<string, Region>;

  constructor(profiles: Record<string, Region> = {}) {
    this.applied = new Map(Object.entries(profiles));
  }

  has(aspect: string): boolean {
    return this.applied.has(aspect);
  }

  /**
   * Includes the edited ratio, so that one found in a sample can be listed before it has a region.
   * The filter drops the empty string, which means that nothing is being edited.
   */
  otherAspects(edited: string): string[] {
    return [...new Set([...USUAL_ASPECTS, ...this.applied.keys(), edited])].filter(
      aspect => aspect && !MAIN_ASPECTS.includes(aspect),
    );
  }

  /**
   * Returns a copy, which the caller may change and hand back through type().
   */
  texts(aspect: string): RegionTexts {
    const region = this.applied.get(aspect);
    return { ...(this.typed.get(aspect) ?? (region ? mapped(region, String) : { x: '', y: '', w: '', h: '' })) };
  }

  /** The typed region if it is valid, otherwise the applied one. */
  shown(aspect: string): Region | undefined {
    const typed = mapped(this.texts(aspect), Number);
    return isValidRegion(typed) ? typed : this.applied.get(aspect);
  }

  type(aspect: string, texts: RegionTexts): void {
    this.typed.set(aspect, texts);
  }

  applyTyped(aspect: string): void {
    this.apply(aspect, mapped(this.texts(aspect), Number));
  }

  applyDrawn(region: Region, frame: FrameSize): void {
    // Percent times pixels is 100 times the size in pixels: a width of 0.5 on 1920 pixels gives
    // 960, or 9.6 pixels, which passes the limit of 400.
    if (Math.min(region.w * frame.width, region.h * frame.height) < MIN_PIXELS * 100)
      throw new Failure('范围太小，请拖出一个框圈住水印。');
    const rounded = mapped(region, value => Math.round(value * 100) / 100);
    this.apply(aspectOf(frame), rounded);
  }

  clear(aspect: string): void {
    this.applied.delete(aspect);
    this.typed.delete(aspect);
  }

  /** The first aspect whose typed values aren't a valid region. */
  incomplete(): string | undefined {
    return [...this.typed].find(([, texts]) => !isValidRegion(mapped(texts, Number)))?.[0];
  }

  /** Applies all typed values and returns all regions. */
  profiles(): Record<string, Region> {
    // Iterates over a copy of the keys, because applyTyped() deletes from `typed`. An invalid
    // entry throws, with the earlier ones already applied.
    for (const aspect of [...this.typed.keys()]) this.applyTyped(aspect);
    return Object.fromEntries(this.applied);
  }

  private apply(aspect: string, region: Region): void {
    // Throws before anything changes, so a refused region leaves both the typed and the applied
    // values in place.
    if (!isValidRegion(region)) throw new Failure('请圈住画面内的小块水印，范围不要贴边或超过画面的 20%。');
    this.applied.set(aspect, region);
    this.typed.delete(aspect);
  }
}
