// Imports texts as episodes, and divides a text that holds several. The user confirms a novel's episodes before shots are made.
import { Failure } from '../../../rules/failure.ts';
import { isFilled } from '../../../rules/text.ts';
import { hasResults, isTooLongToAdapt } from './adaptation.ts';
import { BATCH_SOURCE_LIMIT } from './chunks.ts';
import { episodeHeadings, newEpisode, numberedEpisodeTitle } from './episode-split.ts';
import { slicesAtHeadings } from './manual/split.ts';
import type { InputKind, NovelScriptDraft, StudioEpisode } from './types.ts';

export { newEpisode };

interface EpisodePartition {
  /** How many episodes the text seems to hold. */
  count: number;
  ready: boolean;
}

/** Kept because every redraw needs the count, and searching a whole novel for headings takes long. */
const headingCounts = new WeakMap<StudioEpisode, { script: string; count: number }>();

export const currentEpisode = (
  draft: Pick<NovelScriptDraft, 'episodes' | 'selected'> | null | undefined,
): StudioEpisode | undefined => draft?.episodes[draft.selected ?? 0];

function headingCount(episode: StudioEpisode): number {
  const { script } = episode;
  const known = headingCounts.get(episode);
  if (known?.script === script) return known.count;
  const count = episodeHeadings(script).rows.length;
  headingCounts.set(episode, { script, count });
  return count;
}

export function episodePartition(episode: StudioEpisode | null | undefined): EpisodePartition {
  if (!episode || !isFilled(episode.script)) return { count: 0, ready: false };
  const rangeFixed = episode.inputKind === 'novel' && episode.episodeRangeConfirmed && episode.episodeConfirmed;
  if (rangeFixed || episode.inputKind === 'script') return { count: 1, ready: true };
  const count = Math.max(1, headingCount(episode));
  return { count, ready: count === 1 && episode.episodeConfirmed !== false };
}

/** Whether the episode can be divided without losing any results. */
export const canDivideSafely = (episode: StudioEpisode | undefined): boolean =>
  !episode || (!episode.episodeSplit && !hasResults(episode));

/** Whether to offer a division into episodes: the text isn't confirmed as one episode yet, or is too long for the next step. */
export function needsDivision(episode: StudioEpisode | undefined): boolean {
  if (!episodePartition(episode).ready) return true;
  const isTooLong = isTooLongToAdapt(episode) || (episode?.script.length ?? 0) > BATCH_SOURCE_LIMIT;
  return isTooLong && canDivideSafely(episode);
}

/**
 * Makes one confirmed episode for each episode heading, or a single one if there are no headings or `preserveWhole` is set. Text
 * before the first heading goes into the first episode.
 */
export function importEpisodes(
  text: string,
  title = '导入剧本',
  inputKind: InputKind = 'script',
  preserveWhole = false,
): StudioEpisode[] {
  if (!isFilled(text)) throw new Failure('请提供剧本正文');
  const headings = preserveWhole ? [] : episodeHeadings(text).rows.map(row => ({ start: row.start, title: row.raw.trim() }));
  return slicesAtHeadings(text, headings).map((slice, index) =>
    newEpisode({
      title: headings[index]?.title || title || numberedEpisodeTitle(index),
      script: slice.text,
      notes: '直接导入的成稿',
      episodeConfirmed: true,
      inputKind,
    }),
  );
}

/** Imports a novel as one episode, which the user still has to confirm or divide. */
export const importStudioSource = (text: string, title?: string): StudioEpisode[] =>
  importEpisodes(text, title, 'novel', true).map(episode => ({ ...episode, notes: '导入的网文原文', episodeConfirmed: false }));

/** Confirms the selected episode, or cuts it at its headings. Returns the number of resulting episodes. */
export function confirmEpisodePartition(draft: NovelScriptDraft): number {
  const episode = currentEpisode(draft);
  if (!episode || !isFilled(episode.script)) throw new Failure('请先导入或粘贴剧本');
  const parts = importEpisodes(episode.script, episode.title, episode.inputKind);
  if (parts.length === 1) {
    episode.episodeConfirmed = true;
    return 1;
  }
  if (hasResults(episode)) throw new Failure('本集已有制作结果，请将整部剧本导入为新集后再分集，已有结果保留');
  if (episode.processingMode) for (const part of parts) part.processingMode = episode.processingMode;
  draft.episodes = draft.episodes.flatMap(other => (other === episode ? parts : [other]));
  return parts.length;
}
