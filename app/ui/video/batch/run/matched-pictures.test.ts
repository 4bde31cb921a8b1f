/*
 * Sorts sample shots against a library in which two pictures share a name, and checks which count
 * as bare and which as ambiguous.
 */
import { expect, test } from 'vitest';
import { PlanCache } from '../../planning/plan-cache.ts';
import { matchedPictures } from './matched-pictures.ts';

test('finds shots that got no picture, and shots with a name that several pictures share', () => {
  const plans = new PlanCache();
  const names = ['沈青梧', '沈青梧', '斗笠客', '客栈'];
  const voice = { id: 'voice', name: '斗笠客', kind: 'audio' };
  // Only images count as sharing a name, so this voice doesn't make 斗笠客 ambiguous.
  plans.use([...names.map((name, index) => ({ id: String(index), name, kind: 'character' })), voice], {});
  const texts = {
    both: '沈青梧走进客栈。',
    neither: '主体：沈青梧=@，客栈=@',
    speaker: '主体：客栈=@\n台词：沈青梧：“走。”',
    'one picture and its voice': '主体：斗笠客=@',
    bare: '主体：沈青梧=@',
  };
  const shots = Object.entries(texts).map(([id, text]) => ({ id, text }));
  // Has the same text as `both`, but its `selection` keeps it out of both lists.
  const chosen = { id: 'chosen', text: texts.both, selection: [{ assetId: '0', name: '沈青梧' }] };
  const { bare, ambiguous } = matchedPictures([...shots, chosen], plans);
  expect([bare, ambiguous].map(found => found.map(({ id }) => id))).toEqual([['bare'], ['both', 'neither', 'speaker']]);
});
