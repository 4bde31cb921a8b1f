/*
 * Runs `BatchRun` against real session, store and task-list modules, and checks when a batch
 * counts as running, when its waiting tasks may be sent and what survives a change of page. Most
 * tests build a batch, make it the session's current one, fill `taskList` by hand and then switch
 * the run on or off. A second page is imitated by writing to the stored records directly, by a
 * stubbed list of held locks, or by a second record store on the same database. `authState`,
 * `taskList` and `cloudAccess` are module state that outlives a test, so tests set what they
 * depend on and put some values back at the end.
 */
import { IDBFactory } from 'fake-indexeddb';
import { expect, test, vi } from 'vitest';
import { lockNames } from '../../../../rules/stored-keys.ts';
import { authState } from '../../account/state.ts';
import { projectEditor } from '../../composer/drafts.ts';
import { cloudAccess } from '../../submit/batch/obstacles.ts';
import { taskStorageKey } from '../../tasks/keys.ts';
import { claimTask, isClaimed } from '../../tasks/ownership.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { createTaskRecordStore } from '../../tasks/record-store.ts';
import { loadStoredTaskIndex } from '../../tasks/restore.ts';
import { taskList } from '../../tasks/state.ts';
import { type BatchRecord, freshBatch } from '../records/batch.ts';
import { changeControl, giveUpTasks, readControl, StoredBatch } from '../records/store.ts';
import { BatchSession } from '../session.ts';
import { prepareNextShot } from './next-shot.ts';
import { BatchRun } from './run.ts';

// Only the media check is replaced, by one that accepts everything; the module's other functions
// stay real. `commitComposerTask` calls this check before it stores an edit, so an edit here gets
// past it whatever the model is.
vi.mock('../../models/checks.ts', async original => ({ ...(await original<object>()), validateTaskMedia() {} }));

const SETTINGS = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };
/**
 * The first shot is already linked to task `t`, the second has no task yet. Tests that put these
 * shots into a batch clone them, because edits and syncing change shots in place.
 */
const SHOTS = [
  { id: 's1', title: '', text: '雨', taskId: 't' },
  { id: 's2', title: '', text: '雪' },
];
/**
 * Gives the part of a batch that says which shots its run covers. A shot left out of `ids` isn't
 * part of the run, even if it has no task.
 */
const runOf = (...ids: string[]) => ({
  execution: { options: {}, fixedPrompt: '', items: ids.map(id => ({ id, fingerprint: '' })), errors: {} },
});

// Shot `s1` is linked to the one task in the list, so `status` decides its case. In the third row
// that task has succeeded, but `s2` is in the run without a task, which keeps the run going. The
// two `failed` rows differ only in `fallbackModel`: with `b` there is another attempt to make,
// without it the run is over.
test.each<[left: string, status: string, Partial<BatchRecord>, isRunning: boolean]>([
  ['a shot that the cloud is working on', 'processing', runOf('s1'), true],
  ['a task whose outcome is unknown', 'reconciliation_required', runOf('s1'), true],
  ['a shot still to be submitted', 'succeed', runOf('s1', 's2'), true],
  ['a failure that is due for the backup model', 'failed', { ...runOf('s1'), fallbackModel: 'b' }, true],
  ['a failure without a backup model', 'failed', runOf('s1'), false],
  ['only finished videos', 'succeed', runOf('s1'), false],
])('decides whether a run with %s is still going on', (_name, status, more, isRunning) => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const session = new BatchSession();
  session.load(freshBatch('demo', '', SETTINGS));
  const batch: BatchRecord = { ...freshBatch('demo', '', SETTINGS), shots: structuredClone(SHOTS), ...more };
  session.replace(batch);
  const options = { model: 'a', resolution: '720p' };
  const task = { localId: 't', status, projectId: '', options, automationReferences: { batchId: batch.id, shotIndex: 1 } };
  taskList.set({ tasks: [task as unknown as VideoTaskRecord] });
  const run = new BatchRun(session, () => {});
  // This must follow the choice of the backup model, since `setRunning` copies the model from the
  // batch into the stored control. It also authorises the batch in the gate, without which
  // `isRunning` would be false in every row.
  run.setRunning(batch, true);
  expect(run.isRunning(batch)).toBe(isRunning);
  // Switching off wins over any work that is left: `isRunning` first asks the gate, and only then
  // whether the run is over.
  run.setRunning(batch, false);
  expect(run.isRunning(batch)).toBe(false);
});

