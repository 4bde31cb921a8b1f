/*
 * Runs the update view against a fake bridge and a fake clock, and checks what the badge and the
 * dialog show. The bridge answers with the shared `state`, so a test changes the updater's report
 * by assigning to it and then letting a poll or a manual check run. Actions other than the plain
 * query are collected in `asked`. A restart is refused with the text in `refusal`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createNativeUpdateView, type NativeUpdateView } from './client-native-updates.tsx';

const release = { version: '1.3.0', notes: '新功能', updateMode: 'optional', downloadUrl: 'https://download.test/a.exe' };
const ready = { enabled: true, supportsDiscardRestart: true, status: 'ready', kind: 'app', release };

let state: object;
let asked: string[];
let refusal = '';
let view: NativeUpdateView;
let badge: HTMLButtonElement;
const dialog = () => document.querySelector('dialog:not([inert])');
const labels = () => [...(dialog()?.querySelectorAll('.actions button') ?? [])].map(one => one.textContent);
const press = async (label: string) => {
  [...document.querySelectorAll<HTMLButtonElement>('.actions button')].find(one => one.textContent === label)?.click();
  // Advancing by 0 ms lets the promises that the click has started settle before the test looks at
  // the page.
  await after(0);
};
const after = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '';
  // hasOpenDialog() counts elements that have a client rectangle, so each element gets one here
  // without any layout.
  vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([{}] as never);
  asked = [];
  refusal = '';
  badge = document.createElement('button');
  const bridge = {
    info: async () => ({}) as never,
    async appUpdates(action: string) {
      if (action !== 'info') asked.push(action);
      if (action.startsWith('restart')) throw new Error(refusal);
      return state;
    },
  };
  const info = { version: '1.2.166', development: false, demo: false, platform: 'win32', arch: 'x64' };
  view = createNativeUpdateView({ bridge, info, button: badge });
});
afterEach(() => {
  // start() clears its polling timer on this event, so the polling ends with the test.
  window.dispatchEvent(new Event('pagehide'));
  vi.useRealTimers();
});

test('an update that is ready is announced once, not while the user is typing, and again if it becomes urgent', async () => {
  state = { ...ready, status: 'downloading' };
  view.start();
  // The second poll is due at 3000 ms. The input at 2900 ms is then 100 ms old, so the badge
  // changes but no dialog opens. The poll at 6000 ms finds the user quiet for 3100 ms and
  // announces the update.
  await after(2900);
  state = ready;
  document.body.dispatchEvent(new Event('input', { bubbles: true }));
  await after(200);
  expect([badge.textContent, dialog()]).toEqual(['重启更新', null]);
  await after(3000);
  expect(dialog()?.textContent).toContain('新版已准备好，重启后自动安装。');
  await press('稍后');
  await after(60_000);
  expect(dialog()).toBeNull();
  // The mode is part of an update's identity, so the same version counts as a new one when it
  // becomes urgent.
  state = { ...ready, release: { ...release, updateMode: 'urgent' } };
  await after(3000);
  expect([badge.textContent, labels()[0]]).toEqual(['请重启更新', '查看已有任务']);
});

test('a refused restart shows the reason, and discarding unsaved work needs a second confirmation', async () => {
  state = ready;
  refusal = "Error invoking remote method 'desktop:app-updates': Error: 剧本尚未保存";
  await view.manualCheck();
  expect(asked).toEqual([]);
  await press('重启更新');
  expect(dialog()?.textContent).toMatch(/暂未重启更新.*剧本尚未保存/);
  expect(labels()).toEqual(['手动下载安装包', '返回保存', '放弃未保存内容并更新', '重启更新']);
  await press('放弃未保存内容并更新');
  expect(asked).toEqual(['restart']);
  // With no reason given, restart() falls back to a sentence of its own.
  refusal = '';
  await press('确认放弃并更新');
  expect(asked).toEqual(['restart', 'restart-discard']);
  expect(dialog()?.textContent).toContain('当前工作尚未保存完成，请稍后再重启。');
});

test('shows the progress of a delta, no percentage without a known size, and no unsafe download address', async () => {
  // A delta is measured by its transfer: 76,000,000 of 181,403,648 bytes is 41.9%, rounded down to
  // 41. The `totalBytes` of 5 must not be used.
  const delta = { downloadMethod: 'delta', transferredBytes: 76_000_000, transferTotalBytes: 181_403_648, totalBytes: 5 };
  state = { ...ready, ...delta, status: 'downloading' };
  await view.manualCheck();
  expect(dialog()?.textContent).toContain('41% · 72.5 / 173.0 MB');
  state = { ...ready, status: 'downloading' };
  await view.poll();
  expect([dialog()?.querySelector('progress')?.hasAttribute('value'), dialog()?.textContent]).toEqual([
    false,
    expect.not.stringContaining('%'),
  ]);
  for (const [manualDownloadUrl, offered] of [
    ['https://download.test/b.exe', true],
    ['https://somebody@download.test/b.exe', false],
    ['http://download.test/b.exe', false],
  ] as const) {
    state = { ...ready, status: 'failed', manualDownloadUrl };
    await view.poll();
    expect(labels().includes('手动下载安装包')).toBe(offered);
  }
});
