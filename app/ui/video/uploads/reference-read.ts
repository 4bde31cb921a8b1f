// Reads reference files as the generation service will: by their public address. A probe checks that an address serves its file.
// A full read fetches a file that has to be uploaded again. Every failure says how far the read had come, because a slow read
// may only have waited for others in the main process.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { deadline } from '../../../rules/deadline.ts';
import { contentRange } from '../../../rules/http-range.ts';
import { shared } from '../../../rules/queue.ts';
import { capture, type Scope } from '../../kit/scope.ts';
import { signedInName } from '../account/state.ts';
import { factsOf, VideoFailure } from '../failure.ts';

const MIB = 1024 * 1024;
const ATTEMPTS = 2;
const PROBE_MS = 20_000;
const FULL_MS = 30_000;
/** What servers say when they don't know what a file is. */
const NEUTRAL_TYPES = new Set(['application/octet-stream', 'binary/octet-stream', 'application/ogg']);
const TEMPORARY = new Set([408, 429, 500, 502, 503, 504]);
const READ_TIMEOUT = 'reference_read_timeout';
const INCOMPLETE = 'reference_read_incomplete';

interface ReferenceFile {
  chunks: Uint8Array<ArrayBuffer>[];
  type: string;
}

export interface ReadOptions {
  full?: boolean;
  maxBytes?: number;
  /** "same-origin" sends the page's cookies, for files that only the account may read. */
  credentials?: 'omit' | 'same-origin';
}

/**
 * Returns an upload's public address as it is sent to the generation service, or null if `value` is no such address. Encoded
 * slashes become plain ones, because that service would read them as part of the file's name.
 */
export function uploadedAddress(value: unknown, part: 'image' | 'media'): string | null {
  if (typeof value !== 'string' || !URL.canParse(value)) return null;
  const url = withPlainSlashes(new URL(value));
  if (url.username || url.password) return null;
  return resourceOf(url, location.origin)?.kind === (part === 'image' ? 'uploadedImage' : 'uploadedMedia') ? url.href : null;
}

export function withPlainSlashes(url: URL): URL {
  if (/%2f/i.test(url.pathname)) url.pathname = url.pathname.replace(/%2f/gi, '/');
  return url;
}

export const isReadTimeout = (error: unknown): boolean =>
  factsOf(error).code === READ_TIMEOUT || (error instanceof Error && /^(?:Abort|Timeout)Error$/.test(error.name));

/** Shots that use the same asset probe it at the same time and share one request. A finished probe isn't used again. */
const joinProbe = shared<ReferenceFile | undefined>();

/** Reads the file and returns it. Without `full`, only probes the address and returns nothing. */
export function checkUploadedReferenceMedia(
  url: string,
  type: string,
  options: ReadOptions & { full: true },
): Promise<ReferenceFile>;
export function checkUploadedReferenceMedia(url: string, type: string, options?: ReadOptions): Promise<ReferenceFile | undefined>;
export function checkUploadedReferenceMedia(url: string, type: string, options: ReadOptions = {}) {
  const account = capture(signedInName);
  if (options.full) return attempts(url, type, options, account);
  const key = JSON.stringify([signedInName(), url, type, options.credentials ?? 'omit']);
  return joinProbe(key, () => attempts(url, type, options, account));
}

interface Progress {
  stage: string;
  bytes: number;
}

async function attempts(url: string, type: string, options: ReadOptions, account: Scope): Promise<ReferenceFile | undefined> {
  for (let attempt = 1; ; attempt++) {
    const progress: Progress = { stage: 'response', bytes: 0 };
    try {
      return await readOnce(url, type, options, account, attempt, progress);
    } catch (error) {
      if (attempt < ATTEMPTS && mayPass(error)) continue;
      throw Object.assign(error instanceof Error ? error : new VideoFailure('读取失败'), {
        referenceReadStage: progress.stage,
        referenceReadAttempts: attempt,
        referenceReadBytes: progress.bytes,
      });
    }
  }
}

const mayPass = (error: unknown) => {
  const { status, code } = factsOf(error);
  // The browser reports a network failure as a TypeError.
  return isReadTimeout(error) || error instanceof TypeError || code === INCOMPLETE || TEMPORARY.has(status ?? 0);
};

