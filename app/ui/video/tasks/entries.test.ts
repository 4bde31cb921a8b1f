/*
 * Checks that tasks survive the way from card to stored row and back, and that cards are sorted
 * correctly. A task becomes a row or null, the row is written and read again, and a placeholder
 * card is made from the entry. Some tests put text straight into the record store instead, to get
 * old or broken lists. The stored index has to be loaded before a list is saved, because saving is
 * refused after a failed load.
 */
import { beforeEach, expect, test } from 'vitest';
import { authState } from '../account/state.ts';
import {
  persistTaskList,
  readStoredTaskEntries,
  rememberReplacedTask,
  taskStorageEntry,
  writeStoredTaskEntries,
} from './entries.ts';
import { sortedEntries } from './entry-order.ts';
import { taskRecordsStorageKey, taskStorageKey } from './keys.ts';
import { makeGenerationTask, makePlaceholderTask, type VideoTaskRecord } from './record.ts';
import { DaveduTaskRecordStore } from './record-store.ts';
import { loadStoredTaskIndex } from './restore.ts';
import { taskList } from './state.ts';

/**
 * Grows with each test, so every test signs in under a new user name.
 */
let account = 0;
beforeEach(async () => {
  Object.assign(authState, { authenticated: true, user: { username: ` Anna ${++account}`, role: 'user' } });
  taskList.set({ tasks: [], storedTaskEntries: [], storedTaskLoadedCount: 0 });
  await loadStoredTaskIndex();
});

/**
 * The changes are applied last, so they override what makeGenerationTask filled in, including the
 * status and ids.
 */
const makeTask = (change: Partial<VideoTaskRecord> = {}): VideoTaskRecord =>
  Object.assign(
    makeGenerationTask({ taskNo: 7, prompt: '走路', fixedPrompt: '', requestPrompt: '走路', images: [], media: [], options: {} }),
    change,
  );

// A null row means that the task isn't stored. A submission stopped in 'preparing' was never sent,
// so it comes back as failed. One stopped in 'dispatching', or without a phase, may have reached
// the cloud, so it has to be reconciled instead.
test.each<[now: Partial<VideoTaskRecord>, stored: object | null, after?: Partial<VideoTaskRecord>]>([
  [{ status: 'queued' }, { status: 'queued', local_only: true }, { status: 'queued', parentTaskId: '' }],
  [
    { status: 'submitting', submissionPhase: 'preparing' },
    { status: 'submit_failed', error: '素材准备已中断，视频尚未提交；可重新生成' },
    { status: 'submit_failed', success: false },
  ],
  [
    { status: 'submitting', submissionPhase: 'dispatching' },
    { status: 'reconciliation_required' },
    { status: 'reconciliation_required', success: false, restorePending: false },
  ],
  [{ status: 'submitting' }, { status: 'reconciliation_required' }, { status: 'reconciliation_required' }],
  [
    { status: 'processing', parentTaskId: 't1', error: '查询失败' },
    { parent_task_id: 't1', status: 'processing', error: '', local_only: false },
    { status: 'restoring', parentTaskId: 't1', restorePending: true },
  ],
  [{ status: 'processing' }, null],
  [{ status: 'succeed' }, null],
  [{ status: 'queued', cancelled: true }, null],
])('a task with %o is found again after a restart, or isn’t stored at all', (now, stored, after) => {
  const task = makeTask(now);
  const row = taskStorageEntry(task);
  if (!stored || !after) return expect(row).toBeNull();
  // The expected fields are spread last, so 't1' replaces the local-queue id for the task that
  // already has an id from the cloud.
  expect(row).toMatchObject({ parent_task_id: `local-queue-${task.localId}`, idempotency_key: task.idempotencyKey, ...stored });
  writeStoredTaskEntries([row]);
  const [entry] = readStoredTaskEntries();
  expect(makePlaceholderTask(entry!)).toMatchObject({
    idempotencyKey: task.idempotencyKey,
    prompt: '走路',
    taskNoLabel: '7',
    ...after,
  });
});

