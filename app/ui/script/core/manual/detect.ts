// Finds the shot structure that a text already has. Dialogue and line breaks are never boundaries. Unclear tables and unclear
// boundaries lead to an error, not to a guess.
import { Failure } from '../../../../rules/failure.ts';
import { type Evidence, evidenceOf } from './evidence.ts';
import { EPISODE_TYPES, explicitCandidate, isOfType, SEGMENT_TYPES, SHOT_TYPES, scanExplicit } from './headings.ts';
import { linesOf, type ManualCandidate, type ManualLine, type ManualRow, type Rows } from './lines.ts';
import { increasing } from './numbers.ts';
import { markdownCandidates, numericCandidates, numericRows, timeCandidate } from './structures.ts';
import { tableCandidates } from './tables.ts';

const ALLOWED_HEADINGS = {
  auto: (row: ManualRow) => !isOfType(row, EPISODE_TYPES),
  bracketed: (row: ManualRow) => row.bracketed && (isOfType(row, SEGMENT_TYPES) || isOfType(row, SHOT_TYPES)),
  headings: (row: ManualRow) => !row.bracketed && !isOfType(row, EPISODE_TYPES),
  episodes: (row: ManualRow) => isOfType(row, EPISODE_TYPES),
};

type DetectedPattern = keyof typeof ALLOWED_HEADINGS;

interface ManualDetection extends ManualCandidate {
  /** Explicit headings at which the text is not cut. */
  ignored: number;
}

const hasSegments = (choice: ManualCandidate | null): boolean => Boolean(choice?.rows.some(row => isOfType(row, SEGMENT_TYPES)));

/** Combines shot headings with plain numbers on the same level, as in 镜头1, 2., 镜头3. */
function withBareNumbers(choice: ManualCandidate, numbered: readonly ManualRow[], evidence: Evidence): ManualCandidate {
  const [first] = choice.rows;
  const siblings = numbered.filter(row => row.depth === first.depth && row.indent === first.indent);
  if (!siblings.length || !choice.rows.every(row => isOfType(row, SHOT_TYPES))) return choice;
  const rows: Rows = [...choice.rows, ...siblings];
  rows.sort((a, b) => a.start - b.start);
  const blocks = evidence.blockEvidence(rows);
  const filmed = rows.every((row, index) => row.kind === 'explicit' || blocks[index]?.camera);
  if (!increasing(rows) || !(filmed || evidence.hasStoryboardContext(rows[0]))) return choice;
  return { rows, kind: 'explicit', label: '混合分镜标题与数字编号', confidence: '同层递增编号与逐段镜头信息' };
}

function everySpanHolds(spans: readonly ManualRow[], inner: readonly ManualRow[]): boolean {
  let next = 0;
  return spans.every((span, index) => {
    while ((inner[next]?.start ?? Infinity) < span.start) next++;
    return (inner[next]?.start ?? Infinity) < (spans[index + 1]?.start ?? Infinity);
  });
}

/** Returns a test that tells whether a candidate is an outer layer around the headings in `inner`. */
function structurallyOwns(inner: Rows): (candidate: ManualCandidate) => boolean {
  // The smallest indentation of the inner headings, by the candidate's depth. Headings deeper than the candidate are inside it
  // anyway, so they don't count. Except for time ranges, all rows of a candidate have the same depth and indentation, so the
  // first row is enough.
  const leastIndent = Array.from({ length: 7 }, (_, depth) =>
    inner.reduce((least, row) => (depth > 0 && row.depth > depth ? least : Math.min(least, row.indent)), Infinity),
  );
  return ({ rows, kind }) => {
    if (rows.length < 2 || rows[0].start > inner[0].start) return false;
    return kind === 'time' ? everySpanHolds(rows, inner) : rows[0].indent < leastIndent[rows[0].depth]!;
  };
}

function firstStructure(candidates: readonly ManualCandidate[]): ManualCandidate | null {
  const [first, ...others] = candidates.toSorted(
    (a, b) => a.rows[0].start - b.rows[0].start || a.rows[0].depth - b.rows[0].depth,
  );
  if (!first) return null;
  // A second structure of the same kind would silently end up inside the first one's last shot.
  const lastStart = first.rows.at(-1)!.start;
  if (others.some(other => other.kind === first.kind && other.rows[0].start > lastStart))
    throw new Failure('检测到多个独立分镜结构，边界不够明确。请统一标题层级或使用自定义切分；原文未改动。');
  return first;
}

function detectStructure(
  text: string,
  lines: readonly ManualLine[],
  headings: readonly ManualRow[],
  explicit: ManualCandidate | null,
): ManualCandidate | null {
  if (hasSegments(explicit)) return explicit;
  const tables = tableCandidates(lines, headings);
  if (tables.ambiguous)
    throw new Failure('检测到分镜表格，但列数、换行或编号存在歧义。请修正表格，或使用自定义切分；原文未改动。');

  const evidence = evidenceOf(text, lines);
  const numbered = numericRows(lines);
  const timed = timeCandidate(lines, evidence);
  const layers = [
    ...numericCandidates(numbered, evidence),
    ...markdownCandidates(lines, [...headings, ...numbered], evidence),
    ...(timed ? [timed] : []),
  ];
  const candidates = [...tables.candidates, ...layers];
  if (!explicit) return firstStructure(candidates);

  const inner = withBareNumbers(explicit, numbered, evidence);
  const choice = layers.find(structurallyOwns(inner.rows)) ?? inner;
  // Scenes are boundaries only where nothing finer is found.
  return candidates.length && choice.rows.every(row => row.type === '场景') ? firstStructure(candidates) : choice;
}

export function detectManualPattern(text: string, pattern: DetectedPattern = 'auto'): ManualDetection {
  if (!Object.hasOwn(ALLOWED_HEADINGS, pattern)) throw new Failure('请选择有效的切分方式');
  const lines = linesOf(text);
  const headings = scanExplicit(lines);
  const explicit = explicitCandidate(headings.filter(ALLOWED_HEADINGS[pattern]));
  const choice = pattern === 'auto' ? detectStructure(text, lines, headings, explicit) : explicit;
  if (!choice)
    throw new Failure(
      pattern === 'auto'
        ? '未检测到分镜编号或可靠的分镜结构。台词、动作和换行不代表一个镜头，未自动拆分。请补充分镜标题、镜头字段，或选择自定义切分指定切分位置。'
        : '未发现匹配的分镜编号标题，请更换规则或使用自动检测。',
    );
  const starts = new Set(choice.rows.map(row => row.start));
  return { ...choice, ignored: headings.filter(row => !starts.has(row.start)).length };
}
