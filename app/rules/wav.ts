/** Writes sound as a WAV file of 16-bit samples. */

const HEADER_BYTES = 44;

/** `samples` are between −1 and 1. Two channels alternate: left, right, left, right. Values that aren't numbers are silent. */
export function wav(
  samples: ArrayLike<number>,
  { rate, channels = 1 }: { rate: number; channels?: number },
): Uint8Array<ArrayBuffer> {
  const size = samples.length * 2;
  const bytes = new Uint8Array(HEADER_BYTES + size);
  const view = new DataView(bytes.buffer);
  const text = (offset: number, value: string) => bytes.set(new TextEncoder().encode(value), offset);
  text(0, 'RIFF');
  view.setUint32(4, 36 + size, true);
  text(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, channels, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * channels * 2, true);
  view.setUint16(32, channels * 2, true);
  view.setUint16(34, 16, true);
  text(36, 'data');
  view.setUint32(40, size, true);
  for (let index = 0; index < samples.length; index++) {
    const sample = Math.max(-1, Math.min(1, samples[index] || 0));
    view.setInt16(HEADER_BYTES + index * 2, Math.round(sample * (sample < 0 ? 32768 : 32767)), true);
  }
  return bytes;
}

interface DecodedAudio {
  numberOfChannels: number;
  sampleRate: number;
  length: number;
  getChannelData(channel: number): Float32Array;
}

/** Keeps the channels and the sample rate of the decoded sound. */
export function audioBufferWav(buffer: DecodedAudio): Blob {
  const { numberOfChannels: channels, length } = buffer;
  const samples = new Float32Array(length * channels);
  for (let channel = 0; channel < channels; channel++) {
    const data = buffer.getChannelData(channel);
    for (let index = 0; index < length; index++) samples[index * channels + channel] = data[index] ?? 0;
  }
  return new Blob([wav(samples, { rate: buffer.sampleRate, channels })], { type: 'audio/wav' });
}
