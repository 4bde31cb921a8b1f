// Cuts one long text into episodes. The parts are slices of the untouched text; joined together, they are the source again.
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { cut, isFilled, isOneLine, joins, slicesAt } from '../../../rules/text.ts';
import { hasResults } from './adaptation.ts';
import { EPISODE_TYPES, scanManualHeadings } from './manual/headings.ts';
import type { HeadingType, ManualRow } from './manual/lines.ts';
import { occurrences, slicesAtHeadings, splitManualShots } from './manual/split.ts';
import type { EpisodePart, EpisodeRule, NovelScriptDraft, ShotSlice, StudioEpisode } from './types.ts';

/**
 * The keys are also the rules that a restored draft may name, and the values are the labels shown
 * for them.
 */
export const EPISODE_MANUAL_RULES: Readonly<Record<EpisodeRule, string>> = {
  auto: '自动检测',
  episodes: '第 N 集',
  chapters: '第 N 章',
  acts: '第 N 幕',
  paragraphs: '按空行',
  lines: '按换行',
  numbered: '自定义编号',
  marker: '前后缀标记',
};

/** The longest text that a model may split into episodes. */
export const AI_EPISODE_LIMIT = 200000;
const EPISODE_TITLE_LIMIT = 80;

/** The heading types that each rule cuts at. Only the first type that occurs in the text is used. */
const HEADING_RULES = {
  auto: EPISODE_TYPES,
  episodes: ['分集'],
  chapters: ['章节'],
  acts: ['幕'],
} satisfies Record<string, readonly HeadingType[]>;

type HeadingRule = keyof typeof HEADING_RULES;

interface EpisodeSplitResult {
  parts: EpisodePart[];
  label: string;
  /** The number of headings of other types. */
  ignored: number;
}

/**
 * The index counts from 0, so index 0 gives '第 1 集'.
 */
export const numberedEpisodeTitle = (index: number): string => `第 ${index + 1} 集`;

/**
 * The given fields replace the defaults, including the random id. The title comes after them, so
 * that the shortened one wins.
 */
export const newEpisode = (fields: EpisodePart & Partial<StudioEpisode>): StudioEpisode => ({
  id: crypto.randomUUID(),
  source: '',
  start: 0,
  end: 0,
  summary: '',
  notes: '',
  versions: [],
  imported: true,
  ...fields,
  title: cut(fields.title, EPISODE_TITLE_LIMIT),
});

function checkScript(text: unknown): void {
  if (!isFilled(text)) throw new Failure('请先导入或粘贴剧本');
}

/**
 * Returns both the headings found and those to cut at. If none of the rule's types occurs, there
 * are no rows to cut at, and the caller must handle that.
 */
export function episodeHeadings(text: string, pattern: HeadingRule = 'auto'): { all: ManualRow[]; rows: ManualRow[] } {
  const all = scanManualHeadings(text);
  const type = HEADING_RULES[pattern].find(type => all.some(row => row.type === type));
  return { all, rows: all.filter(row => row.type === type) };
}

const titledParts = (slices: readonly ShotSlice[]): EpisodePart[] =>
  slices.map(({ title, text }) => ({ title: cut(title, EPISODE_TITLE_LIMIT), script: text }));

const numberedParts = (scripts: readonly string[]): EpisodePart[] =>
  scripts.map((script, index) => ({ title: numberedEpisodeTitle(index), script }));

function splitAtHeadings(text: string, pattern: HeadingRule): EpisodeSplitResult {
  const { all, rows } = episodeHeadings(text, pattern);
  if (!rows.length) throw new Failure('未检测到明确的分集标题，请选择自定义编号或前后缀标记；不会把镜头标题当作分集。');
  // Names the heading type and adds notes that apply to at least one row, for example '章节标题 ·
  // Markdown'. Notes that don't apply are false and get filtered out.
  const label = [
    `${rows[0]!.type}标题`,
    rows.some(row => row.bracketed) && '含括号标记',
    rows.some(row => row.depth > 0) && 'Markdown',
  ]
    .filter(Boolean)
    .join(' · ');
  // Headings of other types stay in the text as ordinary lines. With 5 headings found and 3 used,
  // ignored is 2.
  return { parts: titledParts(slicesAtHeadings(text, rows)), label, ignored: all.length - rows.length };
}

export function splitManualEpisodes(
  text: string,
  { pattern = 'auto', prefix = '第', suffix = '集' }: { pattern?: EpisodeRule; prefix?: string; suffix?: string } = {},
): EpisodeSplitResult {
  checkScript(text);
  // The rule may come from stored settings, so it is checked at run time. An own key is required
  // because inherited names such as 'toString' are not rules.
  if (!Object.hasOwn(EPISODE_MANUAL_RULES, pattern)) throw new Failure('请选择有效的分集规则');
  if (pattern === 'auto' || pattern === 'episodes' || pattern === 'chapters' || pattern === 'acts')
    return splitAtHeadings(text, pattern);
  // The remaining rules are shared with the cutting of shots, where 'marker' is called 'markers'.
  const slices = splitManualShots(text, { pattern: pattern === 'marker' ? 'markers' : pattern, prefix, suffix });
  // Only custom numbering takes its titles from the text. Parts cut at blank lines, line breaks or
  // markers are simply numbered.
  const parts = pattern === 'numbered' ? titledParts(slices) : numberedParts(slices.map(slice => slice.text));
  return { parts, label: EPISODE_MANUAL_RULES[pattern], ignored: 0 };
}

