// Opens, measures and samples video files in the page.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { pause } from '../../../../rules/waits.ts';
import { check, guarded, isCancelled, type MediaJob, mediaEvent, type PreparedClip, releaseClip } from './job.ts';
import { type ClipReader, RozudovuEditReader } from './reader.ts';

/** In seconds. A smaller change of the position counts as none. */
export const EPSILON = 0.0001;
const LONGEST_SIDE = 960;
/** One frame rarely lasts longer. A frame that is further from the wanted position is probably still the old one. */
const LONGEST_FRAME_SECONDS = 0.2;
export const MAX_FRAME_CHECKS = 30;

export interface ClipMetadata {
  duration: number;
  width: number;
  height: number;
  /** `frameRate` and `bitrate` are known only if the container could be read. */
  frameRate?: number;
  bitrate?: number;
}

export interface FrameSample {
  /** Seconds from the start of the analysed part. */
  time: number;
  dataUrl: string;
}

const measured = new WeakMap<Blob, ClipMetadata>();

/** What `readClip` last found for this very file object. */
export const cachedMetadata = (file: Blob): ClipMetadata | undefined => measured.get(file);

export const isPositive = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value > 0;

export const hasFrame = (video: HTMLVideoElement): boolean => video.readyState >= video.HAVE_CURRENT_DATA;

/** Calls `use` with the frame that would be drawn now, or with null while there is none. */
export function withFrame<T>(video: HTMLVideoElement, use: (frame: VideoFrame | null) => T): T {
  let frame: VideoFrame | null = null;
  try {
    frame = new VideoFrame(video);
  } catch {}
  try {
    return use(frame);
  } finally {
    frame?.close();
  }
}

/** The position of a frame in the clip, in seconds. `currentTime` also advances between frames. */
export const timeOf = (frame: VideoFrame): number => frame.timestamp / 1_000_000;

export const frameTime = (video: HTMLVideoElement): number | null => withFrame(video, frame => frame && timeOf(frame));

/**
 * Whether the frame at the current position can be drawn. On a busy machine, a video may report a load or a seek as done although
 * the frame can't be drawn yet.
 */
export const showsPosition = (video: HTMLVideoElement): boolean =>
  Math.abs((frameTime(video) ?? Number.NaN) - video.currentTime) <= LONGEST_FRAME_SECONDS;

async function moveTo(video: HTMLVideoElement, time: number, job: MediaJob): Promise<void> {
  if (Math.abs(video.currentTime - time) < EPSILON && !video.seeking && hasFrame(video)) return;
  await mediaEvent(video, 'seeked', job, 20_000, '视频定位超时，请检查素材能否正常播放。', () => {
    video.currentTime = time;
  });
  if (!hasFrame(video)) await mediaEvent(video, 'loadeddata', job, 15_000, '定位后无法读取视频画面。');
}

export async function seek(video: HTMLVideoElement, time: number, job: MediaJob): Promise<void> {
  check(job);
  await moveTo(video, time, job);
  // The number of checks is limited, because a clip may show one frame for seconds.
  for (let looks = 0; looks < MAX_FRAME_CHECKS && !showsPosition(video) && !isCancelled(job); looks++) await pause(10);
  check(job);
}

/** Some recordings have no duration in their header. The browser finds it by seeking to the end. */
function findDuration(video: HTMLVideoElement, job: MediaJob): Promise<unknown> {
  const goToEnd = () => {
    video.currentTime = Number.MAX_SAFE_INTEGER;
  };
  const message = '无法确认素材时长，请先转换为带时长信息的视频。';
  return mediaEvent(video, ['durationchange', 'timeupdate', 'seeked'], job, 20_000, message, goToEnd, () =>
    isPositive(video.duration),
  );
}

/** Adds the likely cause: the file has changed since its import, or it is HEVC video, which many browsers can't decode. */
async function withLikelyCause(error: unknown, file: Blob, job: MediaJob): Promise<unknown> {
  const start = file.slice(0, 1).arrayBuffer();
  if (!(await start.then(Boolean, () => false)))
    return new Failure(`${messageOf(error)}（文件已被修改、移动或删除，请重新导入）`, { cause: error });
  const codec = await askContainer(file, job, 20_000, reader => reader.codec());
  if (codec !== 'hevc') return error;
  return new Failure(`${messageOf(error)}（格式为 HEVC，当前浏览器无法解码；请转换为 H.264 后重新导入）`, { cause: error });
}

