/**
 * Reads a model's answer about a text, and checks the answer's quotations. A quotation must be in the text with the same spelling
 * and punctuation. White space may differ, and a wrong full stop at the end can be corrected.
 */
import { stringOf } from '../records.ts';
import { cut } from '../text.ts';

/** A short piece of the source that a model may cite by its id. */
interface SourceSpan {
  id: string;
  text: string;
  start: number;
}

const SPAN_LENGTH = 240;
const SHORTEST_CORRECTED = 8;

const withoutSpace = (text: string) => text.replace(/\s/g, '');

export function originalScriptQuote(source: string, quote: string): string | undefined {
  if (source.includes(quote)) return quote;
  const wanted = withoutSpace(quote);
  const first = wanted ? withoutSpace(source).indexOf(wanted) : -1;
  if (first < 0) return undefined;
  const offsets = [...source.matchAll(/\S/g)].map(({ index }) => index);
  return source.slice(offsets[first], (offsets[first + wanted.length - 1] ?? source.length) + 1);
}

/** Corrects one mistake of models: a quotation ends with a full stop where the source has a comma or a semicolon, or ends. */
function resolveIn(text: string, value: string): string | undefined {
  const exact = originalScriptQuote(text, value);
  if (exact !== undefined || !/[。.]$/.test(value)) return exact;
  const body = value.slice(0, -1);
  const slice = withoutSpace(body).length >= SHORTEST_CORRECTED && !/\p{P}$/u.test(body) && originalScriptQuote(text, body);
  if (!slice) return undefined;
  for (let at = text.indexOf(slice); at >= 0; at = text.indexOf(slice, at + 1)) {
    const next = text.charAt(at + slice.length);
    if (/^[,，;；]?$/.test(next)) return slice + next;
  }
  return undefined;
}

export function scriptSourceSpans(source: string): SourceSpan[] {
  const spans: SourceSpan[] = [];
  for (const { 0: line, index } of source.matchAll(/[^\r\n]+/g)) {
    for (let at = 0; at < line.length; ) {
      const text = cut(line.slice(at), SPAN_LENGTH);
      if (text.trim()) spans.push({ id: `S${String(spans.length + 1).padStart(4, '0')}`, text, start: index + at });
      at += text.length;
    }
  }
  return spans;
}

/**
 * Returns the quoted part of the source in its original form, or undefined if the source doesn't contain it. The quotation may
 * begin with the id of its span: "S0003：…". `spans` holds the texts of the spans by id.
 */
export function originalAssetQuote(source: string, quote: string, spans?: ReadonlyMap<string, string>): string | undefined {
  const whole = resolveIn(source, quote);
  const [, id, cited] = /^(S\d{4,})\s*[:：]\s*(.+)$/s.exec(quote) ?? [];
  if (whole !== undefined || !id || !cited) return whole;
  const span = spans ? spans.get(id) : scriptSourceSpans(source).find(one => one.id === id)?.text;
  return span === undefined ? undefined : resolveIn(span, cited);
}

export function scriptQuoteMismatchReason(source: string, quote: string): 'punctuation_difference' | 'not_in_source' {
  const compact = (text: string) => text.replace(/[\s\p{P}]/gu, '');
  return compact(quote) && compact(source).includes(compact(quote)) ? 'punctuation_difference' : 'not_in_source';
}

/** Reads a model's JSON answer, alone or as one fenced block. Throws if there is any other text around it. */
export function modelJson(content: unknown): unknown {
  const text = stringOf(content).trim();
  return JSON.parse(/^```(?:json)?(.*)```$/is.exec(text)?.[1] ?? text);
}
