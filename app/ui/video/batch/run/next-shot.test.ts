/*
 * Calls `prepareNextShot` on a real session and run, with the lock, the asset list's state and the
 * queue replaced. `startRun` signs a user in and switches on a batch whose shots need no assets.
 * The tests share the task list and `cloudAccess`, so the later ones first clear the obstacle that
 * the first one sets.
 */
import { expect, test, vi } from 'vitest';
import { authState } from '../../account/state.ts';
import { planBatchShot } from '../../planning/shot-plan.ts';
import { VideoFailure } from '../../failure.ts';
import { mayTryAgain } from '../../submit/batch/busy-cloud.ts';
import { cloudAccess } from '../../submit/batch/obstacles.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { type BatchShot, freshBatch } from '../records/batch.ts';
import { StoredBatch } from '../records/store.ts';
import { BatchSession } from '../session.ts';
import { prepareNextShot } from './next-shot.ts';
import { BatchRun } from './run.ts';

vi.mock('../../../kit/locks.ts', () => ({ withLock: (_name: string, work: () => unknown) => work() }));
// While the list counts as being read, `prepareNextShot` returns without making a task.
vi.mock('../../assets/store.ts', async original => ({ ...(await original<object>()), assetListState: () => 'read' }));
vi.mock('../../submit/queue.ts', async original => ({
  ...(await original<object>()),
  // Replaces the whole task list instead of adding to it, so afterwards a test sees only the tasks
  // of the last call.
  enqueueTasks(tasks: typeof taskList.tasks) {
    taskList.set({ tasks });
    return true;
  },
}));

/** A running batch, whose shots are shown as soon as they are prepared. */
function startRun(count = 1) {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const settings = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };
  const shots: BatchShot[] = Array.from({ length: count }, (_, index) => ({ id: `s${index + 1}`, title: '', text: '雨' }));
  // The run compares these fingerprints with newly made plans, so they come from the same
  // function. Otherwise the shots would count as changed and be skipped.
  const items = shots.map(shot => ({ id: shot.id, fingerprint: planBatchShot(shot, []).fingerprint }));
  const batch = {
    ...freshBatch('demo', '', settings),
    shots,
    execution: { options: {}, fixedPrompt: '', items, errors: {} },
  };
  const session = new BatchSession();
  session.load(batch);
  session.replace(batch);
  const run = new BatchRun(session, () => {});
  run.setRunning(batch, true);
  run.preview.visible = () => true;
  run.hasToReread = () => false;
  return { run, session, batch };
}

test('if the batch pauses while the next shot is being prepared, the reason stays on the screen', async () => {
  const { run, session } = startRun();
  // `ready` is called when the task is already in the queue. The obstacle therefore comes too late
  // to prevent the task, but before the message that the shot is prepared, which must not cover
  // the reason.
  run.preview.ready = () => {
    cloudAccess.set({ obstacle: 'balance' });
    return false;
  };
  await prepareNextShot(run);
  expect([taskList.tasks.length, session.notice.text]).toEqual([1, expect.stringContaining('余额不足，本批已暂停')]);
});

test('no shot is made after another page has uploaded another text', async () => {
  taskList.set({ tasks: [] });
  cloudAccess.set({ obstacle: '' });
  const { run, session, batch } = startRun();
  // Writes to the store through a separate object, as another page would, so the session still
  // holds the old batch.
  new StoredBatch(batch).replace({ ...batch, execution: undefined, source: '雪', dirty: true });
  await prepareNextShot(run);
  await prepareNextShot(run);
  expect([taskList.tasks, session.batch?.source]).toEqual([[], '雪']);
});

test('shots that the cloud has refused take turns, even if the task of one of them still waits', async () => {
  cloudAccess.set({ obstacle: '' });
  // Only the date is faked, so real timers keep working while each refusal gets its own time.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { run, batch } = startRun(3);
  // Shot 3 is refused first and shot 1 last, so shot 3 has waited longest and is next.
  const tasks = [3, 2, 1].map(shotIndex => {
    vi.advanceTimersByTime(1000);
    const shot = { automationReferences: { batchId: batch.id, shotIndex }, options: {}, images: [], media: [] };
    mayTryAgain(shot, new VideoFailure('', { status: 429 }));
    return { ...shot, localId: 't1', status: 'queued', projectId: '' } as unknown as VideoTaskRecord;
  });
  // Keeps only the waiting task of shot 1. Its refusal is later than that of shot 3, so it doesn't
  // hold shot 3 back.
  taskList.set({ tasks: tasks.slice(2) });
  await prepareNextShot(run);
  vi.useRealTimers();
  expect(taskList.tasks.map(task => task.automationReferences?.shotIndex)).toEqual([3]);
});
