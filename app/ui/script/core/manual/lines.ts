// Divides a text into the lines that the scanners of headings, numbers, times and tables read.
import { cut, lines } from '../../../../rules/text.ts';

export interface ManualLine {
  /** Its place in the list that `linesOf` returns. */
  index: number;
  /** The offset of its first character, indentation included. */
  start: number;
  raw: string;
  /** The rest of `raw` after the indentation, Markdown marks, bullet and bold mark. */
  content: string;
  /** The number of Markdown heading marks. */
  depth: number;
  bold: '**' | '__' | '';
  indent: number;
  fenced: boolean;
}

export type HeadingType = '视频' | '片段' | '分段' | '分镜' | '段落' | '段' | '镜头' | '场景' | '分集' | '章节' | '幕';
type RowKind = 'explicit' | 'numbered' | 'markdown' | 'time' | 'table';

/** A line at which a shot may begin. When creating one, spread the line last: adding fields after a spread is 20 times slower. */
export interface ManualRow extends ManualLine {
  title: string;
  kind: RowKind;
  type?: HeadingType;
  bracketed?: boolean;
  n?: number;
  /** What follows the number or the time range on the same line. */
  evidenceLead?: string;
  /** Seconds. */
  begin?: number;
  end?: number;
}

/** At least one row. */
export type Rows<Row = ManualRow> = [Row, ...Row[]];

export const hasRows = <Row>(rows: Row[]): rows is Rows<Row> => rows.length > 0;

/** One way to read the text as shots. Label and confidence are shown to the user. */
export interface ManualCandidate {
  rows: Rows;
  label: string;
  confidence: string;
  kind: RowKind;
  /** For tables: the header's cells, and whether there is a scene heading directly above the header. */
  columns?: string;
  scene?: boolean;
}

const CLOSERS: Record<string, string> = {
  '[': ']',
  '【': '】',
  '（': '）',
  '(': ')',
  '［': '］',
  '〔': '〕',
  '「': '」',
  '『': '』',
};
const MAX_BRACKETED_LENGTH = 160;
const FENCE = /^[ \t]*(?:```|~~~)/;
const MARKDOWN_MARK = /^(#{1,6})[ \t]*/;
const HEADING_BULLET = /^[-*+]\s+(?=(?:\*\*|__)?(?:[【[(「『]|(?:镜头|分镜|shot|video)\b))/i;

export const rowTitle = (text: string): string => cut(text.trim(), 120);

/** The lines that hold more than white space, without those that open or close a fenced block. */
export function linesOf(text: string): ManualLine[] {
  const found: ManualLine[] = [];
  let fenced = false;
  for (const { start, text: raw } of lines(text)) {
    if (FENCE.test(raw)) {
      fenced = !fenced;
      continue;
    }
    let content = raw.trimStart();
    if (!content) continue;
    const indent = raw.length - content.length;
    const mark = MARKDOWN_MARK.exec(content);
    content = content.slice(mark?.[0].length ?? 0).replace(HEADING_BULLET, '');
    const bold = content.startsWith('**') ? '**' : content.startsWith('__') ? '__' : '';
    content = content.slice(bold.length);
    found.push({ index: found.length, start, raw, content, depth: mark?.[1]?.length ?? 0, bold, indent, fenced });
  }
  return found;
}

interface Unwrapped {
  body: string;
  /** The rest of the line after the closing bracket. */
  following: string;
  bracketed: boolean;
  title: string;
}

/** Takes the text of a line out of its brackets, if it has any. Returns null if the bracket isn't closed soon. */
export function unwrap({ raw, content }: ManualLine): Unwrapped | null {
  const closer = CLOSERS[content.charAt(0)];
  if (!closer) return { body: content, following: '', bracketed: false, title: rowTitle(raw) };
  const end = content.indexOf(closer, 1);
  if (end < 0 || end > MAX_BRACKETED_LENGTH) return null;
  const following = content.slice(end + 1);
  const title = rowTitle(raw.slice(0, raw.length - following.length));
  return { body: content.slice(1, end), following, bracketed: true, title };
}
