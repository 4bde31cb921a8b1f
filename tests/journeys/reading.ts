/*
 * Checks that the question whether an account may be registered stays open until the disclaimer
 * has been visible for five seconds. The question is started in the page without waiting for it,
 * and its result is kept in window.answer, which the tests then poll. Visibility is faked in two
 * ways, as a hidden document and as a minimised window, to tell time that counts from time that
 * merely passes. The steps share one page and depend on their order: a failed load, an unseen
 * text, a confirmed one and finally a reset.
 */
import assert from 'node:assert/strict';
import { setTimeout as pause } from 'node:timers/promises';
import type { Journey } from '../journey.ts';
import { showPage } from '../shown-page.ts';

const CODE = `import { installDisclaimer } from './app/ui/kit/account/disclaimer.tsx'; installDisclaimer();`;
interface Disclaimer {
  ensureRegistration(): Promise<boolean>;
  resetRegistration(): void;
}
interface Page {
  DaveduDisclaimer: Disclaimer;
  answer: unknown;
}

export default {
  title: 'An account can be registered only after the disclaimer was visible for five seconds',
  async run({ tell }) {
    const { page, close } = await showPage({ code: CODE });
    // Sets answer to 'open' first, so an earlier result can't be taken for the new one. The
    // promise is not returned, because evaluate would then wait until the dialog is closed.
    const ask = () =>
      page.evaluate(() => {
        const shown = window as unknown as Page;
        shown.answer = 'open';
        void shown.DaveduDisclaimer.ensureRegistration().then(answer => Object.assign(shown, { answer }));
      });
    const answer = () => page.evaluate(() => (window as unknown as Page).answer);
    const answered = () => page.waitForFunction(() => (window as unknown as Page).answer !== 'open');
    // Puts an own property on document, which hides the browser's value. It must be configurable,
    // or the second call could not change it.
    const hide = (hidden: boolean) =>
      page.evaluate(hidden => void Object.defineProperty(document, 'hidden', { value: hidden, configurable: true }), hidden);
    const minimise = (minimised: boolean) =>
      page.evaluate(minimised => void document.documentElement.toggleAttribute('data-minimised', minimised), minimised);
    const confirm = '#disclaimerDialog .btn.primary';
    try {
      await page.setRequestInterception(true);
      let broken = true;
      // Once interception is on, a request waits until it is answered or continued, so the other
      // requests have to be let through here.
      page.on('request', request =>
        broken && request.url().endsWith('/disclaimer.html') ? request.respond({ status: 503 }) : request.continue(),
      );
      await ask();
      await page.waitForSelector('#disclaimerDialog [role="alert"]');
      await page.keyboard.press('Escape');
      await answered();
      assert.equal(await answer(), false);
      tell('when the text could not be loaded, nobody could register, but the dialog could be closed');

      broken = false;
      await hide(true);
      await ask();
      await page.waitForSelector('#disclaimerContent');
      await pause(700);
      // The window is minimised before the document stops being hidden. In the other order the
      // text would be visible for a moment, and that time would count.
      await minimise(true);
      await hide(false);
      await pause(700);
      // About 1.4 seconds have passed, half of them hidden and half minimised, and the button
      // still asks for the full 5 seconds.
      assert.equal(await page.$eval(confirm, button => button.textContent), '请先阅读 5 秒');
      const began = performance.now();
      await minimise(false);
      // Escape closed the dialog when the text was missing, but with the text loaded it must leave
      // the question open.
      await page.keyboard.press('Escape');
      assert.equal(await answer(), 'open');
      const kinds = await page.$$eval('#disclaimerContent > *', all => all.map(({ localName }) => localName));
      assert.deepEqual([...new Set(kinds)].sort(), ['h1', 'h2', 'p']);
      assert.equal(kinds.filter(kind => kind === 'h2').length, 9);
      await page.waitForSelector(`${confirm}:enabled`);
      // The limit is half a second below the five, which leaves room for inexact timers. The
      // hidden time ended before the clock was started, so it can't help to reach it.
      assert(performance.now() - began > 4500);
      await page.focus(confirm);
      await page.keyboard.press('Enter');
      await answered();
      assert.equal(await answer(), true);
      tell('only the time in which the text was visible counted');

      await ask();
      await answered();
      assert.equal(await answer(), true, 'read once is enough');
      await page.evaluate(() => (window as unknown as Page).DaveduDisclaimer.resetRegistration());
      await ask();
      await page.waitForSelector('#disclaimerDialog[open]');
      // The dialog is open this time, so the reset has to settle the waiting question with false
      // instead of leaving it open.
      await page.evaluate(() => (window as unknown as Page).DaveduDisclaimer.resetRegistration());
      await answered();
      assert.equal(await answer(), false);
    } finally {
      await close();
    }
  },
} satisfies Journey;
