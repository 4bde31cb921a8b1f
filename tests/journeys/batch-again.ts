// A corrected document is imported again, and the cloud deletes expired videos. In both cases, the user pays for a video a second
// time only after asking for it.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { DAY } from '../../cloud/video/tasks.ts';
import {
  chooseModel,
  enterProject,
  createProjectWithAssets,
  holdCountdown,
  holdShot,
  openPanel,
  orders,
  POST,
  press,
  says,
  uploadDocument,
  type VideoWindow,
  videosOnDisk,
} from '../batch-page.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * CORRECTED keeps the first and third texts unchanged, rewords the second and adds a fourth. An
 * import of it after SHOTS therefore has two shots that already have videos (1 and 3) and two that
 * need one (2 and 4).
 */
const SHOTS = ['沈青梧站在临江客栈的檐下。', '斗笠客推门而入。', '沈青梧吹灭了红灯笼。'];
const CORRECTED = ['沈青梧站在临江客栈的檐下。', '斗笠客收伞，推门而入。', '沈青梧吹灭了红灯笼。', '雨停了。'];

const NEW = '渡船靠岸。';
const BACKUP = 'yunjing-2-lite 720p';

/**
 * Compares only the last line of each prompt, because lines that name reference pictures can stand
 * before the shot's own text.
 */
const prompts = (app: App) => orders(app).map(({ input }) => input.prompt.split('\n').at(-1));

async function open(app: App): Promise<Frame> {
  const page = await enterProject(app);
  await openPanel(page);
  return page;
}

/**
 * Pass isAgain when a batch already exists: the upload then opens a question, and the notice about
 * the import appears only after it is confirmed.
 */
async function upload(app: App, page: Frame, shots: readonly string[], isAgain = false): Promise<void> {
  await uploadDocument(app, page, '第一集.json', JSON.stringify(shots));
  if (isAgain) await press(page, '.site-confirm[open] .btn.primary');
  await says(page, '#batchNotice', `导入 ${shots.length} 个分镜`);
}

