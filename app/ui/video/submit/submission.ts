// Sends one paid video task to the cloud. The task and its key are stored on disk before the request is sent. If the outcome is
// uncertain, the task is looked up by that key and not sent again.
import { objectOf, stringOf } from '../../../rules/records.ts';
import { fieldOf, isPending, taskId } from '../../../rules/task-reply.ts';
import { cut } from '../../../rules/text.ts';
import { capture } from '../../kit/scope.ts';
import { authState, signedInName } from '../account/state.ts';
import { factsOf, VideoFailure } from '../failure.ts';
import { uid } from '../ids.ts';
import { modelCapabilitiesFor, referenceImageLimitForModel } from '../models/catalog.ts';
import {
  refuseAudio,
  refuseVideo,
  taskResolutionFor,
  validateTaskMedia,
  validateTaskModelCatalog,
  validateTaskReferenceCapabilities,
} from '../models/checks.ts';
import { selectedDerodoModel } from '../models/chosen.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import { derodoConfig, derodoRequest } from '../request.ts';
import { taskIsActive } from '../tasks/activity.ts';
import { flushTaskPersistence, persistTaskList, taskPersistenceFailureMessage } from '../tasks/entries.ts';
import { generationIdempotencyKey, taskRecordsStorageKey } from '../tasks/keys.ts';
import { displayTaskNo } from '../tasks/numbers.ts';
import { derodoFailureDetail, derodoReconciliationMessage, derodoVideoUrl } from '../tasks/query.ts';
import {
  imagesForGenerateRequest,
  serializableTaskImages,
  serializableTaskMedia,
  type VideoTaskRecord,
} from '../tasks/record.ts';
import { DaveduTaskRecordStore } from '../tasks/record-store.ts';
import { waitForAutomationRequestTurn } from './batch/pacing.ts';
import { prepareAutomationTask } from './batch/references.ts';
import { prepareTaskReferenceMedia } from './references.ts';

const RECEIPT_MS = 180_000;
const MAX_RECORDS = 200;
const CHAT_ENDPOINT = '/v1/chat/completions';

type Reply = Record<string, unknown>;

export interface SubmissionResult {
  /** The same as `task_id`, or a new id if the reply has only a finished video. */
  id: string;
  /** The id in the cloud's reply. */
  task_id: string;
  /** The chat interface may answer with the finished video. */
  immediateVideoUrl?: string;
  reconciliationRequired?: boolean;
  error?: string;
  response: Reply;
}

interface SubmitOptions {
  /** Returns true while the submission is still wanted. A caller that passes this must store the task's record itself. */
  isActive?: () => boolean;
}

/** Recovers nothing itself: if the outcome is uncertain, the queue looks the task up by its key and never sends it again. */
export const submitDerodoTaskWithRecovery = (task: VideoTaskRecord): Promise<SubmissionResult> => submitDerodoTask(task);

export async function submitDerodoTask(task: VideoTaskRecord, { isActive }: SubmitOptions = {}): Promise<SubmissionResult> {
  const account = capture(signedInName);
  if (projectWorkspaceEnabled() && !task.projectId) {
    throw new VideoFailure('请先创建或选择项目，旧任务需在项目中重新创建后提交');
  }
  await prepareAutomationTask(task);
  const model = (task.options.model || selectedDerodoModel()).trim();
  if (!model) throw new VideoFailure('请选择后台已配置的模型');
  refuseEarly(task, model);
  task.options.resolution = taskResolutionFor(model, task.options.resolution);

  await prepareTaskReferenceMedia(task);
  const media = derodoMediaFromTask(task);
  const limit = referenceImageLimitForModel(model);
  const pictures = media.filter(item => item.type === 'reference_image').length;
  if (limit !== null && pictures > limit) {
    throw new VideoFailure(
      `VideoGoGo 当前模型最多支持 ${limit} 张参考图片，本次提交了 ${pictures} 张；请减少参考图片后重试。本次未扣余额`,
    );
  }
  validateReady(task, model);
  task.referencePreparationComplete = true;

  const chat = derodoConfig().endpoint === CHAT_ENDPOINT;
  const body = JSON.stringify(chat ? chatBody(task, model, media) : videoBody(task, model, media));
  const key = generationIdempotencyKey(task);
  const stillWanted = () => {
    if (!account.current()) throw new VideoFailure('登录账号已切换，视频尚未提交', { videoSubmitted: false });
    if (!(isActive ? isActive() : taskIsActive(task))) {
      throw new VideoFailure('本次提交已取消，视频尚未提交', { videoSubmitted: false });
    }
  };
  const reply = await waitForAutomationRequestTurn(task, async dispatching => {
    stillWanted();
    // Once this is stored, a task whose window closes is looked up later, and not sent again.
    task.submissionPhase = 'dispatching';
    try {
      if (!isActive) await storeTask();
      // Storing takes time, in which the account may have changed and the task may have been removed.
      stillWanted();
      validateReady(task, model);
    } catch (error) {
      task.submissionPhase = 'preparing';
      throw error;
    }
    dispatching();
    return derodoRequest<Reply>(chat ? CHAT_ENDPOINT : '/v1/videos', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'Idempotency-Key': key },
      body,
      timeoutMs: RECEIPT_MS,
    });
  });
  return readReceipt(objectOf(reply), chat);
}

