// A batch runs in one video page while another video page replaces it with a new batch.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { DAY } from '../../cloud/video/tasks.ts';
import {
  chooseModel,
  enterProject,
  holdShot,
  openPanel,
  orders,
  POST,
  PROJECT,
  press,
  says,
  uploadDocument,
  type VideoWindow,
} from '../batch-page.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { openScript, press as pressControl } from '../script-steps.ts';
import { handOver, handOverStoryboard } from '../storyboard.ts';

/**
 * Plays three replacements: the workbench replaces the batch of the video page, the video page
 * replaces that of the workbench, and the video page replaces its own. Each starts with
 * `runHalfWay`, which leaves one shot in the cloud and one held in the composer. In the first two,
 * the function it returns is kept until the old page is in view again, where `ordersNothing`
 * releases the held shot and fails the sent one. This function starts a run on either page with
 * the same model settings.
 */
async function run(page: Frame): Promise<void> {
  await press(page, '#batchStart');
  await chooseModel(page, 'yunjing-2-pro', '720p', 5);
}

/** Runs until the first shot is in the cloud and the second waits in the composer. Returns a function that ends this wait. */
async function runHalfWay(app: App, page: Frame): Promise<() => Promise<unknown>> {
  // With a backup model chosen, a failed first shot would normally be ordered again. That gives
  // `ordersNothing` a second kind of order to rule out, besides the waiting shot.
  await page.select('#batchFallback', 'yunjing-2-pro 1080p');
  // The first shot stays pending for a day, so it cannot finish by itself before `ordersNothing`
  // makes it fail.
  app.cloud.arm('video.pending', { match: POST, ms: DAY });
  // The hold must be in place before the run starts, or the second shot could be sent before it is
  // caught.
  const goOn = await holdShot(page, 2);
  await run(page);
  await says(page, '#batchShotNote', '第 2 镜');
  return goOn;
}

/** Lets the first shot fail when the page is in view again. The page must not order anything automatically. */
async function ordersNothing(app: App, page: Frame, goOn: () => Promise<unknown>): Promise<void> {
  const { tasks } = app.cloud.inside;
  // Counted before the failure and the release, since either of them could cause a new order.
  const before = orders(app).length;
  for (const task of tasks.of('demo')) tasks.fail(task, '生成失败');
  await goOn();
  // Both effects must have reached the page: the held shot shows as paused and the sent one as
  // failed. Comparing the counts earlier would pass simply because the page had not reacted yet.
  await page.waitForFunction(() => {
    const { tasks } = (window as unknown as VideoWindow).state;
    const waiting = tasks.find(({ status }) => status === 'queued');
    const isPaused = waiting && window.DaveduBatchRunner?.waitingStatus(waiting).text === '批量已暂停';
    return isPaused && tasks.some(({ status }) => status === 'failed');
  });
  await app.cloud.log.quiet(3_000, POST);
  assert.equal(orders(app).length, before);
}

export default {
  title: 'A batch sends no more orders after another page has replaced it: no waiting shots, and no try with the backup model',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const [studio, embedded] = await handOverStoryboard(app);

    const workspace = await enterProject(app);
    await openPanel(workspace);
    const goOn = await runHalfWay(app, workspace);
    await openScript(app, PROJECT.id);
    await handOver(app, studio);
    await pressControl(embedded, 'dialog button', '保存原批次并导入');
    await says(embedded, '#batchNotice', '已导入 3 镜');
    await run(embedded);
    await says(embedded, '#batchSummary', '3 个完成');
    // The old page has to be in view again, because a hidden page sends nothing anyway and the
    // result would say little.
    await app.open(`/?project=${PROJECT.id}#generate`);
    await ordersNothing(app, workspace, goOn);
    tell('the storyboard was handed over again and run in the workbench');

    await openScript(app, PROJECT.id);
    await handOver(app, studio);
    await pressControl(embedded, 'dialog button', '保存原批次并导入');
    await says(embedded, '#batchNotice', '已导入 3 镜');
    const goOnThere = await runHalfWay(app, embedded);
    await enterProject(app);
    await uploadDocument(app, workspace, '第一集.json', JSON.stringify(['渡船靠岸。']));
    await press(workspace, '.site-confirm[open] .btn.primary');
    await says(workspace, '#batchNotice', '导入 1 个分镜');
    await run(workspace);
    await says(workspace, '#batchSummary', '1 个完成');
    await openScript(app, PROJECT.id);
    // The workbench highlights its import button again, because the batch it handed over is no
    // longer the current one.
    await studio.waitForSelector('#studioBatchImport.primary');
    await ordersNothing(app, embedded, goOnThere);
    tell('a document was uploaded and run on the video page while the workbench was half-way, which offers another import');

    await enterProject(app);
    await uploadDocument(app, workspace, '第二集.json', JSON.stringify(['灯亮了。', '灯灭了。']));
    await press(workspace, '.site-confirm[open] .btn.primary');
    await says(workspace, '#batchNotice', '导入 2 个分镜');
    // The returned function is dropped on purpose: the second shot stays held, so only the next
    // import can remove its note from the composer.
    await runHalfWay(app, workspace);
    await uploadDocument(app, workspace, '第三集.json', JSON.stringify(['天亮了。']));
    await press(workspace, '.site-confirm[open] .btn.primary');
    await workspace.waitForFunction(() => !document.querySelector('#batchShotNote'));
    tell('the composer shows no shot of a replaced batch, so its button orders none');
  },
} satisfies Journey;
