/*
 * Tests the store that keeps each task list as JSON text in IndexedDB, using an in-memory
 * database. A key has to be loaded with `ready` before it is used; `set` then changes the text in
 * memory at once, and `flush` waits until it is written. Each store plays one page: two stores on
 * the same database act as two open pages, and `onDisk` creates a new one to see what was really
 * written. The cases cover joined writes, the move from localStorage, failures, and lists changed
 * by several pages.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, test, vi } from 'vitest';
import { createTaskRecordStore } from './record-store.ts';

const KEY = 'list_user_a';

beforeEach(() => {
  // Otherwise the spy on `put` would stay on the shared prototype and carry its count into later
  // tests.
  vi.restoreAllMocks();
  vi.stubGlobal('indexedDB', new IDBFactory());
  localStorage.clear();
});

/** The list as the next page reads it. */
const onDisk = async (key = KEY) => {
  const store = createTaskRecordStore();
  await store.ready(key);
  return store.get(key);
};
const countWrites = () => vi.spyOn(IDBObjectStore.prototype, 'put');

test('a burst of changes becomes at most one running and one waiting write, and a flush waits for the last', async () => {
  const store = createTaskRecordStore();
  await store.ready(KEY);
  const writes = countWrites();
  // All five changes come before the first write starts, so only "[5]" is written.
  for (let n = 1; n <= 5; n++) store.set(KEY, `[${n}]`);
  await store.flush(KEY);
  expect(writes).toHaveBeenCalledTimes(1);

  store.set(KEY, '[6]');
  // Once "[6]" has been handed to `put`, 7 to 9 are too late for that write and share the next
  // one, which makes three writes in all.
  await vi.waitFor(() => expect(writes).toHaveBeenCalledTimes(2));
  for (let n = 7; n <= 9; n++) store.set(KEY, `[${n}]`);
  expect(store.get(KEY)).toBe('[9]');
  await store.flush(KEY);
  expect(writes).toHaveBeenCalledTimes(3);
  expect(await onDisk()).toBe('[9]');
});

test('an older version’s list moves into the database, and an unreadable list stays in localStorage', async () => {
  localStorage.setItem(KEY, '{"tasks":[]}');
  expect(await onDisk()).toBe('{"tasks":[]}');
  expect(localStorage.getItem(KEY)).toBeNull();
  // A text that appears in localStorage later is ignored.
  localStorage.setItem(KEY, '[{"parent_task_id":"old"}]');
  // Once the database has a list, it wins over localStorage.
  expect(await onDisk()).toBe('{"tasks":[]}');

  localStorage.setItem('broken', 'no list');
  const store = createTaskRecordStore();
  await expect(store.ready('broken')).rejects.toThrow('任务记录无法读取，原记录已保留');
  expect(store.failure('broken')).toBe('invalid');
  expect(localStorage.getItem('broken')).toBe('no list');
  // The key never became ready. If `set` worked anyway, it could replace a list that nobody has
  // been able to read.
  expect(() => store.set('broken', '[]')).toThrow('任务记录尚未读取完成');
});

test('a failed write rejects the flush, and the next set writes the whole text again', async () => {
  const store = createTaskRecordStore();
  await store.ready(KEY);
  // Only the first `put` throws; later calls reach the real method again.
  countWrites().mockImplementationOnce(() => {
    throw Object.assign(new Error('full'), { name: 'QuotaExceededError' });
  });
  store.set(KEY, '[1]');
  await expect(store.flush(KEY)).rejects.toThrow('full');
  expect(store.failure(KEY)).toBe('quota');
  expect(await onDisk()).toBe('[]');

  // The text is the same as before, but it must be written, because the failed attempt left
  // nothing on the disk.
  store.set(KEY, '[1]');
  await store.flush(KEY);
  expect(store.failure(KEY)).toBeNull();
  expect(await onDisk()).toBe('[1]');
});

