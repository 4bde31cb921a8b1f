// The user sends failed cards of a storyboard again. While the cards still wait, the user corrects a shot and hands the
// storyboard over again.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import {
  chooseModel,
  enterProject,
  holdCountdown,
  openPanel,
  orders,
  POST,
  PROJECT,
  press,
  says,
  type VideoWindow,
  videosOnDisk,
} from '../batch-page.ts';
import { enter, enterAndLeave } from '../fields.ts';
import { agree } from '../finished-videos.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { openScript, press as pressControl, shows } from '../script-steps.ts';
import { handOver, handOverStoryboard, SHOTS } from '../storyboard.ts';

/**
 * Follows one storyboard through repeated orders and compares the whole list of sent prompts after
 * each stage. First three cards fail and are queued again behind a held countdown, while a
 * corrected storyboard is imported and run in the workbench. The old cards must then stay paused,
 * also after a restart, until the user continues one by hand. Redraws of finished videos are the
 * contrast: they are sent even though another episode was imported in the meantime. The two texts
 * differ so that an edit made in the batch can be told from one made in the storyboard.
 */
const CORRECTED = '斗笠客收伞，推门而入。';
const IN_BATCH = '沈青梧吹灭了灯，雨停了。';

async function run(page: Frame): Promise<void> {
  await press(page, '#batchStart');
  await chooseModel(page, 'yunjing-2-pro', '720p', 5);
}

/** Waits until this many cards are waiting and all of them show this text. */
const waitingCards = (page: Frame, count: number, text: string) =>
  page.waitForFunction(
    (count, text) => {
      // The count is compared as well because `every` is true for an empty list, so a page without
      // waiting cards would pass.
      const waiting = (window as unknown as VideoWindow).state.tasks.filter(({ status }) => status === 'queued');
      return waiting.length === count && waiting.every(task => window.DaveduBatchRunner?.waitingStatus(task).text === text);
    },
    {},
    count,
    text,
  );

/**
 * Finds the card by a piece of the shot's text in a `title`, and the button by its label. Only
 * enabled buttons match.
 */
const pressOnCard = (page: Frame, shot: string, action: string) =>
  press(page, `.status-queued:has([title*="${shot}"]) .task-actions > :enabled::-p-text(${action})`);

/**
 * Keeps just the last line of each prompt, which holds the shot's text. Lines before it, such as
 * the picture references, would make the comparison depend on other things.
 */
const prompts = (app: App) => orders(app).map(({ input }) => input.prompt.split('\n').at(-1));

export default {
  title: 'A storyboard that is handed over again is paid once, although its failed cards still wait to be sent again',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const [studio, embedded] = await handOverStoryboard(app);
    await press(embedded, '#batchReview');
    await press(embedded, '[data-shot="3"] summary');
    await enterAndLeave(embedded, '[data-shot="3"] textarea', IN_BATCH);
    await press(embedded, '#batchReviewBack');

    const workspace = await enterProject(app);
    await openPanel(workspace);
    // One failure for each shot, so that the later run in the workbench meets no trouble.
    app.cloud.arm('video.fail', { match: POST, atOnce: true, times: SHOTS.length });
    await run(workspace);
    await says(workspace, '#batchSummary', '3 个失败');
    await press(workspace, '#batchClose');
    // Holds the countdown before the cards are queued again. They keep waiting until `goOn` is
    // called, after the new batch has been run.
    const goOn = await holdCountdown(workspace);
    // A pressed card changes from failed to queued, so the same selector finds the next failed
    // card each time.
    for (const _ of SHOTS) await press(workspace, '.status-failed .task-regenerate:enabled');
    await waitingCards(workspace, SHOTS.length, '等待逐镜提交');
    tell('three shots failed, and all three cards were queued again');

    await openScript(app, PROJECT.id);
    await pressControl(studio, '.episodes li:first-child .episode');
    await pressControl(studio, '.shot:nth-child(2) button', '编辑提示词');
    await enter(studio, '#studioShotText', CORRECTED);
    await pressControl(studio, '#studioShotSave');
    await shows(studio, '.shot', CORRECTED);
    await handOver(app, studio);
    await says(embedded, '#siteConfirmDescription', '第 3 镜的文字在批量制作中改过');
    await pressControl(embedded, 'dialog button', '保存原批次并导入');
    await says(embedded, '#batchNotice', '已导入 3 镜');
    await run(embedded);
    await says(embedded, '#batchSummary', '3 个完成');
    tell('a second shot was corrected in the workbench; the import first warned about the shot that was edited in the batch');

    await goOn();
    await enterProject(app);
    await waitingCards(workspace, SHOTS.length, '批量已暂停');
    await app.cloud.log.quiet(5_000, POST);
    const [first, second, third] = SHOTS.map(text => text.trim());
    // The first three are the failed run, with the edit made in the batch as its third prompt. The
    // next three are the imported batch: it has the corrected second shot, and the original third
    // one because the import replaced the edit. A seventh entry would mean that an old card had
    // been sent.
    assert.deepEqual(prompts(app), [first, second, IN_BATCH, first, CORRECTED, third]);
    tell('the cards still waited on the video page, and each shot was paid once');

    await pressOnCard(workspace, '镜头2', '删除');
    await agree(workspace);
    await waitingCards(workspace, 2, '批量已暂停');
    await app.quit();
    await app.start();
    const page = await enterProject(app);
    await waitingCards(page, 2, '批量已暂停');
    tell('one of the cards was deleted, and stayed away after a restart');

    // Needs a new hold because the program was restarted. It lets the next episode be imported
    // while the redraws still wait.
    const sendRedraws = await holdCountdown(page);
    for (const _ of SHOTS) await press(page, '.status-succeed .task-regenerate:enabled');
    const next = await openScript(app, PROJECT.id);
    await pressControl(next, '.episodes li:nth-child(2) .episode');
    const batch = await handOver(app, next);
    await pressControl(batch, 'dialog button', '保存原批次并导入');
    await says(batch, '#batchNotice', '已导入 2 镜');
    await sendRedraws();
    await enterProject(app);
    // Three failed orders, three from the workbench and three redraws make 9. Only the last six
    // gave videos, hence 6 on disk.
    await app.until(() => orders(app).length === 9);
    await app.until(() => videosOnDisk(app).length === 6);
    // Both sides are sorted, because only the set of redrawn shots matters here, not the order in
    // which they were sent.
    assert.deepEqual(prompts(app).slice(6).sort(), [first, CORRECTED, third].sort());
    tell('three finished videos were redrawn; they were made although the next episode was handed over first');

    await pressOnCard(page, first!, '继续提交');
    await app.until(() => orders(app).length === 10);
    // Of the two cards left after the deletion, one was just sent. The other must stay paused and
    // not follow it.
    await waitingCards(page, 1, '批量已暂停');
    await app.cloud.log.quiet(3_000, POST);
    assert.deepEqual(prompts(app).slice(9), [first]);
    tell('继续提交 sent one of the cards that still waited');
  },
} satisfies Journey;
