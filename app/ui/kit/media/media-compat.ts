// Converts HEVC videos, which the page's own player can't play, to H.264 inside the page. Also makes posters of videos. `clear`
// ends all running work when the user signs out, so that no result reaches the next account.
import { pause } from '../../../rules/waits.ts';
import { convert, endSpareWorker, type MediaCompatKind } from './convert.ts';
import { draw, seek, withMedia } from './media.ts';
import { closed, MediaFailure, proxyReadable, type ReadOptions, readVideo } from './media-source.ts';
import { downloadAddress, offerDownload } from './save-file.ts';

const MIB = 1024 * 1024;
const CACHED_VIDEOS = { count: 3, bytes: 64 * MIB };
const CACHED_POSTERS = 40;
const PREVIEW_WAIT_MS = 65_000;
const LIMITS: Record<'video' | 'poster', number> = { video: 660_000, poster: 120_000 };

const signedOut = () => new MediaFailure('登录状态已改变');

interface PrepareOptions {
  onStatus?: (text: string) => void;
  signal?: AbortSignal;
  /** Read a task's video through the proxy from the first attempt. */
  preferProxy?: boolean;
  /** Ask for the version that plays more smoothly, if there is one. */
  preview?: boolean;
}

interface PosterOptions {
  /** Whether the caller still wants the poster. */
  isCurrent?: () => boolean;
  signal?: AbortSignal;
}

interface Job {
  kind: keyof typeof LIMITS & MediaCompatKind;
  bytes: ArrayBuffer;
  onStatus?: (text: string) => void;
  control: AbortController;
  resolve(result: Blob): void;
  reject(reason: unknown): void;
}

/** All that belongs to one signed-in session. A new one takes its place when the account signs out. */
const newSession = () => ({
  ended: new AbortController(),
  videos: new Map<string, Blob>(),
  posters: new Map<string, Blob>(),
  running: new Map<string, Promise<Blob>>(),
  waiting: [] as Job[],
  active: null as Job | null,
  lastPoster: Promise.resolve() as Promise<unknown>,
});
type Session = ReturnType<typeof newSession>;
let session = newSession();
let lastJob = 0;

const either = (a: AbortSignal, b?: AbortSignal) => (b ? AbortSignal.any([a, b]) : a);

/** The cache key of a video: its address without the parameters of a download. */
function keyFor(address: string): string {
  const url = URL.canParse(address, location.href) ? new URL(address, location.href) : null;
  if (url?.origin !== location.origin || !/^(?:https?|blob):$/.test(url.protocol)) throw new MediaFailure('视频地址无效');
  for (const name of ['download', 'inline', 'filename']) url.searchParams.delete(name);
  return url.href;
}

/** True when the bytes hold an HEVC track's sample entry. The letters "hvc1" alone, for example in a title, are not enough. */
export function hevc(bytes: Uint8Array): boolean {
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const names = new Set([0x68766331, 0x68657631]); // hvc1, hev1
  for (let at = bytes.indexOf(0x68, 4); at >= 0 && at + 82 < bytes.length; at = bytes.indexOf(0x68, at + 1)) {
    if (!names.has(data.getUint32(at))) continue;
    const start = at - 4;
    const size = data.getUint32(start);
    const fits = size >= 86 && start + size <= bytes.length;
    if (fits && data.getUint16(start + 32) && data.getUint16(start + 34)) return true;
  }
  return false;
}

/* ---------- Conversion: one job at a time, videos before posters ---------- */

function pump(of: Session): void {
  if (of.active) return;
  const job = of.waiting.shift();
  if (!job) return;
  of.active = job;
  job.onStatus?.(job.kind === 'poster' ? '正在读取视频封面…' : '正在兼容处理视频…');
  convert(
    { id: ++lastJob, kind: job.kind, bytes: job.bytes },
    { ms: LIMITS[job.kind], signal: job.control.signal, onStatus: job.onStatus, keep: true },
  )
    .then(job.resolve, job.reject)
    .finally(() => {
      of.active = null;
      pump(of);
    });
}

