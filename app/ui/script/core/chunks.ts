// Cuts a script into pieces for requests. Unless a fixed size is given, a piece ends after a sentence or before a scene heading,
// outside quotations and brackets. Stored requests contain these pieces, so the characters and patterns below must not change.
import { Failure } from '../../../rules/failure.ts';
import { isFilled, skipSpace, splitsPair } from '../../../rules/text.ts';
import { SHOT_TEXT_LIMIT } from './shot-fields.ts';

export const AI_SPLIT_CHUNK_SIZE = 1800;
/** The longest source of one batch. */
export const BATCH_SOURCE_LIMIT = 200000;
export const PASSAGE_TOO_LONG = '完整对白或句段超过 12000 字，请检查标点、引号或按完整句子调整剧本；不会强行截断对白';
const CONTEXT_LENGTH = 900;

const SENTENCE_RANK = 0;
const SCENE_RANK = 3;
const CLOSERS: Record<string, string> = {
  '“': '”',
  '「': '」',
  '『': '』',
  '‘': '’',
  '（': '）',
  '(': ')',
  '【': '】',
  '[': ']',
};
const MARKS = /["“”「」『』‘’（）()【】[\]。！？!?\n]/g;
const QUOTED_SENTENCE = /[。！？!?…][”」』’"\s]*$/;
const PUNCTUATION = /[。！？!?…，,；;：:]/;
const SCENE_HEADING =
  /[ \t]*(?:第[一二三四五六七八九十百\d]+[场幕集章]|场景[一二三四五六七八九十百\d：:]|\d+[-－]\d|内景|外景|INT\.|EXT\.)/y;

/** An offset at which a piece may end. The higher its rank, the better. */
interface CutPoint {
  end: number;
  rank: number;
}

/** Updates the stack of expected closing marks. Returns whether this mark has closed a quotation. */
function closesQuote(expected: string[], mark: string, escaped: boolean): boolean {
  if (mark === expected.at(-1)) {
    expected.pop();
    return mark === '"' ? !escaped : '”」』’'.includes(mark);
  }
  const closer = mark === '"' && !escaped ? mark : CLOSERS[mark];
  if (closer) expected.push(closer);
  return false;
}

export function scriptCutPoints(text: string): CutPoint[] {
  const points: CutPoint[] = [];
  const add = (offset: number, rank: number) => {
    // White space belongs to the previous piece.
    const end = skipSpace(text, offset);
    const last = points.at(-1);
    if (last?.end === end) last.rank = Math.max(last.rank, rank);
    else points.push({ end, rank });
  };
  const expected: string[] = [];
  for (const { 0: mark, index } of text.matchAll(MARKS)) {
    const closed = closesQuote(expected, mark, text[index - 1] === '\\');
    if (expected.length) continue;
    if (mark === '\n') {
      SCENE_HEADING.lastIndex = index + 1;
      if (SCENE_HEADING.test(text)) add(index + 1, SCENE_RANK);
      continue;
    }
    const endsSentence =
      '。！？!?'.includes(mark) || (closed && QUOTED_SENTENCE.test(text.slice(Math.max(0, index - 12), index)));
    if (endsSentence && !PUNCTUATION.test(text.charAt(index + 1))) add(index + 1, SENTENCE_RANK);
  }
  add(text.length, SCENE_RANK);
  return points;
}

function checkSource(text: string): void {
  if (!isFilled(text, BATCH_SOURCE_LIMIT)) throw new Failure('请导入不超过 20 万字的剧本');
}

export function chunkOnSourceBoundaries(text: string, target: number): string[] {
  checkSource(text);
  // Don't cut at a scene heading that follows leading blank lines: the first piece would be blank.
  const firstWord = skipSpace(text, 0);
  const points = scriptCutPoints(text).filter(point => point.end > firstWord);
  const pieces: string[] = [];
  for (let start = 0, nearest = 0; start < text.length; ) {
    // The text's end is a cut point, so there is always a nearest one.
    let { end, rank } = points[nearest++]!;
    for (let at = nearest; at < points.length; at++) {
      const point = points[at]!;
      if (point.end - start > target) break;
      if (end - start >= target / 2 && point.rank < rank) continue;
      ({ end, rank } = point);
      nearest = at + 1;
    }
    if (end - start > SHOT_TEXT_LIMIT) throw new Failure(PASSAGE_TOO_LONG);
    pieces.push(text.slice(start, end));
    start = end;
  }
  return pieces;
}

/** Cuts after about `size` characters, even inside a sentence, as older versions of the program did. */
function fixedSizeChunks(text: string, size: number): string[] {
  checkSource(text);
  if (!Number.isInteger(size) || size < 2 || size > SHOT_TEXT_LIMIT) throw new Failure('分批字数无效');
  const pieces: string[] = [];
  for (let start = 0; start < text.length; ) {
    let length = size;
    if (start + size < text.length) {
      const lineFeed = text.slice(start, start + size + 1).lastIndexOf('\n');
      if (lineFeed > size / 2) length = lineFeed + 1;
      else if (splitsPair(text, start + size)) length--;
    }
    pieces.push(text.slice(start, start + length));
    start += length;
  }
  return pieces;
}

/** Cuts a script for the extraction of assets. */
export const scriptChunks = (text: string, size?: number): string[] =>
  size === undefined ? chunkOnSourceBoundaries(text, AI_SPLIT_CHUNK_SIZE) : fixedSizeChunks(text, size);

/** Cuts a script for a storyboard. */
export const promptScriptChunks = (text: string): string[] => chunkOnSourceBoundaries(text, AI_SPLIT_CHUNK_SIZE);

/** Returns sentences before and after one piece. The model reads them for continuity, but makes no shots of them. */
export function storyboardBatchContext(jobs: readonly { text: string }[], index: number): string {
  const before = jobs[index - 1]?.text ?? '';
  const after = jobs[index + 1]?.text ?? '';
  const tailStart =
    before.length <= CONTEXT_LENGTH ? 0 : scriptCutPoints(before).find(point => point.end >= before.length - CONTEXT_LENGTH)?.end;
  const tail = before.slice(tailStart);
  const head = after.slice(0, scriptCutPoints(after).findLast(point => point.end <= CONTEXT_LENGTH)?.end ?? 0);
  return [tail.trim() && `前文（仅供衔接，不生成镜头）：\n${tail}`, head.trim() && `后文（仅供衔接，不生成镜头）：\n${head}`]
    .filter(Boolean)
    .join('\n\n');
}
