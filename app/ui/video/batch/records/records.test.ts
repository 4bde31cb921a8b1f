/*
 * Checks the rules that decide whether a shot is paid for again, first on hand-made batches and
 * tasks, then on stored records. The first half passes task lists straight to `BatchAttempts` and
 * the functions beside it, so no task state or server takes part. The second half lets two
 * `StoredBatch` objects act as two open pages. They share nothing but `localStorage`, so one
 * learns of the other's changes only through `sync` or `save`. Many calls change the batch they
 * are given, which is why the tests build new batches instead of sharing one.
 */
import { beforeEach, expect, test } from 'vitest';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { startButton } from '../panel/controls.ts';
import { type Attempt, BatchAttempts, batchFallbackOptions, needsBatchFallback, retryableBatchShot } from './attempts.ts';
import { type BatchControl, type BatchRecord, type BatchShot, emptyBatchDraft, freshBatch } from './batch.ts';
import { batchProgress } from './progress.ts';
import { archiveBatch, StoredBatch } from './store.ts';

/**
 * Each call builds a new batch, because tests change it in place. The account `demo` and project
 * `p` also decide the storage key, so all pages made from this share one record.
 */
const fresh = () => freshBatch('demo', 'p', { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 });
/**
 * Shots get the ids `s1`, `s2` and so on by position, and a shot's own fields may override these
 * defaults. The batch id must equal the `batchId` in `task`, or the tasks wouldn't belong to the
 * batch.
 */
const batchOf = (shots: Partial<BatchShot>[], more: Partial<BatchRecord> = {}): BatchRecord => ({
  ...fresh(),
  id: 'hang-1',
  shots: shots.map((shot, index) => ({ id: `s${index + 1}`, title: '', text: '雨', ...shot })),
  ...more,
});
/**
 * `fps` is here so that a test can show that a fallback order leaves it out.
 */
const OPTIONS = { model: 'a', resolution: '720p', video_aspect_ratio: '16:9', duration_ms: 5000, fps: 60 };
/**
 * `more` is spread last, so `automationReferences: null` removes the whole link to the batch and a
 * `fallbackOf` with it. Such a task can then be traced to a shot only through `sourceTaskId`.
 */
const task = (
  localId: string,
  status: string,
  { fallbackOf, ...more }: Partial<Attempt> & { fallbackOf?: string } = {},
): Attempt => ({
  ...{ localId, status, projectId: 'p', options: OPTIONS },
  automationReferences: { batchId: 'hang-1', shotIndex: 1, fallbackOf },
  ...more,
});
/**
 * The backup model `b` differs from the tasks' model `a`, so a plain failure qualifies for a
 * fallback.
 */
const RUNNING: BatchControl = { running: true, fallbackModel: 'b' };

// Nearly all stored records here use the same key, so one left by an earlier test would be read as
// the current batch.
beforeEach(() => localStorage.clear());

// Each row's control is laid over `RUNNING`, so `{}` means a running batch with backup model `b`.
// Model and resolution count together: `a` in 720p has just failed, but `a` in 1080p is a
// different order and may be tried.
test.each<[string, Attempt, BatchControl, boolean]>([
  ['a confirmed failure', task('t', 'submit_failed'), {}, true],
  ['a task whose outcome is unknown', task('t', 'reconciliation_required'), {}, false],
  ['a failure that is still being checked', task('t', 'failed', { reconciliationPending: true }), {}, false],
  ['a fallback that has failed', task('t', 'failed', { fallbackOf: 'x' }), {}, false],
  ['a failure that was retried by hand', task('t', 'failed'), { fallbackAttempts: { t: { status: 'manual-retry' } } }, false],
  ['a failure of the backup model itself', task('t', 'failed'), { fallbackModel: 'a' }, false],
  [
    'a failure of the backup model in another resolution',
    task('t', 'failed'),
    { fallbackModel: 'a', fallbackResolution: '1080p' },
    true,
  ],
  ['a failure in a paused batch', task('t', 'failed'), { running: false }, false],
])('decides whether the backup model is tried for %s', (_name, failed, control, expected) => {
  expect(needsBatchFallback(failed, { ...RUNNING, ...control })).toBe(expected);
});

