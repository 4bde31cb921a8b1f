/*
 * Drives the progress meter with a clock that moves only when a test moves it, so each estimate
 * can be worked out by hand. Tasks given to one `serve` call overlap in time, and separate calls
 * run one after another.
 */
import { expect, test } from 'vitest';
import { type ProgressKind, RozudovuEditProgress } from './progress.ts';

/** Tasks of 30 s each, with ids such as s1 for speech and v2 for vision. */
function meterOf(ids: string[], serialKinds = false) {
  const time = { now: 0 };
  const tasks = ids.map(id => ({ id, kind: (id[0] === 's' ? 'speech' : 'vision') as ProgressKind, weight: 30 }));
  const meter = RozudovuEditProgress.create(tasks, { now: () => time.now, serialKinds });
  function serve(ms: number, ...together: string[]): void {
    for (const id of together) meter.start(id);
    time.now += ms;
    for (const id of together) meter.complete(id);
  }
  return { meter, time, serve, remaining: () => meter.snapshot().remainingSeconds };
}

test('there is no estimate until each kind of task that remains has been measured', () => {
  const { meter, serve, remaining } = meterOf(['s1', 's2', 's3', 'v1', 'v2']);
  serve(6000, 's1');
  meter.complete('v1', { cached: true });
  expect(remaining()).toBeNull();
  meter.fail('v2');
  // Speech took 6 s for 30 s of source, so two more tasks need 12 s. The cached vision task
  // measures nothing, but once v2 has failed no vision work remains.
  expect(remaining()).toBe(12);
});

test('a late task raises the estimate, and tasks that ran in parallel are expected to run in parallel again', () => {
  const late = meterOf(['s1', 's2']);
  late.serve(6000, 's1');
  late.meter.start('s2');
  late.time.now += 9000;
  // After 9 s the task is past the expected 6 s, so the expectation rises to 9 s. A fifth of that,
  // 1.8 s, is kept as remaining and rounds up to 2.
  expect(late.remaining()).toBe(2);
  const parallel = meterOf(['s1', 's2', 's3', 's4']);
  parallel.serve(6000, 's1', 's2');
  expect(parallel.remaining()).toBe(6);
});

test.each([
  [true, 30],
  [false, 20],
])('with `serialKinds: %s`, 10 s of speech and 20 s of vision take %d s', (serial, seconds) => {
  const { serve, remaining } = meterOf(['s1', 's2', 'v1', 'v2'], serial);
  serve(10_000, 's1');
  serve(20_000, 'v1');
  expect(remaining()).toBe(seconds);
});

test('unfinished work is never reported as complete, and a finished meter no longer changes', () => {
  const { meter, time, serve } = meterOf(['s1', 's2']);
  serve(1000, 's1');
  // The clock goes back here, but the meter stays at 1000 ms, so the elapsed time is 1 s.
  time.now = 900;
  expect([meter.start('s2'), meter.start('s2'), meter.finish(), meter.finish(), meter.complete('s2')]).toEqual([
    true,
    false,
    true,
    false,
    false,
  ]);
  time.now = 5000;
  expect(meter.snapshot()).toMatchObject({ status: 'incomplete', percent: 50, pending: 1, active: 0, elapsedSeconds: 1 });
  expect(() => meterOf(['s1', 's1'])).toThrow(TypeError);
});