test('lists of older versions are read, and their missing fields come from the request records', () => {
  const old = { tasks: [{ parentTaskId: 'local-1', localId: 'abc', status: 'submitting', no: 3, time: 5 }] };
  const record = { parentTaskId: 'local-1', prompt: '旧提示词', options: { model: 'm' }, count: 2 };
  DaveduTaskRecordStore.set(taskStorageKey(), JSON.stringify(old));
  // Two records share the id 'local-1'. The later one in the array wins, so the prompt is '旧提示词'
  // and not '较新'.
  DaveduTaskRecordStore.set(taskRecordsStorageKey(), JSON.stringify([{ ...record, prompt: '较新' }, record]));
  const [entry] = readStoredTaskEntries();
  expect(entry).toMatchObject({
    localOnly: true,
    status: 'reconciliation_required',
    taskNo: '3',
    prompt: '旧提示词',
    options: { model: 'm' },
    count: 2,
  });
  // Without a stored key, the key is built from the localId: 'abc' gives 'web:abc'. The id
  // 'local-1' is only local, so the card gets no parentTaskId.
  expect(makePlaceholderTask(entry!)).toMatchObject({ idempotencyKey: 'web:abc', parentTaskId: '' });
});

test('a list that can’t be read is not overwritten', async () => {
  // This is valid JSON, but the id is blank, so the structure check fails rather than the parser.
  const broken = '[{"parent_task_id":" "}]';
  DaveduTaskRecordStore.set(taskStorageKey(), broken);
  expect(() => readStoredTaskEntries()).toThrow('任务记录结构异常，原记录已保留');
  expect(await loadStoredTaskIndex()).toBe(false);
  // There is now a task worth saving, so a false result can't come from an empty list.
  taskList.set({ tasks: [makeTask()] });
  expect(persistTaskList()).toBe(false);
  expect([taskList.taskPersistenceFailure, DaveduTaskRecordStore.get(taskStorageKey())]).toEqual(['unavailable', broken]);
});

test('a card replaces its stored copy, and a task that was replaced is not stored again', () => {
  const [shown, replaced] = [
    makeTask({ parentTaskId: 't1', status: 'succeed' }),
    makeTask({ parentTaskId: 't2', status: 'failed' }),
  ];
  taskList.set({ tasks: [shown, replaced] });
  persistTaskList();
  // The stored entries now hold both t1 and t2. The next save must therefore prefer the card's
  // newer t1 and leave out t2, even though its old entry is still there.
  taskList.set({ storedTaskEntries: readStoredTaskEntries() });
  shown.selectedVersionId = 'chosen';
  rememberReplacedTask(replaced);
  taskList.set({ tasks: [shown] });
  persistTaskList();
  expect(readStoredTaskEntries().map(entry => [entry.parentTaskId, entry.selectedVersionId])).toEqual([['t1', 'chosen']]);
});

// Each input item is number:time. In the last case, time alone gives 7, 8, 7(2). The copies of 7
// own the first and third places and fill them with the highest copy first, so the result is 7(2),
// 8, 7.
test.each([
  ['copies of a number are sorted, the highest first', '7:3 7(2):1 7(3):2', '7(3) 7(2) 7'],
  ['different numbers are sorted by time, then by number', '7:5 8:5 9:1 10:9', '10 8 7 9'],
  ['a number made between copies keeps its place', '7:3 8:2 7(2):1', '7(2) 8 7'],
])('%s', (_rule, input, sorted) => {
  const entries = input.split(' ').map(text => ({ taskNo: text.split(':')[0]!, time: Number(text.split(':')[1]) }));
  // The reversed input must give the same result, so the order can't depend on how the entries
  // arrive, even when 7 and 8 both have time 5.
  for (const list of [entries, entries.toReversed()]) {
    expect(sortedEntries(list, entry => entry).map(entry => entry.taskNo)).toEqual(sorted.split(' '));
  }
});
