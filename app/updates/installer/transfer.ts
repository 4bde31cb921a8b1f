/** Shared by full downloads and deltas: where the bytes come from, how fast, and when they wait for other transfers. */
import { stat, statfs } from 'node:fs/promises';
import type { Fetch } from '../../road/fetch.ts';
import type { Deadline } from '../../rules/deadline.ts';
import { pause } from '../../rules/waits.ts';
import { packageUrl, redirectUrl, type VerifiedRelease } from './app-release.ts';
import type { UpdateCache } from './update-cache.ts';
import { updateError } from './update-error.ts';

const BUSY_POLL_MS = 1000;
/** The longest pause of a slowed transfer. After a longer one, the server might think that the connection is broken. */
const LONGEST_REST_MS = 10_000;
const REDIRECT_VALID_MS = 60_000;
/** Disk space that stays free for other programs. */
const SPARE_BYTES = 64 * 1024 * 1024;

export type UpdateStatus = 'idle' | 'disabled' | 'checking' | 'downloading' | 'verifying' | 'ready' | 'restarting' | 'failed';

export interface TransferProgress {
  status: UpdateStatus;
  downloadMethod: 'full' | 'delta';
  /** Bytes of the new installer that are already on this computer, from any source. */
  downloadedBytes: number;
  /** What a delta takes from the network, and what it copies from the last installer. All 0 for a full download. */
  transferredBytes: number;
  transferTotalBytes: number;
  reusedBytes: number;
}

export interface Transfer {
  cache: UpdateCache;
  origin: string;
  fetcher: Fetch;
  verificationKey: string;
  release: VerifiedRelease;
  /** The release of the running version, when its installer is still in the cache. */
  base: VerifiedRelease | null;
  signal: AbortSignal;
  /** True while the media library transfers files. The download of an update waits for them. */
  isBusy(): boolean;
  /** Bytes in a second on average; 0 for no limit. */
  maxRate: number;
  idleMs: number;
  progress: TransferProgress;
}

export async function waitWhileBusy({ isBusy, signal }: Pick<Transfer, 'isBusy' | 'signal'>): Promise<void> {
  signal.throwIfAborted();
  while (isBusy()) await pause(BUSY_POLL_MS, signal);
}

/** Tells whether the disk has room for this many more bytes, and for the copy of this program that will install them. */
export async function hasRoomFor(bytes: number, { cache }: Pick<Transfer, 'cache'>): Promise<boolean> {
  const [{ bavail, bsize }, program] = await Promise.all([statfs(cache.directory), stat(process.execPath)]);
  return bavail * bsize >= bytes + program.size + SPARE_BYTES;
}

/** Where the last redirect led. All ranges of a delta share it, because the service counts each redirect as a full download. */
export interface SharedRedirect {
  target?: URL;
  expires: number;
}

const REDIRECTS = new Set([301, 302, 303, 307, 308]);

/** Asks for the bytes of an installer from `offset` on, up to `last` or to the end. At most one redirect is followed. */
export async function packageResponse(
  { release, origin, fetcher }: Transfer,
  o: { offset: number; last?: number; signal: AbortSignal; redirect?: SharedRedirect },
): Promise<Response> {
  const address = packageUrl(release, origin);
  const headers = new Headers({ 'Accept-Encoding': 'identity' });
  if (o.offset > 0 || o.last !== undefined) headers.set('Range', `bytes=${o.offset}-${o.last ?? ''}`);
  const ask = async (url: URL) => {
    const reply = await fetcher(new Request(url, { headers, signal: o.signal }));
    if (REDIRECTS.has(reply.status)) await reply.body?.cancel().catch(() => {});
    return reply;
  };
  const { redirect } = o;
  const known = redirect?.target && redirect.expires > Date.now() ? redirect.target : undefined;
  let reply = await ask(known ? redirectUrl(known.href, address) : address);
  if (REDIRECTS.has(reply.status) && !known) {
    const target = redirectUrl(reply.headers.get('location') ?? '', address);
    if (redirect) Object.assign(redirect, { target, expires: Date.now() + REDIRECT_VALID_MS });
    reply = await ask(target);
  }
  if (REDIRECTS.has(reply.status)) throw updateError('更新下载跳转过多');
  return reply;
}

/** Compressed replies are refused, because the length and the hash of the uncompressed bytes are signed. */
export const isCompressed = ({ headers }: Response) => (headers.get('content-encoding') ?? 'identity') !== 'identity';
/** Returns true if the reply announces a length other than `bytes`. */
export const hasOtherLength = ({ headers }: Response, bytes: number) =>
  headers.has('content-length') && headers.get('content-length') !== String(bytes);

/** Slows a transfer down to its `maxRate` on average. */
export class RateLimiter {
  private readonly began = performance.now();
  private received = 0;

  constructor(private readonly transfer: Pick<Transfer, 'maxRate' | 'signal'>) {}

  /** Counts the bytes that have just arrived, and pauses if the transfer is ahead of its rate. */
  async slowDown(bytes: number, limit: Deadline): Promise<void> {
    const { maxRate, signal } = this.transfer;
    this.received += bytes;
    if (maxRate <= 0) return;
    const ahead = (this.received / maxRate) * 1000 - (performance.now() - this.began);
    if (ahead <= 0) return;
    limit.rest();
    await pause(Math.min(ahead, LONGEST_REST_MS), signal);
  }
}

export async function* piecesOf(body: ReadableStream<Uint8Array>, limit: Deadline): AsyncGenerator<Uint8Array> {
  const reader = body.getReader();
  try {
    for (;;) {
      const { done, value } = await limit.wait(() => reader.read());
      if (done) return;
      yield value;
    }
  } finally {
    reader.cancel().catch(() => {});
    reader.releaseLock();
  }
}
