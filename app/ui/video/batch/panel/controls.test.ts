/*
 * Checks what the batch panel tells the user: why a run is waiting, how the last run ended, and
 * what going on will cost. Each test builds a batch with `freshBatch`, derives its progress with
 * `batchProgress` or asks a `BatchRun` for its delay, and compares the resulting text. The first
 * three tests work through state that modules share, namely the sign-in, the task list, the cloud
 * obstacle and the noted refusals, so a value left there is still present in the next test.
 */
import { expect, test } from 'vitest';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { authState } from '../../account/state.ts';
import { mayTryAgain, noteAccepted } from '../../submit/batch/busy-cloud.ts';
import { cloudAccess } from '../../submit/batch/obstacles.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { BatchAttempts } from '../records/attempts.ts';
import { freshBatch } from '../records/batch.ts';
import { batchProgress, estimate } from '../records/progress.ts';
import { BatchRun } from '../run/run.ts';
import { BatchSession } from '../session.ts';
import { noticeLine, type PanelState, planLine } from './controls.ts';

test('while the cloud is unreachable, the notice line says so, even after a newer notice', () => {
  // The name equals the owner given to `freshBatch` below. The later tests don't set the sign-in
  // again.
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const session = new BatchSession();
  const run = new BatchRun(session, () => {});
  const batch = freshBatch('demo', '', { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 });
  batch.shots = [{ id: 's', title: '', text: '雨' }];
  batch.execution = { options: {}, fixedPrompt: '', items: [{ id: 's', fingerprint: '' }], errors: {} };
  session.load(batch);
  run.setRunning(batch, true);
  // Asks for the delay anew on each call, because it changes with `cloudAccess` while the batch
  // stays the same.
  const line = () => {
    const state = { busy: false, running: true, clearing: false, delay: run.delay(batch), taskFor: () => undefined };
    return noticeLine({ ...batchProgress(batch, session.attempts(batch)), batch, ...state }, session.notice);
  };

  cloudAccess.set({ obstacle: 'line' });
  // This notice is newer than the obstacle, but `noticeLine` returns a delay before it looks at
  // any notice.
  session.say('第 1 镜已准备好');
  expect(line()).toContain('暂时连不上云端');
  cloudAccess.set({ obstacle: '' });
  // Without an obstacle the delay is empty. The batch is running and its shot isn't final, so
  // there is no outcome to report either, and the plain notice comes through.
  expect(line()).toBe('第 1 镜已准备好');
});

test('while a shot waits that the cloud has refused, the panel and its earlier card say so', () => {
  const batch = freshBatch('demo', '', { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 });
  // Ties the task to its shot. `shotIndex` counts from 1, as the expected text 第 1 镜 shows.
  const place = { batchId: batch.id, shotIndex: 1 };
  const lamp = { assetId: 'lamp', name: '灯' };
  const task = {
    status: 'queued',
    localId: 't',
    projectId: '',
    options: {},
    images: [lamp],
    media: [],
    automationReferences: place,
  };
  taskList.set({ tasks: [task as unknown as VideoTaskRecord] });
  batch.shots = [{ id: 's', title: '', text: '灯', taskId: 't' }];
  const session = new BatchSession();
  const run = new BatchRun(session, () => {});
  session.load(batch);
  run.setRunning(batch, true);
  // Refusals with status 429 and 400 leave the run without a delay. The 503 below makes it wait,
  // and its asset id lets the message name the picture 灯.
  mayTryAgain(task, { status: 429 });
  mayTryAgain(task, { status: 400 });
  expect(run.delay(batch)).toBe('');
  expect(mayTryAgain(task, { status: 503, referenceIndex: 1, assetId: 'lamp' })).toBe(true);
  expect(run.delay(batch)).toContain('第 1 镜的参考素材“灯”');

  // `Object.assign` changes the task inside the list and returns that same object, so the run sees
  // the new status.
  const failed = Object.assign(taskList.tasks[0]!, { status: 'submit_failed' });
  const before = run.retryStatus(failed);
  run.freeShot(failed);
  const waiting = run.retryStatus(failed);
  // The shot now belongs to another task, so the card of the failed one must stop promising a
  // retry. The three expected values are the states before `freeShot`, after it, and after this
  // line.
  batch.shots[0]!.taskId = 'next';
  expect([before, waiting?.text, run.retryStatus(failed)]).toEqual([undefined, '稍后重试', undefined]);
  // Accepting the task ends the wait that its refusal began.
  noteAccepted(task);
  expect(run.delay(batch)).toBe('');
});

