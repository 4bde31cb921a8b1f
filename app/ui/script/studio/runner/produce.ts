// Extracts one episode's assets, or splits the episode into shots. After a change of the script or settings, a batch fetches
// the answers to requests that were sent before, but sends no new request.
import { Failure } from '../../../../rules/failure.ts';
import { cut } from '../../../../rules/text.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { assetBatchFor, extractionLabel, storeAssetBatch } from '../../assets/extraction/core.ts';
import { initializeAssetReview } from '../../assets/review/rules.ts';
import { needsScriptPreparation } from '../../core/adaptation.ts';
import { makeStudioBatch, studioStale } from '../../core/batches.ts';
import type { AssetKind, BatchKind, NovelScriptDraft, StudioBatch, StudioEpisode, StudioSettings } from '../../core/types.ts';
import type { StudioTask } from '../contract.ts';
import { answeredShots, awaitsReview, dropsWork, pendingJob, pendingShots } from '../job-states.ts';
import type { StudioSession } from '../session.ts';
import { userMustRetry } from './call.ts';
import { extractJob, splitJob } from './jobs.ts';

const MAX_DESIGN_STYLE = 2000;
const DESCRIPTION_PENDING = '有待确认的分镜描述，请先点击对应镜头的“查询原描述请求”';

interface Production {
  task: StudioTask;
  draft: NovelScriptDraft;
  kind: BatchKind;
  /** The extraction settings as they were when the run began. */
  settings: StudioSettings;
  /** True if the user has agreed to a run over every episode. */
  confirmedAll: boolean;
  resuming: boolean;
  resubmit: boolean;
  /** True after this run has made a restore point. It holds the whole draft, so later episodes don't need another. */
  archived?: boolean;
}

/** Without `assetKind`, returns `episode.assetBatch`. It may hold one kind; only in older drafts can it cover all kinds. */
export function batchOf(episode: StudioEpisode, kind: BatchKind, assetKind?: AssetKind): StudioBatch | undefined {
  if (kind === 'shots') return episode.shotBatch;
  return assetKind ? assetBatchFor(episode, assetKind) : episode.assetBatch;
}

/** True when a new split would lose descriptions or chosen assets that no restore point of this run holds. */
const needsArchive = ({ kind, archived }: Production, episode: StudioEpisode): boolean =>
  kind === 'shots' && !archived && dropsWork(episode);

async function newBatch(session: StudioSession, production: Production, episode: StudioEpisode): Promise<StudioBatch> {
  const { task, draft, kind, settings } = production;
  const archiveCurrent = needsArchive(production, episode);
  const save = () => session.host.save({ archiveCurrent });
  if (kind === 'shots') {
    const shotBatch = makeStudioBatch(kind, episode, draft);
    await changeDraft([remember(episode, 'shotBatch')], () => Object.assign(episode, { shotBatch }), save);
    production.archived ||= archiveCurrent;
    return shotBatch;
  }
  const batch = makeStudioBatch(kind, episode, { ...draft, studio: settings });
  const customPrompt = settings.styleChoice?.type === 'custom' ? settings.styleChoice.prompts.base : '';
  batch.designStyle = cut([session.plugins.assets.style.name(), customPrompt].filter(Boolean).join('；'), MAX_DESIGN_STYLE);
  return changeDraft([storeAssetBatch(episode, task.assetKind, batch)], () => batch, save);
}

