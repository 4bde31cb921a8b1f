// A media job keeps what an operation opens, such as clips and streams, and releases it when the job is cancelled or disposed.
// Jobs form trees: when a job is cancelled, so are the jobs that were started inside it.
import { Failure } from '../../../../rules/failure.ts';
import { unload } from '../media.ts';
import type { ClipReader } from './reader.ts';

/** A clip opened for exact frames or for playback, in an element that is never shown. */
export interface PreparedClip {
  video: HTMLVideoElement;
  url: string;
  source: MediaElementAudioSourceNode | null;
}

/** `progress` goes from 0 to 1. */
export type OnStatus = (text: string, progress?: number) => void;

/** The recorder format that works for one picture size and frame rate, and the formats that were found not to work. */
export interface EncodingProfile {
  mime: string;
  rejected: Set<string>;
}

export interface MediaJob {
  readonly kind: string;
  readonly controller: AbortController;
  readonly clips: Set<PreparedClip>;
  readonly streams: Set<MediaStream>;
  readonly contexts: Set<BaseAudioContext>;
  readonly nodes: Set<AudioNode>;
  readonly children: Set<MediaJob>;
  readonly cleanups: Set<() => void>;
  readonly audioReaders: Map<Blob, Promise<ClipReader>>;
  readonly encodingProfiles: Map<string, EncodingProfile>;
  recorder: MediaRecorder | null;
  /** The error that the job's waits fail with, instead of a plain cancellation. */
  failure: Error | null;
  disposed: boolean;
  parent: MediaJob | null;
}

/** Runs one step of a release. If it fails, the next steps still run. */
export function quietly(step: () => unknown): void {
  try {
    const result = step();
    if (result instanceof Promise) result.catch(() => {});
  } catch {
    // Usually, the resource has already been released, or was never started.
  }
}

function empty<T>(resources: Set<T>, release: (resource: T) => unknown): void {
  for (const resource of [...resources]) quietly(() => release(resource));
  resources.clear();
}

export function releaseClip(job: MediaJob, clip: PreparedClip): void {
  if (!job.clips.delete(clip)) return;
  quietly(() => clip.source?.disconnect());
  quietly(() => unload(clip.video));
  URL.revokeObjectURL(clip.url);
}

export function releaseNode(job: MediaJob, node: AudioNode): void {
  job.nodes.delete(node);
  if ('stop' in node) quietly(() => (node as AudioScheduledSourceNode).stop());
  quietly(() => node.disconnect());
}

export async function closeContext(job: MediaJob, context: BaseAudioContext): Promise<void> {
  job.contexts.delete(context);
  if ('close' in context && context.state !== 'closed') await (context as AudioContext).close().catch(() => {});
}

export function stopTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

function releaseResources(job: MediaJob): void {
  empty(job.children, abort);
  empty(job.cleanups, cleanup => cleanup());
  empty(job.clips, clip => releaseClip(job, clip));
  const { recorder } = job;
  job.recorder = null;
  if (recorder) {
    recorder.ondataavailable = null;
    recorder.onerror = null;
    if (recorder.state !== 'inactive') quietly(() => recorder.stop());
  }
  empty(job.streams, stopTracks);
  empty(job.nodes, node => releaseNode(job, node));
  empty(job.contexts, context => closeContext(job, context));
  job.encodingProfiles.clear();
}

export function createJob(kind = 'media'): MediaJob {
  const job: MediaJob = {
    kind,
    controller: new AbortController(),
    clips: new Set(),
    streams: new Set(),
    contexts: new Set(),
    nodes: new Set(),
    children: new Set(),
    cleanups: new Set(),
    audioReaders: new Map(),
    encodingProfiles: new Map(),
    recorder: null,
    failure: null,
    disposed: false,
    parent: null,
  };
  job.controller.signal.addEventListener('abort', () => releaseResources(job), { once: true });
  return job;
}

export function childJob(parent: MediaJob, kind: string): MediaJob {
  check(parent);
  const child = createJob(kind);
  child.parent = parent;
  parent.children.add(child);
  child.cleanups.add(() => parent.children.delete(child));
  return child;
}

export const isCancelled = (job: MediaJob): boolean => job.controller.signal.aborted;

/** Cancels the job. If it is cancelled already, releases what has been added since. */
export function abort(job: MediaJob | null | undefined): void {
  if (!job) return;
  if (isCancelled(job)) releaseResources(job);
  else job.controller.abort();
}

/** Cancels the job because of an error. In the job and in its children, `wait` then fails with that error. */
export function fail(job: MediaJob, error: unknown): void {
  job.failure ??= error instanceof Error ? error : new Error(String(error));
  abort(job);
}

/** Call this at the end of every job, whatever its outcome. */
export function dispose(job: MediaJob | null | undefined): void {
  if (!job || job.disposed) return;
  job.disposed = true;
  abort(job);
}

export const cancellation = (text: string): Error => new DOMException(text, 'AbortError');

export const isCancellation = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError';

export const abortError = (job: MediaJob): Error => job.failure ?? job.parent?.failure ?? cancellation('操作已取消');

export function check(job: MediaJob | null | undefined): asserts job is MediaJob {
  if (!job?.controller) throw new Failure('缺少媒体处理任务。');
  if (job.disposed || isCancelled(job)) throw abortError(job);
}

/** Whether the job, or one inside it, is recording at this moment. */
export const isRecording = (job: MediaJob): boolean => job.recorder?.state === 'recording' || [...job.children].some(isRecording);

export interface Settle<T> {
  resolve(value: T): void;
  reject(error: unknown): void;
  /** Aborted as soon as the wait settles. Use it to remove listeners and timers. */
  ended: AbortSignal;
}

/** A wait that settles once: by `begin`, by its time limit if it has one, or by the job's cancellation. */
export function wait<T>(
  job: MediaJob,
  limit: { ms: number; message: string } | null,
  begin: (settle: Settle<T>) => void,
): Promise<T> {
  const end = new AbortController();
  return new Promise<T>((succeed, refuse) => {
    const resolve = (value: T) => {
      succeed(value);
      end.abort();
    };
    const reject = (error: unknown) => {
      refuse(error);
      end.abort();
    };
    try {
      check(job);
      job.controller.signal.addEventListener('abort', () => reject(abortError(job)), { signal: end.signal });
      if (limit) {
        const timer = setTimeout(() => reject(new Failure(limit.message)), limit.ms);
        end.signal.addEventListener('abort', () => clearTimeout(timer));
      }
      begin({ resolve, reject, ended: end.signal });
    } catch (error) {
      reject(error);
    }
  });
}

/** Waits for the operation with a time limit. A late operation isn't stopped: its owner has to release what it opened. */
export function guarded<T>(operation: Promise<T>, job: MediaJob, ms: number, message: string): Promise<T> {
  operation.catch(() => {});
  return wait<T>(job, { ms, message }, ({ resolve, reject }) => operation.then(resolve, reject));
}

/** Waits for one of the named events. `trigger` runs after the listeners have been added. */
export function mediaEvent<E extends Event = Event>(
  target: EventTarget,
  names: string | readonly string[],
  job: MediaJob,
  ms: number,
  message: string,
  trigger?: () => void,
  predicate: (event: E) => boolean = () => true,
): Promise<E> {
  return wait<E>(job, { ms, message }, ({ resolve, reject, ended: signal }) => {
    for (const name of [names].flat())
      target.addEventListener(name, event => predicate(event as E) && resolve(event as E), { signal });
    target.addEventListener('error', event => reject((event as ErrorEvent).error ?? new Failure(message)), { signal });
    trigger?.();
  });
}
