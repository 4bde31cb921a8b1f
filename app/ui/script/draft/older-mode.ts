// Rules of the older mode, which cut a novel into parts and adapted them as one batch.
import { Failure } from '../../../rules/failure.ts';
import { isFilled, splitsPair } from '../../../rules/text.ts';
import type { NovelScriptDraft, StudioEpisode } from '../core/types.ts';

export const NOVEL_LIMIT = 1_000_000;

export const isPartLength = (value: unknown): boolean =>
  Number.isInteger(value) && Number(value) >= 2000 && Number(value) <= 10_000;

/**
 * The heading is in a lookahead, so the match is only the line break before it and the next part
 * starts with the heading. This pattern needs a complete heading line, whereas HEADING accepts one
 * cut off by the end of the stretch.
 */
const HEADING_LINE = /\n(?=(?:第[^\n]{1,24}[章节回卷]|chapter\s+\d+)[^\n]*\n)/gi;
const HEADING = /\n(?=第[^\n]{1,24}[章节回卷])/g;
const SENTENCE_END = /[\n。！？]/g;

/** Returns the offset after the last match, or 0 if there is none. */
function afterLast(pattern: RegExp, text: string): number {
  // Each pattern matches exactly one UTF-16 unit, so adding 1 to the index gives the offset after
  // the match.
  const last = [...text.matchAll(pattern)].at(-1);
  return last ? last.index + 1 : 0;
}

function partEnd(source: string, start: number, limit: number, byChapter: boolean): number {
  const end = start + limit;
  if (end >= source.length) return source.length;
  const chapter = byChapter ? afterLast(HEADING_LINE, source.slice(start, end)) : 0;
  // An offset of 1 means the part begins with a line break before a heading. Cutting there would
  // produce a part with nothing but that line break.
  if (chapter > 1) return start + chapter;
  // With a limit of 5000, a boundary is sought only between 4000 and 5000, so a part isn't cut
  // much too short.
  const floor = start + Math.floor(limit * 0.8);
  const stretch = source.slice(floor, end);
  const boundary = afterLast(HEADING, stretch) || afterLast(SENTENCE_END, stretch);
  if (boundary) return floor + boundary;
  // Moves the cut back by one unit so that a surrogate pair stays whole.
  return splitsPair(source, end) ? end - 1 : end;
}

/** Consecutive parts that cover the source exactly. */
export function splitNovel(source: string, limit = 5000, mode: 'length' | 'chapter' = 'length') {
  if (!isFilled(source, NOVEL_LIMIT)) throw new Failure('请导入 1–100 万字的网文');
  if (!isPartLength(limit)) throw new Failure('每段原文请选择 2000–10000 字');
  const parts: { text: string; start: number; end: number }[] = [];
  for (let start = 0; start < source.length; ) {
    const end = partEnd(source, start, limit, mode === 'chapter');
    parts.push({ text: source.slice(start, end), start, end });
    start = end;
  }
  return parts;
}

export const needsContinuityReview = (episode: StudioEpisode): boolean =>
  Boolean(episode.summaryNeedsReview || episode.continuityReviewFrom?.length);

/** Marks the later episodes for review, because they may no longer fit the changed one. */
export function markFollowingForReview(draft: NovelScriptDraft, index: number): void {
  const changed = draft.episodes[index];
  if (!changed) return;
  for (const episode of draft.episodes.slice(index + 1)) {
    // Episodes with neither a script nor a pending request have nothing to review. The Set keeps
    // an id from being listed twice when the same episode changes again.
    if (episode.script || episode.pending)
      episode.continuityReviewFrom = [...new Set([...(episode.continuityReviewFrom ?? []), changed.id])];
  }
  if (draft.scriptBatch) draft.scriptBatch.completed = false;
}

/**
 * Looks only at episodes before the index `before`, and returns -1 if none needs attention.
 */
export const firstUnreviewed = (draft: NovelScriptDraft, before = draft.episodes.length): number =>
  draft.episodes
    .slice(0, before)
    .findIndex(episode => episode.sourceChanged || needsContinuityReview(episode) || episode.pending);
