import { readGlobal } from './globals.ts';

/**
 * Describes a task with a short status text, a badge and a sentence of guidance. The parts of the program that show tasks share
 * this, so that customers don't read different things about the same paid work.
 */

export interface Presentation {
  text: string;
  badge: 'ok' | 'waiting' | 'processing' | 'fail';
  hint: string;
}

/** The record of the file that the desktop program saved for a task. */
interface SavedResult {
  state?: unknown;
  taskId?: unknown;
  projectId?: unknown;
  localVideoUrl?: unknown;
  upscaleAttempt?: unknown;
  unavailableReason?: unknown;
  error?: unknown;
}

/** A task of the video page, a row of the history, or a row of the console: several fields come in two spellings. */
export interface TaskLike {
  id?: unknown;
  taskId?: unknown;
  parentTaskId?: unknown;
  queueId?: unknown;
  projectId?: unknown;
  status?: unknown;
  state?: unknown;
  processingStage?: unknown;
  processing_stage?: unknown;
  queryStatus?: unknown;
  query_status?: unknown;
  reconciliation_required?: unknown;
  reconciliationPending?: unknown;
  code?: unknown;
  billing?: { status?: unknown } | null;
  chargeStatus?: unknown;
  localResult?: SavedResult | null;
  historyArchived?: unknown;
  unavailableReason?: unknown;
  error?: unknown;
  message?: unknown;
  automationReferences?: { batchId?: unknown } | null;
  resultPending?: unknown;
  pollFailureCount?: unknown;
}

/** What other parts of a page know about a task. Each may be missing. */
export interface TaskServices {
  upscale?: {
    presentation?(task: TaskLike): Presentation | null;
    primary?(task: TaskLike): { status?: unknown; attempt?: unknown; contentUrl?: unknown } | null;
    /** Adds a button to the task's card if its upscaling has failed or the outcome is uncertain. */
    decorate?(task: TaskLike, card: object): void;
  };
  batches?: {
    waitingStatus?(task: TaskLike): Presentation | null;
    retryStatus?(task: TaskLike): Presentation | undefined;
  };
  /** True if the project context is loaded. */
  projects?: { enabled?: unknown };
  /** True if the desktop program's media library is running. */
  localFiles?: { runtimeReady?: unknown };
}

const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value));
const first = (...values: unknown[]): string => values.map(text).find(Boolean) ?? '';

function savedAddress(task: TaskLike, services: TaskServices): string {
  const saved = task.localResult;
  const delivery = services.upscale?.primary?.(task);
  // Until the upscaled video has been saved, the file on disk may still be the original.
  if (delivery && (delivery.status !== 'succeeded' || saved?.upscaleAttempt !== delivery.attempt)) return '';
  if (saved?.state !== 'saved') return '';
  const id = first(task.parentTaskId, task.taskId, task.id);
  const project = text(task.projectId);
  const matches = id && project && text(saved.taskId) === id && text(saved.projectId) === project;
  return matches ? text(saved.localVideoUrl).trim() : '';
}

const ACTIVE_STATES = new Set(['processing', 'running', 'pending', 'in_progress']);
const QUEUE_STAGES = new Set(['queued', 'queueing', 'pending', 'accepted', 'submitted']);
const RUN_STAGES = new Set(['generating', 'running', 'in_progress']);

const unavailable = (reason: unknown, otherwise: string): string =>
  reason === 'deleted' ? '任务记录已删除' : reason === 'unavailable' ? '视频不可用' : otherwise;

/** Describes a task that the cloud is working on. */
function activePresentation(task: TaskLike, state: string): Presentation {
  const stage = first(
    task.processingStage,
    task.processing_stage,
    task.queryStatus,
    task.query_status,
    state === 'processing' ? '' : state,
  )
    .trim()
    .toLowerCase();
  if (stage === 'video_watermark') return { text: '生成中', badge: 'processing', hint: '生成中，请稍候。' };
  const notice = first(task.message, task.error);
  const queued = QUEUE_STAGES.has(stage) || (!RUN_STAGES.has(stage) && notice === '任务已受理，正在排队等待生成。');
  const generating = RUN_STAGES.has(stage) || (!QUEUE_STAGES.has(stage) && notice === '任务已受理，正在生成视频。');
  const hint =
    Number(task.pollFailureCount) > 0
      ? '进度暂时查询失败，系统会继续核对原任务，请勿重复生成。'
      : task.resultPending
        ? '视频结果正在准备，请继续查询原任务。'
        : queued
          ? '任务已受理，正在排队等待生成，请勿重复提交。'
          : generating
            ? '任务正在生成，可继续查询进度。'
            : '任务已受理，具体生成阶段尚未确认；请继续查询原任务。';
  return {
    text: task.resultPending ? '成片准备中' : queued ? '排队中' : generating ? '生成中' : '处理中',
    badge: queued ? 'waiting' : 'processing',
    hint,
  };
}

function successPresentation(task: TaskLike, services: TaskServices): Presentation {
  const saved = task.localResult;
  if (saved?.state === 'expired')
    return {
      text: unavailable(saved.unavailableReason, '生成成功 · 云端视频已过期'),
      badge: 'fail',
      hint: text(saved.error) || '请检查本机下载或归档。',
    };
  if (task.historyArchived) return { text: '生成成功 · 云端视频已过期', badge: 'ok', hint: '请从本机归档查找成片。' };
  const savesItself = task.projectId && services.projects?.enabled && services.localFiles?.runtimeReady === true;
  const hint = !savesItself
    ? '请预览并及时下载保存作品。'
    : saved?.state === 'error' || saved?.state === 'missing'
      ? '项目视频尚未保存，请重试保存。'
      : '视频将自动保存到项目的视频文件夹。';
  return { text: '生成成功', badge: 'ok', hint };
}

