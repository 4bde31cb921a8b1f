/*
 * Makes the batches in which an episode's assets are extracted or its script is cut into shots,
 * tells whether a batch is stale or still waiting, and turns answers into assets and shots. A
 * batch keeps its source text and, as its signature, the JSON of the settings it was made with;
 * `studioStale` derives both again and compares. An answer that covers only the start of a job's
 * text, complete or recovered from a stream, ends in `splitStudioPartialJob`, which cuts the job
 * in two. The functions that replace jobs return new ones and leave putting them into the batch to
 * the caller.
 */
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { consolidateAssets, united } from '../../../rules/script/asset-identity.ts';
import { validateStudioAssets as groundedAssets } from '../../../rules/script/studio-assets.ts';
import { isFilled, splitsPair } from '../../../rules/text.ts';
import { assetBatches, extractionRequestSettings } from '../assets/extraction/core.ts';
import { needsScriptPreparation } from './adaptation.ts';
import { type ShotCheck, validateAiShots } from './ai-shots.ts';
import { promptScriptChunks, scriptChunks } from './chunks.ts';
import { episodePartition } from './episodes.ts';
import { chosenShotIds, manualSettings, stageSettings, studioAssetSource, studioSettings } from './settings.ts';
import { validateStreamShotRecovery } from './stream-shots.ts';
import type {
  BatchKind,
  JobResult,
  NovelScriptDraft,
  StudioAsset,
  StudioBatch,
  StudioEpisode,
  StudioJob,
  StudioRequest,
  StudioSettings,
  StudioShot,
  StudioStageSnapshot,
} from './types.ts';

export const BATCH_JOB_LIMIT = 2000;

type Draft = Pick<NovelScriptDraft, 'studio' | 'episodes'>;

/** The episode's extractions, then its storyboard. */
export const episodeBatches = (episode: StudioEpisode): StudioBatch[] =>
  episode.shotBatch ? [...assetBatches(episode), episode.shotBatch] : assetBatches(episode);

/**
 * Depends on the settings passed in, not on the draft's current ones. `studioStale` passes the
 * stored settings, so a difference here means that the text has changed, not the choice of source.
 */
const batchSource = (kind: BatchKind, episode: StudioEpisode, settings: StudioStageSnapshot): string =>
  kind === 'assets' ? studioAssetSource(episode, settings) : episode.script;

function assertShotsUsable(episode: StudioEpisode, draft: Draft, settings: StudioSettings): void {
  const { shots = [] } = episode;
  // Shots without a batch pass, because `studioStale` returns false when there is no batch.
  if (studioStale(episode.shotBatch, episode, draft) || shots.some(shot => shot.request))
    throw new Failure('分镜已变化或仍有待确认描述，请先完成分镜后再提取');
  const ids = new Set(shots.map(shot => shot.id));
  if (chosenShotIds(settings, episode.id)?.some(id => !ids.has(id))) throw new Failure('所选分镜已变化，请重新选择提取范围');
}

export function makeStudioBatch(kind: BatchKind, episode: StudioEpisode, draft: Draft): StudioBatch {
  if (needsScriptPreparation(episode)) throw new Failure('请先将本集网文转为剧本并确认审阅');
  if (!isFilled(episode.script)) throw new Failure('请先导入或填写本集剧本');
  if (kind === 'shots' && !episodePartition(episode).ready) throw new Failure('请先确认分集，再选择一集切分镜头');
  const settings = studioSettings(draft);
  const source = batchSource(kind, episode, settings);
  // Must come before `assertShotsUsable`, so that an episode without shots gets the advice to cut
  // them first or to extract from the script.
  if (!isFilled(source)) throw new Failure('本集还没有分镜，请先切分或选择从原文提取');
  const extraction = kind === 'assets';
  if (extraction && settings.extractionSource === 'shots') assertShotsUsable(episode, draft, settings);
  const snapshot = stageSettings(kind, settings, episode.id);
  // Instructions that are too long are refused now, not at the first request.
  if (extraction) extractionRequestSettings(snapshot);
  // `promptPolicyVersion` is what later allows a job to be split or recovered, and `designVersion`
  // selects how `mergedStudioAssets` joins the candidates. Jobs start with their text alone;
  // requests and results are added to them later.
  return {
    kind,
    promptPolicyVersion: 1,
    ...(snapshot.extractionKind && { assetKind: snapshot.extractionKind }),
    ...(extraction && { designVersion: 1 }),
    source,
    signature: JSON.stringify(snapshot),
    createdAt: Date.now(),
    jobs: (extraction ? scriptChunks(source) : promptScriptChunks(source)).map(text => ({ text })),
    complete: false,
  };
}

