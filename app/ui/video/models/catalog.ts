// The models that the account may buy, as the cloud lists them. Publishing a list fills the tables that every price, picker,
// check and submission reads, and the model select, which holds the choice.
import { own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { renderDurations, syncGenerateButtonState } from '../credits.ts';
import { renderTasks, renderUserVideoHistory } from '../drawing.ts';
import { derodoConfig } from '../request.ts';
import { pageConfiguration } from '../configuration.ts';
import { $ } from '../elements.ts';
import { authState } from '../account/state.ts';
import { type ModelCapabilities, type ModelCatalogRow, videoModels } from './state.ts';
import { storageGet, storageSet } from '../storage.ts';
import { userVideoHistoryState } from '../history/state.ts';
import {
  applyModelResolution,
  isUnready,
  lacksParameters,
  modelDurationsFor,
  modelUnitPriceFor,
  syncReferenceMediaControls,
} from './checks.ts';
import { type ListedModel, readModel } from './rows.ts';

export { loadDerodoModels } from './loading.ts';
export { normalizeModelResolution } from './rows.ts';

export const modelsEndpoint = (): string => pageConfiguration().ROZUDOVU_DERODO_CONFIG?.modelsEndpoint || '/pricing';

/** Whose list it is: prices and models differ from account to account and from service to service. */
export const modelCatalogScope = (): string =>
  JSON.stringify([authState.user?.username ?? '', derodoConfig().apiBaseUrl, modelsEndpoint()]);

// ---- Lookups

const modelSelect = () => $<HTMLSelectElement>('#derodoModel');

export const selectedDerodoModel = (): string => (modelSelect()?.value || storageGet(storedKeys.videoModel)).trim();

export function modelDisplayName(modelId: unknown, fallback: unknown = ''): string {
  const id = String(modelId ?? '').trim();
  const other = String(fallback ?? '').trim();
  return own(videoModels.modelDisplayNames, id) || (other && other !== id ? other : '本站视频模型');
}

export const modelBillingModeFor = (model: string): 'per_task' | 'per_second' =>
  own(videoModels.modelBillingModes, model.trim()) === 'per_second' ? 'per_second' : 'per_task';

export function modelDurationSecondsFor(model: string): number {
  const allowed = modelDurationsFor(model);
  const chosen = Number($<HTMLSelectElement>('#duration')?.value) / 1000;
  return allowed.includes(chosen) ? chosen : (allowed.at(-1) ?? 0);
}

/** Whole millionths, so that prices add up as they are charged. */
const times = (amount: number, quantity: number) => (Math.round(amount * 1_000_000) * quantity) / 1_000_000;

export const modelPriceFor = (model: string, seconds = modelDurationSecondsFor(model)): number =>
  times(modelUnitPriceFor(model), modelBillingModeFor(model) === 'per_second' ? seconds : 1);

export const generationPriceFor = (model: string, count = 1): number => times(modelPriceFor(model), count);

export const modelCapabilitiesFor = (model: string): ModelCapabilities =>
  own(videoModels.modelCapabilities, model.trim()) ?? { audio: false, video: false };

export const referenceImageLimitForModel = (model: string): number | null => modelCapabilitiesFor(model).maxImages ?? null;

// ---- Publishing

const STATES: Record<string, string> = {
  loading: ' · 加载中',
  unavailable: ' · 目录同步失败',
  incomplete: ' · 参数未完整提供',
};

export function renderDerodoModels(rows: readonly ModelCatalogRow[], { refreshTasks = true } = {}): void {
  const select = modelSelect();
  if (!select) return;
  const duration = $<HTMLSelectElement>('#duration')?.value;
  const saved = storageGet(storedKeys.videoModel);

  videoModels.set({ modelCatalogEntries: [...rows] });
  const models = rows.map(readModel).filter(model => model.id);
  const names = distinctNames(models);
  fillTables(models, names);
  completeLiveModels(models);

  const options = new Map<string, HTMLOptionElement>();
  for (const { id } of models) {
    if (options.has(id)) continue;
    const record = modelCapabilitiesFor(id);
    const suffix = STATES[record.catalogStatus ?? ''] ?? '';
    const option = new Option(`${own(videoModels.modelDisplayNames, id)}${suffix}`, id);
    option.disabled = isUnready(record);
    options.set(id, option);
  }
  select.replaceChildren(new Option(options.size ? '请选择模型' : '暂无可用模型', ''), ...options.values());
  // A model that can't be used right now stays chosen; one that is no longer sold doesn't.
  select.value = options.has(saved) ? saved : '';
  if (options.size && !options.has(saved)) storageSet(storedKeys.videoModel, '');
  select.disabled = !authState.authenticated || !options.size;

  applyModelResolution();
  renderDurations(undefined, duration);
  syncReferenceMediaControls();
  syncGenerateButtonState();
  if (refreshTasks) {
    renderTasks();
    if (userVideoHistoryState.tasks.length) renderUserVideoHistory();
  }
  window.dispatchEvent(new Event('rozudovu:models-updated'));
}

/** Models of one name get the name of their interface, or their id, behind it. */
function distinctNames(models: readonly ListedModel[]): Map<ListedModel, string> {
  return new Map(
    models.map(model => {
      const alike = models.filter(other => other.name === model.name);
      if (alike.length < 2) return [model, model.name];
      const telling = model.apiName && alike.filter(other => other.apiName === model.apiName).length === 1;
      return [model, `${model.name} · ${telling ? model.apiName : model.id}`];
    }),
  );
}

function fillTables(models: readonly ListedModel[], names: ReadonlyMap<ListedModel, string>): void {
  const table = <T>(value: (model: ListedModel) => T) => Object.fromEntries(models.map(model => [model.id, value(model)]));
  videoModels.set({
    modelDisplayNames: table(model => names.get(model) ?? model.name),
    modelResolutions: table(model => model.variants[0]?.resolution ?? ''),
    modelVariants: table(model => model.variants),
    modelDurations: table(model => model.durations),
    modelPrices: table(model => model.price),
    modelBillingModes: table(model => model.billingMode),
    modelCapabilities: table(model => model.capabilities),
  });
}

/** A live model that calls itself ready but leaves something open can't be submitted: it is shown as what it is. */
function completeLiveModels(models: readonly ListedModel[]): void {
  for (const { id, capabilities } of models) {
    if (isUnready(capabilities) || !lacksParameters(id)) continue;
    Object.assign(capabilities, {
      catalogStatus: 'incomplete',
      catalogError: '当前模型参数尚未完整确认，请联系管理员处理',
      catalogRetryable: false,
    });
  }
}
