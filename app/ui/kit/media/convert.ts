// Client of the conversion worker. The worker's thread is blocked while it converts, so a job can be stopped only by ending its
// worker. That is why a worker has one job at a time.

// The messages between a caller and the worker. The worker answers a job with status lines, then exactly one result or error.
export type MediaCompatKind = 'video' | 'poster' | 'audio' | 'reference-audio';

export interface MediaCompatJob {
  id: number | string;
  kind: MediaCompatKind;
  /** Handed over, not copied: the caller's buffer is empty afterwards. */
  bytes: ArrayBuffer;
  inputName?: string;
  inputType?: string;
  /** "editing-original": without visible loss, and at `frameRate` if it is given. */
  quality?: 'editing-original';
  frameRate?: number;
  /** The length of the video, for the progress. Files of recordings often don't contain their length. */
  seconds?: number;
}

export type MediaCompatReply =
  | { id: MediaCompatJob['id']; status: string; progress?: number; error?: undefined; bytes?: undefined }
  | { id: MediaCompatJob['id']; bytes: ArrayBuffer; type: string; error?: undefined; status?: undefined }
  | { id: MediaCompatJob['id']; error: string; bytes?: undefined; status?: undefined };

/** Used by the worker and by the page that waits for it: either may be the first to notice that an episode takes too long. */
export const MP4_TOO_LONG = 'MP4 转换超过 11 分钟，请缩短每集时长或改用 WebM。';

const WORKER_ADDRESS = '/media-compat-worker.js';
const IDLE_MS = 60_000;

export interface ConvertTexts {
  /** The worker crashed, or it could not be loaded. */
  broken: string;
  timeout: string;
  /** Shown instead of `broken`. `unstarted`: the worker could not be made. `unsent`: the job could not be sent to the worker. */
  unstarted?: string;
  unsent?: string;
}

interface ConvertOptions {
  ms: number;
  signal?: AbortSignal;
  onStatus?: (text: string, progress?: number) => void;
  /** Keep the worker for a minute for the next job: loading the conversion library takes longer than a short job. */
  keep?: boolean;
  texts?: ConvertTexts;
  version?: string;
}

const USUAL_TEXTS: ConvertTexts = { broken: '视频兼容组件运行失败，请重试', timeout: '视频兼容处理超时，请使用原文件下载' };

/** An idle worker that is kept for the next job with `keep`. */
let spare: { worker: Worker; timer: ReturnType<typeof setTimeout> } | null = null;

export function endSpareWorker(): void {
  if (!spare) return;
  clearTimeout(spare.timer);
  spare.worker.terminate();
  spare = null;
}

function take(options: ConvertOptions): Worker {
  if (options.keep && spare) {
    const { worker, timer } = spare;
    clearTimeout(timer);
    spare = null;
    return worker;
  }
  return new Worker(options.version ? `${WORKER_ADDRESS}?v=${options.version}` : WORKER_ADDRESS);
}

function keep(worker: Worker): void {
  endSpareWorker();
  worker.onmessage = null;
  worker.onerror = endSpareWorker;
  spare = { worker, timer: setTimeout(endSpareWorker, IDLE_MS) };
}

/** Converts one file. A job that is cancelled, takes too long or breaks its worker always ends the worker. */
export function convert(job: MediaCompatJob, options: ConvertOptions): Promise<Blob> {
  const texts = options.texts ?? USUAL_TEXTS;
  return new Promise((resolve, reject) => {
    const { signal } = options;
    if (signal?.aborted) return reject(signal.reason);
    let worker: Worker | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const settle = (reusable: boolean, end: () => void) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      if (worker && reusable && options.keep) keep(worker);
      else worker?.terminate();
      worker = undefined;
      end();
    };
    const cancel = () => settle(false, () => reject(signal?.reason));
    try {
      worker = take(options);
      worker.onmessage = ({ data }: MessageEvent<MediaCompatReply>) => {
        if (data.id !== job.id || !worker) return;
        if (data.error !== undefined) settle(true, () => reject(new Error(data.error)));
        else if (data.bytes !== undefined) settle(true, () => resolve(new Blob([data.bytes], { type: data.type })));
        else options.onStatus?.(data.status, data.progress);
      };
      worker.onerror = () => settle(false, () => reject(new Error(texts.broken)));
      timer = setTimeout(() => settle(false, () => reject(new Error(texts.timeout))), options.ms);
      signal?.addEventListener('abort', cancel, { once: true });
      worker.postMessage(job, [job.bytes]);
    } catch (error) {
      const text = (worker ? texts.unsent : texts.unstarted) ?? texts.broken;
      settle(false, () => reject(new Error(text, { cause: error })));
    }
  });
}
