// The script workbench hands its storyboard to a video page in a frame, while the workspace's own video page is open too.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { storedKeys } from '../../app/rules/stored-keys.ts';
import {
  addPicture,
  chooseModel,
  chooseRange,
  enterProject,
  openPanel,
  orders,
  PROJECT,
  press,
  says,
  sendsNothingWhileHidden,
  storedBatch,
  videosOnDisk,
} from '../batch-page.ts';
import type { Journey } from '../journey.ts';
import { openScript, press as pressControl } from '../script-steps.ts';
import { handOver, handOverStoryboard, SHOTS } from '../storyboard.ts';

export default {
  title: "A storyboard runs in the script workbench's frame, and the workspace's video page doesn't order its videos again",
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const [studio, embedded] = await handOverStoryboard(app);
    // The shots arrive already divided, so the control that splits a document is not offered.
    await embedded.waitForSelector('#batchAnalyze', { hidden: true });

    const workspace = await enterProject(app);
    await openPanel(workspace);
    // Leaves this page with its own state of the batch, with two shots chosen and none ordered.
    // The frame then runs all three, which makes this copy out of date.
    await chooseRange(workspace, 1, 2);
    await openScript(app, PROJECT.id);
    await chooseRange(embedded, 1, 3);
    await press(embedded, '#batchStart');
    await chooseModel(embedded, 'yunjing-2-pro', '720p', 5);
    // The two functions switch to the workspace's page and back to the workbench, so the frame is
    // hidden in the middle of its run.
    await sendsNothingWhileHidden(
      app,
      embedded,
      () => enterProject(app),
      () => openScript(app, PROJECT.id),
    );
    tell("the run in the frame waited while the workspace's video page was shown");

    await says(embedded, '#batchSummary', '3 个完成');
    const [first, second, third] = SHOTS.map(text => text.trim());
    // Each order is reduced to its prompt, its media types and its style. Picture numbers begin
    // again at 1 in each prompt, the shot's text follows the reference lines, and the map at the
    // end adds the same style to all three rows.
    assert.deepEqual(
      orders(app).map(({ input }) => [input.prompt, input.media?.map(({ type }) => type).join(), input.styleRef]),
      [
        [`图片参考：临江客栈=@图1，沈青梧=@图2\n${first}`, 'reference_image,reference_image'],
        [`图片参考：斗笠客=@图1\n音频参考：斗笠客音色=@斗笠客音色\n${second}`, 'reference_image,reference_voice'],
        [`图片参考：沈青梧=@图1\n${third}`, 'reference_image'],
      ].map(order => [...order, { id: 'ink', version: 1 }]),
    );
    await app.until(() => videosOnDisk(app).length === 3);
    tell("three shots with their pictures, voice and style; three videos in the project's folder");

    // Kept for two later checks: the shots must be the same after the other page has saved, and
    // the id is part of the archive's key.
    const { id, shots } = await storedBatch(embedded);
    await enterProject(app);
    await chooseRange(workspace, 2, 2);
    // Both shots in this range were ordered by the frame, so 0 are left to make and 2 are skipped,
    // although this page ordered neither.
    await says(workspace, '#batchPlan', '待生成 0 镜 · 已提交 2 镜自动跳过');
    // Clicks from inside the page, which works even if the button is covered or out of view.
    await workspace.$eval('#refreshTaskHistoryBtn', button => (button as HTMLElement).click());
    await says(workspace, '#batchSummary', '3 个完成');
    await press(workspace, '#batchClose');
    // Compares the whole shots, so a lost link between a shot and its task would be noticed, not
    // just a changed text.
    assert.deepEqual((await storedBatch(workspace)).shots, shots);
    tell("the workspace's video page saved its own older copy of the batch, and every shot kept its task");

    await openScript(app, PROJECT.id);
    await pressControl(studio, '#studioBatchImport');
    // Lists archived batches by their keys. It takes the page as a parameter, because the last
    // check runs on a page opened after a reload.
    const archives = (page: Frame) => page.evaluate(() => Object.keys(localStorage).filter(key => key.includes(':archive:')));
    await pressControl(embedded, 'dialog button', '保存原批次并导入');
    await says(embedded, '#batchNotice', '已导入 3 镜');
    assert.deepEqual(await archives(embedded), [`davedu-batch-v1:demo:${PROJECT.id}:archive:${id}`]);
    // Still the three orders from the first run: importing the storyboard again sends nothing by
    // itself.
    assert.equal(orders(app).length, 3);
    tell('once the batch was over, a second hand-over was accepted; nothing started automatically');

    await enterProject(app);
    await openPanel(workspace);
    await press(workspace, '#batchStart');
    // All three shots are recognised as made earlier, although the batch was imported anew.
    // Closing the dialog cancels the run before anything is ordered.
    await says(workspace, '#batchModelEarlier', '3 镜');
    await press(workspace, '#batchModelDialog .close');
    await says(workspace, '#batchNotice', '已取消运行');
    await openScript(app, PROJECT.id);
    tell("the workspace's video page knows that the frame has made videos of all three shots");

    await pressControl(studio, '.episodes li:nth-child(2) .episode');
    await handOver(app, studio);
    await pressControl(embedded, 'dialog button', '保存原批次并导入');
    // One of the two shots names a character without a picture. That is a reminder and not an
    // obstacle: the run can still be started, and the model dialog repeats the warning.
    await says(embedded, '#batchSummary', '2 个分镜 · 1 个就绪 · 1 个素材提醒');
    await press(embedded, '#batchStart');
    await says(embedded, '#batchModelBare', '1 镜没有参考图片');
    await pressControl(embedded, '#batchModelDialog button', '取消');
    await addPicture(app, 'guard', 'character', '裴少卿', 'hat');
    await press(embedded, '#batchReview');
    // A picture added to the project counts once the assets are checked again; the shot without
    // one then becomes ready, 2 of 2.
    await pressControl(embedded, 'dialog:modal button', '重新检查素材');
    await says(embedded, '#batchSummary', '2 个分镜 · 2 个就绪');
    // A second picture with the name of an existing character. The name alone no longer decides
    // which one is meant, so the dialog reports one ambiguous shot.
    await addPicture(app, 'lady-in-red', 'character', '沈青梧', 'lady');
    await press(embedded, '#batchReviewBack');
    await press(embedded, '#batchStart');
    await says(embedded, '#batchModelAmbiguous', '1 镜涉及同名图片');
    await pressControl(embedded, '#batchModelDialog button', '取消');
    tell(
      'an episode without extracted assets found its pictures by name; the model dialog warned of missing and of ambiguous ones',
    );

    // Written directly into the inbox, as a hand-over that arrives with no workbench involved.
    // Owner and project match the key it is stored under.
    const payload = {
      id: 'late',
      owner: 'demo',
      projectId: PROJECT.id,
      shots: [{ title: '尾声', text: '天亮了', selection: [] }],
    };
    const inbox = storedKeys.studioBatchTransfer('demo', PROJECT.id);
    await embedded.evaluate((key, text) => localStorage.setItem(key, text), inbox, JSON.stringify(payload));
    await embedded.waitForSelector('.site-confirm[open]');
    // Reloads while the question is still open. The storyboard must stay in the inbox, since
    // nobody has accepted or declined it.
    await app.reload();
    const last = await enterProject(app);
    await pressControl(last, 'dialog:modal button', '取消');
    // Declining closes the question but keeps the storyboard, and this button brings it back. It
    // disappears once the import has emptied the inbox.
    await press(last, '#batchReceive');
    await pressControl(last, 'dialog button', '保存原批次并导入');
    await says(last, '#batchSummary', '1 个分镜');
    await last.waitForSelector('#batchReceive', { hidden: true });
    // Three imports have each saved the batch before them, yet one archive is left: a newer copy
    // takes the place of the older one.
    assert.equal((await archives(last)).length, 1);
    tell('a storyboard in the inbox was still there after a reload and after the user declined it; one archive copy remains');
  },
} satisfies Journey;