test('a failed task that the user has regenerated gets no fallback', () => {
  // `again` still refers to the batch, while `edited` has lost that reference. Both must count as
  // successors of their source, which leaves only `other` without one.
  const tasks = [
    ...['t', 'u', 'other'].map(id => task(id, 'failed')),
    task('again', 'queued', { sourceTaskId: 't' }),
    task('edited', 'processing', { sourceTaskId: 'u', automationReferences: null }),
  ];
  expect(new BatchAttempts(batchOf([]), tasks, RUNNING).dueForFallback().map(({ localId }) => localId)).toEqual(['other']);
});

test('a fallback keeps length and ratio, and takes a resolution of the backup model', () => {
  // The model sells 480p only, so the task's 720p can't be carried over, while 5 seconds and 16:9
  // can.
  const model = { id: 'b', durations: [5], ratios: ['16:9'], variants: [{ resolution: '480p', price: 1 }] } as VideoServiceModel;
  const failed = task('t', 'failed');
  expect(batchFallbackOptions(failed, model)).toEqual({
    model: 'b',
    resolution: '480p',
    video_aspect_ratio: '16:9',
    duration_ms: 5000,
  });
  // Both cases must throw rather than pick something close. `estimate` relies on this: it catches
  // the error and leaves the video out of the count and the price.
  expect(() => batchFallbackOptions(failed, model, '4k')).toThrow('所选规格已不可用');
  expect(() => batchFallbackOptions(failed, { ...model, durations: [4] })).toThrow('不支持原任务的时长');
});

// The failed task `t` is added to each row's tasks. Successors are followed over several steps:
// `t` leads to its fallback `f`, and `f` to the video `r`, so the shot has its video. In the last
// two rows no task `f` is in the list, so the stored attempt's status alone decides.
test.each<[string, Attempt[], BatchControl['fallbackAttempts'], boolean]>([
  ['no other task', [], {}, true],
  ['a cancelled regeneration', [task('r', 'cancelled', { sourceTaskId: 't' })], {}, true],
  [
    'a video two attempts later',
    [task('f', 'failed', { fallbackOf: 't' }), task('r', 'succeed', { sourceTaskId: 'f' })],
    {},
    false,
  ],
  ['a video from an edited prompt', [task('r', 'succeed', { sourceTaskId: 't', automationReferences: null })], {}, false],
  ['a failed task from an edited prompt', [task('r', 'failed', { sourceTaskId: 't', automationReferences: null })], {}, true],
  ['a fallback that only another page knows', [], { t: { status: 'reserved', taskId: 'f' } }, false],
  ['a fallback that was never queued', [], { t: { status: 'error', taskId: 'f' } }, true],
])('decides whether the user may retry a failed shot with %s', (_name, others, fallbackAttempts, expected) => {
  const batch = batchOf([{ taskId: 't' }]);
  expect(retryableBatchShot(batch.shots[0]!, batch, [task('t', 'failed'), ...others], { fallbackAttempts })).toBe(expected);
});

test('an expired video is made again only when the user asks for it', () => {
  // The status stays `succeed` after the file is lost, so only `localResult` tells this task from
  // a good video.
  const lost = task('t', 'succeed', { localResult: { state: 'expired' } });
  const control: BatchControl = { ...RUNNING, fallbackAttempts: { t: { status: 'manual-retry' } } };
  const retryable = (...tasks: Attempt[]) => {
    const batch = batchOf([{ taskId: 't' }]);
    return retryableBatchShot(batch.shots[0]!, batch, tasks);
  };
  expect([retryable(lost), retryable({ ...lost, localResult: { state: 'saved' } })]).toEqual([true, false]);
  expect(retryable(lost, task('r', 'processing', { sourceTaskId: 't' }))).toBe(false);
  expect(new BatchAttempts(batchOf([]), [lost], RUNNING).dueForFallback()).toEqual([]);
  // Even a task marked as given up keeps its shot while the expired video is still in the list.
  expect(new BatchAttempts(batchOf([]), [lost], control).free(batchOf([{ taskId: 't' }]).shots)).toBe(false);
});

