// What one page offers another, and what the desktop offers the pages. Pages live in frames of one origin and reach
// each other only through these objects, so every one of them is named and typed here and nowhere else.

import type { DownloadNotice, DownloadPreferences, DownloadStatus } from '../../rules/manual-downloads.ts';

export type { DownloadNotice, DownloadPreferences, DownloadStatus };

/* ---------- Projects and the library ---------- */

/** A project as the media library lists it. Every kind but "canvas" is a creative project. */
export interface LocalProject {
  id: string;
  name: string;
  projectKind?: 'studio' | 'canvas' | string;
  createdAt?: string;
  updatedAt?: string;
  localFolder?: string;
  [field: string]: unknown;
}

export type ProjectDestination = 'generate' | 'assets' | 'home';

export interface DaveduProjects {
  readonly enabled: true;
  current(): LocalProject | null;
  id(): string;
  owner(): string;
  list(): LocalProject[];
  isCanvas(project: LocalProject | null | undefined): boolean;
  destination(): ProjectDestination;
  requireCurrent(): LocalProject;
  setOwner(name: string): Promise<LocalProject[]>;
  ready(): Promise<LocalProject[]>;
  refresh(): Promise<LocalProject[]>;
  select(id: string): Promise<LocalProject>;
  open(next?: ProjectDestination): void;
  openFolder(): Promise<void>;
  create(): void;
}

/** One entry of the media library. Fields that only one feature reads travel with it unnamed. */
export interface LibraryAsset {
  id: string;
  name: string;
  projectId?: string;
  kind?: string;
  mimeType?: string;
  version?: number;
  dataUrl?: string;
  prompt?: string;
  createdAt?: number | string;
  localSaved?: boolean;
  cloudSaved?: boolean;
  saveError?: string;
  [field: string]: unknown;
}

export interface LibraryListOptions {
  projectId?: string;
  localOnly?: boolean;
  signal?: AbortSignal;
  progressive?: boolean;
  /** Gets the newest references of the project while a long list is on its way for the first time. */
  onFirst?: (assets: LibraryAsset[]) => void;
  onUpdate?: (assets: LibraryAsset[]) => void;
}

export interface RozudovuLibrary {
  request<T = Record<string, unknown>>(
    path: string,
    options?: { method?: string; body?: string; headers?: Record<string, string>; signal?: AbortSignal },
  ): Promise<T>;
  setOwner(name: string): void;
  list(options?: LibraryListOptions): Promise<LibraryAsset[]>;
  save(asset: Partial<LibraryAsset>, options?: { signal?: AbortSignal }): Promise<LibraryAsset & { duplicate?: boolean }>;
  remove(id: string): Promise<{ deleted: string[]; filesKept?: boolean }>;
  removeMany(ids: string[]): Promise<{ deleted: string[]; filesKept?: boolean }>;
  batch<T>(action: () => Promise<T>): Promise<T>;
  readonly batching: boolean;
  assertRemovable(ids: string[]): Promise<void>;
  discardPending(id: string): Promise<void>;
  retry(): Promise<{ success: number; failed: number; errors: string[] }>;
  restorePending(): Promise<void>;
  projects(): Promise<LocalProject[]>;
  isInternalProject(project: LocalProject | null | undefined): boolean;
  currentProject(): string;
  selectProject(id: string): unknown;
  fileData(file: Blob): Promise<string>;
  readonly pending: Map<string, LibraryAsset>;
  changed(): void;
  isLocal(): boolean;
  lastWarning: string;
}

/** The works center of the top window, where the user looks through what is saved. Absent without a library on this computer. */
export interface DaveduLocalResults {
  open(
    trigger?: Element | null,
    options?: { projectId?: string; mediaType?: 'image' | 'video' | 'skill'; assetId?: string },
  ): Promise<void>;
}

/* ---------- The workspace: host and framed pages ---------- */

/** What the host gives every page that it keeps in a frame. Absent on a page that stands alone. */
export interface RozudovuWorkspace {
  isActive(): boolean;
  setOwner(name: string): void;
  resetSession(): void;
  removeProject(id: string): void;
  videoService(): Promise<WorkflowVideoService>;
  openVideoPreview(url: string): boolean;
  /** False, with nothing done, when the address is no page of the workspace: the caller then loads it itself. */
  navigate(url: string): boolean;
}

export interface RozudovuWorkspaceHost {
  /** False, with nothing done, when the address is no page of the workspace. */
  navigate(url: string): boolean;
  videoService(): Promise<WorkflowVideoService>;
}

/* ---------- The video page, for canvas, workflow and studio ---------- */

export interface VideoVariant {
  resolution: string;
  label?: string;
  price: number;
}

