/** Types and settings of a queue that turns shots into videos. */
import type { BillingMode } from '../prices.ts';

export interface VideoVariant {
  resolution: string;
  label?: string;
  price: number;
}

export type ReferenceKind = 'image' | 'video' | 'audio';
export type FrameRole = 'first_frame' | 'last_frame';

export interface VideoServiceModel {
  id: string;
  name: string;
  /** "ready", "loading", "unavailable" or "incomplete"; absent if the cloud's catalog doesn't state it. */
  catalogStatus?: string;
  /** "live": missing values get no defaults, so a model without durations, ratios or variants can't be used. */
  capabilitiesSource?: string;
  /** Whole seconds, ascending. */
  durations: number[];
  ratios: string[];
  /** Null: no limit is stated. `maxAudios` and `maxVideos` work in the same way. */
  maxImages: number | null;
  requiresMedia: boolean;
  supportsAudio: boolean;
  maxAudios: number | null;
  supportsFirstFrame: boolean;
  supportsLastFrame: boolean;
  supportsImages?: boolean;
  /** "provider": the supplier has a limit that the catalog doesn't state. */
  referenceLimitPolicy: Partial<Record<ReferenceKind, string>>;
  supportsVideo: boolean;
  maxVideos: number | null;
  variants: VideoVariant[];
  billingMode: BillingMode;
}

export interface VideoRunSettings {
  model: string;
  /** In seconds. */
  duration: number;
  ratio: string;
  resolution: string;
  /** 0 to 2. */
  retries: number;
  /** Seconds between two submissions of a queue. */
  submissionInterval?: number;
}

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
  assetId?: string;
  frameRole?: FrameRole;
  characterName?: string;
}

export interface VideoSubmitRequest {
  /** The idempotency key of one paid attempt. The caller stores it before the call and never replaces it. */
  key: string;
  prompt: string;
  settings: VideoRunSettings;
  images: VideoReference[];
  media?: VideoReference[];
}

/** A library image that a shot uses, in exactly this version. */
export interface ShotReference {
  id: string;
  name: string;
  version: number;
  frameRole?: FrameRole;
}

export interface CharacterAudioRef {
  id: string;
  owner: string;
  projectId: string;
  fileName: string;
  mimeType: string;
  size: number;
}

export interface VideoShot {
  id: string;
  title?: string;
  /** The label of the episode that the shot belongs to. */
  episode?: string;
  voices?: (CharacterAudioRef & { name: string; characterName: string })[];
  /** The earlier shot from whose last frame this one starts. */
  continuityFrom?: string;
  /** "native": the earlier shot's last frame is sent as this video's first frame. Otherwise it is one more reference image. */
  relayMode?: string;
  firstFrameId?: string;
  lastFrameId?: string;
}

/** A video in the project's library. */
export interface SavedVideo {
  id: string;
  version: number;
  dataUrl: string;
  name: string;
  mimeType: string;
  localSaved?: true;
}

export interface WorkflowVideoJob {
  id: string;
  /** The shot's place in the run, from 1. */
  index: number;
  state: 'pending' | 'retry' | 'preparing' | 'submitting' | 'processing' | 'saving' | 'succeeded' | 'failed' | 'blocked';
  shot?: VideoShot;
  refs: ShotReference[];
  prompt: string;
  stylePrefix?: string;
  /** The state with which a blocked job continues after the user has checked it. */
  resumeState?: string;
  nextSettings?: Partial<VideoRunSettings>;
  request?: VideoSubmitRequest | null;
  taskId?: string;
  /** The uploaded references of the current attempt. `relay` tells from which saved video the earlier shot's frame was taken. */
  images?: VideoReference[] | null;
  media?: VideoReference[] | null;
  relay?: object | null;
  result?: object | null;
  saved?: SavedVideo | null;
  error?: string;
  failures?: number;
  attempt?: number;
  /** The time before which the job is not started. */
  nextAt?: number;
  progress?: number;
  attemptHistory?: VideoAttemptRecord[];
  /** The job now uses its backup model. */
  autoRouteUsed?: boolean;
  historyKey?: string;
  selectedVideoVersionId?: string;
}

/** An attempt that failed. */
export interface VideoAttemptRecord {
  key: string;
  time: number;
  error: string;
  taskId: string;
  settings: VideoRunSettings;
  prompt: string;
  request: VideoSubmitRequest | null;
}

/** One saved output of a shot, with what it was made from. */
export interface VideoOutputVersion
  extends Partial<
    Pick<WorkflowVideoJob, 'saved' | 'prompt' | 'stylePrefix' | 'refs' | 'shot' | 'request' | 'taskId' | 'result'>
  > {
  id: string;
  settings?: VideoRunSettings;
}

/** The settings and prices that the user confirmed for a job. */
export interface VideoRoutePlan {
  primary: VideoRunSettings;
  backup: VideoRunSettings;
  primaryCost: number;
  backupCost: number;
}

export interface VideoAutoRoute {
  enabled: boolean;
  /** The cost of the batch if every attempt, retry and backup is made. */
  maximum: number;
  /** The user's cost limit. */
  maxCost: number;
  /** The sum of the reservations. It never falls, not even after a refund. */
  committed: number;
  /** By the idempotency key of the request. */
  reservations: Record<string, number>;
  /** By the id of the job. */
  jobs: Record<string, VideoRoutePlan>;
  createdAt: number;
}

export interface WorkflowVideoRun {
  /** Made from the owner, the project and the episode. */
  key: string;
  id: string;
  owner: string;
  projectId: string;
  projectName: string;
  episodeId?: string;
  /** Counts the saves. */
  revision: number;
  /** "running" while the queue submits; every other word means that it is stopped. */
  mode: string;
  message?: string;
  settings: VideoRunSettings;
  jobs: WorkflowVideoJob[];
  /** The indexes of the jobs to make. Without this list, all jobs are made. */
  scope?: number[] | null;
  autoRoute?: VideoAutoRoute;
  videoHistory?: Record<string, VideoOutputVersion[]>;
}

/** A job may have its own values for these settings. */
export const OVERRIDE_FIELDS = ['model', 'duration', 'ratio', 'resolution', 'retries'] as const;

export function nextVideoSettings(run: WorkflowVideoRun, job: WorkflowVideoJob, defaults = run.settings): VideoRunSettings {
  const overrides = OVERRIDE_FIELDS.map(field => [field, job.nextSettings?.[field]]).filter(([, value]) => value !== undefined);
  return { ...defaults, ...Object.fromEntries(overrides) };
}

/** If a request is already prepared, its settings count, and not those for the next attempt. */
export const effectiveVideoSettings = (run: WorkflowVideoRun, job: WorkflowVideoJob): VideoRunSettings =>
  job.request?.settings ?? nextVideoSettings(run, job);
