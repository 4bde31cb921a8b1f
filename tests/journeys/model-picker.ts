// The model picker is a popover over a hidden select. It must work with keyboard and mouse, close again, and show the right
// price.
import assert from 'node:assert/strict';
import type { Journey } from '../journey.ts';
import { showPage } from '../shown-page.ts';

/**
 * Each model gets two resolutions, with 1080p at twice the price, so four models give eight cards.
 * The extra fields are spread last and can override the defaults. The id swan contains "wan",
 * which tests that families aren't found by a plain substring search.
 */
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
  title: 'A model can be chosen with the keyboard, and its price is shown',
  async run() {
    const { page, close } = await showPage({ code: CODE, body: BODY, reducedMotion: true });
    // Reads everything in one call, so the values belong to the same moment. The chosen values
    // come in document order: model first, then resolution.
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
      // Each text is a family name followed directly by its number of cards: "Wan 2.2" and 4. The
      // unavailable model is counted as well, since 4 models × 2 resolutions = 8, and swan falls
      // under 其他模型.
      assert.deepEqual(families, ['全部模型8', 'Wan 2.24', '其他模型2', '可灵 Kling2']);

      // ArrowUp on the first card goes to the last card.
      await press('ArrowUp', 'ArrowUp', 'Enter');
      // From the first card, one ArrowUp reaches Kling 1080p and the next Kling 720p, which Enter
      // takes. The focus is then on an element that shows the choice without its price.
      assert.deepEqual(await look(), {
        open: false,
        focused: 'Kling 1.6 · 720P',
        chosen: ['kling', '720p'],
        cost: '4 元/次 × 1 条 = 预计费用 4 元',
      });
      // The first Enter opens the picker again at the chosen card, so one ArrowDown goes from
      // Kling 720p to 1080p. Had it started at the top, the result would be a Wan model.
      await press('Enter', 'ArrowDown', 'Enter');
      assert.deepEqual((await look()).chosen, ['kling', '1080p']);
      assert.deepEqual(await page.$eval('#generateBtn', button => (button as HTMLButtonElement).disabled), false);

      // The picker closes after a second click on its button, after Escape, and after a click elsewhere.
      const trigger = await page.$('.model-trigger');
      // Each way of leaving starts from a newly opened picker. The check that it is open matters,
      // because a picker that never opened would otherwise pass. The point 900, 600 must stay
      // outside the picker if the layout changes.
      for (const leave of [() => trigger?.click(), () => press('Escape'), () => page.mouse.click(900, 600)]) {
        await trigger?.click();
        assert.equal((await look()).open, true);
        await leave();
        assert.equal((await look()).open, false);
      }

      // Near the lower edge of the window, the whole height above the button is free.
      await page.$eval('label', label => Object.assign(label.style, { position: 'fixed', bottom: '100px' }));
      await trigger?.click();
      // Reads the inline style and not the computed one, so the assertion compares the limit set
      // on the element itself.
      const height = await page.$eval('.model-picker', popover => (popover as HTMLElement).style.maxHeight);
      assert.equal(height, '320px');
    } finally {
      await close();
    }
  },
} satisfies Journey;
