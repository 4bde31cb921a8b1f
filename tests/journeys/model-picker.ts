// The model picker is a popover over a hidden select: what it may cost the user is decided by keyboard and pointer, and by
// whether it really closes.
import assert from 'node:assert/strict';
import type { Journey } from '../journey.ts';
import { showPage } from '../shown-page.ts';

const CODE = `
  import { bindVideoChannel } from './app/ui/video/models/controls.ts';
  import { renderDerodoModels } from './app/ui/video/models/selects.ts';
  import { authState } from './app/ui/video/account/state.ts';
  const model = (id, name, price, more) => ({ id, name, durations: [5, 10], resolutions: [{ resolution: '720p', price }, { resolution: '1080p', price: 2 * price }], ...more });
  bindVideoChannel();
  Object.assign(authState, { authenticated: true, user: { username: 'demo', role: 'user', credits: 9 } });
  renderDerodoModels([
    model('wan', 'Wan 2.2', 1), model('broken', 'Wan 2.2 旧版', 1, { catalogStatus: 'unavailable' }),
    model('swan', '天鹅 swan', 3), model('kling', 'Kling 1.6', 4),
  ]);`;

const BODY = `<label>选择模型<select id="derodoModel"></select></label><select id="modelResolutionSelect"></select><select id="duration"></select>
  <p id="generationCost"></p><p id="statusLine">准备就绪</p><button id="generateBtn">开始生成</button>`;

export default {
  title: 'A model is chosen by keyboard, and its price follows',
  async run() {
    const { page, close } = await showPage({ code: CODE, body: BODY, reducedMotion: true });
    const look = () =>
      page.evaluate(() => ({
        open: Boolean(document.querySelector('.model-picker:popover-open')),
        focused: document.activeElement?.textContent ?? '',
        chosen: [...document.querySelectorAll<HTMLSelectElement>('#derodoModel, #modelResolutionSelect')].map(
          select => select.value,
        ),
        cost: document.querySelector('#generationCost')?.textContent,
      }));
    const press = async (...keys: ('ArrowDown' | 'ArrowUp' | 'End' | 'Enter' | 'Escape')[]) => {
      for (const key of keys) await page.keyboard.press(key);
    };
    try {
      await page.focus('.model-trigger');
      await press('ArrowDown');
      assert.equal((await look()).focused, 'Wan 2.2 · 720P1元/次');
      const families = await page.$$eval('.families button', buttons => buttons.map(button => button.textContent));
      assert.deepEqual(families, ['全部模型8', 'Wan 2.24', '其他模型2', '可灵 Kling2']);

      // Up from the first card leads round to the last that can be chosen: the broken model is passed over.
      await press('ArrowUp', 'ArrowUp', 'Enter');
      assert.deepEqual(await look(), {
        open: false,
        focused: 'Kling 1.6 · 720P',
        chosen: ['kling', '720p'],
        cost: '4 元/次 × 1 条 = 预计费用 4 元',
      });
      await press('Enter', 'ArrowDown', 'Enter');
      assert.deepEqual((await look()).chosen, ['kling', '1080p']);
      assert.deepEqual(await page.$eval('#generateBtn', button => (button as HTMLButtonElement).disabled), false);

      // A second click closes what the first has opened; so do Escape and a click elsewhere.
      const trigger = await page.$('.model-trigger');
      for (const leave of [() => trigger?.click(), () => press('Escape'), () => page.mouse.click(900, 600)]) {
        await trigger?.click();
        assert.equal((await look()).open, true);
        await leave();
        assert.equal((await look()).open, false);
      }
    } finally {
      await close();
    }
  },
} satisfies Journey;