test('a shot gets back the tasks that are missing in its record, except those that were given up', () => {
  // The newer task comes first on purpose. The result must still have `f` as the current task and
  // `t` in the history.
  const tasks = [task('f', 'processing', { fallbackOf: 't', queueSeq: 2 }), task('t', 'failed', { queueSeq: 1 })];
  // Neither shot knows a task. The first gets both through `shotIndex: 1` in the tasks'
  // references, and the second must stay empty.
  const batch = batchOf([{}, {}]);
  expect(new BatchAttempts(batch, tasks).reunite(batch.shots)).toBe(true);
  expect(batch.shots.map(({ taskId, history }) => [taskId, history])).toEqual([
    ['f', ['t']],
    [undefined, undefined],
  ]);
  // Only the given-up `t` is left here. Its shot must stay open, or it couldn't get another task.
  const retried = new BatchAttempts(batch, tasks.slice(1), { fallbackAttempts: { t: { status: 'manual-retry' } } });
  expect(retried.reunite(batchOf([{}]).shots)).toBe(false);
});

const edited = (localId: string, status: string, sourceTaskId: string, more: Partial<Attempt> = {}) =>
  task(localId, status, { sourceTaskId, automationReferences: null, ...more });
const LOST = { localResult: { state: 'expired' } };

// `t` has failed and is given up in every row, so what counts is which successor takes its place.
// A video wins over a running task, and an expired video still counts until it is given up itself.
// A shot that already shows a video keeps it when a further version is made.
test.each<[string, Partial<BatchShot>, Attempt[], taskId: string | undefined]>([
  ['a video from an edited prompt', { history: ['t'] }, [edited('r', 'succeed', 't')], 'r'],
  ['a running task after two that failed', { history: ['t'] }, [edited('r', 'failed', 't'), edited('q', 'processing', 'r')], 'q'],
  ['a video and a running task', { history: ['t'] }, [edited('r', 'processing', 't'), edited('q', 'succeed', 't')], 'q'],
  ['a video that has expired', { history: ['t'] }, [edited('r', 'succeed', 't', LOST)], 'r'],
  ['only failed tasks', { history: ['t'] }, [edited('r', 'failed', 't')], undefined],
  ['an expired video that was given up', { history: ['t'] }, [edited('given-up', 'succeed', 't', LOST)], undefined],
  ['a failed task and a video from its card', { taskId: 't' }, [edited('r', 'succeed', 't')], 'r'],
  ['a video and a further version of it', { taskId: 'v' }, [task('v', 'succeed'), edited('r', 'succeed', 'v')], 'v'],
])('finds the current task of a shot with %s', (_name, shot, tasks, taskId) => {
  const batch = batchOf([shot]);
  const control: BatchControl = { fallbackAttempts: { t: { status: 'manual-retry' }, 'given-up': { status: 'manual-retry' } } };
  new BatchAttempts(batch, [task('t', 'failed'), ...tasks], control).reunite(batch.shots);
  expect(batch.shots[0]?.taskId).toBe(taskId);
});

test('when the user regenerates a card, its shot gets the new task, unless the shot already has a video', () => {
  // `r` was made from `t`, so it belongs to whichever shot has `t` as its current task or in its
  // history.
  const tasks = [task('t', 'failed'), edited('r', 'queued', 't'), task('v', 'succeed')];
  const follow = (shot: Partial<BatchShot>) => {
    // The first shot has an unrelated task, so the match must come from the task ids and not from
    // the position.
    const batch = batchOf([{ taskId: 'other' }, shot]);
    return [new BatchAttempts(batch, tasks).follow(batch.shots, 'r'), batch.shots[1]?.taskId];
  };
  // `follow` returns the shot's earlier tasks when `r` takes over, and an empty list when the shot
  // keeps its video.
  expect(follow({ taskId: 't' })).toEqual([['t'], 'r']);
  expect(follow({ taskId: 'elsewhere', history: ['t'] })).toEqual([['t', 'elsewhere'], 'r']);
  expect(follow({ taskId: 'v', history: ['t'] })).toEqual([[], 'v']);
});

