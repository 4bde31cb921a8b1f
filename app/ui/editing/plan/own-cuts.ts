// What the user has changed in a plan by hand, and how it stays when the plan is built again.
import { type EditingSettings, frameSettings } from './settings.ts';
import { rangeFields } from './timeline.ts';
import type { EditPlan, Segment } from './types.ts';
import { clippedTo } from './values.ts';

/** Half of the step in which the page shows a segment's times. */
const SAME_SECONDS = 0.005;

/** True if the user has split, trimmed, framed or switched off the segment. A change that was taken back doesn't count. */
export function isCutByHand(segment: Segment, settings: EditingSettings): boolean {
  const { start, end, planned = { start: Number.NaN, end: Number.NaN } } = segment;
  const hasPlannedTimes = Math.abs(start - planned.start) <= SAME_SECONDS && Math.abs(end - planned.end) <= SAME_SECONDS;
  const framing = frameSettings(settings, segment);
  const hasOwnFraming = (['frameZoom', 'frameX', 'frameY'] as const).some(key => framing[key] !== settings[key]);
  return segment.enabled === false || segment.originalSegmentId !== undefined || !hasPlannedTimes || hasOwnFraming;
}

/** The user's cut with the scene and the problems that the new plan has found there. */
function withNewScene(cut: Segment, found: readonly Segment[]): Segment {
  const { id, originalSegmentId, enabled, frame, planned } = cut;
  const middle = (cut.start + cut.end) / 2;
  const scene = found.findLast(({ start }) => start <= middle) ?? cut;
  const issues = found.flatMap(segment => segment.issues ?? []);
  return { ...scene, id, originalSegmentId, enabled, frame, planned, ...rangeFields(cut), issues: clippedTo(issues, cut) };
}

/** The new plan. Clips that the user has cut by hand keep their cuts of the earlier plan. */
export function keepOwnCuts(plan: EditPlan, earlier: EditPlan | null): EditPlan {
  const clipIds = [...new Set(plan.segments.map(({ clipId }) => clipId))];
  const segments = clipIds.flatMap(id => {
    const segmentsIn = (from: EditPlan | null) => from?.segments.filter(({ clipId }) => clipId === id) ?? [];
    const cuts = segmentsIn(earlier);
    const found = segmentsIn(plan);
    return cuts.some(cut => isCutByHand(cut, plan.settings)) ? cuts.map(cut => withNewScene(cut, found)) : found;
  });
  return { ...plan, segments };
}
