// The video tasks of the page. A task has its own card in the task list, but finished versions of the same video can share one.
// The page's modules share the task objects and change them in place.
import { own } from '../../../rules/records.ts';
import { describe } from '../../../rules/task-presentation.ts';
import { refusal } from '../failure.ts';
import { uid } from '../ids.ts';
import { modelDisplayName } from '../models/catalog.ts';
import { requireGenerationProject } from '../project.ts';
import { batchIdOf, filterAutomationImages } from './batch-references.ts';
import { taskImageIdentity, uniqueReferenceImages } from './images.ts';
import { isLocalTaskId } from './order.ts';
import { taskList } from './state.ts';

/** A reference image of the composer, of a task or of a draft. */
export interface ReferenceImageItem {
  id: string;
  name: string;
  originalName?: string;
  assetId?: string;
  librarySourceUrl?: string;
  sourceImageOwner?: string;
  automationContextId?: string;
  preview?: string;
  localPreview?: string;
  url?: string;
  src?: string;
  storeUri?: string;
  uri?: string;
  contentType?: string;
  status?: 'uploading' | 'ok' | 'failed';
  error?: string;
  /** In memory and in composer drafts only. */
  originalFile?: File;
  uploadDataUrl?: string;
  imageNormalization?: string;
  libraryReference?: boolean;
  frameRole?: 'first_frame' | 'last_frame';
}

/** A reference sound or clip. */
export interface ReferenceMediaItem {
  id: string;
  type: 'audio' | 'video';
  name: string;
  originalName?: string;
  mimeType?: string;
  originalFile?: File;
  status?: 'uploading' | 'ok' | 'failed';
  error?: string;
  url?: string;
  preview?: string;
  localPreview?: string;
  audioNormalization?: string;
  assetId?: string;
  librarySourceUrl?: string;
  sourceImageOwner?: string;
  automationContextId?: string;
  libraryReference?: boolean;
}

/** Additional data for a task of a batch. */
export interface AutomationReferences {
  bindingVersion?: 2;
  policyVersion?: 1;
  reviewFingerprint?: string;
  contextId: string;
  batchId?: string;
  shotIndex?: number;
  sourceText: string;
  bindings: Record<string, unknown>[];
  allowedAssetIds?: string[];
  allowedMediaAssetIds?: string[];
  /** The local id of the failed task that this one repeats on the backup model. */
  fallbackOf?: string;
}

export interface TaskOptions {
  model?: string;
  modelId?: string;
  modelName?: string;
  video_aspect_ratio?: string;
  resolution?: string;
  duration_ms?: number;
  frame_interval?: number;
  fps?: number;
  num_inference_steps?: number;
  guidance_scale?: number;
  ai_interpolation?: boolean;
  enhance_quality?: boolean;
  region?: string;
}

export type TaskStatus =
  | 'queued'
  | 'submitting'
  | 'processing'
  | 'restoring'
  | 'retry'
  /** Perhaps the cloud has accepted the paid request. The page looks up its key to find out, and never sends it again. */
  | 'reconciliation_required'
  | 'succeed'
  | 'failed'
  | 'submit_failed';

interface StatusRules {
  /** The task is over, so its video may be generated again. */
  hasEnded: boolean;
  /** A task without an id from the cloud is stored too, because the cloud may not know it. */
  isStoredWithoutId: boolean;
  /** A task without an id may still have been accepted, so the cloud is asked by the task's key. */
  isAskedByKey: boolean;
  /** "同步记录" queries the task by its id. */
  isAskedById: boolean;
}

