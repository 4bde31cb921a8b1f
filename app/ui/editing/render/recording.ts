// Makes one recording in phases. The recorder is paused between them, so that opening and seeking the next clip never show in the
// output. The capture clock counts only recorded time.
import { Failure } from '../../../rules/failure.ts';
import { pause } from '../../../rules/waits.ts';
import { EPSILON, frameTime, timeOf } from '../../kit/media/clips/clip.ts';
import { isWindowHidden } from '../../kit/page/visible.ts';
import { check, guarded, type MediaJob, mediaEvent, type Settle, wait } from '../../kit/media/clips/job.ts';
import { type Capture, encodingFailure, everyFrame, openRecorder } from './encoder.ts';
import { FramePacer, type PacedSource, type Paint } from './pacing.ts';
import type { RecordingPhase } from './webm-timing.ts';

const TIMESLICE_MS = 250;
const WATCH_MS = 250;
const STALL_MS = 15_000;
const ANSWER_MS = 10_000;
const NO_PLAYBACK = '浏览器无法播放素材，请重新点击导出。';
const STALLED = '素材播放停滞，请保持页面可见后重试。';
/** How far the recording may get ahead of a stalled clip, and how far a clip may get ahead of the recording. */
const MAX_LEAD_SECONDS = 0.05;
const MAX_CLIP_LEAD_SECONDS = 0.1;
/** A clip has stalled when its time hasn't changed for this long. On a busy machine, it can take 93 ms until the next change. */
const CLIP_STALLED_MS = 110;
/** Seconds by which cuts may make the whole recording longer. Beyond that, a segment loses its last frames. */
const MAX_EXTRA_SECONDS = 0.1;
/** For this many seconds of a clip, its delay against the recording counts as constant. */
const STEADY_DELAY_SECONDS = 0.5;
/** Seconds by which a clip may end before its segment. */
const MAX_MISSING_SECONDS = 0.15;

export class CaptureClock {
  /** Seconds that were recorded only because a recorder can't be paused before it has really begun. */
  lead = 0;
  private captureClock = 0;
  private phaseClockStart: number | null = null;

  /** Seconds recorded so far. */
  activeCaptureTime(): number {
    return this.captureClock + (this.phaseClockStart === null ? 0 : Math.max(0, performance.now() - this.phaseClockStart) / 1000);
  }

  /** Seconds of the episode that have been recorded. */
  episodeTime(): number {
    return this.activeCaptureTime() - this.lead;
  }

  start(): void {
    this.phaseClockStart = performance.now();
  }

  stop(): void {
    this.captureClock = this.activeCaptureTime();
    this.phaseClockStart = null;
  }
}

/** The picture and the sound of one phase. A mute export has no `audio`. */
interface PhaseContent {
  paint: Paint;
  audio?: { start(): void; stop(): void };
}

interface PlayedSegment extends PacedSource {
  /** The time in the episode at which the segment has to end. */
  until: number;
}

export class Recording {
  readonly phases: RecordingPhase[] = [];
  private readonly chunks: Blob[] = [];
  private readonly recorder: MediaRecorder;
  private captureBytes = 0;
  /** True after the encoder has taken its first frame. An earlier pause would make the times of all later frames too early. */
  private hasBegun = false;
  /** Seconds recorded before the very first picture. */
  private lateBy?: number;
  /** For each frame of the phase: when it was first captured, and its time in the clip. */
  private shown: { clock: number; time: number }[] = [];

  constructor(
    private readonly capture: Capture,
    private readonly mime: string,
    private readonly clock: CaptureClock,
    private readonly job: MediaJob,
  ) {
    this.recorder = openRecorder(capture, mime, job, data => {
      this.chunks.push(data);
      this.captureBytes += data.size;
    });
    this.recorder.addEventListener('start', () => {
      this.hasBegun = true;
    });
  }

  /** Runs `record`, notes which bytes and which time belong to it, and moves the cues to where their words are spoken. */
  async phase(about: Pick<RecordingPhase, 'kind' | 'clipId' | 'cues'>, record: () => Promise<void>): Promise<void> {
    const start = { startByte: this.captureBytes, clockStart: this.clock.activeCaptureTime() };
    this.shown = [];
    await record();
    await this.flushRecording();
    const cues = about.cues.map(cue => ({ ...cue, start: this.whenShown(cue.start), end: this.whenShown(cue.end) }));
    this.phases.push({ ...about, ...start, endByte: this.captureBytes, cues });
  }

  /** Converts seconds of the segment into seconds of its phase. They differ because a clip may begin late or stall. */
  private whenShown(offset: number): number {
    const [first] = this.shown;
    if (!first) return offset;
    const wanted = first.time + offset;
    const next = this.shown.find(frame => frame.time >= wanted) ?? this.shown.at(-1)!;
    // On a busy machine single frames are late and the next ones catch up, so take the median delay.
    const lags = this.shown
      .filter(({ time }) => time >= next.time && time < next.time + STEADY_DELAY_SECONDS)
      .map(({ clock, time }) => clock - time);
    return Math.max(0, lags.sort((a, b) => a - b)[lags.length >> 1]! + wanted - first.clock);
  }

