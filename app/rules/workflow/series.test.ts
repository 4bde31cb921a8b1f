/*
 * Checks how a novel is divided into parts, which texts are refused, how the system prompt depends
 * on a target length, and how jobs are counted by episode. Lengths are in UTF-16 units, so an
 * emoji counts as two.
 */
import { expect, it } from 'vitest';
import { episodeGroups } from './episode-scope.ts';
import { adaptationPayload, novelParts, validateEpisode } from './series.ts';

const withBreakAt = (index: number) => `${'字'.repeat(index)}\n${'字'.repeat(999 - index)}`;

// The first part is planned to end at 334, and a break must lie beyond 200.4 to be used. The one
// at 300 ends the part at 301, leaving 699 for 350 and 349; the one at 150 is too early. Four
// emoji are 8 units: the planned end 3 would cut a pair, so it moves to 4.
it.each([
  ['字'.repeat(1000), [334, 333, 333]],
  [withBreakAt(300), [301, 350, 349]],
  [withBreakAt(150), [334, 333, 333]],
  ['😀'.repeat(4), [4, 2, 2]],
])('divides a novel evenly, at a near line break and never within a character (%#)', (source, lengths) => {
  expect(novelParts(source, 3).map(({ text }) => text.length)).toEqual(lengths);
});

it.each([
  [() => novelParts('字'.repeat(30_000), 2), '单集原文超过 12000 字'],
  [() => novelParts('字字      ', 2), '出现空白分集'],
  [() => novelParts('字', 2), '原文过短'],
  [() => validateEpisode({ name: ' ', text: '字' }), '集名须为'],
])('refuses a text that can’t become an episode (%#)', (work, message) => expect(work).toThrow(message));

it('mentions a target length only if there is one', () => {
  const system = (targetSeconds?: number) => adaptationPayload({ text: '字', targetSeconds }, 'm').messages[0]?.content;
  expect(system()).toContain('不预设目标时长');
  expect(system(90)).toContain('创作预算');
});

it('groups jobs by episode, and counts a successful one only after it is saved', () => {
  const jobs = [
    { index: 2, state: 'failed' },
    { index: 1, state: 'succeeded' },
  ] as const;
  expect(episodeGroups(jobs)).toEqual([{ key: '""', label: '未设置集数', indices: [1, 2], complete: 0, failed: 1 }]);
});