const STATUSES: Record<TaskStatus, StatusRules> = {
  queued: { hasEnded: false, isStoredWithoutId: true, isAskedByKey: false, isAskedById: false },
  submitting: { hasEnded: false, isStoredWithoutId: true, isAskedByKey: true, isAskedById: false },
  processing: { hasEnded: false, isStoredWithoutId: false, isAskedByKey: false, isAskedById: true },
  restoring: { hasEnded: false, isStoredWithoutId: false, isAskedByKey: false, isAskedById: true },
  retry: { hasEnded: false, isStoredWithoutId: false, isAskedByKey: false, isAskedById: true },
  reconciliation_required: { hasEnded: false, isStoredWithoutId: true, isAskedByKey: true, isAskedById: true },
  succeed: { hasEnded: true, isStoredWithoutId: false, isAskedByKey: false, isAskedById: false },
  failed: { hasEnded: true, isStoredWithoutId: true, isAskedByKey: true, isAskedById: false },
  submit_failed: { hasEnded: true, isStoredWithoutId: true, isAskedByKey: true, isAskedById: false },
};

/** The rules for a task's status. Empty for an unknown status, which an older version may have stored. */
export const rulesFor = ({ status }: { status: string }): Partial<StatusRules> => own(STATUSES, status) ?? {};

export const hasEnded = (task: { status: string }): boolean => rulesFor(task).hasEnded ?? false;

export type SubmissionPhase = '' | 'preparing' | 'dispatching';

export interface StyleRef {
  id: string;
  version: number | string;
}

/** The state of this computer's copy of a finished video. */
export interface LocalResult {
  taskId?: string;
  requestKey?: string;
  projectId?: string;
  state?: string;
  [field: string]: unknown;
}

/** The cloud's upscaling of a task's video. */
export interface VideoUpscaleJob {
  taskId: string;
  /** "waiting_source", "queued", "submitting", "processing", then "succeeded", "failed" or "uncertain". */
  status: string;
  /** Counted from 1. */
  attempt: number;
  /** "resume": a retry starts no new attempt, but only asks for the outcome of this one. */
  retryMode?: string;
  resolution?: string;
}

export interface VideoTaskRecord {
  /** Empty for a task that came from the cloud's history. */
  localId: string;
  /** The one key of the paid task. Filled in when missing, never replaced. */
  idempotencyKey: string;
  /** What the card shows as the task's id. */
  id: string;
  /** The cloud's task id, once the cloud has acknowledged the task. */
  parentTaskId?: string;
  remoteTaskId?: string;
  requestIndex?: number;
  taskNo: number | string;
  taskNoLabel: string;
  rerollFrom?: string | number;
  time: number;
  queueSeq: number;
  clearGeneration?: number;
  channel: string;
  count: number;
  projectId: string;
  versionGroupId: string;
  sourceTaskId: string;
  selectedVersionId?: string;

  prompt: string;
  fixedPrompt?: string;
  requestPrompt: string;
  styleRef?: StyleRef | null;
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
  automationReferences: AutomationReferences | null;
  workflowAutomation?: unknown;
  options: TaskOptions;
  referencesRecorded?: boolean;

  status: TaskStatus;
  success: boolean;
  error?: string;
  submissionPhase?: SubmissionPhase;
  /** True while the cloud is asked whether another page has sent the task. This page has sent nothing yet. */
  isBeingLookedUp?: boolean;
  referencePreparationComplete?: boolean;
  capacityRetries?: number;
  automationWaitingForRequest?: boolean;
  automationRequestStartedAt?: number;
  queryStatus?: string;
  processingStage?: string;
  progress?: number | string;
  message?: string;
  resultPending?: boolean;
  nextPollDelayMs?: number;
  pollFailureCount?: number;
  restorePending?: boolean;
  submissionRecovering?: boolean;
  historyRecoveryAttempted?: boolean;
  identityLookupAt?: number;
  /** In memory only. True if a shot's request got no clear answer: the connection broke, the page closed or the cloud was busy. */
  cutOff?: boolean;

  videoUrl?: string;
  coverUrl?: string;
  historyArchived?: boolean;
  mediaExpired?: boolean;
  billing?: Record<string, unknown> | null;
  localVideoUrl?: string;
  localResult?: LocalResult | null;
  /** In memory only. `inactive`: the cloud delivers the video as the model made it. */
  upscaleDelivery?: { owner: string; job?: VideoUpscaleJob; inactive?: true };

  localOnly?: boolean;
  cancelled?: boolean;
}