/** Refuses what the model certainly can't take, before files are read. The references stay in the task: another model may fit. */
function refuseEarly(task: VideoTaskRecord, model: string): void {
  validateTaskModelCatalog(model);
  validateTaskReferenceCapabilities(model, task.images, task.media);
  const { audio, video } = modelCapabilitiesFor(model);
  if (!audio && task.media.some(item => item.type === 'audio')) throw refuseAudio();
  if (!video && task.media.some(item => item.type === 'video')) throw refuseVideo();
}

const ratioOf = (task: VideoTaskRecord) => task.options.video_aspect_ratio || '16:9';

const validateReady = (task: VideoTaskRecord, model: string): void =>
  validateTaskMedia(
    model,
    task.images.filter(image => (image.status || 'ok') === 'ok'),
    task.media.filter(item => item.status === 'ok'),
    ratioOf(task),
  );

/** Stores the task, or throws: without a stored record a paid task could be lost or sent twice. */
async function storeTask(): Promise<void> {
  const refused = () => new VideoFailure(taskPersistenceFailureMessage(), { videoSubmitted: false, preSubmitValidation: true });
  if (!persistTaskList()) throw refused();
  try {
    await flushTaskPersistence();
  } catch {
    throw refused();
  }
}

// ---- The request

interface SubmittedMedia {
  type: string;
  url: string;
  name?: string;
}