export interface VideoServiceModel {
  id: string;
  name: string;
  catalogStatus?: string;
  durations: number[];
  ratios: string[];
  maxImages: number | null;
  requiresMedia: boolean;
  supportsAudio: boolean;
  maxAudios: number | null;
  supportsFirstFrame: boolean;
  supportsLastFrame: boolean;
  supportsImages?: boolean;
  referenceLimitPolicy: Record<string, string>;
  supportsVideo: boolean;
  maxVideos: number | null;
  variants: VideoVariant[];
  billingMode: 'per_second' | 'per_task';
  [field: string]: unknown;
}

export type ReferenceKind = 'image' | 'video' | 'audio';

/** A reference that is already uploaded and may be sent as it is. */
export interface VideoReference {
  id: string;
  name: string;
  type: ReferenceKind;
  url: string;
  status: 'ok';
  contentType: string;
  audioNormalization?: string;
  imageNormalization?: string;
  [field: string]: unknown;
}

export interface VideoSubmitRequest {
  /** The idempotency key of one paid attempt. The caller has stored it before it calls, and never makes it anew. */
  key: string;
  prompt: string;
  settings: { model: string; duration: number; ratio: string; resolution: string; [field: string]: unknown };
  images: VideoReference[];
  media?: VideoReference[];
}

/** Whoever asks: the account it works for, and the project that a submission belongs to. */
export interface VideoRun {
  owner: string;
  projectId?: string;
  [field: string]: unknown;
}

export type VideoPoll =
  | { state: 'processing'; progress?: number; retryAfterMs: number }
  | { state: 'succeeded'; videoUrl: string }
  | { state: 'failed'; error: string };

export interface WorkflowVideoService {
  catalog(owner: string): Promise<{ models: VideoServiceModel[]; billingExempt: boolean }>;
  prepareCanvas(
    refs: { id: string; name: string; type: ReferenceKind; blob: Blob }[],
    run: VideoRun,
  ): Promise<{ images: VideoReference[]; media: VideoReference[] }>;
  lookupCanvas(key: string, run: VideoRun): Promise<{ state: string; taskId?: string; message?: string }>;
  /** Without `isActive` nothing is ever sent. */
  submit(request: VideoSubmitRequest, run: VideoRun, options?: { isActive?: () => boolean }): Promise<{ taskId: string }>;
  poll(taskId: string, run: VideoRun): Promise<VideoPoll>;
  [operation: string]: unknown;
}

/** Status line of a task, as its card, the works center and the console show it. */
export interface TaskPresentation {
  text: string;
  badge: 'ok' | 'waiting' | 'processing' | 'fail';
  hint: string;
}

export interface DaveduBatchRunner {
  canSubmit(task: object): boolean;
  authoriseRetry(task: object): void;
  waitingStatus(task: object): TaskPresentation;
  releaseComposer(): void;
  open(): Promise<void>;
  importStudio(payload: unknown): Promise<void>;
}

/** The video page's task list, for the project features of the same page. */
export interface DaveduProjectTasks<Task = Record<string, unknown>> {
  all(): Task[];
  scope(): Task[];
  render(): void;
  save(): boolean;
  regenerate(task: Task, overrides?: object): boolean;
  remove(task: Task): Promise<void>;
}

/* ---------- Every page: asking, moving, updating ---------- */

export type DialogVariant = 'image' | 'external' | 'refresh' | 'unsaved' | 'notice' | 'danger' | 'style' | 'rewrite';

export interface ConfirmOptions {
  variant?: DialogVariant | (string & {});
  title?: string | null;
  description?: string;
  note?: string | null;
  confirmText?: string;
  cancelText?: string;
  alertOnly?: boolean;
  defaultValue?: string;
  maxLength?: number;
  inputLabel?: string;
  inputMode?: string;
  externalUrl?: string;
}

export interface SiteConfirm {
  (options: ConfirmOptions & { prompt: true }): Promise<string | null>;
  (options?: string | (ConfirmOptions & { prompt?: false })): Promise<boolean>;
}

export interface StudioMotion {
  changeTheme(update: () => void, event?: Event): void;
}

export interface RestartOptions {
  discardUnsaved: boolean;
}
export type RestartCheck = (options: RestartOptions) => Promise<boolean> | boolean;

/* ---------- The desktop's bridges, in the top window only ---------- */

export interface LocalFilesInfo {
  ok: true;
  enabled: boolean;
  canTrashLocalFiles: boolean;
  root: string;
  folder: string;
  owner: string;
  count: number;
}

export interface RozudovuLocalFiles {
  readonly enabled: boolean;
  readonly runtimeReady: boolean;
  info(): Promise<LocalFilesInfo>;
  open(): Promise<{ ok: true }>;
  choose(): Promise<LocalFilesInfo>;
  repairEditorPaths(): Promise<unknown>;
}

export interface DaveduProjectFolders {
  default(): Promise<{ folder: string }>;
  choose(): Promise<{ folder: string; token: string; cancelled?: undefined } | { cancelled: true }>;
  open(id: string): Promise<{ ok: true }>;
}

