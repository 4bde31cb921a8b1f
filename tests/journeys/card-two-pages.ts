// Two video pages show the same failed cards: the workspace's own one, and the one in the script workbench.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { chooseModel, chooseRange, enterProject, orders, POST, PROJECT, press, says } from '../batch-page.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { openScript } from '../script-steps.ts';
import { handOverStoryboard } from '../storyboard.ts';

const buttonOf = (shot: number, action: string) =>
  `:is(.status-failed, .status-submit_failed):has([title*="镜头${shot}"]) .task-actions > :enabled::-p-text(${action})`;

async function changePrompt(app: App, page: Frame, shot: number): Promise<void> {
  const before = orders(app).length;
  await press(page, buttonOf(shot, '修改提示词'));
  await page.waitForSelector('#editPromptModal[open]');
  await app.page.keyboard.type('雨停了。');
  await press(page, '#sendEditedPromptBtn');
  await app.until(() => orders(app).length > before);
}

/** Presses 重新提交 if the page still shows the failed card. A page that knows the new card hides the failed one. */
async function resubmit(app: App, page: Frame, shot: number): Promise<void> {
  const button = await page.$(buttonOf(shot, '重新提交'));
  await button?.evaluate(button => button.checkVisibility() && (button as HTMLElement).click());
  await app.cloud.log.quiet(5_000, POST);
}

export default {
  title: 'A failed card whose prompt was changed and sent in one video page is not paid for again in the other',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const [, embedded] = await handOverStoryboard(app);
    app.cloud.arm('video.fail', { match: POST, atOnce: true, times: 2 });
    await chooseRange(embedded, 1, 2);
    await press(embedded, '#batchStart');
    await chooseModel(embedded, 'yunjing-2-pro', '720p', 5);
    await says(embedded, '#batchSummary', '2 个失败');
    const workspace = await enterProject(app);
    await workspace.waitForSelector(buttonOf(2, '重新提交'));

    // Refuse the account's history, as if the user presses the button before the history arrives.
    app.cloud.arm('refuse', { status: 503, times: Number.POSITIVE_INFINITY, match: { method: 'GET', path: '/api/user/tasks' } });
    await openScript(app, PROJECT.id);
    await changePrompt(app, embedded, 1);
    await enterProject(app);
    await resubmit(app, workspace, 1);
    assert.equal(orders(app).length, 3);
    tell('the prompt was changed and sent in the script workbench; 重新提交 on the video page then ordered nothing');

    await changePrompt(app, workspace, 2);
    await openScript(app, PROJECT.id);
    await resubmit(app, embedded, 2);
    assert.equal(orders(app).length, 4);
    tell('the second prompt was changed on the video page; 重新提交 in the script workbench then ordered nothing');
  },
} satisfies Journey;