  /** Plays the video from its current position until the time of the segment is over. */
  async playSegment(segment: PlayedSegment, content: PhaseContent, onProgress: (time: number) => void): Promise<void> {
    const { clock } = this;
    const { video, start, end, until } = segment;
    const clockStart = clock.activeCaptureTime();
    const standsAtEnd = video.ended;
    const isOpening = !this.hasBegun;
    /** Seconds by which the clip stays late, because the recorder couldn't be paused yet to wait for it. */
    let late = 0;
    const paint: Paint = frame => {
      content.paint(frame);
      // The first frame may have begun before the segment's start.
      const time = Math.max(start, frame ? timeOf(frame) : video.currentTime);
      if (time > (this.shown.at(-1)?.time ?? -1)) this.shown.push({ clock: clock.activeCaptureTime(), time });
    };
    await this.record({ ...content, paint }, segment, ({ resolve, reject, ended }) => {
      const began = performance.now();
      let progress = { time: video.currentTime, at: began };
      let clipWaits = false;
      function watch(): void {
        const now = performance.now();
        const isStalled = now - progress.at > STALL_MS || now - began > (end - start + 35) * 1000;
        if (isStalled) reject(new Failure(STALLED));
        if (!ended.aborted) onProgress(video.currentTime);
      }
      const timer = setInterval(watch, WATCH_MS);
      ended.addEventListener('abort', () => clearInterval(timer));
      video.addEventListener('error', () => reject(new Failure('素材播放或解码失败，请检查视频文件。')), { signal: ended });

      /** The recording and the clip wait for each other. Frames may be lost, but the length and the sync stay right. */
      const keepTogether = (lead: number, stands: boolean) => {
        if (lead <= MAX_LEAD_SECONDS) this.setRunning(content, true);
        else if (stands) this.setRunning(content, false);
        if (lead < -MAX_CLIP_LEAD_SECONDS && !clipWaits) {
          clipWaits = true;
          video.pause();
        } else if (lead >= 0 && clipWaits) {
          clipWaits = false;
          video.play().catch(() => {});
        }
      };
      /** Returns how far the clip has really played. After its end, `currentTime` is its declared length, not its last frame. */
      const cameTo = (now: number) =>
        Math.max(progress.time + (now - progress.at) / 1000, (frameTime(video) ?? 0) + 1 / (segment.frameRate || 24));
      return () => {
        const now = performance.now();
        const recorded = clock.activeCaptureTime() - clockStart;
        const left = until + late - clock.episodeTime();
        if (video.ended && !standsAtEnd && cameTo(now) < end - MAX_MISSING_SECONDS) {
          reject(new Failure('素材提前结束，无法完整导出所选片段。'));
        } else if (video.ended || video.currentTime >= end) {
          // Keep the last picture until the time of the segment is over.
          progress = { time: end, at: now };
          video.pause();
          this.setRunning(content, true);
          if (left <= 0) resolve();
        } else if (left <= -MAX_EXTRA_SECONDS && recorded >= (end - start) / 2) {
          resolve();
        } else {
          if (video.currentTime - progress.time > EPSILON) progress = { time: video.currentTime, at: now };
          const lead = recorded - (video.currentTime - start);
          if (this.hasBegun) keepTogether(lead - late, now - progress.at > CLIP_STALLED_MS);
          else late = Math.max(0, lead - MAX_LEAD_SECONDS);
        }
      };
    });
    const extra = clock.episodeTime() - until;
    if (isOpening && extra > MAX_EXTRA_SECONDS) clock.lead = extra;
  }

  async flashBlack(seconds: number, content: PhaseContent): Promise<void> {
    const { clock } = this;
    // Record black without sound until the recorder has really begun. This time isn't part of the episode.
    if (!this.hasBegun) {
      await this.record({ paint: content.paint }, null, ({ resolve }) => resolve);
      clock.lead = clock.activeCaptureTime();
    }
    const end = clock.activeCaptureTime() + seconds;
    return this.record(content, null, ({ resolve, reject, ended }) => {
      const stalled = () => reject(new Failure('转场渲染停滞，请保持页面可见。'));
      const timer = setTimeout(stalled, Math.max(5000, seconds * 1000 + 3000));
      ended.addEventListener('abort', () => clearTimeout(timer));
      return () => clock.activeCaptureTime() >= end && resolve();
    });
  }