/**
 * A missing episode has no script and so fails the first check, which is what allows the promise
 * made to the compiler.
 */
export function assertEpisodeReplaceable(episode: StudioEpisode | null | undefined): asserts episode is StudioEpisode {
  checkScript(episode?.script);
  if (episode && hasResults(episode)) throw new Failure('本集已有制作结果，请导入为新集后再分集，已有结果保留');
}

/** Replaces the episode by one episode for each part, and selects the first. Changes the draft without saving it. */
export function replaceEpisodeParts(
  draft: NovelScriptDraft,
  episode: StudioEpisode,
  parts: readonly EpisodePart[],
): StudioEpisode[] {
  assertEpisodeReplaceable(episode);
  const { id, inputKind, processingMode, episodeSplit } = episode;
  // An answer may still arrive for this request, and replacing the episode would leave it without
  // its source.
  if (episodeSplit?.request) throw new Failure('AI 分集还有待确认请求，请先查询原请求');
  const index = draft.episodes.indexOf(episode);
  const scripts = parts.map(part => part.script);
  // The episode must be the very object in the draft, not a copy. The parts must give its script
  // again when joined, and none may be blank. Nothing has been changed up to here, so a refusal
  // leaves the draft intact.
  if (index < 0 || !joins(scripts, episode.script) || !scripts.every(script => isFilled(script)))
    throw new Failure('分集原文已变化或覆盖不完整，原文保留');

  // The id survives only if there is one part; several episodes must not share it. Fields without
  // a value are left out instead of being set to undefined.
  const inherited: Partial<StudioEpisode> = {
    ...(parts.length === 1 && { id }),
    ...(inputKind && { inputKind }),
    ...(processingMode && { processingMode }),
    ...(episodeSplit?.requestId && { episodePartitionRequestId: episodeSplit.requestId }),
  };
  const episodes = parts.map(({ title, script }) =>
    newEpisode({ ...inherited, title, script, episodeConfirmed: true, episodeRangeConfirmed: true }),
  );
  draft.episodes = [...draft.episodes.slice(0, index), ...episodes, ...draft.episodes.slice(index + 1)];
  // The first part now stands where the old episode stood.
  draft.selected = index;
  return episodes;
}

/** Divides the whole text into numbered sentences. A model uses the numbers to say where episodes begin. */
export const episodeSourceSpans = (text: string): { id: string; text: string; start: number }[] =>
  Array.from(text.matchAll(/[^。！？!?\r\n]+[。！？!?\r\n]*|[。！？!?\r\n]+/g), (span, index) => ({
    id: `E${index + 1}`,
    text: span[0],
    start: span.index,
  }));

/**
 * Turns the sentence numbers in a model's answer into parts. For '甲。乙。' the sentences E1 and E2
 * start at 0 and 2, so an answer that names both gives two parts.
 */
export function validateEpisodeBoundaries(answer: unknown, text: string): EpisodePart[] {
  const starts = new Map<unknown, number>(episodeSourceSpans(text).map(span => [span.id, span.start]));
  const { episodes } = objectOf(answer);
  if (!Array.isArray(episodes) || !episodes.length || episodes.length > 2000 || !starts.size)
    throw new Failure('AI 分集结果无效');
  let before = -1;
  const boundaries = episodes.map(objectOf).map(({ start: id, title }, index) => {
    const start = starts.get(id) ?? -1;
    // An unknown number becomes -1 and fails the first comparison, as does a repeated or earlier
    // one. The first episode must start at 0, or the beginning of the text would be lost.
    if (start <= before || (index === 0 && start > 0) || !isFilled(title, EPISODE_TITLE_LIMIT))
      throw new Failure('AI 分集边界缺失、重复或顺序无效');
    before = start;
    return { start, title: title.trim() };
  });
  const parts = titledParts(slicesAtHeadings(text, boundaries));
  // A sentence may consist of line breaks alone: in '\n甲', episodes at E1 and E2 would make the
  // first one blank.
  if (!parts.every(part => isFilled(part.script))) throw new Failure('AI 返回空白分集');
  return parts;
}

/** Cuts before every marker except the first. */
export function manualEpisodeParts(text: string, marker: string): EpisodePart[] {
  checkScript(text);
  if (!isFilled(marker) || !isOneLine(marker)) throw new Failure('请输入单行分隔标记');
  const found = occurrences(text, marker);
  // A marker at the very beginning separates nothing, so it doesn't count as a division.
  if (!found.some(at => at > 0)) throw new Failure('没有找到多个分集，请检查分隔标记');
  // Text before the first marker stays with it: for 'A#B#C' and '#', the offsets are 1 and 3, and
  // only 3 is cut, which gives 'A#B' and '#C'.
  return numberedParts(slicesAt(text, found.slice(1)));
}
