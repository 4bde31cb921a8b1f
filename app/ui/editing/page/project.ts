// Values that are computed from the clips, the plan and the settings.
import { clock } from '../plan/clock.ts';
import { timelineDuration, timelineSegments } from '../plan/timeline.ts';
import type { Segment, TimelineEntry } from '../plan/types.ts';
import type { SettingsForm } from './settings-form.ts';
import type { PageState } from './shell.ts';

export type Project = ReturnType<typeof createProject>;

export const isKept = (segment: Segment): boolean => segment.enabled !== false;

export function createProject(state: PageState, { settings }: SettingsForm) {
  /** The plan's segments, or all clips in full length while there is no plan. */
  const activeSegments = (): Segment[] =>
    state.plan?.segments ??
    state.clips.map(clip => ({ id: `${clip.id}:project`, clipId: clip.id, start: 0, end: clip.duration, enabled: true }));

  let known: { from: unknown[]; entries: TimelineEntry[] } = { from: [], entries: [] };
  /** Used many times per preview frame, so it is only computed again when the plan, the clips or the settings are new objects. */
  function timeline(): TimelineEntry[] {
    const from = [state.plan, state.clips, settings()];
    if (from.some((part, at) => part !== known.from[at]))
      known = { from, entries: timelineSegments(activeSegments(), state.clips, settings()) };
    return known.entries;
  }
  const duration = () => timelineDuration(timeline());

  /** Identifies the current timeline. Stored with a dialogue track, to notice when the timeline has changed since. */
  function timelineSignature(): string {
    const segments = activeSegments().map(segment => [segment.clipId, segment.start, segment.end, isKept(segment)]);
    return JSON.stringify([segments, settings().flash, settings().flashDuration]);
  }

  return {
    activeSegments,
    timeline,
    timelineSignature,
    duration,
    flashes: () => timeline().filter(entry => entry.kind === 'black'),
    timelineSummary: () => `${activeSegments().filter(isKept).length} 个保留区间 · 成片总长 ${clock(duration())}（包含闪黑）`,
    clipOf: (id: string | undefined) => state.clips.find(clip => clip.id === id),
    dialogueIsStale: () => state.dialogue !== null && state.dialogue.signature !== timelineSignature(),
  };
}
