// The marks by which a shot prompt is laid out: brackets, quotes, list decoration and field labels. Nothing here rewrites a
// prompt, and masking keeps every offset where it was.
import { nameKey } from '../../../../rules/references.ts';

/** The names that a prompt may mention: their spellings by name key. */
export type KnownNames = ReadonlyMap<string, string>;

export function knownNames(names: readonly string[] | KnownNames): KnownNames {
  if ('get' in names) return names;
  return new Map(names.map(name => [nameKey(name), name] as const).filter(([key]) => key));
}

export const isBlank = (text: string): boolean => !text.trim();
export const clean = (text: string): string => text.replace(/\*\*|__|`/g, '').trim();

const DECORATION = /^\s*(?:(?:#{1,6}|[>\-*+•●])\s+|(?:\d+[.)、]|[一二三四五六七八九十]+[、.])\s*)*(?:\*\*|__|`)*/;
/** The text without its heading marks, bullets, ordinals and opening emphasis. */
export const trimPrefix = (text: string): string => text.replace(DECORATION, '');

// ---- Quotes

export const QUOTED = /“[^”]*”|「[^」]*」|『[^』]*』|"[^"\r\n]*"/g;
const blanked = (text: string) => text.replace(/[^\r\n]/g, ' ');

export const maskPromptQuotes = (source: string): string => source.replace(QUOTED, blanked);
/** Keeps the quote marks, so that speech is seen to be there but none of its words looks like a speaker. */
export const maskSpeech = (source: string): string =>
  source.replace(QUOTED, span => span.charAt(0) + blanked(span.slice(1, -1)) + span.slice(-1));

// ---- Brackets

const CLOSERS = new Map([...'【[（({〔〈'].map((opener, index) => [opener, '】]）)}〕〉'.charAt(index)]));

/** The brackets that are open while a text is read from the left. A closer that isn't the expected one is ordinary text. */
export class OpenBrackets {
  private readonly open: { start: number; closer: string }[] = [];

  get any(): boolean {
    return this.open.length > 0;
  }

  /** Gives the start of the group that this character closes. */
  read(character: string, at: number): number | undefined {
    const closer = CLOSERS.get(character);
    if (closer) this.open.push({ start: at, closer });
    else if (this.open.at(-1)?.closer === character) return this.open.pop()?.start;
    return undefined;
  }
}

/** The end of every group that closes, inner ones too, by its start. */
function groupsIn(text: string): Map<number, number> {
  const groups = new Map<number, number>();
  const brackets = new OpenBrackets();
  for (let at = 0; at < text.length; at++) {
    const start = brackets.read(text.charAt(at), at);
    if (start !== undefined) groups.set(start, at + 1);
  }
  return groups;
}

export interface Group {
  inner: string;
  end: number;
}

/** The group that the text begins with. */
export function leadingGroup(text: string): Group | undefined {
  const end = CLOSERS.has(text.charAt(0)) ? groupsIn(text).get(0) : undefined;
  return end === undefined ? undefined : { inner: text.slice(1, end - 1), end };
}

/** Reads a text with each outermost group as one step. A visit may answer with the offset at which to go on. */
export function walk(text: string, visit: (character: string, at: number, group?: Group) => number | undefined): void {
  const groups = groupsIn(text);
  for (let at = 0; at < text.length; ) {
    const end = groups.get(at);
    const group = end === undefined ? undefined : { inner: text.slice(at + 1, end - 1), end };
    at = visit(text.charAt(at), at, group) ?? end ?? at + 1;
  }
}

// ---- Fields

const FIELDS: Record<string, string> = {
  主体: '',
  人物站位: '',
  出场人物: '出现人物 出镜人物 出场角色 出现角色 人物列表 角色列表 人物清单 角色清单 主要人物 本镜人物 本段人物 characters cast',
  人物: 'character',
  角色: 'role',
  说话人: '说话者 speaker',
  场景: '地点 拍摄地点 scene location',
  背景: '',
  道具: 'props',
  前缀: '',
  时长自检: '',
  提示词: '',
  正文: '画面 画面描述 动作 动作描述 action',
  台词: '对白 对话 人物对白 dialogue dialog speech',
  画外音: '',
  旁白: '',
  声音: '',
  音色: 'voice',
  音效: 'sfx',
  音色参考: '',
  音频参考: '',
  图片参考: '',
  视频参考: '',
  参考视频: '',
};
const LABELS = new Map(
  Object.entries(FIELDS).flatMap(([label, aliases]) =>
    `${label} ${aliases}`
      .trim()
      .split(' ')
      .map(alias => [alias, label] as const),
  ),
);

export const SPEECH_LABELS: ReadonlySet<string> = new Set(['台词', '画外音', '旁白']);
export const isCameraLabel = (label: string): boolean => /^镜头\d+$/.test(label);

/** The field that a heading or table cell names; empty when it names none. */
export function promptFieldLabel(value: string): string {
  const key = nameKey(clean(value).replace(/[:：]$/, ''));
  const camera = /^镜头\s*(\d+)$/.exec(key);
  return LABELS.get(key) ?? (camera ? `镜头${camera[1]}` : '');
}

export interface Heading {
  label: string;
  /** Whether the label is one of the known fields. */
  known: boolean;
  /** Where the value begins. */
  start: number;
}

const LONGEST_HEADING = 40;

export function headingAt(line: string): Heading | undefined {
  const body = trimPrefix(line);
  const valueAfter = (offset: number, lead: RegExp) => line.length - body.slice(offset).replace(lead, '').length;
  const group = leadingGroup(body);
  if (group) {
    const label = promptFieldLabel(group.inner);
    return {
      label: label || clean(group.inner),
      known: Boolean(label),
      start: valueAfter(group.end, /^(?:\*\*|__|`)*\s*[:：=]?\s*/),
    };
  }
  const separator = body.search(/[:：=]/);
  const name = clean(separator < 0 ? body : body.slice(0, separator));
  const label = promptFieldLabel(name);
  const isOwnHeading = separator >= 0 && name.length <= LONGEST_HEADING && /^[\p{L}\p{N}_ -]+$/u.test(name);
  if (!label && !isOwnHeading) return undefined;
  const start = separator < 0 ? line.length : valueAfter(separator + 1, /^(?:\*\*|__|`)*\s*/);
  return { label: label || name, known: Boolean(label), start };
}