/**
 * The run has only `s2` left to prepare. It has no `startedAt`, which counts as 0 when two pages
 * compare their runs.
 */
const EXECUTION = { options: {}, fixedPrompt: '', items: [{ id: 's2', fingerprint: '' }], errors: {} };

// `isLeftOut` means that the shot's id is in the run's `errors`. `remainingExecution` skips such
// ids, so a shot whose task was deleted is free, but the current run doesn't make it again.
test.each<[string, Partial<BatchShot>, Attempt[], isFree: boolean, isLeftOut: boolean]>([
  ['was deleted', { taskId: 't' }, [], true, true],
  ['failed in another page', { taskId: 'elsewhere' }, [], true, false],
  ['never reached the cloud', { taskId: 't' }, [task('t', 'submit_failed')], true, false],
  ['has a successor', { taskId: 't' }, [task('r', 'processing', { sourceTaskId: 't' })], false, false],
  ['was deleted while it waited for the backup model', { taskId: 't', history: ['u'] }, [task('u', 'failed')], true, true],
  ['is a fallback that was never sent', { taskId: 't' }, [task('t', 'submit_failed', { fallbackOf: 'u' })], false, false],
])('decides whether a shot can get a new task after its task was given up and %s', (_name, shot, tasks, isFree, isLeftOut) => {
  // `errors` needs an object of its own, because `free` writes to it and the one in `EXECUTION` is
  // shared by other tests.
  const execution = { ...EXECUTION, items: [{ id: 's1', fingerprint: '' }], errors: {} };
  const batch = batchOf([shot], { execution });
  // `t` and `elsewhere` are both missing from the task list in some rows. The explicit `deleted:
  // false` marks the second as still existing in another page, so its shot isn't left out of the
  // run.
  const fallbackAttempts = {
    u: { status: 'queued', taskId: 't' },
    t: { status: 'manual-retry' },
    elsewhere: { status: 'manual-retry', deleted: false },
  } as const;
  expect(new BatchAttempts(batch, tasks, { fallbackAttempts }).free(batch.shots)).toBe(isFree);
  expect([batch.shots[0]?.taskId === undefined, 's1' in execution.errors]).toEqual([isFree, isLeftOut]);
});

/**
 * Limits the run to `s1`, so that `s2` lies outside the range and can only turn up as a
 * continuation shot.
 */
const FIRST = { runScope: 'range', runFrom: 1, runTo: 1 } as const;

// `s1` has the task `t` and `s2` has none. With `FIRST` and a task in progress, the range 1 to 1
// is fully submitted, so `s2` is offered as the 1 remaining shot. If `t` has failed, retrying it
// comes first. The range 2 to 3 exceeds the 2 shots, so nothing is selected.
test.each<[status: string, Partial<BatchRecord>, label: string, disabled: boolean]>([
  ['processing', {}, '继续添加分镜', false],
  ['queued', {}, '继续后续任务', false],
  ['processing', { execution: EXECUTION }, '继续后续任务', false],
  ['processing', FIRST, '继续剩余 1 镜', false],
  ['failed', FIRST, '重新运行失败分镜', false],
  ['failed', { ...FIRST, fallbackModel: 'b' }, '备用模型重试', false],
  ['processing', { runScope: 'range', runFrom: 2, runTo: 3 }, '一键自动运行', true],
  ['processing', { dirty: true }, '一键自动运行', true],
])('after a first shot that is %s, with %j, the button says %s', (status, more, label, disabled) => {
  const batch = batchOf([{ taskId: 't' }, {}], more);
  // No control is passed, yet the backup model row works, because `batchProgress` asks for due
  // fallbacks as if the batch were running.
  const progress = batchProgress(batch, new BatchAttempts(batch, [task('t', status)]));
  const idle = { busy: false, running: false, delay: '', clearing: false, taskFor: () => undefined };
  expect(startButton({ ...progress, ...idle, batch })).toMatchObject({ label, disabled });
});

