// The controls around the generate button: pickers of model, resolution and duration, the price, and whether a video can be
// ordered right now. A line beside the button says what is missing.
import { billingUnit, moneyText } from '../../../rules/prices.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { stored } from '../../kit/stored.ts';
import { authState, hasUnlimitedCredits } from '../account/state.ts';
import { composer, hasUploadingImages } from '../composer/state.ts';
import { element } from '../elements.ts';
import { storageSet } from '../storage.ts';
import { modelBillingModeFor } from './catalog.ts';
import { isUnready, lacksParameters, modelRatiosFor, modelUnitPriceFor } from './checks.ts';
import { selectedDerodoModel } from './chosen.ts';
import { loadDerodoModels } from './loading.ts';
import { generationPriceFor, modelDurationSecondsFor } from './prices.ts';
import { applyModelResolution, chosenCount, renderDerodoModels, renderDurations, syncReferenceMediaControls } from './selects.ts';
import './controls.css';
import { own } from '../../../rules/records.ts';
import { submissionQueue } from '../submit/state.ts';
import { DaveduVideoModelPicker } from './picker.tsx';
import { videoModels } from './state.ts';

// ---- Pickers

export function bindVideoChannel(): void {
  const models = element('derodoModel');
  if (models) renderDerodoModels([]);
  models?.addEventListener('change', () => {
    // The choice is stored before anything is redrawn, and the button comes last, because its
    // price depends on the resolution and duration that belong to the new model.
    storageSet(storedKeys.videoModel, models.value);
    applyModelResolution();
    renderDurations();
    syncReferenceMediaControls();
    syncGenerateButtonState();
  });
  const resolutions = element('modelResolutionSelect');
  resolutions?.addEventListener('change', () => {
    const model = selectedDerodoModel();
    // Resolutions are stored per model, so each model gets its own choice back. modelResolutionFor
    // reads the stored value, so storing must come before the price is worked out.
    if (model) storageSet(storedKeys.videoResolution(model), resolutions.value);
    applyModelResolution();
    syncGenerateButtonState();
  });
  const refresh = element('refreshDerodoModelsBtn');
  refresh?.addEventListener('click', () => void loadDerodoModels());
  const duration = element('duration');
  duration?.addEventListener('change', () => {
    const model = selectedDerodoModel();
    if (model) storageSet(storedKeys.videoDuration(model), duration.value);
    syncGenerateButtonState();
  });
  element('count')?.addEventListener('change', syncGenerateButtonState);
  // Readiness depends on all four stores: a finished upload, a changed balance or a handled press
  // can each enable or disable the button.
  for (const store of [videoModels, authState, composer, submissionQueue]) store.onChange(syncGenerateButtonState);
  applyModelResolution();
  syncGenerateButtonState();
  // Does nothing while signed out.
  const load = () => void (authState.authenticated && loadDerodoModels({ silent: true }));
  // Load again when an administrator has changed the order of the models.
  stored(storedKeys.modelOrderUpdated).onChange(load);
  // Runs last, when the stores already have their listeners, so the controls follow the load from
  // its start.
  load();
}

// ---- Price

/** Shows the price as a calculation that ends in the total, because the total is what the button spends. */
function showPrice(model: string, ready: boolean, loading: boolean, required: number): void {
  const mode = modelBillingModeFor(model);
  const { word, quantity } = billingUnit(mode);
  const unit = `${moneyText(modelUnitPriceFor(model))} 元/${word}`;
  const price = element('selectedModelPrice');
  // A ready model shows its price even while the list is being loaded again.
  if (price) say(price, !model ? '未选择' : ready ? unit : loading ? '加载中' : '暂不可用');

  const cost = element('generationCost');
  if (!cost) return;
  if (!model || !ready) {
    say(cost, model ? '模型参数确认后显示预计费用' : '选择模型后显示预计费用');
    return;
  }
  // A price per task has no duration factor. Otherwise the seconds are converted to the billing
  // unit, as in "0.5 元/秒 × 10 秒 × 3 条 = 预计费用 15 元".
  const each = mode === 'per_task' ? '' : `${quantity(modelDurationSecondsFor(model))} ${word} × `;
  const total = document.createElement('b');
  total.textContent = `${moneyText(required)} 元`;
  const result = document.createElement('span');
  result.append('= 预计费用 ', total);
  say(cost, `${unit} × ${each}${chosenCount()} 条 `, result, hasUnlimitedCredits() ? ' · 管理员免扣费' : '');
}

/** Replaces the content only if the text is different, because screen readers may announce every replacement. */
function say(element: Element, ...parts: (string | Element)[]): void {
  // Only the text is compared, so a change of markup alone would not reach the page.
  const text = parts.map(part => (typeof part === 'string' ? part : part.textContent)).join('');
  if (element.textContent !== text) element.replaceChildren(...parts);
}

// ---- Readiness

