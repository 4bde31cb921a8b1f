/*
 * Runs the download code from a click to the saved file, with a stubbed `fetch` and a fake file or
 * folder in place of the disk. The cases cover single videos, the records of earlier downloads, a
 * granted folder and ZIP packages. What the customer reads is checked as well as what was saved.
 * The desktop is present only in tests that stub `DaveduDownloadSettings`; the others take the
 * browser's path. Account, task list and stubs are shared, so they are set up or cleared around
 * each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DownloadEnd } from '../../../rules/manual-downloads.ts';
import { readZip } from '../../../rules/zip.ts';
import { downloadAddress, createGrowingFile } from '../../kit/media/save-file.ts';
import { authState } from '../account/state.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { taskManualDownloadUrl } from './addresses.ts';
import type { GrantedDirectory } from './directory.ts';
import { downloadSelectedTasksToDirectory } from './folder.ts';
import { grantedFolder } from './granted-folder.ts';
import { downloadSelectedTasksAsPackage, uniquePackageDownloadName } from './package.ts';
import { uniqueZipNames } from './packing.ts';
import { followDownloads, manualDownloadState, syncManualDownloadStates, taskManualDownloadRecord } from './records.ts';
import { downloadVideo } from './single.ts';

// With this module mocked, no real download starts, and the tests can check whether
// `downloadAddress` was called.
vi.mock('../../kit/media/save-file.ts');
vi.mock('../../kit/design/toast.tsx');

const ADDRESS = '/api/user/tasks/t/content';
const video = (body = 'video', headers = {}) => new Response(body, { headers: { 'Content-Type': 'video/mp4', ...headers } });
/**
 * A file that accepts everything and reports that it was saved. Tests spread it and replace the
 * one method that matters to them.
 */
const file = {
  end: null,
  write: async () => {},
  close: async (): Promise<DownloadEnd> => ({ state: 'completed' }),
  cancel: vi.fn(),
};
/**
 * The address is the name after a slash, so a stubbed `fetch` can tell from it which video is
 * wanted.
 */
const item = (name: string) => ({ taskNo: name, taskId: name, url: `/${name}`, filename: `${name}.mp4` });

// The user is 'demo', the owner named in the desktop's reports further down. The status line must
// exist because messages are read from the page.
beforeEach(() => {
  Object.assign(authState, { authenticated: true, user: { username: 'demo', role: 'user' } });
  document.body.innerHTML = '<p id="statusLine"></p>';
});
// Mock calls are cleared because the tests count them, and the task list is emptied so that no
// tasks leak into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.clearAllMocks();
  taskList.set({ tasks: [] });
});

// Each row has an answer of the server and the notice it must lead to. The third one has status
// 200 and would pass for a success if only the status were checked.
test.each<[() => Response | Promise<Response>, RegExp]>([
  [() => Response.json({ error: { code: 'video_result_pending' } }, { status: 404 }), /^成片仍在准备，请稍后重试。$/],
  [() => new Response('<h1>Bad gateway</h1>', { status: 502 }), /^视频服务暂时无法连接（HTTP 502）/],
  [() => new Response('<p>登录</p>', { headers: { 'Content-Type': 'text/html' } }), /^服务器没有返回视频文件/],
  [() => video(''), /^返回的视频文件为空/],
  [() => Promise.reject(new TypeError('Failed to fetch')), /^视频连接中断，下载尚未开始/],
])('an answer that isn’t a video isn’t downloaded: %#', async (answer, text) => {
  vi.stubGlobal('fetch', async () => answer());
  const notify = vi.fn();
  await downloadVideo(ADDRESS, '1', notify);
  expect(notify).toHaveBeenLastCalledWith(expect.stringMatching(text), true);
  expect(downloadAddress).not.toHaveBeenCalled();
});

