/*
 * Checks the steps around the recording: choosing the output size, laying out the timeline,
 * painting text, and reading and judging the finished file. No browser or encoder takes part.
 * Painting goes to a fake context that logs its text, and the WebM files are built byte by byte
 * from small helpers, with track 1 as sound and track 2 as picture. This way each expected time
 * can be traced to a block.
 */
import { expect, test } from 'vitest';
import { createJob } from '../../kit/media/clips/job.ts';
import { normalizeSettings } from '../plan/settings.ts';
import type { SourceClip } from '../plan/types.ts';
import { makeTimeline } from './episode-timeline.ts';
import { renderGeometry } from './geometry.ts';
import { paintFrame } from './paint.ts';
import { recordedTiming, requireRecordedDuration, stallWarnings } from './verify.ts';
import { alignRecordedCues, readWebmTiming, compensateSoundDelay } from './webm-timing.ts';

test.each([
  [1920, 1080, { ratio: '16:9' }, [1920, 1080, 30, 13_685_760]],
  [1080, 1920, { ratio: '16:9', outputShortSide: 1080 }, [1922, 1080, 30, 13_700_016]],
  [1280, 720, { ratio: '1:1', outputFps: 24 }, [1280, 1280, 24, 8_650_752]],
  [321, 181, {}, [322, 182, 30, 8_000_000]],
])('a clip of %d × %d with %j gets the right output size and rates', (width, height, settings, geometry) => {
  // Compares by position, so the order of the returned properties matters. The last number is
  // width × height × frame rate × 0.22, such as 1920 × 1080 × 30 × 0.22 = 13,685,760. The smallest
  // clip would get about 387,000 and shows the lower limit. Its odd sides also become even.
  expect(Object.values(renderGeometry([{ width, height }], settings))).toEqual(geometry);
});

test('a project that is too large is refused; its quality is never lowered', () => {
  expect(() => renderGeometry([{ width: 8192, height: 4320 }], { ratio: '16:9' })).toThrow('不会自动降低');
  expect(() => renderGeometry([{ width: 16, height: 16, frameRate: 121 }])).toThrow('不会自动降低');
});

test('a trimmed flash keeps its length, captions count from the episode’s start, and each character is introduced once', () => {
  const characters = [{ start: 0, end: 9, name: ' 林夏 ', characterId: 'lin' }];
  const clip = { id: 'a', file: {}, duration: 9, subtitles: [{ start: 4, end: 6, text: '走吧' }], analysis: { characters } };
  const segments = [
    { id: 'f', clipId: 'a', kind: 'black' as const, start: 0.25, end: 0.75 },
    { id: 's', clipId: 'a', start: 1, end: 5 },
    { id: 't', clipId: 'a', start: 5, end: 12 },
  ];
  // The flash takes 0.5 s, `s` takes 4 s, and `t` is cut at the clip's end of 9 s, so it takes 4 s
  // as well: 8.5 s in all. The subtitle from 4 to 6 crosses the cut at 5 and becomes two cues; the
  // first starts at 0.5 + (4 − 1) = 3.5.
  const timeline = makeTimeline({ segments, effectsPrepared: true }, [clip as unknown as SourceClip], { characters: true });
  expect(timeline.duration).toBe(8.5);
  expect(timeline.cues.map(({ start, end }) => `${start}-${end}`)).toEqual(['3.5-4.5', '4.5-5.5']);
  expect(timeline.introductions).toEqual([{ name: '林夏', start: 0.5, end: 3.5 }]);
});

test('a long caption shrinks to four lines, and a flash carries only the watermark', () => {
  const written: string[] = [];
  const drawing = {
    font: '',
    // Each character is as wide as the current font size, so the measured width follows every
    // change of `font`.
    measureText: (text: string) => ({ width: text.length * Number(/(\d+)px/.exec(drawing.font)?.[1]) }),
    fillText: (text: string) => written.push(`${/\d+px/.exec(drawing.font)} ${text.length}`),
  };
  // Unknown methods do nothing. There is no trap for writing, so a new `font` lands in `drawing`,
  // where the two functions above read it.
  const context = new Proxy(drawing, { get: (target, key) => Reflect.get(target, key) ?? (() => {}) });
  const settings = normalizeSettings({ watermark: '水印' });
  const paint = (video: object | null) =>
    paintFrame(context as never, { width: 720, height: 1280 }, video as never, 1, settings, [
      { start: 0, end: 1, text: '已经说完' },
      { start: 1, end: 2, text: '字'.repeat(75) },
    ]);
  paint({ videoWidth: 720, videoHeight: 1280 });
  // The cue that ends at 1 is already gone at time 1, and the one that starts there is shown.
  // `splice(0)` also empties the log, so the flash is checked alone.
  expect(written.splice(0)).toEqual(['31px 19', '31px 19', '31px 19', '31px 18', '23px 2']);
  paint(null);
  expect(written).toEqual(['23px 2']);
});

/**
 * The size is a single byte, so the data must stay below 127 bytes; 127 would give 0xff, which
 * means "unknown size".
 */
const element = (id: number[], ...data: number[]) => [...id, 0x80 | data.length, ...data];
/**
 * The time is a signed 16-bit number relative to the cluster, so −5 is written as 0xff 0xfb.
 */
