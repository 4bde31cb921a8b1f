/** The first `units` UTF-16 units of a text, but never half a character. */
export function cut(text: string, units: number): string {
  if (text.length <= units) return text;
  const last = text.charCodeAt(units - 1);
  return text.slice(0, last >= 0xd800 && last < 0xdc00 ? units - 1 : units);
}

/** Whether a cut at this offset would fall between the two halves of one character. */
export const splitsPair = (text: string, offset: number): boolean => offset > 0 && (text.codePointAt(offset - 1) ?? 0) > 0xffff;

/** A string of at most `max` UTF-16 units; it may be empty. */
export const isText = (value: unknown, max = Infinity): value is string => typeof value === 'string' && value.length <= max;

/** A string of at most `max` UTF-16 units that holds more than white space. */
export const isFilled = (value: unknown, max = Infinity): value is string => isText(value, max) && /\S/.test(value);

/** A string of at most `max` UTF-16 units without a line break. */
export const isOneLine = (value: unknown, max = Infinity): value is string => isText(value, max) && !/[\r\n]/.test(value);

/** Makes names comparable: full-width characters become half-width ones, and white space at both ends is removed. */
export const normalizeName = (name: string): string => name.normalize('NFKC').trim();

export const joins = (parts: readonly string[], whole: string): boolean => parts.join('') === whole;

/** Cuts the text at each of the ascending offsets. */
export const slicesAt = (text: string, cuts: readonly number[]): string[] =>
  [0, ...cuts].map((start, index) => text.slice(start, cuts[index]));

/** CR LF and a lone CR become LF. */
export const lineFeeds = (text: string): string => text.replace(/\r\n?/g, '\n');

/** The lines that are not empty, each without its line break and with the offset of its first character. */
export const lines = (text: string): { start: number; text: string }[] =>
  Array.from(text.matchAll(/[^\r\n]+/g), match => ({ start: match.index, text: match[0] }));

/** The offset of the first character at or after `from` that is not white space, or the text's length. */
export function skipSpace(text: string, from: number): number {
  const space = /\s*/y;
  space.lastIndex = from;
  return space.test(text) ? space.lastIndex : text.length;
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

export const escapeHtml = (value: unknown): string => String(value ?? '').replace(/[&<>"']/g, sign => ENTITIES[sign] ?? sign);
