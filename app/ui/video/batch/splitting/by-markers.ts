// Splits a prompt document at a pair of markers that the user has typed. Any text outside the markers stops the split, so that no
// part of a prompt is lost. Blank lines and divider lines don't count as text.
import { Failure } from '../../../../rules/failure.ts';
import { cut } from '../../../../rules/text.ts';
import { LONGEST_TITLE, normalizeDocument, type SplitResult, type SplitShot } from './document.ts';

export type MarkerPosition = 'line' | 'anywhere';

interface Found {
  at: number;
  /** Where the shot begins, if this is a start marker. */
  boundary: number;
}

const LONGEST_PREVIEW = 80;
/** The position of the first text that isn't in a blank or divider line; -1 if there is none. */
const firstTextPosition = (text: string) =>
  text.replace(/^[ \t]*[-*_]{3,}[ \t]*$/gm, line => ' '.repeat(line.length)).search(/\S/);

class MarkedDocument {
  constructor(
    private readonly text: string,
    private readonly start: string,
    private readonly end: string,
    private readonly anywhere: boolean,
  ) {}

  private lineStart = (at: number) => (at ? this.text.lastIndexOf('\n', at - 1) + 1 : 0);
  private lineNumber = (at: number) => this.text.slice(0, at).split('\n').length;
  private lineEnd(at: number): number {
    const lineFeed = this.text.indexOf('\n', at);
    return lineFeed < 0 ? this.text.length : lineFeed;
  }

  private find(marker: string, from: number): Found | undefined {
    for (let at = this.text.indexOf(marker, from); at >= 0; at = this.text.indexOf(marker, at + marker.length)) {
      if (this.anywhere) return { at, boundary: at };
      const lineStart = this.lineStart(at);
      const before = this.text.slice(lineStart, at).trim();
      if (!before) return { at, boundary: lineStart };
      // In copied text, one shot's end and the next one's start may be on the same line.
      const followsEnd = before.startsWith(this.end) && /^[\s。.!！?？:：;；]*$/.test(before.slice(this.end.length));
      if (marker === this.start && followsEnd) return { at, boundary: at };
    }
    return undefined;
  }

  private unmatchedEnd(at: number): Failure {
    const line = this.text.slice(this.lineStart(at), this.lineEnd(at)).trim();
    const preview = line.length > LONGEST_PREVIEW ? `${cut(line, LONGEST_PREVIEW)}…` : line;
    const extra = this.anywhere ? '' : '，且标记前没有其他文字';
    return new Failure(
      [
        `没有完成切分：第 ${this.lineNumber(at)} 行识别到了“${this.end}”，但这一段没有找到对应的“${this.start}”。`,
        `该行内容：${preview}`,
        `请检查这一段的开头是否与开始标记一致${extra}；如果这行只是正文，请换用更完整的结束标记。原提示词和已有分镜已保留。`,
      ].join('\n'),
    );
  }

  /** The shot that a start marker opens, and where it stops. */
  private shotAt(opening: Found, number: number): { shot: SplitShot; stop: number } {
    const body = opening.at + this.start.length;
    const closing = this.find(this.end, body);
    const next = this.find(this.start, body);
    if (!closing || (next && next.at < closing.at)) {
      throw new Failure(`第 ${number} 段（第 ${this.lineNumber(opening.at)} 行）缺少结束标记“${this.end}”`);
    }
    if (!this.text.slice(body, closing.at).trim()) throw new Failure(`第 ${number} 段首尾标记之间没有正文`);
    const lineEnd = this.lineEnd(closing.at);
    const isJoined = next && next.at > closing.at && next.at < lineEnd;
    const stop = this.anywhere ? closing.at + this.end.length : isJoined ? next.boundary : lineEnd;
    const title = cut(this.text.slice(opening.at, Math.min(stop, this.lineEnd(opening.at))), LONGEST_TITLE);
    return { shot: { title, text: this.text.slice(opening.boundary, stop).trim() }, stop };
  }

  shots(): SplitShot[] {
    const shots: SplitShot[] = [];
    for (let cursor = 0; cursor < this.text.length; ) {
      const opening = this.find(this.start, cursor);
      const closing = this.find(this.end, cursor);
      if (closing && (!opening || closing.at < opening.at)) throw this.unmatchedEnd(closing.at);
      const outside = firstTextPosition(this.text.slice(cursor, opening?.boundary));
      if (outside >= 0) {
        throw new Failure(
          opening || shots.length
            ? `第 ${this.lineNumber(cursor + outside)} 行起有正文不在首尾标记内，请补齐标记，避免漏掉内容`
            : `没有找到开始标记“${this.start}”，请检查文字和匹配位置`,
        );
      }
      if (!opening) break;
      const { shot, stop } = this.shotAt(opening, shots.length + 1);
      shots.push(shot);
      cursor = stop;
    }
    return shots;
  }
}

export function manualBatchPrompts(
  input: string,
  startMarker: string,
  endMarker: string,
  options: { position?: MarkerPosition } = {},
): SplitResult {
  const document = normalizeDocument(input);
  const [start, end] = [startMarker.trim(), endMarker.trim()];
  if (!document) throw new Failure('请先上传或粘贴提示词');
  if (!start || !end) throw new Failure('请填写开始标记和结束标记');
  if (start === end) throw new Failure('开始标记和结束标记不能相同');
  if (/[\r\n]/.test(start + end)) throw new Failure('首尾标记请各填写一行文字');
  const shots = new MarkedDocument(document, start, end, options.position === 'anywhere').shots();
  if (!shots.length) throw new Failure('未找到完整的首尾标记，请检查填写的文字');
  return { shots, note: `按“${start}”到“${end}”切分为 ${shots.length} 个完整分镜，首尾标记与段内内容均已保留。` };
}
