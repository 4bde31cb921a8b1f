// The kinds of lines in a shot's text. Declaration lines only list the shot's assets, for example "林晚=@图1".
// No screen uses this module. Only tests and other unused modules import it.
import { identityName } from './records.ts';

const DECLARATION_LABEL = /^\s*(?:主体|图片参考|音频参考|音色参考|声音参考|资产绑定|参考素材|出场人物|人物清单)\s*[:：]/;
const METADATA_LABEL = /^\s*(?:本段固定音色|固定音色|音色设定|前缀|画面风格|负向约束|禁止事项|时长自检)\s*[:：]/;
const FIELD_SEPARATOR = /[，,、；;]/;
/** "林晚=@图1" */
const PAIR = /^[^=]+=\s*@(?:(?:图|音频)\d+)?\s*$/;
/** "@林晚 @客栈" */
const TAGS = /^\s*@[^\s@]+(?:\s+@[^\s@]+)*\s*$/;
const SECTION = /^\s*[【[]([^】\]]+)[】\]]\s*/;

export const IGNORED_SECTION = /负向|禁止|音色|风格|自检/;
export const SEGMENT_HEADING = /^\s*(?:分段|片段|第\s*[\d一二三四五六七八九十百]+章)\s*[（(\d一二三四五六七八九十]/;
export const SHOT_HEADING = /^\s*(?:镜头\s*\d|\d+\s*[-/]|(?:场景|内景|外景)\s*[:：])/;
/** The words between a speaker's name and the speech, such as "低声说道". Used as a part of patterns. */
export const SPEECH_VERB = '(?:转身|抬头|低头|笑着|哭着|轻声|低声|大声|缓缓)*(?:说道|问道|答道|喊道|说|问|答|喊)';

export const linesOf = (text: string): string[] => text.split(/\r?\n/);

const isDeclaration = (line: string): boolean =>
  DECLARATION_LABEL.test(line) || TAGS.test(line) || line.split(FIELD_SEPARATOR).every(field => PAIR.test(field));

export const isDeclarationOrMetadata = (line: string): boolean => isDeclaration(line) || METADATA_LABEL.test(line);

/** "【对白】林晚：…" has the label "对白"; a line without one has the empty label. */
export function splitSection(line: string): { label: string; text: string } {
  const [whole = '', label = ''] = SECTION.exec(line) ?? [];
  return { label, text: line.slice(whole.length) };
}

/** Takes the names out of the declaration lines. Every other line and every line break stays as it is. */
export function cleanBindingDeclarations(prompt: string, removedNames: readonly string[]): string {
  const removed = new Set(removedNames.map(identityName));
  const nameOf = (field: string) => identityName(field.replace(/=\s*@.*$/s, '').replace(/^\s*@/, ''));
  const cleanLine = (line: string): string => {
    if (!isDeclaration(line)) return line;
    const prefix = line.slice(0, line.search(/[:：]/) + 1);
    const isTagList = !prefix && line.trimStart().startsWith('@');
    const fields = line.slice(prefix.length).split(isTagList ? /\s+/ : FIELD_SEPARATOR);
    const kept = fields.filter(field => !removed.has(nameOf(field)));
    return kept.some(field => field.trim()) ? prefix + kept.join(isTagList ? ' ' : '，') : '';
  };
  return prompt
    .split(/(\r?\n)/)
    .map(cleanLine)
    .join('');
}
