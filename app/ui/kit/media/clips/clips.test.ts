/*
 * Checks without any real video how jobs pass on failures and release resources, how waits end,
 * where a clip is sampled and how speech becomes WAV.
 */
import { expect, test, vi } from 'vitest';
import { sampleTimes } from './clip.ts';
import { abort, check, childJob, createJob, dispose, fail, guarded, mediaEvent } from './job.ts';
import { wavBlob } from './speech.ts';

test("a failed job ends its children's waits with its own error, and the children are released first", async () => {
  const released: string[] = [];
  const parent = createJob('export');
  const child = childJob(parent, 'render-episode');
  parent.cleanups.add(() => released.push('parent'));
  child.cleanups.add(() => {
    released.push('child');
    throw new Error('a release that fails stops no other');
  });
  // Neither wait can finish by itself, so within the minute only the parent's failure can end
  // them.
  const waits = [
    guarded(new Promise(() => {}), child, 60_000, '超时'),
    mediaEvent(new EventTarget(), 'seeked', child, 60_000, '超时'),
  ];
  fail(parent, new Error('页面已切到后台'));
  for (const waiting of waits) await expect(waiting).rejects.toThrow('页面已切到后台');
  expect(released).toEqual(['child', 'parent']);
});

test('a resource that is added after a cancellation is still released with the job', () => {
  const job = createJob();
  const late = vi.fn();
  abort(job);
  expect(() => check(job)).toThrow(expect.objectContaining({ name: 'AbortError' }));
  // The order matters: this stands for an opening that finishes after the job was cancelled.
  job.cleanups.add(late);
  dispose(job);
  expect(late).toHaveBeenCalledOnce();
});

test('a wait notices an event that its own trigger dispatches, and has its own time limit', async () => {
  const target = new EventTarget();
  const job = createJob();
  // The event fires while the trigger runs, so the listener must be in place before that.
  await mediaEvent(target, 'start', job, 60_000, '超时', () => target.dispatchEvent(new Event('start')));
  await expect(mediaEvent(target, 'stop', job, 1, '未能结束')).rejects.toThrow('未能结束');
  expect(() => check(job)).not.toThrow();
});

test('a part of a clip is sampled at up to twelve points, and with `sceneEdges` also near each end', () => {
  const times = sampleTimes(30, true);
  // 30 s give 12 parts of 2.5 s, the first with its middle at 1.25; the two edges make 14 times.
  expect([times.length, times[0], times[1], times.at(-1)]).toEqual([14, 0.04, 1.25, 29.96]);
  expect(sampleTimes(0.1, false)).toEqual([0.05]);
});

test('speech is written as 16 kHz mono, and silence is marked', async () => {
  const bytes = await wavBlob(Float32Array.of(-1, 2, 0.5, -0.5, Number.NaN)).blob.arrayBuffer();
  // Header fields at bytes 24, 28 and 40: sample rate, bytes per second (16,000 × 2) and data size
  // (5 samples × 2).
  expect([...new Uint32Array(bytes, 24, 2), ...new Uint32Array(bytes, 40, 1)]).toEqual([16_000, 32_000, 10]);
  expect([...new Int16Array(bytes, 44)]).toEqual([-32768, 32767, 16384, -16384, 0]);
  // The sign doesn't matter: a peak of -0.0002 already counts as sound.
  expect([0.00009, -0.0002].map(peak => wavBlob(Float32Array.of(0, peak)).silent)).toEqual([true, false]);
});