const block = (track: number, ms: number) => element([0xa3], 0x80 | track, (ms >> 8) & 0xff, ms & 0xff, 0, 1, 2, 3);
const track = (number: number, type: number) => element([0xae], ...element([0xd7], number), ...element([0x83], type));
/**
 * The size is left unknown, as in a live recording, so blocks can simply be appended after the
 * cluster's time.
 */
const cluster = (ms: number) => [0x1f, 0x43, 0xb6, 0x75, 0xff, ...element([0xe7], ms >> 8, ms & 0xff)];
const OPEN_SEGMENT = [0x18, 0x53, 0x80, 0x67, 0x01, ...Array(7).fill(0xff)];
const HEAD = [...OPEN_SEGMENT, ...element([0x16, 0x54, 0xae, 0x6b], ...track(1, 2), ...track(2, 1)), ...cluster(0)];
const webm = (...parts: number[][]) => new Blob([Uint8Array.from([HEAD, ...parts].flat())]);

test('subtitles follow the frames that were really recorded', async () => {
  const first = [...block(2, -5), ...block(1, 10), ...block(2, 40), ...block(2, 80)];
  const recording = webm(first, block(2, 120), cluster(1000), block(2, 200), block(2, 240));
  const timing = await readWebmTiming(recording, createJob());
  // The frame at −5 ms counts as 0, the sound block is left out, and the later blocks add their
  // cluster's 1000 ms. The duration below is the last frame's time plus one gap of 0.04 s.
  expect(timing.frames.map(frame => frame.time)).toEqual([0, 0.04, 0.08, 0.12, 1.2, 1.24]);
  expect(timing.duration).toBeCloseTo(1.28);
  const cut = HEAD.length + first.length;
  const cues = [{ start: 0, end: 5, text: '话' }];
  const phases = [
    { kind: 'video' as const, startByte: 0, endByte: cut, clockStart: 0, cues },
    { kind: 'black' as const, startByte: cut, endByte: cut, clockStart: 0.9, cues: [] },
    { kind: 'video' as const, startByte: cut, endByte: recording.size, clockStart: 1.05, cues },
  ];
  // The frame at 0.12 s lies behind the cut in the file, but before the last phase's clock start
  // of 1.05 s. That phase's cue therefore begins at 1.2. The first cue ends at 0.9, where the
  // black phase starts.
  expect(alignRecordedCues(phases, timing, 9).cues.flatMap(({ start, end }) => [start, end])).toEqual([
    0,
    0.9,
    1.2,
    timing.duration,
  ]);
});

test('the file tells players to play the sound 50 ms earlier, and has no sound before the picture', async () => {
  const recording = webm(block(2, 0), block(1, 20), block(2, 40), block(1, 80));
  const size = (bytes: number) => [1, 0, 0, 0, 0, 0, 0, bytes];
  const sound = [...element([0xd7], 1), ...element([0x83], 2), 0x56, 0xaa, 0x84, 0x02, 0xfa, 0xf0, 0x80];
  const tracks = [0xae, ...size(sound.length), ...sound, ...track(2, 1)];
  const head = [...OPEN_SEGMENT, 0x16, 0x54, 0xae, 0x6b, ...size(tracks.length), ...tracks, ...cluster(0)];
  // Only the element's ID changes, to the one for filler, so its length stays the same. Played 50
  // ms earlier, the sound at 20 ms would precede the picture, while the one at 80 ms moves to 30
  // ms and stays.
  const crossedOut = block(1, 20).with(0, 0xec);
  const told = [...head, ...block(2, 0), ...crossedOut, ...block(2, 40), ...block(1, 80)];
  const changed = compensateSoundDelay(recording, await readWebmTiming(recording, createJob()));
  expect([...new Uint8Array(await changed.arrayBuffer())]).toEqual(told);
});

test('a recording with sound but no frames is refused; if the container is cut off, the frame times are unknown', async () => {
  await expect(recordedTiming(webm(block(1, 0), block(1, 2000)), createJob())).rejects.toThrow('没有可解码的视频画面');
  // Without its last byte, the final block is incomplete. The result is `null` rather than an
  // error.
  expect(await recordedTiming(webm(block(2, 0), block(2, 40).slice(0, -1)), createJob())).toBeNull();
});

test.each([
  [10, 9.92],
  [30, 29.85],
  [100, 99.75],
])('the recording of an episode of %d s must last at least %d s', (planned, least) => {
  const geometry = renderGeometry([{ width: 320, height: 180 }]);
  // One millisecond on either side pins the limit. The allowed shortfall is 0.08, 0.15 and 0.25 s,
  // so it doesn't grow in proportion to the length.
  expect(() => requireRecordedDuration(least + 0.001, planned, geometry)).not.toThrow();
  expect(() => requireRecordedDuration(least - 0.001, planned, geometry)).toThrow('编码结果时长异常');
});

test('a warning says that an episode will not run smoothly', () => {
  // The plan is 10 s at 24 frames per second, or 240 frames: 230 are enough, but 190 are only 79%.
  // A frame count of `null` gives no warning about frames.
  const warned = (duration: number, frames: number | null) => stallWarnings({ duration, frames }, 10, 24).join();
  expect(warned(10.1, 230)).toBe('');
  expect(warned(10.1, null)).toBe('');
  expect(warned(15, 360)).toContain('比计划长 5.0 秒');
  expect(warned(10, 190)).toContain('只录到约 79% 的画面帧');
});