/** Whether the texts or settings that the batch was made from have changed since. True also if that can't be determined. */
export function studioStale(
  batch: StudioBatch | null | undefined,
  episode: StudioEpisode | null | undefined,
  draft: Draft | null | undefined,
): boolean {
  if (!batch) return false;
  if (!episode) return true;
  // A signature that isn't valid JSON throws here and makes the batch count as stale.
  try {
    const stored: StudioStageSnapshot = JSON.parse(batch.signature);
    if (batch.source !== batchSource(batch.kind, episode, stored)) return true;
    if (batch.method === 'manual') return batch.signature !== JSON.stringify(manualSettings(draft));
    const { extractionKind } = stored;
    // The kind comes from the batch itself, so a batch that extracted one kind is compared with
    // the current settings for that same kind.
    const current = { ...studioSettings(draft, extractionKind), extractionKind };
    // Both sides pass through `stageSettings`, so they are compared in the same form, and only
    // what matters to this stage and episode counts.
    const signature = (settings: StudioStageSnapshot) => JSON.stringify(stageSettings(batch.kind, settings, episode.id));
    return signature(stored) !== signature(current);
  } catch {
    return true;
  }
}

export function studioAssetsReady(episode: StudioEpisode | null | undefined, draft: Draft | null | undefined): boolean {
  if (!episode) return false;
  const batches = assetBatches(episode);
  // One complete batch that isn't stale is enough, even if another kind's batch is unfinished.
  // Without batches, the assets must have been added by hand, as marked on the records or on the
  // episode's references; an empty list passes too.
  if (batches.length) return batches.some(batch => batch.complete && !studioStale(batch, episode, draft));
  const { assets, assetRefs } = episode;
  return Array.isArray(assets) && (assets.every(asset => asset.manual) || Boolean(assetRefs?.every(ref => ref.manual)));
}

export const episodePending = (episode: StudioEpisode): boolean =>
  Boolean(episode.adaptation?.request || episode.episodeSplit?.request) ||
  episodeBatches(episode).some(batch => batch.jobs.some(job => job.request && !job.result)) ||
  Boolean(episode.shots?.some(shot => shot.request));

/** Whether any request of the studio still waits for its answer. */
export const studioPending = (draft: Pick<NovelScriptDraft, 'episodes'> | null | undefined): boolean =>
  Boolean(draft?.episodes?.some(episodePending));

export const validateStudioAssets = groundedAssets<StudioAsset>;

/** The candidates of an extraction: what its jobs found, with one entry for each thing. */
export function mergedStudioAssets(batch: StudioBatch | null | undefined): StudioAsset[] {
  const found = batch?.jobs.flatMap(job => job.result?.assets ?? []) ?? [];
  // Older batches go on to the simpler merge by kind and name below.
  if (batch?.designVersion === 1) return consolidateAssets(found);
  const merged = new Map<string, StudioAsset>();
  for (const asset of found) {
    // NFKC gives full-width and half-width letters the same key, so Ａ and A match. The kind keeps
    // a scene and a prop of the same name apart.
    const key = `${asset.kind}:${asset.name.normalize('NFKC')}`;
    const first = merged.get(key);
    // The first record found wins, and later ones add only their quotes. The map holds clones, so
    // the results stored in the jobs stay unchanged.
    if (first) first.evidence = united(first.evidence, asset.evidence);
    else merged.set(key, structuredClone(asset));
  }
  return [...merged.values()];
}

