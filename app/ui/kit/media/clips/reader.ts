// Reads only parts of a media file, so that a clip of many gigabytes can be measured and sampled without loading it whole.
import { ALL_FORMATS, AudioBufferSink, BlobSource, Input } from 'mediabunny';
import { Failure } from '../../../../rules/failure.ts';

/** Samples per second of the sound that `audioWindow` returns. */
export const AUDIO_RATE = 16_000;
/**
 * `metadata` stops after about this many packets, so its frame rate and bitrate are estimates from
 * a part of the clip. `picture` gives no limit and goes through them all.
 */
const MEASURED_PACKETS = 120;

export interface ClipReader {
  close(): void;
  metadata(): Promise<{ width: number; height: number; frameRate: number; bitrate: number }>;
  /** Such as "avc" or "hevc". */
  codec(): Promise<string | null>;
  /** The number of frames, and the second at which the last one ends. The sound may be longer or shorter. */
  picture(): Promise<{ frames: number; duration: number }>;
  audioMetadata(): Promise<{ sampleRate: number } | null>;
  /** Mono, at `AUDIO_RATE`. */
  audioWindow(start: number, seconds: number): Promise<{ samples: Float32Array; silent?: boolean }>;
}

/**
 * Playing the buffer in an offline context at the other rate makes the browser do the conversion.
 * The output length comes from `seconds`, not from the input: 2.5 s gives 40,000 samples.
 */
async function resample(samples: Float32Array<ArrayBuffer>, rate: number, seconds: number): Promise<Float32Array> {
  const context = new OfflineAudioContext(1, Math.ceil(seconds * AUDIO_RATE), AUDIO_RATE);
  const buffer = context.createBuffer(1, samples.length, rate);
  buffer.copyToChannel(samples, 0);
  const source = new AudioBufferSourceNode(context, { buffer });
  source.connect(context.destination);
  source.start();
  return (await context.startRendering()).getChannelData(0);
}

/** Adds the mean of the block's channels to the window, from `position` on. */
function mixInto(window: Float32Array, block: AudioBuffer, position: number): void {
  // The block may begin before the window or end after it. At position -960, writing starts at 0
  // and reads the block from sample 960; the part beyond the window's end is cut.
  const from = Math.max(0, position);
  const to = Math.min(window.length, position + block.length);
  for (let channel = 0; channel < block.numberOfChannels; channel++) {
    const samples = block.getChannelData(channel);
    // Each channel adds its share, so stereo samples 0.5 and 0.1 become 0.25 + 0.05 = 0.3.
    for (let at = from; at < to; at++) window[at] = window[at]! + samples[at - position]! / block.numberOfChannels;
  }
}

async function create(file: Blob): Promise<ClipReader> {
  const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS });
  let closed = false;
  function requireOpen(): void {
    if (closed) throw new DOMException('已取消', 'AbortError');
  }
  // The reader can be closed while the track is being looked up. The check in `finally` then
  // replaces both a result and a library error with the cancellation.
  async function audioTrack() {
    requireOpen();
    return input.getPrimaryAudioTrack().finally(requireOpen);
  }

  return {
    close() {
      if (!closed) input.dispose();
      closed = true;
    },

    async metadata() {
      requireOpen();
      const track = await input.getPrimaryVideoTrack();
      if (!track) throw new Failure('素材没有视频轨道');
      const { averagePacketRate: frameRate, averageBitrate: bitrate } = await track.computePacketStats(MEASURED_PACKETS);
      return { width: track.displayWidth, height: track.displayHeight, frameRate, bitrate };
    },

    async codec() {
      requireOpen();
      return (await input.getPrimaryVideoTrack())?.codec ?? null;
    },

    async picture() {
      requireOpen();
      const track = await input.getPrimaryVideoTrack();
      if (!track) return { frames: 0, duration: 0 };
      return { frames: (await track.computePacketStats()).packetCount, duration: await track.computeDuration() };
    },

    async audioMetadata() {
      const track = await audioTrack();
      return track && { sampleRate: track.sampleRate };
    },

    async audioWindow(start, seconds) {
      const track = await audioTrack();
      // A clip without sound gives a full window of zeros, so callers get the usual length: 30 s
      // is 480,000 samples.
      if (!track) return { samples: new Float32Array(Math.ceil(seconds * AUDIO_RATE)), silent: true };
      if (!(await track.canDecode())) throw new Failure('浏览器不支持此音频编码，请使用带 AAC / Opus 音轨的素材');
      const rate = track.sampleRate;
      // Written as a negated range so that NaN is refused too.
      if (!(rate >= 8000 && rate <= 192_000)) throw new Failure('素材音频采样率不受支持');
      const samples = new Float32Array(Math.ceil(seconds * rate));
      for await (const { buffer, timestamp } of new AudioBufferSink(track).buffers(start, start + seconds)) {
        requireOpen();
        if (buffer.sampleRate !== rate) throw new Failure('音轨中途改变采样率，请先转换音频');
        // Blocks needn't start on the window's edge: a block at 9.98 s for a window from 10 s at
        // 48,000 Hz lands at -960. Stretches that no block covers stay silent.
        mixInto(samples, buffer, Math.round((timestamp - start) * rate));
      }
      requireOpen();
      return { samples: rate === AUDIO_RATE ? samples : await resample(samples, rate, seconds).finally(requireOpen) };
    },
  };
}

export const RozudovuEditReader = Object.freeze({ create });
