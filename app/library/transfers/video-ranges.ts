/**
 * Reads the rest of a video in small blocks over two connections. This is faster where each connection is slow, and little is
 * lost when one breaks. All blocks must belong to the same video.
 */
import { replyJson } from '../../road/whole-response.ts';
import type { Fetch } from '../../road/fetch.ts';
import { HEADER_NAMES } from '../../rules/cloud-paths.ts';
import { deadline } from '../../rules/deadline.ts';
import { contentRange } from '../../rules/http-range.ts';
import { objectOf } from '../../rules/records.ts';
import { SaveError, videoTaskResponseError } from '../../rules/save-failures.ts';
import { pieces } from './pieces.ts';

interface VideoRangesOptions {
  fetch: Fetch;
  request: Request;
  /** Where the rest begins. */
  offset: number;
  total: number;
  /** The video's strong ETag. */
  validator: string;
  timeoutMs?: number;
}

const BLOCK_BYTES = 131_072;
const LANES = 2;
const TRIES = 3;

/** A strong ETag: if it is the same, every byte is the same. Unlike `strongTag`, this also accepts the empty tag `""`. */
export const STRONG_QUOTED = /^"[\x21\x23-\x7e\x80-\xff]*"$/;

export const isMp4 = (headers: Headers): boolean => /^video\/mp4\s*(?:;|$)/i.test(headers.get('content-type') ?? '');

/** The JSON of a refusal; undefined if it has none. */
export const errorDetail = async (reply: Response): Promise<unknown> =>
  reply.headers.get('content-type')?.includes('json') ? replyJson(reply) : undefined;

/** Thrown if a reply doesn't fit the part of the video that was read before. The whole video is then read again. */
const changed = () =>
  Object.assign(new SaveError('视频版本或续传范围已变化，重新读取', { saveReason: 'incomplete' }), { changed: true });

export async function* readVideoRanges(options: VideoRangesOptions): AsyncGenerator<Uint8Array, void, undefined> {
  const { fetch, request, offset, total, validator, timeoutMs = 30_000 } = options;
  const stop = new AbortController();
  const all = AbortSignal.any([request.signal, stop.signal]);

  const readOnce = async (start: number, end: number, signal: AbortSignal): Promise<Uint8Array> => {
    const idle = () => new SaveError('视频分段读取超时', { code: 'VIDEO_IDLE_TIMEOUT' });
    const limit = deadline(signal, { idleMs: timeoutMs, idle });
    const headers = new Headers(request.headers);
    headers.set('Range', `bytes=${start}-${end}`);
    headers.set('If-Range', validator);
    headers.set(HEADER_NAMES.mediaProxy, '1');
    let reply: Response | undefined;
    try {
      reply = await limit.wait(() => fetch(new Request(request, { headers, signal: limit.signal })));
      const answer = reply;
      if (answer.status === 416) throw changed();
      if (!answer.ok || !answer.body) throw videoTaskResponseError(answer, await limit.wait(() => errorDetail(answer)));
      const range = contentRange(answer.headers.get('content-range'));
      const length = end + 1 - start;
      const declared = answer.headers.get('content-length');
      const fits =
        answer.status === 206 &&
        range?.start === start &&
        range.end === end &&
        range.size === total &&
        answer.headers.get('etag') === validator &&
        !answer.headers.has('content-encoding') &&
        isMp4(answer.headers) &&
        (declared === null || Number(declared) === length);
      if (!fits) throw changed();

      const block = new Uint8Array(length);
      let filled = 0;
      for await (const chunk of pieces(answer.body, limit)) {
        if (filled + chunk.length > length) throw changed();
        block.set(chunk, filled);
        filled += chunk.length;
      }
      if (filled < length) throw new SaveError('视频分段连接提前结束', { saveReason: 'incomplete' });
      return block;
    } finally {
      limit.close();
      if (!reply?.body?.locked) reply?.body?.cancel().catch(() => {});
    }
  };

  const readBlock = async (start: number): Promise<Uint8Array> => {
    const limit = deadline(all, { totalMs: TRIES * timeoutMs });
    try {
      for (let n = 1; ; n++) {
        try {
          return await readOnce(start, Math.min(start + BLOCK_BYTES, total) - 1, limit.signal);
        } catch (error) {
          const { status, changed } = objectOf(error);
          if (n === TRIES || status || changed || limit.signal.aborted) throw error;
        }
      }
    } finally {
      limit.close();
    }
  };

  // At most `LANES` blocks are read ahead into memory.
  const ahead: Promise<Uint8Array>[] = [];
  let next = offset;
  const begin = () => {
    if (next >= total) return;
    const block = readBlock(next);
    block.catch(() => {}); // thrown when the block is awaited
    ahead.push(block);
    next += BLOCK_BYTES;
  };
  try {
    for (let lane = 0; lane < LANES; lane++) begin();
    for (let block = ahead.shift(); block; block = ahead.shift()) {
      const bytes = await block;
      begin();
      yield bytes;
    }
  } finally {
    stop.abort();
    await Promise.allSettled(ahead);
  }
}