export function syncGenerateButtonState(): void {
  DaveduVideoModelPicker.sync();
  const model = selectedDerodoModel();
  const record = own(videoModels.modelCapabilities, model);
  const status = record?.catalogStatus;
  // A model that is still loading or unavailable may lack parameters too, but it keeps its own
  // status, so that the hint names the real cause.
  const incomplete = status === 'incomplete' || (!isUnready(record) && lacksParameters(model));
  const modelReady = Boolean(model && record) && !isUnready(record) && !incomplete;
  const required = generationPriceFor(model, chosenCount());
  const loading = Boolean(videoModels.modelsLoading) || status === 'loading';
  showPrice(model, modelReady, loading, required);

  const balance = authState.user?.credits;
  // Collects the facts once, so the button, its tooltip and its hint are based on the same moment.
  // A balance that isn't a finite number doesn't block the button, and a balance equal to the
  // price is enough: 14.99 is short of 15, but 15 is not.
  const facts: Readiness = {
    pressed: submissionQueue.isGenerating,
    image: hasUploadingImages(),
    media: composer.referenceMedia.some(item => item.status === 'uploading'),
    signedIn: authState.authenticated,
    modelReady,
    incomplete,
    unavailable: status === 'unavailable',
    loading,
    modelError: incomplete ? parameterReason(model, record?.catalogError) : (record?.catalogError ?? ''),
    short: authState.authenticated && !hasUnlimitedCredits() && Number.isFinite(balance) && Number(balance) < required,
    required: moneyText(required),
  };
  const button = element('generateBtn');
  if (button) {
    // A running load isn't a reason to disable the button, so a refresh in the background doesn't
    // interrupt someone whose model is ready.
    button.disabled = facts.pressed || facts.image || facts.media || !facts.signedIn || !modelReady || facts.short;
    button.ariaBusy = String(facts.pressed);
    say(button, facts.pressed ? '正在提交…' : '开始生成');
    button.title = tooltip(facts);
    // Reloading is offered only after a failure or for incomplete parameters, not when simply no
    // model is chosen. It is left out during a load and when the catalog says that a retry can't
    // help.
    const canReload =
      facts.signedIn &&
      !modelReady &&
      !videoModels.modelsLoading &&
      record?.catalogRetryable !== false &&
      Boolean(videoModels.modelLoadError || facts.unavailable || incomplete);
    showHint(button, hint(facts), canReload);
  }
  syncReferenceMediaControls();
}

/**
 * What decides whether a video can be ordered. Several facts can hold at once, and tooltip and
 * hint each choose which to name first.
 */
interface Readiness {
  /** A press is being handled. */
  pressed: boolean;
  image: boolean;
  media: boolean;
  signedIn: boolean;
  modelReady: boolean;
  incomplete: boolean;
  unavailable: boolean;
  loading: boolean;
  /**
   * The reason to show for the chosen model, or an empty string if there is none.
   */
  modelError: string;
  /**
   * The known balance is below the price. Stays false for accounts with unlimited credits.
   */
  short: boolean;
  /**
   * The price as formatted text, for messages only.
   */
  required: string;
}

/**
 * Missing ratios are named first, even if the catalog gave an error of its own. That error is used
 * only when the ratios are known.
 */
const parameterReason = (model: string, catalogError = '') =>
  modelRatiosFor(model).length
    ? catalogError || '当前模型的时长或分辨率尚未确认，暂时无法生成，请联系管理员处理。'
    : '当前模型的画面比例尚未确认，暂时无法生成，请联系管理员处理。';

/**
 * The first obstacle wins. The balance comes last, because the price means little before the model
 * is ready.
 */
function tooltip(facts: Readiness): string {
  if (facts.image) return '图片上传中，请等待上传完成后再提交任务';
  if (facts.media) return '参考素材上传中，请等待上传完成后再提交任务';
  if (!facts.signedIn) return '请先登录账号';
  if (!facts.modelReady) return facts.modelError || '请先选择模型';
  return facts.short ? `余额不足，本次需要 ${facts.required} 余额` : '';
}

/**
 * Follows the order of the tooltip but starts with a press in progress and tells the states of an
 * unready model apart. "Incomplete" precedes "loading", so a known lack of parameters stays
 * visible during a refresh.
 */
function hint(facts: Readiness): string {
  if (facts.pressed) return '正在准备提交，请稍候…';
  if (facts.image) return '参考图片正在上传，完成后即可生成。';
  if (facts.media) return '参考音频或视频正在上传，完成后即可生成。';
  if (!facts.signedIn) return '请先登录账号。';
  if (!facts.modelReady) {
    if (facts.incomplete) return facts.modelError;
    if (facts.unavailable) return facts.modelError || '当前模型目录同步失败，请稍后刷新重试。';
    if (facts.loading) return '正在加载视频模型，请稍候…';
    return videoModels.modelLoadError ? '视频模型加载失败，暂时无法生成。' : '请先在上方选择视频模型。';
  }
  // With nothing in the way, the line can still carry a warning, for example that a refresh failed
  // and the earlier models were kept. The button stays enabled then.
  return facts.short ? `余额不足，本次需要 ${facts.required} 余额。` : (videoModels.modelSyncWarning ?? '');
}

function showHint(button: HTMLButtonElement, text: string, canReload: boolean): void {
  let line = document.getElementById('generateHint');
  // The line is created on first use and then found by its id, so repeated calls don't add a
  // second one.
  if (!line) {
    line = document.createElement('p');
    line.id = 'generateHint';
    line.className = 'generate-hint';
    line.role = 'status';
    button.after(line);
    button.setAttribute('aria-describedby', 'generateHint statusLine');
  }
  // Both values form the key, because the reload button can come or go under the same text.
  // Stopping on an equal key spares a repeated announcement and keeps the focus on the reload
  // button.
  const shown = JSON.stringify([text, canReload]);
  if (line.dataset.shown === shown) return;
  line.dataset.shown = shown;
  line.hidden = !text;
  // The status line must not say that the page is ready while the hint says what is missing.
  const status = element('statusLine');
  const idle = '准备就绪';
  // Swaps only the idle text and an empty line. Any other message in the status line stays as it
  // is.
  if (status?.textContent === (text ? idle : '')) status.textContent = text ? '' : idle;
  // Also removes the reload button of the previous hint.
  line.replaceChildren(text);
  if (!canReload) return;
  const reload = document.createElement('button');
  reload.type = 'button';
  reload.className = 'btn quiet s';
  reload.textContent = '重新加载模型';
  reload.onclick = () => void loadDerodoModels();
  line.append(reload);
}
