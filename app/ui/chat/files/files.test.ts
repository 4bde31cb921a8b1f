/*
 * Runs the reading, labelling, listing, moving and transcribing of attached files, and checks
 * mainly what is left behind when a step fails. The tests that need stored files build their own
 * store through `storeWith`, then force a failure by replacing a single browser function or by
 * removing a file halfway. Afterwards they read the store again, because the rejected promise
 * alone wouldn't show whether a record was lost, moved or created again. Spies and stubbed globals
 * are undone after each test, so a forced failure can't leak into the next one.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { ChatWorkbench } from '../page/workbench.ts';
import { ChatIndex } from '../threads/chat-index.ts';
import { moveThread } from '../threads/operations.ts';
import type { ChatFiles } from './chat-files.ts';
import { FilesDialog } from './dialog.tsx';
import { fileLabel } from './labels.ts';
import { frameTimes, readChatFile, samplePages } from './read.ts';
import { ChatFileStore } from './store.ts';
import { transcribeFile } from './transcription.ts';

/**
 * `vi.mock` is moved above the imports, so its factory can only use a variable that is hoisted as
 * well. The default sound isn't silent, so a transcription goes on to the cloud request.
 */
const extraction = vi.hoisted(() => vi.fn(async () => ({ blob: new Blob(['wav']), silent: false })));
vi.mock('../../kit/media/clips/speech.ts', () => ({ extractFileAudioWindow: extraction }));
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * Maps ids to scopes. The random owner keeps records of other tests out of every list. `reading`
 * ends with the marker that `transcribeFile` replaces.
 */
async function storeWith(files: Record<string, string>): Promise<ChatFileStore> {
  const store = new ChatFileStore(crypto.randomUUID());
  const rest = {
    kind: 'audio',
    size: 1,
    mime: '',
    blob: new Blob(),
    createdAt: 0,
    reading: '音频 · 尚未转录',
    duration: 2,
  } as const;
  for (const [id, scope] of Object.entries(files)) await store.put({ id, scope, name: id, ...rest });
  return store;
}
const idsIn = async (store: ChatFileStore, scope: string) => (await store.list(scope)).map(({ id }) => id);
const nothing = () => {};

// A name without a dot counts as its own ending. The upper-case `.TXT` must still find the text
// format. The long CSV is well under 5 MB, so it passes the size check and fails on its
// characters.
it.each([
  ['无后缀', 'x', '暂不支持此格式：无后缀；'],
  ['空.TXT', '', '请选择非空且不超过 5 MB 的文档'],
  ['空.mp4', '', '请选择非空且不超过 200 MB 的视频'],
  ['长.csv', 'x'.repeat(1_500_001), '1500000'],
])('refuses %s', (name, content, message) => expect(readChatFile(new File([content], name))).rejects.toThrow(message));

it('samples videos and scanned pages evenly', () => {
  // Seven seconds give ceil(7 / 3) = 3 frames. The last one would fall on 7.0 and is held back to
  // 6.94.
  expect([2, 7].map(seconds => frameTimes(seconds).map(time => time.toFixed(1)))).toEqual([['0.0'], ['0.0', '3.5', '6.9']]);
  expect([samplePages([1, 2, 3, 4, 5, 6, 7, 8, 9, 10]), samplePages([7])]).toEqual([[1, 2, 4, 6, 8, 10], [7]]);
});

it('shortens a generated name', () => {
  expect(fileLabel({ name: '0a1b2c3d-0000-4000-8000-000000000000.png', kind: 'image' })).toBe('图片 · 0a1b2c3d');
});

it('lists the files in the order in which they were added', async () => {
  // The files are given in the order 3, 1, 2, so the expected list only appears if the dialog
  // sorts by `createdAt`.
  const named = [3, 1, 2].map(createdAt => ({ id: `${createdAt}`, name: `${createdAt}.txt`, kind: 'document', createdAt }));
  const files = { host: { guard: nothing, shown: true }, refresh: async () => {}, files: named };
  const dialog = new FilesDialog(files as unknown as ChatFiles);
  await dialog.show();
  expect(Array.from(document.querySelectorAll('#chatFiles li b'), name => name.textContent)).toEqual(['1.txt', '2.txt', '3.txt']);
  dialog.close();
});

it('moves no file when one of them fails', async () => {
  const store = await storeWith({ a: 'thread:t', b: 'thread:t' });
  const { put } = IDBObjectStore.prototype;
  // This must be a `function`, because the real `put` needs the object store as `this`. File `a`
  // is really written before `b` fails, so the test shows that the transaction undoes the first
  // write too.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, record) {
    if (record.id === 'b') throw new DOMException('full', 'QuotaExceededError');
    return put.call(this, record);
  });
  await expect(store.moveScope('thread:t', 'task:k')).rejects.toThrow('本机文件空间不足');
  expect(await idsIn(store, 'thread:t')).toEqual(['a', 'b']);
});

it("moves a thread's own files back when the index can't be saved", async () => {
  const fileStore = await storeWith({ own: 'thread:t', shared: 'task:k' });
  const index = new ChatIndex('demo', 'p', () => false, nothing);
  index.update({ id: 't', projectId: 'p', taskId: '', updatedAt: 0 });
  // Storage fails only from here on, when the thread is already in the index, so the failure hits
  // `moveThread`. The `shared` file was in the task before and must not move to the thread with
  // `own`.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  const chat = { index, fileStore, guard: nothing, assistantOf: nothing } as unknown as ChatWorkbench;
  await expect(moveThread(chat, 't', 'k')).rejects.toThrow('本机草稿空间不足');
  expect([await idsIn(fileStore, 'thread:t'), await idsIn(fileStore, 'task:k')]).toEqual([['own'], ['shared']]);
});

// `requests` is both the expected number of calls and the switch for when the file is removed: 0
// during the extraction, 1 during the request. The first pattern is anchored because the other
// message begins with the same words.
it.each([
  ['its sound is extracted', /^文件已移除$/, 0],
  ['the cloud transcribes', /未重新保存/, 1],
])('a file that is deleted while %s stays deleted', async (_, message, requests) => {
  const store = await storeWith({ a: 's' });
  const fetch = vi.fn(() => store.remove('a').then(() => Response.json({ segments: [] })));
  vi.stubGlobal('fetch', fetch);
  if (!requests) extraction.mockImplementationOnce(() => store.remove('a').then(() => ({ blob: new Blob(), silent: false })));
  await expect(transcribeFile(store, 'a', nothing, nothing)).rejects.toThrow(message);
  expect([await store.get('a'), fetch.mock.calls.length]).toEqual([undefined, requests]);
});

it('repeats a failed transcription with the same request id', async () => {
  const store = await storeWith({ a: 's' });
  const ids: unknown[] = [];
  vi.stubGlobal('fetch', async (_: string, { body }: { body: FormData }) => {
    // `push` returns the new length, so only the first request is cut off, after its id has been
    // noted.
    if (ids.push(body.get('requestId')) === 1) throw new TypeError('cut');
    return Response.json({ segments: [{ start: 0, end: 1.26, text: '你好' }] });
  });
  await expect(transcribeFile(store, 'a', nothing, nothing)).rejects.toThrow();
  await transcribeFile(store, 'a', nothing, nothing);
  expect(await store.get('a')).toMatchObject({ text: '[0.0–1.3 秒] 你好', reading: '音频 · 已转录声音' });
  expect(ids[1]).toBe(ids[0]);
});
