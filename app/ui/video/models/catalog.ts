// Looks up a video model's name, billing mode and capabilities by its id.
import { type BillingMode, billingModeOf } from '../../../rules/prices.ts';
import { own } from '../../../rules/records.ts';
import { authState } from '../account/state.ts';
import { pageConfiguration } from '../configuration.ts';
import { derodoConfig } from '../request.ts';
import { type ModelCapabilities, videoModels } from './state.ts';

export { normalizeModelResolution } from './rows.ts';

export const modelsEndpoint = (): string => pageConfiguration().ROZUDOVU_DERODO_CONFIG?.modelsEndpoint || '/pricing';

/** Identifies the account and service that a model list belongs to, because prices and models differ between them. */
export const modelCatalogScope = (): string =>
  JSON.stringify([authState.user?.username ?? '', derodoConfig().apiBaseUrl, modelsEndpoint()]);

// ---- Lookups

export function modelDisplayName(modelId: unknown, fallback: unknown = ''): string {
  const id = String(modelId ?? '').trim();
  const other = String(fallback ?? '').trim();
  return own(videoModels.modelDisplayNames, id) || (other && other !== id ? other : '本站视频模型');
}

export const modelBillingModeFor = (model: string): BillingMode =>
  billingModeOf(own(videoModels.modelBillingModes, model.trim()));

export const modelCapabilitiesFor = (model: string): ModelCapabilities =>
  own(videoModels.modelCapabilities, model.trim()) ?? { audio: false, video: false };

export const referenceImageLimitForModel = (model: string): number | null => modelCapabilitiesFor(model).maxImages ?? null;
