// The page's model catalog, as plain records that another page may keep and change.
import { own } from '../../../rules/records.ts';
import type { VideoServiceModel } from '../../../rules/workflow/video-run.ts';
import type { VideoCatalog } from '../../kit/contracts/video.ts';
import { hasUnlimitedCredits } from '../account/state.ts';
import { element } from '../elements.ts';
import { modelBillingModeFor, modelCapabilitiesFor } from '../models/catalog.ts';
import { modelDurationsFor, modelRatiosFor, modelResolutionFor, modelUnitPriceFor } from '../models/checks.ts';
import { loadDerodoModels } from '../models/loading.ts';
import { videoModels } from '../models/state.ts';
import { whileSignedIn, ready, refused } from './account.ts';

/**
 * Takes the models from the page's own select element, in its order. Options without a value are
 * dropped, and a missing element gives an empty list.
 */
export const listedModelIds = (): string[] =>
  [...(element('derodoModel')?.options ?? [])].map(option => option.value).filter(Boolean);

/**
 * The clone matters for values such as `variants`, which come straight from `videoModels`: without
 * it, a caller's change would reach the page's state. A limit of 0 stays 0, while an unknown one
 * becomes null.
 */
export function serviceModel(id: string): VideoServiceModel {
  const can = modelCapabilitiesFor(id);
  const variants = own(videoModels.modelVariants, id) ?? [];
  // An empty list from a `live` source is passed on as it is. With any other source, no variants
  // means that one is made up from the model's resolution and unit price.
  const isComplete = variants.length > 0 || can.source === 'live';
  return structuredClone({
    id,
    name: own(videoModels.modelDisplayNames, id) || id,
    catalogStatus: can.catalogStatus,
    capabilitiesSource: can.source,
    durations: modelDurationsFor(id),
    ratios: modelRatiosFor(id),
    maxImages: can.maxImages ?? null,
    requiresMedia: can.requiresMedia === true,
    supportsAudio: can.audio,
    maxAudios: can.maxAudios ?? null,
    supportsFirstFrame: can.supportsFirstFrame === true,
    supportsLastFrame: can.supportsLastFrame === true,
    supportsImages: can.image,
    referenceLimitPolicy: can.referenceLimitPolicy ?? {},
    supportsVideo: can.video,
    maxVideos: can.maxVideos ?? null,
    variants: isComplete ? variants : [{ resolution: modelResolutionFor(id), price: modelUnitPriceFor(id) }],
    billingMode: modelBillingModeFor(id),
  });
}

export async function videoServiceCatalog(owner: string): Promise<VideoCatalog> {
  await ready(owner);
  // The account is checked again after loading. Nothing below waits, so the catalog is built
  // before another account can sign in.
  await whileSignedIn(owner, loadDerodoModels({ silent: true, checkOnly: true, waitForAll: true }));
  const models = listedModelIds().map(serviceModel);
  // A load error counts only if no model is `ready`. With one ready model among three, all three
  // are returned and the error is passed over.
  if (videoModels.modelLoadError && !models.some(model => model.catalogStatus === 'ready'))
    throw refused(`视频模型读取失败：${videoModels.modelLoadError}`, 503);
  return { models, billingExempt: hasUnlimitedCredits() };
}
