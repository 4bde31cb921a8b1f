// Cuts the project timeline into episodes. Each episode is a slice of that timeline and keeps the flashes in it.
import { filenameEpisode } from './episode-numbers.ts';
import { type EditingSettings, normalizeSettings, USUAL_EPISODE_SECONDS } from './settings.ts';
import { clipsById, endToEnd, issuesWithin, rangeFields, timelineDuration, timelineSegments } from './timeline.ts';
import type { Episode, PlanClip, Segment, TimelineEntry } from './types.ts';
import { EPSILON, timedItems } from './values.ts';

/**
 * Twenty minutes, in seconds. `sceneEpisodes` only warns beyond it and still returns the episode
 * whole.
 */
export const MAX_EPISODE_DURATION = 1200;
/** How far an episode of whole scenes may differ from its target length. */
const SHORTEST_SHARE = 0.7;
const LONGEST_SHARE = 1.3;
/** A shorter rest joins the last episode. Flashes often cause one: they make a project slightly longer than its shots. */
const SHORTEST_REST_SECONDS = 3;

interface Slice {
  entries: TimelineEntry[];
  warnings: string[];
  name?: string;
}
type Clips = ReadonlyMap<string, PlanClip>;

const isFlash = (entry: TimelineEntry) => entry.kind === 'black';
const lengthOf = (entries: readonly TimelineEntry[]) => entries.reduce((sum, entry) => sum + entry.duration, 0);

/**
 * `time` counts in the clip's own seconds. A cut at the very start or end of a line, within
 * EPSILON, doesn't cross it.
 */
const cueCrosses = (clip: PlanClip | undefined, time: number): boolean =>
  timedItems(clip?.subtitles).some(cue => time - cue.start > EPSILON && cue.end - time > EPSILON);

/**
 * `start` and `end` are in the entry's own time and are shifted to the project's. For an entry
 * that uses 5 to 25 and sits at 30 on the timeline, the part from 15 to 25 lies at 40 to 50. Only
 * the first part keeps the story boundary, since that marks the entry's start. A flash keeps the
 * original id it already has.
 */
function partOf(entry: TimelineEntry, number: number, start: number, end: number): TimelineEntry {
  return {
    ...entry,
    ...rangeFields({ start, end }),
    id: `${entry.id}:part:${number}`,
    originalSegmentId: isFlash(entry) ? (entry.originalSegmentId ?? entry.id) : entry.id,
    timelineStart: entry.timelineStart + (start - entry.start),
    timelineEnd: entry.timelineStart + (end - entry.start),
    storyBoundary: entry.storyBoundary && number === 1,
    issues: issuesWithin(entry, { start, end }),
  };
}

/**
 * Fills one open episode after another, cutting entries wherever the target is reached. `slices`
 * holds the closed episodes, so its length is also the index of the open one and picks its hook.
 */
