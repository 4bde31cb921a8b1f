// Splits a prompt document by its own structure: a JSON list, headings, or divider lines.
import { Failure } from '../../../../rules/failure.ts';
import { objectOf } from '../../../../rules/records.ts';
import {
  HEADING_NUMBER,
  HEADING_START,
  MAX_CHARACTERS,
  normalizeDocument,
  type SplitResult,
  type SplitShot,
} from './document.ts';

/**
 * One of three groups catches the level word: `[分镜1] 甲` fills the first, `## 第二段` the second with
 * `段`, `Shot 3` the third. The final `.*` takes the rest of the line, which becomes the title.
 */
const HEADING = new RegExp(
  `${HEADING_START}(?:(分镜|镜头|片段|分段|段落|场次)[ \\t]*(?:第[ \\t]*)?${HEADING_NUMBER}|第[ \\t]*${HEADING_NUMBER}[ \\t]*([镜段场])|(SHOT|SCENE|SEGMENT)[ \\t]*\\d+).*`,
  'gim',
);
/** The first of these levels that occurs in a document cuts it into shots. Headings of other levels stay inside the shots. */
const LEVELS = [['片段', '分段', '段落', 'SEGMENT', '段'], ['分镜'], ['镜头', 'SHOT', '镜'], ['场次', 'SCENE', '场']];

/**
 * Undefined means "not JSON". A document that begins with `[分镜1]` passes the first test, fails to
 * parse, and so goes on to the headings.
 */
function parsedJson(document: string): unknown {
  if (!/^[[{]/.test(document)) return undefined;
  try {
    return JSON.parse(document);
  } catch {
    return undefined;
  }
}

/**
 * One item without text refuses the whole list, so no shot gets lost unnoticed. Texts are not
 * trimmed.
 */
function shotsOfJson(value: unknown): SplitShot[] {
  const list = Array.isArray(value) ? value : objectOf(value).shots || objectOf(value).segments;
  if (!Array.isArray(list)) throw new Failure('JSON 请使用数组，或包含 shots / segments 数组');
  return list.map((item: unknown, index) => {
    const fields = objectOf(item);
    const text = typeof item === 'string' ? item : fields.prompt || fields.text || fields.sourceText;
    if (typeof text !== 'string' || !text.trim()) throw new Failure('JSON 中有分镜缺少 prompt / text 正文，请补全后导入');
    return { title: String(fields.title || fields.name || `分镜 ${index + 1}`), text };
  });
}

function splitAtHeadings(document: string): SplitResult | undefined {
  const headings = [...document.matchAll(HEADING)].map(match => {
    // The pattern ignores case, but `LEVELS` has capitals only.
    const word = (match[1] ?? match[2] ?? match[3] ?? '').toUpperCase();
    return { start: match.index, line: match[0], level: LEVELS.findIndex(words => words.includes(word)) };
  });
  // The order of `LEVELS` decides, not the order in the document. With `片段1, 镜头1, 镜头2, 第二段, 镜头1`
  // the levels are 0, 2, 2, 0, 2, so level 0 makes two cuts.
  const level = LEVELS.findIndex((_, one) => headings.some(heading => heading.level === one));
  if (level < 0) return undefined;
  const cuts = headings.filter(heading => heading.level === level);
  const preamble = document.slice(0, cuts[0]?.start).trim();
  const shots = cuts.map(({ start, line }, index) => {
    // After the last cut there is no next start, and `slice` runs to the end of the document.
    const text = document.slice(start, cuts[index + 1]?.start).trim();
    return { title: line.trim().replace(/^#+\s*/, ''), text: preamble ? `${preamble}\n\n${text}` : text };
  });
  const kept = preamble ? '首个分镜之前的公共说明已保留在每个分镜中。' : '';
  const whole =
    level === 0
      ? `已按 ${shots.length} 个完整分段识别，内部镜头描述保留在所属段内。`
      : `已按 ${shots.length} 个完整分镜识别，内部镜头描述保留在所属段内。`;
  return { shots, note: kept + (cuts.length < headings.length ? whole : '') };
}

function split(document: string): SplitResult {
  const json = parsedJson(document);
  if (json !== undefined) return { shots: shotsOfJson(json), note: '' };
  const byHeadings = splitAtHeadings(document);
  if (byHeadings) return byHeadings;
  // `[^\S\n]` is white space other than a line feed, which keeps a divider match within its line.
  const pieces = document.split(/^[^\S\n]*(?:-{3,}|={3,})[^\S\n]*$/m);
  const shots = pieces
    .map(piece => piece.trim())
    .filter(Boolean)
    .map((text, index) => ({ title: `分镜 ${index + 1}`, text }));
  // Counts the pieces before blank ones are dropped: a document with a divider gets no hint, even
  // if one shot remains.
  return { shots, note: pieces.length > 1 ? '' : '未发现分镜标题，已作为一个分镜。可用“分镜1 / 分镜2”或独立一行 --- 分隔。' };
}

export function splitBatchPrompts(input: string, mode = 'auto'): SplitResult {
  const document = normalizeDocument(input);
  if (!document) throw new Failure('请上传或粘贴提示词');
  if (document.length > MAX_CHARACTERS) throw new Failure('提示词超过 50 万字，请分批导入');
  if (mode === 'whole') return { shots: [{ title: '分镜 1', text: document }], note: '' };
  const result = split(document);
  // Reached by an empty JSON list or a document of nothing but dividers.
  if (!result.shots.length) throw new Failure('没有识别到可导入的分镜');
  return result;
}