async function readOnce(
  url: string,
  type: string,
  { full = false, maxBytes = 300 * MIB, credentials = 'omit' }: ReadOptions,
  account: Scope,
  attempt: number,
  progress: Progress,
): Promise<ReferenceFile | undefined> {
  const limit = deadline(undefined, {
    totalMs: full ? FULL_MS : PROBE_MS,
    total: () => new VideoFailure('参考素材读取超时', { code: READ_TIMEOUT }),
  });
  let reader: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>> | undefined;
  let reply: Response | undefined;
  try {
    const range = full ? wholeRange(url, type, attempt) : 'bytes=0-1023';
    const init: RequestInit = { headers: range ? { Range: range } : {}, credentials, cache: 'no-store', signal: limit.signal };
    reply = await limit.wait(() => fetch(url, init));
    account.guard('登录账号已切换');
    if (!reply.ok) throw refused(reply, url, progress);
    const contentType = (reply.headers.get('Content-Type') ?? '').split(';')[0]?.trim().toLowerCase() ?? '';
    if (!contentType.startsWith(`${type}/`) && !NEUTRAL_TYPES.has(contentType)) {
      throw new VideoFailure('下载地址未返回有效的参考素材文件');
    }
    if (!reply.body) throw new VideoFailure('文件内容为空');
    progress.stage = 'body';
    const source = (reader = reply.body.getReader());
    const next = async () => {
      const part = await limit.wait(() => source.read());
      account.guard('登录账号已切换');
      return part;
    };
    if (!full) {
      if (!(await next()).value?.length) throw new VideoFailure('文件内容为空');
      return undefined;
    }
    const expected = expectedLength(reply);
    const tooLarge = () => new VideoFailure(`原始素材超过 ${Math.round(maxBytes / MIB)} MB 读取上限，请缩小文件后重试`);
    if (expected !== null && expected > maxBytes) throw tooLarge();
    const chunks: Uint8Array<ArrayBuffer>[] = [];
    for (let part = await next(); !part.done; part = await next()) {
      progress.bytes += part.value.length;
      if (progress.bytes > maxBytes) throw tooLarge();
      chunks.push(part.value);
    }
    if (!progress.bytes) throw new VideoFailure('文件内容为空');
    if (expected !== null && progress.bytes !== expected) throw new VideoFailure('参考素材传输不完整', { code: INCOMPLETE });
    return { chunks, type: contentType };
  } finally {
    limit.close();
    // If the body stayed open, other reads would have to wait longer in the main process.
    (reader ?? reply?.body)?.cancel().catch(() => {});
  }
}

/** The second full read of an uploaded image requests a range, because caches on the way treat such a request differently. */
function wholeRange(url: string, type: string, attempt: number): string | null {
  if (attempt < 2 || type !== 'image' || !url.startsWith(`${location.origin}/`)) return null;
  const path = url.slice(location.origin.length);
  return /^\/api\/uploaded-image\/uploads\/[0-9a-f-]+\.(?:png|jpg|gif|webp|avif)$/.test(path) ? 'bytes=0-' : null;
}

function refused(reply: Response, url: string, progress: Progress): VideoFailure {
  const { status } = reply;
  const stage = reply.headers.get('X-Reference-Read-Stage') ?? '';
  if (status === 504 && new URL(url).origin === location.origin && /^(?:queue|response|body)$/.test(stage)) {
    progress.stage = stage;
    return new VideoFailure('参考素材读取超时', { code: READ_TIMEOUT, status });
  }
  return new VideoFailure(`下载失败：HTTP ${status}`, { status });
}

function expectedLength(reply: Response): number | null {
  const header = reply.headers.get('Content-Encoding') ? null : reply.headers.get('Content-Length');
  const length = header && /^\d+$/.test(header.trim()) ? Number(header) : null;
  if (reply.status !== 206) return length;
  const range = contentRange(reply.headers.get('Content-Range'));
  if (range?.start !== 0 || range.end + 1 !== range.size || (length !== null && length !== range.size)) {
    throw new VideoFailure('参考素材返回了不完整的内容范围');
  }
  return range.size;
}