/** Opens a clip at position 0. With `context` and `destination`, its sound goes only there. */
export async function prepareClip(
  file: Blob,
  job: MediaJob,
  context?: AudioContext,
  destination?: AudioNode,
): Promise<PreparedClip> {
  check(job);
  if (!file?.size) throw new Failure('素材文件为空或不可读取。');
  const name = ('name' in file && file.name) || '未命名素材';
  const video = document.createElement('video');
  const clip: PreparedClip = { video, url: URL.createObjectURL(file), source: null };
  job.clips.add(clip);
  video.preload = 'auto';
  video.playsInline = true;
  video.disablePictureInPicture = true;
  video.muted = !context;
  try {
    await mediaEvent(video, 'loadeddata', job, 30_000, `无法读取视频：${name}`, () => {
      video.src = clip.url;
    });
    if (!video.videoWidth || !video.videoHeight) throw new Failure(`素材没有可播放的视频画面：${name}`);
    if (!Number.isFinite(video.duration)) await findDuration(video, job);
    if (!isPositive(video.duration)) throw new Failure('素材时长无效，无法剪辑。');
    await seek(video, 0, job);
    if (context && destination) {
      clip.source = context.createMediaElementSource(video);
      clip.source.connect(destination);
    }
    return clip;
  } catch (error) {
    const hasPicture = video.videoWidth > 0;
    releaseClip(job, clip);
    check(job);
    throw hasPicture ? error : await withLikelyCause(error, file, job);
  }
}

/** Opens a reader that is closed when the job ends, at the latest. This holds even if the job ends during the opening. */
export async function openReader(file: Blob, job: MediaJob): Promise<ClipReader> {
  const reader = await RozudovuEditReader.create(file);
  if (job.controller.signal.aborted) reader.close();
  check(job);
  job.cleanups.add(reader.close);
  return reader;
}

/** Reads one thing from the container, or gives null if it can't be read. Fails only when the job is cancelled. */
export async function askContainer<T>(file: Blob, job: MediaJob, ms: number, ask: (reader: ClipReader) => Promise<T>) {
  const reader = await openReader(file, job);
  try {
    return await guarded(ask(reader), job, ms, '媒体读取超时');
  } catch {
    check(job);
    return null;
  } finally {
    job.cleanups.delete(reader.close);
    reader.close();
  }
}

export async function readClip(file: Blob, job: MediaJob): Promise<ClipMetadata> {
  const clip = await prepareClip(file, job);
  try {
    const { duration, videoWidth: width, videoHeight: height } = clip.video;
    const metadata = { duration, width, height, ...(await askContainer(file, job, 20_000, reader => reader.metadata())) };
    measured.set(file, metadata);
    return metadata;
  } finally {
    releaseClip(job, clip);
  }
}

/**
 * Returns the middles of equal parts: one part for each 2.5 s, at most 12. `sceneEdges` adds a time near each end, so that an
 * analysis can compare neighbouring parts of the video.
 */
export function sampleTimes(length: number, sceneEdges: boolean): number[] {
  const count = Math.min(12, Math.max(1, Math.ceil(length / 2.5)));
  const middles = Array.from({ length: count }, (_, index) => (length * (index + 0.5)) / count);
  const edge = Math.min(0.04, length / 4);
  return sceneEdges ? [edge, ...middles, length - edge] : middles;
}

function encodeWithin(canvas: HTMLCanvasElement, budget: number): string {
  for (const quality of [0.82, 0.6]) {
    const dataUrl = canvas.toDataURL('image/jpeg', quality);
    if (dataUrl.length <= budget) return dataUrl;
  }
  throw new Failure('采样帧过大，请转换素材后重试');
}

export async function analyzeFrames(
  file: Blob,
  start: number,
  end: number,
  job: MediaJob,
  { sceneEdges = false }: { sceneEdges?: boolean } = {},
): Promise<FrameSample[]> {
  const clip = await prepareClip(file, job);
  try {
    const { video } = clip;
    const from = Math.max(0, start || 0);
    const length = Math.min(video.duration, end) - from;
    if (!isPositive(length)) throw new Failure('抽帧时间范围无效。');
    const scale = Math.min(1, LONGEST_SIDE / Math.max(video.videoWidth, video.videoHeight));
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(video.videoWidth * scale));
    canvas.height = Math.max(1, Math.round(video.videoHeight * scale));
    const context = canvas.getContext('2d');
    if (!context) throw new Failure('无法创建抽帧画布。');
    // Characters per frame, so that all frames of one analysis fit into one request of 8 MB.
    const budget = sceneEdges ? 520_000 : 680_000;
    const frames: FrameSample[] = [];
    for (const time of sampleTimes(length, sceneEdges)) {
      await seek(video, Math.min(from + time, Math.max(0, video.duration - 0.001)), job);
      context.drawImage(video, 0, 0, canvas.width, canvas.height);
      frames.push({ time, dataUrl: encodeWithin(canvas, budget) });
    }
    return frames;
  } finally {
    releaseClip(job, clip);
  }
}
