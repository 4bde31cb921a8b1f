// Runs that extract assets or split episodes into shots: which episodes, which kind, the user's consent, and the final notice.
import { ASSET_KINDS } from '../../../../rules/asset-kinds.ts';
import { Failure } from '../../../../rules/failure.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { assetBatches, assetBatchFor, extractionLabel } from '../../assets/extraction/core.ts';
import { needsScriptPreparation } from '../../core/adaptation.ts';
import { studioStale } from '../../core/batches.ts';
import { studioAssetSource, studioSettings } from '../../core/settings.ts';
import type { AssetKind, BatchKind, NovelScriptDraft, StudioEpisode, StudioRunPlan, StudioSettings } from '../../core/types.ts';
import type { Completion } from '../completion.ts';
import type { StudioTask } from '../contract.ts';
import { awaitsReview, jobUnderReview, pendingJob, pendingShots } from '../job-states.ts';
import type { Navigation } from '../navigation.ts';
import { assetScopeOf, type StudioSession } from '../session.ts';
import type { JobPlace } from './jobs.ts';
import { batchOf, produce } from './produce.ts';
import { checkpoint, startTask } from './tasks.ts';

const NO_SCRIPT = '请先新增或导入剧本';

export interface RunOptions {
  /** True to run every episode with a script, not just the selected one. */
  all?: boolean;
  /** The plan of a run that was cut off. */
  plan?: StudioRunPlan;
  /** The kind of this step in an extraction of all kinds. The user has agreed to the whole extraction already. */
  groupKind?: AssetKind;
  /** True if the user has pressed "沿用原编号提交". */
  resubmit?: boolean;
}

export const draftName = (draft: NovelScriptDraft): string => draft.name || '当前剧本';

function chosenEpisodes(draft: NovelScriptDraft, all: boolean): StudioEpisode[] {
  return draft.episodes.filter((episode, index) => (all ? episode.script.trim() : index === draft.selected));
}

function assertExtractable(draft: NovelScriptDraft, episode: StudioEpisode, settings: StudioSettings): void {
  if (needsScriptPreparation(episode) && !pendingJob(batchOf(episode, 'assets', settings.extractionKind))) {
    throw new Failure('所选范围还有剧本未确认，请逐集改编并确认后再提取资产');
  }
  // If a request was already sent, its answer is fetched even if the shots have changed since.
  if (settings.extractionSource !== 'shots' || pendingJob(batchOf(episode, 'assets', settings.extractionKind))) return;
  if (!studioAssetSource(episode, settings)) {
    const selected = Object.hasOwn(settings.extractionShotIds ?? {}, episode.id);
    throw new Failure(`${episode.title} ${selected ? '未选择分镜，请勾选后提取' : '还没有分镜，请先切分或选择从原文提取'}`);
  }
  if (studioStale(episode.shotBatch, episode, draft) || pendingShots(episode).length > 0) {
    throw new Failure(`${episode.title} 分镜已变化或有待确认描述，请先完成后再提取`);
  }
}

/** The kinds that at least one of these episodes has no extraction for. A batch without a kind counts for every kind. */
function missingKinds(episodes: StudioEpisode[]): AssetKind[] {
  const has = (episode: StudioEpisode, kind: AssetKind) =>
    assetBatches(episode).some(({ assetKind = kind }) => assetKind === kind);
  return ASSET_KINDS.filter(kind => !episodes.every(episode => has(episode, kind)));
}

export type Runs = ReturnType<typeof createRuns>;