function convertIn(of: Session, job: Pick<Job, 'kind' | 'bytes' | 'onStatus'>, signal?: AbortSignal): Promise<Blob> {
  if (signal?.aborted) return Promise.reject(closed());
  const over = new AbortController();
  const run = new Promise<Blob>((resolve, reject) => {
    const mine: Job = { ...job, control: new AbortController(), resolve, reject };
    if (job.kind === 'video') of.waiting.unshift(mine);
    else of.waiting.push(mine);
    const cancel = (reason: Error) => {
      const at = of.waiting.indexOf(mine);
      if (at >= 0) of.waiting.splice(at, 1);
      mine.control.abort(reason);
      reject(reason);
    };
    signal?.addEventListener('abort', () => cancel(closed()), { signal: over.signal });
    of.ended.signal.addEventListener('abort', () => cancel(signedOut()), { signal: over.signal });
  });
  job.onStatus?.('正在准备视频…');
  pump(of);
  return run.finally(() => over.abort());
}

/* ---------- Videos ---------- */

/** Waits while the smoother version is being made. If that takes too long, reads the original video. */
async function readPreview(address: string, options: ReadOptions): Promise<Blob> {
  const until = performance.now() + PREVIEW_WAIT_MS;
  for (;;) {
    try {
      return await readVideo(address, options);
    } catch (error) {
      const making = error instanceof MediaFailure && error.status === 409 && error.code === 'video_result_pending';
      if (!making || options.signal.aborted) throw error;
      const left = until - performance.now();
      if (left <= 0) {
        options.onStatus?.('流畅预览暂未就绪，正在读取原视频…');
        const plain = new URL(address);
        plain.searchParams.delete('preview');
        return readVideo(plain.href, options);
      }
      options.onStatus?.('正在准备流畅预览…');
      await pause(Math.min(left, (error.retryAfter ?? 2) * 1000), options.signal).catch(() => {
        throw closed();
      });
    }
  }
}

function remember(of: Session, key: string, video: Blob): Blob {
  if (video.size > CACHED_VIDEOS.bytes) return video;
  of.videos.delete(key);
  of.videos.set(key, video);
  const size = () => [...of.videos.values()].reduce((sum, { size }) => sum + size, 0);
  for (const oldest of of.videos.keys()) {
    if (of.videos.size <= CACHED_VIDEOS.count && size() <= CACHED_VIDEOS.bytes) break;
    of.videos.delete(oldest);
  }
  return video;
}

async function prepareIn(of: Session, address: URL, key: string, options: PrepareOptions): Promise<Blob> {
  const { onStatus, signal, preferProxy } = options;
  const check = () => {
    if (signal?.aborted) throw closed();
    if (of.ended.signal.aborted) throw signedOut();
  };
  const read = address.searchParams.get('preview') === '1' && options.preview ? readPreview : readVideo;
  const video = await read(address.href, { signal: either(of.ended.signal, signal), onStatus, preferProxy });
  const bytes = await video.arrayBuffer();
  check();
  if (!hevc(new Uint8Array(bytes))) return remember(of, key, video);
  try {
    const playable = await convertIn(of, { kind: 'video', bytes, onStatus }, signal);
    check();
    return remember(of, key, playable);
  } catch (cause) {
    check();
    throw new MediaFailure('视频兼容处理失败，可点击下载获取原视频文件', {
      code: 'conversion_failed',
      originalBlob: video,
      cause,
    });
  }
}

/** Only calls without a signal share their work. With a signal, cancelling one call would also end another caller's preview. */
function shareWork(of: Session, name: string, signal: AbortSignal | undefined, work: () => Promise<Blob>): Promise<Blob> {
  if (signal) return work();
  const run = work().finally(() => of.running.get(name) === run && of.running.delete(name));
  of.running.set(name, run);
  return run;
}

