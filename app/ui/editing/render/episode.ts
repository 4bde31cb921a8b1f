// Turns one episode into one video: plays it in real time on a canvas, and records the canvas with the mixed sound.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { cachedMetadata, isPositive, prepareClip, readClip, seek } from '../../kit/media/clips/clip.ts';
import { convertMp4 } from '../../kit/media/clips/conversion.ts';
import {
  check,
  childJob,
  closeContext,
  dispose,
  guarded,
  isCancelled,
  type MediaJob,
  type OnStatus,
  releaseClip,
  stopTracks,
} from '../../kit/media/clips/job.ts';
import { createFlashSoundPlayer, type FlashSoundPlayer, type Sound } from '../media/flash-sound.ts';
import { type AudioMix, createAudioMix, validateMusic } from '../media/mix.ts';
import { type EditingSettings, frameSettings, normalizeSettings } from '../plan/settings.ts';
import { clipsById } from '../plan/timeline.ts';
import type { Cue, SourceClip } from '../plan/types.ts';
import { clamp } from '../plan/values.ts';
import { type Capture, chooseRecorder, EncoderFailure, encoderMessage } from './encoder.ts';
import { type EpisodeTimeline, type EpisodeToRender, makeTimeline, type TimelineItem } from './episode-timeline.ts';
import { type OutputGeometry, renderGeometry, type SourceInfo } from './geometry.ts';
import { isActive, paintFrame } from './paint.ts';
import type { Paint } from './pacing.ts';
import { CaptureClock, Recording } from './recording.ts';
import { recordedTiming, stallWarnings, verifyDelivery, verifyPicture } from './verify.ts';
import { alignRecordedCues, compensateSoundDelay } from './webm-timing.ts';

/**
 * At most six formats are candidates: three MP4, two WebM with a codec and plain WebM. Each retry
 * has rejected one more, so a seventh attempt finds none left and `chooseRecorder` ends the export
 * with its own message.
 */
const MAX_ATTEMPTS = 7;
/** If an encoder fails after more seconds of recording than this, no other format is tried. */
const EARLY_SECONDS = 1;

export interface RenderedEpisode extends OutputGeometry {
  blob: Blob;
  /** Why `blob` is still the WebM recording although an MP4 was asked for. */
  conversionFailure?: string;
  /**
   * What `verifyDelivery` returned for the delivered file, not the planned length of the timeline.
   */
  duration: number;
  /** In seconds of the delivered video. */
  cues: Cue[];
  /**
   * Problems that don't stop the delivery, such as missing dialogue times or stalls in the
   * recording.
   */
  warnings: string[];
  /**
   * 'container' if times could be read from a WebM recording. A recording made directly as MP4 has
   * 'capture-clock', because its container times aren't read.
   */
  timingSource: 'container' | 'capture-clock';
  phases: ReturnType<typeof alignRecordedCues>['phases'];
}

/**
 * What the caller asked for. It is built once and stays the same for all attempts, while an
 * `Attempt` adds what has to be made anew.
 */
interface Order {
  episode: EpisodeToRender;
  clips: readonly SourceClip[];
  settings: EditingSettings;
  onStatus: OnStatus;
  music?: Sound | null;
  flashSound?: Sound | null;
  dialogue?: Sound | null;
}

interface EpisodeAudio {
  context: AudioContext;
  /**
   * Both the test stream and the real one carry these same tracks, so they must stay live until
   * the recording has ended.
   */
  tracks: MediaStreamTrack[];
  mix: AudioMix;
  flash: FlashSoundPlayer;
}

/** Everything that the phases of one attempt share. */
interface Attempt extends Order {
  /**
   * A child of the export job, disposed of when the attempt ends, whether it succeeded or not.
   */
  job: MediaJob;
  timeline: EpisodeTimeline;
  /**
   * New for each attempt. The music, the black flashes and the recording all read the episode's
   * time from it.
   */
  clock: CaptureClock;
  audio: EpisodeAudio | null;
  capture: Capture;
  /** Seconds of the whole project: where the episode begins, and where the music fades out. */
  musicTimelineStart: number;
  musicProjectDuration: number;
}

