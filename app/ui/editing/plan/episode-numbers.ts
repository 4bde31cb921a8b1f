// Reads the episode number from a clip's path or file name, for example from "第十二集", "02集" or "EP03".
import type { PlanClip } from './types.ts';

const NUMERALS = '([0-9零〇一二两三四五六七八九十百千]+)';
const SEPARATOR = String.raw`[/\\\s_.-]`;
/**
 * Tried in this order. Only the first form may stand in the middle of other text; the others need
 * a separator or the start of the text before them, so the `e2` in `scene2` doesn't count.
 */
const PATTERNS = [
  new RegExp(String.raw`第\s*${NUMERALS}\s*集`),
  new RegExp(String.raw`(?:^|${SEPARATOR})${NUMERALS}\s*集(?=$|${SEPARATOR})`),
  new RegExp(String.raw`(?:^|${SEPARATOR})(?:episode|ep|e)\s*0*(\d{1,4})(?=$|${SEPARATOR}|\P{ASCII})`, 'iu'),
];
const DIGITS: Record<string, number> = { 零: 0, 〇: 0, 一: 1, 二: 2, 两: 2, 三: 3, 四: 4, 五: 5, 六: 6, 七: 7, 八: 8, 九: 9 };
const UNITS: Record<string, number> = { 十: 10, 百: 100, 千: 1000 };

const digitOf = (sign: string): number | undefined => (/\d/.test(sign) ? Number(sign) : DIGITS[sign]);

function chineseNumber(numerals: string): number {
  const signs = [...numerals];
  // Without a unit the signs are plain digits in a row: 二〇二 is 202.
  if (!signs.some(sign => sign in UNITS)) return Number(signs.map(digitOf).join(''));
  let total = 0;
  let pending = 0;
  for (const sign of signs) {
    const unit = UNITS[sign];
    // A unit multiplies the digit before it, or 1 if there is none: 十二 is 10 + 2, and 一百零五 is 100
    // + 0 + 5.
    if (unit) total += (pending || 1) * unit;
    pending = digitOf(sign) ?? 0;
  }
  return total + pending;
}

export function filenameEpisode(clip: PlanClip | undefined): number | null {
  // The paths come before the name, so a numbered folder decides over the file's own name.
  for (const candidate of [clip?.relativePath, clip?.file?.webkitRelativePath, clip?.name]) {
    if (typeof candidate !== 'string') continue;
    const numerals = PATTERNS.map(pattern => pattern.exec(candidate)?.[1]).find(Boolean);
    if (numerals) return chineseNumber(numerals);
  }
  return null;
}
