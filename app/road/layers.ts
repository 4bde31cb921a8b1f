/**
 * Rules for reading from the cloud. Caches aren't used. If the connection breaks before a video's reply comes, the read is tried
 * again. Background reads wait in separate queues and have time limits, so that long transfers can't delay a status poll or a
 * sign-in.
 */
import { type TransferBudgets, transferPolicy, MIN_PROGRESS_BYTES } from '../library/transfers/policy.ts';
import { HEADER_NAMES, inClass, isCloudRoute, urlOf } from '../rules/cloud-paths.ts';
import { type Deadline, deadline } from '../rules/deadline.ts';
import { Failure } from '../rules/failure.ts';
import { pool } from '../rules/queue.ts';
import { pause } from '../rules/waits.ts';
import { copyRequest, type Fetch, setHeaders } from './fetch.ts';
import { networkFailure } from './network-failure.ts';
import { WholeResponse } from './whole-response.ts';

interface LaneOptions {
  origin: string;
  fetch: Fetch;
  transferOptions?: Partial<TransferBudgets>;
}

const atOrigin = (request: Request, origin: string) => urlOf(request).origin === origin;
export const isBackgroundRead = (request: Request, origin: string): boolean =>
  atOrigin(request, origin) && inClass(request, 'backgroundRead');
export const isStatusRead = (request: Request, origin: string): boolean =>
  atOrigin(request, origin) && inClass(request, 'statusRead');

const REPEATABLE = new Set([
  'ERR_CONNECTION_CLOSED',
  'ERR_CONNECTION_RESET',
  'ERR_EMPTY_RESPONSE',
  'ERR_NETWORK_CHANGED',
  'ECONNRESET',
]);
const PAUSES_MS = [250, 750];

export function createCloudNetworkFetch(options: LaneOptions): Fetch {
  const lanes = createBackgroundReads(options);
  return async request => {
    const reads = request.method === 'GET' || request.method === 'HEAD';
    if (!reads || !atOrigin(request, options.origin)) return lanes(request);
    const fresh = isCloudRoute(urlOf(request).pathname)
      ? setHeaders(request, { 'Cache-Control': 'no-cache, no-store', Pragma: 'no-cache' })
      : request;
    const attempts = inClass(request, 'videoRead') ? PAUSES_MS.length : 0;
    for (let attempt = 0; ; attempt++) {
      request.signal.throwIfAborted();
      try {
        return await lanes(fresh);
      } catch (error) {
        if (attempt >= attempts || request.signal.aborted || !REPEATABLE.has(networkFailure(error).code)) throw error;
        await pause(PAUSES_MS[attempt] ?? 0, request.signal);
      }
    }
  };
}

/** The limit for checking an uploaded reference. The page waits longer, 20 s, so that it learns how far the check had come. */
const PROBE_MS = 15_000;

export function createBackgroundReads({ origin, fetch, limit, transferOptions }: LaneOptions & { limit?: number }): Fetch {
  const policy = transferPolicy({ ...transferOptions, ...(limit !== undefined && { backgroundConcurrency: limit }) });
  const lanes = { status: pool(policy.statusConcurrency), probe: pool(1), bulk: pool(policy.backgroundConcurrency) };

  /** The read keeps its place in the lane until the body has ended, failed or been cancelled. */
  const read = async (request: Request, lane: keyof typeof lanes, caller = request.signal, admitted?: () => () => void) => {
    const release = await lanes[lane].enter(caller);
    const ended = admitted?.();
    const bounds = deadline(caller, {
      ...(lane === 'bulk' ? { totalMs: policy.mediaTotalMs, renewBytes: MIN_PROGRESS_BYTES } : { totalMs: policy.statusMs }),
      total: () => new Failure('网络读取超时'),
      idleMs: policy.idleMs,
      idle: () => new Failure('网络读取长时间无响应', { code: 'MEDIA_IDLE_TIMEOUT' }),
    });
    const done = () => {
      bounds.close();
      ended?.();
      release();
    };
    try {
      const reply = await bounds.wait(() => fetch(copyRequest(request, { signal: bounds.signal })));
      // A reply that is complete already no longer uses a connection.
      if (!WholeResponse.contentOf(reply) && reply.body) return new Response(watched(reply.body, bounds, done), reply);
      done();
      return reply;
    } catch (error) {
      done();
      throw error;
    }
  };

  return async request => {
    if (!isBackgroundRead(request, origin)) return fetch(request);
    if (isStatusRead(request, origin)) return read(request, 'status');
    if (!inClass(request, 'referenceProbe')) return read(request, 'bulk');

    const late = new Failure('网络读取超时');
    const whole = deadline(request.signal, { totalMs: Math.min(PROBE_MS, policy.statusMs), total: () => late });
    let stage = 'queue';
    try {
      return await read(request, 'probe', whole.signal, () => {
        stage = 'response';
        return whole.close;
      });
    } catch (error) {
      whole.close();
      if (error !== late) throw error;
      return new Response(null, {
        status: 504,
        headers: { 'Cache-Control': 'no-store', [HEADER_NAMES.referenceReadStage]: stage },
      });
    }
  };
}

/** Passes on the bytes only as fast as the consumer reads. If the consumer stops reading, the idle limit ends the transfer. */
function watched(body: ReadableStream<Uint8Array>, bounds: Deadline, done: () => void): ReadableStream<Uint8Array> {
  const reader = body.getReader();
  let fail = (_reason: unknown) => {};
  const abort = () => fail(bounds.signal.reason);
  const finish = () => {
    bounds.signal.removeEventListener('abort', abort);
    done();
  };
  return new ReadableStream<Uint8Array>(
    {
      start(sink) {
        fail = reason => {
          finish();
          sink.error(reason);
          reader.cancel(reason).catch(() => {});
        };
        if (bounds.signal.aborted) abort();
        else bounds.signal.addEventListener('abort', abort, { once: true });
      },
      async pull(sink) {
        try {
          const part = await reader.read();
          if (bounds.signal.aborted) return;
          bounds.touch(part.value?.length);
          if (!part.done) return sink.enqueue(part.value);
          finish();
          sink.close();
        } catch (error) {
          if (!bounds.signal.aborted) fail(error);
        }
      },
      async cancel(reason) {
        finish();
        await reader.cancel(reason);
      },
    },
    { highWaterMark: 0 },
  );
}
