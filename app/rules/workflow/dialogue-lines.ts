// No screen uses this module. Only tests and other unused modules import it.
import { objectOf } from '../records.ts';
import { isFilled } from '../text.ts';

export interface DialogueLine {
  text: string;
  /** Seconds. */
  start: number;
  end: number;
  character: string;
  /** The recording, and the words that it was made for. */
  audio?: { duration: number; text: string };
}

const MAX_LINES = 500;
const LONGEST_TEXT = 2000;
const MAX_OVERRUN_SECONDS = 0.03;
const ROUNDING = 1e-9;

function problemsOf(line: Partial<DialogueLine>, earlier: Partial<DialogueLine>[]): string[] {
  const { text, start = Number.NaN, end = Number.NaN, audio } = line;
  const problems: string[] = [];
  if (!isFilled(text, LONGEST_TEXT)) problems.push('没有台词');
  if (!Number.isFinite(start) || !Number.isFinite(end) || start < 0 || end <= start) problems.push('起止时间无效');
  if (audio) {
    const excess = audio.duration - (end - start);
    if (!Number.isFinite(audio.duration) || audio.duration <= 0) problems.push('音频时长无效');
    if (excess > MAX_OVERRUN_SECONDS + ROUNDING) problems.push(`音频超出对白区间 ${excess.toFixed(2)} 秒`);
    if (audio.text !== text) problems.push('台词已改，请重新配音或导入对应音频');
  }
  const overlaps = (other: Partial<DialogueLine>) => start < Number(other.end) && end > Number(other.start);
  if (earlier.some(other => other.character === line.character && overlaps(other))) problems.push('与同人物的其他对白重叠');
  return problems;
}

/** Returns all problems of an episode's lines. If the list is empty, the lines can be used. */
export function validateDialogue(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > MAX_LINES) return ['每集最多 500 句对白，请分集制作'];
  const lines: Partial<DialogueLine>[] = value.map(objectOf);
  return lines.flatMap((line, at) => problemsOf(line, lines.slice(0, at)).map(problem => `第 ${at + 1} 句${problem}`));
}