// The empty choice means no backup model, and `c` means a different one from the `b` that the
// batch starts with.
test.each(['', 'c'])('after the backup model was changed to "%s", none is tried before the next start', choice => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const session = new BatchSession();
  session.load(freshBatch('demo', '', SETTINGS));
  const batch: BatchRecord = { ...freshBatch('demo', '', SETTINGS), shots: structuredClone(SHOTS), fallbackModel: 'b' };
  session.replace(batch);
  const failed = { localId: 't', status: 'failed', projectId: '', options: {}, automationReferences: { batchId: batch.id } };
  taskList.set({ tasks: [failed as unknown as VideoTaskRecord] });
  const run = new BatchRun(session, () => {});
  // The attempts are fetched anew on each call, because the stored control changes between the
  // calls.
  const isTried = () => session.attempts(batch).dueForFallback().length > 0;
  run.setRunning(batch, true);
  const before = isTried();
  // The batch is on, so this blanks the model in the stored control and writes the choice into the
  // batch alone. The failed task is therefore no longer due.
  run.chooseFallback(choice, '');
  const after = isTried();
  // Starting again copies the batch's choice into the control. With `c` the failure is due again,
  // giving true, false, true; with the empty choice the last value stays false.
  run.setRunning(batch, true);
  expect([before, after, isTried()]).toEqual([true, false, choice !== '']);
});

test('replacing a batch switches it off, unless this page still has work to do for it and no task waits', () => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const old: BatchRecord = { ...freshBatch('demo', '', SETTINGS), shots: structuredClone(SHOTS) };
  // Makes `old` the current batch, switches it on, replaces it by `next` and returns what the
  // stored control of `old` then says. With `itemsHere` the run is on in this page; without them
  // only the stored control says so, as if another page had started it.
  const replaceWith = (next: BatchRecord, ...itemsHere: string[]) => {
    const session = new BatchSession();
    session.load(freshBatch('demo', '', SETTINGS));
    session.replace(old);
    const run = new BatchRun(session, () => {});
    // `old` itself is changed, not a copy, because the session holds this very object and the gate
    // and the attempts must refer to the same batch.
    if (itemsHere.length) run.setRunning(Object.assign(old, runOf(...itemsHere)), true);
    else changeControl('demo', old.id, { running: true });
    session.replace(next);
    return readControl('demo', old.id).running;
  };
  const next = freshBatch('demo', '', SETTINGS);
  taskList.set({ tasks: [] });
  // The first call has no run in this page, so the batch is switched off. In the second, `s1` is
  // linked to a task that isn't in the list, and nothing is left to do. In the third, `s2` has no
  // task yet, so the run may finish.
  expect([replaceWith(next), replaceWith(next, 's1'), replaceWith(next, 's2')]).toEqual([false, false, true]);
  // The new record has the same id as the old one, so the batch stays on although its shots are
  // gone.
  expect(replaceWith({ ...old, shots: [] })).toBe(true);
  const waiting = { localId: 't', status: 'queued', projectId: '', options: {}, automationReferences: { batchId: old.id } };
  // `mayFinish` refuses as soon as a task of the batch is queued or being submitted. So `s2`,
  // which kept the batch on above, no longer does.
  taskList.set({ tasks: [waiting as unknown as VideoTaskRecord] });
  expect(replaceWith(next, 's2')).toBe(false);
  taskList.set({ tasks: [] });

  const { setItem } = Storage.prototype;
  // Only writes that switch a batch off fail. The write that switches it on in `replaceWith` must
  // still succeed, or the test would fail before it reaches the replacement.
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, text) {
    if (text.includes('"running":false')) throw new Error('full');
    setItem.call(this, key, text);
  });
  expect(() => replaceWith(next)).toThrow('本机存储空间不足');
  full.mockRestore();
  // The failed switch-off must also prevent the replacement: the project's stored batch is still
  // the old one, so no running batch is left behind without its record.
  expect(new StoredBatch(next).batch.id).toBe(old.id);
});

test('pausing a batch releases its waiting task and shows the task as paused', () => {
  const batch = freshBatch('demo', '', SETTINGS);
  const waiting = { status: 'queued', idempotencyKey: 'key', projectId: '', automationReferences: { batchId: batch.id } };
  const task = waiting as unknown as VideoTaskRecord;
  // The task is claimed first, so that the check after the pause shows a release and not a claim
  // that never existed.
  claimTask(task);
  taskList.set({ tasks: [task] });
  const run = new BatchRun(new BatchSession(), () => {});
  run.setRunning(batch, false);
  expect(isClaimed(task)).toBe(false);
  // A broken connection has a waiting text of its own. `waitingStatus` looks at the gate first, so
  // a paused task must still be shown as paused.
  cloudAccess.set({ obstacle: 'line' });
  expect(run.waitingStatus(task).text).toBe('批量已暂停');
  // The obstacle is shared by the whole module and would hold up runs in later tests.
  cloudAccess.set({ obstacle: '' });
});

