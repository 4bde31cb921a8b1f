/*
 * Checks with a small subclass that Store bundles changes, ignores equal values and lets a watcher
 * leave.
 */
import { expect, test, vi } from 'vitest';
import { Store } from './store.ts';

class Shelf extends Store {
  readonly books: readonly string[] = [];
  readonly open: boolean = false;
}

test('several changes in a row cause one call of the watchers, and a value that stays the same causes none', async () => {
  const shelf = new Shelf();
  const draw = vi.fn();
  const leave = shelf.onChange(draw);
  shelf.set({ books: ['a'] });
  shelf.set({ open: true });
  expect(draw).not.toHaveBeenCalled();
  // The first `set` queued the watchers as a microtask, so they run before this await continues.
  await Promise.resolve();
  shelf.set({ open: true });
  await Promise.resolve();
  expect(draw).toHaveBeenCalledTimes(1);
  leave();
  shelf.changed();
  await Promise.resolve();
  expect(draw).toHaveBeenCalledTimes(1);
});
