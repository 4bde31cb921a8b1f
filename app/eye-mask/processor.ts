// Masks one picture at a time, through one queue. Each picture gets a new thread or helper program, so its memory is freed at the
// end.
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { type EyeMaskMode, isMaskMode, UNKNOWN_MODE } from '../rules/eye-mask.ts';
import { Failure, messageOf } from '../rules/failure.ts';
import { serial } from '../rules/queue.ts';
import {
  CANCELLED,
  createSoftProcessor,
  PROCESSING_MS,
  RUNTIME_FOLDER,
  RUNTIME_UNAVAILABLE,
  type SoftProcessor,
} from './helper.ts';
import { type EyeMaskResult, type EyeMaskWorkerReply, FACE_WITHOUT_EYES } from './runtime/types.ts';

/**
 * The mode is any text here and is checked inside. A WorkerProcessor receives a mode that has
 * already been checked.
 */
export type ImageProcessor = (bytes: Uint8Array, signal: AbortSignal, mode?: string) => Promise<EyeMaskResult>;
type WorkerProcessor = (bytes: Uint8Array, signal: AbortSignal, mode: EyeMaskMode) => Promise<EyeMaskResult>;

export function createWorkerProcessor({
  file = join(RUNTIME_FOLDER, 'worker.cjs'),
  timeoutMs = PROCESSING_MS,
} = {}): WorkerProcessor {
  return async (bytes, signal, mode) => {
    // A listener added to a signal that has already aborted isn't called, so this case needs its
    // own check.
    if (signal.aborted) throw new Failure(CANCELLED);
    const worker = new Worker(file);
    let timer: NodeJS.Timeout | undefined;
    let cancel = () => {};
    try {
      // The first event to settle the promise decides the result, and later ones have no effect.
      // That is why the exit handler needs no test for a normal end: after a reply, its rejection
      // is ignored.
      return await new Promise<EyeMaskResult>((resolve, reject) => {
        const fail = (message: string) => reject(new Failure(message));
        cancel = () => fail(CANCELLED);
        signal.addEventListener('abort', cancel);
        timer = setTimeout(fail, timeoutMs, '本地挡眼处理超时，请缩小图片后重试');
        worker.once('message', (reply: EyeMaskWorkerReply) => (reply.ok ? resolve(reply) : fail(reply.error)));
        worker.on('error', reject);
        worker.once('exit', () => fail('本地挡眼计算进程意外退出'));
        // The bytes are copied to the worker, not transferred, so the caller's array stays usable.
        worker.postMessage({ bytes, mode });
      });
    } finally {
      clearTimeout(timer);
      signal.removeEventListener('abort', cancel);
      // Runs after success too. Waiting for the thread to end keeps the next picture in the queue
      // from starting while this one still holds memory.
      await worker.terminate();
    }
  };
}

export const processImageInWorker = createWorkerProcessor();
export const processSoftImage = createSoftProcessor();

interface ProcessorOptions {
  nativeProcessor?: SoftProcessor;
  workerProcessor?: WorkerProcessor;
}

export function createImageProcessor({
  nativeProcessor = processSoftImage,
  workerProcessor = processImageInWorker,
}: ProcessorOptions = {}): ImageProcessor {
  // Each processor has its own queue, so pictures wait for each other only within the same
  // processor.
  const inTurn = serial();

  // Tries the helper first and falls back to the worker in two cases: the helper can't run here,
  // or it found a face without eyes. Other errors, and any error after a cancellation, go to the
  // caller. The fallback runs in the same turn of the queue.
  async function softBlack(bytes: Uint8Array, signal: AbortSignal): Promise<EyeMaskResult> {
    try {
      return await nativeProcessor(bytes, signal);
    } catch (error) {
      const sawFace = messageOf(error).includes(FACE_WITHOUT_EYES);
      const unavailable = error instanceof Failure && error.code === RUNTIME_UNAVAILABLE;
      if (signal.aborted || !(sawFace || unavailable)) throw error;
      const result = await workerProcessor(bytes, signal, 'soft-black');
      // The helper saw a face, so the picture must never be sent unmasked.
      if (sawFace && !(result.changed && result.faces > 0 && result.rectangles.length)) throw error;
      return result;
    }
  }

  return async (bytes, signal, mode = 'classic') => {
    // An unknown mode is refused at once, without waiting for a turn.
    if (!isMaskMode(mode)) throw new Failure(UNKNOWN_MODE);
    return inTurn(async () => {
      // The picture may have waited a long time, so a cancelled one is dropped before a thread or
      // program is started for it.
      if (signal.aborted) throw new Failure(CANCELLED);
      return mode === 'soft-black' ? softBlack(bytes, signal) : workerProcessor(bytes, signal, mode);
    });
  };
}

/**
 * Importers of this instance share one queue.
 */
export const processImage = createImageProcessor();
