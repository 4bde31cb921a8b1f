// Cuts a text into shots without a model. No rule changes the text, so the shots together are always the whole source.
import { Failure } from '../../../../rules/failure.ts';
import { isFilled, isOneLine, joins, lines, skipSpace, slicesAt } from '../../../../rules/text.ts';
import type { ManualPattern, ManualRules, ShotSlice } from '../types.ts';
import { detectManualPattern } from './detect.ts';
import { rowTitle } from './lines.ts';
import { NUMBER } from './numbers.ts';

/**
 * Also the run-time list of accepted values: splitManualShots refuses a pattern that isn't in it.
 */
export const MANUAL_PATTERNS: readonly ManualPattern[] = [
  'auto',
  'bracketed',
  'headings',
  'episodes',
  'paragraphs',
  'lines',
  'numbered',
  'markers',
];

/**
 * Applies to the prefix and the suffix separately. The error message in splitManualShots spells
 * out 80, so change both together.
 */
export const MARKER_LIMIT = 80;

/**
 * A missing or empty title falls back to 分镜 and the position, counted from 1.
 */
const slices = (text: string, cuts: readonly number[], titles: readonly string[] = []): ShotSlice[] =>
  slicesAt(text, cuts).map((slice, index) => ({ title: titles[index] || `分镜 ${index + 1}`, text: slice }));

/** One slice for each heading. Text before the first heading belongs to the first slice. */
export const slicesAtHeadings = (text: string, headings: readonly { start: number; title: string }[]): ShotSlice[] =>
  slices(
    text,
    headings.slice(1).map(heading => heading.start),
    headings.map(heading => heading.title),
  );

/** Includes the ideographic space, because Chinese paragraphs begin with two of them. */
const BLANK = '[ \\t\\u3000]';
const FILLED_LINE = new RegExp(`^${BLANK}*\\S`);

/**
 * Blank lines never start a slice: they stay with the filled line before them, and those at the
 * top join the first slice.
 */
const lineCuts = (text: string): number[] =>
  lines(text)
    .filter(line => FILLED_LINE.test(line.text))
    .map(line => line.start)
    .slice(1);

/**
 * Cuts after the last line break of a blank stretch, so the indentation of the next paragraph
 * stays with that paragraph. In the pattern, `\r(?!\n)` keeps one CRLF from counting as two
 * breaks, which would turn an ordinary line end into a blank line.
 */
function paragraphCuts(text: string): number[] {
  const first = skipSpace(text, 0);
  const last = text.trimEnd().length;
  const breaks = text.matchAll(/(?:\r\n|\r(?!\n)|\n)[ \t\u3000\r\n]*[\r\n]/g);
  // Drops breaks before the first text or after the last, which would otherwise produce slices of
  // blank space.
  return Array.from(breaks, found => found.index + found[0].length).filter(end => end > first && end < last);
}

/**
 * Authors may use pattern characters as markers: the prefix (* has to match as those two
 * characters.
 */
const literal = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

function numberedHeadings(text: string, prefix: string, suffix: string): { start: number; title: string }[] {
  if (!prefix) throw new Failure('编号标题需要填写前缀，例如“镜头”');
  // Check a prefix of spaces with a lookahead. Matching it between two other runs of spaces would be very slow.
  const lead = new RegExp(`^${BLANK}+$`).test(prefix) ? `(?=${BLANK}*${prefix})` : `${BLANK}*${literal(prefix)}`;
  // Without a suffix, something must still end the number: 镜头1 远景 is a heading, but 镜头2远景 isn't.
  const end = suffix ? `${BLANK}*${literal(suffix)}` : '(?=$|[\\s：:、.．])';
  const heading = new RegExp(`^(?:${BLANK}*#{1,6})?${lead}${BLANK}*${NUMBER}${end}`);
  const headings = lines(text).flatMap(line => {
    const found = heading.exec(line.text);
    return found ? [{ start: line.start, title: rowTitle(found[0]) }] : [];
  });
  if (!headings.length) throw new Failure('没有匹配的编号标题，请核对前缀、后缀及标点，例如“镜头1：”');
  return headings;
}

