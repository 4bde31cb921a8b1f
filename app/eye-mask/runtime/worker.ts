// The thread in which pictures are masked, so that the main process never waits for a decoder or the detector.
import { parentPort } from 'node:worker_threads';
import { messageOf } from '../../rules/failure.ts';
import { serial } from '../../rules/queue.ts';
import { maskReferenceImage } from './mask.ts';
import type { EyeMaskWorkerReply, EyeMaskWorkerRequest } from './types.ts';

async function answer(request: EyeMaskWorkerRequest): Promise<EyeMaskWorkerReply> {
  try {
    const { bytes, mode } = request instanceof Uint8Array ? { bytes: request, mode: '' } : request;
    return { ok: true, ...(await maskReferenceImage(bytes, mode || 'classic')) };
  } catch (error) {
    return { ok: false, error: messageOf(error, '本地挡眼处理失败') };
  }
}

const inTurn = serial();
parentPort?.on('message', (request: EyeMaskWorkerRequest) => inTurn(async () => parentPort?.postMessage(await answer(request))));
