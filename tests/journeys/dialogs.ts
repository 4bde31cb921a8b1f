// Checks what pages share: dialogs and menus that can be used with the keyboard, and one theme.
import assert from 'node:assert/strict';
import type { Page } from 'puppeteer-core';
import type { ConfirmOptions } from '../../app/ui/kit/contracts/page.ts';
import type { Journey } from '../journey.ts';
import { showPage } from '../shown-page.ts';

const settled = (page: Page) => page.waitForFunction(() => !document.querySelector('dialog[open]'));
const text = (page: Page, selector: string) => page.$eval(selector, element => element.textContent ?? '');
const focused = (page: Page) => page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent || '');

/** Opens a question, and keeps its answer in `window.answer`. */
async function ask(page: Page, request: string | (ConfirmOptions & { prompt?: boolean })): Promise<void> {
  await page.evaluate(asked => {
    const answer = window.siteConfirm?.(asked as string);
    Object.assign(window, { answer });
    return Promise.race([answer, new Promise(resolve => setTimeout(resolve, 50))]);
  }, request);
}
const answer = (page: Page) => page.evaluate(() => (window as unknown as { answer: Promise<unknown> }).answer);

/** Runs in the page and gives this test a dialog and a menu as a page would open them. */
const CODE = `
  import { openDialog } from './app/ui/kit/design/dialog.tsx';
  import { openMenu } from './app/ui/kit/design/menu.tsx';
  const settings = {
    busy: true,
    unsaved: false,
    open() {
      openDialog({ id: 'settings', label: '设置', body: <button>保存</button>, busy: () => settings.busy, unsaved: () => settings.unsaved });
    },
  };
  const choose = () => {};
  const items = [{ label: '详情', choose }, { label: '重命名', disabled: true, choose }, 'line', { label: '删除', choose }];
  Object.assign(window, { settings, menu: () => openMenu(document.getElementById('before'), items) });`;
interface Offered {
  settings: { busy: boolean; unsaved: boolean; open(): void };
  menu(): void;
}
const offered = (page: Page, call: (offered: Offered) => void) => page.evaluate(`void (${call})(window)`);

