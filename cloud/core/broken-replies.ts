/** Breaks, holds and slows down replies when a scenario (a planned fault) asks for it. */
import { WholeResponse } from '../../app/road/whole-response.ts';
import type { LogEntry } from './log.ts';
import type { Armed, ScenarioName } from './scenarios.ts';

/**
 * Caps how far the schedule in `next` may lag behind the present. After a long pause by the
 * reader, only 20 ms are made up for, not the whole pause.
 */
const CATCH_UP_MS = 20;

type Take = (name: ScenarioName) => Armed | undefined;

/** The error that a real client gets when the connection breaks. */
export const connectionError = (code = 'ECONNRESET') =>
  Object.assign(new TypeError('fetch failed'), { cause: Object.assign(new Error(`read ${code}`), { code }) });

/**
 * An already aborted signal doesn't fire `abort` again, so that case has to be checked first or
 * the promise would never settle.
 */
const aborted = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => {
    if (signal.aborted) reject(signal.reason);
    else signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });

/** Rejects as soon as the caller aborts the request. The work itself continues. */
export const unlessAborted = <T>(signal: AbortSignal, work: Promise<T>): Promise<T> => Promise.race([work, aborted(signal)]);

/**
 * Planned faults are taken in the order in which a reply meets them: held, dropped, then changed
 * in its body. Each `take` uses up a turn, so a reply that is dropped or has no body leaves the
 * body scenarios armed.
 */
export async function sendReply(
  reply: Response,
  request: Request,
  entry: LogEntry,
  take: Take,
  end: () => void,
): Promise<Response> {
  const held = take('hold');
  if (held) {
    const { ms } = held.options;
    // Without a numeric `ms`, only `release` or an abort ends the wait.
    const waited = typeof ms === 'number' ? new Promise(done => setTimeout(done, ms)) : new Promise(() => {});
    await unlessAborted(request.signal, Promise.race([held.released, waited]));
  }
  if (take('drop-after')) {
    entry.broken = 'scenario';
    await reply.body?.cancel();
    throw connectionError();
  }
  entry.status = reply.status;
  const whole = WholeResponse.contentOf(reply);
  if (request.method === 'HEAD' || !(whole || reply.body)) {
    await reply.body?.cancel();
    end();
    return new Response(null, { status: reply.status, headers: reply.headers });
  }
  const size = Number(reply.headers.get('content-length')) || 0;
  const cut = take('cut-body');
  const slow = take('slow-body');
  const silent = take('silent-body');
  if (whole && !cut && !slow && !silent) {
    entry.bytesSent = whole.length;
    end();
    return reply;
  }
  // By default the cut falls at half the declared size: 1001 bytes give 500. Without a
  // `content-length` it is 0, so the stream breaks before its first byte.
  const last = cut ? Number(cut.options.at ?? Math.floor(size / 2)) : Number.POSITIVE_INFINITY;
  const rate = slow ? Number(slow.options.rate ?? 1000) : 0;
  const source = reply.body!.getReader();
  let rest: Uint8Array | undefined;
  let dueAt = performance.now();

  const next = async (): Promise<Uint8Array | undefined> => {
    if (silent) await new Promise(() => {});
    if (!rest?.length) {
      const { done, value } = await source.read();
      if (done) return undefined;
      rest = value;
    }
    // A piece is a tenth of a second's bytes: a rate of 1000 gives 100 bytes every 100 ms. The
    // minimum of 1 keeps very low rates moving.
    const piece = rest!.subarray(0, rate ? Math.max(1, Math.round(rate / 10)) : undefined);
    rest = rest!.subarray(piece.length);
    if (!rate) return piece;
    // Timers are too coarse for a fast connection. When one fires late, the next pieces are sent sooner to make up for it.
    dueAt = Math.max(dueAt, performance.now() - CATCH_UP_MS) + (piece.length / rate) * 1000;
    const early = dueAt - performance.now();
    if (early > 0) await new Promise(done => setTimeout(done, early));
    return piece;
  };

  let ended = false;
  // Only the first ending counts, so `end` runs once and a later abort can't change `broken`.
  const finish = (by?: 'client' | 'scenario') => {
    if (ended) return;
    ended = true;
    if (by) entry.broken = by;
    request.signal.removeEventListener('abort', leave);
    end();
    if (by) source.cancel().catch(() => {});
  };
  let fail: (error: unknown) => void = () => {};
  const leave = () => {
    finish('client');
    fail(request.signal.reason);
  };
  request.signal.addEventListener('abort', leave);

  // Without a buffer (`highWaterMark: 0`), a piece is only prepared when the client reads it.
  const body = new ReadableStream<Uint8Array>(
    {
      start(controller) {
        fail = error => controller.error(error);
      },
      async pull(controller) {
        const piece = await next();
        // The client may have left while `next` was waiting; the stream then accepts no more data.
        if (ended) return;
        if (!piece) {
          finish();
          return controller.close();
        }
        // Without a cut, `room` is infinite and never equals a piece's length. With a cut at 500
        // and 450 bytes sent, a piece of 100 is trimmed to 50, and the connection then breaks.
        const room = last - entry.bytesSent;
        const part = piece.length < room ? piece : piece.subarray(0, room);
        entry.bytesSent += part.length;
        if (part.length) controller.enqueue(part);
        if (part.length === room) {
          finish('scenario');
          fail(connectionError());
        }
      },
      cancel: () => finish('client'),
    },
    { highWaterMark: 0 },
  );
  return new Response(body, { status: reply.status, headers: reply.headers });
}
