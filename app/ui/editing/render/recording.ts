// One recording, made in phases. The recorder stands still between them, so that opening and seeking the next clip never
// reach the output; the capture clock counts only the time that was recorded.
import { Failure } from '../../../rules/failure.ts';
import { EPSILON } from '../../kit/media/clips/clip.ts';
import { check, guarded, type MediaJob, mediaEvent, type Settle, wait } from '../../kit/media/clips/job.ts';
import { type Capture, encodingFailure, everyFrame, openRecorder } from './encoder.ts';
import { FramePacer, type PacedSource } from './pacing.ts';
import type { RecordingPhase } from './webm-timing.ts';

const TIMESLICE_MS = 250;
const WATCH_MS = 250;
const STALL_MS = 15_000;
const ANSWER_MS = 10_000;
const STALLED = '素材播放停滞，请保持页面可见后重试。';

export class CaptureClock {
  private captureClock = 0;
  private phaseClockStart: number | null = null;

  /** Seconds recorded so far. */
  activeCaptureTime(): number {
    return this.captureClock + (this.phaseClockStart === null ? 0 : Math.max(0, performance.now() - this.phaseClockStart) / 1000);
  }

  start(): void {
    this.phaseClockStart = performance.now();
  }

  stop(): void {
    this.captureClock = this.activeCaptureTime();
    this.phaseClockStart = null;
  }
}

/** What one phase shows and sounds. A mute export has no `audio`. */
interface PhaseContent {
  paint(): void;
  audio?: { start(): void; stop(): void };
}

export class Recording {
  readonly phases: RecordingPhase[] = [];
  private readonly chunks: Blob[] = [];
  private readonly recorder: MediaRecorder;
  private captureBytes = 0;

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
  }

  /** Notes which bytes and which time belong to what `record` records. */
  async phase(about: Pick<RecordingPhase, 'kind' | 'clipId' | 'cues'>, record: () => Promise<void>): Promise<void> {
    const start = { startByte: this.captureBytes, clockStart: this.clock.activeCaptureTime() };
    await record();
    await this.flushRecording();
    this.phases.push({ ...about, ...start, endByte: this.captureBytes });
  }

  /** Plays from where the video stands to the first display frame at or after the segment's end. */
  playSegment(source: PacedSource, content: PhaseContent, onProgress: (time: number) => void): Promise<void> {
    const { video, end } = source;
    const length = end - video.currentTime;
    return this.record(content, source, ({ resolve, reject, ended }) => {
      const began = performance.now();
      let progress = { time: video.currentTime, at: began };
      function testEnd(): void {
        if (!video.ended && video.currentTime < end - 0.001) return;
        if (video.currentTime < end - 0.15) reject(new Failure('素材提前结束，无法完整导出所选片段。'));
        else resolve();
      }
      function watch(): void {
        testEnd();
        const now = performance.now();
        if (video.currentTime - progress.time > EPSILON) progress = { time: video.currentTime, at: now };
        const isStalled = now - progress.at > STALL_MS || now - began > (length + 35) * 1000;
        if (isStalled) reject(new Failure(STALLED));
        if (!ended.aborted) onProgress(video.currentTime);
      }
      const timer = setInterval(watch, WATCH_MS);
      ended.addEventListener('abort', () => clearInterval(timer));
      video.addEventListener('ended', testEnd, { signal: ended });
      video.addEventListener('error', () => reject(new Failure('素材播放或解码失败，请检查视频文件。')), { signal: ended });
      return testEnd;
    });
  }

  flashBlack(seconds: number, content: PhaseContent): Promise<void> {
    return this.record(content, null, ({ resolve, reject, ended }) => {
      const end = performance.now() + seconds * 1000;
      const stalled = () => reject(new Failure('转场渲染停滞，请保持页面可见。'));
      const timer = setTimeout(stalled, Math.max(5000, seconds * 1000 + 3000));
      ended.addEventListener('abort', () => clearTimeout(timer));
      return () => performance.now() >= end && resolve();
    });
  }

  async finish(): Promise<Blob> {
    const { recorder, job } = this;
    const type = recorder.mimeType || this.mime;
    await mediaEvent(recorder, 'stop', job, 15_000, '封装视频超时，请重试。', () => recorder.stop());
    check(job);
    const blob = new Blob(this.chunks.splice(0), { type });
    if (!blob.size) throw new Failure('没有录制到有效的视频数据。');
    return blob;
  }

  /** One phase from start to pause. `watch` settles it, and returns what is to be tested on every display frame. */
  private async record(content: PhaseContent, source: PacedSource | null, watch: (settle: Settle<void>) => () => void) {
    const { job } = this;
    check(job);
    if (document.hidden) throw new Failure('页面已切到后台，请保持剪辑页面可见后重新导出。');
    const pacer = new FramePacer(this.capture, source);
    const painting = new AbortController();
    let afterPaint = () => {};
    try {
      everyFrame(job, painting.signal, () => {
        pacer.step(content.paint);
        afterPaint();
      });
      await this.startRecording(content, source?.video);
      await wait<void>(job, null, settle => {
        afterPaint = watch(settle);
      });
    } finally {
      painting.abort();
      source?.video.pause();
    }
    if (pacer.isOverdue) await this.closePicture(pacer);
    await this.pauseRecording(content);
  }

  /** A busy page may reach the end long after its last frame. Without one more, the picture would end before the sound. */
  private closePicture(pacer: FramePacer): Promise<unknown> {
    pacer.repeat();
    const captured = new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)));
    return guarded(captured, this.job, STALL_MS, STALLED);
  }

  /** Playback begins in the same task as the recorder: waiting for its late answer would freeze a frame at every cut. */
  private async startRecording({ audio }: PhaseContent, video?: HTMLVideoElement): Promise<void> {
    const { recorder, job } = this;
    const isFirst = recorder.state === 'inactive';
    let playing: Promise<void> | undefined;
    const message = isFirst ? '无法启动视频录制。' : '无法继续视频录制。';
    await mediaEvent(recorder, isFirst ? 'start' : 'resume', job, ANSWER_MS, message, () => {
      this.clock.start();
      if (isFirst) this.startEncoder();
      else recorder.resume();
      audio?.start();
      if (!video) return;
      playing = guarded(video.play(), job, 15_000, '浏览器无法播放素材，请重新点击导出。');
      playing.catch(() => {});
    });
    await playing;
  }

  private startEncoder(): void {
    try {
      this.recorder.start(TIMESLICE_MS);
    } catch (error) {
      throw encodingFailure(error);
    }
  }

  private async pauseRecording({ audio }: PhaseContent): Promise<void> {
    const { recorder, job } = this;
    check(job);
    if (recorder.state !== 'recording') return;
    await mediaEvent(recorder, 'pause', job, ANSWER_MS, '暂停视频录制超时。', () => {
      this.clock.stop();
      audio?.stop();
      recorder.pause();
    });
  }

  /** The recorder's own handler runs first, so `captureBytes` includes the data when the wait ends. */
  private flushRecording(): Promise<unknown> {
    return mediaEvent(this.recorder, 'dataavailable', this.job, ANSWER_MS, '读取录制时间戳超时。', () =>
      this.recorder.requestData(),
    );
  }
}
