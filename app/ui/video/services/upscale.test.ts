/*
 * Checks how upscaling jobs are read in batches, what the dialog offers after a failure, and that
 * results stay with their account. `setUp` gives the real `createVideoUpscale` a list of finished
 * tasks and a stubbed `fetch` that notes the size of each batch.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { createVideoUpscale } from './upscale.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

function setUp(count: number, answer: (ids: string[]) => Response) {
  vi.useFakeTimers({ toFake: ['Date'] });
  const account = { name: 'demo' };
  const reads: number[] = [];
  vi.stubGlobal('DaveduProjects', { owner: () => account.name });
  vi.stubGlobal('fetch', async (path: string) => {
    const ids = new URL(path, location.href).searchParams.get('ids')?.split(',') ?? [];
    // Noted before the answer is made, so `reads.length` is already 2 while the second request is
    // answered.
    reads.push(ids.length);
    return answer(ids);
  });
  const tasks = Array.from({ length: count }, (_, n) => ({ parentTaskId: `t${n}`, status: 'succeed' }) as VideoTaskRecord);
  const upscale = createVideoUpscale({ scope: () => tasks, render() {}, save: () => true });
  return { account, reads, upscale, states: () => tasks.map(task => upscale.primary(task)?.status) };
}

test('a read that fails halfway keeps its first results, and the next read comes a minute later', async () => {
  const { reads, upscale, states } = setUp(65, ids =>
    reads.length === 2 ? new Response('', { status: 502 }) : Response.json({ ok: true, jobs: [], inactiveIds: ids }),
  );
  await upscale.poll();
  // Task 29 is the last of the first batch and is known to have no job. Task 30 opens the batch
  // that failed, so it is still unknown.
  expect(states().slice(29, 31)).toEqual([undefined, 'checking']);
  vi.setSystemTime(Date.now() + 59_000);
  await upscale.poll();
  expect(reads).toEqual([30, 30]);
  // This completes the 60 seconds after the failure. The read starts again from the first task:
  // 30, 30 and 5 make 65.
  vi.setSystemTime(Date.now() + 1_000);
  await upscale.poll();
  expect(reads.slice(2)).toEqual([30, 30, 5]);
});

// An expired video can't be processed again, so only the close button remains. Resuming needs no
// video, so it is still offered.
test.each<[{ mediaExpired?: true; retryMode?: string }, string]>([
  [{}, '成片暂未就绪，可稍后重试或联系客服。关闭重试处理'],
  [{ mediaExpired: true }, '云端视频已超过保存期限，无法重新处理，请联系客服。关闭'],
  [{ mediaExpired: true, retryMode: 'resume' }, '成片暂未就绪，可稍后重试或联系客服。关闭继续核对'],
])('says what can be done about a failed upscale: %j', ({ mediaExpired, retryMode }, text) => {
  const { upscale } = setUp(1, () => Response.json({}));
  const card = document.createElement('div');
  const job = { taskId: 't0', status: 'failed', attempt: 1, retryMode };
  upscale.decorate({ parentTaskId: 't0', status: 'succeed', mediaExpired, upscaleDelivery: { owner: 'demo', job } }, card);
  card.querySelector('button')?.click();
  expect(document.querySelector('#upscaleDialog')?.textContent).toContain(text);
  document.querySelector('#upscaleDialog')?.remove();
});

test('what was read for one account isn’t used for another', async () => {
  const jobs = [{ taskId: 't0', status: 'succeeded', attempt: 2 }];
  const { account, upscale, states } = setUp(2, () => Response.json({ ok: true, jobs, inactiveIds: ['t1'] }));
  await upscale.poll();
  expect(states()).toEqual(['succeeded', undefined]);
  account.name = 'other';
  // The stored results name the old owner, so they stop counting at once, before another poll has
  // run.
  expect(states()).toEqual(['checking', 'checking']);
});