const neverSent = (error: string): boolean =>
  error.endsWith('；视频尚未提交') ||
  error.startsWith('本机任务记录保存失败，视频尚未提交；') ||
  error.startsWith('视频准备失败，视频尚未提交：') ||
  error.startsWith('素材准备已中断，视频尚未提交；');

function failurePresentation(task: TaskLike, state: string): Presentation {
  if (state === 'submit_failed' && neverSent(text(task.error).trim()))
    return { text: '提交前失败', badge: 'fail', hint: '视频尚未提交，请按下方具体原因处理后再试。' };
  const billing = first(task.billing?.status, task.chargeStatus);
  return {
    text: billing === 'refunded' ? '已退款' : state === 'cancelled' ? '已取消' : '生成失败',
    badge: 'fail',
    hint:
      billing === 'refunded'
        ? '退款已记入余额，可修改原提示词和素材后重新生成。'
        : billing === 'refund_pending'
          ? '退款待处理，请在消费记录核对；未到账时提供任务编号联系客服。'
          : '请查看失败原因及消费记录，核对扣款和退款后再修改重试。',
  };
}

function present(task: TaskLike, services: TaskServices): Presentation {
  const delivery = services.upscale?.presentation?.(task);
  if (delivery) return delivery;
  if (savedAddress(task, services))
    return { text: '已保存到本地', badge: 'ok', hint: '已自动保存到项目的视频文件夹，可直接预览。' };

  const state = (first(task.status, task.state) || 'unknown').trim().toLowerCase();
  const phase = first(task.processingStage, task.processing_stage);
  const active = ACTIVE_STATES.has(state);
  const unsettled = Boolean(task.reconciliation_required);
  if (active && phase === 'preparing' && !unsettled)
    return { text: '提交准备中', badge: 'waiting', hint: '正在准备素材和核验参数，请用原编号查询；尚未确认生成受理。' };
  if (active && (unsettled || phase === 'submission_pending'))
    return {
      text: task.code === 'provider_rate_limited' ? '上游限流 · 待确认' : '受理待确认',
      badge: 'waiting',
      hint: '尚未确认上游受理，请继续查询当前任务，勿重复提交。',
    };
  if (
    task.reconciliationPending ||
    ['uncertain', 'submission_uncertain', 'reconciliation_required', 'restoring', 'retry'].includes(state)
  )
    return {
      text: '结果核对中',
      badge: 'waiting',
      hint: '正在核对原任务，请勿重复提交。可查询进度；长时间无结果时联系客服并提供任务编号。',
    };

  // A batch makes another task for a shot whose order never reached the cloud.
  const isOfBatch = text(task.automationReferences?.batchId).startsWith('hang-');
  const retry = isOfBatch && state === 'submit_failed' && services.batches?.retryStatus?.(task);
  if (retry) return retry;

  switch (state) {
    case 'succeed':
    case 'succeeded':
    case 'completed':
      return successPresentation(task, services);
    case 'failed':
    case 'rejected':
    case 'submit_failed':
    case 'cancelled':
      return failurePresentation(task, state);
    case 'expired':
      return {
        text: unavailable(task.unavailableReason, '结果已过期'),
        badge: 'fail',
        hint: '请检查本机下载或归档；重新生成会产生新费用。',
      };
    case 'submitting':
      return { text: '正在提交', badge: 'processing', hint: '正在等待受理结果，请勿重复点击生成。' };
  }
  if (state === 'queued') {
    if (task.taskId && !task.queueId)
      return { text: '等待生成', badge: 'waiting', hint: '任务已受理，正在等待生成；请查询原任务，不要重复提交。' };
    const batch = isOfBatch && services.batches?.waitingStatus?.(task);
    if (batch) return batch;
  }
  if (['saving', 'preparing', 'queued', 'paused'].includes(state))
    return {
      text: state === 'saving' ? '正在保存' : state === 'paused' ? '等待继续' : '等待提交',
      badge: 'waiting',
      hint: state === 'paused' ? '原提示词和素材已保留，核对后点击继续提交。' : '请保持页面打开，等待队列完成准备。',
    };
  if (active) return activePresentation(task, state);
  return { text: '结果核对中', badge: 'waiting', hint: '任务状态待确认，请刷新记录或联系客服核对原任务。' };
}

/** The services that this page and the top window have published. Read them again each time: they appear while pages start. */
export function pageTaskServices(): TaskServices {
  const top = (globalThis as { top?: object | null }).top;
  return {
    upscale: readGlobal(globalThis, 'DaveduVideoUpscale'),
    batches: readGlobal(globalThis, 'DaveduBatchRunner'),
    projects: readGlobal(globalThis, 'DaveduProjects'),
    localFiles: readGlobal(top, 'RozudovuLocalFiles'),
  };
}

/** The address of the task's video in its project folder, or an empty text if it isn't saved there. */
export const savedVideoUrl = (task: TaskLike, services: TaskServices = pageTaskServices()): string =>
  savedAddress(task, services);

export const describe = (task: TaskLike, services: TaskServices = pageTaskServices()): Presentation => present(task, services);

/** Published as `DaveduTaskPresentation`. */
export const taskPresentation = Object.freeze({
  describe: (task: TaskLike) => describe(task),
  savedVideoUrl: (task: TaskLike) => savedVideoUrl(task),
});
