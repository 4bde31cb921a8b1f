/*
 * Runs the plan code on small hand-made clips, from raw settings through buildPlan to the
 * timeline, hand cuts and captions. Several tests pass the segments that buildPlan returns
 * straight into timelineSegments, splitSegment or keepOwnCuts, so a change in buildPlan can also
 * fail tests further down. Times are seconds, and the sums are chosen to be easy to redo by hand.
 * Warnings and errors are matched by their Chinese wording, so rewording a message means changing
 * it here as well.
 */
import { expect, test } from 'vitest';
import { buildPlan } from './build.ts';
import { captionsForSegment, exportSrt } from './captions.ts';
import { clock } from './clock.ts';
import { isCutByHand, keepOwnCuts } from './own-cuts.ts';
import { frameSettings, normalizeSettings } from './settings.ts';
import { locateTimeline, splitSegment, timelineSegments } from './timeline.ts';
import type { PlanClip, Segment } from './types.ts';

/**
 * Segment.issues is optional, so a missing list counts as an empty one.
 */
const spans = (items: { start: number; end: number }[] = []) => items.map(({ start, end }) => [start, end]);

// A number out of range moves to the nearest limit, so 3 becomes 5, while text that can't be read
// gives the usual value, so '60秒' becomes 120. A choice must match exactly once a number is turned
// into text: 720 is accepted and '720 ' isn't. The watermark loses its outer space and the null
// character before it is cut to 120 characters, which leaves the a and 119 others.
test.each([
  ['episodeDuration', '3', 5],
  ['episodeDuration', ' 60 ', 60],
  ['episodeDuration', '60秒', 120],
  ['episodeDuration', '0x10', 120],
  ['episodeDuration', ' ', 120],
  ['frameZoom', 100.5, 101],
  ['frameX', -50.5, -50],
  ['flash', 0, false],
  ['flash', '0', true],
  ['outputShortSide', 720, '720'],
  ['outputShortSide', '720 ', 'source'],
  ['ratio', '4:3', 'source'],
  ['watermark', ` a\0${'字'.repeat(200)}`, `a${'字'.repeat(119)}`],
] as const)('the setting %s reads %j as %j', (key, given, read) => {
  expect(normalizeSettings({ [key]: given })[key]).toBe(read);
});

test("a segment's own frame changes the framing and nothing else", () => {
  // The zoom of 400 is limited to 300, the mode is ignored, and the project's frameX of 7 stays
  // because the frame doesn't set its own.
  const frame = { frameZoom: 400, mode: 'montage' };
  expect(frameSettings({ frameX: 7 }, { frame })).toEqual(normalizeSettings({ frameX: 7, frameZoom: 300 }));
  expect(frameSettings({}, { kind: 'black', frame }).frameZoom).toBe(100);
});

test('scenes cover a clip exactly once, and problems are marked but never cut out', () => {
  const boundary = { storyBoundary: true, boundaryReason: '转折', boundaryConfidence: 0.65 };
  // The scenes are out of order, overlap between 5 and 10, and include a reversed one that is
  // dropped. The earlier start wins the overlap, so B begins at 10 instead of 5 and loses its
  // story boundary. The stretches 0 to 3 and 20 to 30 have no scene and get an empty key.
  const scenes = [
    { start: 5, end: 20, sceneKey: 'B', ...boundary },
    { start: 3, end: 10, location: ' Old  Town ', ...boundary },
    { start: 9, end: 2, sceneKey: 'reversed' },
  ];
  const plan = buildPlan([{ duration: 0 }, { duration: 30, analysis: { scenes, issues: [{ start: 9, end: 11 }] } }]);
  expect(plan.segments.map(({ start, end, sceneKey, storyBoundary }) => [start, end, sceneKey, storyBoundary])).toEqual([
    [0, 3, '', false],
    [3, 10, 'old town', true],
    [10, 20, 'b', false],
    [20, 30, '', false],
  ]);
  // The clip without a duration gives no segment but still counts, so the ids and labels of the
  // next clip say 2.
  expect(plan.segments[0]).toMatchObject({ id: 'clip-2:segment:1', label: '素材 2' });
  // The issue from 9 to 11 crosses the cut at 10, so each neighbour gets its own part of it.
  expect(plan.segments.map(segment => spans(segment.issues))).toEqual([[], [[9, 10]], [[10, 11]], []]);
  expect(plan.warnings.slice(0, 2)).toEqual([
    '“素材 1”时长无效，无法生成剪辑计划。',
    '“素材 2”有待复核的画面问题，仅作标记，未自动删除素材。',
  ]);
});

