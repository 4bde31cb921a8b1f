// Episodes, their endings ("hooks") and the export wait until the user has seen and confirmed the project's effects. A signature
// records which look was seen, and which was confirmed. A changed look has another signature, so it must be confirmed again.
import { hasCurrentVision } from '../analysis/clip.ts';
import { isKept, type Project } from '../page/project.ts';
import type { SettingsForm } from '../page/settings-form.ts';
import type { Shell } from '../page/shell.ts';
import { splitEpisodes } from '../plan/episodes.ts';
import { type EditingSettings, isReframed } from '../plan/settings.ts';
import type { Episode } from '../plan/types.ts';

/** After a change of any of these settings, an earlier review of the effects no longer counts. */
export const EFFECT_KEYS = [
  'flash',
  'flashDuration',
  'flashSound',
  'flashSoundVolume',
  'watermark',
  'watermarkPosition',
  'watermarkOpacity',
  'ratio',
  'outputShortSide',
  'outputFps',
  'subtitleCleanup',
  'subtitleTop',
  'subtitleHeight',
  'subtitles',
] as const;

export const hasWatermark = (settings: EditingSettings): boolean => settings.watermark !== '' && settings.watermarkOpacity > 0;

export const episodeName = (index: number): string => `第${index + 1}集`;

interface ReviewOptions {
  shell: Shell;
  form: Pick<SettingsForm, 'settings'>;
  project: Project;
  flashSoundId(): string | undefined;
  onInvalidate(): void;
}

export type EffectsReview = ReturnType<typeof createEffectsReview>;

export function createEffectsReview({ shell, form: { settings }, project, flashSoundId, onInvalidate }: ReviewOptions) {
  const { state } = shell;
  /** The signature at the last render. */
  let currentEffectsSignature = '';
  let effectsPreviewSignature = '';
  let effectsReviewedSignature = '';

  function effectsSignature(): string {
    if (!state.plan) return '';
    const now = settings();
    return JSON.stringify([
      state.plan.segments.map(each => [each.id, each.clipId, each.start, each.end, isKept(each), each.sceneKey, each.frame]),
      EFFECT_KEYS.map(key => now[key]),
      [now.frameZoom, now.frameX, now.frameY, flashSoundId()],
      state.clips.map(clip => [clip.id, hasCurrentVision(state.clips, clip, now), clip.transcriptDone]),
    ]);
  }

  const keptSegments = () => project.activeSegments().filter(isKept);

  function requiresEffectsReview(): boolean {
    const now = settings();
    return now.flash || hasWatermark(now) || isReframed(now) || keptSegments().some(({ frame }) => frame && isReframed(frame));
  }

  function effectsReady(): boolean {
    const now = settings();
    const usedIds = new Set(keptSegments().map(segment => segment.clipId));
    const used = state.clips.filter(clip => usedIds.has(clip.id));
    if (!state.plan || !used.length) return false;
    return used.every(
      clip => (!now.flash || hasCurrentVision(state.clips, clip, now)) && (!now.subtitles || clip.transcriptDone),
    );
  }

  const effectsReviewed = (): boolean =>
    state.plan !== null && (!requiresEffectsReview() || (effectsReady() && effectsReviewedSignature === effectsSignature()));

  const effectsPreviewed = (): boolean => state.plan !== null && effectsPreviewSignature === effectsSignature();

  function invalidateEffectsReview(): void {
    effectsPreviewSignature = '';
    effectsReviewedSignature = '';
    state.hooksConfirmed = [false, false];
    onInvalidate();
  }

  /** Called with true when a frame of the project preview was painted, and with false when the preview failed. */
  function effectsShown(shown: boolean): void {
    const previewed = shown ? currentEffectsSignature : '';
    if (previewed === effectsPreviewSignature) return;
    effectsPreviewSignature = previewed;
    shell.draw();
  }

  return {
    effectsReady,
    effectsReviewed,
    effectsPreviewed,
    effectsShown,
    invalidateEffectsReview,
    renewSignature(): void {
      currentEffectsSignature = effectsSignature();
    },
    confirm(): boolean {
      if (!effectsReady() || !effectsPreviewed()) return false;
      effectsReviewedSignature = effectsPreviewSignature;
      return true;
    },
    episodes: (): Episode[] =>
      state.plan && effectsReviewed() ? splitEpisodes(state.plan.segments, settings(), state.clips) : [],
  };
}