test('a newly opened page leaves a waiting shot alone while another page holds it', async () => {
  vi.useFakeTimers();
  const batch = freshBatch('demo', '', SETTINGS);
  const waiting = { status: 'queued', idempotencyKey: 'key', projectId: '', automationReferences: { batchId: batch.id } };
  taskList.set({ tasks: [waiting as unknown as VideoTaskRecord] });
  const run = new BatchRun(new BatchSession(), () => {});
  // The first `hasToReread` starts the reading and returns true in any case. Only the second,
  // after the reading has had time to end, tells whether the batch now counts as read.
  const hasToWait = async (...held: string[]) => {
    const query = async () => ({ held: held.map(key => ({ name: lockNames.videoSubmission(key) })) });
    vi.stubGlobal('navigator', { locks: { query } });
    run.hasToReread(batch.id);
    await vi.advanceTimersByTimeAsync(2_000);
    return run.hasToReread(batch.id);
  };
  // Both calls use the same run. While `key` is held elsewhere, the batch isn't entered as read,
  // so the second call can read it again and succeed once the lock is gone.
  expect([await hasToWait('key'), await hasToWait()]).toEqual([true, false]);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test.each([false, true])('a batch is read again if the user left the page during the reading (left: %s)', async isLeft => {
  vi.useFakeTimers();
  taskList.set({ tasks: [] });
  const run = new BatchRun(new BatchSession(), () => {});
  const query = async () => {
    // `letGo` puts a new set in place of `read`, while the reading under way still adds to the set
    // it took at its start. Its result is thus lost on purpose, and the batch must be read again.
    if (isLeft) await run.letGo();
    return { held: [] };
  };
  vi.stubGlobal('navigator', { locks: { query } });
  run.hasToReread('batch');
  await vi.advanceTimersByTimeAsync(2_000);
  expect(run.hasToReread('batch')).toBe(isLeft);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('a queued task that another page has marked as given up is not sent', () => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  vi.stubGlobal('DaveduProjects', { list: () => [{ id: '' }], id: () => '' });
  const batch = freshBatch('demo', '', SETTINGS);
  const waiting = { localId: 't', status: 'queued', projectId: '', automationReferences: { batchId: batch.id } };
  const task = waiting as unknown as VideoTaskRecord;
  taskList.set({ tasks: [task] });
  const run = new BatchRun(new BatchSession(), () => {});
  run.setRunning(batch, true);
  // Shows that the task could be sent before, so that the refusal below comes from giving it up.
  expect(run.gate.eligibleTask(task)).toBe(true);
  // Changes only the stored record, as another page would. The run isn't told and must notice it
  // by itself.
  giveUpTasks('demo', batch.id, ['t']);
  // For a given-up task `canSubmit` skips the question of eligibility, but still can't return
  // true: out of view it lets go of the tasks, and in view `hasToReread` is called with `isOver`,
  // which makes it return true every time.
  expect([run.gate.eligibleTask(task), run.canSubmit(task)]).toEqual([false, false]);
  vi.unstubAllGlobals();
});

test.each([
  ['disappears if the user has deleted it there', true, []],
  ['fails if its shot was ordered again there', false, ['submit_failed']],
])('a waiting card that another page has given up %s', async (_, isDeleted, statuses) => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const batch = freshBatch('demo', '', SETTINGS);
  const waiting = { localId: 'waiting', status: 'queued', projectId: '', automationReferences: { batchId: batch.id } };
  taskList.set({ tasks: [waiting as unknown as VideoTaskRecord] });
  giveUpTasks('demo', batch.id, ['waiting'], isDeleted);
  // Called for its side effect: the reading that it starts goes through the queued tasks and drops
  // or fails those given up. Nothing returns its promise, so the next line polls for the outcome.
  new BatchRun(new BatchSession(), () => {}).hasToReread(batch.id);
  await vi.waitFor(() => expect(taskList.tasks.map(({ status }) => status)).toEqual(statuses));
});

test('an edit in the composer changes the shot, even before the shot is linked to its task, and reaches the task after a restart', async () => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  // The composer's scope must match the signed-in user and the task's project, otherwise
  // `commitComposerTask` throws before it changes anything.
  projectEditor.set({ projectEditorScope: { owner: 'demo', projectId: '' } });
  const batch: BatchRecord = { ...freshBatch('demo', '', SETTINGS), shots: structuredClone(SHOTS) };
  const session = new BatchSession();
  session.load(batch);
  session.replace(batch);
  // `shotIndex` counts from 1, so 2 is the shot `s2`. It has no `taskId`, and the edit can find it
  // only by this number together with the batch id.
  const automationReferences = { batchId: batch.id, contextId: batch.id, bindingVersion: 2, policyVersion: 1, shotIndex: 2 };
  const task = { localId: 'new', status: 'queued', projectId: '', options: {}, images: [], media: [], automationReferences };
  taskList.set({ tasks: [task as unknown as VideoTaskRecord] });
  // Copied before the edit, this stands for a task list that was stored without it when the page
  // closed.
  const restored = structuredClone(taskList.tasks);
  const run = new BatchRun(session, () => {});
  run['commitComposerTask'](taskList.tasks[0]!, { prompt: '雪停了', fixedPrompt: '', images: [], media: [] });
  expect(new StoredBatch(batch).batch.shots.map(({ text }) => text)).toEqual(['雨', '雪停了']);

  // The copy has no `reviewFingerprint`, while the edit kept with the shot has one. `restoreEdit`
  // sees the difference and writes the stored edit over the task.
  taskList.set({ tasks: restored });
  new BatchRun(new BatchSession(), () => {}).hasToReread(batch.id);
  await vi.waitFor(() => expect(taskList.tasks[0]).toMatchObject({ prompt: '雪停了', requestPrompt: '雪停了' }));
});

test('a shot loses its given-up task only after the task list has been read', () => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const session = new BatchSession();
  session.load(freshBatch('demo', '', SETTINGS));
  const batch: BatchRecord = { ...freshBatch('demo', '', SETTINGS), shots: structuredClone(SHOTS) };
  session.replace(batch);
  giveUpTasks('demo', batch.id, ['t']);
  // The order matters, because a freed shot doesn't get its link back. With an empty key the list
  // doesn't count as read, and a missing task proves nothing; with a key the same empty list lets
  // the shot go.
  const isFree = ['', 'list'].map(taskStorageReadyKey => {
    taskList.set({ tasks: [], taskStorageReadyKey });
    session.sync();
    return batch.shots[0]?.taskId === undefined;
  });
  taskList.set({ taskStorageReadyKey: '' });
  expect(isFree).toEqual([false, true]);
});

