// What the sidebar and the toolbar say about a draft.
import { ASSET_KIND_LABELS } from '../../../rules/asset-kinds.ts';
import { assetBatches } from '../assets/extraction/core.ts';
import { needsAdaptation, needsScriptReview } from '../core/adaptation.ts';
import { projectAssets } from '../core/catalog.ts';
import type { AssetKind, NovelScriptDraft, StudioEpisode } from '../core/types.ts';
import { hasText } from '../page/episode-tools.ts';
import type { AssetFilter, StudioView } from '../studio/contract.ts';
import { awaitsReview, failedJob } from '../studio/job-states.ts';

/** `tone` is a class of the badge: done, running, waiting for the user, failed. */
export interface BadgeContent {
  text: string;
  tone: 'ok' | 'processing' | 'yours' | 'fail' | '';
}

/**
 * `all` replaces the name for the filter "all" only. The extraction button passes "资产" and so
 * reads "提取资产".
 */
export const categoryName = (filter: AssetFilter, all = '全部资产'): string =>
  filter === 'all' ? all : ASSET_KIND_LABELS[filter];

/** Returns true if an answer covered only the beginning of the text, and the rest has no shots yet. */
export const isPartlySplit = (episode: StudioEpisode | undefined): boolean =>
  episode?.shotBatch?.complete === false && episode.shotBatch.jobs.some(job => job.continuationOf && !job.result);

/**
 * The first matching state wins, so the order is the rule. An episode with 24 shots shows "24 个分镜"
 * even while a new adaptation is requested, and a running request is reported before a screenplay
 * that awaits review. The plain states come last.
 */
export function episodeStatus(episode: StudioEpisode): BadgeContent {
  if (episode.shots?.length) return { text: `${episode.shots.length} 个分镜`, tone: 'ok' };
  if (episode.adaptation?.request)
    return { text: '剧本生成中 / 待核对', tone: episode.adaptation.recoveryState ? 'yours' : 'processing' };
  if (needsScriptReview(episode)) return { text: '待审阅剧本', tone: 'yours' };
  if (!hasText(episode)) return { text: '待导入网文/剧本', tone: '' };
  return { text: needsAdaptation(episode) ? '待生成剧本' : '待制作分镜', tone: '' };
}

export function categorySummary(draft: NovelScriptDraft, filter: AssetFilter, extracting: AssetKind[]) {
  // An asset or batch without a kind counts as a character, since the default applies to
  // undefined.
  const counts = (kind: AssetKind = 'character') => filter === 'all' || filter === kind;
  const count = projectAssets(draft).filter(asset => counts(asset.kind)).length;
  const batches = draft.episodes.flatMap(assetBatches).filter(batch => counts(batch.assetKind));
  const pending = batches.filter(awaitsReview).length;
  const unfinished = batches.filter(batch => !batch.complete);
  const active = extracting.some(counts);

  let mark: BadgeContent | undefined;
  // One badge has to stand for many batches, so the most pressing state is chosen: running, then
  // results to confirm, then a failure, then other unfinished batches. With one kind being
  // extracted and two results waiting, the badge says "提取中" while the tooltip names both.
  if (active) mark = { text: '提取中', tone: 'processing' };
  else if (pending) mark = { text: '待确认', tone: 'yours' };
  else if (unfinished.some(failedJob)) mark = { text: '提取失败', tone: 'fail' };
  else if (unfinished.length) mark = { text: '待核对', tone: 'yours' };
  // Parts that don't apply are `false` or 0 and are filtered out before joining; the count of
  // assets is a non-empty string and stays even at 0.
  const tooltip = [`${count} 项已确认资产`, active && '正在提取', pending && `${pending} 份提取结果待确认`]
    .filter(Boolean)
    .join(' · ');
  return { count, mark, tooltip };
}

function shotsHint(episode: StudioEpisode | undefined): string {
  const count = episode?.shots?.length ?? 0;
  // Before the first shot of an adapted episode the hint speaks of the screenplay; once shots
  // exist, it speaks of them.
  if (episode?.adaptation?.applied && !count)
    return needsScriptReview(episode) ? '剧本已保存 · 待审阅确认' : '剧本已确认 · 可制作分镜';
  return isPartlySplit(episode) ? `${count} 个分镜已保存 · 剩余原文待续作` : `${count} 个分镜 · 编辑描述、关联资产与制作素材`;
}

export function toolbarTexts(
  { step, filter, assetScope }: StudioView,
  episode: StudioEpisode | undefined,
): { heading: string; hint: string } {
  if (step === 'shots') return { heading: episode?.title || '剧集分镜', hint: shotsHint(episode) };
  if (step === 'batch') return { heading: '批量制作', hint: '核对分镜和资产，进入批量视频制作' };
  // Covers the step `script` too, which has the style view behind its dialog and so needs the same
  // heading.
  if (step !== 'assets') return { heading: '项目概览', hint: '统一设置画风，管理这部作品的全部内容' };
  const hint =
    assetScope === 'all'
      ? '全部剧集 · 点击资产进入所属剧集编辑，选择一集可提取与批量生图'
      : `当前集：${episode?.title ?? '未选择'} · 提取、编辑和生成资产图片`;
  return { heading: categoryName(filter), hint };
}
