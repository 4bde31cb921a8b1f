import { expect, test, vi } from 'vitest';
import { Store } from './store.ts';

class Shelf extends Store {
  readonly books: readonly string[] = [];
  readonly open: boolean = false;
}

test('watchers are called once at the end of a turn, and only if something has changed', async () => {
  const shelf = new Shelf();
  const draw = vi.fn();
  const leave = shelf.onChange(draw);
  shelf.set({ books: ['a'] });
  shelf.set({ open: true });
  expect(draw).not.toHaveBeenCalled();
  await Promise.resolve();
  shelf.set({ open: true });
  await Promise.resolve();
  expect(draw).toHaveBeenCalledTimes(1);
  leave();
  shelf.changed();
  await Promise.resolve();
  expect(draw).toHaveBeenCalledTimes(1);
});
