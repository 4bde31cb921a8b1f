// The parts of a long text that have most to do with a question.
import { cut } from '../../../rules/text.ts';

const MAX_TERMS = 80;
const BUDGET_PER_WINDOW = 1200;
const WINDOWS = { length: 1100, step: 900, tail: 0 };
/**
 * For a budget smaller than one normal window. Neighbouring windows overlap. A term in the `tail` of a window counts only for the
 * next window, which has more of the term's sentence.
 */
const SHORT_WINDOWS = { length: 650, step: 450, tail: 100 };
const RUNS = /[a-z0-9_]{2,}|(\p{Script=Han}+)/gu;

/** Chinese has no spaces between words, so a longer piece of Chinese is split into all pairs of neighbouring characters. */
export function terms(query = ''): string[] {
  const found = [...query.toLowerCase().matchAll(RUNS)].flatMap(([run, han]) => {
    const characters = [...(han ?? '')];
    return characters.length > 3 ? characters.slice(1).map((character, index) => characters[index] + character) : [run];
  });
  return [...new Set(found)].slice(0, MAX_TERMS);
}

/** How many of the terms occur in the text. */
export function relevance(text: string, wanted: readonly string[]): number {
  const lower = text.toLowerCase();
  return wanted.filter(term => lower.includes(term)).length;
}

export function excerpts(value: string | undefined, query: string, budget = 5000): string {
  const text = value ?? '';
  if (text.length <= budget) return text;
  const wanted = terms(query);
  const { length, step, tail } = budget < BUDGET_PER_WINDOW ? SHORT_WINDOWS : WINDOWS;
  const windows = Array.from({ length: Math.ceil(text.length / step) }, (_, index) => {
    const start = index * step;
    const part = text.slice(start, start + length);
    return { start, part, score: relevance(part.slice(0, length - tail), wanted) };
  });
  const kept = windows
    .sort((a, b) => b.score - a.score || a.start - b.start)
    .slice(0, Math.max(1, Math.floor(budget / BUDGET_PER_WINDOW)))
    .sort((a, b) => a.start - b.start)
    .map(({ start, part }) => `[原文字符 ${start + 1}–${start + part.length}]\n${part}`);
  return cut(kept.join('\n…\n'), budget);
}
