// A storyboard's batch can be run on two video pages: the workspace's own page, and the one in the script workbench.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import {
  chooseModel,
  enterProject,
  holdCountdown,
  holdShot,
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

/** For every order that the cloud has accepted, the part of its prompt that begins with 镜头. */
const ordered = (app: App) => [...app.cloud.inside.tasks.tasks.values()].map(({ prompt }) => /镜头.*/.exec(prompt)?.[0]);

/** Waits until every order has its answer. */
const allAnswered = (page: Frame) =>
  page.waitForFunction(() => !(window as unknown as VideoWindow).state.tasks.some(({ status }) => status === 'submitting'));

/** Lets the user's credits run out at this shot. The next shot may already be in the composer by then, and waits there. */
async function runOutOfMoney(app: App, page: Frame, shot: number, start: () => Promise<unknown>): Promise<void> {
  // Refuses every order until disarm(), so a repeated attempt can't slip through before the batch
  // has paused.
  const refusals = app.cloud.arm('refuse', {
    status: 402,
    code: 'insufficient_credits',
    match: POST,
    times: Number.POSITIVE_INFINITY,
  });
  // Has to be in place before start(), because the next shot can reach the composer while this one
  // is still being refused.
  const goOn = await holdShot(page, shot + 1);
  await start();
  await says(page, '#batchNotice', '余额不足，本批已暂停');
  // The refused shot must count neither as failed nor as being made, so that a later start can
  // take it up again. A missing summary is read as empty text and passes too.
  await page.waitForFunction(() => !/失败|生成中/.test(document.querySelector('#batchSummary')?.textContent ?? ''));
  await goOn();
  refusals.disarm();
}

/**
 * Finds the card by its title, and only in the state of a failed submission. Because of :enabled,
 * a button that can't be used yet doesn't match.
 */
const pressOnCard = (page: Frame, shot: string, action: string) =>
  press(page, `.status-submit_failed:has([title*="${shot}"]) .task-actions > :enabled::-p-text(${action})`);

export default {
  title: 'A batch continues after failed shots are sent again from their cards and on another page; every shot is paid once',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    // The video page inside the workbench's frame. It belongs to the program's first start, and a
    // new one is opened after the restart below.
    const [, before] = await handOverStoryboard(app);
    const first = await enterProject(app);
    await openPanel(first);
    await runOutOfMoney(app, first, 1, async () => {
      await press(first, '#batchStart');
      await chooseModel(first, 'yunjing-2-pro', '720p', 5);
    });
    await press(first, '#batchClose');
    await pressOnCard(first, '镜头1', '重新提交');
    // Counts accepted orders only. The one refused with 402 is not among them, so this becomes 1
    // through the card alone.
    await app.until(() => ordered(app).length === 1);
    await allAnswered(first);
    await openScript(app, PROJECT.id);
    // The function that would let the countdown go on is not kept: shot 2 stays in the composer,
    // unsent, until the program quits.
    await holdCountdown(before);
    await press(before, '#batchStart');
    await says(before, '#batchShotNote', '第 2 镜');
    await says(before, '#batchSummary', '3 个分镜 · 1 个就绪');
    tell('the first shot was sent again from its card, with the panel closed; the workbench continued with the second');
    await app.quit();
    await app.start();

    const workspace = await enterProject(app);
    const embedded = await reopenBatch(app, await openScript(app, PROJECT.id));
    // Starts without the model dialog, since the batch goes on with the choice made before the
    // restart. Shot 2 is now sent, and refused for lack of credits.
    await runOutOfMoney(app, embedded, 2, () => press(embedded, '#batchStart'));
    tell('the window was closed while the second shot waited; the workbench sent it afterwards, but the credits had run out');

    await enterProject(app);
    await openPanel(workspace);
    await pressOnCard(workspace, '镜头2', '修改提示词');
    await workspace.waitForSelector('#editPromptModal[open]');
    // The dialog has the focus in its text, and the typing is added at the end of the prompt, as
    // the expected prompts below show.
    await app.page.keyboard.type('雨停了。');
    // Unlike the refusals, this order is accepted and then fails, so it stays in the cloud's list
    // and shot 2 appears there twice.
    app.cloud.arm('video.fail', { match: POST, atOnce: true });
    await press(workspace, '#sendEditedPromptBtn');
    await says(workspace, '#batchSummary', '1 个失败');
    // Held for good again: shot 3 is shown on this page but not sent, which leaves it for the
    // workbench.
    await holdCountdown(workspace);
    await press(workspace, '#batchStart');
    await says(workspace, '#batchShotNote', '第 3 镜');
    tell('the second shot got a new prompt on its card; on the video page the run continued with the third shot');

    await openScript(app, PROJECT.id);
    await press(embedded, '#batchStart');
    await says(embedded, '#batchSummary', '2 个完成 · 1 个失败');
    await press(embedded, '#batchRetry');
    await chooseModel(embedded, 'yunjing-2-pro', '720p', 5);
    await says(embedded, '#batchSummary', '3 个完成');
    // The third entry was sent by the workbench's start, the fourth by its retry. The retry uses
    // the text edited on the other page, so both pages work with the same stored prompt.
    assert.deepEqual(ordered(app), [
      '镜头1：临江客栈里，沈青梧守着柜台。',
      '镜头2：斗笠客推门而入。雨停了。',
      '镜头3：沈青梧吹灭了灯。',
      '镜头2：斗笠客推门而入。雨停了。',
    ]);
    tell('the workbench continued with the third shot, too, and sent the failed second shot again with its new prompt');
  },
} satisfies Journey;
