// Finds headings with a label and a number: 镜头1, 【视频 3】, 第二集, Shot no. 4.
import {
  type HeadingType,
  hasRows,
  linesOf,
  type ManualCandidate,
  type ManualLine,
  type ManualRow,
  type Rows,
  rowTitle,
  unwrap,
} from './lines.ts';
import { increasing, NUMBER, ordinal } from './numbers.ts';

/** A video segment, which may hold several shots. */
export const SEGMENT_TYPES: readonly HeadingType[] = ['视频', '片段', '分段'];
export const SHOT_TYPES: readonly HeadingType[] = ['分镜', '镜头'];
export const EPISODE_TYPES: readonly HeadingType[] = ['分集', '章节', '幕'];
const PRIORITY: readonly HeadingType[] = [...SEGMENT_TYPES, '分镜', '段落', '段', '镜头', '场景', ...EPISODE_TYPES];

/** Words before a number. */
const LABELS: Record<string, HeadingType> = {
  视频: '视频',
  video: '视频',
  片段: '片段',
  clip: '片段',
  分段: '分段',
  segment: '分段',
  sequence: '分段',
  分镜: '分镜',
  分镜头: '分镜',
  storyboard: '分镜',
  镜头: '镜头',
  镜号: '镜头',
  镜次: '镜头',
  shot: '镜头',
  sh: '镜头',
  画面: '镜头',
  场景: '场景',
  场次: '场景',
  scene: '场景',
  段落: '段落',
  段: '段',
};

/** Words after 第 and a number, in the order in which they are tried. */
const LABELS_AFTER_NUMBER: Record<string, HeadingType> = {
  视频: '视频',
  片段: '片段',
  分段: '分段',
  分镜: '分镜',
  镜头: '镜头',
  集: '分集',
  章: '章节',
  幕: '幕',
  场: '场景',
  镜: '镜头',
  段: '段落',
};

/** A pattern for any label, the longer ones first. */
export const LABEL = Object.keys(LABELS)
  .sort((a, b) => b.length - a.length)
  .join('|');

// Don't put two optional runs of spaces next to each other: matching a line with many spaces would become very slow.
const LABEL_FIRST = new RegExp(`^(${LABEL})[ \\t]*(?:(?:no\\.?|number|#|编号)[ \\t]*)?(?:[：:][ \\t]*)?(${NUMBER})`, 'i');
const NUMBER_FIRST = new RegExp(`^第[ \\t]*(${NUMBER})[ \\t]*(${Object.keys(LABELS_AFTER_NUMBER).join('|')})`);
const AFTER_HEADING = /^(?:$|[\t \u3000：:；;、.．—–|｜（(-]|\*\*|__)/;

/** Words that begin with 集 or 幕 and never contain a title. 第3集团军 is an army, but 第3集团圆 is episode 3, titled 团圆. */
const ORDINARY_WORD = /^(?:集(?:团军|合点|中营|装箱|成电路|训[队营]|散地|结[地点])|幕僚)/;

/** More such words, but some titles begin in the same way. The line is ordinary text only if it ends with a full stop. */
const AMBIGUOUS_WORD = /^(?:集(?:团|合|体|市|中|装箱|成电路|训[队营]|散[地中]|结[地点号])|章(?:程|节)|幕(?:后|僚|布|墙|宾))/;

export const isOfType = (row: { type?: HeadingType }, types: readonly HeadingType[]): boolean =>
  row.type !== undefined && types.includes(row.type);

interface Heading {
  type: HeadingType;
  number: string;
  length: number;
}

function headingOf(body: string): Heading | null {
  const labelled = LABEL_FIRST.exec(body);
  if (labelled) return { type: LABELS[labelled[1]!.toLowerCase()]!, number: labelled[2]!, length: labelled[0].length };
  const counted = NUMBER_FIRST.exec(body);
  return counted && { type: LABELS_AFTER_NUMBER[counted[2]!]!, number: counted[1]!, length: counted[0].length };
}

/** Whether an episode's title follows its number directly, as in 第3集重逢, and not the rest of an ordinary sentence. */
function titleFollowsDirectly({ raw, content }: ManualLine, body: string, heading: Heading): boolean {
  if (!isOfType(heading, EPISODE_TYPES)) return false;
  const fromType = body.slice(heading.length - 1);
  const isSpeech = /^[「『]/.test(content) && /[。！？…]$/.test(body);
  const isProse = ORDINARY_WORD.test(fromType) || (AMBIGUOUS_WORD.test(fromType) && /。[”’"'」』]*\s*$/.test(raw));
  return !isSpeech && !isProse;
}

export function scanExplicit(lines: readonly ManualLine[]): ManualRow[] {
  const rows: ManualRow[] = [];
  for (const line of lines) {
    const words = unwrap(line);
    const heading = words && headingOf(words.body);
    if (!words || !heading) continue;
    if (!AFTER_HEADING.test(words.body.slice(heading.length)) && !titleFollowsDirectly(line, words.body, heading)) continue;
    const headingEnd = line.raw.length - line.content.length + heading.length;
    const title = words.bracketed ? words.title : rowTitle(line.raw.slice(0, headingEnd));
    rows.push({ kind: 'explicit', title, type: heading.type, bracketed: words.bracketed, n: ordinal(heading.number), ...line });
  }
  return rows;
}

/** Every explicit heading of the text, of any type. */
export const scanManualHeadings = (text: string): ManualRow[] => scanExplicit(linesOf(text));

/** The outermost Markdown headings, if there are deeper headings below them. */
function markdownLayer(rows: readonly ManualRow[]): Rows | null {
  const shots = rows.filter(row => row.type !== '场景' && !isOfType(row, EPISODE_TYPES));
  const depth = shots[0]?.depth;
  if (!depth || shots.some(row => row.depth < depth)) return null;
  const outer = shots.filter(row => row.depth === depth);
  return hasRows(outer) && outer.length < shots.length ? outer : null;
}

/** Combines headings with equivalent labels into one layer if their numbers increase throughout. */
function mixedLayer(rows: readonly ManualRow[]): ManualRow[] {
  const outer = rows.filter(row => isOfType(row, SEGMENT_TYPES));
  const layer = outer.length ? outer : rows.filter(row => isOfType(row, SHOT_TYPES));
  const depth = layer[0]?.depth ?? 0;
  const nested = depth > 0 && layer.some(row => row.depth > depth);
  return increasing(layer) && !nested ? layer : [];
}

export function explicitCandidate(headings: readonly ManualRow[]): ManualCandidate | null {
  const ofType = PRIORITY.map(type => headings.filter(row => row.type === type)).find(hasRows);
  if (!ofType) return null;
  const layer = markdownLayer(headings);
  if (layer) return { rows: layer, kind: 'explicit', label: 'Markdown 外层分镜标题', confidence: '明确标题层级，保留内部镜头' };

  const mixed = mixedLayer(headings);
  const rows = hasRows(mixed) && mixed.length > ofType.length ? mixed : ofType;
  const label = [
    rows === mixed ? '混合分镜标题' : ofType[0].type,
    '编号',
    rows.some(row => row.bracketed) ? '（含括号标记）' : '',
    rows.some(row => row.depth > 0) ? ' · 支持 Markdown 标题' : '',
  ].join('');
  return { rows, kind: 'explicit', label, confidence: '明确分镜编号与外层结构' };
}
