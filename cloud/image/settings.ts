// The settings of the image service. Operators can change them.
import type { KeptKey } from '../admin/services/upstreams.ts';

export const TIER_LABELS: Record<string, string> = { '1k': '1K 标准', '2k': '2K 高清', '4k': '4K 超清' };

export interface ImageTier {
  enabled: boolean;
  /**
   * Counts for one picture, not for the whole job: three pictures at 0.25 cost 0.75.
   */
  price: number;
  model: string;
  /** Pixels for each ratio, such as "1024x1024". */
  sizes: Record<string, string>;
}

export interface ImageSettings {
  revision: number;
  provider: string;
  endpoint: string;
  key?: KeptKey;
  model: string;
  responseFormat: string;
  qualityMode: string;
  enabled: boolean;
  resolutionSettings: Record<string, ImageTier>;
  updatedAt: number;
}

const RATIOS = { '1:1': [1, 1], '16:9': [16, 9], '9:16': [9, 16], '4:3': [4, 3], '3:4': [3, 4] } as const;

/** Sizes with about the same number of pixels for every ratio. Width and height are multiples of 16. */
const sizes = (pixels: number) =>
  Object.fromEntries(
    Object.entries(RATIOS).map(([ratio, [across, down]]) => {
      // The square of the width is pixels × across / down. For 1024 × 1024 pixels at 16:9 the root
      // is 1365.3, which is 85.3 steps of 16; rounded to 85 steps, the width is 1360.
      const width = Math.round(Math.sqrt((pixels * across) / down) / 16) * 16;
      // Starts from the rounded width, so that the ratio stays close: 1360 × 9 / 16 = 765, rounded
      // to 48 steps of 16, gives "1360x768".
      return [ratio, `${width}x${Math.round((width * down) / across / 16) * 16}`];
    }),
  );

const tier = (pixels: number, price: number): ImageTier => ({ enabled: true, price, model: '', sizes: sizes(pixels) });

export const SAMPLE_IMAGE_SETTINGS: ImageSettings = {
  revision: 1,
  provider: 'openai',
  endpoint: 'https://api.yunjing.example/v1/images/generations',
  key: { digest: '', maskedKey: '', rejected: false },
  model: '云境图像 2.0',
  responseFormat: '',
  qualityMode: 'gpt-image',
  enabled: true,
  resolutionSettings: { '1k': tier(1024 * 1024, 0.1), '2k': tier(2048 * 2048, 0.25), '4k': tier(3840 * 2160, 0.6) },
  updatedAt: 0,
};

/**
 * Gives pairs of name and tier in the order of `resolutionSettings`, or an empty list if all are
 * off.
 */
export const enabledTiers = (settings: ImageSettings): [string, ImageTier][] =>
  Object.entries(settings.resolutionSettings).filter(([, { enabled }]) => enabled);

/**
 * Turns "1360x768" into [1360, 768]. The cast checks nothing, so the text must already have this
 * form.
 */
export const pixelsOf = (size: string) => size.split('x').map(Number) as [width: number, height: number];
