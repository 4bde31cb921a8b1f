// Checks for the optional fields of a stored record. A field may be missing, but null counts as a wrong value.
import { isObject } from '../records.ts';
import { isText } from '../text.ts';

export const absentOr = (value: unknown, test: (value: unknown) => boolean): boolean => value === undefined || test(value);

export const absentOrText = (value: unknown, max: number): boolean => value === undefined || isText(value, max);

export const isOneOf = (value: unknown, values: readonly unknown[]): boolean => values.includes(value);

export const absentOrOneOf = (value: unknown, values: readonly unknown[]): boolean =>
  value === undefined || isOneOf(value, values);

export const absentOrBoolean = (value: unknown): boolean => absentOrOneOf(value, [true, false]);

export const absentOrSkill = (value: unknown): boolean =>
  value === undefined || (isObject(value) && isText(value.id, 300) && isText(value.name, 300));

export const hasOnlyKeys = (value: object, keys: readonly string[]): boolean =>
  Object.keys(value).every(key => keys.includes(key));
