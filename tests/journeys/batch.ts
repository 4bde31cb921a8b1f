// Splits a document into 24 shots and makes videos from some of them. No shot may be sent while another page is shown.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import {
  chooseModel,
  chooseRange,
  enterProject,
  createProjectWithAssets,
  orders,
  POST,
  PROJECT,
  press,
  says,
  sendsNothingWhileHidden,
  holdCountdown,
  videosOnDisk,
  textOf,
  uploadDocument,
  type VideoWindow,
} from '../batch-page.ts';
import { enterAndLeave } from '../fields.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * Imports one long text, splits it by AI and by markers, corrects a shot in the review, and runs
 * shots 2 to 5. On the way the run is paused by an edit, meets one failure, is hidden behind
 * another page and continues in a minimised window. The user's own draft is recorded before all
 * this and must be back at the end. The bodies differ in how they name their assets, so that the
 * prompts and pictures of the orders show whether each form was understood.
 */
const BODIES = [
  '场景：临江客栈\n正文：沈青梧站在檐下。',
  '场景：临江客栈\n正文：斗笠客推门而入，沈青梧抬头。',
  '@斗笠客 撑起 @油纸伞，望向 @红灯笼。',
  '主体：沈青梧=@，红灯笼=@\n正文：她摘下灯笼。',
  '江雾漫过石阶。',
];
/**
 * The five bodies repeat, so shot 6 has the body of shot 1. '分段' and '结束' enclose each shot and
 * serve as the markers later.
 */
const SHOTS = Array.from({ length: 24 }, (_, index) => `分段${index + 1}\n${BODIES[index % BODIES.length]}\n结束`);
const DRAFT = '我自己的草稿';
const FIXED = '电影质感';

async function split(app: App, page: Frame): Promise<void> {
  await press(page, '#batchRunnerBtn');
  await says(page, '#batchNotice', '上传提示词后');
  await uploadDocument(app, page, '第三集.txt', SHOTS.join('\n\n'));
  await says(page, '#batchNotice', '已读取 1 个文件');

  await press(page, '#batchModeAi');
  await says(page, '#batchApiStatus', '余额／百万 Token');
  // Counts only requests whose body has a `requestId`. `Object(body)` also accepts an empty body,
  // which would otherwise throw.
  const asked = () => app.cloud.log.find({ path: '/api/script-assets/storyboard' }).filter(({ body }) => Object(body).requestId);
  await press(page, '#batchAnalyze');
  await says(page, '#batchNotice', '已识别 24 个分镜。AI 已识别 24 个完整分镜');
  await press(page, '#batchModeAi');
  // The second analysis of the same text must use the first answer, so the number of requests
  // stays at 1.
  await press(page, '#batchAnalyze');
  await says(page, '#batchNotice', '原文一致性检查通过');
  assert.equal(asked().length, 1, 'the same text is paid for once');

  await press(page, '#batchModeManual');
  await page.type('#batchStartMarker', '分段');
  // '完' does not occur in the document, so the first segment has no end. The notice must name the
  // segment and its line before the right marker is entered.
  await page.type('#batchEndMarker', '完');
  await press(page, '#batchAnalyze');
  await says(page, '#batchNotice', '第 1 段（第 1 行）缺少结束标记“完”');
  await enterAndLeave(page, '#batchEndMarker', '结束');
  await press(page, '#batchAnalyze');
  await says(page, '#batchNotice', '按“分段”到“结束”切分为 24 个完整分镜');
}

