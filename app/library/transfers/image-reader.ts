/**
 * Reads a generated picture into an open file: the first range alone, the rest over four connections. Every range has to carry
 * the tag of the first, so that parts of two versions never meet in one file.
 */
import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import type { Fetch } from '../../road/fetch.ts';
import { deadline } from '../../rules/deadline.ts';
import { contentRange, strongTag } from '../../rules/http-range.ts';
import { objectOf } from '../../rules/records.ts';
import { SaveError } from '../../rules/save-failures.ts';
import { GrowingFile, localFailure, type ReadResult } from './growing-file.ts';
import { createImageDelivery, type ImageDelivery, LARGEST_IMAGE, RANGE_BYTES } from './image-delivery.ts';
import { pieces } from './pieces.ts';
import type { TransferBudgets } from './policy.ts';
import { idleFailure } from './staged-media.ts';

interface ImageReadOptions {
  fetch: Fetch;
  /** For signed addresses of the picture store. */
  directFetch?: Fetch;
  /** The request for the picture. Its signal cancels the read. */
  request: Request;
  /** The file to write to, open and empty. */
  handle: FileHandle;
  /**
   * A throw from here isn't retried: the retry loop calls it again before it decides anything.
   */
  assertActive: () => void;
  policy: Readonly<TransferBudgets>;
  /**
   * The total is 0 while the size is unknown, as with a compressed whole picture. The downloaded
   * count can fall when a read starts over.
   */
  onProgress?: (progress: { downloadedBytes: number; totalBytes: number }) => void;
}

const LANES = 4;
const TRIES_PER_RANGE = 3;
const SERIAL_RETRIES = 2;
const PARALLEL_RETRIES = 8;
/**
 * Caps the whole time of one range, so a server that keeps sending tiny chunks can't hold a range
 * open by avoiding silence.
 */
const RANGE_MS = 8000;

const changed = () => new SaveError('图片版本或下载范围已变化，请重试保存', { status: 502 });
const cutShort = () => new SaveError('图片下载未完成，请重试保存');
/**
 * The reply's status goes into the error, and isFinal takes that as a refusal, so such a reply
 * isn't tried again.
 */
const unavailable = ({ status }: Response) =>
  new SaveError(`原图片暂时无法下载（HTTP ${status}），请重试保存`, { status: status === 416 ? 502 : status });

/** The server sends the whole picture instead of a range. */
class RangesUnsupported extends Error {}

/** True if trying again can't help: the server refused, or the file can't be written. After a timeout it may help. */
const isFinal = (error: unknown): boolean => {
  const { status, code, localWrite } = objectOf(error);
  // A silent transfer has status 504 as well, so its code has to be checked to keep it open for
  // another try.
  return localWrite === true || (Boolean(status) && code !== 'MEDIA_IDLE_TIMEOUT');
};

/**
 * An error page or JSON message can come with a success status and would otherwise be stored as
 * the picture. A missing type is let through.
 */
const isText = ({ headers }: Response): boolean => /json|text\//i.test(headers.get('content-type') ?? '');

/** What the first range tells about the picture. */
interface Picture {
  /**
   * Empty until a range is accepted, and again for a picture sent whole. Without a tag a broken
   * read can't be resumed.
   */
  tag: string;
  total: number;
}

/**
 * Each turn of the loop reads one range in sequence. If the picture isn't complete after the
 * first, four lanes fetch the rest; if a lane finds that ranges don't work, the file is emptied
 * and the loop goes on one range at a time.
 */