/** The offsets of a marker's occurrences that don't overlap. */
export function occurrences(text: string, marker: string): number[] {
  // The marker must not be empty, since the search would then never advance. Looking for aa in aaa
  // gives [0], because the search resumes after the whole marker.
  const found: number[] = [];
  for (let at = text.indexOf(marker); at >= 0; at = text.indexOf(marker, at + marker.length)) found.push(at);
  return found;
}

/**
 * Cuts right after a suffix, so text between a suffix and the next prefix belongs to the later
 * shot. In 开始A结束开始B结束尾注 the ends are 5 and 10. The last end is dropped, which leaves the cut at 5
 * and keeps 尾注 in the second shot.
 */
function markerPairCuts(text: string, prefix: string, suffix: string): number[] {
  if (prefix === suffix) throw new Failure('前缀和后缀不能相同，请设置不同的开始与结束标记');
  const ends: number[] = [];
  for (let open = text.indexOf(prefix); open >= 0; open = text.indexOf(prefix, ends[ends.length - 1])) {
    const close = text.indexOf(suffix, open + prefix.length);
    const next = text.indexOf(prefix, open + prefix.length);
    // A second prefix before the suffix means that the current pair was never closed, so the split
    // stops instead of guessing where the shot ends.
    if (close < 0 || (next >= 0 && next < close))
      throw new Failure(`第 ${ends.length + 1} 段缺少后缀“${suffix}”，请补齐后再切分`);
    ends.push(close + suffix.length);
  }
  if (!ends.length) throw new Failure(`没有找到前缀“${prefix}”，请核对标记`);
  return ends.slice(0, -1);
}

/**
 * A lone prefix opens a shot, so the cuts fall before it, except at the first one. A lone suffix
 * closes a shot, so they fall after it, except at the last one: 甲。乙。丙 is cut at 2 and 丙 stays with
 * 乙。.
 */
function markerCuts(text: string, prefix: string, suffix: string): number[] {
  if (prefix && suffix) return markerPairCuts(text, prefix, suffix);
  const found = occurrences(text, prefix || suffix);
  if (!found.length) throw new Failure(`没有找到标记“${prefix || suffix}”，请核对标记`);
  return prefix ? found.slice(1) : found.slice(0, -1).map(at => at + suffix.length);
}

export function splitManualShots(text: string, rules: Partial<ManualRules> = {}): ShotSlice[] {
  const { pattern = 'auto', prefix = '镜头', suffix = '：' } = rules;
  if (!isFilled(text)) throw new Failure('请填写剧本正文');
  if (!MANUAL_PATTERNS.includes(pattern)) throw new Failure('请选择有效的切分方式');
  if (pattern === 'lines') return slices(text, lineCuts(text));
  if (pattern === 'paragraphs') return slices(text, paragraphCuts(text));
  // The remaining patterns, `auto`, `bracketed`, `headings` and `episodes`, don't use the prefix
  // and suffix, so they return before those are checked.
  if (pattern !== 'numbered' && pattern !== 'markers') return slicesAtHeadings(text, detectManualPattern(text, pattern).rows);

  // One of the two markers may be empty, but not both. The functions below rely on this check.
  if (!isOneLine(prefix, MARKER_LIMIT) || !isOneLine(suffix, MARKER_LIMIT) || !(prefix || suffix))
    throw new Failure('请设置有效的前缀或后缀，每项最多 80 字且不能换行');
  if (pattern === 'numbered') return slicesAtHeadings(text, numberedHeadings(text, prefix, suffix));
  return slices(text, markerCuts(text, prefix, suffix));
}

/**
 * Returns true or throws, never false. A missing or empty list of shots is refused before the
 * texts are compared with the source.
 */
export function checkManualCoverage(shots: readonly { text: string }[] | undefined, source: string): true {
  const texts = Array.isArray(shots) ? shots.map(shot => shot?.text) : [];
  if (!texts.length || !joins(texts, source)) throw new Failure('手动分镜未完整覆盖原文，请重新预览切分');
  return true;
}
