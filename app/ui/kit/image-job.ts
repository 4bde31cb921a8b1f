// The cloud's image jobs, for every page that makes images. A job costs money, so its id is chosen here and the caller stores
// it before the request is sent. If the creating request fails in any way, the job is queried next. The request is repeated
// (same id, same body) only if the caller allows it and the cloud has just answered that it doesn't know the job.
import type { AssetKind } from '../../rules/asset-kinds.ts';
import { resourcePath } from '../../rules/cloud-paths.ts';
import { Failure } from '../../rules/failure.ts';
import { MAX_PROMPT } from '../../rules/script/asset-prompts.ts';
import { pause } from '../../rules/waits.ts';
import { localMode } from './desktop.ts';
import { isSuccess, probeFile } from './image-copy.ts';
import { request, RequestFailure, type RequestOptions } from './request.ts';

export const MAX_IMAGE_PROMPT = MAX_PROMPT;
const REQUEST_MS = 45_000;
const FORGOTTEN = [404, 410];
const KNOWN_MS = 86_400_000;
const WAIT = { betweenAnswersMs: 2500, factor: 1.5, mostMs: 15_000 };

export interface ImageStyleRef {
  id: string;
  version: number | string;
}

export interface ImageTier {
  label: string;
  /** Ratio ("16:9") to size ("1360x768"). */
  sizes: Record<string, string>;
  price?: number;
  model?: string;
}

export interface ImageGenerationConfig {
  configured?: boolean;
  model?: string;
  /** "custom": the user's own provider bills the images. */
  source?: string;
  price?: number;
  sizes?: Record<string, string>;
  resolutions?: Record<string, ImageTier>;
  qualityEnabled?: boolean;
  referenceEnabled?: boolean;
}

export interface ImageJobRequest {
  /** A second request with the same id is for the same job and never makes another one. */
  jobId: string;
  projectId?: string;
  prompt: string;
  styleRef?: ImageStyleRef;
  stylePurpose?: AssetKind;
  ratio: string;
  count: number;
  steps: number;
  /** Absent means "1k". */
  resolution?: string;
  referenceImage?: string;
}

interface JobImage {
  index: number;
  dataUrl: string;
  mimeType?: string;
  width?: number;
  height?: number;
}

export interface ImageBilling {
  expected?: number;
  actual?: number;
  refunded?: number;
  status?: string;
}

export interface ImageGenerationJob {
  /** Only "completed" and "failed" end a job. */
  status?: string;
  images?: JobImage[];
  failed?: number;
  failures?: { index: number; error?: string }[];
  error?: string;
  billing?: ImageBilling;
  expiresAt?: number | string;
  deletedIndexes?: number[];
  /** The credits that the account has left after the job. */
  credits?: number;
}

export const newImageJobId = (): string => crypto.randomUUID();
/** True if the order is less than a day old. The cloud may have forgotten older orders, even paid ones. */
export const isSurelyKnown = (orderedAt = 0): boolean => Date.now() - orderedAt < KNOWN_MS;
export const hasEnded = ({ status }: ImageGenerationJob): boolean => status === 'completed' || status === 'failed';
export const jobImagePath = (jobId: string, index: number): string => resourcePath({ kind: 'jobImage', id: jobId, index });

export type ImageRequestOptions = Pick<RequestOptions, 'owner' | 'timeoutMs' | 'timeoutText' | 'signal' | 'message'>;

/** A JSON request to the image service. A reply with `ok: false` doesn't count as a failure: the HTTP status decides. */
export const imageRequest = <T>(path: string, options: RequestOptions = {}): Promise<T> => {
  const failed = (status: number) => `请求失败（${status}）`;
  return request<T>(path, { okFalse: 'passes', fallback: failed, unreadableText: failed, ...options });
};

export async function readImageConfig(options: ImageRequestOptions = {}): Promise<ImageGenerationConfig | undefined> {
  const reply = await imageRequest<{ settings?: ImageGenerationConfig }>('/api/image-generation/config', options);
  return reply.settings;
}

type JobMethod = 'POST' | 'GET';

export const readImageJob = (jobId: string, options: ImageRequestOptions = {}): Promise<ImageGenerationJob> =>
  imageRequest(resourcePath({ kind: 'imageJob', id: jobId }), { timeoutMs: REQUEST_MS, ...options });