/** The video as the page can play it: as it was read, or converted to H.264. */
export async function prepare(url: string, options: PrepareOptions = {}): Promise<Blob> {
  const { signal, onStatus } = options;
  if (signal?.aborted) throw closed();
  const of = session;
  keyFor(url);
  const address = new URL(url, location.href);
  const query = address.searchParams;
  const smoother =
    options.preview === true && proxyReadable(address.href) && query.get('download') !== '1' && query.get('inline') !== '0';
  if (smoother) query.set('preview', '1');
  const key = keyFor(address.href);
  const cached = of.videos.get(key);
  if (cached) return cached;
  const running = signal ? undefined : of.running.get(`video:${key}`);
  if (running) {
    onStatus?.('正在准备视频…');
    return running;
  }
  return shareWork(of, `video:${key}`, signal, () => prepareIn(of, address, key, { ...options, preview: smoother }));
}

/* ---------- Posters ---------- */

async function drawPoster(video: Blob, signal: AbortSignal, wanted: () => void): Promise<Blob> {
  const late = new MediaFailure('视频封面读取超时，请重试预览');
  const usual = new MediaFailure('视频封面读取失败，请重试预览');
  const draws = async (element: HTMLVideoElement) => {
    if (element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA)
      await seek(element, Number.isNaN(element.duration) ? 0 : Math.min(0.1, element.duration / 2));
    if (!element.videoWidth) throw usual;
    wanted();
    const image = await draw(element, { maxSide: 320, type: 'image/jpeg', quality: 0.72 });
    if (!image) throw new MediaFailure('视频封面读取失败');
    return image;
  };
  return withMedia(video, 'video', 10_000, draws, { signal, timeout: () => late }).catch(error => {
    wanted();
    throw error instanceof MediaFailure ? error : usual;
  });
}

async function posterIn(of: Session, url: string, key: string, options: PosterOptions): Promise<Blob> {
  const { signal } = options;
  const all = either(of.ended.signal, signal);
  const wanted = () => {
    if (all.aborted || options.isCurrent?.() === false) throw closed();
  };
  wanted();
  const video = of.videos.get(key) ?? (await readVideo(new URL(url, location.href).href, { signal: all }));
  const bytes = await video.arrayBuffer();
  wanted();
  const poster = hevc(new Uint8Array(bytes))
    ? await convertIn(of, { kind: 'poster', bytes }, signal)
    : await drawPoster(video, all, wanted);
  wanted();
  of.posters.set(key, poster);
  for (const oldest of of.posters.keys()) {
    if (of.posters.size <= CACHED_POSTERS) break;
    of.posters.delete(oldest);
  }
  return poster;
}

/** An early frame as a small JPEG. Posters are made one by one, so that they don't slow down the video that the user watches. */
export async function poster(url: string, options: PosterOptions = {}): Promise<Blob> {
  const { signal } = options;
  if (signal?.aborted || options.isCurrent?.() === false) throw closed();
  const of = session;
  const key = keyFor(url);
  const cached = of.posters.get(key) ?? (signal ? undefined : of.running.get(`poster:${key}`));
  if (cached) return cached;
  return shareWork(of, `poster:${key}`, signal, () => {
    const run = of.lastPoster.then(() => posterIn(of, url, key, options));
    of.lastPoster = run.catch(() => undefined);
    return run;
  });
}

/* ---------- The session's end ---------- */

/** Ends every read and conversion of the signed-in account, and drops its cached videos and posters. */
export function clear(): void {
  const old = session;
  session = newSession();
  old.ended.abort(closed());
  endSpareWorker();
}

/** Published by the video page. */
export const RozudovuMedia = Object.freeze({
  prepare,
  poster,
  save: (data: Blob, filename: string) => offerDownload(data, filename),
  nativeDownload: downloadAddress,
  hevc,
  clear,
});
