// The project timeline: the enabled segments one after another. If the settings ask for it, a black flash is added where the
// analysis proves a change of location. The functions here don't change the plan that they are given.
import { Failure } from '../../../rules/failure.ts';
import { isObject } from '../../../rules/records.ts';
import { normalizeSettings } from './settings.ts';
import type { PictureIssue, PlanClip, Segment, TimelineEntry, TimelinePoint } from './types.ts';
import { clippedTo, EPSILON, type Interval, readInterval, readNumber, readText, timedItems } from './values.ts';

const SHORTEST_PIECE_SECONDS = 0.05;

type ValidSegment = Omit<TimelineEntry, 'timelineStart' | 'timelineEnd'>;

/**
 * The fallback id depends on the clip's place, so the second clip without an id is `clip-2`. The
 * index must come from the full list, before any filtering.
 */
export const clipIdOf = (clip: PlanClip, index: number): string => String(clip.id ?? `clip-${index + 1}`);

/**
 * Gaps in the list are skipped but still counted, which keeps the fallback ids right. If two clips
 * share an id, the later one is found.
 */
export const clipsById = <Clip extends PlanClip>(clips: readonly Clip[]): Map<string, Clip> =>
  new Map(Array.isArray(clips) ? clips.flatMap((clip, index) => (clip ? [[clipIdOf(clip, index), clip]] : [])) : []);

export const issuesWithin = (segment: Segment, range: Interval): PictureIssue[] =>
  clippedTo(timedItems(segment.issues) as (PictureIssue & Record<string, unknown>)[], range);

/** The fields that say which part of its clip a segment is. */
export const rangeFields = ({ start, end }: Interval) => ({
  start,
  end,
  duration: end - start,
  sourceStart: start,
  sourceEnd: end,
});

/**
 * Drops what can't be played, which is disabled segments and those without a readable range, and
 * works out the derived fields again, so stale values of `duration` or `issues` in a segment don't
 * matter.
 */
export function validSegments(segments: readonly Segment[], clips: readonly PlanClip[]): ValidSegment[] {
  const index = clipsById(clips);
  if (!Array.isArray(segments)) return [];
  return segments.flatMap((segment: Segment) => {
    if (!isObject(segment) || segment.enabled === false) return [];
    const clipId = String(segment.clipId);
    const isVideo = segment.kind !== 'black';
    // A black segment, or a clip whose duration is missing or not positive, sets no upper limit
    // for the range.
    const length = isVideo ? (readNumber(index.get(clipId)?.duration) ?? 0) : 0;
    const range = readInterval(segment, length > 0 ? length : undefined);
    if (!range) return [];
    // A segment whose start was trimmed no longer begins at the story boundary.
    const boundaryAt = readNumber(segment.boundaryAt ?? segment.start) ?? Number.NaN;
    // The spread comes first so that the checked fields replace the segment's own. A boundary time
    // that can't be read is NaN, which fails the comparison, so the segment doesn't count as a
    // story boundary.
    return {
      ...segment,
      ...rangeFields(range),
      clipId,
      sceneKey: readText(segment.sceneKey, 200),
      enabled: true,
      storyBoundary: isVideo && segment.storyBoundary === true && Math.abs(range.start - boundaryAt) <= EPSILON,
      issues: isVideo ? issuesWithin(segment, range) : [],
    };
  });
}

/**
 * The proof names the scene it comes from, so it holds only while that scene is still directly
 * before. If the user turns that segment off or moves another in between, the flash goes away. Two
 * halves of a cut segment share one key and get no flash between them.
 */
const changesLocation = (before: ValidSegment, after: ValidSegment): boolean =>
  after.sceneChange === true &&
  before.kind !== 'black' &&
  after.kind !== 'black' &&
  after.sceneFromKey === before.sceneKey &&
  before.sceneKey !== '' &&
  after.sceneKey !== '' &&
  after.sceneKey !== before.sceneKey;

function flashBetween(before: ValidSegment, after: ValidSegment, seconds: number): ValidSegment {
  // The id is built from both neighbours, so the same pair gets the same flash id each time the
  // timeline is built.
  const id = `transition:${before.id}:${after.id}`;
  return {
    id,
    originalSegmentId: id,
    videoSegmentId: after.id,
    kind: 'black',
    clipId: after.clipId,
    ...rangeFields({ start: 0, end: seconds }),
    enabled: true,
    issues: [],
    sceneKey: after.sceneKey,
    storyBoundary: false,
    label: '闪黑转场',
  };
}

/** Places the segments one after another on the timeline, from 0 on. */
export function endToEnd(segments: readonly ValidSegment[]): TimelineEntry[] {
  // Each entry starts at exactly the number where the one before ended, so no rounding gap opens
  // in which `pointAt` would find nothing.
  let time = 0;
  return segments.map(segment => {
    const timelineStart = time;
    time += segment.end - segment.start;
    return { ...segment, timelineStart, timelineEnd: time };
  });
}

