// Shared by the parts of the API tab: request paths and helpers for the console's providers and models.
import type { BillingMode } from '../../../rules/prices.ts';
import type { ModelCallConfig, UpstreamProvider, VideoModelCatalogEntry } from '../../../rules/video-models.ts';
import type { AdminConsole } from '../frame/console.ts';

export const providerPath = (provider: { id: number }, rest = ''): string => `/api/admin/apis/${provider.id}${rest}`;
export const modelPath = (id: string, rest = ''): string => `/api/admin/models/${encodeURIComponent(id)}${rest}`;

export const MODEL_CHANGED = '模型已变化，请刷新';

export const BILLING: Record<BillingMode, { name: string; short: string; hint: string }> = {
  per_task: { name: '按次计费', short: '按条', hint: '每个视频按所选分辨率的单价收费，与秒数无关。' },
  per_second: {
    name: '按秒计费',
    short: '按秒',
    hint: '按所选分辨率的每秒单价 × 提交时长收费。例如 0.5 余额/秒 × 10 秒 = 5 余额。',
  },
};

export const isSwitchedOn = (model: VideoModelCatalogEntry): boolean => Boolean(model.modelEnabled ?? 1);
export const isBoundTo = (model: VideoModelCatalogEntry, provider: { id: number }): boolean =>
  String(model.apiConfigId) === String(provider.id);
export const defaultsOf = (provider: UpstreamProvider | undefined): ModelCallConfig =>
  provider?.providerOptions?.default_model_config ?? {};

/** Puts a provider from the cloud's reply into the console's list, in place of its old record if there is one. */
export function updateProviderList(admin: AdminConsole, provider: UpstreamProvider): void {
  const apis = admin.data.apis ?? [];
  const at = apis.findIndex(other => Number(other.id) === Number(provider.id));
  admin.data.apis = at < 0 ? [...apis, provider] : apis.with(at, provider);
  admin.redraw();
}

/** Scrolls an element to the top of the view as soon as it has been drawn. */
export function bringIntoView(id: string, focusId?: string): void {
  requestAnimationFrame(() => {
    document.getElementById(id)?.scrollIntoView({ block: 'start' });
    if (focusId) document.getElementById(focusId)?.focus({ preventScroll: true });
  });
}
