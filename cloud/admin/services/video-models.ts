// The catalog of video models, as operators edit it.
import { isMaskMode, MASK_MODES, UNKNOWN_MODE } from '../../../app/rules/eye-mask.ts';
import { billingModeOf } from '../../../app/rules/prices.ts';
import { objectOf } from '../../../app/rules/records.ts';
import {
  INVALID_MODEL_ID,
  isModelId,
  isPrice,
  isReferenceLimit,
  isValidRegion,
  type ModelCallConfig,
  type ModelVariant,
  type Region,
  TAKEN_MODEL_ID,
  type VideoModelSettings,
} from '../../../app/rules/video-models.ts';
import { type Call, type Json, listOf, raw, Refusal, type Route, text } from '../../core/http.ts';
import type { Cloud } from '../../index.ts';
import { type Model, priceKey } from '../../video/catalog.ts';
import { invalid } from '../common.ts';
import { changeAndUpdateModels, providersOf } from './bindings.ts';
import { takeActivationCode } from './providers.ts';
import { digestOf, requireRevision } from './upstreams.ts';

/**
 * `price` is compulsory. `apiPrice` may be missing or null, and both are stored as null. An empty
 * label falls back to the resolution, so a variant has a text to show.
 */
function variantIn(value: unknown): ModelVariant {
  const { label, price, apiPrice = null, ...row } = objectOf(value);
  const resolution = text(row.resolution, 32);
  if (!resolution) throw invalid('请填写分辨率');
  if (!isPrice(price) || (apiPrice !== null && !isPrice(apiPrice))) throw invalid('价格须为 0.000001 到 1000000 余额');
  return { label: text(label, 32) || resolution, resolution, price, apiPrice };
}

/**
 * The default turns a missing limit into null, which is kept apart from 0: null says that no limit
 * was given, while 0 is a limit like any other.
 */
function limitIn(value: unknown = null): number | null {
  if (value !== null && !isReferenceLimit(value)) throw invalid('素材上限需为 0 到 100 的整数');
  return value;
}

/**
 * Reads a complete set of settings, not a partial change. A field that is left out gets its
 * default and not the model's earlier value: without `supportsAudio`, for instance, the model is
 * saved with false.
 */
function settingsIn(body: Json): VideoModelSettings {
  const id = text(body.id);
  if (!isModelId(id)) throw invalid(INVALID_MODEL_ID);
  const name = text(body.name, 128);
  if (!name) throw invalid('请填写显示名称');
  const resolutions = listOf(body.resolutions).map(variantIn);
  // Resolutions are compared without regard to case. The rows "4K" and "4k" give a set of size 1
  // for 2 rows and are refused. An empty list gives size 0 and is refused as well.
  const distinct = new Set(resolutions.map(variant => variant.resolution.toLowerCase()));
  if (!distinct.size || distinct.size < resolutions.length) throw invalid('请至少填写一个分辨率，且不能重复');
  // Numeric strings are converted, so ["5", 10] becomes [5, 10]. Values such as 0, 4.5 or "abc"
  // fail the check, the last one because it turns into NaN.
  const durations = listOf(body.durations).map(Number);
  if (!durations.length || !durations.every(value => Number.isSafeInteger(value) && value > 0)) throw invalid('可用时长无效');
  const { eyeMaskMode = 'classic' } = body;
  if (!isMaskMode(eyeMaskMode)) throw invalid(UNKNOWN_MODE);
  const callConfig: ModelCallConfig = objectOf(body.callConfig);
  // Remove the activation code, because calls use the code of the model's provider.
  takeActivationCode(callConfig);
  const ratios = listOf(body.allowedRatios).map(ratio => text(ratio, 32));
  return {
    id,
    name,
    apiConfigId: String(body.apiConfigId),
    resolutions,
    billingMode: billingModeOf(body.billingMode),
    durations,
    supportsAudio: body.supportsAudio === true,
    supportsVideo: body.supportsVideo === true,
    eyeMaskEnabled: body.eyeMaskEnabled === true,
    eyeMaskMode,
    callConfig,
    allowedRatios: ratios.length ? ratios : null,
    requiresMedia: body.requiresMedia === true,
    supportsFirstFrame: body.supportsFirstFrame === true,
    supportsLastFrame: body.supportsLastFrame === true,
    maxImages: limitIn(body.maxImages),
    maxAudios: limitIn(body.maxAudios),
    maxVideos: limitIn(body.maxVideos),
    privateFixedPrompt: raw(body.privateFixedPrompt).slice(0, 2000),
  };
}

