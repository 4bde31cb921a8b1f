// Decides on which display frames the canvas is painted and captured. A separate timer would not stay in step with the clip's
// frames: it would sometimes capture one frame twice and miss the next.
import { timeOf, withFrame } from '../../kit/media/clips/clip.ts';
import type { Capture } from './encoder.ts';

const FRAME_RATE_TOLERANCE = 0.5;
/** After this many intervals without a new frame, the picture is captured again, so that it lasts as long as the sound. */
const OVERDUE_INTERVALS = 2;

export interface PacedSource {
  video: HTMLVideoElement;
  frameRate?: number;
  /** The start and end of the segment, in the clip's time. */
  start: number;
  end: number;
}

/** Draws the given frame of the clip or, without one, the current picture. */
export type Paint = (frame: VideoFrame | null) => void;

/** Serves one phase of a recording. Without a clip, or if its frame rate is too low, the clock decides when a frame is due. */
export class FramePacer {
  private readonly began = performance.now();
  private capturedAt = Number.NEGATIVE_INFINITY;
  private slot = Number.NaN;

  constructor(
    private readonly capture: Capture,
    private readonly source: PacedSource | null,
  ) {}

  private get isOverdue(): boolean {
    return performance.now() - this.capturedAt > (OVERDUE_INTERVALS * 1000) / this.capture.geometry.frameRate;
  }

  /** Paints and captures each frame that is due. Stops at the segment's end, but always captures a first frame. */
  step(paint: Paint): void {
    if (this.source) withFrame(this.source.video, frame => this.stepWith(frame, paint));
    else this.stepWith(null, paint);
  }

  private stepWith(frame: VideoFrame | null, paint: Paint): void {
    const { source } = this;
    const { frameRate } = this.capture.geometry;
    const time = frame ? timeOf(frame) : (source?.video.currentTime ?? 0);
    if (source && time >= source.end && !Number.isNaN(this.slot)) return;
    const followsClip = (source?.frameRate ?? 0) >= frameRate - FRAME_RATE_TOLERANCE;
    // Video files round the times of their frames. Adding 0.25 keeps a frame from falling into the slot before its own.
    const slot = Math.floor((followsClip ? time : (performance.now() - this.began) / 1000) * frameRate + 0.25);
    if (slot === this.slot && !this.isOverdue) return;
    this.slot = slot;
    paint(frame);
    this.request();
  }

  /** Captures the last picture once more. */
  repeat(): void {
    const { context } = this.capture;
    context.drawImage(context.canvas, 0, 0);
    this.request();
  }

  private request(): void {
    this.capturedAt = performance.now();
    for (const track of this.capture.stream.getVideoTracks()) (track as CanvasCaptureMediaStreamTrack).requestFrame();
  }
}
