// Turns a video model into texts for the edit form, and these texts into the request that saves the model.
import type { EyeMaskMode } from '../../../../rules/eye-mask.ts';
import { Failure } from '../../../../rules/failure.ts';
import { type BillingMode, billingModeOf } from '../../../../rules/prices.ts';
import {
  DEFAULT_RATIOS,
  type DiscoveredModel,
  INVALID_MODEL_ID,
  isModelId,
  isPrice,
  isReferenceLimit,
  type ModelCallConfig,
  type ModelVariant,
  mergeCallConfigs,
  TAKEN_MODEL_ID,
  type UpstreamProvider,
  type VideoModelCatalogEntry,
  type VideoModelSettings,
} from '../../../../rules/video-models.ts';
import { type CallDraft, callDraftOf, collectCallFields, collectProtocolControls, hasKeys } from '../call-draft.ts';
import { defaultsOf, MODEL_CHANGED } from '../catalog.ts';
import { collectModelUpscaleConfig, type UpscaleDraft, upscaleDraftOf } from './upscale-option.ts';

export type VariantDraft = Record<keyof ModelVariant, string>;

interface RatioDraft {
  offered: string[];
  ticked: readonly string[];
  /** True if the model has its own list of ratios. Otherwise the ticks show the usual ones. */
  own: boolean;
}

interface CallState {
  call: CallDraft;
  /** True if the model has a call configuration of its own. Otherwise `call` shows its provider's. */
  independent: boolean;
  hasOwnUpstream: boolean;
}

export interface ModelDraft extends CallState {
  /** Empty for a new model. */
  originalId: string;
  /** The cloud's prices when they were last read, as a text from `pricesOf`. */
  soldFor: string;
  /** The last save whose reply never came. */
  unanswered?: VideoModelSettings;
  id: string;
  name: string;
  apiConfigId: string;
  billingMode: BillingMode;
  variants: VariantDraft[];
  durations: ReturnType<typeof durationsOf>;
  supportsAudio: boolean;
  supportsVideo: boolean;
  eyeMaskEnabled: boolean;
  privateFixedPrompt: string;
  ratios: RatioDraft;
  maxImages: string;
  maxAudios: string;
  maxVideos: string;
  requiresMedia: boolean;
  supportsFirstFrame: boolean;
  supportsLastFrame: boolean;
  upscale: UpscaleDraft;
}

/** Stands for the text of a number field that the browser can't read as a number. */
export const UNREADABLE_NUMBER = 'NaN';
const ALL_RATIOS = ['16:9', '9:16', '1:1', '4:3', '3:4', '21:9', 'auto'];

export const secondsFrom = (start: number, end: number): number[] =>
  Array.from({ length: end - start + 1 }, (_, index) => start + index);
const ascending = (values: readonly number[]) => [...new Set(values)].sort((one, other) => one - other);

export function durationsOf(values: readonly (number | string)[]) {
  const ticked = ascending(values.map(Number).filter(value => Number.isSafeInteger(value) && value > 0));
  return {
    offered: ascending([...secondsFrom(1, 30), ...ticked]),
    ticked,
    start: String(ticked[0] ?? 1),
    end: String(ticked.at(-1) ?? 30),
  };
}

export const variantDraftOf = ({ label, resolution = '', price, apiPrice }: Partial<ModelVariant>): VariantDraft => ({
  label: label || resolution,
  resolution,
  price: String(price ?? ''),
  apiPrice: String(apiPrice ?? ''),
});

function ratiosOf(listed: readonly string[] | null | undefined): RatioDraft {
  const ticked = listed?.length ? listed : DEFAULT_RATIOS;
  return { offered: [...new Set([...ticked, ...ALL_RATIOS])], ticked, own: ticked === listed };
}

/** The id of the selected provider if it still exists. Otherwise the only provider, or '' if there isn't exactly one. */
export function providerChoice(selected: string | undefined, providers: readonly UpstreamProvider[]): string {
  const chosen =
    providers.find(provider => String(provider.id) === String(selected)) ?? (providers.length === 1 ? providers[0] : undefined);
  return String(chosen?.id ?? '');
}

