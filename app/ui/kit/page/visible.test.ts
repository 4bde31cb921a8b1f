/*
 * Exercises `poll` on a fake clock, so that waits of seconds pass at once and call counts can be
 * checked just before and just after a run is due. The workspace is replaced by an object whose
 * `isActive` reads the shared `active` flag, which `show` changes before it sends the event that
 * `poll` listens to. Each test hands its `stop` to the shared variable, and the cleanup ends that
 * loop before real timers return.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { poll } from './visible.ts';

let active: boolean;
let stop = () => {};
beforeEach(() => {
  // `performance` is faked as well, because `poll` measures the gap between runs with
  // `performance.now()`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  active = true;
  Object.assign(window, { RozudovuWorkspace: { isActive: () => active } });
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});
const show = (shown: boolean) => {
  active = shown;
  window.dispatchEvent(new Event('workspace:visibility'));
};

it('pauses while the page is hidden, and runs immediately when the page is shown again', async () => {
  const work = vi.fn(async () => {});
  ({ stop } = poll(work, { everyMs: 1000 }));
  await vi.advanceTimersByTimeAsync(2100);
  expect(work).toHaveBeenCalledTimes(2);
  show(false);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(work).toHaveBeenCalledTimes(2);
  show(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(work).toHaveBeenCalledTimes(3);
});

it('keeps the minimum gap, never runs twice at the same time, and runs again if asked during a run', async () => {
  let finish = () => {};
  const work = vi.fn(() => new Promise<void>(resolve => (finish = resolve)));
  const running = poll(work, { everyMs: 10_000, gapMs: 3000 });
  stop = running.stop;
  running.now();
  await vi.advanceTimersByTimeAsync(0);
  running.now();
  await vi.advanceTimersByTimeAsync(1000);
  expect(work).toHaveBeenCalledTimes(1);
  // The run began at 0 and ends at 1000, so the requested rerun still waits until 3000: none at
  // 2900, one by 3100.
  finish();
  await vi.advanceTimersByTimeAsync(1900);
  expect(work).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(200);
  expect(work).toHaveBeenCalledTimes(2);
});

it('continues after a failure, more slowly with `backOffMs`', async () => {
  const work = vi.fn(async () => {
    throw new Error('offline');
  });
  ({ stop } = poll(work, { everyMs: 1000, backOffMs: failures => failures * 5000 }));
  await vi.advanceTimersByTimeAsync(1000);
  // The failure at 1000 sets a wait of 1 * 5000, so the second run is due at 6000, not at 2000.
  await vi.advanceTimersByTimeAsync(4900);
  expect(work).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(200);
  expect(work).toHaveBeenCalledTimes(2);
});