function durationEpisodes(timeline: TimelineEntry[], settings: EditingSettings, clips: Clips): Slice[] {
  const hooks = settings.episodeMode === 'hooks' ? [settings.firstEpisodeDuration, settings.secondEpisodeDuration] : [];
  const slices: Slice[] = [];
  let open: Slice = { entries: [], warnings: [] };
  let filled = 0;
  /** Seconds from the start of the open episode to the end of the project. */
  let left = timelineDuration(timeline);
  const openTarget = (): number => {
    const hook = hooks[slices.length];
    const target = hook ?? settings.episodeDuration;
    const rest = left - target;
    // An ending that the user has chosen stays where it is.
    const isChosen = hook !== undefined && hook !== USUAL_EPISODE_SECONDS;
    // An infinite target lets the open episode take everything left. With 242.9 seconds and a
    // target of 120, the first cut leaves 122.9; the rest after a second cut would be 2.9, so the
    // second episode runs to the end.
    return !isChosen && rest > EPSILON && rest < SHORTEST_REST_SECONDS - EPSILON ? Number.POSITIVE_INFINITY : target;
  };
  for (const entry of timeline) {
    // One entry can span several episodes: 300 seconds at a target of 120 pass here three times,
    // as parts 1 to 3.
    for (let start = entry.start, number = 1; entry.end - start > EPSILON; number++) {
      const target = openTarget();
      const end = Math.min(entry.end, start + (target - filled));
      open.entries.push(partOf(entry, number, start, end));
      // True for each part that is shorter than the whole flash, so the episodes on both sides of
      // the cut get the warning.
      if (isFlash(entry) && entry.duration - (end - start) > EPSILON)
        open.warnings.push('分集点位于闪黑转场内，转场已按项目位置分到相邻两集，请复核分集点。');
      filled += end - start;
      start = end;
      if (target - filled > EPSILON) continue;
      // Runs before the slice is pushed, while `slices.length` still tells whether the ending is
      // one of the hooks.
      if (!isFlash(entry) && cueCrosses(clips.get(entry.clipId), end))
        open.warnings.push(
          slices.length < hooks.length
            ? '手工钩子分集点位于一句字幕内，请预览确认并调整这一集的结束位置。'
            : '固定时长分集点位于一句字幕内；如需保留完整对白，请调整分集时长或使用剧情 / 场景分集。',
        );
      slices.push(open);
      open = { entries: [], warnings: [] };
      // Must come before `filled` is cleared, or `openTarget` would judge the rest from a wrong
      // remaining length.
      left -= filled;
      filled = 0;
    }
  }
  // When the last cut falls on the project's end, the open episode is empty and is left out.
  return open.entries.length ? [...slices, open] : slices;
}

/**
 * Only a cut through continuous footage of one clip can split a spoken line here. Between
 * different clips, or where footage was skipped, the boundary counts as safe.
 */
function safeBoundary(before: TimelineEntry, after: TimelineEntry, clips: Clips): boolean {
  const isContiguous = before.clipId === after.clipId && Math.abs(before.end - after.start) <= EPSILON;
  return !isContiguous || !cueCrosses(clips.get(before.clipId), before.end);
}

/**
 * A story boundary separates even equal scene keys. If either key is empty, staying in the same
 * clip counts as staying in the scene.
 */
function continuesScene(before: TimelineEntry, after: TimelineEntry): boolean {
  if (after.storyBoundary) return false;
  return before.sceneKey && after.sceneKey ? before.sceneKey === after.sceneKey : before.clipId === after.clipId;
}

/** The groups of entries that must stay in one episode. A flash belongs to the video after it. */
function sceneGroups(timeline: TimelineEntry[], clips: Clips): TimelineEntry[][] {
  const groups: TimelineEntry[][] = [];
  let flashes: TimelineEntry[] = [];
  let previous: TimelineEntry | undefined;
  for (const entry of timeline) {
    // Flashes wait here until the next video entry has settled which group is current, so they
    // move into a new group together with that entry.
    if (isFlash(entry)) {
      flashes.push(entry);
      continue;
    }
    if (!previous || (!continuesScene(previous, entry) && safeBoundary(previous, entry, clips))) groups.push([]);
    groups.at(-1)?.push(...flashes, entry);
    flashes = [];
    previous = entry;
  }
  // Flashes after the last video join its group; a timeline of flashes alone gets a group of its
  // own.
  if (!groups.length) groups.push([]);
  groups.at(-1)?.push(...flashes);
  return groups;
}

/** How many of the groups make the next episode. */
function groupsInEpisode(groups: TimelineEntry[][], target: number): number {
  let best: { count: number; isStoryCut: boolean; distance: number } | undefined;
  let total = 0;
  let count = 0;
  for (const group of groups) {
    total += lengthOf(group);
    if (total > target * LONGEST_SHARE + EPSILON) break;
    count += 1;
    if (total < target * SHORTEST_SHARE - EPSILON) continue;
    // `count` has already gone up, so this is the group after the cut. Flashes at its head are
    // passed over to reach the first video entry, which carries the flag.
    const isStoryCut = groups[count]?.find(entry => !isFlash(entry))?.storyBoundary === true;
    const distance = Math.abs(total - target);
    // A story cut beats a nearer plain cut. Between two of the same kind the nearer wins, and a
    // tie keeps the shorter episode.
    const wins = !best || (isStoryCut === best.isStoryCut ? distance < best.distance - EPSILON : isStoryCut);
    if (wins) best = { count, isStoryCut, distance };
  }
  // Used when no total falls within the limits. For scenes of 30, 150 and 30 with a target of 100,
  // the 30 is taken alone because 180 is too much; then the 150 doesn't fit at all and still
  // counts as one. Taking at least one group is what lets the loop in `sceneEpisodes` end.
  return best?.count ?? Math.max(1, count);
}

