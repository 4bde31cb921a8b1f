// Cuts short pieces, called windows, out of a clip's sound for transcription. They are 16 kHz mono. Silent ones are marked, so
// that they needn't be uploaded.
import { Failure } from '../../../../rules/failure.ts';
import { wav } from '../../../../rules/wav.ts';
import { isPositive, openReader } from './clip.ts';
import { check, closeContext, guarded, type MediaJob, releaseNode } from './job.ts';
import { AUDIO_RATE } from './reader.ts';

const LONGEST_WINDOW = 120;
const SILENCE = 0.0001;

export interface SpeechWav {
  blob: Blob;
  silent: boolean;
}

export const wavBlob = (samples: Float32Array): SpeechWav => ({
  blob: new Blob([wav(samples, { rate: AUDIO_RATE })], { type: 'audio/wav' }),
  silent: !samples.some(sample => Math.abs(sample) >= SILENCE),
});

export async function extractAudioWindow(
  buffer: AudioBuffer,
  start: number,
  duration: number,
  job: MediaJob,
): Promise<SpeechWav> {
  check(job);
  if (typeof OfflineAudioContext === 'undefined') throw new Failure('当前浏览器不支持音频重采样。');
  const from = Math.max(0, start || 0);
  const length = Math.min(duration, buffer.duration - from);
  if (!isPositive(length)) throw new Failure('音频窗口时间范围无效。');
  if (length > LONGEST_WINDOW) throw new Failure('单次音频识别窗口最多 120 秒，请拆分后识别。');
  const context = new OfflineAudioContext(1, Math.ceil(length * AUDIO_RATE), AUDIO_RATE);
  const source = new AudioBufferSourceNode(context, { buffer });
  job.contexts.add(context);
  job.nodes.add(source);
  try {
    source.connect(context.destination);
    source.start(0, from, length);
    const rendered = await guarded(context.startRendering(), job, 60_000, '音频重采样超时。');
    check(job);
    return wavBlob(rendered.getChannelData(0));
  } finally {
    job.contexts.delete(context);
    releaseNode(job, source);
  }
}

/** Decodes only this window. All windows that a job reads from one file share one reader, which stays open until the job ends. */
export async function extractFileAudioWindow(file: Blob, start: number, duration: number, job: MediaJob): Promise<SpeechWav> {
  check(job);
  if (typeof AudioDecoder === 'undefined') throw new Failure('长视频分段读取需要新版 Chrome / Edge，请更新浏览器后重试。');
  if (!(duration > 0 && duration <= LONGEST_WINDOW)) throw new Failure('音频窗口须为 0 至 120 秒');
  const opening = job.audioReaders.get(file) ?? openReader(file, job);
  job.audioReaders.set(file, opening);
  try {
    const reader = await opening;
    const { samples } = await guarded(reader.audioWindow(start, duration), job, 120_000, '分段解码音频超时，请检查音轨编码');
    check(job);
    return wavBlob(samples);
  } catch (error) {
    check(job);
    // The file was moved, or isn't what its type says. The reader's own message wouldn't tell the user that.
    throw error instanceof Failure ? error : new Failure('素材文件为空或不可读取。', { cause: error });
  }
}

/** True if the error says that the decoder doesn't know the format. */
export const isUndecodable = (error: unknown): boolean =>
  error instanceof Error && (error.name === 'EncodingError' || error.name === 'NotSupportedError');

/** The whole sound of a clip, at the device's rate. */
export async function decodeAudio(file: Blob, job: MediaJob): Promise<AudioBuffer> {
  check(job);
  if (typeof AudioContext === 'undefined') throw new Failure('当前浏览器不支持读取音频，请使用 Chrome 或 Edge。');
  const context = new AudioContext();
  job.contexts.add(context);
  try {
    const bytes = await guarded(file.arrayBuffer(), job, 60_000, '读取素材音频超时。');
    const buffer = await guarded(context.decodeAudioData(bytes), job, 120_000, '音频解码超时，建议先拆分素材。');
    if (!buffer.length || !buffer.numberOfChannels) throw new Failure('素材没有可读取的音轨。');
    check(job);
    return buffer;
  } catch (error) {
    check(job);
    if (!isUndecodable(error)) throw error;
    throw new Failure(
      '无法解码此素材音轨，可能没有音频或音频编码不受支持。请改用带 AAC / Opus 音轨的素材，或关闭字幕并改用固定时长 / 不分集模式。',
    );
  } finally {
    await closeContext(job, context);
  }
}
