// Runs one job of a batch, from its request to its stored result. One save both removes the request and stores the result, so a
// crash can't lose a paid answer.
import { extractionFailure } from '../../../../rules/script/extraction-failure.ts';
import { Failure } from '../../../../rules/failure.ts';
import { styleReference } from '../../../../rules/studio-styles.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { type Answer, StudioRequestError } from '../../../kit/durable-request.ts';
import { extractionRequestSettings } from '../../assets/extraction/core.ts';
import {
  recoverStudioStreamJob,
  splitStudioPartialJob,
  studioShots,
  studioStale,
  validateStudioAssets,
} from '../../core/batches.ts';
import { storyboardBatchContext } from '../../core/chunks.ts';
import { studioInstructions } from '../../core/settings.ts';
import { validateStreamShotRecovery } from '../../core/stream-shots.ts';
import type {
  NovelScriptDraft,
  StreamRecovery,
  StudioBatch,
  StudioEpisode,
  StudioJob,
  StudioRequestInput,
} from '../../core/types.ts';
import type { StudioHost, StudioTask } from '../contract.ts';
import { answeredShots } from '../job-states.ts';
import { call, knownAssets } from './call.ts';

export interface JobPlace {
  draft: NovelScriptDraft;
  episode: StudioEpisode;
  batch: StudioBatch;
  job: StudioJob;
}

interface JobRun extends JobPlace {
  host: StudioHost;
  task: StudioTask;
  resubmit: boolean;
}

/** The settings that requests for splits and descriptions send along with the text. */
export function storyboardSettings(draft: NovelScriptDraft, episode: StudioEpisode): Omit<StudioRequestInput, 'text'> {
  const styleRef = styleReference(draft);
  // A missing style reference leaves the key out altogether. Known names come from the project and
  // this one episode, whereas extractJob passes all episodes.
  return { instructions: studioInstructions(draft), ...(styleRef && { styleRef }), knownAssets: knownAssets(draft, [episode]) };
}

/**
 * Changes the job in memory only; the caller must run it inside changeDraft with a save. An
 * earlier failedRequest stays on the job.
 */
function setJobResult(job: StudioJob, result: StudioJob['result']): void {
  job.result = result;
  delete job.request;
  delete job.failure;
}

export async function extractJob({ host, task, draft, batch, job, resubmit }: JobRun): Promise<void> {
  // The settings come from the batch's signature, not from the current draft, so all jobs of a
  // batch use the same ones even if the user changes them midway. The signature must therefore be
  // valid JSON.
  const input: StudioRequestInput = {
    ...(batch.promptPolicyVersion && { promptPolicyVersion: batch.promptPolicyVersion }),
    ...extractionRequestSettings(JSON.parse(batch.signature)),
    text: job.text,
    knownAssets: knownAssets(draft, draft.episodes, batch.assetKind),
    ...(batch.designVersion === 1 && { designVersion: 1, designStyle: batch.designStyle ?? '' }),
  };
  const accept = ({ assets }: Answer) => {
    // One asset of another kind refuses the whole answer. A batch without a kind accepts a
    // mixture, and an answer that isn't an array is left to validateStudioAssets.
    const foreign = batch.assetKind && Array.isArray(assets) && assets.some(asset => asset?.kind !== batch.assetKind);
    if (foreign) throw new Failure('提取结果包含其他类型，请核对原请求结果');
    return validateStudioAssets(assets, job.text);
  };
  const endedBefore = job.failedRequest;
  try {
    const assets = await call(host, task, { holder: job, input, resubmit, accept });
    await changeDraft(
      [remember(job)],
      () => setJobResult(job, { assets }),
      () => host.save(),
    );
  } catch (error) {
    // If this call recorded no new failed request, the error passes through unchanged and no
    // reason is stored.
    if (!job.failedRequest || job.failedRequest === endedBefore) throw error;
    const place = { index: batch.jobs.indexOf(job), total: batch.jobs.length };
    const { retryable, code, message } = extractionFailure(error, place, job.failedRequest);
    if (!retryable) throw error;
    // The reason is stored on the job so that it outlasts this run. After the page opens again,
    // refreshFailedReceiptReasons looks for its code.
    job.failure = { code, message };
    await host.save();
    throw new Failure(message, { code, cause: error });
  }
}

