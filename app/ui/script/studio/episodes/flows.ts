// Changes episodes and saves them. If the save fails, the changes are undone.
import { Failure } from '../../../../rules/failure.ts';
import { studioShotDescription } from '../../../../rules/prompt-display.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { hasProduction, needsScriptPreparation, setProcessingMode } from '../../core/adaptation.ts';
import { episodePending, studioStale } from '../../core/batches.ts';
import { newEpisode } from '../../core/episodes.ts';
import { checkManualCoverage } from '../../core/manual/split.ts';
import { manualSettings, studioSettings } from '../../core/settings.ts';
import type {
  ManualSplitSnapshot,
  NovelScriptDraft,
  ProcessingMode,
  ShotSlice,
  StudioEpisode,
  StudioShot,
} from '../../core/types.ts';
import type { StudioHost } from '../contract.ts';
import { dropsWork } from '../job-states.ts';
import { emptyEpisode } from '../navigation.ts';
import type { StudioSession } from '../session.ts';

/**
 * `blank` is used when the episode's script is empty or only whitespace, `filled` otherwise.
 */
const MODE_TEXTS: Record<ProcessingMode, { blank: string; filled: string }> = {
  direct: { blank: '已选择直接分镜，请上传或粘贴已有剧本。', filled: '已选择直接制作分镜：确认原文范围后选择分镜模板。' },
  adapt: { blank: '已选择网文改编，请上传或粘贴网文。', filled: '已选择先改编剧本，再审阅并制作分镜。' },
};

const hasPendingRequest = (episode: StudioEpisode) => Boolean(episode.pending) || episodePending(episode);

/**
 * An episode that already has production work, or whose input is a script, can't switch modes.
 * `chooseProcessingMode` then returns without doing anything.
 */
export const modeIsFixed = (episode: StudioEpisode | undefined): boolean =>
  hasProduction(episode) || episode?.inputKind === 'script';

/**
 * Makes the shots of a new split. If the episode was split by hand before, a shot whose text is still there keeps its chosen
 * assets, and its description unless the new split brings one. Shots with equal texts are matched in their order.
 */
function shotsFromSlices(episode: StudioEpisode, slices: ShotSlice[]): StudioShot[] {
  // Maps each trimmed text to a queue of its earlier shots. With 甲。 twice, the first new 甲。 takes
  // the first shot, the second takes the second, and a third finds the queue empty and starts
  // fresh.
  const earlier = new Map<string, StudioShot[]>();
  for (const shot of episode.shotBatch?.method === 'manual' ? (episode.shots ?? []) : []) {
    const text = shot.text.trim();
    earlier.set(text, [...(earlier.get(text) ?? []), shot]);
  }
  return slices.map(slice => {
    const shot: StudioShot = { ...slice, id: crypto.randomUUID(), prompt: slice.prompt ?? slice.text };
    const before = earlier.get(slice.text.trim())?.shift();
    if (!before) return shot;
    // The names taken out here must not reach `description`, or the old id, title and text would
    // overwrite those of the new shot.
    const { id, title, text, failedRequest, assetIds, ...description } = before;
    const keeps = slice.prompt === undefined && studioShotDescription(before, episode);
    // The order matters: the old description is spread last, so that it replaces the prompt filled
    // in by default. An empty `assetIds` array is truthy, so a selection that the user has cleared
    // stays cleared.
    return { ...shot, ...(assetIds && { assetIds }), ...(keeps && description) };
  });
}

/** Gives the episode its hand-split shots, or appends a new episode with them. */
function saveManualSplit(host: StudioHost, draft: NovelScriptDraft, snapshot: ManualSplitSnapshot): Promise<void> {
  const { target, text, rules, shots, importFormat } = snapshot;
  const episode =
    target ?? newEpisode({ title: `手动切分 · 第 ${draft.episodes.length + 1} 集`, script: text, notes: '直接从原文按标记切分' });
  // All hand-split episodes share one setting. Changing it for this episode must not make the shots of the others outdated.
  const freshBatches = draft.episodes.flatMap(other => {
    // This has to be judged before `apply` changes the settings. Batches that are already outdated
    // are left out, so they keep their old signature and stay outdated.
    const batch = other.shotBatch;
    return other !== episode && batch?.method === 'manual' && !studioStale(batch, other, draft) ? [batch] : [];
  });
  // The new shots are made, and compared with the present ones, before `apply` replaces them.
  // Afterwards the earlier shots could no longer be read from the episode.
  const newShots = shotsFromSlices(episode, shots);
  const archiveCurrent = dropsWork(episode, newShots);
  const apply = () => {
    if (!target) draft.episodes.push(episode);
    const manual = { manualPattern: rules.pattern, manualPrefix: rules.prefix, manualSuffix: rules.suffix };
    draft.studio = { ...studioSettings(draft), splitMethod: 'manual', ...manual };
    // Read only after the new settings are in the draft, because the signature is derived from
    // them. The new batch and the current ones then get the same value.
    const signature = JSON.stringify(manualSettings(draft));
    for (const batch of freshBatches) batch.signature = signature;
    episode.shots = newShots;
    episode.shotBatch = {
      ...(importFormat && { importFormat }),
      kind: 'shots',
      method: 'manual',
      source: text,
      signature,
      createdAt: Date.now(),
      jobs: [],
      complete: true,
    };
    draft.selected = draft.episodes.indexOf(episode);
    draft.mode = 'script';
  };
  // Has to list everything that `apply` changes. A property missing here would keep its new value
  // after a failed save.
  const undos = [
    remember(draft, 'studio', 'selected', 'mode', 'episodes'),
    remember(episode, 'shots', 'shotBatch'),
    ...freshBatches.map(batch => remember(batch, 'signature')),
  ];
  return changeDraft(undos, apply, () => host.save({ archiveCurrent }));
}

