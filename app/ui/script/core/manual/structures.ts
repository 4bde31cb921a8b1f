// Finds shots that have no label such as 镜头: numbered lists, headings of one level, time ranges.
import type { Evidence } from './evidence.ts';
import { hasRows, type ManualCandidate, type ManualLine, type ManualRow, type Rows, rowTitle, unwrap } from './lines.ts';
import { asciiDigits, NUMBER, ordinal, sequential } from './numbers.ts';

/**
 * A number must be followed by the line's end, a separator or emphasis marks, so 1a isn't a list
 * number.
 */
const LIST_NUMBER = new RegExp(`^(?:([①-⑳])|${NUMBER})(?=$|[\\t ：:、.．)）—–-]|\\*\\*|__)`);
/**
 * Tested on the text after the number: the -3 of 1-3 and the :30 of 1:30 show that the number
 * begins a range or a clock time, not a list item.
 */
const RANGE_OR_CLOCK = /^(?:[ \t]*[-–—~～至][ \t]*\d|[：:]\d{2}(?!\d))/;

const EPISODE_TITLE = /^(?:第?[0-9０-９一二三四五六七八九十]+[集章节幕]|(?:chapter|episode)\b)/i;
/**
 * The title must end here or go on with a colon, so 画面： is left out while 画面一转 can still be a shot
 * heading.
 */
const SECTION_TITLE =
  /^(?:分镜(?:脚本|表|设计|列表|方案)?|storyboard|shot list|角色|人物|道具|场景|对白|台词|动作|风格|景别|运镜|画面|时长)[*_]*(?:$|[：:])/i;

const DIGIT = '[0-9０-９]';
/**
 * Either a clock time with one or two colons or a plain number, with an optional fraction.
 * TIME_RANGE needs both this and UNIT twice; their capture groups fix the order in which timeRow
 * unpacks the match.
 */
const TIME = `(?:(?:${DIGIT}{1,2}[:：]){1,2}${DIGIT}{2}|${DIGIT}+)(?:[.．]${DIGIT}+)?`;
const UNIT = '(?:[ \\t]*(秒|seconds?|sec|s))?';
const TIME_RANGE = new RegExp(`^(${TIME})${UNIT}[ \\t]*[-–—~～至][ \\t]*(${TIME})${UNIT}(?=$|[\\t ：:、.．—–-]|\\*\\*|__)`, 'i');

/** Groups the rows that have the same Markdown depth and indentation. */
function byLevel(rows: readonly ManualRow[]): Rows[] {
  // A Map keeps insertion order, so levels come in the order of their first rows, and rows stay in
  // text order. The checks on consecutive numbers depend on that.
  const levels = new Map<string, Rows>();
  for (const row of rows) {
    const key = `${row.depth}:${row.indent}`;
    const level = levels.get(key);
    if (level) level.push(row);
    else levels.set(key, [row]);
  }
  return [...levels.values()];
}

export function numericRows(lines: readonly ManualLine[]): ManualRow[] {
  return lines.flatMap((line): ManualRow[] => {
    const words = unwrap(line);
    const number = words && LIST_NUMBER.exec(words.body);
    if (!words || !number) return [];
    const rest = words.body.slice(number[0].length);
    if (RANGE_OR_CLOCK.test(rest)) return [];
    // The circled digits have consecutive character codes, so ③ gives 2 + 1 = 3. Other numbers go
    // through `ordinal`.
    const n = number[1] ? number[1].charCodeAt(0) - '①'.charCodeAt(0) + 1 : ordinal(number[0]);
    // Takes the text after the number, or `following` when the number ends the line, and removes
    // leading separators.
    const evidenceLead = (rest || words.following).replace(/^[\s：:、.．)）—–*_-]+/, '');
    return [{ kind: 'numbered', title: words.title, bracketed: words.bracketed, n, evidenceLead, ...line }];
  });
}

