import {
  DEFAULT_RATIOS,
  type ModelCallConfig,
  type ModelVariant,
  type Region,
  type VideoModelSettings,
} from '../../app/rules/video-models.ts';
import type { Account, Accounts } from '../account/accounts.ts';
import { type Call, type Json, json, Refusal, type Route } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import type { State } from '../core/state.ts';

export type Tier = ModelVariant;

/** A video model as the administration keeps it. */
export interface Model extends Omit<VideoModelSettings, 'apiConfigId' | 'callConfig'> {
  apiConfigId?: string;
  callConfig?: ModelCallConfig;
  apiName: string;
  /** Every result is upscaled to this resolution before it is delivered. */
  upscale?: string;
  /** The provider should upscale, but the settings don't say which field of the request asks for it. */
  upscaleIncomplete?: boolean;
  watermark?: { enabled: boolean; profiles: Record<string, Region>; revision: number };
  modelEnabled: boolean;
  /** True if the model's provider exists and is switched on. */
  apiEnabled: boolean;
  archived: boolean;
  /** How often the model was switched on or off, archived or restored. */
  switches?: number;
  order: number;
}

export const ratiosOf = (model: Model): readonly string[] => model.allowedRatios ?? DEFAULT_RATIOS;

/** The key of a price in an account's own prices. */
export const priceKey = (model: string, resolution: string, api = false) => `${model}:${resolution}${api ? ':api' : ''}`;

export function createCatalog(state: State, accounts: Accounts) {
  const models = state.table<Model>('models');
  const usable = (model: Model) => model.modelEnabled && model.apiEnabled && !model.archived;
  return {
    models,
    usable: (id: string) => {
      const model = models.get(id);
      return model && usable(model) ? model : undefined;
    },
    list: () => [...models.values()].filter(usable).sort((a, b) => a.order - b.order),
    /** Simulates a change by another administrator: the first model moves to the end and costs more. */
    disturb() {
      const [first] = this.list();
      if (!first) return;
      const resolutions = first.resolutions.map(tier => ({ ...tier, price: Math.round(tier.price * 1100) / 1000 }));
      models.patch(first.id, { resolutions, order: Math.max(...[...models.values()].map(model => model.order)) + 1 });
    },
    /** The price of one second or one task. The account's own price replaces the model's. */
    price: (account: Account | undefined, model: Model, tier: Tier, api = false) =>
      accounts.ownPrice(account, priceKey(model.id, tier.resolution, api)) ?? (api ? tier.apiPrice : null) ?? tier.price,
  };
}

export type Catalog = ReturnType<typeof createCatalog>;

function row(cloud: Cloud, model: Model, account: Account | undefined, api: boolean): Json {
  const tiers = model.resolutions.map(tier => ({
    ...(api ? { value: tier.resolution } : {}),
    resolution: tier.resolution,
    label: tier.label,
    price: cloud.catalog.price(account, model, tier),
    apiPrice: cloud.catalog.price(account, model, tier, true),
  }));
  const limited = { image: model.maxImages, audio: model.maxAudios, video: model.maxVideos };
  return {
    id: model.id,
    name: model.name,
    displayName: model.name,
    apiName: model.apiName,
    billingMode: model.billingMode,
    price: tiers[0]?.price ?? 0,
    resolutions: tiers,
    durations: model.durations,
    allowedRatios: ratiosOf(model),
    supportsImages: model.maxImages !== 0,
    supportsAudio: model.supportsAudio,
    supportsVideo: model.supportsVideo,
    supportsFirstFrame: model.supportsFirstFrame,
    supportsLastFrame: model.supportsLastFrame,
    requiresMedia: model.requiresMedia,
    maxImages: model.maxImages,
    maxAudios: model.maxAudios,
    maxVideos: model.maxVideos,
    referenceLimitPolicy: Object.fromEntries(
      Object.entries(limited).flatMap(([kind, max]) => (max === null ? [[kind, 'provider']] : [])),
    ),
    referenceProcessing: {
      version: 'desktop-yunet-eye-cover-v1',
      location: 'desktop',
      enabled: model.eyeMaskEnabled,
      mode: model.eyeMaskMode,
    },
    capabilitiesSource: 'live',
    catalogStatus: 'ready',
    modelEnabled: model.modelEnabled,
    apiEnabled: model.apiEnabled,
    archived: model.archived,
  };
}

/** In the "progressive" mode, the page reads each provider's models separately. */
const groupOf = (model: Model) => model.id.split('-')[0]!;

function progressive(cloud: Cloud, call: Call, models: Model[], options: Json): Response {
  const group = call.query.get('catalog_group');
  if (group === null) {
    const waiting = { catalogStatus: 'loading', durations: [], allowedRatios: [], resolutions: [] };
    const data = models.map(model => ({ ...row(cloud, model, call.visitor, false), ...waiting, catalogGroup: groupOf(model) }));
    return json({ ok: true, catalogMode: 'progressive', data });
  }
  if (options.failGroup === group) throw new Refusal(500, '模型目录读取失败');
  const data = models
    .filter(model => groupOf(model) === group && options.missing !== group)
    .map(model => ({
      ...row(cloud, model, call.visitor, false),
      catalogGroup: group,
      capabilitiesCheckedAt: new Date(cloud.clock.now()).toISOString(),
    }));
  return json({ ok: true, catalogMode: 'progressive', data });
}

export const catalogRoutes = (cloud: Cloud): Route[] => [
  {
    method: 'GET',
    path: '/api/derodo/pricing',
    access: 'account',
    answer(call) {
      const api = call.query.get('public_api') === '1';
      if (call.scenario('catalog.changed')) cloud.catalog.disturb();
      const models = cloud.catalog.list();
      const grouped = call.scenario('catalog.progressive');
      if (grouped) return progressive(cloud, call, models, grouped.options);
      return { catalogMode: 'configured', data: models.map(model => row(cloud, model, call.visitor, api)) };
    },
  },
];