async function review(page: Frame): Promise<void> {
  // The third body names an unknown asset and the fifth names none. They make 5 and 4 of the 24
  // shots, so 9 have a reminder and 15 are ready.
  assert.equal(await textOf(page, '#batchSummary'), '24 个分镜 · 15 个就绪 · 9 个素材提醒');
  await press(page, '#batchReview');
  await says(page, '#batchReviewDialog .pager', '1–20 / 24');
  // Picture numbers go only to the assets that were found. The missing umbrella stands between the
  // two in the text but takes no number.
  assert.equal(await textOf(page, '[data-shot="3"] .batch-bound'), '斗笠客=@图1，红灯笼=@图2');
  assert.equal(await textOf(page, '[data-shot="3"] .batch-issue'), '油纸伞：引用资产未找到');
  await press(page, '[data-shot="5"] summary');
  // The click on the checkbox also ends the typing, which redraws the shot. The click must still count.
  await page.focus('[data-shot="5"] textarea');
  await page.$eval('[data-shot="5"] textarea', field => field.select());
  // The text is inserted in one step, without key presses, and replaces the selection. The field
  // keeps the focus, which the click on the checkbox then takes away.
  await page.page().keyboard.sendCharacter('江雾漫过客栈的石阶。');
  await press(page, '[data-shot="5"] input[title="场景 · 临江客栈"]');
  await says(page, '[data-shot="5"] .batch-bound', '临江客栈=@图1');
  await press(page, '#batchReviewBack');
}

/**
 * Takes a snapshot of what the user set up: the texts, the number of pictures, and the value,
 * state and number of choices of each list. Comparing two snapshots shows whether the run left
 * anything behind.
 */
const composer = (page: Frame) =>
  page.evaluate(() => ({
    prompt: document.getElementById('editor')?.textContent,
    fixed: document.querySelector<HTMLTextAreaElement>('#fixedPromptInput')?.value,
    pictures: (window as unknown as VideoWindow).state.images.length,
    options: [...document.querySelectorAll<HTMLSelectElement>('.pay select')].map(one => [one.value, one.disabled, one.length]),
  }));

/** Checks that a minimised window still sends shots, however it was minimised, and that its page gets `focus` on return. */
async function staysMinimised(app: App, page: Frame): Promise<void> {
  const browser = await app.page.createCDPSession();
  const { windowId } = await browser.send('Browser.getWindowForTarget');
  const setWindow = (windowState: 'minimized' | 'normal') =>
    browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  const isMinimised = async () => (await browser.send('Browser.getWindowForTarget')).bounds.windowState === 'minimized';
  // Asking the page to close brings up the program's own exit dialog, whose minimise button is the
  // second way to the same window state.
  const byButton = async () => {
    await browser.send('Page.close');
    await press(app.page.mainFrame(), '.desktop-exit-modal [data-answer="minimize"]');
  };
  for (const minimise of [() => setWindow('minimized'), byButton]) {
    // The countdown is held until the window is minimised. Otherwise the order could go out too
    // early and prove nothing.
    const goOn = await holdCountdown(page);
    await says(page, '#batchShotNote', '秒后提交');
    const before = orders(app).length;
    await minimise();
    await app.until(isMinimised);
    await goOn();
    await app.until(() => orders(app).length > before);
    // Checks that the window was still minimised when the order arrived, so the order was not sent
    // thanks to a restored window.
    assert(await isMinimised());
    // Not awaited here, because it finishes only when the page gets the focus. The listener has to
    // be in place before the window is restored.
    const told = page.evaluate(() => new Promise<void>(done => addEventListener('focus', () => done(), { once: true })));
    await setWindow('normal');
    await told;
  }
}

