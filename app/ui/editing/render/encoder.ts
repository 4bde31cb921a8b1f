// Finds a recorder format that can really encode the project's picture, by making short test recordings. Size, frame rate and bit
// rate are never lowered to make a format work.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { pause } from '../../../rules/waits.ts';
import { prepareClip } from '../../kit/media/clips/clip.ts';
import {
  check,
  childJob,
  dispose,
  type EncodingProfile,
  fail,
  guarded,
  type MediaJob,
  mediaEvent,
  type OnStatus,
} from '../../kit/media/clips/job.ts';
import type { EditingSettings } from '../plan/settings.ts';
import type { OutputGeometry } from './geometry.ts';

const AUDIO_BITRATE = 192_000;
const MP4_CODECS = ['avc1.640034', 'avc1', 'avc1.4D0034'];
const PROBE_MS = 5000;

/** Thrown when the encoder itself has failed, so another format may still work. */
export class EncoderFailure extends Failure {}

export const encodingFailure = (cause: unknown): EncoderFailure =>
  new EncoderFailure(messageOf(cause, '视频编码器无法启动。'), { cause });

export interface Capture {
  context: CanvasRenderingContext2D;
  stream: MediaStream;
  geometry: OutputGeometry;
}

/** The formats in order of preference. If the recorder can't make an MP4, a WebM is recorded and converted. */
export function recorderCandidates({ format, mute }: EditingSettings): string[] {
  const mp4 = format === 'mp4' ? MP4_CODECS.map(codec => `video/mp4;codecs=${codec}${mute ? '' : ',mp4a.40.2'}`) : [];
  const webm = ['vp9', 'vp8'].map(codec => `video/webm;codecs=${codec}${mute ? '' : ',opus'}`);
  return [...mp4, ...webm, 'video/webm'].filter(type => MediaRecorder.isTypeSupported(type));
}

const rounded = (value: number, decimals: number) => Number(value.toFixed(decimals));

export function encoderMessage({ width, height, frameRate, videoBitrate }: OutputGeometry, { mute }: EditingSettings): string {
  const picture = `${width} × ${height}、${rounded(frameRate, 2)} 帧/秒、约 ${rounded(videoBitrate / 1_000_000, 1)} Mbps`;
  return `当前浏览器的编码器无法导出 ${picture} 的${mute ? '静音' : '带声音'}视频。已尝试兼容编码，未降低分辨率、帧率或目标码率。请关闭占用显卡的视频任务后重试，或换用桌面版 Chrome / Edge；仍不支持时需使用本地剪辑软件导出。`;
}

/** Opens the job's recorder. `take` gets the encoded data. An error of the recorder ends the job. */
export function openRecorder(
  { stream, geometry }: Capture,
  mimeType: string,
  job: MediaJob,
  take: (data: Blob) => void,
): MediaRecorder {
  try {
    const recorder = new MediaRecorder(stream, {
      mimeType,
      videoBitsPerSecond: geometry.videoBitrate,
      audioBitsPerSecond: AUDIO_BITRATE,
    });
    recorder.ondataavailable = ({ data }) => data.size && take(data);
    recorder.onerror = event => fail(job, encodingFailure(event.error));
    job.recorder = recorder;
    return recorder;
  } catch (error) {
    throw encodingFailure(error);
  }
}

/** Runs `step` immediately and on every display frame until the signal fires. A failing step ends the job. */
export function everyFrame(job: MediaJob, until: AbortSignal, step: () => void): void {
  function next(): void {
    if (until.aborted) return;
    try {
      step();
      requestAnimationFrame(next);
    } catch (error) {
      fail(job, error);
    }
  }
  next();
}

/** Fails unless about 0.2 s can be recorded and then decoded at the project's size. */
async function probeRecorder(capture: Capture, mime: string, parent: MediaJob): Promise<void> {
  const job = childJob(parent, 'encoder-probe');
  const { context, geometry } = capture;
  try {
    const chunks: Blob[] = [];
    const recorder = openRecorder(capture, mime, job, data => chunks.push(data));
    let frame = 0;
    everyFrame(job, job.controller.signal, () => {
      // An encoder gets a frame only when the picture has changed.
      context.fillStyle = frame++ % 2 ? '#203040' : '#101820';
      context.fillRect(0, 0, geometry.width, geometry.height);
    });
    await mediaEvent(recorder, 'start', job, PROBE_MS, '编码器启动检查超时。', () => recorder.start(100));
    await guarded(pause(180), job, PROBE_MS, '编码检查超时。');
    const hasBytes = ({ data }: BlobEvent) => data.size > 0;
    await mediaEvent(
      recorder,
      'dataavailable',
      job,
      PROBE_MS,
      '编码器没有输出有效数据。',
      () => recorder.requestData(),
      hasBytes,
    );
    await mediaEvent(recorder, 'stop', job, PROBE_MS, '编码器检查未能结束。', () => recorder.stop());
    const { video } = await prepareClip(new Blob(chunks, { type: recorder.mimeType || mime }), job);
    if (video.videoWidth !== geometry.width || video.videoHeight !== geometry.height)
      throw new Failure('编码器输出尺寸与项目不一致。');
  } finally {
    dispose(job);
  }
}

/** The profile is kept on the export job, so that an episode with the same settings doesn't test the formats again. */
function profileFor({ stream, geometry }: Capture, { format, mute }: EditingSettings, job: MediaJob): EncodingProfile {
  const { sampleRate, channelCount } = stream.getAudioTracks()[0]?.getSettings() ?? {};
  const { width, height, frameRate, videoBitrate } = geometry;
  const key = JSON.stringify([format, mute, width, height, frameRate, videoBitrate, sampleRate, channelCount]);
  const { encodingProfiles } = job.parent ?? job;
  const profile = encodingProfiles.get(key) ?? { mime: '', rejected: new Set<string>() };
  encodingProfiles.set(key, profile);
  return profile;
}

export async function chooseRecorder(capture: Capture, settings: EditingSettings, job: MediaJob, onStatus: OnStatus) {
  const profile = profileFor(capture, settings, job);
  const candidates = recorderCandidates(settings).filter(mime => !profile.rejected.has(mime));
  if (candidates.includes(profile.mime)) return profile;
  const { width, height, frameRate } = capture.geometry;
  for (const mime of candidates) {
    onStatus(`正在检查导出编码兼容性：${width} × ${height} · ${rounded(frameRate, 2)} 帧/秒…`, 0);
    try {
      await probeRecorder(capture, mime, job);
      profile.mime = mime;
      return profile;
    } catch (error) {
      check(job);
      // A hidden page paints no frames, so this failure says nothing about the format.
      if (document.hidden) throw error;
      profile.rejected.add(mime);
      onStatus('当前编码方式无法启动，正在尝试兼容编码；画面规格保持不变…', 0);
    }
  }
  throw new Failure(encoderMessage(capture.geometry, settings));
}