const defaultsFor = (apiConfigId: string, providers: readonly UpstreamProvider[]) =>
  defaultsOf(providers.find(provider => String(provider.id) === apiConfigId));

function callStateOf(config: ModelCallConfig | undefined, defaults: ModelCallConfig): CallState {
  const { request_config, ...fields } = config ?? {};
  const { video_upscale, upstream_model, ...mapping } = request_config ?? {};
  const independent = hasKeys(fields) || hasKeys(mapping);
  const shown = independent ? config : mergeCallConfigs(defaults, config);
  const call = callDraftOf({ create_path: '/v1/videos', query_path: '/v1/videos/{id}', ...shown });
  return { call, independent, hasOwnUpstream: upstream_model !== undefined };
}

export function modelDraftOf(model: VideoModelCatalogEntry | undefined, providers: readonly UpstreamProvider[]): ModelDraft {
  const apiConfigId = providerChoice(model?.apiConfigId, providers);
  const defaults = defaultsFor(apiConfigId, providers);
  const variants = model?.resolutions ?? [{ resolution: '720p', price: 1, apiPrice: 1 }];
  return {
    originalId: model?.id ?? '',
    soldFor: pricesOf(model ?? {}),
    id: model?.id ?? '',
    name: model?.name ?? '',
    apiConfigId,
    billingMode: billingModeOf(model?.billingMode),
    variants: (variants.length ? variants : [{ resolution: '720p', price: 1 }]).map(variantDraftOf),
    durations: durationsOf(model?.durations ?? [5, 10, 15]),
    supportsAudio: Boolean(model?.supportsAudio),
    supportsVideo: Boolean(model?.supportsVideo),
    eyeMaskEnabled: model?.eyeMaskEnabled === true,
    privateFixedPrompt: model?.privateFixedPrompt ?? '',
    ...callStateOf(model?.callConfig, defaults),
    ratios: ratiosOf(model?.allowedRatios),
    maxImages: String(model?.maxImages ?? ''),
    maxAudios: String(model?.maxAudios ?? ''),
    maxVideos: String(model?.maxVideos ?? ''),
    requiresMedia: Boolean(model?.requiresMedia),
    supportsFirstFrame: model?.supportsFirstFrame === true,
    supportsLastFrame: model?.supportsLastFrame === true,
    upscale: upscaleDraftOf(model?.callConfig?.request_config?.video_upscale ?? defaults.request_config?.video_upscale),
  };
}

const listedAbilities = (item: DiscoveredModel) => ({
  maxImages: item.max_images,
  maxAudios: item.max_audios,
  maxVideos: item.max_videos,
  supportsAudio: (item.max_audios ?? 0) > 0,
  supportsVideo: (item.max_videos ?? 0) > 0,
  durations: (item.durations ?? []).map(Number),
  ...(item.ratios?.length ? { allowedRatios: item.ratios } : {}),
});

/** A model of the catalog with the abilities that its provider now lists. */
export function refreshedModel(model: VideoModelCatalogEntry, item: DiscoveredModel): VideoModelCatalogEntry {
  const listed = item.providerCallConfig;
  const replacesCall = listed?.request_config?.modelink || listed?.request_config?.dramacc;
  return {
    ...model,
    ...listedAbilities(item),
    callConfig: replacesCall ? mergeCallConfigs(model.callConfig, listed) : model.callConfig,
  };
}

