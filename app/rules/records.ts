import { Failure } from './failure.ts';

/**
 * Records that came from outside: cloud replies, files, other windows. Their keys may be "constructor" or "__proto__", so
 * they are looked up as own properties only.
 */

export type JsonObject = Record<string, unknown>;

export const own = <T>(map: Readonly<Record<string, T>>, id: string): T | undefined =>
  Object.hasOwn(map, id) ? map[id] : undefined;

/** A normal assignment to "__proto__" would change the record's prototype and lose the entry. */
export function setOwn<T>(map: Record<string, T>, id: string, value: T): void {
  Object.defineProperty(map, id, { value, writable: true, enumerable: true, configurable: true });
}

/** A JSON object: neither null nor a list. */
export const isObject = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The value as an object, or an empty one: for reading fields of an answer whose form is not certain. */
export const objectOf = (value: unknown): JsonObject => (isObject(value) ? value : {});

/** The value as text; anything that is not a string or a number is empty. */
export const stringOf = (value: unknown): string =>
  typeof value === 'string' ? value : typeof value === 'number' ? String(value) : '';

/** ASCII letters, digits, "_" and "-". */
export const isId = (value: unknown, max = 180): value is string =>
  typeof value === 'string' && value.length <= max && /^[A-Za-z0-9_-]+$/.test(value);

/** Parses a file's text as JSON. A failure gets `message` instead of the parser's text. */
export function parseJson(text: string, message: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new Failure(message, { cause });
  }
}

/** Returns a string of at most `max` characters unchanged, and refuses everything else. */
export function requireText(value: unknown, max: number, message: string): string {
  if (typeof value !== 'string' || value.length > max) throw new Failure(message);
  return value;
}

export function requireUniqueIds(list: readonly { id: string }[], max: number, message: string): void {
  const ids = new Set(list.map(item => item.id));
  if (ids.size !== list.length || !list.every(item => isId(item.id, max))) throw new Failure(message);
}

export function requireOnlyKeys(value: object, keys: readonly string[], message: string): void {
  if (!Object.keys(value).every(key => keys.includes(key))) throw new Failure(message);
}
