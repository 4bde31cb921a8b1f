// Which animations a page plays, and that it plays none while it is hidden or the system asks for reduced motion.
import assert from 'node:assert/strict';
import type { Page } from 'puppeteer-core';
import type { Journey } from '../journey.ts';
import { showPage } from '../shown-page.ts';

const BODY = `
  <nav class="step-nav" style="display:flex"><a class="active" href="#1">一</a><a href="#2">二</a></nav>
  <button id="usable">可用</button><button id="off" disabled>不可用</button>`;

/** Records the animations that the page plays. On a slow machine they may end before the test looks at them. */
const notePlayed = (page: Page) =>
  page.evaluate(() => {
    // The native method is kept before it is replaced, and the replacement is a plain function
    // because it needs the element as its own "this". It returns the native animation, so callers
    // notice no difference. Animations started earlier, or by CSS, aren't recorded.
    const { animate } = Element.prototype;
    const played: string[] = [];
    Element.prototype.animate = function (frames, timing) {
      const animation = animate.call(this, frames, timing);
      // The id is read as soon as the native call returns, so it must have been passed in the
      // timing options. The prefix has 7 characters: "studio-press" with no delay is noted as
      // "press 0".
      if (animation.id.startsWith('studio-')) played.push(`${animation.id.slice(7)} ${animation.effect?.getTiming().delay}`);
      return animation;
    };
    Object.assign(window, { played });
  });
const takePlayed = (page: Page) =>
  page.evaluate(async () => {
    // Three frames give the page time to react to a change before the list is read. Taking the
    // list also empties it, and sorting makes the order of the starts irrelevant.
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    return (window as unknown as { played: string[] }).played.splice(0).sort();
  });

/** The animations that `act` started, with their delays. */
async function played(page: Page, act: () => void | Promise<void>): Promise<string[]> {
  // Throws away what earlier steps started, so that the result belongs to this act.
  await takePlayed(page);
  await act();
  return takePlayed(page);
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
  title: 'Pages animate presses and new content, and stop when they are hidden or the system asks for reduced motion',
  async run() {
    const { page, close } = await showPage({ code: '', body: BODY });
    try {
      await notePlayed(page);
      // Sorts as text, exactly as the recorded list is sorted, so "surface-entry 105" comes before
      // "surface-entry 35".
      const entry = (...delays: number[]) => delays.map(delay => `surface-entry ${delay}`).sort();
      // The delay grows by 35 ms for each surface and stops at 140: the sixth would get 175 but
      // gets 140.
      assert.deepEqual(await played(page, () => addSurfaces(page, 6)), entry(0, 35, 70, 105, 140, 140));
      await showSurfaces(page, false);
      assert.deepEqual(
        await played(page, () => showSurfaces(page, true)),
        entry(0, 0, 0, 0, 0, 0),
        'surfaces that were seen before appear without a delay',
      );

      // Toggles both links, which moves the mark from one to the other as long as exactly one has
      // it. A second call moves it back.
      const select = () =>
        page.evaluate(() => {
          for (const link of document.querySelectorAll('.step-nav a')) link.classList.toggle('active');
        });
      assert.deepEqual(await played(page, select), ['nav-glide 0']);

      assert.deepEqual(await played(page, () => page.click('#usable')), ['button-feedback 0', 'press 0']);
      assert.deepEqual(await played(page, () => page.click('#off')), []);

      // Starts a glide just before the frame is hidden, so that there is a movement to stop.
      assert.deepEqual(await played(page, select), ['nav-glide 0']);
      await showFrame(page, false);
      assert.equal(await page.evaluate(() => document.getAnimations().length), 0, 'what was moving has stopped');
      assert.equal(await mark(page, 'motionPaused'), 'true');
      assert.equal(await mark(page, 'ambientPaused'), 'true');
      assert.deepEqual(await played(page, () => page.click('#usable')), []);
      // Coming back plays a single entry, not one for each of the six surfaces.
      assert.deepEqual(await played(page, () => showFrame(page, true)), ['surface-entry 0']);

      // Every theme change is applied exactly once, even if its animation is skipped.
      const changes = await page.evaluate(async () => {
        let count = 0;
        for (let change = 0; change < 3; change++) window.StudioMotion?.changeTheme(() => void count++);
        // The three changes are requested without waiting in between, so later ones can overtake
        // the animation of an earlier one. The loop waits for all three to be applied, and the
        // extra frame afterwards would reveal a fourth.
        while (count < 3) await new Promise(requestAnimationFrame);
        await new Promise(requestAnimationFrame);
        return count;
      });
      assert.equal(changes, 3);

      // The frame is visible again here, so this tests the system setting by itself. Hiding sets
      // both marks, while reduced motion sets ambientPaused and leaves motionPaused at "false",
      // although presses aren't animated in either case.
      await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
      assert.deepEqual(await played(page, () => page.click('#usable')), []);
      assert.equal(await mark(page, 'ambientPaused'), 'true');
      assert.equal(await mark(page, 'motionPaused'), 'false');
    } finally {
      await close();
    }
  },
} satisfies Journey;
