// The user rewrites a prompt in the shot review while a batch runs, and never leaves the field.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import {
  chooseModel,
  createProjectWithAssets,
  enterProject,
  holdCountdown,
  openPanel,
  orders,
  press,
  says,
  uploadDocument,
} from '../batch-page.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * Types into the second shot's field while the first shot is being sent, and compares the field
 * with a local copy of the keystrokes. The run must wait for the typing, skip the changed shot and
 * go on with the third. A second part closes the program with the caret still in the field, then
 * checks that the new text was stored and is what the next run sends.
 */
const SHOTS = ['沈青梧站在檐下。', '斗笠客推门而入。', '红灯笼灭了。'];
const FIELD = '[data-shot="2"] textarea';

const prompts = (app: App) => orders(app).map(({ input }) => input.prompt.split('\n').at(-1));
const textInField = (page: Frame) => page.$eval(FIELD, field => (field as HTMLTextAreaElement).value);

async function selectText(page: Frame): Promise<void> {
  // The field can be disabled for a while, so this waits before focusing it. Selecting the whole
  // text makes the next keystroke replace it.
  await page.waitForSelector(`${FIELD}:enabled`);
  await page.focus(FIELD);
  await page.$eval(FIELD, field => (field as HTMLTextAreaElement).select());
}

export default {
  title: 'A prompt that is being typed in the shot review is not cut off by the run, and never paid for with its old text',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { keyboard } = app.page;
    await createProjectWithAssets(app);
    let page = await enterProject(app);
    await openPanel(page);
    await uploadDocument(app, page, '第一集.json', JSON.stringify(SHOTS));
    await says(page, '#batchNotice', '导入 3 个分镜');
    const goOn = await holdCountdown(page);
    await press(page, '#batchStart');
    await chooseModel(page, 'yunjing-2-pro', '720p', 5);
    await says(page, '#batchShotNote', '第 1 镜');

    await press(page, '#batchReview');
    await press(page, '[data-shot="2"] summary');
    await selectText(page);
    await goOn();
    let typed = '';
    // `typed` grows with each keystroke, so it always holds what the field should show.
    const type = async () => {
      typed += '雨';
      await keyboard.type('雨', { delay: 30 });
    };
    // Keeps typing until the first shot has been ordered, so the run reaches the second shot while
    // its field is in use.
    while (!orders(app).length) await type();
    // Without the typing, the next shot would be prepared in this time.
    for (const end = Date.now() + 2_000; Date.now() < end; ) await type();
    // Compared before and after the notice, because a redraw of the review around that moment
    // could lose the text or put the old one back.
    assert.equal(await textInField(page), typed);
    await says(page, '#batchNotice', '第 2 镜未提交');
    assert.equal(await textInField(page), typed);
    await app.until(() => orders(app).length === 2);
    // Shot 2 is missing from the orders: its old text was not sent, and the new one waits for
    // another run.
    assert.deepEqual(prompts(app), [SHOTS[0], SHOTS[2]]);
    tell('the run waited for the typing, then left out the changed shot');

    await selectText(page);
    await keyboard.type('雨停了。');
    // Nothing leaves the field before the program closes, so the text must be stored without that
    // signal.
    await app.quit();
    await app.start();
    page = await enterProject(app);
    await openPanel(page);
    await press(page, '#batchStart');
    await chooseModel(page, 'yunjing-2-pro', '720p', 5);
    await app.until(() => orders(app).length === 3);
    assert.equal(prompts(app)[2], '雨停了。');
    tell('the program was closed with the caret in the field: the new text was kept, and sent in the next run');
  },
} satisfies Journey;
