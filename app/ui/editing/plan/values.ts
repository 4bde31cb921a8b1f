// How the plan engine reads its input. It refuses nothing: unreadable values count as missing, and too large ones are limited.
import { isObject, type JsonObject } from '../../../rules/records.ts';
import { cut } from '../../../rules/text.ts';

/** Seconds. Times that differ by this much or less count as equal. */
export const EPSILON = 0.000001;

export interface Interval {
  start: number;
  end: number;
}

const DECIMAL = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?$/i;

/** Accepts a finite number, or a text that holds a number and nothing else. */
export function readNumber(value: unknown): number | undefined {
  const number = typeof value === 'string' && DECIMAL.test(value.trim()) ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

export const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));

export const readText = (value: unknown, limit: number): string =>
  typeof value === 'string' ? cut(value.replaceAll('\0', '').trim(), limit) : '';

export const readList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The start and end of a record, limited to between 0 and `bound`. Undefined if nothing is left between them. */
export function readInterval(value: unknown, bound = Number.MAX_SAFE_INTEGER): Interval | undefined {
  if (!isObject(value)) return undefined;
  const from = readNumber(value.start);
  const to = readNumber(value.end);
  if (from === undefined || to === undefined) return undefined;
  const interval = { start: clamp(from, 0, bound), end: clamp(to, 0, bound) };
  return interval.end - interval.start > EPSILON ? interval : undefined;
}

/** The items that have usable times, in the order of the list. */
export const timedItems = (list: unknown, bound?: number): (JsonObject & Interval)[] =>
  readList(list).flatMap(item => {
    const interval = readInterval(item, bound);
    return interval && isObject(item) ? [{ ...item, ...interval }] : [];
  });

/** Sorting is stable: items that start together keep their order. */
export const byStart = (a: Interval, b: Interval): number => a.start - b.start;

export const overlaps = (a: Interval, b: Interval): boolean => a.end - b.start > EPSILON && b.end - a.start > EPSILON;

/** Copies of the items that overlap the range, cut to it. */
export const clippedTo = <T extends Interval>(items: readonly T[], range: Interval): T[] =>
  items
    .filter(item => overlaps(item, range))
    .map(item => ({ ...item, start: Math.max(item.start, range.start), end: Math.min(item.end, range.end) }));
