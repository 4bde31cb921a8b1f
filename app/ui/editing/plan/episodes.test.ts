/*
 * Checks how a project timeline is cut into episodes and how episode numbers are read from file
 * names. Most cases go through `split`, which builds matching clips and segments from a list of
 * lengths and hands them to `splitEpisodes` with partial settings. They compare lengths, names and
 * warnings, and that episodes follow each other without gaps while their own segments start again
 * at 0.
 */
import { expect, test } from 'vitest';
import { filenameEpisode } from './episode-numbers.ts';
import { splitEpisodes } from './episodes.ts';
import type { PlanClip, Segment } from './types.ts';

/** One clip and one segment for each length. */
function split(settings: object, lengths: number[], change: (at: number) => Partial<Segment & PlanClip> = () => ({})) {
  // The same patch goes into the clip and its segment, so `change` may set fields of either, such
  // as `name` or `storyBoundary`.
  const clips = lengths.map((duration, at) => ({ id: `c${at}`, duration, ...change(at) }));
  const segments = lengths.map((end, at) => ({
    id: `s${at}`,
    clipId: `c${at}`,
    start: 0,
    end,
    sceneKey: `k${at}`,
    ...change(at),
  }));
  return splitEpisodes(segments, settings, clips);
}
/**
 * With a target of 100, an episode of whole scenes may last 70 to 130 seconds.
 */
const SCENES = { episodeMode: 'scene', episodeDuration: 100 };

// The rows around 120 seconds test the short rest: 2.9 seconds join the last episode, exactly 3
// don't. After a first ending set to 119, even a rest of 2 seconds stays separate. Of five
// 40-second scenes, 80 and 120 miss the target of 100 equally, and the shorter wins.
test.each([
  [{ episodeMode: 'none' }, [300, 20], [320]],
  [{ episodeMode: 'duration' }, [300], [120, 120, 60]],
  [{ firstEpisodeDuration: 90, secondEpisodeDuration: 100 }, [150, 250], [90, 100, 120, 90]],
  [{ episodeMode: 'duration' }, [242.9], [120, 122.9]],
  [{}, [123], [120, 3]],
  [{}, [60, 62], [122]],
  [{ firstEpisodeDuration: 119 }, [121], [119, 2]],
  [SCENES, [40, 40, 40, 40, 40], [80, 120]],
  [SCENES, [150, 30, 30], [150, 60]],
  [SCENES, [30, 150, 30], [30, 150, 30]],
])('the settings %j cut clips of %j seconds into episodes of %j seconds', (settings, lengths, expected) => {
  const episodes = split(settings, lengths);
  expect(episodes.map(episode => episode.duration)).toEqual(expected);
  expect(episodes.map(episode => episode.timelineStart)).toEqual([
    0,
    ...episodes.slice(0, -1).map(episode => episode.timelineEnd),
  ]);
  expect(episodes.every(episode => episode.segments[0]?.timelineStart === 0)).toBe(true);
});

test('split by scenes, an episode ends at a story boundary rather than a nearer cut, and not within a line of dialogue', () => {
  // The boundary is at the start of the fourth clip, so 120 now beats 80.
  const story = split(SCENES, [40, 40, 40, 40, 40], at => ({ storyBoundary: at === 3 }));
  expect(story.map(episode => episode.duration)).toEqual([120, 80]);
  // Two scenes of one clip meet at 100, inside the line from 99 to 101. They stay together as 200
  // seconds, beyond the limit of 130, hence the warning.
  const halves = [0, 100].map(start => ({ id: `s${start}`, clipId: 'c', start, end: start + 100, sceneKey: `k${start}` }));
  const [whole, ...more] = splitEpisodes(halves, SCENES, [
    { id: 'c', duration: 200, subtitles: [{ start: 99, end: 101, text: '话' }] },
  ]);
  expect(more).toEqual([]);
  expect(whole?.warnings).toEqual([expect.stringContaining('第1集包含超出目标时长')]);
});

test('cuts inside a flash or a caption are reported', () => {
  // The first episode is full 0.1 seconds into the flash after the 9.9-second clip. Its remainder
  // opens the second episode, and both episodes warn.
  const flash = split({ episodeMode: 'duration', episodeDuration: 10 }, [9.9, 5], () => ({
    sceneChange: true,
    sceneFromKey: 'k0',
  }));
  expect(flash.map(episode => episode.warnings[0])).toEqual(Array(2).fill(expect.stringContaining('闪黑转场内')));
  expect(flash[1]?.segments[0]).toMatchObject({
    kind: 'black',
    start: expect.closeTo(0.1),
    originalSegmentId: 'transition:s0:s1',
  });
  // The line spans the cuts at 120, 240 and 360. The first two are hook endings, the third uses
  // the fixed length, and the last episode simply ends with the project.
  const spoken = split({}, [400], () => ({ subtitles: [{ start: 0, end: 399, text: '话' }] }));
  expect(spoken.map(episode => episode.warnings[0]?.slice(0, 4))).toEqual(['手工钩子', '手工钩子', '固定时长', undefined]);
});

test('neighbouring clips are grouped by the episode in their file names, and never reordered', () => {
  const names = ['第1集 a', '第1集 b', '第2集', 'x', '第1集 c'];
  // The second run of `第1集` stays a separate episode with a warning, as does the clip without a
  // number.
  const episodes = split({ episodeMode: 'filename' }, [1, 1, 1, 1, 1], at => ({ name: names[at] }));
  expect(episodes.map(({ name, duration, warnings }) => `${name} ${duration} ${warnings.length}`)).toEqual([
    '第1集 2 0',
    '第2集 1 0',
    '未分集素材 1 1',
    '第1集 1 1',
  ]);
});

test.each(
  Object.entries({
    EP03: 3,
    '02集': 2,
    剧名第十二集花絮: 12,
    'Episode 7 final': 7,
    第一百零五集: 105,
    第二〇二集: 202,
    scene2: null,
    ep12345: null,
  }),
)('%s is episode %s', (name, number) => {
  expect(filenameEpisode({ name, duration: 1 })).toBe(number);
});
