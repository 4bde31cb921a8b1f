/**
 * Reads a finished video from the cloud into an open file. After a broken connection, the next attempt continues where the last
 * one stopped if the cloud still has the same video; otherwise it starts again. JSON, HTML and plain text are refused.
 */
import type { FileHandle } from 'node:fs/promises';
import type { Fetch } from '../../road/fetch.ts';
import { HEADER_NAMES } from '../../rules/cloud-paths.ts';
import { type Deadline, deadline } from '../../rules/deadline.ts';
import { contentRange } from '../../rules/http-range.ts';
import {
  SaveError,
  type SaveErrorFields,
  type SaveFailure,
  type SaveStage,
  saveFailure,
  videoTaskResponseError,
} from '../../rules/save-failures.ts';
import { GrowingFile, type ReadResult } from './growing-file.ts';
import { pieces } from './pieces.ts';
import { MIN_PROGRESS_BYTES } from './policy.ts';
import { LARGEST_VIDEO } from './staged-media.ts';
import { errorDetail, isMp4, readVideoRanges, STRONG_QUOTED } from './video-ranges.ts';

export interface VideoReadEvent extends Partial<Omit<SaveFailure, 'stage'>> {
  outcome: 'failed' | 'retrying' | 'recovered';
  stage: SaveFailure['stage'];
  attempt: number;
  route: Route;
  elapsedMs: number;
  downloadedBytes: number;
  totalBytes: number;
}

type Route = 'direct' | 'proxy' | 'unknown';

export interface VideoReadOptions {
  fetch: Fetch;
  /** The request for the task's content. Its signal cancels the read. */
  request: Request;
  /** The file to write to, open and empty. */
  handle: FileHandle;
  assertActive: () => void;
  onProgress?: (progress: { downloadedBytes: number; totalBytes: number }) => void;
  onEvent?: (event: VideoReadEvent) => void;
  idleMs?: number;
  maxAttempts?: number;
  /** Shorter limits for tests. */
  limits?: Partial<typeof USUAL_LIMITS>;
}

const USUAL_LIMITS = {
  /** A video may take as long as it needs, but at least `minBytesPerTerm` must arrive in each period of `termMs`. */
  termMs: 600_000,
  minBytesPerTerm: MIN_PROGRESS_BYTES,
  /** A transfer counts as slow when it stays below `slowBytesPerSecond` for two periods of `slowWindowMs` in a row. */
  slowWindowMs: 15_000,
  slowBytesPerSecond: 65_536,
  /** If less is left, a new connection isn't worth it. */
  minBytesToReconnect: 2 * 1024 ** 2,
};

/** Thrown when retrying can't help. */
class FinalError extends SaveError {}

const incomplete = (message: string) => new SaveError(message, { saveReason: 'incomplete' });

/** Shows whether a video has changed: a download continues only if the next reply has the same value in the same header. */
interface Validator {
  header: 'etag' | 'last-modified';
  value: string;
}

function validatorOf({ headers }: Response): Validator | undefined {
  const tag = headers.get('etag');
  if (tag && !tag.startsWith('W/')) return { header: 'etag', value: tag };
  const date = headers.get('last-modified');
  return date ? { header: 'last-modified', value: date } : undefined;
}

