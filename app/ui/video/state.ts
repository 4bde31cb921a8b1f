// The video page's shared ground: one set of state objects for the life of the page, its constants, and how it reaches its
// own key-value store and its servers. The objects are changed in place and never replaced, so every module may hold them.
import { customerErrorMessage } from '../../rules/notice.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { configuredServerList, FIXED_BACKEND_BASE, normalizeBackendBase, openedFromFile, LOCAL_SERVER } from './configuration.ts';
import type { ReferenceImageItem, ReferenceMediaItem, StoredTaskEntry, TaskOptions, VideoTaskRecord } from './tasks/record.ts';

// ---- What the page's maps and lists hold

export interface ModelVariant {
  resolution: string;
  label: string;
  price: number;
}

export interface ModelCapabilities {
  /** "live": the cloud states the capabilities itself, and no default may fill a gap. */
  source?: string;
  catalogStatus?: string;
  catalogError?: string;
  catalogRetryable?: boolean;
  image?: boolean;
  audio: boolean;
  video: boolean;
  referenceLimitPolicy?: Partial<Record<'image' | 'audio' | 'video', string>>;
  supportsFirstFrame?: boolean;
  supportsLastFrame?: boolean;
  allowedRatios?: unknown;
  maxImages?: number | null;
  maxVideos?: number | null;
  maxAudios?: number | null;
  requiresMedia?: boolean;
}

/** One row of the cloud's model list as it came; the catalog reads either spelling of each field. */
export type ModelCatalogRow = Record<string, unknown>;

/** A record of the account's library with the fields that this page adds. Fields unknown here pass through unchanged. */
export interface PageAsset {
  id: string;
  name: string;
  originalName?: string;
  projectId?: string;
  kind?: string;
  mediaType?: string;
  type?: string;
  mimeType?: string;
  dataUrl?: string;
  url?: string;
  src?: string;
  thumbnailUrl?: string;
  version?: number;
  createdAt?: number | string;
  updatedAt?: number | string;
  prompt?: string;
  allowDuplicate?: boolean;
  cloudSaved?: boolean;
  localSaved?: boolean;
  inLibrary?: boolean;
  reviewState?: string;
  taskId?: string;
  projectAlias?: boolean;
  projectName?: string;
  projectUses?: string[];
  mediaMissing?: boolean;
  pendingUpload?: boolean;
  saveError?: string;
  sourceImageOwner?: string;
  /** In memory only, never stored. */
  blob?: Blob;
  previewUrl?: string;
  originalFile?: File;
  uploading?: boolean;
  [field: string]: unknown;
}

/** One file of a batch, under its own name. */
export interface AssetBatchItem {
  name: string;
  /** Empty when the file never became a record. */
  assetId: string;
  status: 'stored' | 'failed';
  error: string;
}

export interface AssetBatchReport {
  id: string;
  startedAt: number;
  completedAt: number;
  total: number;
  ignored: number;
  success: number;
  failed: number;
  verified: number;
  verification: 'pending' | 'verified' | 'unavailable';
  verificationError: string;
  results: AssetBatchItem[];
}

/** The account and project that the composer belongs to. */
export interface ProjectScope {
  owner: string;
  projectId: string;
}

export interface ProjectEditorDraft {
  key: string;
  owner: string;
  projectId: string;
  prompt: string;
  fixedPrompt: string;
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
  ratio: string;
  model: string;
  resolution: string;
  duration: string;
  count: string;
  options: TaskOptions;
  updatedAt: number;
}

/** One row of the account's video history; the cloud's further fields travel with it. */
export interface HistoryTask {
  taskId: string;
  projectId: string;
  source: string;
  modelId: string;
  modelName: string;
  model: string;
  prompt: string;
  resolution: string;
  ratio: string;
  duration: number;
  status: 'queued' | 'processing' | 'succeeded' | 'failed' | 'reconciliation_required';
  videoUrl: string;
  coverUrl: string;
  error: string;
  amount: number | null;
  billing: object | null;
  chargeStatus: string;
  createdAt: string | number;
  updatedAt: string | number;
  completedAt: string | number;
  expiresAt: string | number;
  [field: string]: unknown;
}

