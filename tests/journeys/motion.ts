// The motion layer: what it plays, and that it plays nothing when the page is hidden or the system asks for stillness.
import assert from 'node:assert/strict';
import type { Page } from 'puppeteer-core';
import type { Journey } from '../journey.ts';
import { showPage } from '../shown-page.ts';

const BODY = `
  <nav class="step-nav" style="display:flex"><a class="active" href="#1">一</a><a href="#2">二</a></nav>
  <button id="usable">可用</button><button id="off" disabled>不可用</button>`;

/** What began to move while `act` ran, with its delay. Everything else has come to rest before. */
async function played(page: Page, act: () => void | Promise<void>): Promise<string[]> {
  await page.evaluate(async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    for (const animation of document.getAnimations()) animation.finish();
  });
  await act();
  return page.evaluate(async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    const ours = document.getAnimations().filter(animation => animation.id.startsWith('studio-'));
    return ours.map(({ id, effect }) => `${id.slice(7)} ${effect?.getTiming().delay}`).sort();
  });
}
const addSurfaces = (page: Page, count: number) =>
  page.evaluate(more => {
    for (let n = 0; n < more; n++)
      document.body.append(Object.assign(document.createElement('section'), { className: 'studio-view', textContent: '面' }));
  }, count);
const showSurfaces = (page: Page, shown: boolean) =>
  page.evaluate(hidden => {
    for (const view of document.querySelectorAll('.studio-view')) view.toggleAttribute('hidden', hidden);
  }, !shown);
const mark = (page: Page, name: string) => page.evaluate(key => document.documentElement.dataset[key], name);
const showFrame = (page: Page, active: boolean) =>
  page.evaluate(detail => void window.dispatchEvent(new CustomEvent('workspace:visibility', { detail })), { active });

export default {
  title: 'Pages answer every touch, and rest when they are hidden or asked to',
  async run() {
    const { page, close } = await showPage({ code: '', body: BODY });
    try {
      const entry = (...delays: number[]) => delays.map(delay => `surface-entry ${delay}`).sort();
      assert.deepEqual(await played(page, () => addSurfaces(page, 6)), entry(0, 35, 70, 105, 140, 140));
      await showSurfaces(page, false);
      assert.deepEqual(
        await played(page, () => showSurfaces(page, true)),
        entry(0, 0, 0, 0, 0, 0),
        'those seen before come at once',
      );

      const select = () =>
        page.evaluate(() => {
          for (const link of document.querySelectorAll('.step-nav a')) link.classList.toggle('active');
        });
      assert.deepEqual(await played(page, select), ['nav-glide 0']);

      assert.deepEqual(await played(page, () => page.click('#usable')), ['button-feedback 0', 'press 0']);
      assert.deepEqual(await played(page, () => page.click('#off')), []);

      assert.deepEqual(await played(page, select), ['nav-glide 0']);
      await showFrame(page, false);
      assert.equal(await page.evaluate(() => document.getAnimations().length), 0, 'what was moving has stopped');
      assert.equal(await mark(page, 'motionPaused'), 'true');
      assert.equal(await mark(page, 'ambientPaused'), 'true');
      assert.deepEqual(await played(page, () => page.click('#usable')), []);
      assert.deepEqual(await played(page, () => showFrame(page, true)), ['surface-entry 0']);

      // A theme change always happens, and exactly once, whether it may be shown or not.
      const changes = await page.evaluate(async () => {
        let count = 0;
        for (let change = 0; change < 3; change++) window.StudioMotion?.changeTheme(() => void count++);
        await new Promise(resolve => setTimeout(resolve, 600));
        return count;
      });
      assert.equal(changes, 3);

      await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
      assert.deepEqual(await played(page, () => page.click('#usable')), []);
      assert.equal(await mark(page, 'ambientPaused'), 'true');
      assert.equal(await mark(page, 'motionPaused'), 'false');
    } finally {
      await close();
    }
  },
} satisfies Journey;
