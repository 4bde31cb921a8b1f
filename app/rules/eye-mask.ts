// Rules for covering faces in reference pictures, shared by the main process, the pages and the cloud.
import { objectOf } from './records.ts';

export const VERSION = 'desktop-yunet-eye-cover-v1';
export const MAX_BYTES = 300 * 1024 * 1024;

export const MASK_MODES = ['classic', 'soft-black', 'rotate-ai', 'face-four-grid', 'face-eyes-mouth'] as const;
export type EyeMaskMode = (typeof MASK_MODES)[number];
export const isMaskMode = (value: unknown): value is EyeMaskMode => MASK_MODES.some(mode => mode === value);
export const UNKNOWN_MODE = '未知的参考图处理方式';
export const INVALID_POLICY_MODE = '模型参考图处理设置无效，请联系管理员';

const IMAGE_TYPES = new Set(['reference_image', 'first_frame', 'last_frame']);

/** The addresses of a generation request's pictures, in their order; clips and voices don't count. */
export function imageAddresses(body: unknown): string[] {
  const { media } = objectOf(objectOf(body).input);
  return (Array.isArray(media) ? media : [])
    .map(objectOf)
    .filter(item => IMAGE_TYPES.has(String(item.type).toLowerCase()))
    .map(item => String(item.url ?? ''));
}

/** Finds the model of a generation request in the cloud's model list. */
export function requestedModel(body: unknown, models: readonly unknown[]): Record<string, unknown> | undefined {
  const { model, model_id, modelId } = objectOf(body);
  const id = String(model ?? model_id ?? modelId ?? '');
  return models.map(objectOf).find(entry => entry.id === id);
}

/** HTTP statuses after which a free request is worth another try. */
export const isRetryableStatus = (status: number): boolean => [408, 429, 500, 502, 503, 504].includes(status);