/** Returns the project timeline. Without settings, no flash is inserted and the entries keep their own kind. */
export function timelineSegments(segments: readonly Segment[], clips: readonly PlanClip[], raw?: unknown): TimelineEntry[] {
  const valid = validSegments(segments, clips);
  // An empty record is not the same as no settings: it gets the usual values, which include the
  // flash.
  if (raw === undefined || raw === null) return endToEnd(valid);
  const { flash, flashDuration } = normalizeSettings(raw);
  return endToEnd(
    valid.flatMap((segment, index) => {
      // The neighbour is taken from the valid segments, not from the output, so disabled segments
      // and flashes already added don't come between.
      const before = valid[index - 1];
      const entry: ValidSegment = { ...segment, kind: segment.kind === 'black' ? 'black' : 'video' };
      return flash && before && changesLocation(before, segment)
        ? [flashBetween(before, segment, flashDuration), entry]
        : [entry];
    }),
  );
}

export const timelineDuration = (entries: readonly TimelineEntry[]): number => entries.at(-1)?.timelineEnd ?? 0;

/** The point at a project time on a timeline that is already built. */
export function pointAt(entries: readonly TimelineEntry[], seconds: unknown): TimelinePoint | null {
  const time = readNumber(seconds);
  const last = entries.at(-1);
  if (time === undefined || time < 0 || !last || time - last.timelineEnd > EPSILON) return null;
  // Entries include their start but not their end, so the end of the project would belong to none.
  // It is given to the last entry, and a time past it by no more than EPSILON counts as the end
  // too.
  const isEnd = Math.abs(time - last.timelineEnd) <= EPSILON;
  const entry = isEnd ? last : entries.find(({ timelineStart, timelineEnd }) => timelineStart <= time && time < timelineEnd);
  if (!entry) return null;
  // With an entry that starts at 10.15 on the timeline and at 0 in its clip, the time 11.15 gives
  // 1. A flash starts at 0, so there this is the time since it began.
  const offset = isEnd ? entry.end : entry.start + (time - entry.timelineStart);
  const point = { clipId: entry.clipId, segmentId: entry.id, timelineTime: isEnd ? last.timelineEnd : time };
  if (entry.kind === 'black') return { kind: 'black', ...point, videoSegmentId: entry.videoSegmentId, blackOffset: offset };
  return { ...point, sourceTime: offset, ...(entry.kind && { kind: entry.kind }) };
}

export const locateTimeline = (
  segments: readonly Segment[],
  clips: readonly PlanClip[],
  seconds: unknown,
  settings?: unknown,
): TimelinePoint | null => pointAt(timelineSegments(segments, clips, settings), seconds);

/**
 * The ids are compared with each other and with the segment being cut, not with the rest of the
 * plan, so the caller has to pick ids that are new there.
 */
function areNewIds(ids: unknown, used: string): ids is [string, string] {
  const isNew = (id: unknown) => typeof id === 'string' && id !== '' && id === id.trim() && id !== used;
  return Array.isArray(ids) && ids.length === 2 && ids.every(isNew) && ids[0] !== ids[1];
}

/** The two halves of a segment, cut at a time of its clip. */
export function splitSegment(
  segment: Segment | null | undefined,
  sourceTime: unknown,
  newIds: readonly string[],
): [Segment, Segment] {
  // This check comes first because a flash has a valid range of its own and would otherwise pass
  // the tests below.
  if (segment?.kind === 'black') throw new Failure('当前画面是闪黑转场，请定位到视频画面后切开原片。');
  const start = readNumber(segment?.start);
  const end = readNumber(segment?.end);
  if (!segment || start === undefined || end === undefined || start < 0 || end <= start)
    throw new Failure('无法切割：保留区间的起止时间无效。');
  const cut = readNumber(sourceTime);
  if (cut === undefined || cut <= start || cut >= end) throw new Failure('切割位置必须位于保留区间内部，不能选在区间边界。');
  // Subtraction can fall just short of the limit: 0.3 - 0.25 gives slightly less than 0.05. The
  // allowance grows with the end time because floating-point steps do.
  const noise = 4 * Number.EPSILON * Math.max(1, end);
  if (Math.min(cut - start, end - cut) + noise < SHORTEST_PIECE_SECONDS)
    throw new Failure('切割后左右两段都必须至少保留 0.05 秒。');
  if (!areNewIds(newIds, segment.id)) throw new Failure('切割需要两个不同的新片段编号，不能重复使用原片段编号。');

  const half = (id: string, range: Interval): Segment => {
    // Each half gets a deep copy, so changing the frame of one leaves the other alone. The
    // timeline positions are left out because they described the uncut segment.
    const { timelineStart: _from, timelineEnd: _to, ...copy } = structuredClone(segment as Partial<TimelineEntry> & Segment);
    const originalSegmentId = segment.originalSegmentId ?? segment.id;
    return { ...copy, id, originalSegmentId, ...rangeFields(range), issues: issuesWithin(segment, range) };
  };
  const { boundaryAt: _at, ...second } = half(newIds[1], { start: cut, end });
  // The story boundary belongs to the original start, so it stays with the first half. The second
  // half begins in the middle of the scene and gives up the boundary with its time, reason and
  // confidence.
  return [half(newIds[0], { start, end: cut }), { ...second, storyBoundary: false, boundaryReason: '', boundaryConfidence: 0 }];
}
