/** A queue of shots that become videos, and the video service's models and references that it works with. */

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
  /** "ready", "loading", "unavailable" or "incomplete"; absent when the cloud's catalog names none. */
  catalogStatus?: string;
  /** "live": no default fills a gap, so a model without durations, ratios or variants can't be used. */
  capabilitiesSource?: string;
  /** Whole seconds, ascending. */
  durations: number[];
  ratios: string[];
  /** Null: no stated limit. The same holds for sounds and clips. */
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
  billingMode: 'per_second' | 'per_task';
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
  /** The idempotency key of one paid attempt. The caller has stored it before it calls, and never makes it anew. */
  key: string;
  prompt: string;
  settings: VideoRunSettings;
  images: VideoReference[];
  media?: VideoReference[];
}

/** A library image in the version that a shot was bound to. */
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
  /** "native": that frame is the model's own first frame, not one more reference. */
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
  nextSettings?: Partial<VideoRunSettings>;
  request?: VideoSubmitRequest | null;
  taskId?: string;
  saved?: SavedVideo | null;
  /** The job has gone over to its backup model. */
  autoRouteUsed?: boolean;
  historyKey?: string;
  selectedVideoVersionId?: string;
}

/** One saved output of a shot. */
export interface VideoOutputVersion {
  id: string;
  saved?: SavedVideo | null;
  shot?: VideoShot;
}

/** The settings and prices that the user confirmed for a job. */
export interface VideoRoutePlan {
  primary: VideoRunSettings;
  backup: VideoRunSettings;
  primaryCost: number;
  backupCost: number;
}

export interface WorkflowVideoRun {
  id: string;
  owner: string;
  projectId: string;
  projectName: string;
  episodeId?: string;
  settings: VideoRunSettings;
  jobs: WorkflowVideoJob[];
  /** The indexes of the jobs to make; without it, all. */
  scope?: number[] | null;
  autoRoute?: { enabled: boolean; jobs: Record<string, VideoRoutePlan> };
  videoHistory?: Record<string, VideoOutputVersion[]>;
}

/** The settings of which a job may have its own. */
export const OVERRIDE_FIELDS = ['model', 'duration', 'ratio', 'resolution', 'retries'] as const;

export function nextVideoSettings(run: WorkflowVideoRun, job: WorkflowVideoJob, defaults = run.settings): VideoRunSettings {
  const overrides = OVERRIDE_FIELDS.map(field => [field, job.nextSettings?.[field]]).filter(([, value]) => value !== undefined);
  return { ...defaults, ...Object.fromEntries(overrides) };
}

export interface ShotOutput {
  saved: SavedVideo;
  shot?: VideoShot;
}

/** The video that counts for a shot: the version that the user chose, else its own result, else its last version. */
export function videoOutputJob(run: WorkflowVideoRun, job: WorkflowVideoJob): ShotOutput | null {
  const history = run.videoHistory?.[job.shot?.id || job.historyKey || job.id];
  const versions = Array.isArray(history) ? history : [];
  const chosen = versions.find(({ id }) => id === job.selectedVideoVersionId);
  const output = [chosen, job, ...[...versions].reverse()].find(one => one?.saved?.dataUrl);
  return output?.saved ? { saved: output.saved, shot: output.shot ?? job.shot } : null;
}

/** `error`: the user has to change something. `waiting`: the earlier shot's video is still to come. */
export interface RelayAnswer {
  ready: boolean;
  source?: ShotOutput;
  error?: string;
  waiting?: string;
}

export function relayDependency(run: WorkflowVideoRun, job: WorkflowVideoJob): RelayAnswer {
  const from = job.shot?.continuityFrom;
  if (!from) return { ready: true };
  const earlier = run.jobs.find(({ shot }) => shot?.id === from);
  if (!earlier || earlier.index >= job.index)
    return { ready: false, error: '接力来源已失效或镜头顺序已变化，请重新整理接力设置' };
  const source = videoOutputJob(run, earlier);
  if (source) return { ready: true, source };
  const { state, index } = earlier;
  if (state === 'failed' || state === 'blocked') return { ready: false, error: `前一镜尚未成功归档，请先修复第 ${index} 镜` };
  if (Array.isArray(run.scope) && !run.scope.includes(index))
    return { ready: false, error: `第 ${index} 镜尚未归档且不在生成范围内，请先生成来源镜头或扩大范围` };
  return { ready: false, waiting: `等待第 ${index} 镜归档后接力` };
}
