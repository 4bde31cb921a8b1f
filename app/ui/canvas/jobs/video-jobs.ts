// Generates videos from a card. The video page's service orders and pays for them. Each video has its own key, and is submitted
// only if the cloud doesn't know that key. The status "submitting" is stored first. From then on, the page never submits the
// video again and only looks for its order. If the cloud has no order, it can close the key, so that no order arrives later. The
// video then fails.
import { resourcePath } from '../../../rules/cloud-paths.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { isId, objectOf } from '../../../rules/records.ts';
import { lockNames } from '../../../rules/stored-keys.ts';
import { pause } from '../../../rules/waits.ts';
import { requireKnownLimit, validateVideoSettings } from '../../../rules/workflow/video-settings.ts';
import type {
  VideoServiceError,
  VideoServiceModel,
  VideoSubmissionLookup,
  WorkflowVideoService,
} from '../../kit/contracts/video.ts';
import { embedded } from '../../kit/frames.ts';
import { withLock } from '../../kit/locks.ts';
import { request } from '../../kit/request.ts';
import {
  type CanvasNode,
  type CanvasVideoItem,
  type CanvasVideoJob,
  isMediaType,
  isPending,
  KINDS,
  newId,
} from '../board/document.ts';
import { clamp } from '../board/geometry.ts';
import { inputsOf, labelOf, promptOf } from '../board/references.ts';
import { checkedCount, createWatchers, type GenerationApi, type Watch, type Watchers } from './watchers.ts';

const MAX_PROMPT = 20_000;
const WAIT_MS = { usual: 5000, least: 2500, most: 30_000, undecided: 10_000, service: 45_000 };

type VideoWatch = Watch<CanvasVideoJob>;

/**
 * When the key of an unknown order may be closed. Not before `graceMs`, because the order may still arrive. Not after `mostMs`, a
 * day, because by then the cloud may have forgotten an order that it accepted.
 */
const CLOSING = { graceMs: 30_000, mostMs: 86_400_000, requestMs: 15_000 };

/** For each order that was sent but that the cloud doesn't know: when the cloud first said so. */
const unknownSince = new WeakMap<CanvasVideoItem, number>();
/** Orders whose key the cloud neither knows nor closes. Looking for them may never end. */
const lostOrders = new WeakSet<CanvasVideoItem>();

let ownFrame: HTMLIFrameElement | undefined;

/** Outside the workspace, this page keeps a hidden video page of its own. */
function videoService(): Promise<WorkflowVideoService> {
  if (window.RozudovuWorkspace) return window.RozudovuWorkspace.videoService();
  ownFrame ??= document.body.appendChild(
    Object.assign(document.createElement('iframe'), {
      src: '/',
      title: '视频任务服务',
      className: 'service-frame',
      inert: true,
      ariaHidden: 'true',
    }),
  );
  return embedded(
    () => ownFrame,
    page => page.WorkflowVideoService,
    { ms: WAIT_MS.service, late: '视频服务未加载，请刷新开发版后重试' },
  );
}

function checkReferences(model: VideoServiceModel, media: readonly CanvasNode[]): void {
  const limits = [
    ['image', '参考图', model.maxImages, model.supportsImages !== false],
    ['video', '参考视频', model.maxVideos, model.supportsVideo],
    ['audio', '参考音频', model.maxAudios, model.supportsAudio],
  ] as const;
  for (const [type, label, most, supported] of limits) {
    const count = media.filter(node => node.type === type).length;
    if (model.capabilitiesSource === 'live')
      requireKnownLimit(KINDS[type], count, most, supported && model.referenceLimitPolicy[type] === 'provider');
    if (count && (!supported || count > (most ?? count))) throw new Failure(`所选模型不支持当前数量的${label}`);
  }
  if (model.requiresMedia && !media.length) throw new Failure('所选模型需要参考素材，请先连接素材节点');
}

function fail(items: readonly CanvasVideoItem[], error: string): void {
  for (const item of items) Object.assign(item, { status: 'failed', error });
}

async function submit({ job, current, save }: VideoWatch, item: CanvasVideoItem, service: WorkflowVideoService): Promise<string> {
  item.status = 'submitting';
  job.message = `正在提交第 ${item.index + 1} 段视频…`;
  await save().catch(error => {
    // Nothing was sent, so the video must not wait for a submission that no lookup will ever find.
    item.status = 'queued';
    throw error;
  });
  const isActive = () => current() && item.status === 'submitting';
  const { taskId } = await service.submit({ ...job.request, key: item.key }, job, { isActive });
  if (!taskId) throw new Failure('正在核对视频任务编号');
  return taskId;
}

