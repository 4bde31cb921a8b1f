// What the parts of the API tab read from the console's providers and models, and write back into them.
import type { ModelCallConfig, UpstreamProvider, VideoModelCatalogEntry } from '../../../rules/video-models.ts';
import type { AdminConsole } from '../frame/console.ts';

export const providerPath = (provider: { id: number }, rest = ''): string => `/api/admin/apis/${provider.id}${rest}`;
export const modelPath = (id: string, rest = ''): string => `/api/admin/models/${encodeURIComponent(id)}${rest}`;

export const MODEL_CHANGED = '模型已变化，请刷新';

export const isSwitchedOn = (model: VideoModelCatalogEntry): boolean => Boolean(model.modelEnabled ?? 1);
export const isBoundTo = (model: VideoModelCatalogEntry, provider: { id: number }): boolean =>
  String(model.apiConfigId) === String(provider.id);
export const defaultsOf = (provider: UpstreamProvider | undefined): ModelCallConfig =>
  provider?.providerOptions?.default_model_config ?? {};

/** Puts a provider as the cloud now has it into the console's list. */
export function takeProvider(admin: AdminConsole, provider: UpstreamProvider): void {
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
