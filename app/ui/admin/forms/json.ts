// JSON that is typed into a form's field.
import { Failure } from '../../../rules/failure.ts';
import { isObject, type JsonObject, parseJson } from '../../../rules/records.ts';

/** The value as JSON, or '' if it isn't an object or list, or has nothing in it. */
export const jsonText = (value: unknown): string =>
  value && typeof value === 'object' && Object.keys(value).length ? JSON.stringify(value, null, 2) : '';

export function parseFormJson(text: string, label: string): JsonObject;
export function parseFormJson(text: string, label: string, array: true): unknown[];
export function parseFormJson(text: string, label: string, array = false): unknown {
  if (!text.trim()) return array ? [] : {};
  const value = parseJson(text, `${label} 的 JSON 格式不正确`);
  if (!(array ? Array.isArray(value) : isObject(value))) throw new Failure(`${label} 需要填写 JSON ${array ? '数组' : '对象'}`);
  return value;
}
