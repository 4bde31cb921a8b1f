// The mix of the clips' own sound, the music and the dialogue track. Music runs on the project's time, not the episode's: it
// fades in and out once, and continues across episodes.
import { Failure } from '../../../rules/failure.ts';
import { isPositive } from '../../kit/media/clips/clip.ts';
import { type MediaJob, releaseNode } from '../../kit/media/clips/job.ts';
import type { EditingSettings } from '../plan/settings.ts';
import { openGain, type Sound, setLevelNow } from './flash-sound.ts';

const DUCKING_FACTOR = 0.25;
/** How slowly the volume changes: a time constant in seconds. A sudden change would click when dialogue begins. */
const SMOOTHING_SECONDS = 0.012;
const SMALLEST_CHANGE = 0.00001;

/** The dialogue track plays at full volume from the project's start. It never fades, repeats or gets quieter. */
const AS_DIALOGUE = { originalVolume: 0, musicVolume: 1, musicStart: 0, musicLoop: false, musicFade: 0, musicDucking: false };

export interface Playback {
  /** Project time in seconds. */
  time(): number;
  preview: boolean;
}

interface Track {
  /** Starts at the current project time. */
  start(): void;
  update(secondsRemaining: number, hasDialogue: boolean): void;
  stop(): void;
}

export interface AudioMix extends Track {
  /** The input for the clips' own sound. */
  original: GainNode;
}

/** Returns the buffer to mix, or null if there is no music to mix. */
export function validateMusic(music: Sound | null | undefined, settings: EditingSettings): AudioBuffer | null {
  if (!music || settings.mute || !settings.musicEnabled) return null;
  const { buffer } = music;
  if (!buffer?.getChannelData || ![buffer.duration, buffer.length, buffer.numberOfChannels].every(isPositive))
    throw new Failure('配乐音频无效，请重新导入可解码的音乐文件。');
  if (settings.musicStart >= buffer.duration)
    throw new Failure(`配乐起点必须小于音乐总时长（${buffer.duration.toFixed(2)} 秒）。`);
  return buffer;
}

export function musicLevel(
  { musicVolume, musicFade, musicLoop, musicStart, musicDucking, originalVolume }: EditingSettings,
  moment: { elapsed: number; remaining: number; musicDuration: number; hasDialogue: boolean },
): number {
  const { elapsed, remaining, musicDuration, hasDialogue } = moment;
  const untilEnd = musicLoop ? remaining : Math.min(remaining, musicDuration - musicStart - elapsed);
  const fade = musicFade ? Math.max(0, Math.min(1, elapsed / musicFade, untilEnd / musicFade)) : 1;
  return musicVolume * fade * (musicDucking && originalVolume > 0 && hasDialogue ? DUCKING_FACTOR : 1);
}

function createTrack(
  destination: AudioNode,
  settings: EditingSettings,
  buffer: AudioBuffer,
  job: MediaJob,
  playback: Playback,
): Track {
  const { context } = destination;
  const output = openGain(destination, 0, job);
  let source: AudioBufferSourceNode | null = null;
  let remaining = Number.POSITIVE_INFINITY;
  let hasDialogue = false;
  let level = 0;

  function updateGain(atOnce: boolean): void {
    if (context.state !== 'running')
      throw new Failure(playback.preview ? '配乐预览已暂停，请重新点击播放。' : '音频处理已暂停，导出已停止，请恢复页面后重试。');
    const moment = { elapsed: playback.time(), remaining, musicDuration: buffer.duration, hasDialogue };
    const wanted = musicLevel(settings, moment);
    if (atOnce) setLevelNow(output, wanted);
    else if (Math.abs(wanted - level) <= SMALLEST_CHANGE) return;
    else output.gain.setTargetAtTime(wanted, context.currentTime, SMOOTHING_SECONDS);
    level = wanted;
  }

  function stop(): void {
    if (source) releaseNode(job, source);
    source = null;
    setLevelNow(output, 0);
  }

  function start(): void {
    stop();
    const cursor = settings.musicStart + playback.time();
    if (settings.musicVolume <= 0 || (!settings.musicLoop && cursor >= buffer.duration)) return;
    try {
      const started = new AudioBufferSourceNode(context, { buffer, loop: settings.musicLoop });
      source = started;
      job.nodes.add(started);
      started.onended = () => source === started && stop();
      started.connect(output);
      updateGain(true);
      started.start(context.currentTime, cursor % buffer.duration);
    } catch (cause) {
      stop();
      const text = playback.preview
        ? '配乐预览无法启动，请重新导入音乐后重试。'
        : '配乐无法启动，导出已停止，请重新导入音乐后重试。';
      throw new Failure(text, { cause });
    }
  }

  function update(secondsRemaining: number, speaking: boolean): void {
    remaining = Math.max(0, secondsRemaining);
    hasDialogue = speaking;
    if (source) updateGain(false);
  }

  job.cleanups.add(stop);
  return { start, update, stop };
}

export function createAudioMix(
  destination: AudioNode,
  settings: EditingSettings,
  musicBuffer: AudioBuffer | null,
  job: MediaJob,
  playback: Playback,
  dialogueBuffer?: AudioBuffer | null,
): AudioMix {
  const tracks: Track[] = [];
  if (musicBuffer) tracks.push(createTrack(destination, settings, musicBuffer, job, playback));
  if (dialogueBuffer) tracks.push(createTrack(destination, { ...settings, ...AS_DIALOGUE }, dialogueBuffer, job, playback));
  return {
    original: openGain(destination, settings.originalVolume, job),
    start() {
      for (const track of tracks) track.start();
    },
    update(secondsRemaining, hasDialogue) {
      for (const track of tracks) track.update(secondsRemaining, hasDialogue);
    },
    stop() {
      for (const track of tracks) track.stop();
    },
  };
}
