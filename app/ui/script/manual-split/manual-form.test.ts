/*
 * Drives the manual split form with a stubbed page and fake timers. `opened` builds a draft of two
 * episodes, opens the form on the first and returns the mocks that record saving and closing. The
 * tests then change the form or the draft directly and read the form's state. A preview target of
 * null means that saving would create a new episode.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { draftOf, episodeOf } from '../core/test-drafts.ts';
import type { StudioEpisode } from '../core/types.ts';
import { createManualForm } from './manual-form.ts';

// The preview follows typing after a delay, which the tests pass by advancing the clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function opened(fields: Partial<StudioEpisode> = {}) {
  const episode = episodeOf('镜头1：甲\r\n镜头2：乙', fields);
  const draft = draftOf(episode, episodeOf('镜头1：别集'));
  const applyManual = vi.fn();
  const closeIntake = vi.fn();
  const leaveIntake = vi.fn();
  const form = createManualForm({
    ...{
      draft: () => draft,
      // Looks up the selection on each call, so a test can switch episodes by setting
      // `draft.selected`.
      episode: () => draft.episodes[draft.selected],
      locked: () => false,
      guard() {},
      render() {},
      applyManual,
    },
    plugins: { workbench: { intakeMode: () => 'manual', closeIntake, leaveIntake } },
  });
  form.open();
  return { form, draft, episode, applyManual, closeIntake };
}

it('saves only when the preview matches the input, and saves an edited text as a new episode', async () => {
  const { form, episode, applyManual } = opened();
  expect(form.state().preview?.target).toBe(episode);
  // One shot more than the 50 that the preview shows, so the test can tell that all 51 are saved.
  form.change({ text: '镜头1：甲\n'.repeat(51) });
  // The clock hasn't moved, so the preview still belongs to the earlier text and nothing may be
  // saved.
  await form.save();
  expect(applyManual).not.toHaveBeenCalled();
  vi.advanceTimersByTime(120);
  expect(form.state().status.text).toContain('已识别 51 镜。预览前 50 镜');
  await form.save();
  expect(applyManual.mock.calls[0]?.[0]).toMatchObject({ target: null, shots: { length: 51 } });
});

it('shows edits that were made on the other tab, unless the user has typed a text here', () => {
  const { form, episode } = opened();
  episode.script = '镜头1：丙';
  form.resume();
  expect(form.state().preview).toMatchObject({ text: '镜头1：丙', target: episode });
  form.change({ rule: 'custom', prefix: '分镜' });
  // Changing the rule doesn't count as typing a text, so the form still follows the episode and
  // keeps the custom prefix.
  episode.script = '分镜1：丁';
  form.resume();
  expect(form.state().preview).toMatchObject({ text: '分镜1：丁', target: episode, rules: { prefix: '分镜' } });
  form.change({ text: '分镜1：手工' });
  episode.script = '分镜1：戊';
  form.resume();
  expect(form.state().preview).toMatchObject({ text: '分镜1：手工', target: null });
});

it('keeps typed text when another episode is selected, until the text is saved or discarded', async () => {
  const { form, draft } = opened();
  const shown = () => {
    form.open();
    return [form.state().input.text, form.unsaved()];
  };
  form.change({ text: '镜头1：手工' });
  draft.selected = 1;
  expect(shown()).toEqual(['镜头1：手工', true]);
  expect(form.state().preview?.target).toBeNull();
  // The earlier call of `shown` opened the form again and the preview has the typed text, so this
  // save goes through without advancing the clock.
  await form.save();
  expect(shown()[0]).toBe('镜头1：别集');
  form.change({ text: '镜头1：作废' });
  form.discard();
  expect(shown()[0]).toBe('镜头1：别集');
});

it('saves the shots as a new episode if the selected one is a novel that has no screenplay yet', () => {
  expect(opened({ inputKind: 'novel' }).form.state().preview?.target).toBeNull();
});

it('saves once when the button is pressed twice, and keeps the preview when the save fails', async () => {
  const { form, applyManual, closeIntake } = opened();
  // Only the first call fails, so the later save can succeed with the preview that was kept.
  applyManual.mockRejectedValueOnce(new Error('保存失败'));
  // Both calls start before either has finished, as with a double press.
  await Promise.all([form.save(), form.save()]);
  expect([applyManual.mock.calls.length, closeIntake.mock.calls.length, form.state().status.text]).toEqual([1, 0, '保存失败']);
  await form.save();
  expect(closeIntake).toHaveBeenCalledOnce();
});