export type EpisodeFlows = ReturnType<typeof createEpisodeFlows>;

export function createEpisodeFlows(session: StudioSession) {
  const { host, view } = session;
  const save = () => host.save();
  // Set only while a choice of mode is being saved.
  let choosing: { episode: StudioEpisode | undefined; mode: ProcessingMode } | undefined;

  function assertDeletable(episode: StudioEpisode): void {
    if (session.hasWork()) throw new Failure('仍有制作任务正在处理，请完成或停止后再删除剧集');
    if (hasPendingRequest(episode)) throw new Failure('本集有待确认请求，请先查询原请求');
  }

  return {
    /** Returns the mode that the user has chosen, even while the choice is still being saved. */
    processingMode(): ProcessingMode {
      const episode = session.episode();
      // Before the first episode exists both sides are undefined, so the comparison also holds for
      // an empty draft. If the user moves to another episode, that episode's own mode is returned.
      if (choosing && choosing.episode === episode) return choosing.mode;
      return episode?.processingMode === 'direct' || episode?.inputKind === 'script' ? 'direct' : 'adapt';
    },

    async chooseProcessingMode(mode: ProcessingMode): Promise<void> {
      const current = session.episode();
      if (session.locked() || modeIsFixed(current)) return;
      const draft = session.openDraft();
      choosing = { episode: current, mode };
      await session.process(async () => {
        try {
          await host.flush();
          host.guard();
          // The draft or the selection may have changed during the flush. The mode must not land
          // on an episode for which the user didn't choose it.
          if (!session.holds(draft) || session.episode() !== current) throw new Failure('当前集已变化');
          const episode = current ?? emptyEpisode(draft);
          const apply = () => {
            setProcessingMode(episode, mode);
            if (current) return;
            // `push` returns the new length, so with two episodes before, it gives 3 and the new
            // one is selected at index 2.
            draft.selected = draft.episodes.push(episode) - 1;
            draft.mode = 'script';
          };
          await changeDraft([remember(episode, 'processingMode'), remember(draft, 'episodes', 'selected', 'mode')], apply, save);
          host.status(MODE_TEXTS[mode][episode.script.trim() ? 'filled' : 'blank']);
        } finally {
          // Cleared after a failure too, so that `processingMode` goes back to what the episode
          // holds.
          choosing = undefined;
        }
      });
      if (session.adaptationMode()) await host.models();
    },

    async applyManual(snapshot: ManualSplitSnapshot): Promise<void> {
      const { target, text, shots } = snapshot;
      // These two checks reject before any work starts. Those that depend on the saved draft
      // follow after the flush.
      if (target && needsScriptPreparation(target)) throw new Failure('请先生成并确认本集剧本');
      if (session.locked()) throw new Failure('当前正在保存或处理，请稍后重试');
      await session.process(async () => {
        host.guard();
        await host.flush();
        const draft = session.openDraft();
        // The snapshot was taken when the user previewed the split. A removed episode or a
        // different script means that its shots no longer fit the text. Without a target there is
        // nothing to compare, and a new episode is made.
        if (target && (!draft.episodes.includes(target) || target.script !== text))
          throw new Failure('原剧本已变化，请重新打开并预览切分');
        if (target && hasPendingRequest(target)) throw new Failure('本集有待确认请求，请先查询原请求；手动切分不会覆盖原编号');
        // Runs before anything is changed, so a split that fails this check leaves the draft as it
        // was.
        checkManualCoverage(shots, text);
        await saveManualSplit(host, draft, snapshot);
        host.guard();
        // The view moves on only after the save has succeeded. If it fails, the user stays at the
        // same step.
        view.step = 'shots';
        view.aiOpen = false;
        session.message(`已手动切分并保存 ${shots.length} 镜，未调用 AI；可以直接编辑或导出。`);
      });
    },

    async deleteEpisode(target: StudioEpisode | undefined): Promise<void> {
      if (session.locked() || !target) return;
      const draft = session.openDraft();
      if (!session.holds(draft, target)) return;
      assertDeletable(target);
      const agreed = await siteConfirm({
        variant: 'danger',
        title: `删除剧集「${target.title}」？`,
        description: '将移除这一集的剧本、分镜和资产列表；已保存的素材和文件保留。请先导出仍需要的内容。',
        confirmText: '删除这一集',
      });
      if (!agreed) return;
      // The user may take any time to answer, so the lock, the draft and the pending work are
      // checked again here, and once more after the flush.
      host.guard();
      if (session.locked() || !session.holds(draft, target)) return;
      assertDeletable(target);
      await session.process(async () => {
        await host.flush();
        host.guard();
        if (!session.holds(draft, target)) return;
        assertDeletable(target);
        const remove = () => {
          const index = draft.episodes.indexOf(target);
          draft.episodes.splice(index, 1);
          // Deleting an episode before the selected one shifts it down by one. With four episodes
          // and index 3 selected, deleting index 1 gives 2, the same episode. `Math.max` keeps the
          // index at 0 when the last remaining episode is deleted.
          const followed = index < draft.selected ? draft.selected - 1 : draft.selected;
          draft.selected = Math.max(0, Math.min(followed, draft.episodes.length - 1));
          delete draft.scriptBatch;
        };
        // `scriptBatch` is remembered as well, because `remove` deletes it and a failed save has
        // to bring it back.
        await changeDraft([remember(draft, 'episodes', 'selected', 'scriptBatch')], remove, save);
        host.guard();
        if (draft.episodes.length === 0) view.step = 'style';
        session.message(`已删除剧集「${target.title}」。`);
      });
    },
  };
}
