// One paid request of a task: extraction, split or description.
import { Failure } from '../../../../rules/failure.ts';
import {
  type DurableOptions,
  EXTRACT_PATH,
  isRequestMissing,
  STORYBOARD_PATH,
  sendDurable,
} from '../../../kit/durable-request.ts';
import { assetBatches } from '../../assets/extraction/core.ts';
import { projectAssets } from '../../core/catalog.ts';
import { SEGMENT_INCOMPLETE } from '../../core/segments.ts';
import type {
  AssetKind,
  KnownAsset,
  NovelScriptDraft,
  RequestHolder,
  StudioEpisode,
  StudioRequest,
  StudioRequestInput,
} from '../../core/types.ts';
import { studioProgressText, waitingBadge } from '../answer-stream.ts';
import type { StudioHost, StudioTask } from '../contract.ts';

const MAX_KNOWN_ASSETS = 300;
const ENDED = '原请求已结束，未取得可用结果；请检查模型服务后主动重试。';
/**
 * A failure with one of these codes gets the text here plus the request's id. A failure with any
 * other code keeps the message it came with.
 */
const ENDED_TEXTS = new Map([
  ['upstream_timeout', 'API 接口响应超时，未取得可用结果；可稍后或更换推理模型后主动重试。'],
  ['upstream_rejected', ENDED],
  ['upstream_unconfirmed', ENDED],
]);

/** The assets that the project knows already, so that the model uses the same names. */
export function knownAssets(draft: NovelScriptDraft, episodes: StudioEpisode[], assetKind?: AssetKind): KnownAsset[] {
  const extracted = (episode: StudioEpisode) =>
    assetBatches(episode).flatMap(batch => batch.jobs.flatMap(job => job.result?.assets ?? []));
  // Project assets come first, then the episodes in order. Names past the limit are dropped from
  // the end, so the project's own names are the last to go.
  const assets = [...projectAssets(draft), ...episodes.flatMap(episode => [...extracted(episode), ...(episode.assets ?? [])])];
  const known = new Map<string, KnownAsset>();
  for (const { kind, name, role } of assets) {
    if (assetKind && kind !== assetKind) continue;
    // Kind and name together form the key, so two kinds can share a name. A repeated key keeps its
    // first place in the list but takes the values of the last entry, including whether a role is
    // sent.
    known.set(`${kind}:${name}`, assetKind === 'character' && role ? { kind, name, role } : { kind, name });
  }
  return [...known.values()].slice(0, MAX_KNOWN_ASSETS);
}

/** Thrown when a resumed run meets a failed request: only the user may start a new, paid one. */
export const userMustRetry = (holder: RequestHolder): Failure =>
  new Failure(`上次请求未取得可用结果，请核对后主动重试。原编号：${holder.failedRequest?.requestId}`);

/**
 * Holds promises, not finished answers, so shots described in parallel share one preflight even
 * while it is still running. A rejected promise stays as well: later calls of the same task with
 * the same key fail the same way.
 */
const preflights = new WeakMap<StudioTask, Map<string, Promise<string>>>();

/** Returns the id of the model to use. The service is asked only once for each task and kind of request. */
function modelFor(host: StudioHost, task: StudioTask, input: StudioRequestInput): Promise<string> {
  const action = input.action === 'analyze' ? 'analyze' : input.action ? 'split' : 'extract';
  // Only the presence of instructions counts, not their text. Two splits with different
  // instructions therefore share one answer.
  const key = JSON.stringify([action, input.designVersion, input.extractionConfigVersion, Boolean(input.instructions)]);
  const answers = preflights.get(task) ?? new Map<string, Promise<string>>();
  const answer = answers.get(key) ?? host.preflight(action, input);
  preflights.set(task, answers.set(key, answer));
  return answer;
}

interface Call<Result> extends Pick<DurableOptions<StudioRequest, Result>, 'accept' | 'acceptPart' | 'resubmit'> {
  holder: RequestHolder;
  input: StudioRequestInput;
}

export async function call<Result>(host: StudioHost, task: StudioTask, { input, ...options }: Call<Result>): Promise<Result> {
  const { holder } = options;
  // A holder may still carry the failure of an earlier attempt. Comparing with this object later
  // shows whether the current call recorded a new one.
  const endedBefore = holder.failedRequest;
  try {
    return await sendDurable({
      ...options,
      kind: 'studio',
      path: input.action ? STORYBOARD_PATH : EXTRACT_PATH,
      page: host,
      signal: task.aborter.signal,
      async create() {
        const modelId = await modelFor(host, task, input);
        // Calls that share a task would otherwise add the model again and again. A text that
        // already ends in "· m1" stays as it is for model m1.
        if (!task.aborter.signal.aborted && !task.text.endsWith(modelId)) task.message(`${task.text} · ${modelId}`);
        return { ...input, modelId, projectId: host.projectId, requestId: crypto.randomUUID() };
      },
      refusedForGood: error => error instanceof Failure && error.code === SEGMENT_INCOMPLETE,
      onProgress: progress => task.message(studioProgressText(progress)),
      onWaiting(error) {
        task.badge = waitingBadge(error);
        task.message(
          isRequestMissing(error)
            ? '暂未查到原请求，正在自动核对；不会重复提交。'
            : '任务尚未完成，正在自动查询原请求；可切换页面。',
        );
      },
    });
  } catch (error) {
    if (error instanceof Failure && holder.failedRequest !== endedBefore) {
      const text = ENDED_TEXTS.get(error.code ?? '');
      // Changes the message on the same error object, so its class and code survive for callers
      // such as extractJob, which inspect them.
      if (text) error.message = `${text}原编号：${holder.failedRequest?.requestId}`;
    }
    throw error;
  }
}