/** A new model from its provider's list. The prices are left for the operator. */
export function discoveredDraft(item: DiscoveredModel, provider: UpstreamProvider): ModelDraft {
  const abilities = listedAbilities(item);
  const model: VideoModelCatalogEntry = {
    ...abilities,
    id: item.id,
    name: item.name || item.id,
    supportsAudio: item.supportsAudio === true || abilities.supportsAudio,
    supportsVideo: item.supportsVideo === true || abilities.supportsVideo,
    requiresMedia: item.requires_media,
    supportsFirstFrame: item.supportsFirstFrame,
    supportsLastFrame: item.supportsLastFrame,
    callConfig: item.providerCallConfig,
  };
  const draft = { ...modelDraftOf(model, [provider]), originalId: '' };
  const variants = (item.resolutions ?? []).map(listed => {
    const { resolution, label } = typeof listed === 'string' ? { resolution: listed, label: listed } : listed;
    return variantDraftOf({ resolution, label });
  });
  return variants.length ? { ...draft, variants } : draft;
}

function modelUpstreamOverride({ call, hasOwnUpstream }: CallState): ModelCallConfig {
  const upstream_model = call.upstream_model.trim();
  return upstream_model && (hasOwnUpstream || upstream_model !== call.filled.upstream_model)
    ? { request_config: { upstream_model } }
    : {};
}

export function updateDependentFields(
  draft: ModelDraft,
  changed: keyof ModelDraft,
  providers: readonly UpstreamProvider[],
): void {
  if (changed === 'apiConfigId' && !draft.independent)
    Object.assign(draft, callStateOf(modelUpstreamOverride(draft), defaultsFor(draft.apiConfigId, providers)));
  for (const kind of ['Audio', 'Video'] as const) {
    const limit = `max${kind}s` as const;
    const supports = `supports${kind}` as const;
    if (changed === limit && draft[limit]) draft[supports] = Number(draft[limit]) > 0;
    if (changed === supports && !draft[supports]) draft[limit] = '0';
    else if (changed === supports && draft[limit] === '0') draft[limit] = '';
  }
}

/** Billing mode and prices as one text, for comparison. The labels of the resolutions don't count. */
const pricesOf = ({ billingMode, resolutions = [] }: Partial<VideoModelSettings>): string =>
  JSON.stringify([
    billingModeOf(billingMode),
    resolutions.map(({ resolution, price, apiPrice = null }) => [resolution, price, apiPrice]).sort(),
  ]);

const PRICES_CHANGED = '计费方式或价格已被其他管理员修改，本次未保存。表单已换成云端的最新价格，请核对后再保存。';

/**
 * Compares the draft with the current models before a save. If an earlier save was stored although its reply was lost, the draft
 * now edits the stored model. If another operator has changed the prices, puts the new ones into the draft and throws.
 */
export function reconcileWithCatalog(draft: ModelDraft, models: readonly VideoModelCatalogEntry[]): void {
  const { unanswered: sent } = draft;
  const arrived = sent && models.find(({ id, name }) => id === sent.id && name === sent.name);
  if (arrived && pricesOf(arrived) === pricesOf(sent))
    Object.assign(draft, { originalId: arrived.id, soldFor: pricesOf(arrived), unanswered: undefined });
  const now = models.find(model => model.id === draft.originalId);
  if (!now || pricesOf(now) === draft.soldFor) return;
  const { billingMode, variants, soldFor } = modelDraftOf(now, []);
  Object.assign(draft, { billingMode, variants, soldFor });
  throw new Failure(PRICES_CHANGED);
}

export const variantFieldId = (index: number, name: keyof ModelVariant): string => `modelVariant-${index}-${name}`;

/** Thrown when one field is wrong. `fieldId` is the element that then gets the focus. */
export class FieldFailure extends Failure {
  constructor(
    message: string,
    readonly fieldId: string,
  ) {
    super(message);
  }
}

function collectModelVariants(rows: readonly VariantDraft[]): ModelVariant[] {
  const variants = rows.flatMap((row, index) => {
    if (Object.values(row).every(text => !text.trim())) return [];
    const refusal = (name: keyof ModelVariant, reason: string) =>
      new FieldFailure(`第 ${index + 1} 行分辨率：${reason}`, variantFieldId(index, name));
    const resolution = row.resolution.trim();
    const price = Number(row.price);
    const apiPrice = row.apiPrice ? Number(row.apiPrice) : null;
    if (!resolution) throw refusal('resolution', '请填写上游分辨率，或删除这一行');
    if (!row.price) throw refusal('price', '请填写网页价格');
    if (!isPrice(price)) throw refusal('price', '网页价格须为 0.000001 到 1000000 余额');
    if (apiPrice !== null && !isPrice(apiPrice)) throw refusal('apiPrice', 'API 价格须为 0.000001 到 1000000 余额');
    return { label: row.label.trim(), resolution, price, apiPrice };
  });
  if (!variants.length) throw new Failure('请至少填写一行上游分辨率和网页价格');
  return variants;
}