test('the store refuses keys and texts that could not be read back', async () => {
  const store = createTaskRecordStore();
  // 2,000 characters is the longest key allowed; one more, or none at all, is refused.
  await store.ready('k'.repeat(2000));
  for (const key of ['', 'k'.repeat(2001)]) expect(() => store.get(key)).toThrow('任务存储身份无效');
  await store.ready(KEY);
  store.set(KEY, '[1]');
  // `set` takes only a list, although `ready` accepts an object from an older version. The refused
  // text leaves the previous one in place.
  expect(() => store.set(KEY, '{}')).toThrow('任务记录结构异常，原记录已保留');
  expect(store.get(KEY)).toBe('[1]');
  store.remove(KEY);
  await store.flush(KEY);
  expect(await onDisk()).toBe('[]');
});

test('a disk that never answers leads to an error, and the next try opens the database again', async () => {
  // Only the timeout functions are faked, so that the database's other scheduling keeps running.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const open = vi.spyOn(indexedDB, 'open').mockImplementationOnce(() => ({}) as IDBOpenDBRequest);
    const store = createTaskRecordStore();
    // The expectation is attached before the clock moves. Otherwise the promise would reject with
    // no handler.
    const loading = expect(store.ready(KEY)).rejects.toThrow('本地任务存储读取超时');
    await vi.advanceTimersByTimeAsync(15_000);
    await loading;
    await store.ready(KEY);
    expect(open).toHaveBeenCalledTimes(2);
  } finally {
    vi.useRealTimers();
  }
});

test('when one page writes the list, refused tasks and shots from another page stay in it', async () => {
  const row = (id: string, more: object = {}) => ({
    parent_task_id: id,
    local_id: id,
    local_only: true,
    status: 'submit_failed',
    ...more,
  });
  const idsOnDisk = async () => (JSON.parse(await onDisk()) as { parent_task_id: string }[]).map(task => task.parent_task_id);
  const [one, other] = [createTaskRecordStore(), createTaskRecordStore()];
  const write = async (store: typeof one, ...rows: object[]) => {
    store.set(KEY, JSON.stringify(rows));
    await store.flush(KEY);
  };
  await one.ready(KEY);
  await write(one, row('both'));
  // `other` loads the list after "both" is written, so both pages know that task.
  await other.ready(KEY);

  const waiting = row('shot', { status: 'queued', automation_references: {} });
  await write(
    other,
    row('both'),
    row('refused'),
    waiting,
    row('unseen', { status: 'queued' }),
    row('paid', { local_only: false }),
  );
  // "both" disappears because `one` knew it and left it out. "unseen" is queued but no shot, and
  // "paid" isn't local only, so neither is carried over.
  await write(one, row('own'));
  expect(await idsOnDisk()).toEqual(['own', 'refused', 'shot']);
  await write(one, row('own'), row('next'));
  expect(await idsOnDisk()).toEqual(['own', 'next', 'refused', 'shot']);

  // A task that its own page has removed doesn't come back.
  await write(other, row('refused'));
  // "refused" stays because `one` had only joined it from the other page. "shot" is gone from the
  // disk, and "next" is a task of `one` itself that this write leaves out.
  await write(one, row('own'));
  expect(await idsOnDisk()).toEqual(['own', 'refused']);
  one.remove(KEY);
  await one.flush(KEY);
  expect(await idsOnDisk()).toEqual([]);
});

test('a shot that no page works on is stored the first time, but not after another page has deleted it', async () => {
  // Kept as text because unclaimed rows are looked up in the stored list by their exact text.
  const shot = JSON.stringify({ parent_task_id: 'shot', local_id: 'shot', status: 'queued', automation_references: {} });
  const [one, other] = [createTaskRecordStore(), createTaskRecordStore()];
  const writeShot = async () => {
    one.set(KEY, `[${shot}]`, { made: true, unclaimed: [shot] });
    await one.flush(KEY);
  };
  await one.ready(KEY);
  await writeShot();
  expect(await onDisk()).toBe(`[${shot}]`);
  // `other` has to load the shot before it writes an empty list. Otherwise it would treat the shot
  // as another page's task and keep it.
  await other.ready(KEY);
  other.set(KEY, '[]');
  await other.flush(KEY);
  // The first round still finds the shot in the list that `one` last wrote. By the second, that
  // list is empty, so `one` has to remember that the shot was once stored.
  for (const _ of ['at once', 'and later']) {
    await writeShot();
    expect(await onDisk()).toBe('[]');
  }
});