test('a montage keeps the middle of the best highlight, or the whole clip if it has no highlight', () => {
  const highlights = [
    { start: 32, end: 40, score: 90 },
    { start: 10, end: 30, score: 90 },
    { start: 0, end: 5, score: 40 },
  ];
  const clips = [{ duration: 40, analysis: { highlights, issues: [{ start: 0, end: 2 }] } }, { duration: 9 }];
  const plan = buildPlan(clips, { mode: 'montage', episodeMode: 'none' });
  // Two highlights share the score of 90, and the one of 20 s is expected although it is listed
  // second. Its middle is 20, and half of the usual 8 s on either side gives 16 to 24. The issue
  // at 0 to 2 lies outside that range, so the warnings don't mention it.
  expect(spans(plan.segments)).toEqual([
    [16, 24],
    [0, 9],
  ]);
  expect(plan.warnings).toEqual(['“素材 2”没有有效的 AI 精彩片段分析，已保留整条素材；未自动猜测精彩内容。']);
});

function twoPlaces(change: object = {}): { clips: PlanClip[]; segments: Segment[] } {
  // These fields are just enough for a flash between the two clips, and `change` can spoil one of
  // them. The capital A has to match the key 'a' of the first clip, which shows that buildPlan
  // evens out the case of both.
  const proof = { sceneChange: true, sceneChangeReason: '换了地点', sceneChangeConfidence: 0.85, sceneFromKey: 'A' };
  const clips = [
    { id: 'a', duration: 10, analysis: { scenes: [{ start: 0, end: 10, sceneKey: 'a' }] } },
    { id: 'b', duration: 5, analysis: { scenes: [{ start: 0, end: 5, sceneKey: 'b', ...proof, ...change }] } },
  ];
  return { clips, segments: buildPlan(clips).segments };
}

// The clips last 10 + 5 s, and the usual flash adds 0.15 s. Each later row takes away one
// condition, so a confidence of 0.85 is enough and 0.84 isn't.
test.each([
  [{}, {}, 15.15],
  [{}, { flash: false }, 15],
  [{ sceneFromKey: 'c' }, {}, 15],
  [{ sceneChangeConfidence: 0.84 }, {}, 15],
  [{ sceneChangeReason: ' ' }, {}, 15],
])('with the scene %j and the settings %j, the clips and any flash last %d s', (change, settings, length) => {
  const { clips, segments } = twoPlaces(change);
  expect(timelineSegments(segments, clips, settings).at(-1)?.timelineEnd).toBeCloseTo(length);
});

test('finds the clip or flash at a time in the project', () => {
  const { clips, segments } = twoPlaces();
  // The empty settings matter: with none at all, timelineSegments would add no flash and the times
  // below would shift by 0.15 s.
  const at = (seconds: number) => locateTimeline(segments, clips, seconds, {});
  // The flash fills 10 to 10.15 and carries the id of the clip after it. Clip b therefore starts
  // at 10.15, and 11.15 is 1 s into it.
  expect(at(10.1)).toMatchObject({ kind: 'black', clipId: 'b', blackOffset: expect.closeTo(0.1) });
  expect(at(11.15)).toMatchObject({ kind: 'video', clipId: 'b', sourceTime: expect.closeTo(1) });
  // The very end still gives a point, the end of the last clip, but a time just 0.00001 s later
  // gives null.
  expect(at(15.15)).toMatchObject({ sourceTime: 5 });
  expect([at(15.15001), at(-1)]).toEqual([null, null]);
});