export default {
  title: 'Questions, menus and the theme button can be used with the keyboard alone',
  async run() {
    const body = '<button id="before">删除</button>';
    const { page, close } = await showPage({ code: CODE, body, reducedMotion: true });
    try {
      // Missing texts are filled in, even if the page gives only one text. Unsafe addresses are refused without a question.
      const texts: [request: string | ConfirmOptions, variant: string, title: string, accept: string, note: string][] = [
        ['删除这个任务？', 'danger', '确认删除？', '确认删除', ''],
        ['继续上传？', 'notice', '确认操作？', '确认继续', ''],
        [{ variant: 'nonsense' }, 'danger', '确认删除？', '确认删除', '删除后无法恢复，请确认后再继续。'],
        [{ variant: 'image', title: null, note: '不退款' }, 'image', '重新生成这张图片？', '重新生成', '不退款'],
      ];
      for (const [request, variant, title, accept, note] of texts) {
        await ask(page, request);
        assert.equal(await page.$eval('#siteConfirmDialog', dialog => dialog.getAttribute('data-variant')), variant);
        assert.equal(await text(page, '#siteConfirmTitle'), title);
        assert.equal(await text(page, '[data-answer="accept"]'), accept);
        assert.equal(await text(page, '#siteConfirmNote'), note);
        await page.keyboard.press('Escape');
        assert.equal(await answer(page), false);
        await settled(page);
      }
      for (const externalUrl of ['https://user:pass@shop.test/', 'ftp://shop.test/', 'shop']) {
        await ask(page, { variant: 'external', externalUrl });
        assert.equal(await answer(page), false);
        assert.equal(await page.$('dialog[open]'), null);
      }

      // The focus starts on the button that changes nothing, stays in the dialog, and returns afterwards.
      await page.focus('#before');
      await ask(page, { variant: 'external', externalUrl: 'https://shop.test/pay?order=1' });
      assert.equal(await text(page, '.going b'), 'shop.test');
      assert.equal(await focused(page), '取消');
      const stops: string[] = [];
      for (let stop = 0; stop < 5; stop++) {
        await page.keyboard.press('Tab');
        stops.push(await focused(page));
      }
      assert.deepEqual(stops, ['打开浏览器', '', '查看完整链接', '取消', '打开浏览器']);
      const second = await page.evaluate(async () => [await window.siteConfirm?.('继续？'), await window.sitePrompt?.('名称')]);
      assert.deepEqual(second, [false, null], 'a second question is declined and leaves the first untouched');
      await page.keyboard.press('Enter');
      assert.equal(await answer(page), true);
      await settled(page);
      assert.equal(await focused(page), 'before');

      // A question for a name: the old name is selected, Enter confirms, and the field is empty afterwards.
      await ask(page, { prompt: true, title: '重命名', defaultValue: '旧名称' });
      await page.keyboard.type('新名称');
      await page.keyboard.press('Enter');
      assert.equal(await answer(page), '新名称');
      assert.equal(await page.$eval('#siteConfirmInput', input => (input as HTMLInputElement).value), '');
      await ask(page, { prompt: true, defaultValue: 'x' });
      await page.keyboard.press('Escape');
      assert.equal(await answer(page), null);

      // A click on the backdrop closes the dialog only if the mouse button was also pressed there.
      await ask(page, '继续？');
      const box = await (await page.$('#siteConfirmTitle'))?.boundingBox();
      assert(box);
      await page.mouse.move(box.x + 5, box.y + 5);
      await page.mouse.down();
      await page.mouse.move(5, 5);
      await page.mouse.up();
      assert.notEqual(await page.$('dialog[open]'), null);
      await page.mouse.click(5, 5);
      assert.equal(await answer(page), false);
      await settled(page);
      const asks = `document.getElementById('before').addEventListener('click', () => siteConfirm('继续？'), { once: true })`;
      await page.evaluate(asks);
      await page.click('#before', { count: 2 });
      await page.evaluate(() => new Promise(resolve => setTimeout(resolve, 50)));
      assert.notEqual(await page.$('#siteConfirmDialog[open]'), null, 'a double click opens a question and leaves it open');
      await page.keyboard.press('Escape');
      await settled(page);

      // A page's own dialog can't be closed while it works, and asks before it discards what was typed.
      await page.focus('#before');
      await offered(page, ({ settings }) => settings.open());
      // The dialog's controls are disabled while it works, including the focused one.
      const work = (isWorking: boolean) =>
        page.$eval('#settings button', (button, working) => ((button as HTMLButtonElement).disabled = working), isWorking);
      await work(true);
      await page.evaluate(() => new Promise(requestAnimationFrame));
      for (let press = 0; press < 3; press++) await page.keyboard.press('Escape');
      await page.mouse.click(5, 5);
      assert.notEqual(await page.$('#settings[open]'), null, 'a busy dialog stays');
      await work(false);
      assert.equal(await focused(page), '保存');
      await offered(page, ({ settings }) => Object.assign(settings, { busy: false, unsaved: true }));
      await page.keyboard.press('Escape');
      await page.waitForSelector('#siteConfirmDialog[open]');
      await page.keyboard.press('Escape');
      await page.waitForSelector('#siteConfirmDialog:not([open])');
      assert.notEqual(await page.$('#settings[open]'), null, 'what was typed stays');
      await page.keyboard.press('Escape');
      await page.waitForSelector('#siteConfirmDialog[open]');
      await page.click('[data-answer="accept"]');
      await page.waitForFunction(() => !document.getElementById('settings'));
      assert.equal(await focused(page), 'before');
      await offered(page, ({ settings }) => settings.open());
      await page.$eval('#settings', dialog => (dialog as HTMLDialogElement).close());
      await page.waitForFunction(() => !document.getElementById('settings'));

      await offered(page, ({ menu }) => menu());
      const menu = [await focused(page)];
      for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp'] as const) {
        await page.keyboard.press(key);
        menu.push(await focused(page));
      }
      assert.deepEqual(menu, ['详情', '删除', '详情', '删除']);
      await page.keyboard.press('Escape');
      await page.waitForFunction(() => !document.querySelector('[role="menu"]'));
      assert.equal(await focused(page), 'before');

      // A chosen theme applies to every page, including those that are already open.
      const theme = () => page.evaluate(() => document.documentElement.dataset['theme']);
      assert.equal(await theme(), 'mono');
      await page.focus('#workspaceThemeToggle');
      await page.keyboard.press('Enter');
      assert.equal(await theme(), 'light');
      assert.equal(await page.evaluate(() => localStorage.getItem('rozudovu-theme')), 'light');
      const other = await page.browser().newPage();
      await other.goto(page.url());
      assert.equal(await other.evaluate(() => document.documentElement.dataset['theme']), 'light');
      await other.evaluate(() => localStorage.clear());
      // A page behind another one draws no frames, so check at fixed intervals.
      const becomes = (theme: string) =>
        page.waitForFunction(theme => document.documentElement.dataset['theme'] === theme, { polling: 100 }, theme);
      await becomes('mono');
      await other.evaluate(() => localStorage.setItem('rozudovu-theme', 'soft-pink'));
      await becomes('light');
      await other.close();
    } finally {
      await close();
    }
  },
} satisfies Journey;
