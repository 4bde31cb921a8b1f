// Finds the marks that structure a shot prompt: brackets, quotes, list marks and field labels. Masked text keeps its length, so
// positions in the masked text are also right in the original.
import { nameKey } from '../../../rules/references.ts';

/** The names that a prompt may mention, each under its `nameKey`. */
export type KnownNames = ReadonlyMap<string, string>;

export function knownNames(names: readonly string[] | KnownNames): KnownNames {
  if ('get' in names) return names;
  return new Map(names.map(name => [nameKey(name), name] as const).filter(([key]) => key));
}

export const isBlank = (text: string): boolean => !text.trim();
export const clean = (text: string): string => text.replace(/\*\*|__|`/g, '').trim();

const DECORATION = /^\s*(?:(?:#{1,6}|[>\-*+•●])\s+|(?:\d+[.)、]|[一二三四五六七八九十]+[、.])\s*)*(?:\*\*|__|`)*/;
/** Removes heading marks, bullets, list numbers and emphasis marks from the start of the text. */
export const trimPrefix = (text: string): string => text.replace(DECORATION, '');

// ---- Quotes

export const QUOTED = /“[^”]*”|「[^」]*」|『[^』]*』|"[^"\r\n]*"/g;
const blanked = (text: string) => text.replace(/[^\r\n]/g, ' ');

export const maskPromptQuotes = (source: string): string => source.replace(QUOTED, blanked);
/** Blanks the words inside quotes, but keeps the marks. Speech is still found, but its words aren't taken for a speaker. */
export const maskSpeech = (source: string): string =>
  source.replace(QUOTED, span => span.charAt(0) + blanked(span.slice(1, -1)) + span.slice(-1));

// ---- Brackets

const CLOSERS = new Map([...'【[（({〔〈'].map((opener, index) => [opener, '】]）)}〕〉'.charAt(index)]));

const BRACKET_OR_LINE_FEED = /[【[（({〔〈】\]）)}〕〉\n]/g;

interface BracketEvents {
  closed?(start: number, end: number): void;
  /** A line feed outside all brackets. */
  lineFeed?(at: number): void;
}

/** Reads the brackets of a text from the left. A closer that isn't the expected one is ordinary text. */
export function readBrackets(text: string, on: BracketEvents): void {
  const open: { start: number; closer: string }[] = [];
  for (let at = text.search(BRACKET_OR_LINE_FEED); at >= 0; at = nextOf(BRACKET_OR_LINE_FEED, text, at + 1)) {
    const character = text.charAt(at);
    const closer = CLOSERS.get(character);
    const innermost = open.at(-1);
    if (closer) open.push({ start: at, closer });
    else if (innermost?.closer === character) {
      open.pop();
      on.closed?.(innermost.start, at + 1);
    } else if (!innermost && character === '\n') on.lineFeed?.(at);
  }
}

/** Returns the position of the next single character that a global pattern matches, or -1. */
function nextOf(pattern: RegExp, text: string, from: number): number {
  pattern.lastIndex = from;
  return pattern.test(text) ? pattern.lastIndex - 1 : -1;
}

export interface Group {
  inner: string;
  start: number;
  end: number;
}

/** The bracketed parts of a text, also nested ones, sorted by where they start. */
function groupsIn(text: string): Group[] {
  const groups: Group[] = [];
  readBrackets(text, { closed: (start, end) => groups.push({ inner: text.slice(start + 1, end - 1), start, end }) });
  return groups.sort((a, b) => a.start - b.start);
}

/** The group that the text begins with. */
export function leadingGroup(text: string): Group | undefined {
  const first = CLOSERS.has(text.charAt(0)) ? groupsIn(text)[0] : undefined;
  return first?.start === 0 ? first : undefined;
}

/**
 * Visits a text's outermost groups, and outside them each character that the global pattern `stops` matches. `visit` may return
 * the position at which to continue.
 */
export function visitGroupsAndStops(text: string, stops: RegExp, visit: (at: number, group?: Group) => number | undefined): void {
  let at = 0;
  const visitUpTo = (end: number) => {
    for (let stop = nextOf(stops, text, at); stop >= 0 && stop < end; stop = nextOf(stops, text, at))
      at = visit(stop) ?? stop + 1;
  };
  for (const group of groupsIn(text)) {
    visitUpTo(group.start);
    if (group.start >= at) at = visit(group.start, group) ?? group.end;
  }
  visitUpTo(text.length);
}

/** Splits the text into its outermost groups and the plain stretches between them. */
export function piecesOf(text: string): (string | Group)[] {
  const pieces: (string | Group)[] = [];
  let at = 0;
  for (const group of groupsIn(text)) {
    if (group.start < at) continue;
    pieces.push(text.slice(at, group.start), group);
    at = group.end;
  }
  return [...pieces, text.slice(at)];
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