test('a refused choice of the download folder is reported without the name of its channel', async () => {
  const choose = async () => {
    // Electron puts the channel's name in front of an error from the main process. Only the part
    // after the last 'Error: ' may reach the customer.
    throw new Error("Error invoking remote method 'desktop:download-settings': Error: 无法写入所选文件夹");
  };
  vi.stubGlobal('DaveduDownloadSettings', { statuses() {}, info: async () => ({ askEveryTime: true }), choose });
  const notify = vi.fn();
  await downloadVideo(ADDRESS, '1', notify);
  expect(notify).toHaveBeenLastCalledWith('无法写入所选文件夹', true);
});

test('two clicks start one download', async () => {
  vi.stubGlobal('fetch', async () => video());
  // Both calls start in the same turn, so the second comes while the first is still waiting for
  // its reply.
  await Promise.all([downloadVideo(ADDRESS, '1'), downloadVideo(ADDRESS, '1')]);
  expect(downloadAddress).toHaveBeenCalledOnce();
});

test('records are read 200 at a time, newer reports are kept, and reports for other accounts are ignored', async () => {
  const task = (n: number) => ({ parentTaskId: `t${n}`, channel: 'derodo', videoUrl: ADDRESS }) as VideoTaskRecord;
  // 450 tasks make two full batches of 200 and a rest of 50.
  taskList.set({ tasks: Array.from({ length: 450 }, (_, n) => task(n)) });
  const statuses = vi.fn(async (urls: string[]) => ({ owner: 'demo', items: urls.map(url => ({ url, state: 'missing' })) }));
  vi.stubGlobal('DaveduDownloadSettings', { statuses });
  // Imitates the desktop's event on the window. The address is that of task 0 unless the notice
  // brings another one.
  const push = (notice: object) =>
    window.dispatchEvent(
      new CustomEvent('davedu:download-state', { detail: { url: taskManualDownloadUrl(task(0)), ...notice } }),
    );
  followDownloads();
  syncManualDownloadStates(true);
  await manualDownloadState.pending;
  expect(statuses.mock.calls.map(([urls]) => urls.length)).toEqual([200, 200, 50]);

  // The reports arrive while the read is under way, and its answer then says 'missing' for the
  // same address. The answer is older news and mustn't replace the report.
  statuses.mockImplementationOnce(async urls => {
    push({ owner: 'demo', state: 'failed', savedState: 'completed' });
    push({ owner: 'other', state: 'downloading' });
    return { owner: 'demo', items: urls.map(url => ({ url, state: 'missing' })) };
  });
  syncManualDownloadStates(true);
  await manualDownloadState.pending;
  // Task 0 is 'completed' through `savedState`, although its latest attempt failed, and the other
  // account's 'downloading' left no trace. Task 1 had no report and keeps the answer.
  expect([0, 1].map(n => taskManualDownloadRecord(task(n)).state)).toEqual(['completed', 'missing']);
});

test('files in a granted folder get unused names, and an incomplete file is removed', async () => {
  // The folder is just a set of names, so the test can see which files remain.
  const files = new Set(['a.mp4', 'a(1).mp4']);
  grantedFolder.directory = {
    async getFileHandle(name: string, options?: { create: boolean }) {
      // Like a real folder, it rejects a missing name unless the file is to be created.
      if (!options?.create && !files.has(name)) throw new Error('missing');
      files.add(name);
      // Only b.mp4 fails, and it does so after its entry was created, which leaves something to
      // remove.
      const write = async () => name === 'b.mp4' && Promise.reject(new Error('磁盘已满'));
      return { createWritable: async () => ({ write, close: async () => {}, abort: async () => {} }) };
    },
    removeEntry: async (name: string) => files.delete(name),
  } as unknown as GrantedDirectory;
  vi.stubGlobal('fetch', async () => video());
  // The failing video comes first, so a.mp4 arrives only if the loop goes on after an error.
  await downloadSelectedTasksToDirectory([item('b'), item('a')]);
  expect([...files]).toEqual(['a.mp4', 'a(1).mp4', 'a(2).mp4']);
  expect(document.body.textContent).toBe('已下载到授权文件夹 1 个，失败 1 个：任务 #b：磁盘已满');
});

