// Puts the page's features together, and handles what concerns the whole page: drawing, start, end and restart.
import { Failure } from '../../../rules/failure.ts';
import { abort } from '../../kit/media/clips/job.ts';
import { createAiSettings } from '../analysis/ai-settings.ts';
import { createAnalysis } from '../analysis/analysis.ts';
import { hasCurrentVision, needsVision } from '../analysis/clip.ts';
import { createClipList } from '../analysis/clip-list.ts';
import { createAnalysisProgress } from '../analysis/progress-display.ts';
import { createCuts } from '../cutting/cuts.ts';
import { createFraming } from '../cutting/framing.ts';
import { createPlans } from '../cutting/plans.ts';
import { createEffectsReview } from '../cutting/review.ts';
import { createPlayback } from '../playback.ts';
import { createDialogueTrack } from '../workflow/dialogue-track.ts';
import { createSnapshots } from '../workflow/snapshot.ts';
import { createWorkflowImport } from '../workflow/workflow-import.ts';
import type { Editor } from './editor.ts';
import { tellEmbedder } from './embedding.ts';
import { createLayout } from './layout.ts';
import { createProject } from './project.ts';
import { createRouter } from './router.ts';
import { createSettingsChanges } from './settings-changes.ts';
import { createSettingsForm } from './settings-form.ts';
import { createShell } from './shell.ts';

export type EditingPage = ReturnType<typeof createEditingPage>;

