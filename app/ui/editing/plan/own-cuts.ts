// What the user has changed in a plan by hand, and how it stays when the plan is built again.
import { type EditingSettings, frameSettings } from './settings.ts';
import type { EditPlan, Segment } from './types.ts';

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

/** The new plan. Only the clips that the user has cut by hand keep their segments of the earlier plan. */
export function keepOwnCuts(plan: EditPlan, earlier: EditPlan | null): EditPlan {
  const clipIds = [...new Set(plan.segments.map(({ clipId }) => clipId))];
  const segments = clipIds.flatMap(id => {
    const segmentsIn = (from: EditPlan | null) => from?.segments.filter(({ clipId }) => clipId === id) ?? [];
    const cuts = segmentsIn(earlier);
    return cuts.some(cut => isCutByHand(cut, plan.settings)) ? cuts : segmentsIn(plan);
  });
  return { ...plan, segments };
}