/** Thrown when an attempt has failed but another format may work. */
class RetryEncoding extends Failure {}

/**
 * The context and the destination are put on the job as soon as they exist, so `dispose` can find
 * them if a later step fails.
 */
async function openAudio(order: Order, music: AudioBuffer | null, time: () => number, job: MediaJob): Promise<EpisodeAudio> {
  if (typeof AudioContext === 'undefined') throw new Failure('当前浏览器不支持音频导出，可选择静音后重试。');
  // 'playback' uses long buffers. Short ones leave gaps in the sound on a busy machine, and a recording doesn't mind the delay.
  const context = new AudioContext({ latencyHint: 'playback' });
  job.contexts.add(context);
  const destination = context.createMediaStreamDestination();
  job.nodes.add(destination);
  await guarded(context.resume(), job, 10_000, '浏览器未允许启动音频，请重新点击导出。');
  // A context that isn't running produces no sound, so going on would record a silent episode.
  if (context.state !== 'running') throw new Failure('音频处理未启动，请重新点击导出。');
  return {
    context,
    tracks: destination.stream.getAudioTracks(),
    mix: createAudioMix(destination, order.settings, music, job, { time, preview: false }, order.dialogue?.buffer),
    flash: createFlashSoundPlayer(context, destination, order.settings, job, order.flashSound),
  };
}

/** Uses the clips of the whole project if they are known, so that all episodes get the same size and rates. */
function geometryClips({ episode, clips }: Order, timeline: EpisodeTimeline): SourceClip[] {
  // In playing order, and a clip used by several segments appears several times. That doesn't
  // change the result, because the geometry takes maximums and the ratio of the first clip.
  const used = timeline.segments.map(item => item.clip);
  const ids = episode.effectsPrepared ? episode.projectClipIds : undefined;
  if (!ids) return used;
  // A clip outside the project's list would not count towards the size of the canvas.
  if (!used.every(clip => ids.includes(clip.id))) throw new Failure('分集素材与项目画布不一致，请重新生成剪辑方案。');
  const index = clipsById(clips);
  // Keeps the project's order. The first clip decides the ratio "source", so each episode has to
  // start from the same one.
  return ids.map(id => {
    const clip = index.get(id);
    if (!clip?.file) throw new Failure('项目画布引用的素材不存在，请重新生成剪辑方案。');
    return clip;
  });
}

async function measure(clips: SourceClip[], job: MediaJob): Promise<SourceInfo[]> {
  const sources: SourceInfo[] = [];
  for (const clip of clips) {
    const known = { ...clip, ...cachedMetadata(clip.file) };
    // The file is opened only if neither the clip nor the cache has a usable size. A missing frame
    // rate is no reason to open it: `renderGeometry` then counts the clip as 30.
    sources.push(isPositive(known.width) && isPositive(known.height) ? known : { ...clip, ...(await readClip(clip.file, job)) });
  }
  return sources;
}

function openCanvas({ width, height }: OutputGeometry): CanvasRenderingContext2D {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  // With an alpha channel the recorder would encode every frame twice.
  const context = canvas.getContext('2d', { alpha: false });
  if (!context) throw new Failure('无法创建导出画布。');
  return context;
}

/**
 * Called twice in an attempt on the same canvas, first for the format test and then for the
 * recording. A muted episode gets a stream with video only.
 */
function startCapture(
  context: CanvasRenderingContext2D,
  geometry: OutputGeometry,
  audio: EpisodeAudio | null,
  job: MediaJob,
): Capture {
  const stream = context.canvas.captureStream(geometry.frameRate);
  job.streams.add(stream);
  for (const track of audio?.tracks ?? []) stream.addTrack(track);
  return { context, stream, geometry };
}