/** `draw` redraws the page from its current state. */
export function createEditingPage(draw: () => void) {
  // `render` can be passed here because functions are hoisted, but it uses `workflow`, `review`
  // and `preview`, which get their values further down. Calling it while the page is still being
  // put together would throw.
  const shell = createShell({ draw, render });
  const { state } = shell;
  const form = createSettingsForm(shell.message);
  const project = createProject(state, form);
  const progress = createAnalysisProgress(draw);
  const router = createRouter(draw);
  const layout = createLayout(draw);
  const review = createEffectsReview({
    shell,
    form,
    project,
    // The review and the playback need each other. These functions look up `sounds` and `preview`
    // only when called, and by then the playback exists.
    flashSoundId: (): string | undefined => sounds.flashSound?.id,
    onInvalidate: (): void => preview.takeSettings(),
  });
  // The promise replaces this placeholder at once with its own resolver, which `start` calls
  // later.
  let started = (): void => {};
  const ready = new Promise<void>(resolve => (started = resolve));

  const playback = createPlayback({
    state,
    ready,
    render,
    ended: () => state.ended,
    locked: shell.locked,
    message: shell.message,
    badge: shell.badge,
    settings: form.settings,
    // Only stores the values. Unlike a change in the settings form, it stops no playback and
    // discards no results, so callers such as the music import do that themselves.
    changeSettings(patch) {
      form.setSettings(patch);
      form.savePreferences();
    },
    activeSegments: project.activeSegments,
    timeline: project.timeline,
    dialogueIsStale: project.dialogueIsStale,
    needsVision,
    // A clip that is no longer in the list has no current vision, so the answer is false.
    hasCurrentVision: (id, settings) => state.clips.some(clip => clip.id === id && hasCurrentVision(state.clips, clip, settings)),
    effectsReviewed: review.effectsReviewed,
    invalidateEffectsReview: review.invalidateEffectsReview,
    effectsShown: review.effectsShown,
    episodes: review.episodes,
    route: () => router.current() ?? 'home',
    reveal,
  });
  const { preview, expanded, sounds, outputs } = playback;

  const editor: Editor = { shell, form, project, review, progress, router, layout, preview, expanded, sounds, outputs };
  // The order follows the dependencies: framing and the AI settings need the plans, and the
  // workflow needs the plans and the AI settings.
  const plans = createPlans(editor);
  const framing = createFraming(editor, plans);
  const ai = createAiSettings(editor, plans);
  const workflow = {
    ...createWorkflowImport(editor, plans, ai),
    ...createSnapshots(editor, plans, ai),
    ...createDialogueTrack(editor),
  };

  // The view has to change first, because `bringIntoView` looks for the element in the document
  // and finds only what has been drawn.
  function reveal(route: string, elementId: string): void {
    router.go(route);
    layout.bringIntoView(elementId);
  }

  function render(): void {
    workflow.saveWorkflowDraft();
    // Must come before `updateTimelinePosition`, which may paint a preview. The signature records which effects were previewed.
    review.renewSignature();
    preview.updateTimelinePosition();
    draw();
    // Comes last, so the embedding page hears of a change only after the view shows it.
    tellEmbedder('editing:state');
  }

  function start(): void {
    router.init({
      beforeChange() {
        expanded.closeExpandedPreview(false);
        playback.pauseAll();
      },
    });
    // `finally` opens the page even if the configuration can't be loaded, so whatever waits for
    // `ready` doesn't wait forever.
    void ai.loadConfig().finally(started);
  }

  // The draft must be saved while the clips and the plan still exist, or it would record an
  // emptied project. `ended` is set before the job is aborted, so that code reacting to the abort
  // already sees that the page has ended.
  function cleanup(): void {
    outputs.cancelTransfer();
    workflow.saveWorkflowDraft();
    state.ended = true;
    abort(state.job);
    progress.finishAnalysisProgress('cancelled');
    sounds.stopAudition();
    // `resetFlashSound` would do nothing while the page is locked, and it would redraw a page that
    // is being closed.
    sounds.setFlashSound(null);
    preview.clearSource();
    outputs.clearOutputs();
    sounds.setMusic(null);
    // Changes the existing object and doesn't replace it, because the other features hold a
    // reference to it.
    Object.assign(state, { dialogue: null, clips: [], plan: null });
  }

  // Doesn't count a custom flash sound, a dialogue track or a plan. `mayRestart` checks those
  // separately.
  const holdsWork = (): boolean => state.clips.length > 0 || outputs.list.length > 0 || sounds.music !== null;

  function settingsAreStored(): boolean {
    // An invalid field shows what the user has typed, while the settings hold the nearest valid value.
    if (document.querySelector('[id^="autoEdit"]:invalid')) return false;
    try {
      // Compares text, so both objects must also list their keys in the same order to count as
      // equal.
      return JSON.stringify(form.storedSettings()) === JSON.stringify(form.settings());
    } catch {
      throw new Failure('暂时无法核对自动剪辑设置是否已保存，请检查本机存储后再重启更新。');
    }
  }

  // Returns true or throws the reason to show to the user. `discardUnsaved` gives up work and
  // unsaved settings, but it never skips the first check: running work or a loading timeline
  // blocks the restart either way.
  function mayRestart({ discardUnsaved }: { discardUnsaved: boolean }): true {
    if (shell.locked() || preview.timeline.loading) throw new Failure('自动剪辑仍在读取、处理或保存，请完成后再重启更新。');
    if (discardUnsaved) return true;
    if (holdsWork() || sounds.flashSound || state.dialogue || state.plan)
      throw new Failure('自动剪辑中还有素材、声音或剪辑结果，请先保存需要的内容并关闭剪辑项目，再重启更新。');
    if (ai.hasUnsavedFields()) throw new Failure('自动剪辑的 AI 接口配置尚未保存，请先保存或恢复原值，再重启更新。');
    if (!settingsAreStored())
      throw new Failure('自动剪辑设置尚未保存，请开启“记住我的常用设置”并确认保存成功，或重置设置后再重启更新。');
    return true;
  }

  return {
    ...editor,
    playback,
    plans,
    framing,
    ai,
    workflow,
    clipList: createClipList(editor, plans),
    analysis: createAnalysis(editor, plans, ai),
    cuts: createCuts(editor, plans, framing),
    settings: createSettingsChanges(editor, plans),
    ready,
    reveal,
    start,
    cleanup,
    holdsWork,
    mayRestart,
  };
}
