// One video task of the page: one card of the task list, from the moment the user asks for a video until its result or failure
// is known. Everything that works on tasks works on these same objects.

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

/** A reference clip, heard or seen. */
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

/** What a task made by the batch runner carries. */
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
  /** The outcome of the paid request is unknown: settled by looking its key up, never by sending again. */
  | 'reconciliation_required'
  | 'succeed'
  | 'failed'
  | 'submit_failed';

export type SubmissionPhase = '' | 'preparing' | 'dispatching';

export interface StyleRef {
  id: string;
  version: number | string;
}

/** How the computer's own copy of a finished video stands. */
export interface LocalResult {
  taskId?: string;
  requestKey?: string;
  projectId?: string;
  state?: string;
  [field: string]: unknown;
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
  referencePreparationComplete?: boolean;
  capacityRetries?: number;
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

  videoUrl?: string;
  coverUrl?: string;
  historyArchived?: boolean;
  mediaExpired?: boolean;
  billing?: Record<string, unknown> | null;
  localVideoUrl?: string;
  localResult?: LocalResult | null;

  localOnly?: boolean;
  cancelled?: boolean;
}

/** A task as the account's stored list holds it, read back. */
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

/** A new task in status "queued". Refuses when projects are on and none is open. */
export function makeGenerationTask(_args: NewTask): VideoTaskRecord {
  throw new Error('not written yet');
}

export function makePlaceholderTask(_entry: StoredTaskEntry): VideoTaskRecord {
  throw new Error('not written yet');
}

export function serializableTaskImages(_images: readonly ReferenceImageItem[]): ReferenceImageItem[] {
  throw new Error('not written yet');
}

export function serializableTaskMedia(_media: readonly ReferenceMediaItem[]): ReferenceMediaItem[] {
  throw new Error('not written yet');
}

export function referenceImageIdentity(_image: ReferenceImageItem | null | undefined, _index: number): string {
  throw new Error('not written yet');
}

export function imagesForGenerateRequest(_images: readonly ReferenceImageItem[]): ReferenceImageItem[] {
  throw new Error('not written yet');
}

export function taskRenderSignature(_task: VideoTaskRecord): string {
  throw new Error('not written yet');
}