/**
 * The three ways a paid split can end: a full answer, a broken stream whose shots need the user's
 * review, or an answer that covers just the start of the text. The first comes from accept, the
 * other two from acceptPart.
 */
type SplitOutcome = { result: StudioJob['result'] } | { recovery: StreamRecovery } | { parts: StudioJob[] };

export async function splitJob({ host, task, draft, episode, batch, job, resubmit }: JobRun): Promise<void> {
  const { promptPolicyVersion } = batch;
  const policy = promptPolicyVersion && { promptPolicyVersion };
  // Depends on the job's position among the batch's jobs, so it is worked out here for each
  // request. Without a policy version, neither key is sent.
  const continuity = promptPolicyVersion && { continuityContext: storyboardBatchContext(batch.jobs, batch.jobs.indexOf(job)) };
  const outcome = await call<SplitOutcome>(host, task, {
    holder: job,
    input: { action: 'split', ...policy, ...continuity, text: job.text, ...storyboardSettings(draft, episode) },
    resubmit,
    accept: answer => ({
      result: { ...policy, shots: studioShots(answer, job.text, { promptPolicyVersion, segmentIntegrity: true }) },
    }),
    acceptPart(error) {
      // Only an invalid_upstream error with a list of shots can hold a usable part. In all other
      // cases the result is undefined, meaning that there is nothing to keep.
      const details = error instanceof StudioRequestError && error.code === 'invalid_upstream' ? error.details : undefined;
      if (!Array.isArray(details?.shots)) return undefined;
      if (details.type === 'split_stream_recovery') return { recovery: validateStreamShotRecovery(details, job.text) };
      return details.type === 'split_coverage_incomplete' ? { parts: splitStudioPartialJob(batch, job, details) } : undefined;
    },
  });

  // Taken now because store deletes it from the job, while the messages below still need its id.
  const { request } = job;
  const store = () => {
    if ('recovery' in outcome) {
      // The job gets no result, and the episode's shots stay as they are until saveReviewedJob
      // takes over the received ones. Moving the request to failedRequest also keeps a resumed run
      // from sending a new one.
      Object.assign(job, { streamRecovery: outcome.recovery, failedRequest: request });
      delete job.request;
      return;
    }
    // The parts take the job's place, so the order of the text is kept: A, B, C becomes A, B1, B2,
    // C. This must come before answeredShots, which reads the batch.
    if ('parts' in outcome) batch.jobs.splice(batch.jobs.indexOf(job), 1, ...outcome.parts);
    else setJobResult(job, outcome.result);
    // If the script or settings have changed, the paid result stays in the batch, but the episode
    // keeps its old shots.
    if (!studioStale(batch, episode, draft)) episode.shots = answeredShots(episode, batch);
  };
  await changeDraft([remember(job), remember(batch, 'jobs'), remember(episode, 'shots')], store, () => host.save());

  const original = `原编号：${request?.requestId}`;
  // Both failures below are thrown after the save, so the received shots are kept. They also end
  // the loop in produce, which must not go on over a list of jobs that was just spliced.
  if ('recovery' in outcome) {
    const count = outcome.recovery.shots.length;
    throw new Failure(
      `响应中断，已保留 ${count} 镜待核对。点击“核对已接收分镜”可使用已收到的内容，不会自动重新生成。${original}`,
    );
  }
  if ('parts' in outcome) {
    const count = outcome.parts[0]?.result?.shots?.length;
    throw new Failure(`已保存本批前 ${count} 镜，末尾原文尚未完成。点击“继续剩余原文拆镜”仅处理剩余部分。${original}`);
  }
}

/** Takes over the shots of a broken answer after the user has reviewed them. No model is called. */
export function saveReviewedJob(host: StudioHost, { episode, batch, job }: JobPlace): Promise<void> {
  // Built before the draft is touched, so an error here leaves the batch as it was.
  const replacement = recoverStudioStreamJob(batch, job);
  const replace = () => {
    batch.jobs.splice(batch.jobs.indexOf(job), 1, ...replacement);
    episode.shots = answeredShots(episode, batch);
    // The replacement can include a job without a result. The batch then stays incomplete and a
    // later run can go on with it.
    batch.complete = batch.jobs.every(each => each.result);
  };
  return changeDraft([remember(batch, 'jobs', 'complete'), remember(episode, 'shots')], replace, () => host.save());
}