export type TaskListFilter = 'all' | 'active' | 'succeeded' | 'failed';
export type PersistenceFailure = '' | 'account' | 'unavailable' | 'quota' | 'access' | 'unknown';
type Timer = ReturnType<typeof setTimeout>;

// ---- The page's state

export interface VideoPageState {
  images: ReferenceImageItem[];
  referenceMedia: ReferenceMediaItem[];
  /** In display order, newest first. */
  tasks: VideoTaskRecord[];
  selectedRatio: string;
  modelDisplayNames: Record<string, string>;
  modelResolutions: Record<string, string>;
  modelVariants: Record<string, ModelVariant[]>;
  modelDurations: Record<string, number[]>;
  modelPrices: Record<string, number>;
  modelBillingModes: Record<string, 'per_task' | 'per_second'>;
  modelCapabilities: Record<string, ModelCapabilities>;
  dragRefName: string | null;
  dragRefEl: HTMLElement | null;
  dragImageId: string | null;
  /** True for `GENERATE_CLICK_LOCK_MS` after a click on generate. */
  isGenerating: boolean;
  nextTaskNo: number;
  assets: PageAsset[];
  lastAssetBatch: AssetBatchReport | null;
  selectedAssetIds: Set<string>;
  promptAssetTimer: Timer | null;
  promptAssetScanGeneration: number;
  promptAssetScanPromise: Promise<unknown> | null;
  assetSuppressClick: boolean;
  /** The account's stored entries, those that need recovery first. */
  storedTaskEntries: StoredTaskEntry[];
  /** How many of them, from the front, are cards already. The rest is carried over by every write of the list. */
  storedTaskLoadedCount: number;
  taskRestoreBatchRunning: boolean;
  taskRestoreScrollBound: boolean;
  selectedTaskKeys: Set<string>;
  taskListFilter: TaskListFilter;
  /** Raised by every clearing of the list and every change of account: work that captured an older value drops its result. */
  taskClearGeneration: number;
  taskClearInFlight: boolean;
  cancelledTaskKeys: Set<string>;
  fixedPrompt: string;
  nextQueueSeq: number;
  activeEditTask: VideoTaskRecord | null;
  editImages: ReferenceImageItem[];
  editMedia: ReferenceMediaItem[];
  downloadDirectoryHandle: FileSystemDirectoryHandle | null;
  legacyTaskQueue: { queueTimer?: Timer | null; nextSubmissionAt?: number; nextRequestAt?: number; concurrency?: number };

  taskStorageModuleUnavailable?: boolean;
  /** The task list key whose records are loaded; nothing is written or submitted while it isn't the current account's. */
  taskStorageReadyKey?: string;
  taskStorageLoadKey?: string;
  taskStorageLoadPromise?: Promise<boolean> | null;
  taskPersistenceFailure?: PersistenceFailure;
  submissionCapacityUntil?: number;
  projectEditorInitialized?: boolean;
  projectEditorScope?: ProjectScope | null;
  projectEditorRestoring?: boolean;
  projectEditorRevision?: number;
  projectEditorDrafts?: Map<string, ProjectEditorDraft>;
  projectDraftWrites?: Promise<unknown>;
  projectEditorSaveTimer?: Timer | null;
  assetLoadSequence?: number;
  assetMutationBusy?: boolean;
  modelCatalogEntries?: ModelCatalogRow[];
  modelManifestEntries?: ModelCatalogRow[] | null;
  modelCatalogMode?: 'configured' | 'progressive' | '';
  modelCatalogScope?: string;
  modelLoadError?: string;
  modelSyncWarning?: string;
  modelsLoading?: boolean;
  /** The clear generation that a history sync runs for. */
  serverHistoryRestoreGeneration?: number | null;
  serverHistorySyncAt?: number;
  batchComposerDraft?: { scope: ProjectScope | null; draft: ProjectEditorDraft | null } | null;
}

