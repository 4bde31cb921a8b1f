// Zoom and shift of the picture, for the whole project or for the segment at the timeline's current position.
import type { Editor } from '../page/editor.ts';
import { isKept } from '../page/project.ts';
import { type Framing, frameSettings, normalizeSettings } from '../plan/settings.ts';
import { pointAt } from '../plan/timeline.ts';
import type { Segment } from '../plan/types.ts';
import type { Plans } from './plans.ts';

export type FrameScope = 'project' | 'segment';
export type FramingTools = ReturnType<typeof createFraming>;

const framingOf = ({ frameZoom, frameX, frameY }: Framing): Framing => ({ frameZoom, frameX, frameY });

export function createFraming({ shell, form, project, review, preview, outputs }: Editor, plans: Plans) {
  const { state } = shell;
  let scope: FrameScope = 'project';

  function currentFrameSegment(): Segment | undefined {
    const { kind, loading, segmentId } = preview.timeline;
    const time = preview.currentTimelineTime();
    // Keep the segment while its picture is loading. Otherwise its sliders would be disabled while the user drags them.
    if (!state.plan || kind === 'black' || (time === null && !loading)) return undefined;
    const kept = (id: string | undefined) => state.plan?.segments.find(segment => segment.id === id && isKept(segment));
    return kept(segmentId) ?? kept(pointAt(project.timeline(), time)?.segmentId);
  }

  /** What the controls edit now, and its values. */
  function target() {
    const segment = scope === 'segment' ? currentFrameSegment() : undefined;
    return { scope, segment, framing: framingOf(frameSettings(form.settings(), segment)) };
  }

  function setScope(next: FrameScope): void {
    if (shell.locked()) return;
    scope = next;
    if (scope === 'segment') plans.ensurePlan();
    shell.draw();
  }

  function applyFrameSettings(patch: Partial<Record<keyof Framing, string | number>>): void {
    if (shell.locked()) return;
    const { segment, framing: before } = target();
    if (scope === 'segment' && !segment) {
      shell.message('请先点选要调整的分段。', true);
      return;
    }
    const frame = framingOf(normalizeSettings({ ...before, ...patch }));
    const takesOwnFraming = segment && !segment.frame;
    if (!takesOwnFraming && JSON.stringify(frame) === JSON.stringify(before)) return;
    if (segment) {
      plans.replaceSegment(segment.id, { ...segment, frame });
    } else {
      form.setSettings(frame);
      form.savePreferences();
      review.invalidateEffectsReview();
      outputs.clearOutputs();
      shell.render();
    }
    // If the project preview is on, `shell.render()` has already repainted it, and it continues to play.
    if (!preview.timeline.effects) preview.showTimelinePoint(preview.currentTimelineTime() ?? preview.timeline.position, false);
  }

  function followProject(): void {
    const segment = currentFrameSegment();
    if (shell.locked() || !segment?.frame) return;
    const { frame, ...following } = segment;
    plans.replaceSegment(segment.id, following);
  }

  function chooseSegment(timelineStart: number): void {
    if (shell.locked()) return;
    scope = 'segment';
    preview.showTimelinePoint(timelineStart, false);
    shell.draw();
  }

  return { target, setScope, applyFrameSettings, followProject, chooseSegment };
}
