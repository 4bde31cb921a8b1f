// Finds out from a shot's text who is on screen and who speaks. A character who is only mentioned is neither.
// No screen uses this module. Only tests and other unused modules import it.
import { escapeRegExp } from '../../references.ts';
import {
  type ContinuityData,
  type ContinuityShot,
  identityName,
  identityNames,
  isCharacterOrScene,
  keyOf,
  type NamedAsset,
  type Picture,
  sourceText,
} from './records.ts';
import {
  IGNORED_SECTION,
  isDeclarationOrMetadata,
  linesOf,
  SEGMENT_HEADING,
  SHOT_HEADING,
  SPEECH_VERB,
  splitSection,
} from './shot-lines.ts';

export interface PresenceState extends NamedAsset {
  key: string;
  visible: boolean;
  speaking: boolean;
}

export interface Presence {
  states: Map<string, PresenceState>;
  /** True if the text contains more than declarations and metadata. */
  body: boolean;
}

const SPEAKER_LABEL = /^([\p{L}\p{N}_·]{1,30})(?:[（(][^）)]*[）)])?\s*[:：]/u;
const NO_SPEAKER =
  /^(?:场景|镜头|人物|角色|主体|声音|音频|对白|台词|画面|动作|旁白|画外音|前缀|背景|道具|参考素材|音色参考|音频参考|出场人物)$/;