function phaseAudio(audio: EpisodeAudio | null, { kind, segment }: TimelineItem) {
  if (!audio) return undefined;
  return {
    start() {
      audio.mix.start();
      // The segment's times count from the beginning of the flash, so a part from 0.25 to 0.75
      // calls `play(0.25, 0.5)`.
      if (kind === 'black') audio.flash.play(segment.start, segment.end - segment.start);
    },
    stop() {
      audio.mix.stop();
      audio.flash.stop();
    },
  };
}

/** Paints an item at the time that `offset` returns, and adjusts the level of the music. */
function painter(attempt: Attempt, item: TimelineItem, video: HTMLVideoElement | null, offset: () => number): Paint {
  const { audio, capture, timeline, musicTimelineStart, musicProjectDuration } = attempt;
  const settings = frameSettings(attempt.settings, item.segment);
  return frame => {
    const passed = offset();
    // Two time scales are in use. With an item that starts at 12 and 1.5 seconds passed, the
    // item's own cues are compared with 1.5, but the timeline's captions and introductions with
    // 13.5.
    const time = item.timelineStart + passed;
    const hasDialogue = item.dialogueCues.some(cue => isActive(cue, passed));
    // The first argument is the time left until the project's end: in a project of 60 seconds, 5
    // seconds into an episode that begins at 40, it is 15.
    audio?.mix.update(musicProjectDuration - musicTimelineStart - time, hasDialogue);
    // Some browsers can't rotate the frames of phone videos and give them sideways. Then paint the video element instead.
    const picture = frame?.displayWidth === video?.videoWidth ? frame : video;
    // Without a frame, a clip is painted from its video element. In a black flash both widths are
    // undefined and therefore equal, so the picture is null.
    paintFrame(capture.context, capture.geometry, picture, time, settings, timeline.cues, timeline.introductions);
  };
}

function recordFlash(attempt: Attempt, recording: Recording, item: TimelineItem): Promise<void> {
  const { clock, audio } = attempt;
  // A flash has no video to take the time from, so the episode clock says how much of it has
  // passed.
  const paint = painter(attempt, item, null, () => clock.episodeTime() - item.timelineStart);
  const seconds = item.segment.end - item.segment.start;
  return recording.phase({ kind: 'black', cues: [] }, () =>
    recording.flashBlack(seconds, { paint, audio: phaseAudio(audio, item) }),
  );
}

async function recordVideo(attempt: Attempt, recording: Recording, item: TimelineItem, report: (offset: number) => void) {
  const { job, audio } = attempt;
  const { segment } = item;
  const clip = await prepareClip(item.clip.file, job, audio?.context, audio?.mix.original);
  try {
    const { video } = clip;
    // The plan used the stored duration, but this is the loaded file's. In a clip of 10 seconds, a
    // segment that ends at 10.04 passes and one that ends at 10.06 fails.
    if (segment.end > video.duration + 0.05) throw new Failure('素材实际时长与剪辑计划不一致，请重新生成计划。');
    // Done before the phase begins, so the first picture is the segment's start and the wait isn't
    // part of the phase.
    await seek(video, segment.start, job);
    // Playback can run a little past the end. For a segment from 5 to 8, a current time of 8.02
    // still gives 3, so nothing of the next item's captions is painted.
    const paint = painter(attempt, item, video, () => clamp(video.currentTime, segment.start, segment.end) - segment.start);
    const { start, end } = segment;
    // `until` is in episode time, unlike `start` and `end`: an item at 12 that plays 5 to 8 lasts
    // until 15.
    const played = { video, frameRate: item.clip.frameRate, start, end, until: item.timelineStart + end - start };
    await recording.phase({ kind: 'video', clipId: item.clip.id, cues: item.relativeCues }, () =>
      recording.playSegment(played, { paint, audio: phaseAudio(audio, item) }, time => report(time - segment.start)),
    );
  } finally {
    releaseClip(job, clip);
  }
}