/**
 * A model without its own call configuration saves only its own upstream model and its upscaling option. The rest of its calls
 * follows the provider's defaults, even if they change later.
 */
function collectModelCallConfig(draft: ModelDraft): ModelCallConfig {
  const { call } = draft;
  const config = draft.independent
    ? collectProtocolControls(call, { request_mode: call.request_mode, ...collectCallFields(call) })
    : modelUpstreamOverride(draft);
  return collectModelUpscaleConfig(draft.upscale, config);
}

function limitOf(text: string): number | null {
  if (!text) return null;
  if (!isReferenceLimit(Number(text))) throw new Failure('素材上限需为 0 到 100 的整数');
  return Number(text);
}

function collectModelCapabilities({ ratios, ...draft }: ModelDraft) {
  if (!ratios.ticked.length) throw new Failure('请至少选择一个视频比例');
  return {
    allowedRatios: ratios.own ? ratios.offered.filter(ratio => ratios.ticked.includes(ratio)) : null,
    requiresMedia: draft.requiresMedia,
    supportsFirstFrame: draft.supportsFirstFrame,
    supportsLastFrame: draft.supportsLastFrame,
    maxImages: limitOf(draft.maxImages),
    maxAudios: limitOf(draft.maxAudios),
    maxVideos: limitOf(draft.maxVideos),
  };
}

interface SaveContext {
  providers: readonly UpstreamProvider[];
  models: readonly VideoModelCatalogEntry[];
  /** Undefined while the mode is being read or saved, if it couldn't be read, or if the cloud doesn't support it. */
  eyeMaskMode: EyeMaskMode | undefined;
  privateFixedPromptSupported: boolean;
}

/** Throws a message for the operator if the draft can't be sent. */
export function modelBody(draft: ModelDraft, context: SaveContext): VideoModelSettings {
  const { apiConfigId, supportsAudio, supportsVideo, eyeMaskEnabled, privateFixedPrompt } = draft;
  const id = draft.id.trim();
  if (!isModelId(id)) throw new Failure(INVALID_MODEL_ID);
  const isKnown = (wanted: string) => context.models.some(model => model.id === wanted);
  // The cloud edits the model if it knows the id, and creates one if it doesn't. So a new model with a taken id would replace a
  // model on sale, and saving a deleted model would bring it back.
  if (id !== draft.originalId && isKnown(id)) throw new Failure(TAKEN_MODEL_ID);
  if (draft.originalId && !isKnown(draft.originalId)) throw new Failure(MODEL_CHANGED);
  if (!context.providers.some(provider => String(provider.id) === apiConfigId))
    throw new Failure('请选择一个已保存且有效的所属接口');
  if (!context.eyeMaskMode) throw new Failure('挡眼设置尚未同步完成，请稍后重试');
  const resolutions = collectModelVariants(draft.variants);
  const durations = ascending(draft.durations.ticked);
  if (!durations.length) throw new Failure('请至少选择一个可用时长');
  return {
    id,
    name: draft.name.trim(),
    apiConfigId,
    resolutions,
    billingMode: draft.billingMode,
    durations,
    supportsAudio,
    supportsVideo,
    eyeMaskEnabled,
    eyeMaskMode: context.eyeMaskMode,
    callConfig: collectModelCallConfig(draft),
    ...collectModelCapabilities(draft),
    ...(context.privateFixedPromptSupported ? { privateFixedPrompt } : {}),
  };
}