export default {
  title:
    'A document is split, checked and run shot by shot, with an edit, a failure, a visit to another page, and a minimised window',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await createProjectWithAssets(app);
    const page = await enterProject(app);
    await page.type('#editor', DRAFT);
    await page.click('.prompt summary');
    await page.type('#fixedPromptInput', FIXED);
    await page.select('#derodoModel', 'rozudovu-1-5');
    await page.select('#count', '3');
    // Taken before the split and the run, because the run uses the same composer for its shots.
    const own = await composer(page);

    await split(app, page);
    await review(page);
    tell('the AI model and the markers both found 24 shots; one of them was changed in the review');

    await press(page, '#batchStart');
    // 540 for 24 shots is 22.5 for each. The estimate is shown first, and the refusal comes after
    // the choice.
    assert.equal(await chooseModel(page, 'yunjing-2-pro', '4k', 15), '本次生成 24 镜 · 预估 540 余额。');
    await says(page, '#batchNotice', '余额不足以运行此批');
    tell('a run that would cost 540 credits was refused, because the account has only 500');

    await page.select('#batchFallback', 'yunjing-2-lite 720p');
    // Starts at shot 2 and takes four, so shots 2 to 5 are run. This includes the shot with a
    // missing asset and the one changed in the review.
    await chooseRange(page, 2, 4);
    await says(page, '#batchCost', '4 镜待生成 · 预估');
    // Leaves time to type into the first shown shot before it is sent.
    const goOn = await holdCountdown(page);
    await press(page, '#batchStart');
    assert.equal(await chooseModel(page, 'yunjing-2-pro', '720p', 5), '本次生成 4 镜 · 预估 7 余额。');

    await says(page, '#batchShotNote', '第 2 镜');
    await page.waitForSelector('#batchModelDialog', { hidden: true });
    await page.focus('#editor');
    // Control and End move the caret to the end of the text, so the addition follows the last line
    // of the shot.
    await app.page.keyboard.down('Control');
    await app.page.keyboard.press('End');
    await app.page.keyboard.up('Control');
    await app.page.keyboard.type('，雨声');
    await says(page, '#batchShotNote', '已暂停');
    await goOn();
    await says(page, '#taskList', '批量已暂停');
    await says(page, '#batchStart', '继续后续任务');
    // The countdown has been released by now, so an empty list shows that the pause itself holds
    // the shot back.
    assert.deepEqual(orders(app), []);
    await press(page, '#batchMinimize');
    await press(page, '#generateBtn');
    await app.until(() => orders(app).length === 1);
    tell('typing into the shown shot paused the run; it continued from the composer, with the panel collapsed');

    // Armed after the first order has gone out, so the failure hits shot 3, which is then sent to
    // the backup model.
    app.cloud.arm('video.fail', { match: POST, atOnce: true });
    await sendsNothingWhileHidden(
      app,
      page,
      () => app.open('image').then(() => says(page, '#taskList', '等待页面展示')),
      () => app.open(`/?project=${PROJECT.id}#generate`),
    );
    await app.until(() => orders(app).length >= 2);
    // Each way of minimising waits for one more order, so this must come while at least two are
    // still to be sent.
    await staysMinimised(app, page);
    tell('nothing was sent while another page was shown; in a minimised window the run continued');

    await says(page, '.batch-dock', '已完成 4/24');
    const sent = orders(app).map(({ model, input }) => [model, input.prompt, input.media?.map(({ name }) => name).join()]);
    // Used for both models: the backup order must have the same prompt and pictures as the failed
    // one.
    const third = [`图片参考：斗笠客=@图1，红灯笼=@图2\n${SHOTS[2]}\n${FIXED}`, '斗笠客,红灯笼'];
    assert.deepEqual(
      sent.filter(([model]) => model === 'yunjing-2-pro').map(order => order.slice(1)),
      [
        [`图片参考：临江客栈=@图1，斗笠客=@图2，沈青梧=@图3\n${SHOTS[1]}，雨声\n${FIXED}`, '临江客栈,斗笠客,沈青梧'],
        third,
        [`图片参考：沈青梧=@图1，红灯笼=@图2\n${SHOTS[3]}\n${FIXED}`, '沈青梧,红灯笼'],
        [`图片参考：临江客栈=@图1\n江雾漫过客栈的石阶。\n${FIXED}`, '临江客栈'],
      ],
    );
    // Exactly one order goes to the backup model, as only one failure was armed.
    assert.deepEqual(
      sent.filter(([model]) => model !== 'yunjing-2-pro'),
      [['yunjing-2-lite', ...third]],
    );
    // The five orders refer to pictures ten times, but only to four different ones.
    assert.equal(app.cloud.log.find({ path: '/api/upload-image' }).length, 4, 'each picture is uploaded once');
    await app.until(() => videosOnDisk(app).length === 4);
    // The shots have used the editor, the picture list and the model settings since the first
    // snapshot, and none of that may remain.
    assert.deepEqual(await composer(page), own);
    tell("four shots were sent in order, and one again on the backup model; four videos are saved; the user's draft is back");

    await press(page, '.batch-dock');
    // The range of four was only a part of the document: 24 shots less the 4 finished ones leaves
    // 20.
    await says(page, '#batchStart', '继续剩余 20 镜');
  },
} satisfies Journey;