export const state: VideoPageState = {
  images: [],
  referenceMedia: [],
  tasks: [],
  selectedRatio: '16:9',
  modelDisplayNames: {},
  modelResolutions: {},
  modelVariants: {},
  modelDurations: {},
  modelPrices: {},
  modelBillingModes: {},
  modelCapabilities: {},
  dragRefName: null,
  dragRefEl: null,
  dragImageId: null,
  isGenerating: false,
  nextTaskNo: 0,
  assets: [],
  lastAssetBatch: null,
  selectedAssetIds: new Set(),
  promptAssetTimer: null,
  promptAssetScanGeneration: 0,
  promptAssetScanPromise: null,
  assetSuppressClick: false,
  storedTaskEntries: [],
  storedTaskLoadedCount: 0,
  taskRestoreBatchRunning: false,
  taskRestoreScrollBound: false,
  selectedTaskKeys: new Set(),
  taskListFilter: 'all',
  taskClearGeneration: 0,
  taskClearInFlight: false,
  cancelledTaskKeys: new Set(),
  fixedPrompt: '',
  nextQueueSeq: 0,
  activeEditTask: null,
  editImages: [],
  editMedia: [],
  downloadDirectoryHandle: null,
  legacyTaskQueue: {},
};

export interface SignedInUser {
  username: string;
  loginName?: string;
  email?: string;
  role: 'admin' | 'studio' | 'user';
  /** In balance units, at most six decimals. */
  credits?: number;
  wallet?: number;
  unlimitedCredits?: boolean;
  rechargeVisible?: boolean;
  apiAccessEnabled?: boolean;
}

export const authState: {
  authenticated: boolean;
  user: SignedInUser | null;
  registerMode: boolean;
  authMode: 'login' | 'register' | 'forgot' | 'reset';
} = { authenticated: false, user: null, registerMode: false, authMode: 'login' };

export const userVideoHistoryState: {
  tasks: HistoryTask[];
  nextCursor: string;
  filter: TaskListFilter;
  selectedTaskIds: Set<string>;
  deleting: boolean;
  loading: boolean;
  loaded: boolean;
  requestId: number;
  generation: number;
  notice: string;
  noticeIsError: boolean;
  loadError: string;
  refreshingIds?: Set<string>;
} = {
  tasks: [],
  nextCursor: '',
  filter: 'all',
  selectedTaskIds: new Set(),
  deleting: false,
  loading: false,
  loaded: false,
  requestId: 0,
  generation: 0,
  notice: '',
  noticeIsError: false,
  loadError: '',
};

/** The catalog load in flight: `done` ends with the whole load, `ready` with the first usable publication. */
export interface DerodoModelsRequest {
  scope: string;
  checkOnly: boolean;
  done: Promise<ModelCatalogRow[]>;
  ready: Promise<ModelCatalogRow[]>;
  refresh?: Promise<ModelCatalogRow[]> | null;
}

/** The page's other variables, in one object because modules can't assign to each other's exports. */
export const page: {
  videoPreviewOpenedFromHistory: boolean;
  /** Where the asset library keeps its assets; empty while not yet known. */
  assetStorageMode: string;
  assetStorageWarning: string;
  assetMemoryFallback: PageAsset[];
  derodoModelsRequest: DerodoModelsRequest | null;
  creditsRequest: Promise<number | undefined> | null;
} = {
  videoPreviewOpenedFromHistory: false,
  assetStorageMode: '',
  assetStorageWarning: '',
  assetMemoryFallback: [],
  derodoModelsRequest: null,
  creditsRequest: null,
};

/** Keys of the tasks whose poll loop runs. */
export const pollingTaskIds = new Set<string>();

// ---- Elements: looked up when asked for, so that modules may load before the page is drawn

export const $ = <T extends Element = HTMLElement>(selector: string): T | null => document.querySelector<T>(selector);
export const editor = () => $('#editor');
export const imageList = () => $('#imageList');
export const mentionPopup = () => $('#mentionPopup');

// ---- Constants

export const RATIOS = ['9:16', '16:9', '4:3', '3:4', '1:1'] as const;
export const AUTH_REQUEST_TIMEOUT_MS = 30_000;
export const AUTH_MUTATION_TIMEOUT_MS = 60_000;
export const AUTH_BOOTSTRAP_TIMEOUT_MS = 15_000;
export const DERODO_POLL_INTERVAL_MS = 8_000;
export const GENERATE_CLICK_LOCK_MS = 1_200;
export const MAX_CONSECUTIVE_POLL_FAILURES = 6;
export const TASK_RESTORE_BATCH_SIZE = 5;
export const LOCAL_QUEUE_TASK_PREFIX = 'local-queue-';