function sceneEpisodes(timeline: TimelineEntry[], { episodeDuration: target }: EditingSettings, clips: Clips): Slice[] {
  const isTooLong = (entries: TimelineEntry[]) => lengthOf(entries) > target * LONGEST_SHARE + EPSILON;
  const groups = sceneGroups(timeline, clips);
  const slices: Slice[] = [];
  while (groups.length) {
    // Whatever fits the upper limit becomes the last episode whole, even if it is far below the
    // target.
    if (!isTooLong(groups.flat())) return [...slices, { entries: groups.flat(), warnings: [] }];
    const taken = groups.splice(0, groupsInEpisode(groups, target));
    const entries = taken.flat();
    const name = `第${slices.length + 1}集`;
    const warnings: string[] = [];
    if (taken.some(isTooLong)) warnings.push(`${name}包含超出目标时长的连续场景，已保留完整场景和对白，请人工复核分集点。`);
    if (lengthOf(entries) > MAX_EPISODE_DURATION + EPSILON) warnings.push(`${name}超过 20 分钟，建议人工增加场景切点后再导出。`);
    slices.push({ entries, warnings });
  }
  return slices;
}

/**
 * Compares each entry with the last slice only, so the project order stays and a number that
 * returns later opens a new slice. A number of 0 is valid; only null means unrecognised.
 */
function filenameEpisodes(timeline: TimelineEntry[], _: EditingSettings, clips: Clips): Slice[] {
  const slices: Slice[] = [];
  for (const entry of timeline) {
    const number = filenameEpisode(clips.get(entry.clipId));
    const name = number === null ? '未分集素材' : `第${number}集`;
    if (slices.at(-1)?.name !== name) {
      const warnings = number === null ? ['部分文件名或目录未识别到集数，已将相邻素材归为“未分集素材”，请手动确认。'] : [];
      if (slices.some(slice => slice.name === name))
        warnings.push('同一文件集数出现在不相邻位置，已按项目顺序保留为独立分集，未重排素材。');
      slices.push({ entries: [], warnings, name });
    }
    slices.at(-1)?.entries.push(entry);
  }
  return slices;
}

/**
 * Looked up by `episodeMode` and called with the same three arguments, so each rule must accept
 * that order even if it ignores some.
 */
const RULES = {
  hooks: durationEpisodes,
  duration: durationEpisodes,
  scene: sceneEpisodes,
  filename: filenameEpisodes,
  none: (entries: TimelineEntry[]): Slice[] => [{ entries, warnings: [], name: '完整成片' }],
};

export function splitEpisodes(segments: readonly Segment[], raw: unknown, clips: readonly PlanClip[]): Episode[] {
  const settings = normalizeSettings(raw);
  const timeline = timelineSegments(segments, clips, settings);
  if (!timeline.length) return [];
  // Flashes are left out, so the project's clip ids name only clips whose video is used.
  const usedClips = new Set(timeline.filter(entry => !isFlash(entry)).map(entry => entry.clipId));
  // `timelineStart` and `timelineEnd` stay in project time, while `endToEnd` lays the segments out
  // from 0 within the episode. Slices without a name are numbered by position.
  return RULES[settings.episodeMode](timeline, settings, clipsById(clips)).map(({ entries, warnings, name }, index) => ({
    id: `episode-${index + 1}`,
    name: name ?? `第${index + 1}集`,
    timelineStart: entries[0]?.timelineStart ?? 0,
    timelineEnd: timelineDuration(entries),
    segments: endToEnd(entries),
    duration: lengthOf(entries),
    warnings: [...new Set(warnings)],
    effectsPrepared: true,
    projectDuration: timelineDuration(timeline),
    projectClipIds: [...usedClips],
  }));
}
