// Converts the time of a clip in the source player into the time of the project.
import type { TimelineEntry } from '../plan/types.ts';
import { clamp } from '../plan/values.ts';

const TOLERANCE = 0.001;

const videoOf = (entries: readonly TimelineEntry[], clipId: string) =>
  entries.filter(entry => entry.kind !== 'black' && entry.clipId === clipId);

const distance = (entry: TimelineEntry, time: number) => Math.max(entry.start - time, 0, time - entry.end);

const within = (entry: TimelineEntry, time: number) =>
  clamp(entry.timelineStart + time - entry.start, entry.timelineStart, entry.timelineEnd);

/** Returns null for a part of the clip that isn't kept. Where two segments meet, `segmentId` says which of them counts. */
export function projectTimeOf(entries: readonly TimelineEntry[], clipId: string, time: number, segmentId: string): number | null {
  const holding = videoOf(entries, clipId).filter(entry => distance(entry, time) <= TOLERANCE);
  const entry = holding.length === 1 ? holding[0] : holding.find(({ id }) => id === segmentId);
  return entry ? within(entry, time) : null;
}

/** The nearest moment of the clip that the project keeps. */
export function nearestProjectTime(entries: readonly TimelineEntry[], clipId: string, time: number): number | null {
  const [nearest] = videoOf(entries, clipId).sort((a, b) => distance(a, time) - distance(b, time));
  return nearest ? within(nearest, time) : null;
}
