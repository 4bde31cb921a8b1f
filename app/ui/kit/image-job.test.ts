/*
 * Checks with fake timers and a stubbed fetch which requests the watch of an existing job sends
 * under each resend policy.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { watchImageJob } from './image-job.ts';

const JOB = { jobId: 'job-1', prompt: '灯', ratio: '1:1', count: 1, steps: 6 };

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// In the last row, the 404 to a POST is followed by a GET; only a 404 to a GET repeats the POST.
test.each([
  ['never', [404, 404], ['GET', 'GET', 'GET']],
  ['on-resume', [404, 500, 404], ['GET', 'POST', 'GET', 'GET']],
  ['always', [500, 404, 404, 404], ['GET', 'GET', 'POST', 'GET', 'POST']],
] as const)('with resend "%s", the answers %j lead to the requests %j', async (resend, statuses, expected) => {
  vi.useFakeTimers();
  const methods: unknown[] = [];
  // The new length gives request 1 the first status; past the list, 200 ends the watch.
  vi.stubGlobal('fetch', async (_: string, { method }: RequestInit) =>
    Response.json({ status: 'completed' }, { status: statuses[methods.push(method) - 1] ?? 200 }),
  );
  const watched = watchImageJob({ job: JOB, create: false, resend, wanted: () => true, onState() {}, onFailure: () => 'query' });
  await vi.runAllTimersAsync();
  expect([await watched, methods]).toEqual([{ status: 'completed' }, expected]);
});