async function poll(
  { job, current, save, apply }: VideoWatch,
  item: CanvasVideoItem,
  service: WorkflowVideoService,
): Promise<number> {
  const task = await service.poll(item.taskId, job);
  if (!current()) return 0;
  if (task.state === 'processing') {
    job.message = `第 ${item.index + 1} / ${job.items.length} 段视频生成中…`;
    return clamp(task.retryAfterMs || WAIT_MS.usual, WAIT_MS.least, WAIT_MS.most);
  }
  if (task.state === 'failed') {
    job.message = notice.error(task.error || '视频生成失败');
    fail([item], job.message);
  } else {
    item.status = 'saving';
    job.message = '视频已生成，正在更新画布…';
    await save();
    if (!isId(item.taskId)) throw new Failure('视频任务编号无效');
    const resultUrl = resourcePath({ kind: 'userVideo', id: item.taskId });
    if (await apply([{ index: item.index, resultUrl }])) item.status = 'completed';
  }
  // After the last video nothing is left to wait for.
  return job.items.some(isPending) ? WAIT_MS.usual : 0;
}

/**
 * Looks for the order of a video that has no task yet. An order that the cloud doesn't know may still arrive, so the cloud is
 * asked to close the order's key. If the order has arrived by then, the cloud answers with it instead.
 */
async function findOrder(
  { job, current }: VideoWatch,
  item: CanvasVideoItem,
  service: WorkflowVideoService,
): Promise<VideoSubmissionLookup> {
  const answer = await service.lookupCanvas(item.key, job);
  if (answer.state !== 'not_found' || item.status === 'queued') return answer;
  const now = Date.now();
  const since = unknownSince.get(item) ?? now;
  unknownSince.set(item, since);
  if (!current() || now - since < CLOSING.graceMs) return answer;
  const requestTime = Number(item.key.split(':')[2]);
  const json = { key: item.key, requestTime };
  const options = { method: 'POST', json, owner: job.owner, timeoutMs: CLOSING.requestMs };
  const closed =
    now - requestTime < CLOSING.mostMs &&
    (await request<VideoSubmissionLookup>('/api/user/video-submission/close', options).catch(() => null));
  if (closed && closed.state !== 'not_found') return closed;
  lostOrders.add(item);
  return answer;
}

/** Takes the next step for one video, and returns how long to wait before the step after that. */
async function advance(watch: VideoWatch, item: CanvasVideoItem): Promise<number> {
  const { job } = watch;
  const service = await videoService();
  if (!item.taskId) {
    const { state, taskId, message } = await findOrder(watch, item, service);
    if (!watch.current()) return 0;
    if (state === 'found' && taskId) item.taskId = taskId;
    else if (state === 'not_found' && item.status === 'queued') item.taskId = await submit(watch, item, service);
    else if (state === 'not_submitted' || state === 'deleted' || state === 'expired') {
      fail(job.items.filter(isPending), message || '原任务已结束');
      return 0;
    } else {
      job.message = `正在核对原提交，请勿重复生成${state === 'not_found' ? '；暂未查到记录，可联系管理员核对' : ''}`;
      return WAIT_MS.undecided;
    }
    item.status = 'processing';
    await watch.save();
  }
  return poll(watch, item, service);
}

/** Marks a video as failed only if it was refused. After any other failure, the cloud may have accepted it. */
function noteFailure(job: CanvasVideoJob, item: CanvasVideoItem, error: Partial<VideoServiceError>): void {
  const isRejected = !error.submissionOutcomeUnknown && [400, 402, 422].includes(error.status ?? 0);
  const isRefusal = error.videoSubmitted === false || error.preSubmitValidation || error.generationFailed || isRejected;
  job.message = isRefusal ? notice.error(messageOf(error)) : '连接中断，正在恢复原视频任务…';
  if (!isRefusal || item.taskId) return;
  fail([item], job.message);
  fail(
    job.items.filter(({ status }) => status === 'queued'),
    '本批已停止，未提交',
  );
}