/**
 * Each call creates new ids, so checking the same answer twice gives shots that don't match by id.
 */
export const studioShots = (answer: unknown, text: string, options?: ShotCheck): StudioShot[] =>
  validateAiShots(answer, text, options).map(shot => ({ ...shot, id: crypto.randomUUID(), prompt: shot.prompt ?? '' }));

const splitResult = (shots: unknown, text: string): JobResult => ({
  promptPolicyVersion: 1,
  shots: studioShots({ shots }, text, { promptPolicyVersion: 1 }),
});

/**
 * The request must have been sent for exactly the job's present text. Otherwise the offsets in its
 * answer would point into another text.
 */
const isUnansweredSplit = (batch: StudioBatch, job: StudioJob, sent: StudioRequest | undefined): sent is StudioRequest =>
  batch.promptPolicyVersion === 1 && !job.result && sent?.action === 'split' && sent.text === job.text;

/**
 * Splits a job whose answer covers only the beginning of its text. Returns two jobs: that beginning with its answer, and the
 * rest, which is still to be requested.
 */
export function splitStudioPartialJob(batch: StudioBatch, job: StudioJob, details: unknown): [StudioJob, StudioJob] {
  const { request, failure, streamRecovery, ...kept } = job;
  // `request` is set while the job waits, and `failedRequest` once it has failed; the answer may
  // belong to either.
  const sent = request ?? job.failedRequest;
  const { type, shots, coveredCharacters, totalCharacters } = objectOf(details);
  // Anything but an integer becomes 0, which `isPrefix` refuses.
  const covered = Number.isInteger(coveredCharacters) ? Number(coveredCharacters) : 0;
  const rest = job.text.slice(covered);
  // For a text of 1000 characters with 600 covered, `rest` holds the last 400. A count at or past
  // the end leaves `rest` empty and is refused, as is a total that differs from this job's length.
  const isPrefix = type === 'split_coverage_incomplete' && totalCharacters === job.text.length && covered > 0 && isFilled(rest);
  // Splitting adds one job, so a batch that is already at the limit can't be split.
  if (!isUnansweredSplit(batch, job, sent) || !isPrefix || batch.jobs.length >= BATCH_JOB_LIMIT)
    throw new Failure('未完成分镜的来源校验失败，请保留原编号查询结果');
  const text = job.text.slice(0, covered);
  // Checks the shots against the covered part alone, so a wrong count throws here.
  const result = splitResult(shots, text);
  // Offsets count UTF-16 units, and an emoji takes two. A cut between them would leave half a
  // character in each job.
  if (splitsPair(job.text, covered)) throw new Failure('未完成分镜的来源边界无效');
  // The two texts joined give the old text again, so they must take the job's place in this order.
  return [
    { ...kept, text, result, failedRequest: sent },
    { text: rest, continuationOf: sent.requestId, failedRequest: sent },
  ];
}

/** Returns the jobs that replace `job` once the user accepts the shots that were recovered from its interrupted answer. */
export function recoverStudioStreamJob(batch: StudioBatch, job: StudioJob): StudioJob[] {
  const { streamRecovery, failure, ...kept } = job;
  // A job that still waits for an answer is refused, because that answer could arrive after the
  // recovery.
  if (job.request || !isUnansweredSplit(batch, job, job.failedRequest)) throw new Failure('原请求与待核对草稿不一致');
  const received = validateStreamShotRecovery(streamRecovery, job.text);
  if (received.coveredCharacters === job.text.length) return [{ ...kept, result: splitResult(received.shots, job.text) }];
  // `job.request` is absent here, so the split falls back to `job.failedRequest`, which was
  // checked above.
  return splitStudioPartialJob(batch, job, { ...received, type: 'split_coverage_incomplete' });
}