export default {
  title: 'Expired videos are made again only when the user asks for it, and finished ones can be left out of a new run',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { tasks } = app.cloud.inside;
    await createProjectWithAssets(app);
    let page = await open(app);
    await upload(app, page, SHOTS);
    await says(page, '#batchRunnerDialog > footer', '运行时请停留在本页面，窗口可以最小化。');
    await page.select('#batchFallback', BACKUP);
    // Armed before the start, once for each of the three orders, and for a whole day, so that all
    // three videos are still being made when the program quits.
    app.cloud.arm('video.pending', { match: POST, times: SHOTS.length, ms: DAY });
    await press(page, '#batchStart');
    await chooseModel(page, 'yunjing-2-pro', '720p', 5);
    // Quitting earlier could leave an order unsent or unanswered, and then fewer than three tasks
    // would be there to expire.
    await page.waitForFunction(
      count => {
        const { tasks } = (window as unknown as VideoWindow).state;
        return tasks.filter(({ status }) => status === 'processing').length === count;
      },
      {},
      SHOTS.length,
    );
    await app.quit();
    // Done while the program is closed, so it sees no change happen. Both times move by the same
    // three days: a task that would end in about one day has now ended about two days ago, long
    // enough for its video to be gone.
    for (const task of tasks.of('demo'))
      tasks.change(task, { createdAt: task.createdAt - 3 * DAY, endsAt: task.endsAt - 3 * DAY });
    await app.start();
    page = await open(app);
    await says(page, '#batchSummary', '3 个已过期');
    await says(page, '#batchNotice', '3 镜已过期');
    await press(page, '#batchMinimize');
    await says(page, '.batch-dock', '完成 0/3 · 3 个已过期');
    await press(page, '.batch-dock');
    // Expired videos were not saved to disk and were not ordered again by opening the panel.
    assert.deepEqual(videosOnDisk(app), []);
    tell('three videos were finished and expired while the program was closed, and the batch says so');

    await press(page, '#batchRetry');
    assert.match(await chooseModel(page, 'yunjing-2-pro', '720p', 5), /^重试失败分镜 3 镜 · 预估 /);
    await says(page, '#batchSummary', '3 个完成');
    await app.until(() => videosOnDisk(app).length === 3);
    // Three orders from the first run and three from the retry, in the order of the document both
    // times.
    assert.deepEqual(prompts(app), [...SHOTS, ...SHOTS]);
    tell('the videos were made again only after the user had seen the price, and not on the backup model');

    // The dialog first counts all 4 shots and names the 2 that have earlier videos. Pressing the
    // checkbox leaves those out, so the price is then given for 4 - 2 = 2 shots.
    await upload(app, page, CORRECTED, true);
    await press(page, '#batchStart');
    await says(page, '#batchModelEarlier', '2 镜');
    await says(page, '#batchModelEstimate', '本次生成 4 镜');
    await press(page, '#batchModelEarlier input');
    // The countdown is held so that the first shot to reach the composer can be seen: it must be
    // shot 2, since shot 1 was left out.
    const goOn = await holdCountdown(page);
    assert.match(await chooseModel(page, 'yunjing-2-pro', '720p', 5), /^本次生成 2 镜 · 预估 /);
    await says(page, '#batchShotNote', '第 2 镜');
    await goOn();
    // Six orders came before, so the seventh is corrected shot 2. The program quits here with shot
    // 4 still to be made.
    await app.until(() => orders(app).length === 7);
    await app.quit();
    await app.start();
    page = await open(app);
    // No model is chosen after the restart: the run goes on with the earlier choice, which
    // includes leaving out shots 1 and 3.
    await press(page, '#batchStart');
    await says(page, '#batchSummary', '2 个完成');
    await says(page, '#batchStart', '继续添加分镜');
    // Waits for a stretch without orders first, so that an unwanted late order would show up in
    // the comparison below.
    await app.cloud.log.quiet(2_500, POST);
    assert.deepEqual(prompts(app).slice(6), [CORRECTED[1], CORRECTED[3]]);
    tell('only the new shots of the corrected document were paid for, even with a restart in the middle of the run');

    await press(page, '#batchStart');
    await says(page, '#batchModelEarlier', '2 镜');
    await press(page, '#batchModelEarlier input');
    // Shots 2 and 4 are finished and 1 and 3 are now left out, so nothing remains to be made and
    // the dialog can't be confirmed.
    await page.waitForSelector('#batchModelConfirm:disabled');
    await press(page, '#batchModelDialog .close');

    await page.select('#batchFallback', '');
    await upload(app, page, [SHOTS[0]!, NEW], true);
    app.cloud.arm('video.fail', { match: POST, atOnce: true, times: 2 });
    // Shot 1 can fail while shot 2 still waits in the composer. That is the moment in which a
    // retry has to be turned down without ending the run.
    const sendNext = await holdShot(page, 2);
    await press(page, '#batchStart');
    await chooseModel(page, 'yunjing-2-pro', '720p', 5);
    await says(page, '#batchSummary', '1 个失败');
    await says(page, '#batchShotNote', '第 2 镜');
    await press(page, '#batchReview');
    await press(page, '#batchReviewDialog .batch-shot > button');
    await says(page, '#batchNotice', '请等待当前分镜提交完毕后重试失败分镜');
    await sendNext();
    await says(page, '#batchSummary', '2 个失败');
    tell('trying to repeat a failed shot too early did not stop the run');

    await page.select('#batchFallback', BACKUP);
    await press(page, '#batchRetry');
    await press(page, '#batchModelEarlier input');
    // Two shots failed, but SHOTS[0] has a video from an earlier run and is left out by the
    // checkbox, which leaves one.
    assert.match(await chooseModel(page, 'yunjing-2-pro', '720p', 5), /^重试失败分镜 1 镜 · 预估 /);
    await says(page, '#batchSummary', '1 个完成');
    await app.cloud.log.quiet(2_500, POST);
    // Skips the 6 + 2 orders checked above. What follows is the two failed orders and a single
    // repeat, of NEW.
    assert.deepEqual(prompts(app).slice(8), [SHOTS[0], NEW, NEW]);
    tell('a failed shot that the user left out of the retry was not sent to the backup model');
  },
} satisfies Journey;