const NUMBERED_HEADING = /^(?:场景|镜头|分镜|分段|SC)\d+$/i;
const ONLY_SPEECH_VERB = new RegExp(`^(?:${SPEECH_VERB})?$`);
const OFF_SCREEN = /画外|旁白|内心|心声|\b(?:o\.?s|v\.?o)\b/i;
const DIALOGUE_SECTION = /对白|台词/;
const CLOSING_QUOTES: Readonly<Record<string, string>> = { '“': '”', '「': '」', '『': '』', '"': '"' };
const OPENING_QUOTE = /^[“"「『]/;
const CLAUSE_ENDS = '。！？!?；;，,';
const MENTION_BEFORE = /(?:提到|提及|谈起|谈到|说起|说到|聊起|想起|回忆起|听说|据说|关于|寻找|寻找着|寻找过|呼唤|呼喊)[了过着]?$/;
const NEGATION_BEFORE = /(?:没有|并未|不会|不要|不得|禁止|不再|不|未)(?:出现|出场|生成|显示|展示|拍摄|插入)?$/;
const NEGATION_AFTER = /^\s*(?:并未|没有|未|不|不会)(?:出场|出现|入画|在场|在画面)/;

/** Longer than any word that is searched for before a name. */
const LOOKBACK_CHARACTERS = 20;

const spaces = (count: number) => ' '.repeat(count);

/**
 * Replaces every quoted part of the text. A quotation mark that is never closed is an ordinary character. To stay fast, the
 * missing closing mark is looked for only once.
 */
function replaceQuoted(text: string, replace: (span: string) => string): string {
  const unclosed = new Set<string>();
  let result = '';
  let done = 0;
  for (const { 0: opening, index: at } of text.matchAll(/[“「『"]/g)) {
    if (at < done || unclosed.has(opening)) continue;
    const end = text.indexOf(CLOSING_QUOTES[opening] ?? '', at + 1);
    if (end < 0) unclosed.add(opening);
    else {
      result += text.slice(done, at) + replace(text.slice(at, end + 1));
      done = end + 1;
    }
  }
  return result + text.slice(done);
}

function speakerLabels(source: string): string[] {
  return linesOf(source).flatMap(line => {
    const { label, text } = splitSection(line);
    if (isDeclarationOrMetadata(line) || IGNORED_SECTION.test(label)) return [];
    const name = SPEAKER_LABEL.exec(text.trim())?.[1];
    return name && !NO_SPEAKER.test(name) && !NUMBERED_HEADING.test(name) ? [name] : [];
  });
}

/** Every character and scene that may belong to the shot, each once. */
export function bindingCandidates(
  shot: ContinuityShot,
  data: ContinuityData = {},
  library: readonly Picture[] = [],
  projectId?: string,
): NamedAsset[] {
  const voices = (data.characterVoices ?? []).filter(voice => voice.projectId === projectId);
  const entries: NamedAsset[] = [
    ...(shot.analysis?.assets ?? []),
    ...library.filter(asset => asset.projectId === projectId),
    ...(shot.speakingCharacters ?? []),
    ...voices.map(voice => ({ kind: 'character', name: voice.characterName })),
    ...Object.values(shot.assetVersions ?? {}),
    ...(data.bindingIdentities ?? []),
  ].filter(entry => isCharacterOrScene(entry) && entry.name);
  for (const label of speakerLabels(sourceText(shot))) {
    const standsFor = (name: string) => label.startsWith(name) && ONLY_SPEECH_VERB.test(label.slice(name.length));
    const known = entries.some(({ kind, name, aliases = [] }) => kind === 'character' && [name, ...aliases].some(standsFor));
    if (!known) entries.push({ kind: 'character', name: label });
  }

  const groups = new Map<string, NamedAsset>();
  for (const entry of entries) {
    const earlier = groups.get(keyOf(entry));
    const aliases = [...new Set([...(earlier?.aliases ?? []), ...(entry.aliases ?? [])])];
    groups.set(keyOf(entry), { ...earlier, ...entry, aliases });
  }
  const candidates = [...groups.values()];
  const isAliasOf = (one: NamedAsset, other: NamedAsset) =>
    other !== one && other.kind === one.kind && other.aliases?.map(identityName).includes(identityName(one.name));
  return candidates.filter(one => !candidates.some(other => isAliasOf(one, other)));
}

/** The lines of description and speech, normalised, each with its section's label. Skips declarations and ignored sections. */
function* bodyLines(source: string): Generator<{ section: string; text: string }> {
  let section = '';
  let skipping = false;
  for (const line of linesOf(source)) {
    if (SEGMENT_HEADING.test(line)) continue;
    const { label, text } = splitSection(line);
    if (isDeclarationOrMetadata(line)) skipping = true;
    else if (label || !line.trim() || SHOT_HEADING.test(line)) {
      section = label;
      skipping = IGNORED_SECTION.test(label);
    }
    if (!skipping && text.trim()) yield { section, text: identityName(text) };
  }
}

const speakerTag = (name: string) =>
  new RegExp(
    `(?:^|[\\s，,。；;：:、】\\]])${escapeRegExp(name)}(?:\\s*[（(]([^）)]*)[）)])?\\s*(?:${SPEECH_VERB}[:：]?|[:：])\\s*`,
  );

/** Marks the line's speakers. Returns the line with spaces in place of speech, so that positions stay the same. */
function readSpeakers(states: readonly PresenceState[], section: string, text: string): string {
  const speech = replaceQuoted(text, span => span.charAt(0) + spaces(span.length - 2) + span.slice(-1));
  let visual = replaceQuoted(text, span => spaces(span.length));
  let visualEnd = OFF_SCREEN.test(section) ? 0 : text.length;
  for (const state of states.filter(({ kind }) => kind === 'character')) {
    for (const name of identityNames(state)) {
      const tag = speech.includes(name) && speakerTag(name).exec(speech);
      if (!tag) continue;
      const [start, end] = [tag.index, tag.index + tag[0].length];
      state.speaking = true;
      state.visible ||= !OFF_SCREEN.test([section, tag[1] ?? '', text.slice(0, start)].join(' '));
      visual = visual.slice(0, start) + spaces(end - start) + visual.slice(end);
      // Speech without quotation marks continues to the end of the line.
      if (!OPENING_QUOTE.test(text.slice(end))) visualEnd = Math.min(visualEnd, start);
      if (DIALOGUE_SECTION.test(section)) visualEnd = 0;
    }
  }
  return visual.slice(0, visualEnd);
}

function isShown(visual: string, name: string, otherNames: readonly string[]): boolean {
  const longerNames = otherNames.filter(other => other.length > name.length && other.includes(name));
  let clauseStart = 0;
  let read = 0;
  for (let at = visual.indexOf(name); at >= 0; at = visual.indexOf(name, at + name.length)) {
    for (; read < at; read++) if (CLAUSE_ENDS.includes(visual.charAt(read))) clauseStart = read + 1;
    const isInside = (longer: string) =>
      visual.slice(Math.max(0, at - longer.length + name.length), at + longer.length).includes(longer);
    if (longerNames.some(isInside)) continue;
    const clause = visual.slice(clauseStart, at);
    const wordsBefore = clause.trimEnd().slice(-LOOKBACK_CHARACTERS);
    const isOnlyNamed =
      [NEGATION_BEFORE, MENTION_BEFORE].some(words => words.test(wordsBefore)) ||
      NEGATION_AFTER.test(visual.slice(at + name.length));
    // `OFF_SCREEN` is tested last, because it may read the whole clause.
    if (!isOnlyNamed && !OFF_SCREEN.test(clause)) return true;
  }
  return false;
}

export function shotPresence(shot: ContinuityShot, candidates: readonly NamedAsset[]): Presence {
  const states = new Map<string, PresenceState>();
  for (const candidate of candidates)
    states.set(keyOf(candidate), { ...candidate, key: keyOf(candidate), visible: false, speaking: false });
  const all = [...states.values()];
  let body = false;
  for (const { section, text } of bodyLines(sourceText(shot))) {
    body = true;
    const visual = readSpeakers(all, section, text);
    for (const state of all) {
      const found = identityNames(state).filter(name => visual.includes(name));
      if (state.visible || !found.length) continue;
      const otherNames = all.filter(other => other.name !== state.name).flatMap(identityNames);
      state.visible = found.some(name => isShown(visual, name, otherNames));
    }
  }
  return { states, body };
}