async function recordTimeline(attempt: Attempt, recording: Recording): Promise<Blob> {
  const { segments, duration } = attempt.timeline;
  for (const [index, item] of segments.entries()) {
    check(attempt.job);
    const text = `正在处理 ${index + 1}/${segments.length}：${item.clip.name || item.clip.file.name || `素材 ${index + 1}`}`;
    // Progress follows seconds, not the number of items: 15 seconds into an item that starts at 30
    // of 120 gives 0.375.
    const report = (offset: number) => attempt.onStatus(text, Math.min(1, (item.timelineStart + offset) / duration));
    // Names the item before its clip is loaded. For a black flash this is the only report.
    report(0);
    await (item.kind === 'black' ? recordFlash(attempt, recording, item) : recordVideo(attempt, recording, item, report));
  }
  return recording.finish();
}

function duckingIsMissed({ music, settings, timeline }: Attempt): boolean {
  const wanted =
    validateMusic(music, settings) && settings.musicVolume > 0 && settings.musicDucking && settings.originalVolume > 0;
  // Looks at `dialogueCues`, because `relativeCues` are also empty when subtitles are merely
  // switched off.
  return Boolean(wanted) && !timeline.segments.some(item => item.dialogueCues.length);
}

/** Returns the episode as an MP4. If the conversion fails, returns the recording, so that minutes of work aren't lost. */
async function convertRecording(attempt: Attempt, recording: Blob) {
  const { job, timeline, onStatus } = attempt;
  const { geometry } = attempt.capture;
  onStatus('正在转换为 MP4…', 1);
  try {
    const about = { frameRate: geometry.frameRate, seconds: timeline.duration };
    const blob = await convertMp4(recording, job, onStatus, about);
    // Checked inside the `try`, so an MP4 that was made but doesn't pass also falls back to the
    // recording.
    return { blob, duration: await verifyDelivery(blob, timeline.duration, geometry, job) };
  } catch (error) {
    // A cancelled job must end here and not be delivered as a failed conversion.
    check(job);
    const duration = await verifyDelivery(recording, timeline.duration, geometry, job);
    return { blob: recording, duration, conversionFailure: messageOf(error) };
  }
}

/** Checks the recording, converts it where needed, and checks the result. */
async function deliver(attempt: Attempt, recording: Recording, recorded: Blob): Promise<RenderedEpisode> {
  const { job, settings, timeline, audio } = attempt;
  const { geometry } = attempt.capture;
  stopTracks(attempt.capture.stream);
  // Playing is over, and the checks and the conversion work on the finished blob, so the audio
  // context isn't kept open for them.
  if (audio) await closeContext(job, audio.context);

  const isMp4 = recorded.type.startsWith('video/mp4');
  const timing = isMp4 ? null : await recordedTiming(recorded, job);
  // Checks the recording as it came from the encoder, before the sound is shifted or the file
  // converted.
  const frames = await verifyPicture(recorded, timing, timeline.duration, geometry, job);
  const warnings: string[] = [];
  if (duckingIsMissed(attempt)) warnings.push('没有可用的对白时间戳，配乐未执行对白自动避让。');
  if (!isMp4 && !timing) warnings.push('无法读取全部容器时间戳，字幕已按实际录制时钟对齐，建议复核字幕同步。');

  const recordedWell = timing ? compensateSoundDelay(recorded, timing) : recorded;
  const delivered =
    settings.format === 'mp4' && !isMp4
      ? await convertRecording(attempt, recordedWell)
      : { blob: recordedWell, duration: await verifyDelivery(recordedWell, timeline.duration, geometry, job) };
  const { duration } = delivered;
  warnings.push(...stallWarnings({ duration, frames }, timeline.duration, geometry.frameRate));
  return {
    ...delivered,
    ...geometry,
    ...alignRecordedCues(recording.phases, timing, attempt.clock.activeCaptureTime()),
    warnings,
    timingSource: timing ? 'container' : 'capture-clock',
  };
}

