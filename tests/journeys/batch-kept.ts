// What the user has written or changed for a batch stays, or goes only after a question. Nothing is asked without such a change.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import {
  chooseModel,
  chooseRange,
  enterProject,
  holdCountdown,
  openPanel,
  orders,
  PROJECT,
  press,
  says,
  storedBatch,
  uploadDocument,
} from '../batch-page.ts';
import { enterAndLeave } from '../fields.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { openScript } from '../script-steps.ts';
import { handOverStoryboard } from '../storyboard.ts';

/**
 * Two segments, each between a line that begins with 分段 and a line 结束. The markers entered below
 * have to match these for the text to split into two shots.
 */
const DOCUMENT = '分段1\n@沈青梧 站在 @临江客栈 檐下。\n结束\n分段2\n斗笠客推门而入。\n结束';
const BACKUP = 'yunjing-2-lite 720p';

/** Splits the document into new shots. A question would stop this. */
async function split(app: App, page: Frame): Promise<void> {
  // The same text gives the same shots, so a new id is the only sign that a split has happened.
  // The notice alone could still be the one from the split before.
  const before = (await storedBatch(page)).shots[0]?.id;
  await press(page, '#batchAnalyze');
  await app.until(async () => (await storedBatch(page)).shots[0]?.id !== before);
  await says(page, '#batchNotice', '切分为 2 个完整分镜');
}

/**
 * Answers the question with cancel and waits until it is gone, so that the next action doesn't
 * meet an open dialog. The description must name shot 2, the one that was changed.
 */
async function declines(page: Frame): Promise<void> {
  await says(page, '#siteConfirmDescription', '第 2 镜有你改过的文字或素材');
  await press(page, '.site-confirm [data-answer="cancel"]');
  await page.waitForSelector('.site-confirm', { hidden: true });
}

export default {
  title: 'A batch keeps an uploaded text, reworded shots and a replaced prompt, and asks only before it loses a change',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { keyboard } = app.page;
    const [, embedded] = await handOverStoryboard(app);
    const page = await enterProject(app);
    await openPanel(page);
    await says(page, '#batchSummary', '3 个分镜');
    // A single look without waiting is enough here, because the summary above shows that the batch
    // is already displayed.
    assert.equal(await page.$('#batchAnalyze'), null);
    tell('a storyboard from the script workbench offers no controls that would split it');

    await uploadDocument(app, page, '第一集.txt', DOCUMENT);
    await says(page, '#batchNotice', '已读取 1 个文件');
    await openScript(app, PROJECT.id);
    await says(embedded, '.batch-file', '第一集.txt');
    await embedded.select('#batchFallback', BACKUP);
    // Both pages use the same stored batch, so the choice made in the frame can be read through
    // the workspace's page. Once it is stored, the source must still be the uploaded text: the
    // save has not dropped it.
    await app.until(async () => (await storedBatch(page)).fallbackModel !== undefined);
    assert.equal((await storedBatch(page)).source, DOCUMENT);
    await enterProject(app);
    tell("a text that was uploaded, but not split yet, is still there after a choice in the workbench's panel");

    await enterAndLeave(page, '#batchStartMarker', '分段');
    await enterAndLeave(page, '#batchEndMarker', '结束');
    await split(app, page);
    // The second split replaces shots that nobody has edited. A question here would keep the old
    // id in place, and split() would wait in vain.
    await split(app, page);
    await page.waitForSelector('#batchStart:enabled');
    // With a marker that differs from the one used for the split, the shots no longer fit the
    // settings and can't be run. Restoring the marker is enough; no new split is needed.
    await enterAndLeave(page, '#batchEndMarker', '结束。');
    await page.waitForSelector('#batchStart:disabled');
    await enterAndLeave(page, '#batchEndMarker', '结束');
    await page.waitForSelector('#batchStart:enabled');
    tell('splitting again without a change asks nothing, and a marker that was changed back lets the batch run');

    await press(page, '#batchReview');
    await press(page, '[data-shot="2"] summary');
    await page.focus('[data-shot="2"] textarea');
    await keyboard.type('雨停了。');
    // Leaves the text field and closes the review with one key. The stored shot is read
    // afterwards, so the typed words must have been saved on the way out.
    await keyboard.press('Escape');
    await page.waitForSelector('#batchReviewDialog', { hidden: true });
    const { shots } = await storedBatch(page);
    assert.match(shots[1]?.text ?? '', /雨停了。/);
    await press(page, '#batchAnalyze');
    await declines(page);
    await uploadDocument(app, page, '第二集.json', '["红灯笼灭了。"]');
    await declines(page);
    // Compares complete shots, ids included, so a split or import that went ahead despite the
    // cancel would show even if it gave the same texts.
    assert.deepEqual((await storedBatch(page)).shots, shots);
    tell('a shot reworded in the review was kept at Escape, and a new split and another document asked before replacing it');

    await chooseRange(page, 1, 1);
    // Stops the countdown before the run begins. Otherwise the shot could be sent while its prompt
    // is still being replaced.
    const goOn = await holdCountdown(page);
    await press(page, '#batchStart');
    await chooseModel(page, 'yunjing-2-pro', '720p', 5);
    await says(page, '#batchShotNote', '秒后提交');
    await press(page, '#batchMinimize');
    await page.click('#editor');
    await keyboard.down('Control');
    await keyboard.press('a');
    await keyboard.up('Control');
    // Inserts the whole text at once, in place of everything selected, as an input method or a
    // paste would.
    await keyboard.sendCharacter('红灯笼灭了。');
    await goOn();
    // Sends the shot by hand from the composer, without waiting for the countdown.
    await press(page, '#generateBtn');
    await app.until(() => orders(app).length === 1);
    // One line of picture references, then exactly the new text: the dot doesn't match a line
    // break, so no remainder of the old prompt can stand between them.
    assert.match(orders(app)[0]?.input.prompt ?? '', /^图片参考：.+\n红灯笼灭了。$/);
    tell('in a shown shot with references, the whole prompt was selected and replaced, and only the new one was paid for');
  },
} satisfies Journey;