export function createRuns(
  session: StudioSession,
  { navigation, completion, openReview }: { navigation: Navigation; completion: Completion; openReview(place: JobPlace): void },
) {
  const { host, view, plugins } = session;

  /**
   * Returns undefined if characters are wanted and an older draft has an unfinished batch of all kinds, because that batch is
   * continued.
   */
  function kindToExtract(targets: StudioEpisode[], { plan, groupKind }: RunOptions): AssetKind | undefined {
    if (plan) return plan.assetKind;
    const kind = groupKind ?? session.extractionKind();
    const combined = targets
      .map(episode => assetBatchFor(episode, kind))
      .some(batch => batch && !batch.assetKind && !batch.complete);
    return combined ? undefined : kind;
  }

  async function extractionSettings(
    draft: NovelScriptDraft,
    assetKind: AssetKind | undefined,
    resuming: boolean,
  ): Promise<StudioSettings> {
    if (!assetKind) return { ...studioSettings(draft), extractionKind: undefined };
    const perKind = { extractionKind: assetKind, extractionConfigVersion: 1 } as const;
    if (!resuming && draft.studio?.extractionConfigVersion !== 1) {
      const upgrade = () => Object.assign(draft, { studio: { ...studioSettings(draft), ...perKind } });
      await changeDraft([remember(draft, 'studio')], upgrade, () => host.save());
    }
    return structuredClone({ ...studioSettings(draft, assetKind), ...perKind });
  }

  /** Opens the review instead of showing a notice. Returns false if it wasn't opened, for example on another step. */
  function presentExtraction(task: StudioTask, targets: StudioEpisode[], first: StudioEpisode): boolean {
    const selected = session.episode();
    const showsTarget = view.assetScope === 'current' && selected !== undefined && targets.includes(selected);
    if (view.step !== 'assets' || document.querySelector('dialog[open]')) return false;
    if (view.filter === 'all') {
      return (view.assetScope === 'all' || showsTarget) && !session.blocked() && plugins.assets.openReview(first, task.assetKind);
    }
    const due = showsTarget && session.taskScope() === task.scope && awaitsReview(batchOf(selected, 'assets', task.assetKind));
    return due && !session.locked() && plugins.assets.openReview(selected, task.assetKind);
  }

  function announce(draft: NovelScriptDraft, task: StudioTask, kind: BatchKind, targets: StudioEpisode[], all: boolean): void {
    const { assetKind } = task;
    const first = targets.find(episode => awaitsReview(batchOf(episode, kind, assetKind))) ?? targets[0];
    if (!first) return;
    const range = all ? `整部剧本 ${targets.length} 集` : first.title;
    if (kind === 'shots') {
      completion.notify({ kind, detail: `${draftName(draft)} · ${range}`, go: () => navigation.openCompleted('shots', first) });
      return;
    }
    completion.notify({
      kind,
      assetKind,
      detail: `${draftName(draft)} · ${extractionLabel(assetKind)}提取 · ${range}`,
      go: () => navigation.openExtracted(first, assetKind),
      onCurrent: () => presentExtraction(task, targets, first),
    });
  }

  /** Runs an extraction or a split. Returns true if it finished without a stop or an error. */
  async function run(options: RunOptions = {}): Promise<boolean> {
    const { plan, groupKind, resubmit = false } = options;
    const all = (plan ?? options).all ?? false;
    const draft = session.openDraft();
    const extracts = plan ? plan.kind === 'assets' : groupKind !== undefined || view.step === 'assets';
    const kind = extracts ? 'assets' : 'shots';
    if (!plan && !extracts && !navigation.episodeReady(true)) return false;
    const targets = plan
      ? plan.episodeIds.flatMap(id => draft.episodes.filter(episode => episode.id === id))
      : chosenEpisodes(draft, all);

    for (const episode of extracts ? [] : targets) {
      const batch = episode.shotBatch;
      const job = jobUnderReview(batch);
      if (!batch || !job || studioStale(batch, episode, draft)) continue;
      openReview({ draft, episode, batch, job });
      return false;
    }

    const assetKind = extracts ? kindToExtract(targets, options) : undefined;
    let completed = false;
    async function work(task: StudioTask): Promise<void> {
      task.plan = plan;
      if (targets.length === 0) throw new Failure(NO_SCRIPT);
      if (all && !plan && !groupKind) {
        const agreed = await siteConfirm({
          variant: 'notice',
          title: extracts ? `提取整部剧本${extractionLabel(assetKind)}？` : `处理 ${targets.length} 集？`,
          description: `共 ${targets.length} 集，将按原文完整分批处理，已完成结果保留，待确认请求查询原编号。调用配置接口可能产生费用。`,
          confirmText: '开始处理',
        });
        if (!agreed) return;
      }
      const resuming = plan !== undefined;
      const settings = extracts ? await extractionSettings(draft, assetKind, resuming) : studioSettings(draft);
      if (extracts) for (const episode of targets) assertExtractable(draft, episode, settings);
      await checkpoint(session, task, {
        kind,
        all,
        episodeIds: targets.map(episode => episode.id),
        ...(assetKind && { assetKind }),
      });
      const production = { task, draft, kind, settings, confirmedAll: all, resuming, resubmit } as const;
      for (const episode of targets) if (task.stop || !(await produce(session, production, episode))) return;
      completed = true;
      // A resumed extraction of all kinds continues only the kind that was cut off. Tell the user which kinds are left.
      const left = plan && extracts ? missingKinds(targets).map(extractionLabel).join('、') : '';
      if (left) task.message(`${task.text}${left}尚未提取。`);
    }

    const task = await startTask(session, work, extracts ? assetScopeOf(assetKind) : 'shots');
    if (!task || !completed || task.error || task.stop) return false;
    announce(draft, task, kind, targets, all);
    return true;
  }

  /** Extracts characters, then scenes, then props. */
  async function runAllAssets(all: boolean): Promise<void> {
    if (session.locked() || session.hasWork()) return;
    const draft = session.openDraft();
    const selected = session.episode();
    const count = chosenEpisodes(draft, all).length;
    if (count === 0) throw new Failure(NO_SCRIPT);
    const sequence = { stop: false };
    session.allExtraction = sequence;
    session.render();
    try {
      const agreed = await siteConfirm({
        variant: 'notice',
        title: `提取${all ? '整部剧本' : '本集'}全部资产？`,
        description: `将依次提取人物、场景、道具，使用各分类保存的来源和模板。共 ${count} 集、三类任务，调用配置接口可能产生费用；待确认请求只查询原编号，失败后停止，不自动重试。已有资产保留，新结果需确认。`,
        confirmText: '开始提取全部资产',
      });
      for (const groupKind of agreed ? ASSET_KINDS : []) {
        host.guard();
        const left = view.step !== 'assets' || view.filter !== 'all' || (!all && session.episode() !== selected);
        if (sequence.stop || left || !session.holds(draft) || !(await run({ all, groupKind }))) break;
      }
    } finally {
      session.allExtraction = undefined;
      session.render();
    }
  }

  return {
    run,

    /** Called by the run button of the step on screen. */
    async runCurrent(resubmit: boolean): Promise<void> {
      const episode = session.episode();
      const batch = view.step === 'assets' ? session.selectedAssetBatch() : undefined;
      if (view.step === 'assets' && view.filter === 'all') await runAllAssets(false);
      else if (episode && awaitsReview(batch) && !studioStale(batch, episode, session.openDraft()))
        plugins.assets.openReview(episode, session.extractionKind());
      else await run({ resubmit });
    },

    async runEveryEpisode(): Promise<void> {
      await (view.step === 'assets' && view.filter === 'all' ? runAllAssets(true) : run({ all: true }));
    },

    /** Called by the run button of the AI storyboard settings. */
    async splitWithAi(resubmit: boolean): Promise<void> {
      if (session.locked() || !navigation.episodeReady(true)) return;
      const draft = session.openDraft();
      const episode = session.episode();
      draft.studio = { ...studioSettings(draft), splitMethod: 'ai' };
      await host.save();
      plugins.assets.closeShotSkills();
      // `run` works on what is shown. Don't run if the user has moved on during the save.
      if (view.step === 'shots' && session.episode() === episode) await run({ resubmit });
    },
  };
}
