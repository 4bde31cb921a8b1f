// Texts of the studio that depend on the state of the draft.
import { studioShotDescription } from '../../../../rules/prompt-display.ts';
import { mayResubmit, RESUBMIT_LABEL } from '../../../kit/durable-request.ts';
import { extractionLabel } from '../../assets/extraction/core.ts';
import {
  awaitsAdaptation,
  directStoryboard,
  needsAdaptation,
  needsScriptPreparation,
  needsScriptReview,
} from '../../core/adaptation.ts';
import { episodePartition } from '../../core/episodes.ts';
import { studioOverview } from '../../core/overview.ts';
import type { AssetKind, NovelScriptDraft, RunScope, StudioBatch, StudioEpisode } from '../../core/types.ts';
import { awaitsReview, failedJob, pendingJob } from '../job-states.ts';
import { assetScopeOf, type StudioSession } from '../session.ts';

/** True when the batch's run button reads "沿用原编号提交". */
export const offersResubmit = (batch: StudioBatch | undefined): boolean => mayResubmit(pendingJob(batch));

/**
 * The first matching case wins, from a fresh start through resubmitting to the kinds of failure.
 * An unfinished batch without a failed job falls to the label for continuing or querying.
 */
export function splitRunLabel(batch: StudioBatch | undefined): string {
  // A complete batch reads like no batch at all, since running again then starts a new split.
  if (!batch || batch.complete) return '生成本集分镜';
  if (offersResubmit(batch)) return RESUBMIT_LABEL;
  const failed = failedJob(batch);
  if (!failed) return '继续拆镜 / 查询原请求';
  // Must come before the next test: a failed job that has both `streamRecovery` and
  // `continuationOf` is offered for checking first.
  if (failed.streamRecovery) return '核对已接收分镜';
  return failed.continuationOf ? '继续剩余原文拆镜' : '重试本批拆镜';
}

/**
 * Unlike splitRunLabel, this tests for resubmission before it knows that a batch exists, which
 * works because offersResubmit accepts undefined. Review is looked at only after the unfinished
 * case has been ruled out.
 */
export function extractionRunLabel(batch: StudioBatch | undefined, kind: AssetKind): string {
  const name = extractionLabel(kind);
  if (offersResubmit(batch)) return RESUBMIT_LABEL;
  if (batch && !batch.complete) return failedJob(batch) ? `重试本批${name}提取` : '继续提取 / 查询原请求';
  if (awaitsReview(batch)) return '确认提取结果';
  // A batch of another kind doesn't count as an earlier extraction, so this kind still reads 提取
  // and not 重新提取.
  return batch?.assetKind === kind ? `重新提取本集${name}` : `提取本集${name}`;
}

/**
 * The order matters: completion outranks a running task, and a running task outranks a failed job,
 * so a retry in progress isn't shown as a failure.
 */
export function assetProgressLabel(session: StudioSession, episode: StudioEpisode, batch: StudioBatch): string {
  if (batch.complete) return '待确认提取结果 · 确认后计入资产数量';
  const scope = assetScopeOf(batch.assetKind);
  const task = session.tasks.get(scope);
  // The task belongs to a scope, not to one episode. So its plan must also contain this episode;
  // otherwise a run over other episodes would be shown as progress here.
  if (task?.active && !task.stop && task.plan?.episodeIds.includes(episode.id)) {
    // Only jobs with a result count as done: 3 results among 5 jobs read "已完成 3 / 5 批".
    return `正在提取 · 已完成 ${batch.jobs.filter(job => job.result).length} / ${batch.jobs.length} 批 · 查看进度`;
  }
  if (failedJob(batch)) return '提取失败 · 查看原因与重试';
  // Without a task, or with one that has no plan, the plan stored in the draft tells whether the
  // run was stopped.
  const plan = task?.plan ?? session.draft()?.studioRuns?.[scope as RunScope];
  return plan?.state === 'stopped' || task?.stop ? '已停止等待 · 原请求已保留' : '提取尚未完成 · 查看进度 / 核对原请求';
}

/** True when the script is split into shots and every shot is described, so that the videos can be made. */
export function isReadyForBatch(episode: StudioEpisode | undefined): boolean {
  const { shots = [], shotBatch } = episode ?? {};
  // A shot that still has a request isn't ready, even if it already has a description.
  const isDescribed = shots.every(shot => !shot.request && studioShotDescription(shot, episode));
  // `every` is true for an empty list, so the length has to be tested as well. Shots without a
  // batch pass, because only an explicit `false` means incomplete.
  return shots.length > 0 && shotBatch?.complete !== false && isDescribed;
}

/**
 * For index 2 with 10 shots, 4 of them described, this gives "当前第 3 集 · 10 镜 · 已有 4 镜描述". Shots
 * with an open request count too if they have a description, so 10 of 10 doesn't imply
 * isReadyForBatch.
 */
export function shotSummary(episode: StudioEpisode | undefined, index: number): string {
  if (!episode) return '请先选择一集';
  const current = `当前第 ${index + 1} 集`;
  const shots = episode.shots ?? [];
  if (shots.length > 0) {
    return `${current} · ${shots.length} 镜 · 已有 ${shots.filter(shot => studioShotDescription(shot, episode)).length} 镜描述`;
  }
  if (!episode.adaptation?.applied) return `${current} · 待切分镜头`;
  return `${current} · ${needsScriptReview(episode) ? '剧本待审阅' : '剧本已确认，待制作分镜'}`;
}

