/*
 * Plays an opening and then a clip of four seconds through a `Recording`, on simulated time and
 * with a recorder that answers late. The fake recorder and clip copy just the states, events and
 * clock that the recording reads. Both openings must leave the second clip complete and its sound
 * at the right time in the episode.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createJob } from '../../kit/media/clips/job.ts';
import type { Capture } from './encoder.ts';
import { CaptureClock, Recording } from './recording.ts';

let delay = 0;

/** A recorder whose encoder takes the first frame `delay` milliseconds after the start. */
class LateRecorder extends EventTarget {
  state = 'inactive';
  private become(state: string, event: string, ms = 0): void {
    // The state changes at once and only the event is late, so code that checks `state` sees a
    // running recorder before the encoder has begun.
    this.state = state;
    setTimeout(() => this.dispatchEvent(new Event(event)), ms);
  }
  start = () => this.become('recording', 'start', delay);
  pause = () => this.become('paused', 'pause');
  resume = () => this.become('recording', 'resume');
  requestData = () => this.dispatchEvent(new Event('dataavailable'));
}

/** A clip that plays in real time, from 0 on. */
class Clip extends EventTarget {
  private played = 0;
  private since: number | null = null;
  constructor(readonly duration: number) {
    super();
  }
  get currentTime(): number {
    const running = this.since === null ? 0 : (performance.now() - this.since) / 1000;
    return Math.min(this.duration, this.played + running);
  }
  get ended(): boolean {
    return this.currentTime === this.duration;
  }
  play = async () => {
    // A second `play()` must not reset the start, or the time played since the first would be
    // lost.
    this.since ??= performance.now();
  };
  pause = () => {
    // Read the time before clearing `since`, because `currentTime` depends on it.
    this.played = this.currentTime;
    this.since = null;
  };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('MediaRecorder', LateRecorder);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['flash', 500],
  ['flash', 1500],
  ['short clip', 1500],
])('the clip after an opening %s is complete and in sync even if the recorder begins %d ms late', async (opening, ms) => {
  delay = ms;
  const clock = new CaptureClock();
  const capture = { geometry: { frameRate: 24 }, stream: { getVideoTracks: () => [] } } as unknown as Capture;
  const recording = new Recording(capture, '', clock, createJob());
  const first = 0.3;
  let soundBegan = Number.NaN;
  const play = (clip: Clip, from: number) => {
    const video = clip as unknown as HTMLVideoElement;
    const audio = { start: () => (soundBegan = clock.episodeTime()), stop() {} };
    const segment = { video, frameRate: 24, start: 0, end: clip.duration, until: from + clip.duration };
    return recording.playSegment(segment, { paint() {}, audio }, () => {});
  };
  const second = new Clip(4);
  // Not awaited here: the recording can only go on while the timers are advanced below.
  const recorded = (async () => {
    await (opening === 'flash' ? recording.flashBlack(first, { paint() {} }) : play(new Clip(first), 0));
    await play(second, first);
  })();
  await vi.advanceTimersByTimeAsync(10_000);
  await recorded;
  // The clip must reach its last frame, past about 3.96 s, and its sound must begin within 0.05 s
  // of 0.3 s.
  expect(second.currentTime).toBeGreaterThan(4 - 1 / 24);
  expect(soundBegan).toBeCloseTo(first, 1);
});
