// Reads the model tables: what a model offers, and whether a task may be sent with it. A check may refuse a task, but doesn't
// change it: the task may fit again after the next refresh of the models, and a change of model must not lose the user's
// references.
import { unitPrice } from '../../../rules/prices.ts';
import { own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { composer } from '../composer/state.ts';
import { pageConfiguration } from '../configuration.ts';
import { element } from '../elements.ts';
import { refusal } from '../failure.ts';
import { storageGet } from '../storage.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { modelCatalogScope, normalizeModelResolution } from './catalog.ts';
import { selectedDerodoModel } from './chosen.ts';
import { type ModelCapabilities, type ModelVariant, videoModels } from './state.ts';

export const RATIOS = ['9:16', '16:9', '4:3', '3:4', '1:1'] as const;

type Images = readonly ReferenceImageItem[];
type Media = readonly ReferenceMediaItem[];

const DEFAULT_DURATIONS = [5, 10, 15];
export const DEFAULT_MODEL_RESOLUTION = '720p';
const MAX_RATIOS = 30;
const RATIO = /^(?:auto|adaptive|[1-9]\d{0,2}:[1-9]\d{0,2})$/;
const STANDARD_RESOLUTION = /^(?:\d{3,5}p|\d{1,2}k)$/i;
/** States in which a model can't be used, whatever else is known about it. */
const UNREADY = new Set(['loading', 'unavailable', 'incomplete']);

const recordOf = (model: string): ModelCapabilities | undefined => own(videoModels.modelCapabilities, model.trim());
const variantsOf = (model: string): ModelVariant[] => own(videoModels.modelVariants, model.trim()) ?? [];
const isLive = (model: string) => recordOf(model)?.source === 'live';

export const isUnready = (record: ModelCapabilities | undefined): boolean => UNREADY.has(record?.catalogStatus ?? '');

export function modelDurationsFor(model: string): number[] {
  const listed = (own(videoModels.modelDurations, model.trim()) ?? []).map(Number);
  const durations = [...new Set(listed)].filter(seconds => Number.isInteger(seconds) && seconds >= 1).sort((a, b) => a - b);
  return durations.length || isLive(model) ? durations : DEFAULT_DURATIONS;
}

/** Finds the one variant with this standard name, in capital or small letters: older versions stored "1080P" for "1080p". */
function sameStandard(variants: readonly ModelVariant[], value: string): string | undefined {
  if (!STANDARD_RESOLUTION.test(value)) return undefined;
  const alike = variants.filter(variant => variant.resolution.toLowerCase() === value.toLowerCase());
  return alike.length === 1 ? alike[0]?.resolution : undefined;
}

const configured = () => pageConfiguration().ROZUDOVU_DERODO_CONFIG ?? {};
const configuredResolution = (model: string) => normalizeModelResolution(own(configured().modelResolutions ?? {}, model));
const defaultResolution = (model: string) => normalizeModelResolution(own(videoModels.modelResolutions, model));

/** The resolution that a new task of the model is sent with. */
export function modelResolutionFor(model: string): string {
  const id = model.trim();
  if (!id) return '';
  const variants = variantsOf(id);
  if (variants[0]) {
    const saved = storageGet(storedKeys.videoResolution(id));
    return variants.some(variant => variant.resolution === saved)
      ? saved
      : (sameStandard(variants, saved) ?? variants[0].resolution);
  }
  if (isLive(id)) return '';
  const named = /^(?:\d{3,5}p?|\d{1,2}k)$/i.test(id) ? normalizeModelResolution(id) : '';
  return (
    defaultResolution(id) ||
    configuredResolution(id) ||
    named ||
    normalizeModelResolution(configured().defaultResolution) ||
    DEFAULT_MODEL_RESOLUTION
  );
}

/**
 * The resolution that a stored task is sent with. Older versions stored the model's id instead of a resolution, and this function
 * replaces such an id. An unknown resolution is sent as it is, and the cloud decides about it.
 */
export function taskResolutionFor(model: string, value: unknown): string {
  const id = model.trim();
  const resolution = normalizeModelResolution(value);
  const variants = variantsOf(id);
  const listed = variants.some(variant => variant.resolution === resolution);
  const alike = listed ? undefined : sameStandard(variants, resolution);
  if (alike) return alike;
  const known = listed || resolution === defaultResolution(id) || resolution === configuredResolution(id);
  return resolution && (resolution !== id || known) ? resolution : modelResolutionFor(id);
}

/** The price of one task or one second. A missing or zero price counts as 1, so that no estimate promises a free video. */
export function modelUnitPriceFor(model: string): number {
  const id = model.trim();
  // A batch shot in the composer brings its own resolution.
  const shown = composer.batchComposerDraft && id === selectedDerodoModel() && element('modelResolutionSelect')?.value;
  return unitPrice({ price: own(videoModels.modelPrices, id), variants: variantsOf(id) }, shown || modelResolutionFor(id), 1);
}

const validRatios = (value: unknown): string[] =>
  Array.isArray(value) &&
  value.length <= MAX_RATIOS &&
  value.every((ratio): ratio is string => typeof ratio === 'string' && RATIO.test(ratio))
    ? value
    : [];

export function modelRatiosFor(model = selectedDerodoModel()): string[] {
  const listed = recordOf(model)?.allowedRatios;
  if (isLive(model)) return validRatios(listed);
  return Array.isArray(listed) && listed.length ? listed : [...RATIOS];
}

/** True when the cloud's own description of a model lacks ratios, durations or resolutions. Nothing can be sent with it then. */
export const lacksParameters = (model: string): boolean =>
  isLive(model) && !(modelRatiosFor(model).length && modelDurationsFor(model).length && variantsOf(model).length);

// ---- Checks

export function validateTaskModelCatalog(model: string): void {
  const record = recordOf(model);
  if (videoModels.modelCatalogScope && videoModels.modelCatalogScope !== modelCatalogScope()) {
    throw refusal('账号或服务已切换，请刷新模型列表后重试', 'model_catalog_missing');
  }
  if (!record) throw refusal('当前模型目录尚未就绪或模型已不可用，请刷新模型列表后重试', 'model_catalog_missing');
  switch (record.catalogStatus) {
    case 'unavailable':
      throw refusal(
        record.catalogRetryable === false
          ? record.catalogError || '当前模型目录配置未完成，请联系管理员处理'
          : '当前模型目录同步失败，暂时无法确认可用参数，请刷新模型列表后重试；持续失败请联系管理员',
        'model_catalog_unavailable',
      );
    case 'loading':
      throw refusal('当前模型正在加载，请稍候；其他已就绪模型可直接使用', 'model_catalog_loading');
    case 'incomplete':
      throw refusal(record.catalogError || '当前模型参数尚未完整确认，请联系管理员处理', 'model_capabilities_unknown');
  }
  if (!lacksParameters(model)) return;
  throw refusal(
    modelRatiosFor(model).length
      ? '当前模型的时长或分辨率尚未确认，请刷新模型列表或联系管理员'
      : '当前模型尚未提供可用视频比例，暂时无法提交，请刷新模型列表或联系管理员',
    'model_capabilities_unknown',
  );
}

/** Which field of a model's record limits the reference sounds, and which the reference clips. */
export const CLIP_LIMITS = [
  { kind: 'audio', limit: 'maxAudios', label: '音频' },
  { kind: 'video', limit: 'maxVideos', label: '视频' },
] as const;
const LIMITS = [{ kind: 'image', limit: 'maxImages', label: '图片' }, ...CLIP_LIMITS] as const;

const isFrame = (image: ReferenceImageItem) => image.frameRole === 'first_frame' || image.frameRole === 'last_frame';
const countOf = (media: Media, type: string) => media.filter(item => item.type === type).length;

/**
 * Throws if the cloud's own description of a model gives no limit for references that the task uses. Some models leave this check
 * to the provider.
 */
export function validateTaskReferenceCapabilities(model: string, images: Images, media: Media): void {
  const record = recordOf(model);
  if (record?.source !== 'live') return;
  for (const { kind, limit, label } of LIMITS) {
    const count = kind === 'image' ? images.filter(image => !isFrame(image)).length : countOf(media, kind);
    const most = record[limit] ?? null;
    const known =
      most === null
        ? record[kind] === true && record.referenceLimitPolicy?.[kind] === 'provider'
        : Number.isInteger(most) && most >= 0;
    if (count && !known) {
      throw refusal(`当前模型的参考${label}能力尚未确认，请刷新模型列表或联系管理员`, 'model_capabilities_unknown');
    }
  }
}

export const refuseAudio = () =>
  refusal('当前模型不支持参考音频，请更换支持音频的模型或移除参考音频', 'model_parameters_invalid');
export const refuseVideo = () =>
  refusal('当前模型不支持参考视频，请更换支持视频的模型或移除参考视频', 'model_parameters_invalid');

export function validateTaskMedia(model: string, images: Images, media: Media, ratio: string): void {
  validateTaskModelCatalog(model);
  validateTaskReferenceCapabilities(model, images, media);
  const record = recordOf(model);
  if (!record) return;
  const refuse = (text: string) => refusal(text, 'model_parameters_invalid');
  const counts = { image: images.length, audio: countOf(media, 'audio'), video: countOf(media, 'video') };

  if (record.image === false && images.some(image => !isFrame(image))) throw refuse('当前模型不支持参考图片');
  if (!record.audio && counts.audio) throw refuseAudio();
  if (!record.video && counts.video) throw refuseVideo();
  if (!modelRatiosFor(model).includes(ratio)) throw refuse('当前模型不支持所选视频比例，请重新选择');
  for (const { kind, limit, label } of LIMITS) {
    const most = record[limit] ?? null;
    if (most !== null && counts[kind] > most) throw refuse(`当前模型最多支持 ${most} 个参考${label}`);
  }
  if (record.requiresMedia && !images.length && !media.length) throw refuse('当前模型必须提供参考素材');
}