async function renderEpisodeAttempt(order: Order, exportJob: MediaJob): Promise<RenderedEpisode> {
  if (typeof MediaRecorder === 'undefined' || !HTMLCanvasElement.prototype.captureStream)
    throw new Failure('当前浏览器不支持本地视频导出，请使用 Chrome 或 Edge。');
  if (document.hidden) throw new Failure('请将剪辑页面保持在前台再开始导出。');
  const { episode, settings } = order;
  // Comes before the job is created, so a faulty plan fails without opening audio or a canvas.
  const timeline = makeTimeline(episode, order.clips, settings);
  const music = validateMusic(order.music, settings);
  const musicTimelineStart = episode.effectsPrepared ? Math.max(0, episode.timelineStart || 0) : 0;
  // Never shorter than the episode's own end: a start of 40 and a length of 20 give 60 if the
  // project's duration is unknown.
  const musicProjectDuration = Math.max(musicTimelineStart + timeline.duration, episode.projectDuration || 0);
  const clock = new CaptureClock();
  const job = childJob(exportJob, 'render-episode');
  try {
    // Has to come before the format test, which needs the audio tracks in its stream and their
    // sample rate for the profile's key.
    const audio = settings.mute ? null : await openAudio(order, music, () => musicTimelineStart + clock.episodeTime(), job);
    const geometry = renderGeometry(await measure(geometryClips(order, timeline), job), settings);
    const context = openCanvas(geometry);
    const probed = startCapture(context, geometry, audio, job);
    const profile = await chooseRecorder(probed, settings, job, order.onStatus);
    // The encoder of the test recorder may still use this video track, so the recording gets a new one.
    for (const track of probed.stream.getVideoTracks()) track.stop();
    // Only the video tracks of the test stream were stopped. A stopped track can't be restarted,
    // so stopping the shared audio tracks too would silence the recording.
    const capture = startCapture(context, geometry, audio, job);
    const attempt: Attempt = { ...order, job, timeline, clock, audio, capture, musicTimelineStart, musicProjectDuration };
    try {
      const recording = new Recording(capture, profile.mime, clock, job);
      // The inner `await` finishes the whole recording before `deliver` is called. The outer one
      // keeps a failure of `deliver` inside this `try`.
      return await deliver(attempt, recording, await recordTimeline(attempt, recording));
    } catch (cause) {
      if (!(cause instanceof EncoderFailure)) throw cause;
      // The profile belongs to the export job, so the next attempt and later episodes with the
      // same key skip this format. Clearing `mime` makes `chooseRecorder` test the remaining ones.
      profile.rejected.add(profile.mime);
      profile.mime = '';
      // A failure after 0.4 seconds of capture starts again with another format, but one after 3
      // seconds ends the episode, as little would be gained by repeating a long recording that may
      // fail again.
      const mayRetry = !isCancelled(exportJob) && !document.hidden && clock.activeCaptureTime() < EARLY_SECONDS;
      throw new (mayRetry ? RetryEncoding : Failure)(encoderMessage(geometry, settings), { cause });
    }
  } finally {
    dispose(job);
  }
}

/** Records an episode. If the encoder fails early, starts again from the beginning with a format that was not tried yet. */
export async function renderEpisode(
  episode: EpisodeToRender,
  clips: readonly SourceClip[],
  settings: unknown,
  job: MediaJob,
  onStatus: OnStatus = () => {},
  music?: Sound | null,
  flashSound?: Sound | null,
  dialogue?: Sound | null,
): Promise<RenderedEpisode> {
  const order: Order = { episode, clips, settings: normalizeSettings(settings), onStatus, music, flashSound, dialogue };
  for (let attempt = 1; ; attempt++) {
    check(job);
    try {
      // Without `await`, a rejection would leave the function before the `catch` could see it.
      return await renderEpisodeAttempt(order, job);
    } catch (error) {
      check(job);
      // Only `RetryEncoding` leads to another round. Other errors, such as a missing clip, would
      // just happen again.
      if (!(error instanceof RetryEncoding) || attempt === MAX_ATTEMPTS) throw error;
      onStatus('编码器启动失败，正在切换兼容编码后重新开始本集…', 0);
    }
  }
}