test('the panel no longer says that a shot waits for the cloud once its video is being made or its card was deleted', () => {
  const batch = freshBatch('demo', '', { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 });
  const tasks = [1, 2].map(shotIndex => ({
    ...{ status: 'queued', localId: `t${shotIndex}`, projectId: '', options: { model: 'a' }, images: [], media: [] },
    automationReferences: { batchId: batch.id, shotIndex },
  }));
  taskList.set({ tasks: tasks as unknown as VideoTaskRecord[] });
  batch.shots = tasks.map(({ localId }) => ({ id: localId, title: '', text: '灯', taskId: localId }));
  const session = new BatchSession();
  const run = new BatchRun(session, () => {});
  session.load(batch);
  run.setRunning(batch, true);
  // Both shots are refused, but the delay names one at a time, beginning with the first.
  for (const task of tasks) mayTryAgain(task, { status: 503 });
  expect(run.delay(batch)).toContain('第 1 镜');
  // A later look-up has found the first shot's order.
  Object.assign(taskList.tasks[0]!, { status: 'processing', parentTaskId: 'cloud-1' });
  expect(run.delay(batch)).toContain('第 2 镜');
  // Removes the card of the second shot, the last one that waited. The run stays on but has
  // nothing left to wait for.
  taskList.set({ tasks: taskList.tasks.slice(0, 1) });
  expect([run.isRunning(batch), run.delay(batch)]).toEqual([true, '']);
});

// Both tasks in the first row succeeded, but one expired, so 2 − 1 = 1 counts as completed. In the
// second row a shot without a task keeps the batch from being final, so only the expired shot is
// mentioned. In the third the run is on, so the plain notice appears.
test.each<[ids: (string | undefined)[], running: boolean, said: RegExp]>([
  [['lost', 'saved'], false, /^1 镜已过期.*。1 镜已完成/],
  [['lost', undefined], false, /^1 镜已过期[^。]*。$/],
  [['lost', undefined], true, /^已准备好$/],
])('for the shots %j (running: %s) the notice says %s', (ids, running, said) => {
  const settings = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };
  const shots = ids.map((taskId, index) => ({ id: String(index), title: '', text: '雨', taskId }));
  const batch = { ...freshBatch('demo', '', settings), shots };
  // An expired video still has the status `succeed`. Only its local result tells it apart from a
  // saved one.
  const taskFor: PanelState['taskFor'] = ({ taskId }) =>
    taskId ? { status: 'succeed', localResult: { state: taskId === 'lost' ? 'expired' : 'saved' } } : undefined;
  const progress = batchProgress(batch, new BatchSession().attempts(batch));
  const panelState = { ...progress, batch, busy: false, running, clearing: false, delay: '', taskFor };
  expect(noticeLine(panelState, { text: '已准备好', kind: 'plain' })).toMatch(said);
});

const model = (id: string, price: number) => ({
  id,
  durations: [5],
  ratios: ['16:9'],
  variants: [{ resolution: '720p', price }],
});
/**
 * One shot costs 3 with model a and 1 with model b, so the expected price shows which model was
 * counted.
 */
const CATALOG = [model('a', 3), model('b', 1)] as VideoServiceModel[];

// In the first row s2, s3 and s4 remain: 3 × 3 = 9. Deleting s2 leaves two shots for 6. A failed
// s1 counts as submitted, unless a backup model is set: then it is repeated with b, which gives 1
// + 3 × 3 = 10.
test.each<[string, tasks: Record<string, string>, fallbackModel: string, plan: string, count: number, price: number]>([
  ['that waits', { s1: 'processing', s2: 'queued' }, '', '待生成 3 镜 · 已提交 1 镜', 3, 9],
  ['that was deleted while it waited', { s1: 'processing' }, '', '待生成 2 镜 · 已提交 1 镜', 2, 6],
  ['that failed', { s1: 'failed', s2: 'queued' }, '', '待生成 3 镜 · 已提交 1 镜', 3, 9],
  ['for the backup model', { s1: 'failed', s2: 'queued' }, 'b', '待生成 4 镜', 4, 10],
])('a paused batch with a shot %s shows what going on will cost', (_, tasks, fallbackModel, plan, count, price) => {
  const settings = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };
  const shots = ['s1', 's2', 's3', 's4'].map(id => ({ id, title: '', text: '雨', taskId: id in tasks ? id : undefined }));
  // The error is present in every row, but it takes s2 out only where s2 has no task. A queued s2
  // is still counted.
  const errors = { s2: '任务已删除' };
  const items = shots.map(({ id }) => ({ id, fingerprint: '' }));
  const batch = {
    ...freshBatch('demo', 'p', settings),
    shots,
    fallbackModel,
    execution: { options: {}, fixedPrompt: '', items, errors },
  };
  // The same settings in the form that a task keeps: 5 seconds become 5000 milliseconds.
  const options = { model: 'a', resolution: '720p', video_aspect_ratio: '16:9', duration_ms: 5000 };
  const attempts = Object.entries(tasks).map(([localId, status]) => ({
    ...{ localId, status, projectId: 'p', options },
    automationReferences: { batchId: batch.id },
  }));
  const progress = batchProgress(batch, new BatchAttempts(batch, attempts));
  const panelState = { ...progress, batch, busy: false, running: false, clearing: false, delay: '', taskFor: () => undefined };
  expect(planLine(panelState)).toContain(plan);
  expect(estimate(panelState, CATALOG, settings)).toEqual({ count, price });
});