export function derodoMediaFromTask(task: VideoTaskRecord): SubmittedMedia[] {
  const entry = (type: string, label: string, item: { url?: string; name?: string; originalName?: string }) => {
    const url = item.url?.trim() ?? '';
    if (!/^https?:\/\//i.test(url)) throw new VideoFailure(`${label}“${item.name || '未命名'}”没有可访问的 HTTP(S) 地址`);
    // Sent so that the cloud's history shows the reference with its name from the prompt.
    const name = cut((item.name || item.originalName || '').trim(), 160);
    return { type, url, ...(name ? { name } : {}) };
  };
  const images = imagesForGenerateRequest(task.images).map(image =>
    entry(image.frameRole ?? 'reference_image', '参考图片', image),
  );
  const clips = task.media
    .filter(item => item.status === 'ok' && (item.type === 'audio' || item.type === 'video'))
    .map(item =>
      item.type === 'audio' ? entry('reference_voice', '参考音频', item) : entry('reference_video', '参考视频', item),
    );
  return [...images, ...clips];
}

const promptOf = (task: VideoTaskRecord) => (task.requestPrompt || task.prompt).trim();

const projectFields = (task: VideoTaskRecord) =>
  task.projectId
    ? {
        projectId: task.projectId,
        versionGroupId: task.versionGroupId || '',
        sourceTaskId: task.sourceTaskId || '',
        taskNo: displayTaskNo(task),
      }
    : {};

const automationField = (task: VideoTaskRecord) =>
  task.automationReferences || task.workflowAutomation ? { automation: true } : {};

const parametersOf = (task: VideoTaskRecord) => ({
  resolution: task.options.resolution,
  ratio: ratioOf(task),
  duration: Math.round((Number(task.options.duration_ms) || 15_000) / 1000),
});

const videoBody = (task: VideoTaskRecord, model: string, media: readonly SubmittedMedia[]) => ({
  model,
  ...projectFields(task),
  input: {
    prompt: promptOf(task),
    ...(task.styleRef ? { styleRef: { id: task.styleRef.id, version: task.styleRef.version } } : {}),
    ...(media.length ? { media } : {}),
  },
  ...automationField(task),
  parameters: parametersOf(task),
});

function chatBody(task: VideoTaskRecord, model: string, media: readonly SubmittedMedia[]) {
  if (task.styleRef) throw new VideoFailure('当前聊天视频接口不支持项目画风，请选择视频生成接口');
  if (media.some(item => item.type === 'reference_voice' || item.type === 'reference_video')) {
    throw new VideoFailure('当前接口不支持参考音频或参考视频，请切换到视频接口');
  }
  const pictures = media.map(({ url }) => ({ type: 'image_url', image_url: { url } }));
  return {
    model,
    ...projectFields(task),
    messages: [{ role: 'user', content: [{ type: 'text', text: promptOf(task) }, ...pictures] }],
    stream: false,
    ...automationField(task),
    ...parametersOf(task),
  };
}

// ---- The reply

function readReceipt(reply: Reply, chat: boolean): SubmissionResult {
  if (reply.reconciliation_required === true) {
    const id = taskId(reply, 'tracking');
    // Without an id to follow, the task can only be looked up by its own key.
    if (!id) throw new VideoFailure(derodoReconciliationMessage(reply), { submissionOutcomeUnknown: true });
    return { id, task_id: id, reconciliationRequired: true, error: derodoReconciliationMessage(reply), response: reply };
  }
  if (chat) return readChatReceipt(reply);
  if (stringOf(reply.status).toUpperCase().startsWith('FAILED')) {
    throw new VideoFailure(derodoFailureDetail(reply, stringOf(reply.status)) || 'DerODO 视频生成失败', {
      generationFailed: true,
      taskId: taskId(reply, 'tracking'),
    });
  }
  const id = taskId(reply, 'accepted');
  if (!id) throw new VideoFailure('DerODO 创建任务成功，但接口未返回 task_id', { submissionOutcomeUnknown: true });
  return { id, task_id: id, response: reply };
}

function readChatReceipt(reply: Reply): SubmissionResult {
  const embedded = embeddedObject(reply);
  const url = derodoVideoUrl(reply) || derodoVideoUrl(embedded);
  const id = taskId(reply, 'accepted') || taskId(embedded, 'accepted');
  const pending = [reply, embedded].some(one => generationResultIsPending(one) || isPending(one));
  if (url && !pending) return { id: id || uid(), task_id: id, immediateVideoUrl: url, response: reply };
  if (!id) throw new VideoFailure('DerODO chat 接口未返回视频地址或任务 ID', { submissionOutcomeUnknown: true });
  return { id, task_id: id, response: reply };
}

/** The text of a chat answer may itself be JSON that holds the result. */
function embeddedObject(reply: Reply): Reply {
  const choices = Array.isArray(reply.choices) ? reply.choices : [];
  const { content } = objectOf(objectOf(choices[0]).message);
  const parts = Array.isArray(content) ? content.map(objectOf).map(part => stringOf(part.text || part.content)) : [];
  try {
    return objectOf(JSON.parse(Array.isArray(content) ? parts.join('\n') : stringOf(content)));
  } catch {
    return {};
  }
}

export const generationResultIsPending = (payload: unknown): boolean =>
  /^(?:queued|pending|processing|running|in_progress|submitted|created|waiting|generating|submitting)(?:$|[\s:])/i.test(
    stringOf(fieldOf(payload, 'status', 'state')).trim(),
  );

/** Whether the cloud may have accepted the task in spite of the failure. */
export function isDerodoSubmissionTimeout(error: unknown): boolean {
  const { videoSubmitted, preSubmitValidation, generationFailed, submissionOutcomeUnknown, status = 0 } = factsOf(error);
  if (videoSubmitted === false || preSubmitValidation || generationFailed) return false;
  return submissionOutcomeUnknown === true || status === 408 || (status >= 500 && status <= 599);
}

// ---- Request records. They fill gaps in older stored tasks, such as a missing prompt.

export function failureSummary(error: unknown): object {
  const facts = factsOf(error);
  return {
    message: error instanceof Error ? error.message : '',
    status: facts.status ?? 0,
    code: facts.code ?? '',
    stage: facts.stage ?? '',
    referenceIndex: facts.referenceIndex ?? null,
    elapsedMs: facts.elapsedMs ?? null,
    referenceReadStage: facts.referenceReadStage,
    referenceReadAttempts: facts.referenceReadAttempts,
    referenceReadBytes: facts.referenceReadBytes,
    videoSubmitted: facts.videoSubmitted,
    outcomeUnknown: isDerodoSubmissionTimeout(error),
  };
}

/** Never throws: a record that can't be written must not change the outcome. */
export function recordTaskRequest(task: VideoTaskRecord, data: { failure?: object; tasks?: unknown } | SubmissionResult): void {
  if (!taskIsActive(task) || !authState.authenticated) return;
  const { failure, tasks } = data as { failure?: object; tasks?: unknown };
  try {
    const record = {
      time: new Date().toISOString(),
      taskNo: displayTaskNo(task),
      parentTaskId: task.parentTaskId || '',
      idempotencyKey: task.idempotencyKey || '',
      projectId: task.projectId || '',
      versionGroupId: task.versionGroupId || '',
      sourceTaskId: task.sourceTaskId || '',
      selectedVersionId: task.selectedVersionId || '',
      prompt: task.prompt || '',
      requestPrompt: task.requestPrompt || '',
      fixedPrompt: task.fixedPrompt || '',
      styleRef: task.styleRef ?? null,
      images: serializableTaskImages(task.images),
      media: serializableTaskMedia(task.media),
      options: task.options,
      backend: derodoConfig().apiBaseUrl,
      channel: 'derodo',
      ...(Array.isArray(tasks) ? { response: { tasks } } : {}),
      ...(failure ? { failure } : {}),
    };
    const key = taskRecordsStorageKey();
    const known: unknown = JSON.parse(DaveduTaskRecordStore.get(key) || '[]');
    DaveduTaskRecordStore.set(key, JSON.stringify([record, ...(Array.isArray(known) ? known : [])].slice(0, MAX_RECORDS)));
  } catch {}
}