export async function readVideoResult(options: VideoReadOptions): Promise<ReadResult> {
  const { request, assertActive, idleMs = 30_000, maxAttempts = 3 } = options;
  const limits = { ...USUAL_LIMITS, ...options.limits };
  const overall = deadline(request.signal, {
    totalMs: limits.termMs,
    renewBytes: limits.minBytesPerTerm,
    total: () => new DOMException('The read took too long', 'TimeoutError'),
  });
  const file = new GrowingFile(options.handle, '视频文件写入中断');
  let total = 0;
  let validator: Validator | undefined;
  /** Whether a slow video can still be read in blocks over several connections. This is tried only once. */
  let ranges = 'possible' as 'possible' | 'next' | 'used';
  let lastError: unknown;

  // The current attempt:
  let attempt = 0;
  let began = 0;
  let stage: SaveStage = 'connect';
  let route: Route = 'unknown';

  const report = (outcome: VideoReadEvent['outcome'], details: Partial<SaveFailure>) => {
    const figures = { elapsedMs: Date.now() - began, downloadedBytes: file.size, totalBytes: total };
    try {
      options.onEvent?.({ stage, ...details, outcome, attempt, route, ...figures });
    } catch {} // diagnostics must never make a save fail
  };
  const progress = () => options.onProgress?.({ downloadedBytes: file.size, totalBytes: total });
  const active = () => {
    assertActive();
    overall.signal.throwIfAborted();
  };
  const reset = async () => {
    await file.reset();
    total = 0;
    validator = undefined;
  };
  const append = async (chunk: Uint8Array) => {
    overall.touch(chunk.length);
    active();
    if (file.size + chunk.length > LARGEST_VIDEO) throw new FinalError('文件超过本地保存上限');
    stage = 'write_file';
    await file.append(chunk);
    stage = 'read_body';
    progress();
  };

  const readBlocks = async () => {
    ranges = 'used';
    route = 'proxy';
    stage = 'read_body';
    const source = { fetch: options.fetch, request: new Request(request, { signal: overall.signal }) };
    for await (const block of readVideoRanges({
      ...source,
      offset: file.size,
      total,
      validator: validator?.value ?? '',
      timeoutMs: idleMs,
    }))
      await append(block);
    if (file.size !== total) throw incomplete('视频分段未完成');
  };

  /** Checks whether the reply fits what is already in the file. Returns false if the video must be read again from the start. */
  const accept = async (reply: Response): Promise<boolean> => {
    const { headers } = reply;
    const range = contentRange(headers.get('content-range'));
    const encoded = headers.has('content-encoding');
    if (file.size && reply.status === 206) {
      const rest = range?.start === file.size && range.end === range.size - 1 && (!total || range.size === total);
      if (rest && !encoded && validator && headers.get(validator.header) === validator.value) {
        total = range.size;
        return true;
      }
      await reset();
      lastError = incomplete('视频版本或续传范围已变化，重新读取');
      report('retrying', saveFailure(lastError, stage));
      return false;
    }
    if (reply.status === 206 && (range?.start !== 0 || range.end + 1 !== range.size))
      throw new FinalError('视频返回范围不完整', { saveReason: 'incomplete' });
    if (file.size) await reset();
    total = encoded ? 0 : (range?.size ?? (Number(headers.get('content-length')) || 0));
    validator = encoded ? undefined : validatorOf(reply);
    if (total > LARGEST_VIDEO) throw new FinalError('文件超过本地保存上限');
    return true;
  };

  /** Ends a transfer that stays very slow, so that the next attempt can use another route or several connections. */
  const slowness = ({ headers }: Response) => {
    const resumable =
      validator?.header === 'etag' &&
      STRONG_QUOTED.test(validator.value) &&
      headers.get('accept-ranges')?.toLowerCase() === 'bytes' &&
      total > 0;
    const blocks = ranges === 'possible' && resumable && route === 'proxy' && isMp4(headers);
    const watching = attempt < maxAttempts && total > 0 && (attempt === 1 || blocks);
    let [ms, bytes, slowWindows] = [0, 0, 0];
    return (waited: number, length: number) => {
      ms += waited;
      bytes += length;
      if (!watching || ms < limits.slowWindowMs) return;
      slowWindows = (bytes * 1000) / ms < limits.slowBytesPerSecond ? slowWindows + 1 : 0;
      [ms, bytes] = [0, 0];
      if (slowWindows < 2 || total - file.size <= limits.minBytesToReconnect) return;
      if (blocks) ranges = 'next';
      if (!resumable) validator = undefined;
      throw new SaveError('视频传输持续缓慢，正在重新连接续传', { code: 'VIDEO_SLOW_TRANSFER', saveReason: 'slow_transfer' });
    };
  };

  /** Reads the video or the rest of it. Returns false if the next attempt has to start again. */
  const readWhole = async (limit: Deadline): Promise<boolean> => {
    const headers = new Headers(request.headers);
    if (attempt > 1) headers.set(HEADER_NAMES.mediaProxy, '1');
    if (file.size && validator) {
      headers.set('Range', `bytes=${file.size}-`);
      headers.set('If-Range', validator.value);
    }
    const reply = await limit.wait(() => options.fetch(new Request(request, { headers, signal: limit.signal })));
    try {
      route = reply.headers.get(HEADER_NAMES.videoDelivery) === 'direct' ? 'direct' : 'proxy';
      stage = 'read_body';
      if (!reply.ok || !reply.body) {
        const error = videoTaskResponseError(reply, await limit.wait(() => errorDetail(reply)));
        if (!file.size || reply.status !== 416) throw error;
        lastError = error;
        await reset();
        return false;
      }
      if (/json|text\/(?:html|plain|event-stream)/i.test(reply.headers.get('content-type') ?? '')) {
        const fields: SaveErrorFields = { status: 502, code: 'invalid_video_source' };
        throw new SaveError('成片服务未返回视频内容，请重试保存；无需重新生成', fields);
      }
      if (!(await accept(reply))) return false;
      progress();
      const watch = slowness(reply);
      let since = performance.now();
      for await (const chunk of pieces(reply.body, limit)) {
        const waited = performance.now() - since;
        await append(chunk);
        watch(waited, chunk.length);
        since = performance.now();
      }
      if (!file.size) throw incomplete('成片文件为空，未确认保存');
      if (total && file.size !== total) throw incomplete('视频连接提前结束，正在续传');
      return true;
    } finally {
      if (!reply.body?.locked) reply.body?.cancel().catch(() => {});
    }
  };

  try {
    for (attempt = 1; attempt <= maxAttempts; attempt++) {
      active();
      [began, stage, route] = [Date.now(), 'connect', 'unknown'];
      if (file.size && !validator) await reset();
      const blocks = ranges === 'next';
      const idle = () => new SaveError('视频传输暂时中断，正在重新连接', { code: 'VIDEO_IDLE_TIMEOUT' });
      const limit = deadline(overall.signal, { idleMs, idle });
      try {
        if (blocks) await readBlocks();
        else if (!(await readWhole(limit))) continue;
        if (attempt > 1) report('recovered', { reason: blocks ? 'slow_transfer' : 'connection' });
        return await file.result();
      } catch (error) {
        lastError = error;
        if (error instanceof Error && !('saveStage' in error && error.saveStage)) Object.assign(error, { saveStage: stage });
        const { status, localWrite, changed } = error as SaveError & { changed?: boolean };
        if (changed) await reset();
        const cause = overall.signal.aborted ? overall.signal.reason : error;
        const slow = error instanceof SaveError && error.saveReason === 'slow_transfer';
        if (!request.signal.aborted) report(slow ? 'retrying' : 'failed', saveFailure(cause, stage));
        active();
        if (status || localWrite || error instanceof FinalError) throw error;
      } finally {
        limit.close();
      }
    }
    throw lastError ?? new SaveError('视频读取中断，请重试保存');
  } finally {
    overall.close();
  }
}