export function numericCandidates(numbered: readonly ManualRow[], evidence: Evidence): ManualCandidate[] {
  return byLevel(numbered).flatMap((rows): ManualCandidate[] => {
    // A gap or repeat rejects the whole level, but the first number is free: 3, 4, 5 passes.
    if (!sequential(rows)) return [];
    const titled = evidence.hasStoryboardContext(rows[0]);
    const blocks = evidence.blockEvidence(rows);
    // Several rows need camera details in every block. A lone row must also have fields, because a
    // single number proves little.
    const filmed = (rows.length > 1 || blocks[0]?.fields) && blocks.every(block => block.camera);
    if (!titled && !filmed) return [];
    const label = rows[0].depth ? '连续编号分镜 · Markdown 层级' : '连续编号分镜';
    return [{ rows, kind: 'numbered', label, confidence: titled ? '明确分镜标题与连续编号' : '连续编号与逐段镜头信息' }];
  });
}

/** `taken` are the rows that another scanner has already read as headings or numbers. */
export function markdownCandidates(
  lines: readonly ManualLine[],
  taken: readonly ManualRow[],
  evidence: Evidence,
): ManualCandidate[] {
  const takenLines = new Set(taken.map(row => row.index));
  // Bold lines count as headings too. Titles of episodes and of parts such as 道具 are removed
  // before grouping, since one such row without camera details would reject its whole level.
  const headings = lines
    .filter(line => (line.depth > 0 || line.bold) && !takenLines.has(line.index))
    .filter(line => !EPISODE_TITLE.test(line.content) && !SECTION_TITLE.test(line.content))
    .map((line): ManualRow => ({ kind: 'markdown', title: rowTitle(line.raw), ...line }));
  return byLevel(headings)
    .filter(rows => rows.length > 1 && evidence.blockEvidence(rows).every(block => block.camera && block.body))
    .map(rows => ({ rows, kind: 'markdown', label: '分镜标题与逐段镜头信息', confidence: '同级标题、独立段落及镜头信息' }));
}

/**
 * Works from the largest unit down: 1:02:03 becomes (1 × 60 + 2) × 60 + 3 = 3723, and a plain 90
 * stays 90.
 */
const seconds = (time: string): number =>
  asciiDigits(time)
    .split(/[:：]/)
    .reduce((total, part) => total * 60 + Number(part), 0);

/**
 * The two times, in seconds, let timeCandidate check the order of the rows.
 */
type TimeRow = ManualRow & { begin: number; end: number };

function timeRow(line: ManualLine): TimeRow[] {
  const words = unwrap(line);
  const range = words && TIME_RANGE.exec(words.body);
  if (!words || !range) return [];
  const [whole, from = '', fromUnit, to = '', toUnit] = range;
  // A plain "1-2" could also be a scene number.
  if (!fromUnit && !toUnit && !/[:：]/.test(from + to)) return [];
  const evidenceLead = (words.body.slice(whole.length) || words.following).replace(/^[\s：:、.．—–*_-]+/, '');
  return [{ kind: 'time', title: words.title, begin: seconds(from), end: seconds(to), evidenceLead, ...line }];
}

export function timeCandidate(lines: readonly ManualLine[], evidence: Evidence): ManualCandidate | null {
  const rows = lines.flatMap(timeRow);
  // Gaps between ranges are fine, overlaps aren't: 0-3 then 3-6 passes, 0-3 then 2-5 fails. One
  // bad range rejects the whole candidate. An empty list passes this test, so hasRows is checked
  // too.
  const ordered = rows.every((row, index) => row.end > row.begin && row.begin >= (rows[index - 1]?.end ?? 0));
  if (!hasRows(rows) || rows.length < 2 || !ordered) return null;
  // A storyboard context at the first row is enough; without it, every block needs camera details.
  if (!evidence.hasStoryboardContext(rows[0]) && !evidence.blockEvidence(rows).every(block => block.camera)) return null;
  return { rows, kind: 'time', label: '按时间顺序排列的分镜段', confidence: '有序时间段与逐段镜头信息' };
}
