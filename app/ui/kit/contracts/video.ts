// What the video page offers the canvas, the script workbench and its own project features.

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

/** The video page's task list, for the project features of the same page. */
export interface DaveduProjectTasks<Task = Record<string, unknown>> {
  all(): Task[];
  scope(): Task[];
  render(): void;
  save(): boolean;
  regenerate(task: Task, overrides?: object): boolean;
  remove(task: Task): Promise<void>;
}

declare global {
  interface PageGlobals {
    WorkflowVideoService?: WorkflowVideoService;
    DaveduProjectTasks?: DaveduProjectTasks<{ projectId?: string; status?: string }>;
    /** Opens the registration with an invitation code filled in. */
    DaveduOpenInvitation?: (code: string) => unknown;
  }
}