export const videoModelRoutes = (cloud: Cloud): Route[] => {
  const { models } = cloud.catalog;
  const providers = providersOf(cloud);
  const ordered = () => [...models.values()].sort((one, other) => one.order - other.order);
  // Digests the ids in their order, so it changes when models are added, removed, renamed or
  // moved, but not when just their settings change. `reorder` uses it to notice that the list the
  // operator saw is out of date.
  const orderRevision = () => digestOf(JSON.stringify(ordered().map(model => model.id))).slice(0, 16);
  // Given out as a string. `requireRevision` compares strictly, so a client has to send back "0"
  // and not 0.
  const visibilityRevision = (model: Model) => String(model.switches ?? 0);

  function modelIn(call: Call): Model {
    const model = models.get(call.params.id ?? '');
    if (!model) throw new Refusal(404, '模型不存在或已删除', { code: 'model_not_found' });
    return model;
  }

  // Takes the internal fields out and passes on the rest, so a field newly added to `Model` shows
  // up in replies unless it is named here. The three switches are sent as 0 or 1, and the counter
  // `switches` leaves as `visibilityRevision`.
  function entryOf(model: Model): Json {
    const { order, switches, watermark, upscale, upscaleIncomplete, modelEnabled, apiEnabled, archived, ...settings } = model;
    const states = { modelEnabled: Number(modelEnabled), apiEnabled: Number(apiEnabled), archived: Number(archived) };
    return { ...settings, ...states, visibilityRevision: visibilityRevision(model) };
  }

  function list(call: Call): Json {
    const entries = ordered().map(entryOf);
    if (call.query.get('summary') === 'tasks') {
      const brief = ({ id, name, archived, modelEnabled, apiEnabled }: Json) => ({
        id,
        name,
        archived,
        modelEnabled,
        apiEnabled,
      });
      return { models: entries.map(brief), modelCatalogComplete: true };
    }
    return { models: entries, privateFixedPromptSupported: true, modelOrderSupported: true, modelOrderRevision: orderRevision() };
  }

  // The settings are laid over the earlier model. Whatever `settingsIn` does not produce, such as
  // the order, the visibility switches and the watermark, therefore survives an edit. A new model
  // starts from `fresh`, visible and not archived.
  function keep(settings: VideoModelSettings, before: Model | undefined): Json {
    if (!providers.has(settings.apiConfigId)) throw invalid('所属渠道不存在或已删除');
    // A new model goes to the end of the list: after a highest order of 7 it gets 8. In an empty
    // catalog -1 + 1 gives 0.
    const order = (ordered().at(-1)?.order ?? -1) + 1;
    const fresh = { apiName: '', modelEnabled: true, apiEnabled: true, archived: false, order };
    changeAndUpdateModels(cloud, () => models.set(settings.id, { ...(before ?? fresh), ...settings }));
    return { model: entryOf(models.get(settings.id)!) };
  }

  // The id decides between creating and editing. An unknown id makes a new model, and a known one
  // overwrites that model's settings.
  function save(call: Call): Json {
    const settings = settingsIn(call.body);
    return keep(settings, models.get(settings.id));
  }

  /**
   * Replaces the model's id in the accounts' own prices and the providers' `rotatingModels`. Without `id`, removes the model's
   * entries there.
   */
  function moveReferences(model: Model, id?: string): void {
    // Maps each old price key to its new one, or to undefined for removal. A resolution has two
    // keys, one for each value of `api`, so a model with two resolutions yields four entries.
    const moved = new Map<string, string | undefined>();
    for (const { resolution } of model.resolutions)
      for (const api of [false, true]) moved.set(priceKey(model.id, resolution, api), id && priceKey(id, resolution, api));
    // The accounts are copied into an array first, because the loop patches the table it walks
    // through.
    for (const account of [...cloud.accounts.accounts.values()]) {
      const own = Object.entries(account.prices ?? {});
      if (!own.some(([key]) => moved.has(key))) continue;
      const kept = own.flatMap(([key, price]) => {
        // `has` must be asked before `get`. A plain `get` returns undefined both for a price of
        // another model, which has to stay, and for a price that is to be removed.
        const next = moved.has(key) ? moved.get(key) : key;
        return next ? [[next, price]] : [];
      });
      cloud.accounts.accounts.patch(account.username, { prices: Object.fromEntries(kept) });
    }
    for (const [key, { rotatingModels }] of [...providers.entries()]) {
      // A renamed model moves to the end of the list: with "a" renamed to "x", ["a", "b", "c"]
      // becomes ["b", "c", "x"]. Providers that do not list the model are left untouched.
      const others = rotatingModels.filter(one => one !== model.id);
      if (others.length < rotatingModels.length) providers.patch(key, { rotatingModels: id ? [...others, id] : others });
    }
  }

  function rename(call: Call): Json {
    const before = modelIn(call);
    const settings = settingsIn(call.body);
    // The model's present id counts as taken too, so a rename has to bring a different id. Changes
    // under the same id go through `save`.
    if (models.has(settings.id)) throw new Refusal(409, TAKEN_MODEL_ID, { code: 'model_id_taken' });
    return cloud.state.together(() => {
      // The old entry can be deleted first because `before` still holds the model. `keep` lays the
      // new settings over it, so the renamed model retains its place and its switches.
      models.delete(before.id);
      moveReferences(before, settings.id);
      return keep(settings, before);
    });
  }

  function switchModel(call: Call): Json {
    const model = modelIn(call);
    requireRevision(call, visibilityRevision(model));
    // A switch that is left out keeps its present value, so archiving a model does not need
    // `enabled` to be sent.
    const { enabled = model.modelEnabled, archived = model.archived } = call.body;
    // The counter rises even if neither switch changes, so a given `visibilityRevision` is good
    // for one request.
    models.patch(model.id, { modelEnabled: enabled === true, archived: archived === true, switches: (model.switches ?? 0) + 1 });
    return {};
  }

  function reorder(call: Call): Json {
    requireRevision(call, orderRevision());
    // Duplicates are removed before counting. If the number of distinct ids equals the number of
    // models and all of them exist, the list names each model exactly once. With three models,
    // ["a", "a", "b"] shrinks to two ids and is refused.
    const ids = [...new Set(listOf(call.body.ids).map(String))];
    if (ids.length !== models.size || !ids.every(id => models.has(id))) throw invalid('模型列表已变化，请重新打开后再保存');
    cloud.state.together(() => {
      // The positions are written afresh from 0, which also closes gaps left by removed models.
      for (const [order, id] of ids.entries()) models.patch(id, { order });
    });
    return {};
  }

  function remove(call: Call): Json {
    const model = modelIn(call);
    cloud.state.together(() => {
      models.delete(model.id);
      moveReferences(model);
    });
    return {};
  }

  const maskOf = (model: Model) => ({ scope: 'model', mode: model.eyeMaskMode, modes: MASK_MODES });

  function saveMask(call: Call): Json {
    const { mode } = call.body;
    if (!isMaskMode(mode)) throw invalid(UNKNOWN_MODE);
    return maskOf(models.patch(modelIn(call).id, { eyeMaskMode: mode }));
  }

  // A model without a stored watermark is shown with this default, so its first save has to send
  // revision 0 and is stored as revision 1.
  const watermarkOf = ({ name, watermark = { enabled: false, profiles: {}, revision: 0 } }: Model) => ({
    policy: { ...watermark, policyVersion: 2, modelName: name, needsCalibration: false },
  });

  function saveWatermark(call: Call): Json {
    const model = modelIn(call);
    const { revision } = watermarkOf(model).policy;
    requireRevision(call, revision);
    // Starts empty, so the request replaces the whole set of regions: an aspect that is not sent
    // again is gone after saving.
    const profiles: Record<string, Region> = {};
    for (const [aspect, value] of Object.entries(objectOf(call.body.profiles))) {
      const { x, y, w, h } = objectOf(value);
      const region = { x: Number(x), y: Number(y), w: Number(w), h: Number(h) };
      // The aspect has to look like "16:9". A missing coordinate has become NaN by now, and
      // judging it is left to `isValidRegion`.
      if (!/^\d+:\d+$/.test(aspect) || !isValidRegion(region)) throw invalid('水印范围无效');
      profiles[aspect] = region;
    }
    const enabled = call.body.enabled === true;
    // Removal cannot be switched on without at least one region, but a disabled policy may be
    // saved with none.
    if (call.body.policyVersion !== 2 || (enabled && !Object.keys(profiles).length)) throw invalid('去水印设置无效');
    return watermarkOf(models.patch(model.id, { watermark: { enabled, profiles, revision: revision + 1 } }));
  }

  const path = '/api/admin/models';
  return [
    { method: 'GET', path, access: 'admin', answer: list },
    { method: 'POST', path, access: 'admin', answer: save },
    { method: 'PUT', path: `${path}/order`, access: 'admin', answer: reorder },
    { method: 'DELETE', path: `${path}/{id}`, access: 'admin', answer: remove },
    { method: 'POST', path: `${path}/{id}/rename`, access: 'admin', answer: rename },
    { method: 'PUT', path: `${path}/{id}/visibility`, access: 'admin', answer: switchModel },
    { method: 'GET', path: `${path}/{id}/eye-mask-mode`, access: 'admin', answer: call => maskOf(modelIn(call)) },
    { method: 'POST', path: `${path}/{id}/eye-mask-mode`, access: 'admin', answer: saveMask },
    { method: 'GET', path: `${path}/{id}/video-watermark`, access: 'admin', answer: call => watermarkOf(modelIn(call)) },
    { method: 'POST', path: `${path}/{id}/video-watermark`, access: 'admin', answer: saveWatermark },
  ];
};
