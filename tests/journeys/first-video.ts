// Makes one paid video, like a user who has just installed the program.
import assert from 'node:assert/strict';
import { createClock } from '../../cloud/core/clock.ts';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import type { Journey } from '../journey.ts';

export default {
  title: 'The first video: sign in, choose a model, pay once, wait for the video and play it',
  async run({ start, tell }) {
    const app = await start({ cloud: { clock: createClock({ speed: 3 }), pace: 'demo' } });
    const { keyboard } = app.page;
    const page = await app.open('/');
    // Gives the trimmed text of the first match, read once without waiting. The element must
    // already be there, or $eval throws.
    const text = (selector: string) => page.$eval(selector, element => element.textContent?.trim() ?? '');

    app.unreachable = true;
    // The reload is put off with a timer so that evaluate can return first. A reload during the
    // call would destroy the context in which it runs.
    await page.evaluate(() => setTimeout(() => location.reload()));
    const retry = await page.waitForSelector('#startupStatus.is-error a');
    // The network must be back before the click, because the click is the second attempt.
    app.unreachable = false;
    await retry?.click();
    await page.waitForSelector('#configModal[open]');
    tell('the page said that there was no network, and a click tried again');

    await page.type('#authUsernameInput', 'demo');
    await page.type('#authPasswordInput', 'not the password');
    await keyboard.press('Enter');
    await page.waitForSelector('.config-msg-error');
    // After a refused sign-in only the password has to be typed again.
    assert.equal(await page.$eval('#authUsernameInput', input => (input as HTMLInputElement).value), 'demo');
    // Typing adds to what a field already holds, so the wrong password is removed first.
    await page.$eval('#authPasswordInput', input => {
      (input as HTMLInputElement).value = '';
    });
    await page.type('#authPasswordInput', SAMPLE_PASSWORD);
    await keyboard.press('Enter');
    await page.waitForSelector('#configModal:not([open])');
    await page.waitForFunction(() => document.querySelector('#creditText')?.textContent === '500');
    tell('signed in as demo with a balance of 500, after a wrong password that left the account name in place');

    await app.request('POST', '/api/library/projects', { id: 'tea-house', name: '临江客栈' });
    await app.open('/?project=tea-house#generate');
    await page.waitForSelector('.model-trigger:enabled');
    await page.click('.model-trigger');
    // Takes the first model that can be chosen, whichever it is. That is why the price is read
    // from the page below and not written into the test.
    const choice = await page.waitForSelector('.model-picker:popover-open .models button:enabled');
    await choice?.click();
    await page.click('#editor');
    await keyboard.type('雨后的临江客栈，檐下灯火在积水里晃动');
    await page.waitForSelector('#generateBtn:enabled');
    // Reads the leading number of the text and ignores what follows. Without a number the result
    // is NaN, and as NaN > 0 is false, the next line fails.
    const price = Number.parseFloat(await text('#generationCost b'));
    assert(price > 0);
    tell(`chose ${await text('.model-trigger')}: ${await text('#generationCost')}`);

    // The observer has to be in place before the click, or the first states could pass unseen. It
    // adds a state only if it differs from the last one, so many redraws of the same badge count
    // once. The list is kept on window because a later evaluate call has to read it.
    await page.evaluate(() => {
      const seen: string[] = [];
      Object.assign(window, { seen });
      new MutationObserver(() => {
        const state = document.querySelector('#taskList .badge')?.textContent;
        if (state && seen.at(-1) !== state) seen.push(state);
      }).observe(document.body, { childList: true, subtree: true, characterData: true });
    });
    await page.click('#generateBtn');
    const play = await page.waitForSelector('#taskList .task-video button, #taskList .task-preview-button');
    const states = await page.evaluate(() => (window as unknown as { seen: string[] }).seen);
    // Three entries mean that the card changed its text at least twice on the way to the finished
    // video.
    assert(states.length >= 3, states.join());
    tell(`the card said: ${states.join(' → ')}`);

    const created = app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' });
    assert.equal(created.length, 1);
    // The balance may change a moment after the video appears, so this waits. The function runs in
    // the page and cannot see "price", so the expected text is passed in: at a price of 6 it is
    // "494".
    await page.waitForFunction(left => document.querySelector('#creditText')?.textContent === left, {}, String(500 - price));
    tell(`one request, and the balance fell by ${price} to ${await text('#creditText')}`);

    await play?.click();
    // A position beyond 0.1 s shows that the video really plays and was not just loaded.
    await page.waitForFunction(() => (document.querySelector<HTMLVideoElement>('#videoModal video')?.currentTime ?? 0) > 0.1);
    assert.match((await page.$eval('#videoModal video', video => video.getAttribute('controlslist'))) ?? '', /nodownload/);
    await keyboard.press('Escape');
    await page.waitForSelector('#videoModal:not([open])');
    // A hidden dialog could keep loading or playing its video, so no video element in it may still
    // have a source.
    assert.equal(await page.$('#videoModal video[src]'), null);
    tell('the video played, and closing the dialog unloaded it');

    await page.click('#configBtn');
    await page.click('#authLogoutBtn');
    // The wait runs in the outer page and looks up the frame each time, so it survives a reload of
    // the frame. The expression yields its last operand, which is the whole text of the locked
    // page.
    const left = await app.page.waitForFunction(() => {
      const body = document.querySelector('iframe')?.contentDocument?.body;
      return body?.className === 'auth-locked' && body.querySelector('#configModal[open]') && body.textContent;
    });
    // 494 is what remains of 500 after a video for 6. If the price of the first model changes,
    // this number must change too.
    assert.doesNotMatch(String(await left.jsonValue()), /临江客栈|494/);
    tell('after signing out the page no longer shows the project or the balance');
  },
} satisfies Journey;
