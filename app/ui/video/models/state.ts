// The models that the account may use, in tables by model id, and whether loading them has worked.
import type { BillingMode } from '../../../rules/prices.ts';
import { Store } from '../store.ts';

export interface ModelVariant {
  resolution: string;
  label: string;
  price: number;
}

export interface ModelCapabilities {
  /** "live": the cloud states the capabilities itself, and no default may fill a gap. */
  source?: string;
  catalogStatus?: string;
  catalogError?: string;
  catalogRetryable?: boolean;
  image?: boolean;
  audio: boolean;
  video: boolean;
  referenceLimitPolicy?: Partial<Record<'image' | 'audio' | 'video', string>>;
  supportsFirstFrame?: boolean;
  supportsLastFrame?: boolean;
  allowedRatios?: unknown;
  maxImages?: number | null;
  maxVideos?: number | null;
  maxAudios?: number | null;
  requiresMedia?: boolean;
}

/** One row of the cloud's model list, unchanged. `readModel` knows all spellings of its fields. */
export type ModelCatalogRow = Record<string, unknown>;

type Table<Value> = Readonly<Record<string, Value>>;

class VideoModels extends Store {
  readonly modelDisplayNames: Table<string> = {};
  readonly modelResolutions: Table<string> = {};
  readonly modelVariants: Table<ModelVariant[]> = {};
  readonly modelDurations: Table<number[]> = {};
  readonly modelPrices: Table<number> = {};
  readonly modelBillingModes: Table<BillingMode> = {};
  readonly modelCapabilities: Table<ModelCapabilities> = {};

  readonly modelCatalogEntries: ModelCatalogRow[] | undefined = undefined;
  readonly modelManifestEntries: ModelCatalogRow[] | null = null;
  readonly modelCatalogMode: 'configured' | 'progressive' | '' = '';
  /** The account and the service whose list the tables hold. */
  readonly modelCatalogScope: string = '';
  readonly modelLoadError: string = '';
  readonly modelSyncWarning: string = '';
  readonly modelsLoading: boolean = false;

  /** The ratio that the next video is ordered in. */
  readonly selectedRatio: string = '16:9';
}
export const videoModels = new VideoModels();