function jobRequest(job: ImageJobRequest, method: JobMethod, options: ImageRequestOptions = {}): Promise<ImageGenerationJob> {
  return method === 'POST'
    ? imageRequest('/api/image-generation/jobs', { timeoutMs: REQUEST_MS, ...options, method, json: job })
    : readImageJob(job.jobId, options).catch(error => savedJob(job, error, options));
}

/** For a job that the cloud has forgotten: the program may have its images by now, and serves them at the same addresses. */
async function savedJob({ jobId, count }: ImageJobRequest, error: unknown, { owner }: ImageRequestOptions) {
  if (!localMode() || !(error instanceof RequestFailure && FORGOTTEN.includes(error.status ?? 0))) throw error;
  const all = Array.from({ length: count }, (_, index) => ({ index, dataUrl: jobImagePath(jobId, index) }));
  const statuses = await Promise.all(all.map(({ dataUrl }) => probeFile(dataUrl, owner)));
  const images = all.filter(({ index }) => isSuccess(statuses[index] ?? 0));
  if (!images.length) throw error;
  const failures = all.filter(image => !images.includes(image)).map(({ index }) => ({ index, error: '图片已过期' }));
  return { status: 'completed', images, failures, failed: failures.length };
}

export interface JobFailure {
  error: unknown;
  method: JobMethod;
  /** The HTTP status; 0 when no reply came. */
  status: number;
  code?: string;
  /** False if the reply says that nothing was started or paid. */
  videoSubmitted?: boolean;
  requestState?: string;
}

function failureOf(error: unknown, method: JobMethod): JobFailure {
  if (!(error instanceof RequestFailure)) return { error, method, status: 0 };
  const { reply } = error;
  const submitted = reply.video_submitted ?? reply.videoSubmitted;
  return {
    error,
    method,
    status: error.status ?? 0,
    code: error.code,
    videoSubmitted: typeof submitted === 'boolean' ? submitted : undefined,
    requestState: typeof reply.requestState === 'string' ? reply.requestState : undefined,
  };
}

interface ImageJobWatch {
  /** Stored by the caller before this is called. */
  job: ImageJobRequest;
  /** True for a new job: the first request creates it. False for an older job: the first request only asks for its state. */
  create: boolean;
  /** Whether the creating request is sent again if a query gets a 404. "on-resume": only if that query was the first request. */
  resend: 'never' | 'on-resume' | 'always';
  /** Asked after every wait. False ends the watch and drops what has just arrived. */
  wanted(): boolean;
  /** If this throws, the request counts as failed. */
  onState(state: ImageGenerationJob): Promise<void> | void;
  /** Returns "query" to ask again after a longer wait. An error thrown here ends the watch and reaches its caller. */
  onFailure(failure: JobFailure): Promise<'query' | 'stop'> | 'query' | 'stop';
  /** Start value for the growing waits after failures, until the first answer has come. */
  firstWaitMs?: number;
  request?: ImageRequestOptions;
}

/** Follows a job until it ends or is no longer wanted. Gives the last state that was read. */
export async function watchImageJob(watch: ImageJobWatch): Promise<ImageGenerationJob | undefined> {
  let method: JobMethod = watch.create ? 'POST' : 'GET';
  let waitMs = watch.firstWaitMs ?? WAIT.betweenAnswersMs;
  let last: ImageGenerationJob | undefined;
  for (let round = 0; watch.wanted(); round++) {
    try {
      const state = await jobRequest(watch.job, method, watch.request);
      if (!watch.wanted()) break;
      if (typeof state !== 'object' || state === null) throw new Failure('图片任务状态无法读取');
      method = 'GET';
      waitMs = WAIT.betweenAnswersMs;
      await watch.onState(state);
      last = state;
      if (hasEnded(state)) break;
    } catch (error) {
      if (!watch.wanted()) break;
      const failure = failureOf(error, method);
      const mayResend = watch.resend === 'always' || (watch.resend === 'on-resume' && round === 0);
      if (method === 'GET' && failure.status === 404 && mayResend) {
        method = 'POST';
        continue;
      }
      if ((await watch.onFailure(failure)) === 'stop') break;
      method = 'GET';
      waitMs = Math.min(WAIT.mostMs, waitMs * WAIT.factor);
    }
    if (watch.wanted()) await pause(waitMs, watch.request?.signal);
  }
  return last;
}
