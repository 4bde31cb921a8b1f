// Cuts a script at one level of its numbered headings. Unlike the studio's own splits it trims what it returns.
// No screen uses this module. Only tests and other unused modules import it.
import { Failure } from '../../../../rules/failure.ts';
import { lineFeeds, lines, slicesAt } from '../../../../rules/text.ts';
import { quotationTracker } from '../quotations.ts';
import type { ShotSlice } from '../types.ts';
import { rowTitle } from './lines.ts';

/**
 * The class holds no full-width digits, so a line must pass through NFKC in sectionHeadings before
 * these patterns can match １２.
 */
const NUMBER = '[0-9一二三四五六七八九十百千万零〇两]+';
const counted = (words: string) => `第\\s*${NUMBER}\\s*[${words}]`;
/**
 * Accepts an optional 第 and one optional opening bracket before the number. The closing bracket
 * isn't consumed here: the lookahead in `heading` accepts it, so 镜头（3） matches.
 */
const labelled = (labels: string) => `(?:${labels})\\s*(?:第\\s*)?(?:[（(【[]\\s*)?${NUMBER}`;
/**
 * Anchors the forms to the start of the line and requires the line's end or a separator after
 * them. 第3集：重逢 is a heading, but 第3集重逢 isn't, because 重 follows 集 directly.
 */
const heading = (...forms: string[]) => new RegExp(`^(?:${forms.join('|')})(?=$|[\\s:：、.。/／—)）\\]】-])`, 'i');

/** Outermost first. */
const LEVELS = [
  { id: 'chapter', label: '章节 / 集', rank: 0, pattern: heading(counted('集章部')) },
  { id: 'section', label: '大段', rank: 1, pattern: heading(labelled('分段|片段|段落|段')) },
  { id: 'scene', label: '场景', rank: 2, pattern: heading(counted('场幕'), labelled('场景|场次|SCENE|SC')) },
  { id: 'shot', label: '单镜头', rank: 3, pattern: heading(labelled('镜头|分镜|SHOT')) },
] as const;

type SectionLevel = (typeof LEVELS)[number]['id'];

interface ScriptSections {
  shots: ShotSlice[];
  /** The levels that occur. */
  candidates: { id: SectionLevel; label: string; count: number }[];
  selected: SectionLevel;
  label: string;
  /** Whether there is text before the first heading of the chosen level. */
  preamble: boolean;
}

function sectionHeadings(text: string) {
  const quotations = quotationTracker('“”「」『』');
  return lines(text).flatMap(line => {
    // The tracker must see each line once and in order, so this call comes before the other
    // checks. A line that starts inside an open quotation is skipped even if it looks like a
    // heading.
    if (quotations.openBefore(line.text)) return [];
    // Strips the decoration that would stop an anchored pattern: 【场景２】 乙 becomes 场景2】 乙, and 】
    // then counts as the separator. The title is still taken from the raw line.
    const words = line.text
      .trim()
      .normalize('NFKC')
      .replace(/^#{1,6}\s+/, '')
      .replace(/^\*\*(.*)\*\*$/, '$1')
      .replace(/^[【[]/, '');
    const level = LEVELS.find(({ pattern }) => pattern.test(words));
    return level ? [{ level, start: line.start, title: rowTitle(line.text) }] : [];
  });
}

export function detectScriptSections(source: string, requested: SectionLevel | 'auto' = 'auto'): ScriptSections {
  // The heading offsets, the cuts and the test for a preamble all refer to this trimmed text, not
  // to `source`.
  const text = lineFeeds(source).trim();
  if (!text) throw new Failure('请导入非空剧本');
  const headings = sectionHeadings(text);
  // The spread makes new objects, so later code compares `rank` and `id` instead of object
  // identity.
  const found = LEVELS.map(level => ({ ...level, count: headings.filter(row => row.level === level).length })).filter(
    level => level.count > 0,
  );
  // Automatic choice takes the outermost level with at least two headings, else the outermost one
  // that occurs. One 集, one 段落 and two 场景 give `scene`.
  const chosen =
    requested === 'auto' ? (found.find(level => level.count > 1) ?? found[0]) : found.find(level => level.id === requested);
  if (!chosen)
    throw new Failure(
      requested === 'auto'
        ? '未识别到带编号的分段、镜头或场景标题，请选择自定义标记、分隔符或 AI 切镜。'
        : '未识别到所选层级的标题，请换一个切分层级。',
    );

  // An outer heading introduces the section that follows it.
  const sections: { opens: number; start: number; title: string }[] = [];
  // Remembers the earliest outer heading since the last chosen one, so 第2集 followed by 段落1 and 场景3
  // moves as a whole into the section of 场景3. Inner headings change nothing. An outer heading with
  // no chosen heading after it stays in the last section.
  let outerStart: number | undefined;
  for (const { level, start, title } of headings) {
    if (level.rank < chosen.rank) outerStart ??= start;
    if (level.rank !== chosen.rank) continue;
    sections.push({ opens: outerStart ?? start, start, title });
    outerStart = undefined;
  }
  // The first section gets no cut, so text before it stays in the first shot and the slices keep
  // the same indexes as `sections`.
  const cuts = sections.slice(1).map(section => section.opens);
  return {
    shots: slicesAt(text, cuts).map((slice, index) => ({ title: sections[index]!.title, text: slice.trim() })),
    candidates: found.map(({ id, label, count }) => ({ id, label, count })),
    selected: chosen.id,
    label: chosen.label,
    preamble: sections[0]!.start > 0,
  };
}
