/*
 * Runs the task monitor and the video preview against a fake clock and a stubbed fetch. Each test
 * sets `answer` to the reply it wants, may change it midway, and then moves the clock; `reads`
 * collects the times of the requests, so the tests check when they were sent and how many there
 * were.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AdminConsole } from '../frame/console.ts';
import { TaskMonitor } from './monitor.ts';
import { playTaskVideo } from './playback.ts';

let admin: AdminConsole;
let monitor: TaskMonitor;
let answer: (url: URL) => Response;
let reads: number[];
const showLogin = vi.fn(() => admin.end());
const list = (more = {}) =>
  Response.json({ tasks: [{ taskId: 't1', status: 'done' }], total: 1, page: 1, pageSize: 20, ...more });

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  reads = [];
  vi.stubGlobal('fetch', async (address: string) => {
    const url = new URL(address, location.href);
    // Model and upscale requests are answered here and don't enter `reads`, which would otherwise
    // mix them with the requests under test.
    if (/models|upscales/.test(url.pathname)) return Response.json({ jobs: [], models: [], modelCatalogComplete: true });
    reads.push(Date.now());
    return answer(url);
  });
  // The factory hands its monitor to the tests. One of them sets the page before selecting the
  // tab, so the console has to build its tabs when it is constructed.
  const tasks = (own: AdminConsole) => {
    monitor = new TaskMonitor(own);
    return { View: () => ({}) as never, load: () => monitor.loadTasks(), leave: () => monitor.cancelAdminTaskLoading() };
  };
  admin = new AdminConsole({ username: 'owner' }, { tasks }, { draw() {}, showLogin });
});
afterEach(() => {
  admin.end();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('failed requests keep the rows and make the pauses longer, and an expired sign-in ends the polling', async () => {
  answer = () => list();
  admin.selectAdminTab('tasks');
  await vi.advanceTimersByTimeAsync(100);
  answer = () => Response.json({ error: '繁忙' }, { status: 429 });
  await vi.advanceTimersByTimeAsync(31_000);
  // The gaps are 2, 2, 4, 8 and 15 seconds: the first follows a success, then the pause doubles
  // after failures, and the last is 15 instead of 16.
  expect(reads).toEqual([0, 2000, 4000, 8000, 16_000, 31_000]);
  expect(monitor.rows).toHaveLength(1);
  expect(admin.error).toContain('正在重试');

  answer = () => Response.json({ error: '请先登录' }, { status: 401 });
  await vi.advanceTimersByTimeAsync(120_000);
  expect(showLogin).toHaveBeenCalledOnce();
  // Six reads from before plus the one that got the 401.
  expect(reads).toHaveLength(7);
});

test('a page number that is too high shows the last page, and a burst of events causes one request', async () => {
  answer = url => list({ page: Number(url.searchParams.get('page')), total: 21 });
  monitor.tasksPage = 5;
  admin.selectAdminTab('tasks');
  await vi.advanceTimersByTimeAsync(100);
  expect(monitor.pagerText).toBe('第 2 / 2 页 · 共 21 条');
  for (const name of ['focus', 'online', 'focus']) window.dispatchEvent(new Event(name));
  await vi.advanceTimersByTimeAsync(1000);
  // With 21 tasks at 20 a page, page 5 is answered by a second read at once, for page 2. The three
  // events at 100 ms share one read 150 ms later.
  expect(reads).toEqual([0, 0, 250]);
});

test('the preview of an unfinished video waits as long as the cloud asks, and gives up after fifteen replies', async () => {
  answer = () => Response.json({ code: 'video_result_pending' }, { status: 409, headers: { 'Retry-After': '5' } });
  const video = Object.assign(document.createElement('video'), { load() {}, pause() {} });
  const shown: (string | undefined)[] = [];
  playTaskVideo(video, { url: '/video', expiresAt: Number.NaN, signal: admin.signal, show: status => shown.push(status?.text) });
  video.dispatchEvent(new Event('error'));
  await vi.advanceTimersByTimeAsync(300_000);
  // Fifteen replies five seconds apart take little more than a minute, so the 300 seconds also
  // show that no sixteenth request follows.
  expect(reads).toHaveLength(15);
  expect(shown[1]).toBe('成片仍在准备，5 秒后自动重试…');
  expect(shown.at(-1)).toContain('已停止自动重试');
});
