// The sound of a black flash, the short black picture between two clips. It is the user's own file or a computed sound. The
// computed sound contains noise from a fixed seed, so that it is the same every time.
import { Failure } from '../../../rules/failure.ts';
import { isPositive } from '../../kit/media/clips/clip.ts';
import { type MediaJob, releaseNode } from '../../kit/media/clips/job.ts';
import type { EditingSettings } from '../plan/settings.ts';
import { clamp } from '../plan/values.ts';

const LONGEST_SOUND_SECONDS = 10;
/** The length in seconds of the fades at both ends. Without them, a cut sound would click. */
const FADE_SECONDS = 0.004;

export interface Sound {
  buffer: AudioBuffer;
}

export interface FlashSoundPlayer {
  /** Plays the flash's sound from `offset` on, for at most `remaining` seconds. */
  play(offset: number, remaining: number): void;
  stop(): void;
}

export const wantsFlashSound = ({ mute, flash, flashSound, flashSoundVolume }: EditingSettings): boolean =>
  !mute && flash && flashSound && flashSoundVolume > 0;

export const isShortSound = (buffer: AudioBuffer | undefined): boolean =>
  isPositive(buffer?.duration) && buffer.duration <= LONGEST_SOUND_SECONDS;

/** A tone that falls from 163 Hz to 48 Hz, with filtered noise that gets louder and fades again. */
export function synthesizeImpact(seconds: number, rate: number): Float32Array<ArrayBuffer> {
  let state = 7931;
  let low = 0;
  return new Float32Array(Math.ceil(seconds * rate)).map((_, index) => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    low += 0.13 * ((state >>> 0) / 2 ** 31 - 1 - low);
    const time = index / rate;
    const share = time / seconds;
    const envelope = Math.min(1, time / 0.003) * Math.min(1, (seconds - time) / 0.015);
    const impact = Math.sin(2 * Math.PI * (48 * time + 115 * 0.028 * (1 - Math.exp(-time / 0.028)))) * Math.exp(-5.8 * share);
    const sweep = low * Math.sin(Math.PI * Math.min(1, share)) * Math.exp(-2.5 * share);
    return clamp(envelope * (0.78 * impact + 0.7 * sweep), -0.92, 0.92);
  });
}

function builtInSound(context: BaseAudioContext, seconds: number): AudioBuffer {
  const samples = synthesizeImpact(seconds, context.sampleRate);
  const buffer = context.createBuffer(1, samples.length, context.sampleRate);
  buffer.copyToChannel(samples, 0);
  return buffer;
}

/** Creates a gain node with the volume `level` and connects it to `destination`. The end of the job disconnects the node. */
export function openGain(destination: AudioNode, level: number, job: MediaJob): GainNode {
  const gain = new GainNode(destination.context, { gain: level });
  gain.connect(destination);
  job.nodes.add(gain);
  return gain;
}

export function setLevelNow({ gain, context }: GainNode, level: number): void {
  gain.cancelScheduledValues(context.currentTime);
  gain.setValueAtTime(level, context.currentTime);
}

export function createFlashSoundPlayer(
  context: BaseAudioContext,
  destination: AudioNode,
  settings: EditingSettings,
  job: MediaJob,
  customSound?: Sound | null,
): FlashSoundPlayer {
  if (!wantsFlashSound(settings)) return { play() {}, stop() {} };
  if (customSound && !isShortSound(customSound.buffer)) throw new Failure('转场音效无效，请重新导入。');
  const buffer = customSound?.buffer ?? builtInSound(context, settings.flashDuration);
  const output = openGain(destination, 0, job);
  let sounding: AudioBufferSourceNode | null = null;

  function stop(): void {
    if (sounding) releaseNode(job, sounding);
    sounding = null;
    setLevelNow(output, 0);
  }

  function play(offset: number, remaining: number): void {
    stop();
    const from = Math.max(0, offset || 0);
    const length = Math.min(remaining, settings.flashDuration - from, buffer.duration - from);
    if (!(length > 0)) return;
    const source = new AudioBufferSourceNode(context, { buffer });
    sounding = source;
    job.nodes.add(source);
    source.onended = () => releaseNode(job, source);
    try {
      const now = context.currentTime;
      const edge = Math.min(FADE_SECONDS, length / 3);
      output.gain.linearRampToValueAtTime(settings.flashSoundVolume, now + edge);
      output.gain.setValueAtTime(settings.flashSoundVolume, now + length - edge);
      output.gain.linearRampToValueAtTime(0, now + length);
      source.connect(output);
      source.start(now, from, length);
    } catch (error) {
      stop();
      throw error;
    }
  }

  job.cleanups.add(stop);
  return { play, stop };
}
