// Video models have copies of some settings of their provider and of the upscale service, so that a user's request needs to read
// only the model. Change these settings through `changeAndUpdateModels`, which updates the copies.
import type { ProviderOptions } from '../../../app/rules/video-models.ts';
import type { Json } from '../../core/http.ts';
import type { Cloud } from '../../index.ts';
import type { KeptKey } from './upstreams.ts';

/** A key, and the time during which the provider used it. */
export interface KeyPeriod extends KeptKey {
  startedAt: number;
  endedAt?: number;
}

export interface Provider {
  id: number;
  name: string;
  apiBaseUrl: string;
  enabled: boolean;
  providerOptions: ProviderOptions;
  activationCode?: KeptKey;
  periods: KeyPeriod[];
  standby: (KeptKey & { id: number })[];
  rotatingModels: string[];
  lastSyncedAt?: number;
  updatedAt: number;
}

export interface VideoUpscaleSettings {
  enabled: boolean;
  endpoint: string;
  key?: KeptKey;
  /** The protocol and its fields, as the operator wrote them. */
  fields: Json;
}

export const providersOf = (cloud: Cloud) => cloud.state.table<Provider>('providers');
export const upscaleOf = (cloud: Cloud) => cloud.state.table<VideoUpscaleSettings>('upscale-settings');

export function changeAndUpdateModels<T>(cloud: Cloud, change: () => T): T {
  const { models } = cloud.catalog;
  return cloud.state.together(() => {
    const result = change();
    const service = upscaleOf(cloud).get('service');
    for (const model of [...models.values()]) {
      const provider = providersOf(cloud).get(model.apiConfigId ?? '');
      const option =
        model.callConfig?.request_config?.video_upscale ??
        provider?.providerOptions.default_model_config?.request_config?.video_upscale;
      const byService = option?.enabled && option.mode === 'service';
      const next = {
        ...model,
        apiConfigId: provider ? model.apiConfigId : '',
        apiName: provider?.name ?? '',
        apiEnabled: provider?.enabled ?? false,
        upscale: byService && service?.enabled ? String(service.fields.resolution || '1080p') : undefined,
        upscaleIncomplete: (option?.enabled && !byService && !option.field) || undefined,
      };
      if (JSON.stringify(next) !== JSON.stringify(model)) models.set(model.id, next);
    }
    return result;
  });
}
