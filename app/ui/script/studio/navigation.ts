// Moving between steps, episodes and asset categories. Nothing here calls the cloud for paid work.
import { Failure } from '../../../rules/failure.ts';
import { changeDraft, remember } from '../../kit/draft-change.ts';
import { needsAdaptation, needsScriptPreparation } from '../core/adaptation.ts';
import { episodePartition, newEpisode } from '../core/episodes.ts';
import { studioSettings } from '../core/settings.ts';
import type { AssetKind, NovelScriptDraft, SkillRef, StudioEpisode } from '../core/types.ts';
import { assetBatchFor } from '../assets/extraction/core.ts';
import type { AssetFilter, StudioStep } from './contract.ts';
import { awaitsReview, pendingJob } from './job-states.ts';
import type { StudioSession } from './session.ts';

export const emptyEpisode = (draft: NovelScriptDraft): StudioEpisode =>
  newEpisode({ title: `第 ${draft.episodes.length + 1} 集`, script: '', episodeConfirmed: false, inputKind: 'novel' });

export type Navigation = ReturnType<typeof createNavigation>;

export function createNavigation(session: StudioSession, onScriptStep: () => void) {
  const { host, view, plugins } = session;
  let preparingAi = false;

  const loadModels = () => session.attempt(() => host.models());
  const loadAdaptationModels = () => session.adaptationMode() && loadModels();

  async function switchStep(next: StudioStep): Promise<void> {
    if (session.blocked() || (session.hasWork() && (next === 'style' || next === 'batch'))) return;
    host.guard();
    if (view.stylePending && next !== 'style') return;
    if ((next === 'shots' || next === 'batch') && needsScriptPreparation(session.episode())) {
      host.status('请先生成并确认本集剧本，再继续制作。', true);
      return;
    }
    const previous = view.step;
    if (next !== 'shots') plugins.assets.closeShotSkills();
    view.step = next;
    if (next === 'script') plugins.assets.style.refresh();
    session.showActivity(session.currentTask());
    session.render();
    const needsModels =
      next === 'assets' ? previous !== 'assets' : next === 'shots' ? !session.splitsManually() : session.adaptationMode();
    if (needsModels) await host.models();
    if (next === 'script') onScriptStep();
  }

  /** With `recover`, an interrupted split may continue even if the episode's range is no longer confirmed. */
  function episodeReady(recover = false): boolean {
    const episode = session.episode();
    if (needsScriptPreparation(episode)) {
      host.status('请先生成并确认本集剧本，再制作分镜。', true);
      return false;
    }
    if (episodePartition(episode).ready || (recover && pendingJob(episode?.shotBatch))) return true;
    view.step = 'script';
    session.render();
    host.status('请先确认分集，再选择一集切分镜头。', true);
    return false;
  }

  async function openAi(): Promise<void> {
    if (session.locked() || !episodeReady(true)) return;
    view.step = 'shots';
    view.aiOpen = true;
    session.render();
    await host.models();
  }

  /** Selects an episode without saving, and goes to a step. Returns false if the episode is no longer in the draft. */
  function goTo(episode: StudioEpisode, step: StudioStep): boolean {
    const draft = session.openDraft();
    if (!draft.episodes.includes(episode)) return false;
    draft.selected = draft.episodes.indexOf(episode);
    view.step = step;
    view.aiOpen = false;
    session.render();
    return true;
  }

  async function applyShotSkill(rules: string, shotSkill: SkillRef | undefined): Promise<void> {
    const draft = session.openDraft();
    if (session.locked()) throw new Failure('当前正在处理，请稍后选择');
    const choose = () => {
      draft.studio = { ...studioSettings(draft), rules, shotSkill };
    };
    await changeDraft([remember(draft, 'studio')], choose, () => host.save().then(() => host.guard()));
    session.render();
  }

  return {
    switchStep,
    episodeReady,
    openAi,

    /** Leaves the AI settings if the selected episode can't be split yet, and shows its source text instead. */
    settle(): void {
      const episode = session.episode();
      if (view.step !== 'shots') view.aiOpen = false;
      if (!view.aiOpen || pendingJob(episode?.shotBatch) || (episodePartition(episode).ready && !needsAdaptation(episode)))
        return;
      view.aiOpen = false;
      view.step = 'script';
      queueMicrotask(loadAdaptationModels);
    },

    async openAiSource({ keepSettings = false } = {}): Promise<void> {
      if (!(keepSettings && view.aiOpen)) await switchStep('script');
    },

    prepareAi(): void {
      if (preparingAi) return;
      preparingAi = true;
      session.attempt(async () => {
        try {
          // The caller is in the middle of a redraw. Let it finish first.
          await Promise.resolve();
          if (view.step === 'script' && plugins.workbench.intakeMode() === 'ai' && session.readyForAi()) await openAi();
        } finally {
          preparingAi = false;
        }
      });
    },

    /** Shows the assets of the selected episode, even if those of the whole project were shown last. */
    openEpisodeAssets(): Promise<void> {
      view.assetScope = 'current';
      return switchStep('assets');
    },

    openManual(): void {
      if (!session.locked() && episodeReady()) plugins.workbench.open('manual');
    },

    openTemplate(): void {
      if (episodeReady()) plugins.template.open();
    },

    openShotSkills(): void {
      const { rules, shotSkill } = studioSettings(session.openDraft());
      plugins.assets.openShotSkills({ text: rules, selected: shotSkill }, applyShotSkill);
    },

    exitImport(): void {
      view.aiOpen = false;
      view.step = episodePartition(session.episode()).ready ? 'shots' : 'style';
      session.render();
    },

    openEpisode(episode: StudioEpisode): void {
      if (goTo(episode, 'script')) loadAdaptationModels();
    },

    showScreenplay(episode: StudioEpisode): void {
      if (!goTo(episode, 'shots')) return;
      plugins.workbench.closeIntake();
      plugins.workbench.revealScreenplay();
    },

    /** Called from the sidebar, which can be used while a task runs. */
    selectEpisode(index: number): void {
      if (session.blocked()) return;
      host.edit(() => {
        const episode = session.openDraft().episodes[index];
        if (!episode || !goTo(episode, 'shots')) return;
        session.collapsedEpisodes.delete(episode.id);
        session.settleActivity();
        session.showActivity();
      });
    },

    /** Called from the list in the intake dialog. */
    chooseEpisode(index: number): void {
      session.change(draft => {
        draft.selected = index;
      });
      loadAdaptationModels();
    },

    /** A click on an episode's heading among the shots: folds or unfolds the selected episode, and opens any other. */
    toggleEpisode(episode: StudioEpisode): void {
      if (session.locked()) return;
      if (episode === session.episode()) {
        if (!session.collapsedEpisodes.delete(episode.id)) session.collapsedEpisodes.add(episode.id);
        session.render();
        return;
      }
      session.change(() => {
        goTo(episode, needsScriptPreparation(episode) ? 'script' : 'shots');
        session.collapsedEpisodes.delete(episode.id);
      });
      loadAdaptationModels();
    },

    addEpisode(): void {
      view.step = 'script';
      session.render();
      session.change(draft => {
        draft.selected = draft.episodes.push(emptyEpisode(draft)) - 1;
        draft.mode = 'script';
        host.status('粘贴或导入网文，选择分集方式。');
        requestAnimationFrame(() => document.getElementById('novelSource')?.focus());
      });
      loadAdaptationModels();
    },

    setRatio(ratio: string): void {
      session.change(draft => {
        draft.studio = { ...studioSettings(draft), ratio };
      });
    },

    selectAssetScope(value: string): void {
      const index = session.draft()?.episodes.findIndex(episode => episode.id === value) ?? -1;
      if (session.blocked() || (value !== 'all' && index < 0)) return;
      host.edit(() => {
        view.assetScope = value === 'all' ? 'all' : 'current';
        if (index >= 0) session.openDraft().selected = index;
      });
      session.render();
    },

    /** With `keepScope`, the view doesn't switch between the episode's assets and those of the whole project. */
    async selectCategory(kind: AssetFilter, { keepScope = false } = {}): Promise<void> {
      if (session.blocked() || view.stylePending) return;
      const draft = session.openDraft();
      const entered = view.step !== 'assets';
      const undo = remember(view, 'filter', 'assetScope', 'step');
      if (!keepScope && (entered || kind === 'all')) view.assetScope = draft.episodes.length === 1 ? 'current' : 'all';
      view.filter = kind;
      view.step = 'assets';
      try {
        if (kind !== 'all' && !(await plugins.assets.selectKind(kind))) undo();
      } catch (error) {
        undo();
        throw error;
      } finally {
        session.render();
      }
      if (entered) loadModels();
    },

    /** Shows the result of a finished extraction, and opens its review if that is still to be done. */
    async openExtracted(episode: StudioEpisode, kind: AssetKind = 'character'): Promise<void> {
      const draft = session.openDraft();
      const reachable = () => session.holds(draft, episode) && !session.blocked();
      const reviewDue = () => awaitsReview(assetBatchFor(episode, kind));
      if (!reachable()) return;
      if (!(view.step === 'assets' && view.filter === 'all' && reviewDue())) {
        if (!(await plugins.assets.selectKind(kind)) || !reachable()) return;
        const entered = view.step !== 'assets';
        host.edit(() => {
          view.filter = kind;
          view.assetScope = 'current';
          goTo(episode, 'assets');
        });
        if (entered) loadModels();
      }
      if (reviewDue()) plugins.assets.openReview(episode, kind);
    },

    async openCompleted(step: 'shots' | 'script', episode: StudioEpisode): Promise<void> {
      const draft = session.openDraft();
      if (!session.holds(draft, episode) || session.blocked()) return;
      // Select the episode first: `switchStep` checks whether the selected episode is ready for the step.
      session.change(() => {
        draft.selected = draft.episodes.indexOf(episode);
      });
      await switchStep(step);
    },
  };
}