export async function readImageResult(options: ImageReadOptions): Promise<ReadResult> {
  const { request, handle, policy, onProgress } = options;
  const { origin } = new URL(request.url);
  const deliver = createImageDelivery({ networkFetch: options.fetch, directFetch: options.directFetch, origin });
  const total = () => new DOMException('The picture took too long', 'TimeoutError');
  // One time limit spans all tries and both phases, so retries can't extend it.
  const overall = deadline(request.signal, { totalMs: policy.imageTotalMs, total });
  const file = new GrowingFile(handle, '图片文件写入中断');
  const idle = idleFailure('图片下载长时间无响应，请重试保存');
  let picture: Picture = { tag: '', total: 0 };
  // Shared by both phases. Failures of single ranges in the lanes use it up too: after two of
  // them, a failure that ends the parallel phase ends the read.
  let retries = 0;
  let parallel = true;

  const active = () => {
    options.assertActive();
    overall.signal.throwIfAborted();
  };
  const report = (downloadedBytes: number) => onProgress?.({ downloadedBytes, totalBytes: picture.total });
  const reset = async () => {
    await file.reset();
    picture = { tag: '', total: 0 };
  };
  const ask = (start: number, end: number, tag: string, signal: AbortSignal, route?: Parameters<ImageDelivery>[1]) => {
    const headers = new Headers(request.headers);
    headers.set('Range', `bytes=${start}-${end}`);
    // With If-Range the server sends the part only if the tag still matches, and otherwise the
    // whole current picture with status 200.
    if (tag) headers.set('If-Range', tag);
    return deliver(new Request(request, { headers, signal, redirect: 'manual' }), route);
  };

  /** Checks the headers of a partial reply, and keeps the picture's tag and size from them. */
  const acceptRange = ({ headers }: Response, start: number, end: number): number => {
    // The end may be lower than asked only because the picture ends there: for bytes 0 to 131071
    // of a picture of 1000 bytes, the reply must end at 999, and 1000 is returned. A content
    // encoding is refused because the decoded bytes would no longer match these positions.
    const range = contentRange(headers.get('content-range'));
    const tag = strongTag(headers.get('etag'));
    const declared = headers.get('content-length');
    const fits =
      !headers.has('content-encoding') &&
      tag !== '' &&
      range !== null &&
      range.size <= LARGEST_IMAGE &&
      range.start === start &&
      range.end === Math.min(end, range.size - 1) &&
      (declared === null || Number(declared) === range.end + 1 - range.start) &&
      (!picture.tag || picture.tag === tag) &&
      (!picture.total || picture.total === range.size);
    if (!fits) throw changed();
    // Once tag and size are known, this stores the same values again, so the lanes can share it.
    picture = { tag, total: range.size };
    return range.end + 1;
  };

  /** Reads the next range, or the whole picture if the server sends no ranges. True if the picture is then complete. */
  const readNext = async (): Promise<boolean> => {
    const slow = new AbortController();
    const tooSlow = () => slow.abort(new SaveError('图片分段读取超时，请重试保存'));
    const timer = setTimeout(tooSlow, Math.min(RANGE_MS, policy.idleMs));
    const limit = deadline(AbortSignal.any([overall.signal, slow.signal]), { idleMs: policy.idleMs, idle });
    let reply: Response | undefined;
    try {
      // A retry goes on after the bytes already stored. With 1000 stored and ranges of 131072
      // bytes, it asks for 1000 to 132071.
      const start = file.size;
      const end = Math.min(start + RANGE_BYTES, picture.total || Number.POSITIVE_INFINITY) - 1;
      reply = await limit.wait(() => ask(start, end, picture.tag, limit.signal));
      const { ok, body, status, headers } = reply;
      if (!ok || !body) throw unavailable(reply);
      if (isText(reply) || (status !== 200 && status !== 206)) throw changed();
      const whole = status === 200;
      let until: number;
      if (whole) {
        // A whole picture may take longer than one range is allowed. The limits for silence and
        // for the entire read still hold.
        clearTimeout(timer);
        // The reply starts at byte 0, so appending it to earlier ranges would corrupt the file.
        if (file.size) await reset();
        const declared = Number(headers.get('content-length')) || 0;
        if (declared > LARGEST_IMAGE) throw changed();
        // The length of an encoded reply counts bytes before decoding, while the chunks arrive
        // decoded, so it can't be used as the expected size.
        picture = { tag: '', total: headers.has('content-encoding') ? 0 : declared };
        until = picture.total || LARGEST_IMAGE;
      } else until = acceptRange(reply, start, end);

      for await (const chunk of pieces(body, limit)) {
        active();
        if (file.size + chunk.length > until) throw changed();
        await file.append(chunk);
        report(file.size);
      }
      const expected = whole ? picture.total : until;
      // If a whole picture has no usable length, the end of the stream counts as its end, but an
      // empty file is still an error.
      if (!file.size || (expected && file.size < expected)) throw cutShort();
      return whole || file.size === picture.total;
    } finally {
      clearTimeout(timer);
      limit.close();
      // A body that was never read has to be cancelled here. Once pieces has taken its reader, the
      // body stays locked and pieces cancels it.
      if (!reply?.body?.locked) reply?.body?.cancel().catch(() => {});
    }
  };

  // Collects one range in memory and writes nothing, so a failed try leaves no partial bytes in
  // the file.
  const readAhead = async (start: number, end: number, signal: AbortSignal, alternate: boolean): Promise<Uint8Array> => {
    const totalMs = Math.min(policy.imageTotalMs, policy.idleMs, RANGE_MS);
    // The total limit raises the same error as silence, which keeps a slow range open for another
    // try.
    const limit = deadline(signal, { idleMs: policy.idleMs, totalMs, idle, total: idle });
    let reply: Response | undefined;
    try {
      reply = await limit.wait(() => ask(start, end, picture.tag, limit.signal, { alternate }));
      const { body, status } = reply;
      if (status === 200) throw new RangesUnsupported();
      if (status !== 206 || !body) throw unavailable(reply);
      if (isText(reply) || acceptRange(reply, start, end) !== end + 1) throw changed();
      const part = new Uint8Array(end + 1 - start);
      let filled = 0;
      for await (const chunk of pieces(body, limit)) {
        if (filled + chunk.length > part.length) throw changed();
        part.set(chunk, filled);
        filled += chunk.length;
      }
      if (filled < part.length) throw cutShort();
      return part;
    } finally {
      limit.close();
      if (!reply?.body?.locked) reply?.body?.cancel().catch(() => {});
    }
  };

  /** Hashes the finished file from the disk: its parts arrived in any order, so they couldn't be hashed before. */
  const hashWhole = async (): Promise<string> => {
    const hash = createHash('sha256');
    const piece = Buffer.allocUnsafe(RANGE_BYTES);
    for (let at = 0; at < picture.total; ) {
      active();
      const length = Math.min(piece.length, picture.total - at);
      const { bytesRead } = await handle.read(piece, 0, length, at).catch(localFailure);
      // Nothing read before the expected end means that the file is shorter than the picture.
      if (!bytesRead) throw changed();
      hash.update(piece.subarray(0, bytesRead));
      at += bytesRead;
    }
    const contentHash = hash.digest('hex');
    // Only a tag in the form of a quoted SHA-256 hash can be compared with the content. Other
    // strong tags merely tie the ranges together.
    if (/^"[0-9a-f]{64}"$/.test(picture.tag) && picture.tag !== `"${contentHash}"`) throw changed();
    return contentHash;
  };

  const finishParallel = async (): Promise<ReadResult> => {
    const stop = new AbortController();
    const signal = AbortSignal.any([overall.signal, stop.signal]);
    let cursor = file.size;
    let written = file.size;
    const readRange = async (start: number, end: number): Promise<Uint8Array> => {
      for (let n = 1; ; n++) {
        active();
        try {
          // The third and last try asks for the alternate route.
          return await readAhead(start, end, signal, n === TRIES_PER_RANGE);
        } catch (error) {
          // Once another lane has failed or the read was cancelled, this error is a consequence
          // and mustn't use up a retry.
          signal.throwIfAborted();
          const last = error instanceof RangesUnsupported || isFinal(error) || n === TRIES_PER_RANGE;
          if (last || retries++ >= PARALLEL_RETRIES) throw error;
        }
      }
    };
    const work = async () => {
      while (cursor < picture.total) {
        const start = cursor;
        const end = Math.min(start + RANGE_BYTES, picture.total) - 1;
        // The lane claims its range before its first await, so no other lane can take the same
        // one. For 655361 bytes with 131072 stored, the claims start at 131072, 262144, 393216,
        // 524288 and 655360.
        cursor = end + 1;
        const part = await readRange(start, end);
        active();
        await file.writeAt(part, start);
        written += part.length;
        report(written);
      }
    };
    let failure: { error: unknown } | undefined;
    const fail = (error: unknown) => {
      // The first failure is kept, since the abort that follows makes the other lanes fail too.
      failure ??= { error };
      stop.abort();
    };
    // Each lane catches its own error, so this waits until all have stopped. Otherwise a lane
    // could still write while the file is being reset for another attempt.
    await Promise.all(Array.from({ length: LANES }, () => work().catch(fail)));
    if (failure) throw failure.error;
    await file.settle();
    return { size: picture.total, head: file.head, contentHash: await hashWhole() };
  };

  try {
    for (;;) {
      active();
      try {
        // The await matters here and in the next line: without it a rejection would skip the catch
        // below.
        if (await readNext()) return await file.result();
        if (parallel) return await finishParallel();
      } catch (error) {
        active();
        if (error instanceof RangesUnsupported) {
          parallel = false;
          await reset();
          continue;
        }
        if (isFinal(error) || retries++ >= SERIAL_RETRIES) throw error;
        deliver.retryRoute();
        // Without a tag nothing proves that a later range belongs to the bytes already stored, so
        // the next try begins at 0.
        if (!picture.tag) await reset();
      }
    }
  } finally {
    overall.close();
  }
}