/**
 * The second page must be created after `replace`, so that it reads the stored batch. Both then
 * start from equal text but hold separate objects.
 */
function twoPages(shots: Partial<BatchShot>[] = [{ taskId: 't1' }, {}]): [StoredBatch, StoredBatch] {
  const first = new StoredBatch(fresh());
  first.replace(batchOf(shots, { studioTransferId: 'storyboard' }));
  return [first, new StoredBatch(fresh())];
}
/**
 * Reads through a third page, so it shows what is really stored and not what either page has in
 * memory.
 */
const storedNow = () => new StoredBatch(fresh()).batch;

test('a page that saves an older copy never removes the tasks of submitted shots', () => {
  const [running, older] = twoPages();
  // The older page knows only `t1`. Its merge must take over `t3` as the current task and add the
  // missing `t2` to the history, without listing `t1` twice.
  Object.assign(running.batch.shots[0]!, { history: ['t1', 't2'], taskId: 't3' });
  running.batch.shots[1]!.taskId = 't4';
  running.save();
  older.batch.runFrom = 2;
  expect(older.save()).toBe(true);
  expect(storedNow()).toMatchObject({ runFrom: 2, shots: running.batch.shots });
});

test('a page takes over the edits, the new document and the new split that another page has saved', () => {
  const [edited, older] = twoPages();
  Object.assign(edited.batch.shots[1]!, { text: '雨停了', selection: [{ assetId: 'a', name: '灯' }] });
  edited.save();
  // Each page has changed a different shot. A field is taken from the other page only if it is
  // unchanged here since the last common text, so both edits survive.
  older.batch.shots[0]!.text = '雪';
  older.save();
  expect(older.batch.shots).toMatchObject([{ text: '雪' }, { text: '雨停了', selection: [{ assetId: 'a', name: '灯' }] }]);
  edited.sync();
  expect([edited.batch.shots, storedNow().shots]).toEqual([older.batch.shots, older.batch.shots]);
  // Leaving out the transfer id also tests that a removed field is taken over, not just a changed
  // one.
  const { studioTransferId: _transfer, ...uploaded } = edited.batch;
  edited.replace({ ...uploaded, source: '雾', dirty: true });
  older.batch.fallbackModel = 'b';
  older.save();
  expect(storedNow()).toMatchObject({ source: '雾', dirty: true, fallbackModel: 'b' });
  expect(storedNow().studioTransferId).toBeUndefined();
  edited.sync();
  edited.replace({ ...edited.batch, shots: [{ id: 'new', title: '', text: '雾' }] });
  // The older page has no unsaved changes, so the different shot ids count as a new split, even
  // though its own shots were submitted.
  expect([older.sync(), older.batch.shots.length]).toEqual([false, 1]);
});

test('a page with an older run takes over the run that was started last', () => {
  const [last, older] = twoPages();
  const run = (startedAt: number, ...ids: string[]) => ({
    ...EXECUTION,
    startedAt,
    items: ids.map(id => ({ id, fingerprint: '' })),
  });
  // The older run lists more shots, but 2 is greater than 1, so the later run wins as a whole.
  // Merging the items would bring `s2` back.
  older.batch.execution = run(1, 's1', 's2');
  last.batch.execution = run(2, 's1');
  last.save();
  older.sync();
  expect(older.batch.execution).toEqual(last.batch.execution);
  // Now the stored run is the older one. The page that holds run 2 must keep it and write it back.
  last.batch.execution = run(1, 's2');
  last.save();
  older.save();
  expect(storedNow().execution?.startedAt).toBe(2);
});