  async finish(): Promise<Blob> {
    const { recorder, capture, job } = this;
    const type = recorder.mimeType || this.mime;
    await (capture.stream.getAudioTracks().length ? this.closePicture() : this.closeMutePicture());
    await mediaEvent(recorder, 'stop', job, 15_000, '封装视频超时，请重试。', () => recorder.stop());
    check(job);
    const blob = new Blob(this.chunks.splice(0), { type });
    if (!blob.size) throw new Failure('没有录制到有效的视频数据。');
    return blob;
  }

  /** Records one phase, from start to pause. `watch` ends the phase; the function that it returns runs on every display frame. */
  private async record(content: PhaseContent, source: PacedSource | null, watch: (settle: Settle<void>) => () => void) {
    const { job } = this;
    check(job);
    if (isWindowHidden()) throw new Failure('页面已切到后台，请保持剪辑页面可见后重新导出。');
    const pacer = new FramePacer(this.capture, source);
    const painting = new AbortController();
    let afterPaint = () => {};
    try {
      // Start the recorder before the first frame is painted, or that frame would be lost.
      const started = this.startRecording(content, source?.video);
      const paint: Paint = frame => {
        content.paint(frame);
        this.lateBy ??= this.clock.activeCaptureTime();
      };
      everyFrame(job, painting.signal, () => {
        pacer.step(paint);
        afterPaint();
      });
      // Watch from the first frame on, because the clip may begin to move long after the recorder.
      const settled = wait<void>(job, null, settle => {
        afterPaint = watch(settle);
      });
      await Promise.all([started, settled]);
    } finally {
      painting.abort();
      source?.video.pause();
    }
    await this.pauseRecording(content);
  }

  /** Adds one more frame at the end. Without it, the picture could end before the sound. */
  private async closePicture(heldMs = 0): Promise<void> {
    const { recorder, capture, job } = this;
    recorder.resume();
    if (heldMs) await guarded(pause(heldMs), job, heldMs + STALL_MS, STALLED);
    new FramePacer(capture, null).repeat();
    const captured = new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)));
    await guarded(captured, job, STALL_MS, STALLED);
  }

  /**
   * A file without sound is as long as its picture, and begins with its first frame. So the time before that frame is added at
   * the end, and every frame that the encoder still holds has to be written.
   */
  private async closeMutePicture(): Promise<void> {
    await this.drainEncoder();
    await this.closePicture((this.lateBy ?? 0) * 1000);
    this.recorder.pause();
    await this.drainEncoder();
  }

  /** Waits until the encoder has written all its frames. Before that it takes no new picture, and stopping it would lose some. */
  private async drainEncoder(): Promise<void> {
    for (let known = -1; known !== this.captureBytes; ) {
      known = this.captureBytes;
      await guarded(pause(WATCH_MS), this.job, STALL_MS, STALLED);
      await this.flushRecording();
    }
  }

  /** Starts or pauses the recorder, its clock and the sound together. */
  private setRunning({ audio }: PhaseContent, on: boolean): void {
    const { recorder, clock } = this;
    if (on === (recorder.state === 'recording')) return;
    if (on) {
      clock.start();
      if (recorder.state === 'inactive') this.startEncoder();
      else recorder.resume();
      audio?.start();
    } else {
      clock.stop();
      audio?.stop();
      recorder.pause();
    }
  }

  /** Starts the video together with the recorder, whose answer comes late. Waiting for it would freeze a frame at every cut. */
  private async startRecording(content: PhaseContent, video?: HTMLVideoElement): Promise<void> {
    const { recorder, job } = this;
    const isFirst = recorder.state === 'inactive';
    const message = isFirst ? '无法启动视频录制。' : '无法继续视频录制。';
    let playing: Promise<void> | undefined;
    const answered = mediaEvent(recorder, isFirst ? 'start' : 'resume', job, ANSWER_MS, message, () => {
      this.setRunning(content, true);
      // A clip on its last frame has already ended, and `play()` would start it from the beginning.
      if (!video || video.ended) return;
      const started = video.play().catch(cause => {
        if (!video.ended) throw new Failure(NO_PLAYBACK, { cause });
      });
      playing = guarded(started, job, 15_000, NO_PLAYBACK);
    });
    await Promise.all([answered, playing]);
  }

  private startEncoder(): void {
    try {
      this.recorder.start(TIMESLICE_MS);
    } catch (error) {
      throw encodingFailure(error);
    }
  }

  private async pauseRecording(content: PhaseContent): Promise<void> {
    const { recorder, job } = this;
    check(job);
    if (recorder.state !== 'recording') return;
    await mediaEvent(recorder, 'pause', job, ANSWER_MS, '暂停视频录制超时。', () => this.setRunning(content, false));
  }

  /** The recorder's own handler runs first, so `captureBytes` includes the data when the wait ends. */
  private flushRecording(): Promise<unknown> {
    return mediaEvent(this.recorder, 'dataavailable', this.job, ANSWER_MS, '读取录制时间戳超时。', () =>
      this.recorder.requestData(),
    );
  }
}
