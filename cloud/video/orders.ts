/*
 * Turns the body of a request into a checked order, identifies repeated orders and prices them.
 * `readOrder` settles the model first, because the resolution, duration, ratio and reference
 * limits are all checked against it, and it throws at the first rule that is broken.
 */
import { createHash } from 'node:crypto';
import { billingUnit, money } from '../../app/rules/prices.ts';
import type { Account } from '../account/accounts.ts';
import { type Model, ratiosOf, type Tier } from './catalog.ts';
import { isJson, type Json, listOf, Refusal, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import type { Reference } from './tasks.ts';

/**
 * Added to each refusal of `readOrder`, to tell the program that no video was submitted.
 */
export const NOTHING_SENT = { video_submitted: false, pre_submit_validation: true };

export interface Order {
  model: Model;
  tier: Tier;
  prompt: string;
  ratio: string;
  duration: number;
  references: Reference[];
  submitted?: string[];
}

/** Reads the order from a request, and checks it against the catalog before anything is paid. */
export function readOrder(cloud: Cloud, body: Json): Order {
  const refuse = (error: string, code: string, more: Json = {}) => new Refusal(400, error, { code, ...NOTHING_SENT, ...more });
  const id = text(body.model ?? body.model_id ?? body.modelId, 200);
  const model = cloud.catalog.usable(id);
  if (!model)
    throw refuse(id ? '所选模型不可用，请刷新模型列表后重试' : '请选择视频模型', id ? 'unknown_model' : 'model_required');
  if (model.upscaleIncomplete) throw refuse('此模型的视频超分尚未配置完成，请联系管理员', 'upscale_not_configured');

  // The settings may come nested in `parameters` or directly in the body. The prompt may stand in
  // either place too, but references are read from `input` alone.
  const input = isJson(body.input) ? body.input : {};
  const parameters = isJson(body.parameters) ? body.parameters : body;
  const prompt = text(input.prompt ?? body.prompt, 100_000);
  if (!prompt) throw refuse('请输入提示词', 'prompt_required');
  const wanted = text(parameters.resolution, 32).toLowerCase();
  const tier =
    model.resolutions.find(one => one.resolution.toLowerCase() === wanted) ?? (wanted ? undefined : model.resolutions[0]);
  // A missing resolution has already become the model's first one, so this refuses a named
  // resolution that the model lacks, or a model without any.
  if (!tier) throw refuse('当前模型不支持所选分辨率', 'invalid_resolution');
  const duration = Number(parameters.duration);
  // A missing duration becomes NaN, which no list of durations contains, so unlike resolution and
  // ratio it has no default.
  if (!model.durations.includes(duration)) throw refuse('当前模型不支持所选时长', 'invalid_duration');
  const ratio = text(parameters.ratio, 32) || ratiosOf(model)[0] || '16:9';
  if (!ratiosOf(model).includes(ratio)) throw refuse('当前模型不支持所选画面比例', 'invalid_ratio');

  const references = listOf(input.media)
    .filter(isJson)
    .map(item => ({ type: text(item.type, 40), url: text(item.url, 4000), name: text(item.name, 160) }));
  // The reported index counts from 1, after entries that aren't objects have been dropped.
  references.forEach((reference, index) => {
    if (!/^https?:\/\//i.test(reference.url))
      throw refuse('参考素材地址无效', 'invalid_reference_media', { reference_index: index + 1 });
  });
  const count = (...types: string[]) => references.filter(reference => types.includes(reference.type)).length;
  const limits = [
    [count('reference_image', 'first_frame', 'last_frame'), model.maxImages, '图片'],
    [count('reference_voice'), model.supportsAudio ? model.maxAudios : 0, '音频'],
    [count('reference_video'), model.supportsVideo ? model.maxVideos : 0, '视频'],
  ] as const;
  // A limit of null means that no maximum is checked here. Zero means that the kind isn't
  // supported at all, which gets its own message.
  for (const [number, max, kind] of limits)
    if (max !== null && number > max)
      throw refuse(max ? `当前模型最多支持 ${max} 个参考${kind}` : `当前模型不支持参考${kind}`, 'too_many_references');
  if (model.requiresMedia && !references.length) throw refuse('当前模型需要至少一个参考素材', 'reference_required');

  const processing = isJson(body.localReferenceProcessing) ? listOf(body.localReferenceProcessing.references).filter(isJson) : [];
  const submitted = processing.map(item => text(item.url, 4000));
  return { model, tier, prompt, ratio, duration, references, ...(submitted.length ? { submitted } : {}) };
}

/** Returns a hash of the order without its references: a retry uploads them again, so their addresses change. */
export function fingerprint(body: Json): string {
  const { model, input, parameters, duration, ratio, resolution } = body;
  // If `parameters` is present it is hashed as it stands, so even another order of its keys gives
  // another fingerprint. The three separate fields count only without it.
  const asked = [model, isJson(input) ? input.prompt : '', parameters ?? [resolution, ratio, duration]];
  return createHash('sha256').update(JSON.stringify(asked)).digest('hex');
}

/**
 * `billingUnit` turns the duration into the quantity to pay for, according to the model's billing
 * mode. The account's own price has already replaced the model's by then.
 */
export const videoPrice = (cloud: Cloud, account: Account, order: Pick<Order, 'model' | 'tier' | 'duration'>, api = false) =>
  money(
    cloud.catalog.price(account, order.model, order.tier, api) * billingUnit(order.model.billingMode).quantity(order.duration),
  );