// The second row keeps the batch id, but its submitted shot `new` is unknown to the older page.
// Tasks can't be merged then, so the stored batch wins and the change to `runFrom` is dropped.
test.each<[string, (batch: BatchRecord) => BatchRecord]>([
  ['a new batch', emptyBatchDraft],
  ['other shots that are submitted', batch => ({ ...batch, shots: [{ id: 'new', title: '', text: '雪', taskId: 't9' }] })],
])('a page with an older copy takes over %s and does not save its own copy', (_name, change) => {
  const [first, older] = twoPages();
  first.replace(change(first.batch));
  older.batch.runFrom = 2;
  expect(older.save()).toBe(false);
  expect([older.batch, storedNow()]).toEqual([first.batch, first.batch]);
});

test('a page that saves a small change does not bring back the shots of a text that another page has replaced', () => {
  // Nothing is submitted here. That is why different shot ids count as a new split even though the
  // older page has an unsaved change.
  const [first, older] = twoPages([{}]);
  first.replace({ ...first.batch, source: '雪', shots: [{ id: 'new', title: '', text: '雪' }] });
  older.batch.fallbackModel = 'b';
  expect([older.save(), storedNow()]).toEqual([false, first.batch]);
});

test('a page that saves an older copy, or splits the text again, keeps the answers that another page has paid for', () => {
  const [first, older] = twoPages([{}]);
  first.batch.aiRequests['text'] = { requestId: 'r', result: { content: '始' } };
  first.save();
  older.batch.fallbackModel = 'b';
  older.save();
  expect(storedNow().aiRequests).toEqual(first.batch.aiRequests);
  // This overwrites the stored record without any answers. The first page still has its own, and
  // `sync` copies them into the batch that it takes over.
  older.replace({ ...older.batch, aiRequests: {}, shots: [{ id: 'new', title: '', text: '雪' }] });
  expect([first.sync(), Object.keys(first.batch.aiRequests)]).toEqual([false, ['text']]);
});

test('a request that has failed in one page does not replace the answer that another page has got since', () => {
  const [first, older] = twoPages([{}]);
  // A failed request gives way to whatever the other page has under the same key, so `r2` with its
  // answer must remain.
  older.batch.aiRequests['text'] = { requestId: 'r1', failed: true };
  first.batch.aiRequests['text'] = { requestId: 'r2', result: { content: '始' } };
  first.save();
  older.save();
  expect(storedNow().aiRequests).toEqual(first.batch.aiRequests);
});

test('completes records of older versions, and keeps one archive copy for each project', () => {
  // Writes to the storage key directly, because `StoredBatch` would store a completed record.
  const write = (record: object) => localStorage.setItem('davedu-batch-v1:demo:p', JSON.stringify(record));
  write({ id: 'hang-old', owner: 'demo', projectId: 'p', shots: [], mode: 'auto', startMarker: '分段', endMarker: '结束' });
  expect(storedNow()).toMatchObject({ id: 'hang-old', mode: 'manual', startMarker: '', endMarker: '', aiRequests: {} });
  // A record of project `q` under the key of `p` is unusable. It has one shot, so the empty list
  // shows that the fresh batch was used instead.
  write({ ...batchOf([{}]), projectId: 'q' });
  expect(storedNow().shots).toEqual([]);

  // Archiving `hang-3` removes `hang-2`, as both belong to project `p`. The copy of project `q`
  // has another key prefix and stays.
  for (const batch of [{ projectId: 'q' }, { id: 'hang-2' }, { id: 'hang-3' }]) archiveBatch(batchOf([], batch));
  expect(Object.keys(localStorage).filter(key => key.includes('archive'))).toEqual([
    'davedu-batch-v1:demo:q:archive:hang-1',
    'davedu-batch-v1:demo:p:archive:hang-3',
  ]);
});