function finish(job: CanvasVideoJob): void {
  const completed = job.items.filter(({ status }) => status === 'completed').length;
  const errors = job.items.flatMap(({ error }) => error || []).join('；');
  job.status = completed ? 'completed' : 'failed';
  job.message = `${completed} 段视频已完成${completed < job.items.length ? `，部分失败：${errors}` : ''}`;
}

async function runJob(watch: VideoWatch): Promise<void> {
  const { job } = watch;
  while (watch.wanted()) {
    const item = job.items.find(isPending);
    if (!item) {
      finish(job);
      return watch.save();
    }
    let waitMs = WAIT_MS.usual;
    try {
      waitMs = await advance(watch, item);
      await watch.save();
    } catch (thrown) {
      if (!watch.current()) return;
      const error: Partial<VideoServiceError> = objectOf(thrown);
      noteFailure(job, item, error);
      await watch.save();
      if (error.status === 401 || error.status === 403) return;
    }
    if (waitMs && watch.wanted()) await pause(waitMs);
  }
}

export interface VideoJobs extends Watchers<CanvasVideoJob> {
  /** True while the job is running, unless the next video's order is lost: the search for a lost order may never end. */
  isUnderWay(job: CanvasVideoJob): boolean;
  catalog(): Promise<VideoServiceModel[]>;
  /** Orders what the card says now. `checkPrice` may take a while, and throws if nothing may be ordered. */
  start(node: CanvasNode, checkPrice: () => Promise<void>): Promise<void>;
}

export function createCanvasVideo(api: GenerationApi): VideoJobs {
  const { store } = api;
  const catalog = async () => (await (await videoService()).catalog(store.owner)).models;

  const watchers = createWatchers(api, 'videoJobs', async watch => {
    const work = () => runJob(watch);
    try {
      await ('locks' in navigator ? withLock(lockNames.canvasVideo(watch.job.owner, watch.job.id), work) : work());
    } catch {
      if (watch.current()) api.toast('视频状态保存失败，请重新打开画布恢复原任务');
    }
  });

  async function start(node: CanvasNode, checkPrice: () => Promise<void>): Promise<void> {
    api.assertProject();
    const { board, owner } = store;
    if (!board) return;
    const { projectId } = board;
    if (!projectId) throw new Failure('请先创建或选择项目，再生成视频');
    const last = watchers.state(node);
    if (last && isPending(last)) throw new Failure('这个节点的视频正在生成，请等待完成');
    const inputs = inputsOf(board, node);
    if (inputs.some(({ type }) => type === 'config')) throw new Failure('请连接文字、图片、视频或音频素材节点');
    const prompt = promptOf(node, inputs);
    if (!prompt || prompt.length > MAX_PROMPT) throw new Failure('请输入提示词，合并后不能超过 2 万字');
    const count = checkedCount(board, node, { count: '生成数量须为 1–4 段', full: '画布节点已达上限，请先整理画布' });
    const { model = '', ratio = '', videoResolution: resolution = '', x, y } = node;
    const settings = { model, duration: Number(node.duration), ratio, resolution, retries: 0 };
    await checkPrice();
    checkReferences(
      validateVideoSettings(settings, await catalog()),
      inputs.filter(({ type }) => isMediaType(type)),
    );

    const references = [];
    for (const input of inputs) {
      if (!isMediaType(input.type)) continue;
      const blob = await store.loadMedia(input);
      if (!blob) throw new Failure(`参考素材“${input.name}”尚未上传或已丢失`);
      references.push({ id: input.id, name: labelOf(node, input), type: input.type, blob });
    }
    const uploaded = await (await videoService()).prepareCanvas(references, { owner });
    if (!store.holds(board) || !store.node(node.id)) return;
    const items = Array.from(
      { length: count },
      (_, index): CanvasVideoItem => ({ index, key: `canvas:j2:${Date.now()}:${newId()}`, status: 'queued', taskId: '' }),
    );
    const source = { nodeId: node.id, model, x, y };
    const request = { prompt, settings, ...uploaded };
    await watchers.begin(board, {
      id: newId(),
      kind: 'video',
      owner,
      projectId,
      ...source,
      status: 'queued',
      message: '正在提交视频…',
      applied: [],
      request,
      items,
    });
  }

  const isUnderWay = (job: CanvasVideoJob) => {
    const next = job.items.find(isPending);
    return isPending(job) && !(next && !next.taskId && lostOrders.has(next));
  };

  return { ...watchers, catalog, start, isUnderWay };
}