/** Returns the episode's own batch if it can still be used, otherwise a new one, or undefined if the user declines. */
async function chooseBatch(
  session: StudioSession,
  production: Production,
  episode: StudioEpisode,
): Promise<StudioBatch | undefined> {
  const { task, draft, kind, confirmedAll, resuming } = production;
  const batch = batchOf(episode, kind, task.assetKind);
  if (!batch) return newBatch(session, production, episode);

  if (kind === 'assets' && batch.complete && !awaitsReview(batch)) {
    const rerun = !confirmedAll && !resuming;
    if (rerun && pendingJob(batch)) throw new Failure('有待确认请求，请先查询原请求');
    if (rerun || (task.assetKind && batch.assetKind !== task.assetKind)) return newBatch(session, production, episode);
  }
  if (batch.method !== 'manual' && !studioStale(batch, episode, draft)) return batch;

  if (resuming && !pendingJob(batch)) throw new Failure('制作内容已变化，已保留旧结果；请核对后再继续。');
  if (kind === 'shots' && pendingShots(episode).length > 0) throw new Failure(DESCRIPTION_PENDING);
  if (pendingJob(batch)) {
    task.message('正在查询修改前的原请求；取回后仍需按新剧本重新处理。');
    return batch;
  }
  const kept = needsArchive(production, episode) ? '当前版本会先保存在草稿管理的恢复列表中。' : '';
  if (!confirmedAll && !(await siteConfirm(`剧本或设置已变化，按当前内容重新处理？${kept}`))) return undefined;
  session.host.guard();
  return newBatch(session, production, episode);
}

/** Finishes one episode. Returns true if the run should continue with the next episode. */
export async function produce(session: StudioSession, production: Production, episode: StudioEpisode): Promise<boolean> {
  const { host } = session;
  const { task, draft, kind, resuming, resubmit } = production;
  const before = batchOf(episode, kind, task.assetKind);
  if (awaitsReview(before) && !studioStale(before, episode, draft)) {
    task.message('资产已提取，请先确认当前结果。');
    return true;
  }
  const batch = await chooseBatch(session, production, episode);
  if (!batch) return false;
  if (batch.complete) {
    task.message(
      awaitsReview(batch) ? '资产已提取，请确认要添加的结果。' : '本集已经处理完成；可修改剧本或制作设置后生成新版本。',
    );
    return true;
  }
  if (kind === 'assets' && !batch.assetReview) {
    batch.assetReview = { confirmed: false, selectedIds: [] };
    await host.save();
  }

  const stale = () => studioStale(batch, episode, draft);
  const name = extractionLabel(batch.assetKind);
  for (const [index, job] of batch.jobs.entries()) {
    if (task.stop) return false;
    if (job.result) continue;
    if (!job.request) {
      if (needsScriptPreparation(episode)) throw new Failure('请先确认本集剧本，再继续生成');
      if (stale()) throw new Failure('旧请求已取回。剧本或设置已变化，请核对结果后重新处理。');
      if (resuming && job.failedRequest) throw userMustRetry(job);
      // The answer replaces the shots of an earlier split. Their pending description requests are recorded nowhere else.
      const kept = kind === 'shots' && new Set(answeredShots(episode, batch));
      if (kept && pendingShots(episode).some(shot => !kept.has(shot))) throw new Failure(DESCRIPTION_PENDING);
    }
    task.progress('Davedu创作 · 智能拆镜', batch.jobs.filter(each => each.result).length, batch.jobs.length);
    const doing = kind === 'assets' ? `正在提取${name} · ` : '正在拆分镜头';
    if (!stale()) task.message(`${episode.title} · ${doing}第 ${index + 1} / ${batch.jobs.length} 批`);
    await (kind === 'assets' ? extractJob : splitJob)({ host, task, draft, episode, batch, job, resubmit });
    session.render();
  }

  const outdated = stale();
  const complete = () => {
    if (kind === 'assets' && !outdated) initializeAssetReview(episode, batch, draft);
    if (kind === 'shots' && !outdated) episode.shots = answeredShots(episode, batch);
    // After a change of the text or settings, the fetched shots weren't added to the episode. Leave the split unfinished: if the
    // user undoes the change, a later run can still add them.
    batch.complete = kind === 'assets' || !outdated;
  };
  await changeDraft([remember(batch, 'complete', 'assetReview'), remember(episode, 'shots')], complete, () => host.save());
  if (outdated) task.message('修改前的原请求已全部取回，旧结果保留；请再次点击按当前剧本重新处理。');
  else task.message(kind === 'assets' ? `本集${name}已完成提取，请选择需要制作的结果。` : '本集分镜已完成，请核对结果。');
  return !outdated;
}