/**
 * The assets step is tested first, so its hint wins even if the AI panel is still marked open. The
 * way of splitting matters only once there are shots.
 */
export function stepHint(session: StudioSession, episode: StudioEpisode): string {
  if (session.view.step === 'assets') return '人物 / 场景 / 道具 · 保留原文依据';
  if (session.view.aiOpen) return '已确认剧本 · 按分镜提示词生成';
  if (!episode.shots?.length) return needsAdaptation(episode) ? '待生成剧本' : '选择 AI 制作，或手动切分镜';
  return session.splitsManually() ? '按编号或标记切分 · 原文完整保留' : 'AI 拆镜与逐镜描述，可留空提示词使用默认规则';
}

export function projectOverviewText(draft: NovelScriptDraft): string {
  const { episodes, shots, characters, scenes, props, images, assets } = studioOverview(draft);
  return `项目概览 · ${episodes} 集 · ${shots} 镜 · 人物 ${characters} / 场景 ${scenes} / 道具 ${props} · 已备图 ${images} / ${assets}`;
}

/**
 * Wider than directStoryboard, since it also accepts each episode whose input is a script. The
 * partition texts use the narrow test, the source editor's texts this one.
 */
export const isDirect = (episode: StudioEpisode | undefined): boolean =>
  directStoryboard(episode) || episode?.inputKind === 'script';

/**
 * Dividing the source comes before the rest, so an episode whose range isn't ready gets that
 * heading whatever the state of its script.
 */
export function partitionHeading(episode: StudioEpisode | undefined): string {
  if (!episodePartition(episode).ready) return '划分原文范围';
  if (needsScriptReview(episode)) return '剧本审阅';
  if (needsAdaptation(episode)) return '网文转剧本';
  return directStoryboard(episode) ? '直接制作分镜' : '剧本已确认';
}

/**
 * The totals appear only when the given episode is divided; before that the text tells the user
 * what to do next.
 */
export function partitionSummary(draft: NovelScriptDraft | undefined, episode: StudioEpisode | undefined): string {
  const { count, ready } = episodePartition(episode);
  if (draft && ready) {
    // Undivided episodes are left out of all three numbers. With 5 episodes, 4 of them divided, 3
    // needing no preparation and 1 awaiting review, the text says 共 4 集, 已确认 3 集, 待审阅 1 集.
    const divided = draft.episodes.filter(each => episodePartition(each).ready);
    const confirmed = divided.filter(each => !needsScriptPreparation(each));
    return `共 ${divided.length} 集 · 已确认 ${confirmed.length} 集 · 待审阅 ${divided.filter(needsScriptReview).length} 集`;
  }
  if (count > 1) return `检测到 ${count} 个章节／集标题，请核对每集原文范围。`;
  return directStoryboard(episode) ? '上传或粘贴已有剧本，再确认本集原文范围。' : '导入或粘贴网文，再确认本集原文范围。';
}

/**
 * A direct episode is settled first, so the adaptation states below name only the text of the
 * others. Without an episode the heading is 网文原文 unless the partition is ready.
 */
function sourceHeading(episode: StudioEpisode | undefined): string {
  if (isDirect(episode)) return '本集原文';
  if (!episode || needsAdaptation(episode)) return episodePartition(episode).ready ? '本集网文' : '网文原文';
  return needsScriptReview(episode) ? '审阅剧本' : '本集剧本';
}

function modelLabel(session: StudioSession): string {
  // The adaptation mode outranks the step, so its label also appears while the assets step is set.
  if (session.adaptationMode()) return '改编模型';
  return session.view.step === 'assets' ? '资产提取模型' : '分镜切分 · 推理模型';
}

/** What the page's source editor shows. */
export function sourceTexts({ session }: { session: StudioSession }) {
  const draft = session.draft();
  const episode = session.episode();
  const direct = isDirect(episode);
  const { ready } = episodePartition(episode);
  // The length is counted in UTF-16 units, so an emoji counts as two or more. The title row also
  // appears for an undivided episode if there are several, so the user can still switch between
  // them.
  return {
    heading: sourceHeading(episode),
    hint: direct
      ? '确认原文范围，按模板直接制作分镜；已有分镜文本也可在下一步按字段解析。'
      : '网文按改编提示词生成剧本，确认后按分镜提示词生成分镜。',
    fieldLabel: !episode || needsAdaptation(episode) ? '网文原文 ' : '剧本正文 ',
    placeholder: direct
      ? '粘贴或拖入 TXT / Markdown / DOCX 剧本，确认原文范围后直接制作分镜…'
      : '粘贴或拖入 TXT / Markdown / DOCX 网文，先确认每集原文范围…',
    length: `${(episode?.script.length ?? 0).toLocaleString()} 字 · ${ready ? '当前集' : '待分集正文'}`,
    modelLabel: modelLabel(session),
    titleRowShown: ready || (draft?.episodes.length ?? 0) > 1,
    sourceDisabled: session.hasWork() || awaitsAdaptation(episode),
  };
}