export interface DaveduDownloadSettings {
  info(): Promise<DownloadPreferences>;
  /** `cancelled` when the user chose nothing, or a chooser is open already. */
  choose(): Promise<DownloadPreferences & { cancelled?: true }>;
  setAsk(value: boolean): Promise<DownloadPreferences>;
  open(): Promise<DownloadPreferences>;
  statuses(urls: string[]): Promise<{ owner: string; items: DownloadStatus[] }>;
  reveal(url: string): Promise<unknown>;
  onNotice(callback: (notice: string | DownloadNotice) => void): () => void;
}

export interface DaveduClientRelease {
  info(): Promise<{ version: string; development: boolean; demo: boolean; platform: string; arch: string }>;
  pageUpdates(action: 'info' | 'check'): Promise<unknown>;
  appUpdates(action: 'info' | 'check' | 'restart' | 'restart-discard'): Promise<unknown>;
  readDraft?(): Promise<unknown>;
  saveDraft?(value: unknown): Promise<unknown>;
}

export interface DaveduInvitation {
  read(): Promise<string>;
  clear(code: string): Promise<boolean>;
  onLink(callback: (code: string) => void): () => void;
}

export interface DaveduPaymentCheckout {
  open(url: string, options?: unknown): Promise<{ ready: true; loadMs: number }>;
  warm(): Promise<boolean>;
  complete(orderId: string): Promise<boolean>;
  onReturn(callback: (result: { orderId: string; reason: 'merchant-return' | 'closed' }) => void): () => void;
}

export interface RozudovuJianyingDesktop {
  begin(data: unknown): Promise<unknown>;
  chunk(data: unknown): Promise<unknown>;
  finish(token: string): Promise<unknown>;
  abort(token: string): Promise<unknown>;
}

export interface DesktopBridges {
  RozudovuLocalFiles: RozudovuLocalFiles;
  DaveduProjectFolders: DaveduProjectFolders;
  DaveduDownloadSettings: DaveduDownloadSettings;
  DaveduVideoDownloads: { readonly compatible: boolean; readonly original: boolean };
  DaveduReferenceProcessing: { readonly nativePolicy: true };
  DaveduClientRelease: DaveduClientRelease;
  DaveduExternalLink: { open(url: string): Promise<true> };
  DaveduInvitation: DaveduInvitation;
  DaveduPaymentCheckout: DaveduPaymentCheckout;
  RozudovuJianyingDesktop: RozudovuJianyingDesktop;
  DaveduSystemSpeech: { voices(): Promise<unknown>; synthesize(data: unknown): Promise<unknown> };
  /** Texts that only this user of the computer can read again: an empty one when nothing is kept, false when it wasn't kept. */
  DaveduProtectedText: { read(name: string): Promise<string>; write(name: string, text: string): Promise<boolean> };
}

/* ---------- Where a page publishes them ---------- */

export interface PageGlobals {
  RozudovuNotice?: { text(value: unknown): string; error(value: unknown): string };
  siteConfirm?: SiteConfirm;
  siteAlert?: (description: string) => Promise<boolean>;
  sitePrompt?: (title: string, defaultValue?: string, options?: ConfirmOptions) => Promise<string | null>;
  StudioMotion?: StudioMotion;
  __studioMotionReady?: boolean;
  __studioBackgroundReady?: boolean;
  /** The daily sign-in and invitation page over the current page; false when the address is another page's. */
  DaveduRewardsModal?: { open(address: string, opener?: Element | null): boolean; close(): void };
  openWorkspaceImagePreview?: (picture: string | Blob) => void;
  RozudovuWorkspace?: RozudovuWorkspace;
  RozudovuWorkspaceHost?: RozudovuWorkspaceHost;
  /** Set on the host's window when the account's session ends: from then on no page may hold the window back. */
  workspaceSessionEnded?: true;
  DaveduProjects?: DaveduProjects;
  rozudovuLibrary?: RozudovuLibrary;
  DaveduLocalResults?: DaveduLocalResults;
  WorkflowVideoService?: WorkflowVideoService;
  DaveduBatchRunner?: DaveduBatchRunner;
  DaveduProjectTasks?: DaveduProjectTasks;
  /** What fills the Skill and text tabs of the asset library. */
  DaveduProjectSkills?: { show(): Promise<void>; isBusy(): boolean };
  DaveduProjectTexts?: { show(): Promise<void> };
  DaveduUpdateRestart?: { isDiscarding(): boolean; [member: string]: unknown };
  /** A page's answers to the update gates; set them through `restart.ts`. */
  DaveduUpdateRestartPage?: (options?: Partial<RestartOptions>) => Promise<boolean>;
  DaveduUpdateRestartChecks?: RestartCheck[];
  DaveduUiUpdatePage?: () => boolean;
}

declare global {
  interface Window extends PageGlobals, Partial<DesktopBridges> {}
}