test('a cut makes two halves with their own data, and both keep the id of the original segment', () => {
  const frame = { frameZoom: 150, frameX: 0, frameY: 0 };
  const segment: Segment = { id: 's', clipId: 'a', start: 10, end: 20, frame, storyBoundary: true, boundaryAt: 10 };
  const [first, second] = splitSegment(segment, 19.95, ['x', 'y']);
  expect([first.end, first.storyBoundary, second.start, second.storyBoundary]).toEqual([19.95, true, 19.95, false]);
  expect(second.frame).not.toBe(first.frame);
  // Cutting a piece again still points to 's', not to 'x', the id of the piece that was cut.
  expect(splitSegment(first, 15, ['v', 'w'])[1].originalSegmentId).toBe('s');
  expect(() => splitSegment(segment, 10.04, ['x', 'y'])).toThrow('0.05 秒');
  expect(() => splitSegment(segment, 10, ['x', 'y'])).toThrow('区间内部');
  expect(() => splitSegment(segment, 15, ['x', 's'])).toThrow('两个不同');
});

const frame = { frameZoom: 120, frameX: 0, frameY: 0 };

test.each<[string, Partial<Segment>, boolean]>([
  ['nothing', {}, false],
  ['the end', { end: 8 }, true],
  ['the end, then typed it back as it was shown', { end: 9.13 }, false],
  ['off', { enabled: false }, true],
  ['off and on again', { enabled: true }, false],
  ['the framing', { frame }, true],
  ['the framing to what the project has', { frame: { ...frame, frameZoom: 100 } }, false],
])('a segment is cut by hand if the user has changed %s: %j %j', (_, change, isCut) => {
  const plan = buildPlan([{ id: 'a', duration: 9.1268 }]);
  expect(isCutByHand({ ...plan.segments[0]!, ...change }, plan.settings)).toBe(isCut);
});

test('a new plan keeps the cuts made by hand, with the new place of their clip and with new scenes and problems', () => {
  // Each scene runs to the end of the clip, with a problem from 3 to 5 s after its start. An empty
  // list gives a clip without analysis results.
  const clip = (id: string, scenes: number[]) => ({
    id,
    duration: 10,
    analysis: {
      scenes: scenes.map(start => ({ start, end: 10, sceneKey: `${id}${start}` })),
      issues: scenes.map(start => ({ start: start + 3, end: start + 5 })),
    },
  });
  const earlier = buildPlan([clip('a', []), clip('b', []), clip('gone', [])]);
  const [a, b, gone] = earlier.segments;
  const segments = [...splitSegment(a, 4, ['x', 'y']), b!, ...splitSegment(gone, 4, ['v', 'w'])];
  // Clip b was left alone, so it takes the new plan's segment. The pieces x and y follow clip a to
  // second place, take its new key and share the problem at 3 to 5 between them. The pieces of the
  // clip that is gone disappear with it.
  const next = keepOwnCuts(buildPlan([clip('b', [0]), clip('a', [0]), clip('new', [])]), { ...earlier, segments });
  expect(next.segments.map(({ id, start, end, sceneKey, issues }) => [id, start, end, sceneKey, spans(issues)])).toEqual([
    ['b:segment:1', 0, 10, 'b0', [[3, 5]]],
    ['x', 0, 4, 'a0', [[3, 4]]],
    ['y', 4, 10, 'a0', [[4, 5]]],
    ['new:segment:1', 0, 10, '', []],
  ]);
});

test('caption times count from the start of the segment, and the subtitle file leaves out empty lines in a text', () => {
  const subtitles = [
    { start: 8, end: 12, text: '你好' },
    { start: 13, end: 14, text: ' ' },
  ];
  expect(captionsForSegment({ subtitles }, { start: 10, end: 20 })).toEqual([{ start: 0, end: 2, text: '你好' }]);
  // The cues are given out of order and come out sorted. The short one would start and end on the
  // same millisecond, so its end moves on by 1 ms. An empty line ends a cue in this format, so one
  // inside a text would cut it off.
  const cues = [
    { start: 90_123.004, end: 90_124, text: '一\r\n \t\r\r\n二' },
    { start: 1.0001, end: 1.0003, text: '短' },
  ];
  expect(exportSrt(cues)).toBe(
    '1\r\n00:00:01,000 --> 00:00:01,001\r\n短\r\n\r\n2\r\n25:02:03,004 --> 25:02:04,000\r\n一\r\n二\r\n',
  );
  // 59.97 rounds up into the next minute, minutes run past 59 without turning into hours, and a
  // negative time shows as zero.
  expect([65.3, 59.97, 6000, -1].map(clock)).toEqual(['01:05.3', '01:00.0', '100:00.0', '00:00.0']);
});
