// Turns one episode's novel text into a screenplay, as a task of the studio. The request is saved before it is sent. If a saved
// request exists, its answer is read. Only a click by the user sends a saved request again.
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { type StyleRef, styleReference } from '../../../rules/studio-styles.ts';
import { changeDraft, remember } from '../../kit/draft-change.ts';
import { isRequestMissing, STORYBOARD_PATH, sendDurable, stopError } from '../../kit/durable-request.ts';
import { adaptationInput, applyAdaptation, validateAdaptation } from '../core/adaptation.ts';
import type { AdaptationInput, AdaptationRequest, EpisodeAdaptation, StudioEpisode } from '../core/types.ts';
import { adaptationRequestId, STYLES_PATH } from '../page/development.ts';
import { REQUEST_MS } from '../page/request.ts';
import { studioProgressText, waitingBadge } from '../studio/answer-stream.ts';
import type { RequestProgress, StudioContext, StudioTask } from '../studio/contract.ts';
import type { TemplateChoice } from './template-choice.ts';

const BADGES: Record<RequestProgress['phase'], string> = { receiving: '正在接收', validating: '正在校验', waiting: '等待模型' };

export interface AdaptationRun {
  studio: StudioContext;
  task: StudioTask;
  episode: StudioEpisode;
}

/** Checks the service and the template, and saves the settings, before anything is paid. `check` is called after every wait. */
export async function prepareAdaptation(
  { studio, task, episode }: AdaptationRun,
  choice: TemplateChoice,
  check: () => void,
): Promise<AdaptationInput> {
  const { draft, chosen: template } = choice;
  const signal = AbortSignal.any([task.aborter.signal, AbortSignal.timeout(REQUEST_MS)]);
  const step = async <T>(doing: string, work: () => Promise<T>): Promise<T> => {
    task.message(`${episode.title} · ${doing}，尚未提交生成…`);
    const result = await work();
    if (task.stop) throw stopError();
    check();
    return result;
  };

  const service = await step('正在检查改编服务', () => studio.request(STORYBOARD_PATH, undefined, { signal }));
  if (service.adaptationPrompts !== 1) throw new Failure('服务器尚未支持新的剧本转换模板，请更新服务后重试');

  let templateRef: StyleRef | undefined;
  if (template.source === 'admin') {
    const catalog = await step('正在读取改编模板', () => studio.request(STYLES_PATH, undefined, { signal }));
    const id = styleReference(draft)?.id ?? 'none';
    const entry = (Array.isArray(catalog.styles) ? catalog.styles : []).map(objectOf).find(style => style.id === id);
    if (catalog.adaptationPrompts !== 1 || !entry) throw new Failure('默认模板暂不可用，请刷新画风或联系管理员');
    templateRef = { id, version: Number(entry.version) };
  }
  const input = adaptationInput(draft, episode, { template, templateRef });
  await step('正在保存本次设置', () => choice.save());
  return input;
}

interface AdaptOptions {
  /** Absent when the run only resumes. */
  input?: AdaptationInput;
  /** The user clicked to send the saved request again, with the same id, because it never reached the cloud. */
  resubmit?: boolean;
}

async function fetchResult({ studio, task, episode }: AdaptationRun, { input, resubmit }: AdaptOptions): Promise<void> {
  const { title } = episode;
  // Continue a record that has an open `request`. Replace any other old record, for example one with a `failedRequest`.
  const record: EpisodeAdaptation = episode.adaptation?.request ? episode.adaptation : { source: episode.script };
  if (record.request) task.message(`正在查询 ${title} 的原改编请求…`);
  const result = await sendDurable({
    kind: 'adaptation',
    path: STORYBOARD_PATH,
    holder: record,
    page: studio,
    signal: task.aborter.signal,
    resubmit,
    async create(): Promise<AdaptationRequest> {
      if (!input) throw new Failure('没有待查询的改编请求');
      task.message(`${title} · 正在检查改编模型，尚未提交生成…`);
      const modelId = await studio.preflight('adapt', input);
      // While the checks ran, the episode may have been opened and edited from another step.
      if (episode.script !== input.text) throw new Failure('当前集已变化，请先完成分集再转换');
      return { ...input, modelId, projectId: studio.projectId, requestId: adaptationRequestId() };
    },
    async store() {
      await changeDraft(
        [remember(episode, 'adaptation')],
        () => Object.assign(episode, { adaptation: record }),
        () => studio.save(),
      );
      if (!task.stop) task.message(`正在将 ${title} 转成剧本，可切换其他页面…`);
    },
    accept: validateAdaptation,
    onProgress(progress) {
      task.badge = BADGES[progress.phase];
      task.message(`${title} · ${studioProgressText(progress)}`);
    },
    onWaiting(error) {
      task.badge = waitingBadge(error);
      task.message(
        isRequestMissing(error)
          ? '暂未查到原改编请求，正在自动核对；不会重新生成。'
          : '改编请求尚未返回结果，正在自动查询原编号…',
      );
    },
  });
  // Keep the result in memory even if this save fails: it is paid for. The stored draft still has the request to read it again.
  record.result = result;
  record.requestId = record.request?.requestId;
  delete record.request;
  await studio.save();
}

export async function adaptEpisode(run: AdaptationRun, options: AdaptOptions): Promise<void> {
  const { studio, task, episode } = run;
  if (episode.adaptation?.recoveryState) {
    delete episode.adaptation.recoveryState;
    await studio.save();
  }
  if (!episode.adaptation?.result) await fetchResult(run, options);
  if (task.stop || !episode.adaptation) return;
  studio.guard();
  await changeDraft(
    [remember(episode), remember(episode.adaptation)],
    () => applyAdaptation(episode),
    () => studio.save(),
  );
  task.message(`${episode.title} · 网文已转为剧本，请审阅确认后再制作分镜。`);
}
