/*
 * Opens four workspace pages as frames in one window and gives each a draft and a poll, so that a
 * page that was reloaded or stopped would be noticed. It switches between them, walks back through
 * the history of one, and then signs out from inside that page. Proof that the pages ended comes
 * from `localStorage`, which outlives both the frames and the reload of the host.
 */
import assert from 'node:assert/strict';
import { setTimeout as pause } from 'node:timers/promises';
import type { Frame } from 'puppeteer-core';
import type { Journey } from '../journey.ts';

/**
 * Two of the addresses differ only in the project, so they must get a frame each and not share
 * one.
 */
const ADDRESSES = ['/?project=a#home', '/chat?project=a', '/chat?project=b', '/canvas?project=a'];

/** Gives the page something to lose: a draft, and a poll that asks the cloud again and again. */
const addDraftAndPoll = (frame: Frame, name: string) =>
  frame.evaluate(name => {
    const draft = document.createElement('textarea');
    draft.id = 'draft';
    // Some pages centre their content in the window, so put the draft in a corner, in front of everything else.
    draft.style.cssText = 'position: fixed; inset: 8px auto auto 8px; z-index: 9';
    document.body.append(draft);
    // The name in the query lets `polls` count the requests of each page separately in the cloud's
    // log.
    setInterval(() => fetch(`/auth/me?from=${encodeURIComponent(name)}`), 200);
    // The mark goes into `localStorage` because the page itself is gone by the time it is checked.
    window.addEventListener('workspace:session-end', () => localStorage.setItem(`ended ${name}`, 'yes'));
  }, name);

export default {
  title: 'Pages keep running while others are shown, and all end when the user signs out',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { page, cloud } = app;
    const show = (address: string) => page.evaluate(url => window.RozudovuWorkspaceHost?.navigate(url), address);
    const polls = (name: string) => cloud.log.find({ path: '/auth/me' }).filter(({ query }) => query['from'] === name).length;

    const frames = new Map<string, Frame>();
    for (const address of ADDRESSES) {
      assert.equal(await show(address), true);
      const wanted = new URL(address, page.url());
      // The main frame is excluded because its own address may contain the same text. The fragment
      // is left out of the comparison: `/?project=a#home` is looked up as `/?project=a`.
      const frame = await page.waitForFrame(
        one => one !== page.mainFrame() && one.url().includes(wanted.pathname + wanted.search),
      );
      await page.waitForFunction(() => document.getElementById('workspaceLoading')?.hidden);
      await addDraftAndPoll(frame, address);
      await frame.type('#draft', `草稿 ${address}`);
      frames.set(address, frame);
    }
    const [video, chat] = [frames.get(ADDRESSES[0] ?? ''), frames.get(ADDRESSES[2] ?? '')];
    assert(video && chat);

    for (let round = 0; round < 5; round++) for (const address of ADDRESSES) await show(address);
    for (const [address, frame] of frames) {
      assert.equal(await frame.$eval('#draft', field => (field as HTMLTextAreaElement).value), `草稿 ${address}`);
      // One more request could have been under way already. Two more show that the timer still
      // runs, also in pages that are hidden at the moment.
      const before = polls(address);
      while (polls(address) < before + 2) await pause(20);
    }
    tell(`${frames.size} pages were shown five times each: every draft is still there, and every poll continues`);

    await show('/chat?project=b');
    for (let step = 1; step <= 5; step++)
      await chat.evaluate(step => history.pushState({ step }, '', `/chat?project=b&step=${step}`), step);
    // The window's own address must follow the steps that the page made in its frame.
    await page.waitForFunction(() => location.search.includes('step=5'));
    await chat.evaluate(() => {
      window.addEventListener('popstate', () => document.body.append(` ${new URLSearchParams(location.search).get('step')}`));
    });
    // From step 5, going back gives 4, 3, 2, 1 and then the address without a step, where `get`
    // returns null. `step && String(step)` leaves that null alone and turns 4 into "4", as the
    // query holds text.
    for (const step of [4, 3, 2, 1, null]) {
      await page.evaluate(() => history.back());
      await chat.waitForFunction(step => new URLSearchParams(location.search).get('step') === step, {}, step && String(step));
    }
    // The page noted each step as it arrived, so this also catches a step that came twice or was
    // skipped.
    assert.match((await chat.$eval('body', body => body.textContent)) ?? '', / 4 3 2 1 null$/);
    tell('going back five times in the window went back five steps inside the page');

    // A page may ask the user before it closes, but signing out must close it without a question.
    await chat.evaluate(() => window.addEventListener('beforeunload', event => event.preventDefault()));
    // Browsers let a page ask before it closes only after the user has interacted with it. Without
    // this click the handler would have no effect.
    await chat.click('#draft');
    await page.evaluate(() => Object.assign(window, { firstHost: true }));
    await chat.evaluate(async () => {
      await fetch('/auth/logout', { method: 'POST' });
      window.RozudovuWorkspace?.resetSession();
    });
    // The mark is gone once the host has reloaded, and the second condition waits until the new
    // host is ready.
    await page.waitForFunction(() => !('firstHost' in window) && window.RozudovuWorkspaceHost);
    const left = await page.$$eval('.workspace-view', views => views.map(view => (view as HTMLElement).dataset['workspace']));
    assert.deepEqual(left, ['video']);
    for (const address of ADDRESSES)
      assert.equal(await page.evaluate(key => localStorage.getItem(key), `ended ${address}`), 'yes');
    tell('signing out ended every page, even the one that wanted to ask first');
  },
} satisfies Journey;
