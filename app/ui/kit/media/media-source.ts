// Reads a whole video into memory within fixed limits. If the first attempt fails, a task's video may be read once more through
// the cloud's own proxy, because a direct source that has failed often keeps failing.
import { HEADER_NAMES, resourceOf } from '../../../rules/cloud-paths.ts';
import { deadline } from '../../../rules/deadline.ts';
import { Failure, type FailureFields } from '../../../rules/failure.ts';
import { contentRange } from '../../../rules/http-range.ts';
import { retryAfterMs } from '../../../rules/waits.ts';

const MIB = 1024 * 1024;
/** Larger videos aren't read into memory. The user can download them instead. */
export const MAX_SOURCE = 128 * MIB;
const TOTAL_MS = 180_000;
const IDLE_MS = 15_000;

interface MediaFields {
  /** Seconds until another try makes sense. */
  retryAfter?: number;
  /** The video as it was read, when only its conversion failed. */
  originalBlob?: Blob;
  /** Another attempt may succeed. */
  transient?: boolean;
}

export class MediaFailure extends Failure {
  declare retryAfter?: number;
  declare originalBlob?: Blob;
  declare transient?: boolean;

  constructor(message: string, fields: FailureFields & MediaFields = {}) {
    super(message, fields);
  }
}

export const closed = (): Error => new DOMException('预览已关闭', 'AbortError');

/** True for the address of a task's finished video. The cloud offers its proxy and a smoother version only for these. */
export const proxyReadable = (address: string): boolean => {
  const kind = resourceOf(new URL(address, location.href), location.origin)?.kind;
  return kind === 'userVideo' || kind === 'adminVideo';
};

const NEUTRAL_TYPES = new Set(['application/octet-stream', 'application/binary', 'application/mp4']);
const TRANSIENT_STATUSES = new Set([408, 502, 503, 504, 524]);
const tooLarge = () => new MediaFailure('视频较大，请使用原文件下载');

interface ReplyBody {
  error?: string | { message?: string; code?: string };
  message?: string;
  code?: string;
}

/** The error for a reply that isn't a video, with the server's own message if there is one. */
async function refusal(reply: Response, type: string): Promise<MediaFailure> {
  const { status } = reply;
  const body: ReplyBody | null = type === 'application/json' ? await reply.json().catch(() => null) : null;
  const inner = typeof body?.error === 'object' ? body.error : undefined;
  const said = (typeof body?.error === 'string' && body.error) || inner?.message || body?.message;
  const usual =
    status === 401 ? '登录已过期，请重新登录' : reply.ok ? '服务器没有返回视频文件' : `视频读取失败（HTTP ${status}）`;
  return new MediaFailure(said || usual, {
    status,
    code: body?.code ?? inner?.code,
    retryAfter: retryAfterMs(reply, { minMs: 1000, maxMs: 5000, missingMs: 2000 }) / 1000,
    transient: TRANSIENT_STATUSES.has(status),
  });
}

interface Attempt {
  signal: AbortSignal;
  proxied: boolean;
  onStatus?: (text: string) => void;
}

async function readOnce(address: string, { signal, proxied, onStatus }: Attempt): Promise<Blob> {
  const reading = '正在读取视频';
  onStatus?.(proxied ? '正在重新连接视频…' : `${reading}…`);
  const limit = deadline(signal, { idleMs: IDLE_MS, idle: () => new MediaFailure('视频读取超时，请重试', { transient: true }) });
  let reply: Response | undefined;
  let reader: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>> | undefined;
  try {
    const headers: HeadersInit = proxied ? { [HEADER_NAMES.mediaProxy]: '1' } : {};
    const request: RequestInit = { credentials: 'same-origin', cache: 'no-store', headers, signal: limit.signal };
    const got = await limit.wait(() => fetch(address, request));
    reply = got;
    const type = (got.headers.get('content-type') ?? '').split(';', 1)[0]?.trim().toLowerCase() ?? '';
    if (!got.ok || !(type.startsWith('video/') || NEUTRAL_TYPES.has(type))) throw await limit.wait(() => refusal(got, type));

    const declared = Number(got.headers.get('content-length') ?? 0);
    if (declared > MAX_SOURCE) throw tooLarge();
    if (got.status === 206) {
      const range = contentRange(got.headers.get('content-range'));
      const whole = range?.start === 0 && range.end + 1 === range.size && (!declared || declared === range.size);
      if (!whole) throw new MediaFailure('视频内容不完整，正在重新读取', { transient: true });
    }
    reader = got.body?.getReader();
    if (!reader) throw new MediaFailure('返回的视频文件为空，请重试', { transient: true });

    const body = reader;
    const pieces: Uint8Array<ArrayBuffer>[] = [];
    let received = 0;
    for (;;) {
      const { done, value } = await limit.wait(() => body.read());
      if (done) break;
      pieces.push(value);
      received += value.length;
      if (received > MAX_SOURCE) throw tooLarge();
      onStatus?.(declared ? `${reading} ${Math.min(100, Math.round((received / declared) * 100))}%…` : `${reading}…`);
    }
    if (!received || (declared && received !== declared))
      throw new MediaFailure('视频传输中断，未收到完整文件', { transient: true });
    return new Blob(pieces, { type: got.headers.get('content-type') ?? '' });
  } finally {
    limit.close();
    const ending = reader ? reader.cancel() : reply?.body?.locked ? undefined : reply?.body?.cancel();
    ending?.catch(() => undefined);
  }
}

export interface ReadOptions {
  /** Aborted when the caller cancels the read or the account's session ends. */
  signal: AbortSignal;
  onStatus?: (text: string) => void;
  /** Read through the proxy from the start. */
  preferProxy?: boolean;
}

export async function readVideo(address: string, { signal, onStatus, preferProxy = false }: ReadOptions): Promise<Blob> {
  const byProxy = proxyReadable(address);
  const attempts = byProxy && !preferProxy ? [false, true] : [byProxy];
  const whole = deadline(signal, { totalMs: TOTAL_MS });
  try {
    for (const [index, proxied] of attempts.entries()) {
      if (signal.aborted) throw closed();
      try {
        const video = await readOnce(address, { signal: whole.signal, proxied, onStatus });
        if (signal.aborted) throw closed();
        return video;
      } catch (error) {
        if (signal.aborted) throw closed();
        if (whole.signal.aborted) throw new MediaFailure('视频读取超时，请重试');
        // The engine reports a broken connection as a `TypeError`.
        const broken = error instanceof TypeError;
        const again = broken || (error instanceof MediaFailure && error.transient);
        if (again && index + 1 < attempts.length) continue;
        throw broken ? new MediaFailure('视频连接中断，请重试预览', { cause: error }) : error;
      }
    }
    throw closed();
  } finally {
    whole.close();
  }
}