/** A task as it is read from the account's stored list. */
export interface StoredTaskEntry {
  parentTaskId: string;
  localId: string;
  idempotencyKey: string;
  submissionPhase: SubmissionPhase;
  localOnly: boolean;
  status: string;
  error: string;
  time: number;
  taskNo: string;
  prompt: string;
  requestPrompt: string;
  fixedPrompt: string;
  styleRef: StyleRef | null;
  images: ReferenceImageItem[];
  automationReferences: AutomationReferences | null;
  projectId: string;
  versionGroupId: string;
  sourceTaskId: string;
  selectedVersionId: string;
  media: ReferenceMediaItem[];
  options: TaskOptions;
  count: number;
  queueSeq: number;
  channel: string;
}

export interface NewTask {
  taskNo: number | string;
  label?: string;
  prompt: string;
  fixedPrompt: string;
  requestPrompt: string;
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
  options: TaskOptions;
  styleRef?: StyleRef | null;
  automationReferences?: AutomationReferences | null;
  count?: number;
  insertTime?: number;
  requestIndex?: number;
  projectId?: string;
  versionGroupId?: string;
  sourceTaskId?: string;
}

/** Copies only the fields that a task of a batch needs when it is sent. */
function automationReferencesOf(source: AutomationReferences): AutomationReferences {
  const ids = (list: readonly unknown[]) => list.map(id => String(id ?? '').trim()).filter(Boolean);
  return {
    ...(source.bindingVersion === 2 ? { bindingVersion: 2 } : {}),
    ...(source.policyVersion === 1 ? { policyVersion: 1, reviewFingerprint: source.reviewFingerprint } : {}),
    contextId: source.contextId,
    ...(source.batchId ? { batchId: source.batchId } : {}),
    ...(Number.isInteger(source.shotIndex) && Number(source.shotIndex) > 0 ? { shotIndex: source.shotIndex } : {}),
    sourceText: source.sourceText,
    bindings: (source.bindings ?? []).map(binding => ({ ...binding })),
    ...(Array.isArray(source.allowedAssetIds) ? { allowedAssetIds: ids(source.allowedAssetIds) } : {}),
    ...(Array.isArray(source.allowedMediaAssetIds) ? { allowedMediaAssetIds: ids(source.allowedMediaAssetIds) } : {}),
  };
}

/** A new task in status "queued". Throws if the page works with projects and none is open. */
export function makeGenerationTask(args: NewTask): VideoTaskRecord {
  const { taskNo, label, images, media, options, count = 1, insertTime = Date.now(), requestIndex = 1 } = args;
  const projectId = args.projectId ?? requireGenerationProject();
  const references = args.automationReferences ? automationReferencesOf(args.automationReferences) : null;
  const localId = uid();
  const shown = label || taskNo;
  taskList.set({ nextQueueSeq: taskList.nextQueueSeq + 1 });
  return {
    localId,
    // The one key of this paid task. It contains the time, so that a later lookup knows how old the request is.
    idempotencyKey: `web:j2:${String(Date.now()).padStart(13, '0')}:${localId}`,
    id: `排队等待 #${shown}`,
    requestIndex,
    taskNo: taskNo || shown,
    taskNoLabel: String(shown),
    time: insertTime,
    queueSeq: taskList.nextQueueSeq,
    clearGeneration: taskList.taskClearGeneration,
    channel: 'derodo',
    count,
    projectId,
    versionGroupId: args.versionGroupId || localId,
    sourceTaskId: args.sourceTaskId ?? '',
    prompt: args.prompt,
    fixedPrompt: args.fixedPrompt,
    requestPrompt: args.requestPrompt,
    ...(args.styleRef ? { styleRef: { id: args.styleRef.id, version: args.styleRef.version } } : {}),
    images: (references ? filterAutomationImages(images, references) : images).map(image => ({ ...image })),
    media: media.map(item => ({ ...item })),
    automationReferences: references,
    options: { ...options },
    status: 'queued',
    success: true,
  };
}