test('if the last card of a run was deleted before it was sent, the notice says that its shot was not submitted', async () => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  taskList.set({ tasks: [] });
  const session = new BatchSession();
  session.load(freshBatch('demo', '', SETTINGS));
  const batch: BatchRecord = { ...freshBatch('demo', '', SETTINGS), shots: structuredClone(SHOTS), ...runOf('s1') };
  session.replace(batch);
  const run = new BatchRun(session, () => {});
  run.setRunning(batch, true);
  // Set by hand, as if this page had been preparing the run's shots. The notice about the end
  // belongs to a run that is under way.
  run.underWay = batch.execution;
  // The list is empty and the task is marked as deleted, so `s1` ends without a video. The notice
  // names it by its place, counted from 1; `s2` isn't in the run and isn't mentioned.
  giveUpTasks('demo', batch.id, ['t'], true);
  for (let look = 0; look < 2; look++) await prepareNextShot(run);
  expect(session.notice.text).toBe('本次运行已结束，第 1 镜未提交，原因见“查看分镜”。');
});

test('finds a card that has failed in another page, and sends nothing while the disk cannot be read', async () => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  vi.stubGlobal('indexedDB', new IDBFactory());
  taskList.set({ tasks: [] });
  await loadStoredTaskIndex();
  const session = new BatchSession();
  session.load(freshBatch('demo', '', SETTINGS));
  session.replace({ ...freshBatch('demo', '', SETTINGS), shots: structuredClone(SHOTS) });
  // A second store on the same database plays the other page. Its write must be flushed before the
  // session looks, since the two share nothing but the disk.
  const other = createTaskRecordStore();
  await other.ready(taskStorageKey());
  await session.seekTasks(true);
  other.set(
    taskStorageKey(),
    '[{"parent_task_id":"local-queue:t","local_id":"t","source_task_id":"s","local_only":true,"status":"submit_failed"}]',
  );
  await other.flush(taskStorageKey());
  for (const isShown of [false, true]) await session.seekTasks(isShown);
  expect(taskList.tasks.map(({ localId, status }) => [localId, status])).toEqual([['t', 'submit_failed']]);

  // Patching the prototype breaks every transaction, whichever store opens it.
  const broken = vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(() => {
    throw new Error('unreadable');
  });
  await expect(session.loadTasks(session.current!)).rejects.toThrow('unreadable');
  const run = new BatchRun(session, () => {});
  // `hasToReread` swallows the error that `loadTasks` passes on, so a failed reading shows only in
  // the second answer, which stays true. The same run recovers after the disk works again, because
  // each call on an unread batch may start a new reading.
  const hasToWait = async () => {
    run.hasToReread('batch');
    await new Promise(done => setTimeout(done, 100));
    return run.hasToReread('batch');
  };
  const whileBroken = await hasToWait();
  broken.mockRestore();
  expect([whileBroken, await hasToWait()]).toEqual([true, false]);
  vi.unstubAllGlobals();
});
