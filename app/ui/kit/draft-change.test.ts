/*
 * Checks that the undos from `remember` put the draft back when the save given to `changeDraft`
 * rejects.
 */
import { expect, test } from 'vitest';
import { changeDraft, remember } from './draft-change.ts';

test('a failed save restores the remembered fields, including absent ones and changed lists', async () => {
  const first: { title?: string; note?: string } = { title: 'one' };
  const episodes = [first];
  const draft: { episodes: (typeof first)[]; mode?: string; name: string } = { episodes, name: 'old' };
  const change = () => {
    episodes.push({});
    Object.assign(draft, { episodes: [], mode: 'script', name: 'new' });
    delete first.title;
    first.note = 'added';
  };
  const saving = changeDraft([remember(draft, 'episodes', 'mode'), remember(first)], change, () =>
    Promise.reject(new Error('disk full')),
  );
  await expect(saving).rejects.toThrow('disk full');
  // `toStrictEqual` also fails on a `mode` that is present but undefined. The title comes back
  // only because `first` is remembered separately.
  expect(draft).toStrictEqual({ episodes: [{ title: 'one' }], name: 'new' });
  expect(draft.episodes).toBe(episodes);
});