export const DERODO_MODEL_STORAGE_KEY = storedKeys.videoModel;

// ---- The page's key-value store. Settings may be forgotten; a store that is off, full or refused never stops the page.

export function storageGet(key: string, fallback = ''): string {
  try {
    return localStorage.getItem(key) || fallback;
  } catch {
    return fallback;
  }
}

export function storageSet(key: string, value: string | null | undefined): void {
  try {
    localStorage.setItem(key, value ?? '');
  } catch {}
}

export function storageRemove(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {}
}

export function safeStorageJsonGet<T>(key: string, fallback: T): T {
  try {
    const text = localStorage.getItem(key);
    return text ? (JSON.parse(text) as T) : fallback;
  } catch {
    return fallback;
  }
}

export function safeStorageJsonSet(key: string, value: unknown): void {
  try {
    localStorage.setItem(key, JSON.stringify(value));
  } catch {}
}

// ---- Servers and addresses

const isAbsolute = (path: string) => /^https?:\/\//i.test(path);

export function selectedServerName(): string {
  const servers = configuredServerList();
  const stored = storageGet(storedKeys.selectedServer);
  return (servers.find(server => server.name === stored) ?? servers[0])?.name ?? '';
}

export function selectedServer(): { name: string; url: string } {
  const servers = configuredServerList();
  const name = selectedServerName();
  return (
    servers.find(server => server.name === name) ??
    servers[0] ?? { name: 'default', url: normalizeBackendBase(FIXED_BACKEND_BASE) }
  );
}

export const backendBase = (): string => selectedServer().url;
export const configuredDefaultBackendBase = backendBase;

/** An address on the chosen server. */
export const apiUrl = (path: string): string => (isAbsolute(path) ? path : backendBase() + path);

/** An address on the page's own origin, whatever server is chosen. */
export function localServerUrl(path: string): string {
  if (isAbsolute(path) || !openedFromFile()) return path;
  return LOCAL_SERVER + (path.startsWith('/') ? path : `/${path}`);
}

// ---- Identities

const randomLetters = () => Math.random().toString(36).slice(2);

export const uid = (): string => randomLetters() + Date.now().toString(36);

/** Names the installation, not the account. */
export function clientId(): string {
  const known = storageGet(storedKeys.clientId);
  if (known) return known;
  const made = globalThis.crypto?.randomUUID?.() ?? Date.now().toString(36) + randomLetters();
  storageSet(storedKeys.clientId, made);
  return made;
}

/** Tells whether the account may use the video service; the key itself never reaches the page. */
export const currentDerodoApiKey = (): string => (authState.authenticated ? 'server-session' : '');

export const taskUsesDerodo = (task: Pick<VideoTaskRecord, 'channel'> | null | undefined): boolean => task?.channel === 'derodo';

/** The one key of a paid task: asked for before anything is stored or sent, and never made anew for the same task. */
export function generationIdempotencyKey(task?: Pick<VideoTaskRecord, 'idempotencyKey' | 'localId'> | null): string {
  if (!task) return `web:${uid()}`;
  if (task.idempotencyKey?.trim()) return task.idempotencyKey;
  task.localId ||= uid();
  return (task.idempotencyKey = `web:${task.localId}`);
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return (
    typeof value === 'object' &&
    value !== null &&
    !Array.isArray(value) &&
    !(value instanceof ArrayBuffer) &&
    !ArrayBuffer.isView(value) &&
    !(value instanceof Blob) &&
    !(value instanceof FormData) &&
    !(value instanceof URLSearchParams)
  );
}

// ---- Texts of failed requests

export function formatResponseError(reply: {
  label?: string;
  res?: { status: number } | null;
  text?: string;
  data?: unknown;
}): string {
  return (
    customerErrorMessage(reply.data ?? reply.text ?? '') || `${reply.label || '请求'}失败（HTTP ${reply.res?.status ?? '未知'}）`
  );
}

export function formatNetworkError(error: unknown, _targetUrl?: string, _timeoutMs?: number, _label?: string): string {
  const name = error instanceof Error || error instanceof DOMException ? error.name : '';
  if (name === 'AbortError' || name === 'TimeoutError') return '请求超时，请稍后重试';
  return customerErrorMessage(error instanceof Error ? error.message : '') || '网络连接失败，请稍后重试';
}
