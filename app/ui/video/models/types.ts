/** One resolution tier at which a model is sold. */
export interface ModelVariant {
  resolution: string;
  /** Display text; empty when the resolution speaks for itself. */
  label: string;
  price: number;
}

export type ReferenceKind = 'image' | 'audio' | 'video';
export type BillingMode = 'per_task' | 'per_second';

/** What the catalog says about the references and ratios a model takes. */
export interface ModelCapabilities {
  /** "live": the catalog states everything itself, so no default may fill a gap. */
  source?: string;
  /** "loading", "unavailable" and "incomplete" block a submission; anything else counts as ready. */
  catalogStatus?: string;
  catalogError?: string;
  /** False when reading the catalog again cannot help. */
  catalogRetryable?: boolean;
  /** False when the model takes no reference images. */
  image?: boolean;
  audio: boolean;
  video: boolean;
  supportsFirstFrame?: boolean;
  supportsLastFrame?: boolean;
  /** "provider": the provider alone limits the number of references of that kind. */
  referenceLimitPolicy?: Partial<Record<ReferenceKind, string>>;
  allowedRatios?: unknown;
  maxImages?: number | null;
  maxAudios?: number | null;
  maxVideos?: number | null;
  requiresMedia?: boolean;
}

/** A row of the catalog as it came; read only through the normalisation. */
export type CatalogRow = string | Record<string, unknown>;

/** The catalog load in flight. */
export interface CatalogLoad {
  scope: string;
  checkOnly: boolean;
  /** The rows that the whole load published. */
  whole: Promise<CatalogRow[]>;
  /** Settles at the first publication with a usable model, or when the load ends. */
  ready: Promise<CatalogRow[]>;
  /** The full load that callers wait for who came while a mere check was running. */
  refresh?: Promise<CatalogRow[]>;
}
