// Two video pages run the same batch, and the user changes between them at the worst moments.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import {
  chooseModel,
  chooseRange,
  enterProject,
  openPanel,
  POST,
  PROJECT,
  press,
  says,
  type VideoWindow,
} from '../batch-page.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { openScript } from '../script-steps.ts';
import { handOverStoryboard, reopenBatch } from '../storyboard.ts';

/**
 * Lets the video page and the workbench work on one batch in three situations: an order held on
 * its way, an order that the other page has not heard of, and a shot that is slow to be stored.
 * Two helpers patch browser functions inside one page to stretch these moments, so the user has
 * time to change pages. After each situation the cloud's own task list tells how many videos were
 * paid for. The stages build on each other, with shots 1, 2 and 3 used in turn.
 */
const SLOW_MS = 5_000;
const RESUBMIT_BUTTON = '.status-failed .task-actions > :enabled::-p-text(重新提交)';

/**
 * A range of one shot keeps each run to a single order. `button` decides whether the shot is
 * started or retried.
 */
async function run(page: Frame, button: string, shot: number): Promise<void> {
  await chooseRange(page, shot, 1);
  await press(page, button);
  await chooseModel(page, 'yunjing-2-pro', '720p', 5);
}

/** Holds back the page's orders, as a slow connection would. Returns two functions: one waits for an order, one releases all. */
async function holdOrders(page: Frame): Promise<[orderHeld: () => Promise<unknown>, releaseOrders: () => Promise<void>]> {
  // The replacement runs inside the page. All held orders wait for the same promise, so one event
  // frees them together, and later orders pass without delay.
  await page.evaluate(() => {
    // Keeps the original function; calling `window.fetch` from the replacement would call the
    // replacement again.
    const { fetch } = window;
    const released = new Promise(resolve => addEventListener('orders-released', resolve));
    window.fetch = async (input, init) => {
      // `Request` turns a string, a URL or another request into one form with a full address. Only
      // the method is taken from `init`, so its body is left for the real call.
      const { method, url } = new Request(input, { method: init?.method });
      if (method === 'POST' && url.endsWith('/v1/videos')) {
        document.body.dataset['order'] = 'held';
        await released;
      }
      return fetch(input, init);
    };
  });
  const release = () => page.evaluate(() => void dispatchEvent(new Event('orders-released')));
  return [() => page.waitForSelector('[data-order="held"]'), release];
}

/** Makes the page's disk slow: storing a queued shot takes long, and the page keeps each lock for longer. */
const slowDisk = (page: Frame) =>
  page.evaluate(ms => {
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = function (value, key) {
      const end = Date.now() + ms;
      // An IndexedDB transaction stays open as long as its callbacks make new requests. Each
      // answered `get` therefore asks again until the time is up, and the queued shot is committed
      // about 5 seconds late.
      const keepOpen = () => {
        if (Date.now() < end) this.get('none').onsuccess = keepOpen;
      };
      if (value.raw?.includes('"status":"queued"')) keepOpen();
      return put.call(this, value, key);
    };
    const { request } = navigator.locks;
    // Keeps the lock after the work is done, as the lock lasts until this callback's promise
    // settles. When `lock` is null nothing was granted, so there is no extra wait.
    const releaseLate = (name: string, options: LockOptions, hold: LockGrantedCallback<unknown>) =>
      request.call(navigator.locks, name, options, async lock => {
        const given = await hold(lock);
        if (lock) await new Promise(resolve => setTimeout(resolve, ms));
        return given;
      });
    // Puts the replacement on this page's own lock manager. The other page keeps its normal
    // `request` and competes with the slow one.
    Object.assign(navigator.locks, { request: releaseLate });
  }, SLOW_MS);

const hasTask = (page: Frame, status: string) =>
  page.waitForFunction(status => (window as unknown as VideoWindow).state.tasks.some(task => task.status === status), {}, status);

/** The shot number of each paid video. */
const paid = (app: App) =>
  [...app.cloud.inside.tasks.tasks.values()].flatMap(({ failure, prompt }) => (failure ? [] : [/镜头(\d)/.exec(prompt)?.[1]]));

export default {
  title: 'A shot is paid for once, even if the user opens another page of its batch while the shot is being stored or sent',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const [, before] = await handOverStoryboard(app);
    app.cloud.arm('video.fail', { match: POST, atOnce: true });
    await run(before, '#batchStart', 1);
    await says(before, '#batchSummary', '1 个失败');
    // After the restart the video page has to build the failed card from what was stored, before
    // the workbench retries the same shot.
    await app.quit();
    await app.start();

    const workspace = await enterProject(app);
    await workspace.waitForSelector(RESUBMIT_BUTTON);
    const embedded = await reopenBatch(app, await openScript(app, PROJECT.id));
    const [orderHeld, releaseOrders] = await holdOrders(embedded);
    await run(embedded, '#batchRetry', 1);
    await orderHeld();
    await enterProject(app);
    await hasTask(workspace, 'reconciliation_required');
    // The button was there before the workbench sent its order, so its absence now means that the
    // page has taken it away.
    assert.equal(await workspace.$(RESUBMIT_BUTTON), null);
    await releaseOrders();
    await app.until(() => paid(app).length === 1);
    tell('while the workbench sent a failed shot again, the video page did not offer to submit it too');

    await openPanel(workspace);
    app.cloud.arm('video.fail', { match: POST, atOnce: true });
    await run(workspace, '#batchStart', 2);
    await says(workspace, '#batchSummary', '1 个完成 · 1 个失败');
    await press(workspace, '#batchClose');
    await openScript(app, PROJECT.id);
    await run(embedded, '#batchRetry', 2);
    await app.until(() => paid(app).length === 2);
    await enterProject(app);
    // Looks once without waiting, because the button may rightly be gone already. In that case
    // `resubmit` is null and the click is skipped.
    const resubmit = await workspace.$(RESUBMIT_BUTTON);
    // The page hides this button as soon as it knows of the new order.
    await resubmit?.evaluate(button => button.checkVisibility() && (button as HTMLElement).click());
    await openPanel(workspace);
    await says(workspace, '#batchSummary', '2 个完成');
    // A second order for the same shot could arrive after the summary is complete, so the count is
    // taken only after a quiet time.
    await app.cloud.log.quiet(3_000, POST);
    assert.equal(paid(app).length, 2);
    tell('another shot was paid for only once, although the video page did not know yet that its order had been sent');

    await openScript(app, PROJECT.id);
    await slowDisk(embedded);
    await run(embedded, '#batchStart', 3);
    // The shot is queued in the workbench's memory, while the patched store still holds its record
    // back. The change of page has to happen in this gap.
    await hasTask(embedded, 'queued');
    await enterProject(app);
    await says(workspace, '#batchSummary', '3 个完成');
    await openScript(app, PROJECT.id);
    await app.cloud.log.quiet(3_000, POST);
    // Returning to the workbench gives its delayed shot a chance to be sent as well. That would
    // add a second '3' to the list.
    assert.deepEqual(paid(app), ['1', '2', '3']);
    tell('while the workbench stored the last shot, the video page continued the run, and three videos were paid for');
  },
} satisfies Journey;
