/*
 * Runs the whole update check against a simulated title bar, a stubbed `fetch` and a small bridge
 * object. Each test sets `feed`, starts the check as a page load would, and moves the fake clock
 * to the first check after 2.5 seconds or to the half-hourly ones. The results are read from the
 * title bar button and from the open dialog. Most tests avoid the separate Windows view, which
 * needs `appUpdates` in the bridge.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { promptCatalog } from '../../../rules/release-validation.ts';
import type { DaveduClientRelease } from '../../kit/contracts/bridges.ts';
import { startClientUpdates } from './client-updates.ts';

const HALF_HOUR = 30 * 60_000;
const prompts = { version: '1.0.3', notes: '新画风', minClientVersion: '1.2.0', ...promptCatalog() };
const app = { version: '1.3.0', notes: '新功能', downloadUrl: 'https://download.test/a.exe', updateMode: 'optional' };

/**
 * The `fetch` stub reads this at every request, so a test can change it between two checks.
 */
let feed: object;
/** Starts the check again, as a newly loaded page does. */
async function start(info: object = {}, updater: object = {}): Promise<void> {
  // The check puts its button in front of `desktopMenu`. Without that element the button would
  // never get into the document, and `badge` would find nothing.
  document.body.innerHTML = '<header id="desktopTitlebar"><button id="desktopMenu"></button></header>';
  const answer = { version: '1.2.166', development: false, demo: false, platform: 'win32', arch: 'x64', ...info };
  const bridge: DaveduClientRelease = {
    info: async () => answer as never,
    pageUpdates: async () => ({ status: 'current' }),
    ...updater,
  };
  Object.assign(window, { DaveduClientRelease: bridge });
  await startClientUpdates();
}
const badge = () => document.querySelector<HTMLElement>('#desktopCheckUpdates');
/**
 * Inert dialogs are left out here and below, so that a match is one that the user can operate.
 */
const offered = () => document.querySelector('#clientUpdateDialog:not([inert])');
const shown = () => document.querySelector('dialog:not([inert])')?.textContent ?? '';
const button = (label: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('dialog:not([inert]) button')].find(one => one.textContent === label);
const after = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * The short wait lets the promises of the check settle before the test looks at the dialog.
 */
const ask = async () => {
  badge()?.click();
  await after(10);
};

beforeEach(() => {
  vi.useFakeTimers();
  // Installed prompts and the last reminder are kept in storage and would otherwise change what
  // the next test is offered.
  localStorage.clear();
  sessionStorage.clear();
  feed = { prompts };
  vi.stubGlobal('fetch', async () => Response.json({ ok: true, revision: 2, ...feed }));
  // The simulated document has no layout.
  vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([{}] as never);
});
afterEach(() => {
  // `startClientUpdates` never stops its interval, so the timers of a finished test are removed
  // here.
  vi.clearAllTimers();
  vi.useRealTimers();
});

test('a release is offered once in a session, and not while another dialog is open', async () => {
  await start({ platform: 'linux' });
  document.body.insertAdjacentHTML('beforeend', '<dialog id="other" open></dialog>');
  await after(2600);
  expect([offered(), badge()?.textContent]).toEqual([null, '发现更新']);
  document.querySelector('#other')?.remove();
  // The first check was blocked by the other dialog and recorded no reminder, so the next one
  // offers the same version.
  await after(HALF_HOUR);
  expect(shown()).toContain('提示词 v1.0.3');
  button('关闭')?.click();
  await after(HALF_HOUR);
  expect(offered()).toBeNull();
  // A new version changes the reminder key from `prompts:1.0.3` to `prompts:1.0.4`, which allows
  // another offer in the same session.
  feed = { prompts: { ...prompts, version: '1.0.4' } };
  await after(HALF_HOUR);
  expect(shown()).toContain('提示词 v1.0.4');
});

test('the user can restart for an update while the feed is still being read', async () => {
  // This request never settles, so the first automatic check is still running when the user
  // presses the button.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  await start({}, { appUpdates: async () => ({ enabled: true, status: 'ready', release: app }) });
  await after(2600);
  button('稍后')?.click();
  await after(1000);
  await ask();
  expect(button('重启更新')).toBeDefined();
});

test('installed prompts are not offered again', async () => {
  await start({ platform: 'linux' });
  await ask();
  button('安装提示词更新')?.click();
  expect(shown()).toContain('提示词已安装');
  expect(badge()?.textContent).toBe('检查更新');
  button('关闭')?.click();
  await after(1000);
  await ask();
  expect(shown()).toContain('安装包与提示词暂无更新。客户端 v1.2.166，提示词 v1.0.3。 页面已是最新版本，已生效。');
});

test('the dialog for a required installer offers only the download, even if there are new prompts, and stays open', async () => {
  // The releases in `availableReleases` replace those beside it, so the malformed `app` must not
  // matter.
  feed = { app: { version: 'old form' }, availableReleases: { prompts, app: { ...app, updateMode: 'required' } } };
  await start({ demo: true });
  await ask();
  expect(shown()).toContain('请升级客户端');
  expect([...(offered()?.querySelectorAll('.actions button') ?? [])].map(one => one.textContent)).toEqual([
    '复制下载地址',
    '浏览器下载新版',
  ]);
  offered()?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(offered()).not.toBeNull();
  button('浏览器下载新版')?.click();
  expect(shown()).toContain('模拟预览不下载真实安装包。');
});

// The first fault fails in `readFeed`, because 2.5 is no whole number; the second fails in the
// validation. Either way the feed from the first check stays, and with it the button text.
test.each([
  [{ revision: 2.5 }, '更新服务尚未就绪，请稍后重试。可以继续使用当前版本。'],
  [{ prompts: { ...prompts, notes: '' } }, '检查更新失败：请填写更新说明。可以继续使用当前版本。'],
])('an update feed with the fault %o is reported only when the user checks, and changes nothing', async (fault, message) => {
  await start({ platform: 'linux' });
  await after(2600);
  button('关闭')?.click();
  await after(1000);
  feed = { prompts, ...fault };
  await after(HALF_HOUR);
  expect(shown()).toBe('');
  await ask();
  expect(shown()).toContain(message);
  expect(badge()?.textContent).toBe('发现更新');
});
