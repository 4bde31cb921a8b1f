/*
 * Turns models found at Linghui into catalog entries with their own call settings, and adapts a
 * generation request to what Linghui takes. The settings start from the provider's default
 * options, with the chosen model's id laid over them. A request's media types are checked first,
 * and only then is its prompt rewritten.
 */
import { Failure } from '../../../rules/failure.ts';
import { type DiscoveredModel, type ModelCallConfig, mergeCallConfigs } from '../../../rules/video-models.ts';
import { linghuiProviderOptions } from './options.ts';

export const LINGHUI_CHANNEL8_MODEL = 'rozudovu-2.5-30-10';

const REFERENCE_TYPES = ['reference_image', 'reference_video', 'reference_voice'];
const KIND_WORDS: Record<string, string> = { 图片: 'Image', 图像: 'Image', 视频: 'Video', 音频: 'Audio' };

export function linghuiModelCall(baseUrl: string, upstreamModel = ''): ModelCallConfig {
  const upstream_model = upstreamModel.trim();
  if (!upstream_model) throw new Failure('请选择灵绘对外模型 ID');
  return mergeCallConfigs(linghuiProviderOptions(baseUrl).default_model_config, { request_config: { upstream_model } });
}

/**
 * Only the catalog id gets the prefix. The call settings keep the bare one, so "fast" is listed as
 * "linghui-fast" but requested as "fast".
 */
export const linghuiDiscoveredModel = (baseUrl: string, model: DiscoveredModel): DiscoveredModel => ({
  ...model,
  id: `linghui-${model.id}`,
  name: model.id === LINGHUI_CHANNEL8_MODEL ? '灵绘 Rozudovu 2.5 / 渠道8' : model.name || model.id,
  providerCallConfig: linghuiModelCall(baseUrl, model.id),
});

/** Linghui accepts no first or last frame, and needs the mentions in a prompt in English: "@Image1" instead of "@图片1". */
export function linghuiGenerationInput<Body extends { input?: { prompt?: string; media?: { type: string }[] } }>(
  body: Body,
): Body {
  const { prompt = '', media = [] } = body.input ?? {};
  if (!media.every(item => REFERENCE_TYPES.includes(item.type))) {
    const fields = { videoSubmitted: false, code: 'invalid_reference_media' };
    throw Object.assign(new Failure('灵绘当前文档仅提供参考图、视频和音频；请将首尾帧改为参考图后提交', fields), {
      httpStatus: 422,
    });
  }
  const english = prompt.replace(/@(图片|图像|视频|音频)(?=\d)/g, (_, kind: string) => `@${KIND_WORDS[kind]}`);
  return { ...body, input: { ...body.input, prompt: english } };
}
