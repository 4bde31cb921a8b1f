/*
 * Drives the download panel through a mock bridge and reads the results from the document. The
 * panel is installed once, so its region, last notice and timer carry over from one test to the
 * next. A check right after push sees the first draw, while settled also waits for the second one,
 * which follows the answer about the folder.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { DownloadNotice } from '../../rules/manual-downloads.ts';
import type { DaveduDownloadSettings } from '../kit/contracts/bridges.ts';
import { installSiteDialogs, siteConfirm } from '../kit/site-dialogs.tsx';
import { installDownloadNotice } from './download-notice.tsx';

let push: (notice: string | DownloadNotice) => void = () => {};
/**
 * Every call of choose puts the resolve of its new promise here, so a test decides when and how
 * the folder choice ends.
 */
let chosen: (answer: object) => void = () => {};
const bridge = {
  info: async () => ({ folder: '/下载', askEveryTime: false }),
  choose: vi.fn(() => new Promise(resolve => (chosen = resolve))),
  open: vi.fn(async () => ({})),
  reveal: vi.fn(async () => ({})),
  onNotice: (callback: typeof push) => {
    push = callback;
    return () => {};
  },
};
Object.assign(window, { DaveduDownloadSettings: bridge as unknown as DaveduDownloadSettings });
installDownloadNotice();

const region = () => document.querySelector<HTMLElement>('#desktopDownloadNotice');
const buttons = () => [...(region()?.querySelectorAll('button') ?? [])];
const button = (label: string) => buttons().find(one => one.textContent === label);
const line = () => region()?.querySelector('[role=status]')?.textContent;
/**
 * A timer runs after the promise callbacks that are already queued, so refreshFolder has drawn by
 * then. Under fake timers this would wait until they are advanced.
 */
const settled = () => new Promise(done => setTimeout(done));
const url = 'https://cloud.test/api/user/tasks/7/content?b=2';
const notice = (state: DownloadNotice['state'], more = {}): DownloadNotice => ({
  url,
  state,
  owner: 'amy',
  message: state,
  ...more,
});

// The retry test expects no iframe in the document, so the one from the first test mustn't remain.
afterEach(() => {
  for (const frame of document.querySelectorAll('iframe')) frame.remove();
});

test('each notice offers the buttons that fit it, and every page gets the state of the download', async () => {
  const frame = document.body.appendChild(document.createElement('iframe'));
  const heard: unknown[] = [];
  frame.contentWindow?.addEventListener('davedu:download-state', event => heard.push((event as CustomEvent).detail.state));
  const cases: [string | DownloadNotice, string[] | null][] = [
    [notice('cancelled'), null],
    ['开始下载：a.png', ['打开文件夹', '更改文件夹']],
    [notice('downloading'), ['更改文件夹']],
    [notice('completed'), ['打开文件夹', '更改文件夹']],
    [notice('failed', { savedState: 'completed' }), ['重试下载', '更改文件夹']],
    [notice('completed', { silent: true }), null],
  ];
  for (const [input, offered] of cases) {
    push(input);
    await settled();
    // flatMap drops the close button, which has no text. Null means that the notice is hidden or
    // doesn't exist yet.
    expect(region()?.hidden === false ? buttons().flatMap(one => one.textContent || []) : null).toEqual(offered);
  }
  // The silent notice returns before it sets a message, so the earlier text remains.
  expect(line()).toBe('failed');
  // Six cases give five events: a plain text isn't passed on, but cancelled and silent notices
  // are.
  expect(heard).toEqual(['cancelled', 'downloading', 'completed', 'failed', 'completed']);
});

test('the notice of a finished download stays for 8 seconds, or longer while its buttons are in use', () => {
  vi.useFakeTimers();
  const isShown = () => region()?.hidden === false;
  push(notice('completed'));
  button('打开文件夹')?.focus();
  // The checks at 8 and 16 seconds find the focus and start the wait again. After the blur at 20
  // seconds, the check at 24 closes the notice.
  vi.advanceTimersByTime(20_000);
  expect(isShown()).toBe(true);
  button('打开文件夹')?.blur();
  vi.advanceTimersByTime(8_000);
  expect(isShown()).toBe(false);
  push('已保存到：/下载/分镜.zip');
  vi.advanceTimersByTime(8_000);
  expect(isShown()).toBe(false);
  push(notice('completed'));
  // A new notice clears the pending timer, and a failed one starts none.
  push(notice('failed'));
  vi.advanceTimersByTime(60_000);
  expect(isShown()).toBe(true);
  vi.useRealTimers();
});

test('while a dialog is open the notice is inside it, where it can be clicked', async () => {
  push(notice('failed'));
  const dialog = document.body.appendChild(document.createElement('dialog'));
  dialog.showModal();
  push(notice('completed'));
  expect(region()?.parentElement).toBe(dialog);
  dialog.close();
  // The notice leaves the document with the dialog. The observer's callback runs later and moves
  // it to the body, using the panel's own reference.
  dialog.remove();
  await settled();
  expect([region()?.parentElement, region()?.hidden]).toEqual([document.body, false]);
});

test('a notice stays in front of an open question, even when its focused button disappears', () => {
  installSiteDialogs();
  document.body.appendChild(document.createElement('dialog')).showModal();
  void siteConfirm('删除所选文件？');
  push(notice('failed'));
  button('重试下载')?.focus();
  // lift still finds the focus inside the dialog, and draw then removes the button. The next
  // notice must find the dialog without a focused element.
  push(notice('downloading'));
  push(notice('completed'));
  expect(document.activeElement).toBe(document.body);
  expect(region()?.parentElement?.id).toBe('siteConfirmDialog');
});

test('a retry asks for the same file under the same name', () => {
  push(notice('failed', { filename: 'clip.final.mp4' }));
  const followed = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  button('重试下载')?.click();
  // Only the last extension is cut for the query, so clip.final.mp4 becomes clip.final. The link's
  // download attribute keeps the full name.
  const href = `${url}&download=1&inline=0&filename=clip.final`;
  expect(followed.mock.contexts).toMatchObject([{ href, download: 'clip.final.mp4' }]);
  expect(document.querySelector('iframe')).toBeNull();
});

test('the notice runs one action at a time, and a cancelled folder choice changes nothing', async () => {
  push(notice('completed'));
  button('更改文件夹')?.click();
  await settled();
  button('打开文件夹')?.click();
  expect(bridge.reveal).not.toHaveBeenCalled();
  chosen({ cancelled: true });
  await settled();
  expect(line()).toBe('completed');
  button('更改文件夹')?.click();
  await settled();
  chosen({});
  await settled();
  expect(line()).toBe('之后的下载将保存到此文件夹，已下载文件保留在原位置。');
  bridge.reveal.mockRejectedValueOnce(new Error("Error invoking remote method 'desktop:download-settings': Error: 文件已移动"));
  button('打开文件夹')?.click();
  await settled();
  expect([line(), bridge.reveal.mock.lastCall]).toEqual(['文件已移动', [url]]);
});