/** Makes a task from a stored entry. A task that the cloud has accepted is "restoring" until its details are read again. */
export function makePlaceholderTask(entry: StoredTaskEntry): VideoTaskRecord {
  const { localId, parentTaskId, localOnly, images, automationReferences } = entry;
  const uncertain = entry.status === 'reconciliation_required';
  const remote = !localOnly && !uncertain;
  return {
    ...entry,
    idempotencyKey: entry.idempotencyKey || (localId ? `web:${localId}` : ''),
    id: parentTaskId,
    parentTaskId: localOnly && isLocalTaskId(parentTaskId) ? '' : parentTaskId,
    taskNoLabel: entry.taskNo,
    clearGeneration: taskList.taskClearGeneration,
    versionGroupId: entry.versionGroupId || localId || parentTaskId,
    prompt: entry.prompt || '正在恢复任务信息...',
    requestPrompt: entry.requestPrompt || entry.prompt,
    images: automationReferences ? filterAutomationImages(images, automationReferences) : images,
    status: remote ? 'restoring' : ((entry.status || 'failed') as TaskStatus),
    success: remote,
    restorePending: remote,
    cutOff: uncertain && entry.submissionPhase === 'dispatching' && batchIdOf(entry) !== '',
  };
}

/** Images as they are stored, without picked files, local previews and upload data. */
export const serializableTaskImages = (images: readonly ReferenceImageItem[] | null | undefined): ReferenceImageItem[] =>
  (images ?? []).map(image => ({
    ...(image.frameRole === 'first_frame' || image.frameRole === 'last_frame' ? { frameRole: image.frameRole } : {}),
    id: image.id || '',
    assetId: image.assetId || '',
    librarySourceUrl: image.librarySourceUrl || '',
    sourceImageOwner: image.sourceImageOwner || '',
    automationContextId: image.automationContextId || '',
    name: image.name || '',
    originalName: image.originalName || '',
    storeUri: image.storeUri || image.uri || '',
    url: image.url || image.preview || image.src || '',
    contentType: image.contentType || '',
    imageNormalization: image.imageNormalization || '',
    status: image.status || 'ok',
  }));

export const serializableTaskMedia = (media: readonly ReferenceMediaItem[] | null | undefined): ReferenceMediaItem[] =>
  (media ?? []).map(item => ({
    id: item.id || '',
    type: item.type || '',
    name: item.name || '',
    originalName: item.originalName || '',
    assetId: item.assetId || '',
    automationContextId: item.automationContextId || '',
    librarySourceUrl: item.librarySourceUrl || '',
    sourceImageOwner: item.sourceImageOwner || '',
    url: item.url || '',
    mimeType: item.mimeType || '',
    status: item.status || 'ok',
    audioNormalization: item.audioNormalization || '',
  }));

/** The distinct images of a creation request; refuses while one of them isn't ready. */
export function imagesForGenerateRequest(images: readonly ReferenceImageItem[]): ReferenceImageItem[] {
  const stored = serializableTaskImages(uniqueReferenceImages(images));
  const waiting = stored.find(image => image.status !== 'ok');
  if (waiting) throw refusal(`参考图片“${waiting.name || '未命名'}”尚未准备成功，请重试上传或移除；视频尚未提交`);
  return stored;
}

/** Returns a text with the details that the card shows, to tell whether an answer of the cloud has changed them. */
export function taskRenderSignature(task: VideoTaskRecord): string {
  const { text, badge, hint } = describe(task);
  const options = task.options ?? {};
  return JSON.stringify([
    task.status,
    [text, badge, hint],
    Boolean(task.historyArchived),
    Boolean(task.mediaExpired),
    task.billing ?? null,
    task.prompt || '',
    task.error || '',
    [task.restorePending, task.resultPending, task.pollFailureCount].map(Boolean),
    task.videoUrl || '',
    task.coverUrl || '',
    (task.images ?? []).map((image, index) => [
      taskImageIdentity(image, index),
      image.name || '',
      image.preview || image.url || image.src || '',
    ]),
    serializableTaskMedia(task.media),
    [
      modelDisplayName(options.model || options.modelId || '', options.modelName || ''),
      options.video_aspect_ratio || '',
      options.duration_ms || '',
      options.resolution || '',
    ],
  ]);
}
