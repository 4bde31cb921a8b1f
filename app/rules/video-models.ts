// Upstream providers and their video models: records and rules that the admin console and the cloud share.
import type { EyeMaskMode } from './eye-mask.ts';
import type { BillingMode } from './prices.ts';

/** Upscaling by the independent service after generation, or by a field of the provider's own request. */
export interface VideoUpscale {
  enabled?: boolean;
  mode?: 'service';
  field?: string;
  on?: unknown;
  off?: unknown;
}

export interface RequestConfig {
  upstream_model?: string;
  /** Values that every create request carries. */
  fixed?: Record<string, unknown>;
  video_upscale?: VideoUpscale;
  [setting: string]: unknown;
}

/** How the cloud calls a provider. Fields of replies are named by dotted paths such as "data.outputs.0.url". */
export interface ModelCallConfig {
  request_mode?: string;
  create_method?: string;
  query_method?: string;
  create_path?: string;
  query_path?: string;
  content_path?: string;
  task_id_path?: string;
  status_path?: string;
  video_url_path?: string;
  error_path?: string;
  success_values?: unknown[];
  failed_values?: unknown[];
  request_config?: RequestConfig;
}

export const DISCOVERY_PATHS = [
  'array_path',
  'id_path',
  'name_path',
  'durations_path',
  'ratios_path',
  'max_images_path',
  'max_videos_path',
  'max_audios_path',
  'requires_media_path',
] as const;

export interface ProviderOptions extends Partial<Record<(typeof DISCOVERY_PATHS)[number], string>> {
  auth_type?: string;
  auth_header?: string;
  auth_prefix?: string;
  extra_headers_json?: Record<string, unknown>;
  models_path?: string;
  model_discovery_config?: Record<string, unknown>;
  /** The defaults for the provider's models. */
  default_model_config?: ModelCallConfig;
}

export interface UpstreamProvider {
  id: number;
  name: string;
  apiBaseUrl: string;
  apiKeyConfigured?: boolean;
  enabled: boolean;
  providerOptions?: ProviderOptions;
  lastSyncedAt?: string | null;
  /** Also the record's revision. */
  updatedAt?: string;
}

export interface ModelVariant {
  label: string;
  /** The value that is sent upstream. */
  resolution: string;
  price: number;
  /** Null: calls of the public interface cost `price` too. */
  apiPrice: number | null;
}

/** The settings of a model that an operator can save. */
export interface VideoModelSettings {
  id: string;
  name: string;
  apiConfigId: string;
  resolutions: ModelVariant[];
  billingMode: BillingMode;
  durations: number[];
  supportsAudio: boolean;
  supportsVideo: boolean;
  eyeMaskEnabled: boolean;
  eyeMaskMode: EyeMaskMode;
  callConfig: ModelCallConfig;
  /** Null: the model has no list of its own. */
  allowedRatios: string[] | null;
  requiresMedia: boolean;
  supportsFirstFrame: boolean;
  supportsLastFrame: boolean;
  /** Null: the provider decides. 0: not supported. */
  maxImages: number | null;
  maxAudios: number | null;
  maxVideos: number | null;
  privateFixedPrompt?: string;
}

export interface VideoModelCatalogEntry extends Partial<VideoModelSettings> {
  id: string;
  apiName?: string;
  modelEnabled?: boolean | number;
  /** True if the model's provider is switched on. */
  apiEnabled?: boolean | number;
  archived?: boolean | number;
  visibilityRevision?: string;
}

/** A model as its provider lists it. */
export interface DiscoveredModel {
  id: string;
  name?: string;
  type?: string;
  channel?: string;
  durations?: (number | string)[];
  ratios?: string[];
  resolutions?: (string | { resolution: string; label?: string })[];
  max_images?: number | null;
  max_videos?: number | null;
  max_audios?: number | null;
  requires_media?: boolean;
  supportsAudio?: boolean;
  supportsVideo?: boolean;
  supportsFirstFrame?: boolean;
  supportsLastFrame?: boolean;
  providerCallConfig?: ModelCallConfig;
}

/** The area of a watermark, in percent of the frame. */
export interface Region {
  x: number;
  y: number;
  w: number;
  h: number;
}

export const DEFAULT_RATIOS: readonly string[] = ['9:16', '16:9', '4:3', '3:4', '1:1'];
export const MODEL_ID_LIMIT = 128;
export const INVALID_MODEL_ID = '模型标识需为 2-128 个字符，不能包含换行或斜杠';
export const TAKEN_MODEL_ID = '这个模型标识已被使用，请填写其他标识';
export const KEY_NEEDED_AGAIN = '更换接口地址或类型后，请重新填写 API Key。';
export const CREDENTIAL_NEEDED_AGAIN = '更换平台网址后，请重新填写查询凭据。';

/** An id is one segment of the model's addresses. ".." would change the address. */
export const isModelId = (id: string): boolean => id !== '..' && /^[^\x00-\x1f\x7f\\/]{2,128}$/u.test(id);
export const isPrice = (value: unknown): value is number => typeof value === 'number' && value >= 0.000001 && value <= 1_000_000;
export const isReferenceLimit = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= 100;

/** Whether the region is inside the frame, touches no edge and covers at most a fifth of the frame. */
export const isValidRegion = ({ x, y, w, h }: Region): boolean =>
  [x, y, w, h].every(value => Number.isFinite(value) && value > 0) && x + w < 100 && y + h < 100 && w * h <= 2000;

/** Merges two configurations. The values of `over` win, even inside `request_config` and its fixed values. */
export function mergeCallConfigs(base: ModelCallConfig = {}, over: ModelCallConfig = {}): ModelCallConfig {
  const request = { ...base.request_config, ...over.request_config };
  if (request.fixed) request.fixed = { ...base.request_config?.fixed, ...over.request_config?.fixed };
  return { ...base, ...over, request_config: request };
}
