// What the video page offers to other pages, such as the canvas, and to its own project features.
import type {
  ReferenceKind,
  SavedVideo,
  ShotReference,
  VideoReference,
  VideoServiceModel,
  VideoSubmitRequest,
  WorkflowVideoJob,
  WorkflowVideoRun,
} from '../../../rules/workflow/video-run.ts';

export type {
  ReferenceKind,
  VideoReference,
  VideoServiceModel,
  VideoSubmitRequest,
  VideoVariant,
} from '../../../rules/workflow/video-run.ts';

/** The account for which a video is made, and the video's project. */
export interface VideoRun {
  owner: string;
  projectId?: string;
}

export interface VideoCatalog {
  models: VideoServiceModel[];
  /** True if the account pays nothing. */
  billingExempt: boolean;
}

/** What the cloud knows about a request key. After "not_found", the caller may submit only if it never sent the request. */
export interface VideoSubmissionLookup {
  state: 'found' | 'not_found' | 'not_submitted' | 'deleted' | 'expired';
  taskId?: string;
  message?: string;
}

type VideoPoll =
  | { state: 'processing'; progress?: number; retryAfterMs: number }
  | { state: 'succeeded'; videoUrl: string }
  | { state: 'failed'; error: string };

export interface ProjectVideo {
  /** The task's id. */
  id: string;
  name: string;
  taskNo: string;
  projectId: string;
  /** Empty unless the video is saved on this computer. */
  localVideoUrl: string;
}

export interface PreparedReferences {
  images: VideoReference[];
  media: VideoReference[];
}

/**
 * The service's errors. They come from another frame, so `instanceof` fails: read their fields. Nothing was paid if
 * - `videoSubmitted` is false,
 * - `preSubmitValidation` or `generationFailed` is true, or
 * - the status is 400, 402 or 422, and `submissionOutcomeUnknown` isn't true.
 * After any other failure of `submit`, even 401, look the key up to learn whether the video was paid.
 */
export interface VideoServiceError {
  message: string;
  status?: number;
  code?: string;
  videoSubmitted?: boolean;
  preSubmitValidation?: boolean;
  submissionOutcomeUnknown?: boolean;
  generationFailed?: boolean;
  taskId?: string;
  retryAfterMs?: number;
}

/**
 * Lets other pages order videos through the video page. The service keeps no record, so the caller must store the job and its key
 * before calling `submit`. Each operation fails with status 401 if the given owner isn't signed in, or signs out before the end.
 */
export interface WorkflowVideoService {
  /** Loads the catalog again. Fails with status 503 if that isn't possible and no model is ready. */
  catalog(owner: string): Promise<VideoCatalog>;
  /** Checks the jobs that are still to be sent against a fresh catalog, and returns that catalog. */
  verify(run: WorkflowVideoRun): Promise<VideoCatalog>;
  /** The project's finished videos among the page's own tasks. */
  projectVideos(owner: string, projectId: string): Promise<ProjectVideo[]>;
  /** Uploads the files one after another; each list keeps their order. */
  prepareCanvas(
    refs: readonly { id: string; name: string; type: ReferenceKind; blob: Blob }[],
    run: VideoRun,
  ): Promise<PreparedReferences>;
  lookupCanvas(key: string, run: VideoRun): Promise<VideoSubmissionLookup>;
  downloadCanvas(taskId: string, run: VideoRun): Promise<Blob>;
  /** Rejects a request with other settings or a higher price than the user has confirmed. */
  validateRoute(request: VideoSubmitRequest, run: WorkflowVideoRun, job: WorkflowVideoJob): Promise<void>;
  /** Uploads the given versions of library images. Fails with status 409 if one of the images has changed. */
  prepare(refs: readonly ShotReference[], run: Required<VideoRun>): Promise<VideoReference[]>;
  /** Uploads a shot's voices and, if the shot continues another one, the last frame of that other shot. */
  prepareContinuity(
    job: WorkflowVideoJob,
    run: WorkflowVideoRun,
  ): Promise<PreparedReferences & { relay: { shotId: string; assetId: string; version: number; time: number } | null }>;
  /**
   * Sends one creation request with the request's key. The caller must pass `isActive`: the request is sent only if that returns
   * true right before the sending.
   * An empty task id means that the outcome isn't known yet: look the key up, and don't send the request again.
   */
  submit(request: VideoSubmitRequest, run: VideoRun, options?: { isActive?: () => boolean }): Promise<{ taskId: string }>;
  poll(taskId: string, run: VideoRun): Promise<VideoPoll>;
  /** Gives the job's video as an asset of the project. While the video is being saved, fails with 503 and `retryAfterMs`. */
  archive(job: WorkflowVideoJob, run: WorkflowVideoRun): Promise<SavedVideo>;
}

/** The status of a task, as the user sees it. */
export interface TaskPresentation {
  text: string;
  badge: 'ok' | 'waiting' | 'processing' | 'fail';
  hint: string;
  /** True if the task waits, and another batch has replaced its own. Only its card can still send it. */
  isLeftBehind?: boolean;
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

/**
 * Whether the cloud upscales a task's video, and how far that is. `primary` returns the upscaling job whose video replaces the
 * original, or null if there is none. The status "checking" means that it isn't known yet whether the task has such a job.
 */
export interface DaveduVideoUpscale<Task = { parentTaskId?: string }> {
  primary(task: Task): { taskId: string; status: string; attempt?: number; contentUrl?: string } | null;
  presentation(task: Task): TaskPresentation | null;
  decorate(task: Task, card: HTMLElement): void;
  poll(): Promise<void>;
  /** Reads immediately, unless a read is already running or the user can't see the tasks. */
  refresh(): Promise<void>;
}

declare global {
  interface PageGlobals {
    DaveduVideoUpscale?: DaveduVideoUpscale;
    WorkflowVideoService?: WorkflowVideoService;
    DaveduProjectTasks?: DaveduProjectTasks<{ projectId?: string; status?: string }>;
    /** Opens the registration with an invitation code filled in. */
    DaveduOpenInvitation?: (code: string) => unknown;
  }
}
