// Compares a model from a provider's list with the catalog: finds the catalog entries made from it, and a free id for a new one.
import {
  type DiscoveredModel,
  MODEL_ID_LIMIT,
  type ModelCallConfig,
  mergeCallConfigs,
  type UpstreamProvider,
  type VideoModelCatalogEntry,
} from '../../../../rules/video-models.ts';
import { linghuiDiscoveredModel } from '../../presets/linghui.ts';
import { isLinghuiProvider, isWanxiangVideoCall } from '../../presets/recognisers.ts';
import { defaultsOf, isBoundTo } from '../catalog.ts';

export interface DiscoveryContext {
  provider: UpstreamProvider;
  /** The whole catalog: an id is unique across all providers. */
  models: readonly VideoModelCatalogEntry[];
}

const upstreamOf = (config?: ModelCallConfig) => config?.request_config?.upstream_model;
const channelOf = (config?: ModelCallConfig) => config?.request_config?.fixed?.channel;
const upstreamId = (item: DiscoveredModel) => String(upstreamOf(item.providerCallConfig) || item.id);

/** From a channel's list, only video models can be added. Models without a channel can always be added. */
export const isAddable = (item: DiscoveredModel): boolean => !item.channel || item.type === 'video';

export function discoveredModelVersions(item: DiscoveredModel, { provider, models }: DiscoveryContext): VideoModelCatalogEntry[] {
  const defaults = defaultsOf(provider);
  return models.filter(
    model =>
      isBoundTo(model, provider) &&
      (!item.channel || item.channel === (channelOf(model.callConfig) || channelOf(defaults))) &&
      String(upstreamOf(model.callConfig) || upstreamOf(defaults) || model.id) === upstreamId(item),
  );
}

function freeId(first: string, stem: string, taken: (id: string) => boolean): string {
  let id = first;
  for (let count = 2; taken(id); count++) id = `${stem.slice(0, MODEL_ID_LIMIT - `-${count}`.length)}-${count}`;
  return id;
}

export function resolveDiscoveredModel(
  item: DiscoveredModel,
  context: DiscoveryContext,
  { createNew = false, localId }: { createNew?: boolean; localId?: string } = {},
): { candidate: DiscoveredModel; existing?: VideoModelCatalogEntry } {
  const existing = createNew ? undefined : discoveredModelVersions(item, context).find(model => !localId || model.id === localId);
  const taken = (id: string) => context.models.some(model => model.id === id);
  if (existing || (!createNew && !taken(item.id))) return { candidate: item, existing };
  const stem = ['provider', context.provider.id, item.channel, item.id].filter(Boolean).join('-');
  const id = freeId(createNew ? `model-${crypto.randomUUID()}` : stem.slice(0, MODEL_ID_LIMIT), stem, taken);
  const merged = mergeCallConfigs(defaultsOf(context.provider), item.providerCallConfig);
  const providerCallConfig = mergeCallConfigs(merged, { request_config: { upstream_model: upstreamId(item) } });
  return { candidate: { ...item, id, providerCallConfig } };
}

/** A Wanxiang model's own call configuration is only its upstream id. The provider has the rest, such as the activation code. */
function wanxiangModel(item: DiscoveredModel, { provider, models }: DiscoveryContext): DiscoveredModel {
  const sold = models.find(model => isBoundTo(model, provider) && (upstreamOf(model.callConfig) || model.id) === item.id);
  const taken = (id: string) => models.some(model => model.id === id && !isBoundTo(model, provider));
  const stem = `wanxiang-${item.id}`;
  const id = sold?.id ?? (taken(item.id) ? freeId(stem, stem, taken) : item.id);
  return { ...item, id, providerCallConfig: { request_config: { upstream_model: item.id } } };
}

/** Gives models from Linghui and Wanxiang the ids and call configurations that they need. Other models stay unchanged. */
export function withPresets(items: DiscoveredModel[], context: DiscoveryContext): DiscoveredModel[] {
  const baseUrl = context.provider.apiBaseUrl;
  if (isLinghuiProvider(baseUrl)) return items.map(item => linghuiDiscoveredModel(baseUrl, item));
  if (isWanxiangVideoCall({ baseUrl }, defaultsOf(context.provider))) return items.map(item => wanxiangModel(item, context));
  return items;
}

function durationsText(durations: number[]): string {
  if (!durations.length) return '';
  const first = durations[0] ?? 0;
  const isRange = durations.length > 2 && Number.isInteger(first) && durations.every((value, index) => value === first + index);
  return `${isRange ? `${first}–${durations.at(-1)}` : durations.join('/')} 秒`;
}

export function factsOf(item: DiscoveredModel): string {
  const limit = (count: number | null | undefined, kind: string) => (count ?? null) !== null && `最多 ${count} ${kind}`;
  const facts = [
    durationsText((item.durations ?? []).map(Number)),
    item.ratios?.join(' / '),
    item.requires_media && '需要参考素材',
    limit(item.max_images, '图'),
    limit(item.max_videos, '视频'),
    limit(item.max_audios, '音频'),
  ];
  return facts.filter(Boolean).join(' · ');
}
