// Older batch prompts name their pictures in a "主体" block: "主体：林雨=@，客厅=@". The program reads such prompts, but writes none.
import { nameKey } from '../../../rules/references.ts';

interface SubjectInfo {
  subjectText: string;
  promptText: string;
  fields: { type: 'asset'; name: string }[];
  referenceText: string;
  bindingNames: string[];
}

const HEADER = /^\s*主体\s*(?:[:：]|$)/;
const PROMPT_MARKER = /(?:提示词|正文|内容|prompt)\s*[:：]/i;
const PROMPT_WORD = /^\s*(?:提示词|正文|内容|prompt)/i;
const SEPARATORS = /([，,、；;|]+)/;

/** The name of a part such as "林雨=@"; empty for anything else. */
const fieldName = (part: string) => /^([^=]+)=\s*@\s*$/.exec(part)?.[1]?.trim() ?? '';
const partsOf = (line: string) => line.split(SEPARATORS).filter((part, index) => index % 2 === 0 && part.trim());
const isBindingLine = (line: string) => !PROMPT_WORD.test(line) && partsOf(line).length > 0 && partsOf(line).every(fieldName);

/** The lines of the block, and the start and end of the fields in each. */
function subjectBlock(lines: readonly string[]): { line: number; start: number; end: number }[] {
  const first = lines.findIndex(line => HEADER.test(line));
  const header = lines[first];
  if (header === undefined) return [];
  const start = HEADER.exec(header)?.[0].length ?? 0;
  const marker = header.slice(start).search(PROMPT_MARKER);
  const end = marker < 0 ? header.length : start + marker;
  if (marker >= 0 || header.slice(start).trim()) return [{ line: first, start, end }];
  const block = [];
  for (const [offset, line] of lines.slice(first + 1).entries()) {
    if (!line.trim()) continue;
    if (!isBindingLine(line)) break;
    block.push({ line: first + 1 + offset, start: 0, end: line.length });
  }
  return block;
}

/** Only fields at the start of a line count. A "名称=@" after other text belongs to the prompt. */
function leadingNames(line: string): string[] {
  const names = partsOf(line).map(fieldName);
  return names.includes('') ? names.slice(0, names.indexOf('')) : names;
}

export function automationSubjectInfo(text: string): SubjectInfo {
  const promptText = text.trim();
  const lines = promptText.split(/\r?\n/);
  const block = subjectBlock(lines)
    .map(({ line, start, end }) => lines[line]?.slice(start, end).trim() ?? '')
    .filter(Boolean);
  const bindingNames = block.flatMap(leadingNames);
  return {
    subjectText: block.join('，'),
    promptText,
    fields: bindingNames.map(name => ({ type: 'asset', name })),
    referenceText: bindingNames.map(name => `${name}=@`).join('，'),
    bindingNames,
  };
}

/** Writes the reference tags into the block's fields: "林雨=@" gets the tag that `tags` has for its name key. Other text stays. */
export function fillSubjectFields(text: string, tags: ReadonlyMap<string, string>): string {
  const lines = text.split('\n');
  for (const { line, start, end } of subjectBlock(lines)) {
    const whole = lines[line] ?? '';
    let isProse = false;
    const parts = whole
      .slice(start, end)
      .split(SEPARATORS)
      .map((part, index) => {
        if (isProse || index % 2 || !part.trim()) return part;
        const name = fieldName(part);
        isProse = !name;
        const tag = tags.get(nameKey(name));
        return name && tag ? part.replace(part.trim(), () => `${name}=@${tag}`) : part;
      });
    lines[line] = whole.slice(0, start) + parts.join('') + whole.slice(end);
  }
  return lines.join('\n');
}
