// The numbers of headings, as authors write them: 12, １２, 十二, 一二.

/** A pattern for one such number. */
export const NUMBER = '[0-9０-９零〇一二两三四五六七八九十百千万]+';

const DIGITS: Record<string, number> = { 零: 0, 〇: 0, 一: 1, 二: 2, 两: 2, 三: 3, 四: 4, 五: 5, 六: 6, 七: 7, 八: 8, 九: 9 };
const UNITS: Record<string, number> = { 十: 10, 百: 100, 千: 1000 };

export const asciiDigits = (text: string): string =>
  text.replace(/[０-９．]/g, character => String.fromCharCode(character.charCodeAt(0) - 0xfee0));

/** The value of a written number, or NaN. */
export function ordinal(written: string): number {
  const text = asciiDigits(written);
  if (/^\d+$/.test(text)) return Number(text);
  if (!/[十百千万]/.test(text)) return Number(Array.from(text, character => DIGITS[character] ?? '').join(''));
  let total = 0;
  let section = 0;
  let digit = 0;
  for (const character of text) {
    if (character in DIGITS) {
      digit = DIGITS[character]!;
      continue;
    }
    if (character === '万') {
      total += (section + digit) * 10000;
      section = 0;
    } else if (character in UNITS) section += (digit || 1) * UNITS[character]!;
    else return NaN;
    digit = 0;
  }
  return total + section + digit;
}

type Numbered = readonly { n?: number }[];

const eachFollows = (rows: Numbered, follows: (n: number, before: number) => boolean): boolean =>
  rows.every(({ n = NaN }, index) => Number.isSafeInteger(n) && (index === 0 || follows(n, rows[index - 1]?.n ?? NaN)));

/** Returns true if there are rows, and each number is the previous one plus 1. */
export const sequential = (rows: Numbered): boolean => rows.length > 0 && eachFollows(rows, (n, before) => n === before + 1);

export const increasing = (rows: Numbered): boolean => eachFollows(rows, (n, before) => n > before);
