/*
 * Starts the simulated cloud as a process of its own, sends it 60 submissions at once and kills it
 * as soon as 20 answers have been recorded. A second cloud, created inside the test on the same
 * folder, must then find each answered task under its key, and the balance must agree with the
 * number of stored tasks. The folder is all that the two clouds share, so an accepted task can
 * reach the second one only through it.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { createCloud } from './index.ts';
import { client } from './test-client.ts';

const folder = mkdtempSync(join(tmpdir(), 'cloud-restart-'));
let child: ChildProcess | undefined;
afterEach(() => {
  child?.kill('SIGKILL');
  rmSync(folder, { recursive: true, force: true });
});

test('a killed cloud still has every task that it accepted, each paid for once', async () => {
  child = spawn(process.execPath, [
    '--import',
    'tsx',
    join(import.meta.dirname, 'serve.ts'),
    '--port',
    '0',
    '--folder',
    folder,
    '--pace',
    'instant',
  ]);
  // The server prints its origin only once it is listening, so waiting for the first output also
  // waits until it can answer. With port 0 the number isn't known earlier.
  const [said] = await once(child.stdout!, 'data');
  const origin = /http:\S+/.exec(String(said))![0];
  const remote = { fetch: (request: Request) => fetch(request), hosts: { cloud: origin } };
  const demo = await client(remote as Parameters<typeof client>[0], 'demo');

  const accepted = new Map<string, string>();
  const order = {
    model: 'yunjing-2-pro',
    input: { prompt: '雨夜' },
    parameters: { resolution: '720p', ratio: '16:9', duration: 5 },
  };
  const submissions = Array.from({ length: 60 }, async (_, n) => {
    const { body } = await demo.post('/api/derodo/v1/videos', order, { 'Idempotency-Key': `k${n}` });
    accepted.set(`k${n}`, body.task_id);
    if (accepted.size === 20) child!.kill('SIGKILL');
  });
  // Submissions that are still open at the kill reject, which is expected here; `Promise.all`
  // would fail the test.
  await Promise.allSettled(submissions);
  expect(accepted.size).toBeGreaterThanOrEqual(20);
  // Add half a line, as if the program had been killed while it wrote the line.
  appendFileSync(join(folder, 'state.jsonl'), '[["tasks","task-half');

  const cloud = createCloud({ folder, pace: 'instant', smallMedia: true });
  const again = await client(cloud, 'demo');
  for (const [key, id] of accepted)
    expect((await again.get(`/api/user/video-submission?key=${key}`)).body).toMatchObject({ state: 'found', taskId: id });
  // Counts stored tasks, not `accepted`, because a task may be stored and paid for although the
  // kill cut off its answer. Each costs 5 seconds at 0.35, so 20 tasks would leave 500 - 35 = 465.
  const paid = cloud.inside.tasks.of('demo').filter(task => task.key.startsWith('k')).length;
  expect((await again.get('/api/credits')).body.credits).toBe(500 - paid * 1.75);
  await cloud.close();
});
