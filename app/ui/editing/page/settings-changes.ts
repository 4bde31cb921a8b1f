// What has to be stopped or done again after a setting was changed: the playback, the review, the plan, the finished episodes.
import { isEpisodeLength } from '../cutting/cuts.ts';
import type { Plans } from '../cutting/plans.ts';
import { EFFECT_KEYS } from '../cutting/review.ts';
import { readNumber } from '../plan/values.ts';
import type { Editor } from './editor.ts';
import type { ControlValue, SettingKey } from './settings-form.ts';

const keys = (...names: SettingKey[]) => new Set(names);

const AUDIO = keys(
  'mute',
  'flashSound',
  'flashSoundVolume',
  'musicEnabled',
  'musicVolume',
  'originalVolume',
  'musicLoop',
  'musicStart',
  'musicFade',
  'musicDucking',
);
const EFFECTS = keys(...EFFECT_KEYS);
/**
 * The sets overlap, and `change` applies the consequences of each set that holds the key. For
 * 'mode', both the analysis progress and the plan are reset.
 */
const ANALYSIS = keys('mode', 'detect', 'subtitles', 'characters', 'flash', 'episodeMode');
const PLAN = keys('mode', 'highlightDuration');
const EPISODES = keys('episodeMode', 'firstEpisodeDuration', 'secondEpisodeDuration', 'episodeDuration');

export function createSettingsChanges({ shell, form, review, progress, preview, sounds, outputs }: Editor, plans: Plans) {
  const { state } = shell;

  /** A hook is the ending of one of the first two episodes. A valid typed length confirms it once the effects are reviewed. */
  function followWithHooks(key: SettingKey, value: ControlValue): void {
    const confirms = () => review.effectsReviewed() && isEpisodeLength(readNumber(value));
    if (key === 'episodeMode') state.hooksConfirmed = [false, false];
    // A new first length also moves the point where the second episode ends, so the second hook
    // has to be confirmed again.
    if (key === 'firstEpisodeDuration') state.hooksConfirmed = [confirms(), false];
    if (key === 'secondEpisodeDuration') state.hooksConfirmed[1] = confirms();
  }

  function change(key: SettingKey, value: ControlValue): void {
    if (shell.locked()) return;
    const { playing, position, stopAt } = preview.timeline;
    // Must be read before `stopTimeline`, so that playback can continue from here afterwards.
    // Without a current time the stored position is used.
    const playedTo = preview.currentTimelineTime() ?? position;
    if (AUDIO.has(key) || EFFECTS.has(key)) sounds.stopAudition();
    if (AUDIO.has(key) || EFFECTS.has(key) || EPISODES.has(key)) preview.stopTimeline();
    form.setSettings({ [key]: value });
    form.savePreferences();
    if (EFFECTS.has(key)) review.invalidateEffectsReview();
    if (ANALYSIS.has(key)) progress.resetAnalysisProgress();
    // A setting that affects the plan discards the plan. Any other setting discards just the
    // finished episodes, except 'remember', which changes nothing about the result.
    if (PLAN.has(key)) plans.invalidatePlan();
    else if (key !== 'remember') outputs.clearOutputs();
    // Runs after the review was invalidated, because confirming a hook depends on whether the
    // effects still count as reviewed.
    followWithHooks(key, value);
    shell.render();
    if (!AUDIO.has(key)) return;
    preview.takeSettings();
    // Playback that was interrupted for a sound setting resumes at the same place and keeps its
    // stopping point. Changes outside `AUDIO` have returned above and don't resume it.
    if (playing) preview.showTimelinePoint(playedTo, true, stopAt);
  }

  function resetPreferences(): void {
    if (shell.locked()) return;
    form.reset();
    plans.invalidatePlan();
    shell.render();
    shell.message('常用设置已重置，AI接口未改动。');
  }

  return { change, resetPreferences };
}
