/*
 * Runs the real dialog and its opening logic against a simulated browser: the clock, `fetch`,
 * media methods and blob addresses are replaced before each test. A test chooses the server's
 * behaviour through `reply`, opens a video, then moves the clock or dispatches media events by
 * hand. The outcome is read from the page: the notice, the player's `src`, the status line and the
 * task list. `installPlayer` runs once for all tests, while the dialog and the task are made anew
 * each time.
 */
import { render } from 'preact';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { RozudovuMedia } from '../../kit/media/media-compat.ts';
import { authState } from '../account/state.ts';
import { element } from '../elements.ts';
import type { LocalResult, VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { closeVideoPreview, installPlayer, openVideoPreview, PreviewDialog } from './player.tsx';

/**
 * The `t1` in this path is the `parentTaskId` of the task made in `beforeEach`. Without that
 * match, no test could see its task saved, polled again or removed.
 */
const VIDEO = 'https://cloud.test/api/user/tasks/t1/content';
/**
 * Gives back a function, so each request gets a fresh `Response`. The body of a response can be
 * read only once.
 */
const refuse = (status: number, body: object) => async () => Response.json(body, { status });
const never = () => new Promise<Response>(() => {});
const whole = async () => new Response(new Uint8Array(50), { headers: { 'Content-Type': 'video/mp4' } });
/** Some bytes every ten seconds, without an end. */
const trickle = async () => {
  // A read that keeps receiving 9 bytes every ten seconds is never silent, so this server shows
  // that a slow read with constant progress also comes to an end.
  let timer: ReturnType<typeof setInterval>;
  const body = new ReadableStream({
    start: stream => {
      timer = setInterval(() => stream.enqueue(new Uint8Array(9)), 10_000);
    },
    // After a cancel the stream is closed, and a further `enqueue` would throw inside the timer.
    cancel: () => clearInterval(timer),
  });
  return new Response(body, { headers: { 'Content-Type': 'video/mp4' } });
};

let reply: () => Promise<Response>;
let player: HTMLVideoElement;
let task: VideoTaskRecord;

installPlayer();

beforeEach(() => {
  // The fake clock also replaces `Date`, so the deadlines that `Opening` computes with
  // `Date.now()` move together with its timers.
  vi.useFakeTimers();
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  // `reply` is looked up at each request, so a test can change the server's answer while a video
  // is open. Requests to other addresses stay unanswered.
  vi.stubGlobal('fetch', (address: string) => (String(address).includes('/content') ? reply() : never()));
  // With these mocks the element does nothing by itself: events reach it only through `fails` and
  // `shows`. `play` has to give a promise, because its rejection is caught.
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue();
  vi.spyOn(HTMLMediaElement.prototype, 'pause').mockReturnValue();
  vi.spyOn(HTMLMediaElement.prototype, 'load').mockReturnValue();
  let made = 0;
  URL.createObjectURL = () => `blob:https://cloud.test/${++made}`;
  URL.revokeObjectURL = vi.fn();
  document.body.innerHTML = '<p id="statusLine"></p><main></main>';
  render(PreviewDialog(), document.querySelector('main') as HTMLElement);
  player = element('previewVideo') as HTMLVideoElement;
  Object.assign(authState, { authenticated: true, user: { username: 'demo', role: 'user' } });
  task = {
    parentTaskId: 't1',
    localId: 'a',
    status: 'succeed',
    options: {},
    images: [],
    media: [],
  } as unknown as VideoTaskRecord;
  taskList.set({ tasks: [task] });
});
// Closing comes first, while the fake clock is still installed, because it clears timers that were
// started on that clock.
afterEach(() => {
  closeVideoPreview();
  RozudovuMedia.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Puts the whole notice into one string, such as `source: … [重试预览]`, so one comparison covers
 * kind, text and retry button. A hidden notice gives an empty string.
 */
const notice = () => {
  const shown = document.querySelector<HTMLElement>('.player-notice');
  const retry = shown?.querySelector('button') ? ' [重试预览]' : '';
  return shown?.hidden ? '' : `${shown?.dataset.kind}: ${shown?.querySelector('span:not(.turning)')?.textContent}${retry}`;
};
/**
 * `error` is read-only on a media element, so it is redefined. The standard codes are 2 for
 * network, 3 for decoding and 4 for a source that isn't supported.
 */
const fails = (code: number) => {
  Object.defineProperty(player, 'error', { value: { code }, configurable: true });
  player.dispatchEvent(new Event('error'));
};
/**
 * The width is set before the event, because `frame` ignores events while the video has no width.
 */
const shows = () => {
  Object.defineProperty(player, 'videoWidth', { value: 1280, configurable: true });
  player.dispatchEvent(new Event('loadeddata'));
};
/**
 * The async variant also lets promises settle between timers, which the replies and the reading of
 * the video depend on.
 */
const wait = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

describe('a video that can’t be loaded', () => {
  const pending = refuse(409, { code: 'video_result_pending', error: '成片仍在准备' });
  // The seconds include the 20 that the player may be silent before the video is read as a whole.
  // A refusal is reported right after that, hence 21; the longer times leave room for timeouts or
  // repeated requests.
  const cases: [what: string, server: () => Promise<Response>, seconds: number, text: string][] = [
    ['a silent server', never, 51, 'source: 视频读取超时，请重试 [重试预览]'],
    ['a trickling server', trickle, 260, 'source: 视频读取超时，请重试 [重试预览]'],
    ['a result that is still prepared', pending, 120, 'source: 成片仍在准备，请稍后重试预览。无需重新生成。 [重试预览]'],
    ['an expired task', refuse(410, {}), 21, 'source: 该视频任务已删除或过期，已从列表移除'],
    ['a failing proxy', refuse(404, {}), 21, 'source: 视频读取失败（HTTP 404） [重试预览]'],
    [
      'a service out of reach',
      refuse(500, {}),
      21,
      'source: 视频服务暂时无法连接（HTTP 500），请稍后重试；若模型列表也无法加载，请检查网络，或在应用菜单导出连接诊断。 [重试预览]',
    ],
  ];
  test.each(cases)('%s has a message of its own', async (_what, server, seconds, text) => {
    reply = server;
    openVideoPreview(VIDEO, '1');
    expect(player.src).toBe(VIDEO);
    await wait(seconds);
    expect(notice()).toBe(text);
    expect(player.hasAttribute('src')).toBe(false);
  });

  test('a task whose video is being prepared is polled again, and only a clear answer removes a task', async () => {
    reply = pending;
    openVideoPreview(VIDEO);
    await wait(120);
    expect(task).toMatchObject({ status: 'processing', resultPending: true, videoUrl: '' });
    reply = refuse(404, {});
    openVideoPreview(VIDEO);
    await wait(21);
    // The bare 404 leaves the task in the list. Below, the same status with the code
    // `task_deleted` takes it out.
    expect(taskList.tasks).toEqual([task]);
    reply = refuse(404, { code: 'task_deleted', error: '任务已被删除' });
    openVideoPreview(VIDEO);
    await wait(21);
    expect(taskList.tasks).toEqual([]);
  });
});

describe('a video that the player refuses', () => {
  test('is read as a whole, but only once; if that fails too, an error is shown', async () => {
    reply = whole;
    openVideoPreview(VIDEO);
    fails(3);
    // A tenth of a second is enough, because an error starts the read at once instead of waiting
    // for the 20 seconds of silence.
    await wait(0.1);
    expect(player.src).toBe('blob:https://cloud.test/1');
    shows();
    expect(notice()).toBe('');
    fails(3);
    expect(notice()).toBe('unsupported: 浏览器无法解码这段视频，可尝试下载后用其他播放器打开 [重试预览]');
    expect(document.querySelector('#statusLine')?.textContent).toContain('浏览器无法解码');
    document.querySelector<HTMLElement>('.player-notice button')?.click();
    expect(player.src).toBe(VIDEO);
    expect(URL.revokeObjectURL).toHaveBeenCalledWith('blob:https://cloud.test/1');
  });

  test('is replaced by the copy on this computer, which also gets a second try', async () => {
    reply = refuse(502, {});
    const copy = 'https://cloud.test/api/library/assets/a1/content?version=1';
    openVideoPreview(VIDEO, '1', copy);
    fails(2);
    await wait(1);
    expect(player.src).toBe(copy);
    // The server works from here on, so when the copy fails too, it is read as a whole and
    // converted. No event reports a frame afterwards, and the 20 seconds for a converted video run
    // out.
    reply = whole;
    fails(4);
    await wait(0.1);
    expect(player.src).toMatch(/^blob:/);
    await wait(20);
    expect(notice()).toBe('network: 视频预览等待超时，可重试预览或下载原视频。无需重新生成。 [重试预览]');
  });
});

test('the player waits for a video that is being saved to this computer, and shows the progress', async () => {
  reply = never;
  // These globals make `savedAutomatically` true. Without it, `Opening` pays no attention to the
  // task's `saving` state.
  vi.stubGlobal('DaveduProjects', { enabled: true, id: () => '' });
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true, runtimeReady: true });
  const progress = { downloadedBytes: 37, totalBytes: 100 };
  task.localResult = { state: 'saving', progress } as LocalResult;
  openVideoPreview(VIDEO);
  await wait(590);
  expect(notice()).toBe('loading: 视频正在自动保存 37%，完成后直接从本机播放');
  // The object is shared with the task, so the next tick sees the new number. 100 of 100 bytes
  // still shows 99%, since the file isn't finished while its state is `saving`.
  progress.downloadedBytes = 100;
  await wait(1);
  expect(notice()).toContain(' 99%');
  // 590 + 1 + 10 = 601 seconds, just past the 600 that saving may take, so the player stops
  // waiting and reads the video itself.
  await wait(10);
  expect(notice()).toBe('loading: 正在重新连接视频…');
});

test('a file that the user has added plays from memory, other addresses are checked, and closing removes the video', async () => {
  const own = 'blob:https://cloud.test/picked';
  openVideoPreview(own);
  expect(player.src).toBe(own);
  reply = never;
  // Starts a read that never ends. Closing must cancel it, so that a minute later no notice or
  // address has come back.
  fails(4);
  closeVideoPreview();
  await wait(60);
  expect([player.hasAttribute('src'), notice()]).toEqual([false, '']);
  // The player revokes only addresses that it has made itself. This one belongs to whoever picked
  // the file.
  expect(URL.revokeObjectURL).not.toHaveBeenCalledWith(own);
  openVideoPreview('http://elsewhere.test/x.mp4');
  expect(player.hasAttribute('src')).toBe(false);
  expect(document.querySelector('#statusLine')?.textContent).toBe('视频地址无效或已过期，请刷新任务状态后重试');
});
