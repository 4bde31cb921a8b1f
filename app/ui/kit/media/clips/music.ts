// Decodes whole music files. A file that the browser can't decode is converted to WAV first.
import { Failure } from '../../../../rules/failure.ts';
import { askContainer } from './clip.ts';
import { convertAudio } from './conversion.ts';
import { check, closeContext, guarded, type MediaJob, type OnStatus } from './job.ts';
import { isUndecodable } from './speech.ts';

export interface DecodedMusic {
  buffer: AudioBuffer;
  /** What a player can play: the file, or the WAV that it was converted to. */
  previewBlob: Blob;
  converted: boolean;
}

async function musicSampleRate(file: Blob, job: MediaJob): Promise<number | undefined> {
  const rate = (await askContainer(file, job, 10_000, reader => reader.audioMetadata()))?.sampleRate;
  // The answer only steers the choice of the decoder's rate: a missing track or a rate outside
  // 8000 to 96,000 Hz gives undefined, and decoding goes on. A 44,100 Hz file yields 44100, a
  // 192,000 Hz file yields undefined.
  return rate !== undefined && rate >= 8000 && rate <= 96_000 ? rate : undefined;
}

/**
 * `decodeAudioData` resamples to the context's rate, so a context at the file's own rate spares
 * the sound a resampling. Undefined leaves the browser's default rate.
 */
function openDecoder(sampleRate: number | undefined): AudioContext {
  try {
    return new AudioContext({ sampleRate });
  } catch (cause) {
    throw new Failure('音乐解码器无法启动，请关闭其他音视频页面后重试。', { cause });
  }
}

/** Returns null if the decoder doesn't know the format. `bytes` is empty afterwards. */
async function decode(bytes: ArrayBuffer, file: Blob, job: MediaJob): Promise<AudioBuffer | null> {
  const sampleRate = await musicSampleRate(file, job);
  check(job);
  const context = openDecoder(sampleRate);
  job.contexts.add(context);
  try {
    const buffer = await guarded(context.decodeAudioData(bytes), job, 120_000, '音乐解码超时，请换用较短或常见格式的音乐。');
    if (!buffer.length || !buffer.numberOfChannels) throw new Failure('音乐文件没有可读取的音轨。');
    check(job);
    return buffer;
  } catch (error) {
    // A cancelled job closes the context, which can make decoding fail. Checking first reports the
    // cancellation, or the job's own failure, instead of mistaking it for an unknown format, which
    // would start a conversion.
    check(job);
    if (isUndecodable(error)) return null;
    throw error;
  } finally {
    await closeContext(job, context);
  }
}

export async function decodeMusic(file: Blob, job: MediaJob, onStatus?: OnStatus): Promise<DecodedMusic> {
  check(job);
  if (!file?.size) throw new Failure('音乐文件为空或不可读取。');
  if (typeof AudioContext === 'undefined') throw new Failure('当前浏览器不支持读取音乐，请使用 Chrome 或 Edge。');
  onStatus?.('正在读取配乐…', 0.05);
  const bytes = await guarded(file.arrayBuffer(), job, 60_000, '读取音乐文件超时。');
  // Decoding detaches its buffer, so it gets a copy. The conversion below still needs the original
  // bytes if this returns null.
  const direct = await decode(bytes.slice(0), file, job);
  if (direct) {
    onStatus?.('配乐已读取，可直接试听。', 1);
    return { buffer: direct, previewBlob: file, converted: false };
  }

  onStatus?.('浏览器暂不支持此格式，正在转换配乐…', 0.12);
  const previewBlob = await convertAudio(bytes, file, job, onStatus);
  onStatus?.('正在读取转换后的配乐…', 0.88);
  const converted = await guarded(previewBlob.arrayBuffer(), job, 60_000, '读取转换后的音乐超时。');
  const buffer = await decode(converted, previewBlob, job);
  // A second null ends the import: the converted file isn't converted again.
  if (!buffer) throw new Failure('无法读取这份音乐文件，兼容转换后仍没有可用音轨。请换用有效的 MP3、WAV、M4A 或 FLAC 文件。');
  onStatus?.('配乐已兼容转换并导入。', 1);
  return { buffer, previewBlob, converted: true };
}