// In the first case, the 5 bytes of 'video' and the announced 2 ** 30 - 4 add up to 2 ** 30 + 1,
// one byte over the limit. In the second, one video is empty and the other announces 9 bytes but
// brings 5, so none is left to pack.
test.each([
  [2 ** 30 - 4, '所选视频总大小超过 1 GB，请分批打包下载', video],
  [9, '所选 2 个视频均下载失败；任务 #a：服务器返回了空文件', () => video('')],
])('no package is made if the videos are too large or incomplete (%i bytes announced): %s', async (size, message, first) => {
  vi.stubGlobal('fetch', async (url: string) => (url === '/a' ? first() : video('video', { 'Content-Length': size })));
  vi.mocked(createGrowingFile).mockReturnValue(file);
  await expect(downloadSelectedTasksAsPackage([item('a'), item('b')], '')).rejects.toThrow(message);
  // Every file that was opened must also be cancelled. Comparing the counts holds even when none
  // was opened.
  expect(file.cancel).toHaveBeenCalledTimes(vi.mocked(createGrowingFile).mock.calls.length);
});

test('a package is finished when the desktop has saved it, and it contains the videos that arrived', async () => {
  const bytes: number[] = [];
  let saved = (_end: DownloadEnd) => {};
  // Stays open until the test calls `saved`, which stands for a disk that is still writing.
  const disk = new Promise<DownloadEnd>(resolve => (saved = resolve));
  vi.mocked(createGrowingFile).mockReturnValue({
    ...file,
    write: async part => bytes.push(...part),
    close: () => disk,
  });
  // Each video's content is its own address, so the unpacked data shows whether it landed under
  // the right name.
  vi.stubGlobal('fetch', async (url: string) => (url === '/b' ? new Response('', { status: 404 }) : video(url)));
  const panel = () => document.querySelector('#packageProgress')?.textContent;
  const packing = downloadSelectedTasksAsPackage([item('a'), item('b'), item('c')], '');
  // All parts may be written by now, but the file isn't closed, so the panel mustn't report the
  // end yet.
  await vi.waitFor(() => expect(panel()).toContain('正在打包视频'));
  saved({ state: 'completed' });
  await packing;
  expect(panel()).toContain('打包完成（部分视频失败）');
  const files = await readZip(new Uint8Array(bytes));
  // Only the last line of each file is compared. For the videos that is the whole content, for the
  // list of failures it is the entry for b.
  expect(files.map(({ path, data }) => [path, new TextDecoder().decode(data).split('\r\n').at(-1)])).toEqual([
    ['a.mp4', '/a'],
    ['c.mp4', '/c'],
    ['下载失败记录.txt', '任务 #b（b）：下载请求失败（HTTP 404）'],
  ]);

  // Here closing doesn't reject but resolves with a failed state, which must still become an
  // error.
  vi.mocked(createGrowingFile).mockReturnValue({ ...file, close: async () => ({ state: 'failed', message: '磁盘已满' }) });
  await expect(downloadSelectedTasksAsPackage([item('a')], '')).rejects.toThrow('磁盘已满');
});

test('the names of packages and of the files in them are unique', () => {
  // The second a.mp4 takes a(1).mp4, so the real a(1).mp4 has to move on to a(1)(1).mp4. A name
  // that is only an extension gets its number at the end.
  expect(uniqueZipNames(['a.mp4', 'a.mp4', 'a(1).mp4', '.env', '.env'])).toEqual([
    'a.mp4',
    'a(1).mp4',
    'a(1)(1).mp4',
    '.env',
    '.env(1)',
  ]);
  // The ending is dropped whatever its case, so both names count as the same one.
  expect(['样片', '样片.ZIP'].map(uniquePackageDownloadName)).toEqual(['样片.zip', '样片(1).zip']);
});
