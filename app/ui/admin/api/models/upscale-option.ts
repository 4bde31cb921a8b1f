// Turns a model's upscaling option into the texts of its form, and back.
import { parseJson } from '../../../../rules/records.ts';
import { Failure } from '../../../../rules/failure.ts';
import { type ModelCallConfig, mergeCallConfigs, type VideoUpscale } from '../../../../rules/video-models.ts';

/**
 * Converts a stored upscaling option into texts that inputs can hold, and merges the edited texts
 * back into a call configuration. The values for on and off travel as JSON, so their type survives
 * the form. Checks happen on the way back, where a failure stops the saving.
 */
export interface UpscaleDraft {
  enabled: string;
  mode: string;
  field: string;
  on: string;
  off: string;
  /** True if the model or its provider already has the option. Then switching it off has to be saved, too. */
  configured: boolean;
}

/**
 * Without an option the form starts with the service mode; an option without a mode counts as
 * inline. The text hd appears as "hd" with its quotes, which keeps the text "1" apart from the
 * number 1.
 */
export const upscaleDraftOf = (option: VideoUpscale | undefined): UpscaleDraft => ({
  enabled: String(option?.enabled === true),
  mode: !option || option.mode === 'service' ? 'service' : 'inline',
  field: option?.field ?? '',
  on: JSON.stringify(option?.on ?? true),
  off: JSON.stringify(option?.off ?? false),
  configured: Boolean(option),
});

export function upscaleHint(draft: UpscaleDraft): string {
  const enabled = draft.enabled === 'true';
  if (draft.mode === 'service')
    return enabled
      ? '生成完成后自动使用独立视频超分 API，原片保留，视频超分结果另存。请先配置并启用独立服务。'
      : '此模型不调用独立视频超分服务。';
  if (draft.field.trim())
    return enabled
      ? '此模型生成时固定开启视频超分。参数须与供应商文档一致，效果和费用以接口为准。'
      : '此模型固定不启用视频超分，将向接口发送下方配置的关闭值。';
  return enabled
    ? '视频超分待配置：尚未填写视频超分参数字段。可保存配置；补齐接口参数或关闭视频超分后，才能提交生成。'
    : '此模型不启用额外视频超分，保持原有生成流程。';
}

/**
 * Accepts booleans, finite numbers and texts of 1 to 200 characters. Null, lists, objects and
 * empty text are refused.
 */
function switchValue(text: string, label: string): unknown {
  const value = parseJson(text, `${label}需填写 JSON 布尔值、数字或带双引号的字符串`);
  const isShortText = typeof value === 'string' && value.length >= 1 && value.length <= 200;
  if (typeof value !== 'boolean' && !Number.isFinite(value) && !isShortText)
    throw new Failure(`${label}需为布尔值、数字或字符串`);
  return value;
}

/**
 * An empty part fails the pattern, so "a..b" is refused. The three excluded names would reach into
 * an object's prototype.
 */
const isPathPart = (part: string) => /^[\w-]+$/.test(part) && !['__proto__', 'constructor', 'prototype'].includes(part);

export function collectModelUpscaleConfig(draft: UpscaleDraft, config: ModelCallConfig): ModelCallConfig {
  const enabled = draft.enabled === 'true';
  const field = draft.mode === 'service' ? '' : draft.field.trim();
  const including = (video_upscale: VideoUpscale) => mergeCallConfigs(config, { request_config: { video_upscale } });
  // Nothing is written for a model that never had the option. If it was configured, the
  // switched-off state is written so that it overrides the earlier one.
  if (!enabled && !field && !draft.configured) return config;
  if (draft.mode === 'service') return including({ enabled, mode: 'service' });
  const on = switchValue(draft.on, '视频超分开启值');
  const off = switchValue(draft.off, '视频超分关闭值');
  // Compared as text, so true and "true" count as equal, as do 1 and "1".
  if (String(on) === String(off)) throw new Failure('视频超分开启值与关闭值不能相同');
  if (field && (field.length > 300 || !field.split('.').every(isPathPart))) throw new Failure('视频超分参数字段路径无效');
  return including({ enabled, field, on, off });
}
