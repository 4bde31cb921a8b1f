// The selects of model, resolution, ratio and duration. They hold the user's choice. `renderDerodoModels` fills them from a list
// of models. It also fills the tables that prices, pickers, checks and submissions read.
import { own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { authState } from '../account/state.ts';
import { composer } from '../composer/state.ts';
import { element } from '../elements.ts';
import { storageGet, storageSet } from '../storage.ts';
import type { TaskOptions } from '../tasks/record.ts';
import { modelCapabilitiesFor } from './catalog.ts';
import { CLIP_LIMITS, isUnready, lacksParameters, modelDurationsFor, modelRatiosFor, modelResolutionFor } from './checks.ts';
import { selectedDerodoModel } from './chosen.ts';
import { type ListedModel, readModel } from './rows.ts';
import { type ModelCatalogRow, videoModels } from './state.ts';

// ---- The model

const STATES: Record<string, string> = {
  loading: ' · 加载中',
  unavailable: ' · 目录同步失败',
  incomplete: ' · 参数未完整提供',
};

/**
 * The order matters: the tables are filled before the options, which read names and states from
 * them, and the dependent controls follow once the model is selected. The event comes last, so
 * that its listeners find everything updated.
 */
export function renderDerodoModels(rows: readonly ModelCatalogRow[]): void {
  const select = element('derodoModel');
  if (!select) return;
  // Read before anything is replaced, so that `renderDurations` can restore the duration on screen
  // if the model still allows it.
  const duration = element('duration')?.value;
  const saved = storageGet(storedKeys.videoModel);

  const models = rows.map(readModel).filter(model => model.id);
  const names = distinctNames(models);
  // Keeps the rows as received. The loader reads them back to reuse models that it doesn't ask for
  // again, or to keep them after a failure.
  videoModels.set({ modelCatalogEntries: [...rows] });
  fillTables(models, names);
  // Must follow `fillTables`, because `lacksParameters` gets only an id and looks up the rest.
  markIncompleteModels(models);

  const options = new Map<string, HTMLOptionElement>();
  for (const { id } of models) {
    // A repeated id gets one option, at the place of its first row. In the tables the last row
    // with that id wins.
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
  // An empty list leaves the saved model alone, so the choice comes back when the models do, for
  // example after signing in again.
  if (options.size && !options.has(saved)) storageSet(storedKeys.videoModel, '');
  select.disabled = !authState.authenticated || !options.size;

  applyModelResolution();
  renderDurations(undefined, duration);
  syncReferenceMediaControls();
  window.dispatchEvent(new Event('rozudovu:models-updated'));
}

/** Models with the same name also show their API name or their id. */
function distinctNames(models: readonly ListedModel[]): Map<ListedModel, string> {
  return new Map(
    models.map(model => {
      // The model finds itself here too, so a length of 1 means that its name is unique.
      const alike = models.filter(other => other.name === model.name);
      if (alike.length < 2) return [model, model.name];
      // The API name is used only if no other model of that name shares it. Two models "Wan" with
      // the API names "a" and "b" become "Wan · a" and "Wan · b"; if both have "a", the ids are
      // shown.
      const telling = model.apiName && alike.filter(other => other.apiName === model.apiName).length === 1;
      return [model, `${model.name} · ${telling ? model.apiName : model.id}`];
    }),
  );
}

function fillTables(models: readonly ListedModel[], names: ReadonlyMap<ListedModel, string>): void {
  // Builds one table from id to value. All tables are replaced together, so a model that has left
  // the list leaves no old price or duration behind.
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

/** Marks models that the cloud lists as ready, but without all parameters. Nothing can be submitted with them. */
function markIncompleteModels(models: readonly ListedModel[]): void {
  for (const { id, capabilities } of models) {
    // A model that is already unready keeps its own status and error, which say more than the
    // general message here.
    if (isUnready(capabilities) || !lacksParameters(id)) continue;
    Object.assign(capabilities, {
      catalogStatus: 'incomplete',
      catalogError: '当前模型参数尚未完整确认，请联系管理员处理',
      catalogRetryable: false,
    });
  }
}

// ---- Controls that depend on the model

export function syncReferenceMediaControls(): void {
  // Run this again after a change of the model or of the reference media, since the buttons depend
  // on both.
  const model = selectedDerodoModel();
  const record = own(videoModels.modelCapabilities, model);
  const ready = !isUnready(record);
  for (const { kind, limit, label } of CLIP_LIMITS) {
    const button = element(kind === 'audio' ? 'uploadAudioBtn' : 'uploadVideoBtn');
    if (!button) continue;
    const most = record?.[limit] ?? null;
    // For a model with `live` capabilities, a missing limit blocks the button unless the policy
    // leaves that kind to the provider. For other sources, a missing limit just means that no
    // maximum is applied.
    const known = record?.source !== 'live' || most !== null || record.referenceLimitPolicy?.[kind] === 'provider';
    // Failed items don't use up the limit, but items in any other status do. With a limit of 3,
    // the third such item disables the button.
    const count = composer.referenceMedia.filter(item => item.type === kind && item.status !== 'failed').length;
    button.disabled = !model || !ready || !record?.[kind] || !known || (most !== null && count >= most);
    // The titles go from the most general reason to the most specific, so the user sees the first
    // thing that has to be solved.
    if (!ready) button.title = '模型目录尚未就绪，请刷新模型列表';
    else if (!record?.[kind]) button.title = `当前模型未确认支持参考${label}`;
    else if (!known) button.title = `参考${label}数量尚未确认，请联系管理员`;
    else button.title = most === null ? `参考${label}：按平台协议提交，由平台校验` : `参考${label}上限：${most}`;
  }
}

export function applyModelResolution(model = selectedDerodoModel()): string {
  const resolution = modelResolutionFor(model);
  const variants = own(videoModels.modelVariants, model) ?? [];
  const select = element('modelResolutionSelect');
  if (select) {
    const options = variants.map(variant => new Option(variant.label || variant.resolution, variant.resolution));
    // Without variants a placeholder with an empty value is shown. With fewer than two there is
    // nothing to choose, so the select is disabled.
    select.replaceChildren(...(options.length ? options : [new Option('未配置', '')]));
    select.value = resolution;
    select.disabled = variants.length < 2;
  }
  const shown = element('modelResolutionValue');
  if (shown) shown.textContent = resolution || '未选择';
  return resolution;
}

export const ratioText = (ratio: string) => (ratio === 'auto' || ratio === 'adaptive' ? '自适应' : ratio);

export function renderRatios(): void {
  const select = element('ratioGroup');
  const ratios = modelRatiosFor();
  // Done before the check for the element, so that `selectedRatio` fits the model even if the page
  // has no such select. Without any ratios the old selection stays.
  if (ratios[0] && !ratios.includes(videoModels.selectedRatio)) videoModels.set({ selectedRatio: ratios[0] });
  if (!select) return;
  select.disabled = !ratios.length;
  if (ratios.length) {
    select.replaceChildren(...ratios.map(ratio => new Option(ratioText(ratio), ratio)));
    select.value = videoModels.selectedRatio;
    select.title = '';
    // Assigned rather than added as a listener, because this function runs again and again; each
    // run replaces the handler instead of adding one more.
    select.onchange = () => {
      videoModels.set({ selectedRatio: select.value });
    };
    return;
  }
  const { catalogStatus, catalogError } = modelCapabilitiesFor(selectedDerodoModel());
  const reason = catalogStatus === 'loading' ? '加载中' : catalogStatus === 'unavailable' ? '目录不可用' : '比例未提供';
  select.replaceChildren(new Option(reason, ''));
  select.title = catalogError || reason;
}

/** `preferredValue` in milliseconds, as the picker holds it. */
export function renderDurations(model = selectedDerodoModel(), preferredValue = ''): void {
  renderRatios();
  const select = element('duration');
  if (!select) return;
  // Reversed, so the last listed duration comes first and is the default, the same one that
  // `modelDurationSecondsFor` falls back to.
  const durations = modelDurationsFor(model).toReversed();
  // The stored duration is used only if no preferred value is given. "5000" gives 5; an empty text
  // gives 0, which isn't among the durations, so the default applies.
  const wanted = Number(preferredValue || storageGet(storedKeys.videoDuration(model))) / 1000;
  select.replaceChildren(...durations.map(seconds => new Option(`${seconds}s`, String(seconds * 1000))));
  select.value = String((durations.includes(wanted) ? wanted : (durations[0] ?? 0)) * 1000);
}

/**
 * Stays within 1 to 4: "7" gives 4, "2.9" gives 2, and an empty, unreadable or missing field gives
 * 1.
 */
export const chosenCount = (): number => Math.min(4, Math.max(1, Math.trunc(Number(element('count')?.value)) || 1));

/** Returns the options that the page has no fields for. They are stored with tasks, but not sent. */
export const collectAdvancedOptions = (_options?: { notify?: boolean }): TaskOptions => ({
  frame_interval: 1000,
  fps: 60,
  num_inference_steps: 50,
  guidance_scale: 10,
  ai_interpolation: true,
  enhance_quality: true,
  region: 'US',
});

export function setAdvancedOptions(_options?: TaskOptions): void {}
