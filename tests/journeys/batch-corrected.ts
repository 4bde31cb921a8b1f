// Corrects a storyboard after its hand-over to the batch runner: no written text may be lost, and no old shot may be paid for.
import assert from 'node:assert/strict';
import { chooseModel, orders, PROJECT, press, says } from '../batch-page.ts';
import { enter } from '../fields.ts';
import type { Journey } from '../journey.ts';
import { openScript, press as pressControl, shows, storedDraft } from '../script-steps.ts';
import { handOverStoryboard, reopenBatch, SHOTS } from '../storyboard.ts';

/**
 * Shares no wording with the script's second shot beyond the character's name, so its survival
 * can't come from cutting the script again.
 */
const DESCRIPTION = '斗笠客：近景，雨水从笠沿滴落。';
const CHANGED = '分镜或资产在导入后有变化，请重新导入后再运行。';

export default {
  title: 'A storyboard corrected after its hand-over keeps its descriptions, and each shot is paid for once, with its new text',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await handOverStoryboard(app);
    await app.quit();
    await app.start();
    const studio = await openScript(app, PROJECT.id);
    const embedded = await reopenBatch(app, studio);
    // The import button is highlighted only while the storyboard differs from the imported batch.
    // A restart alone is no difference; the new description below is one.
    await studio.waitForSelector('#studioBatchImport:not(.primary)');

    await pressControl(studio, '.episodes li:first-child .episode');
    await pressControl(studio, '.shot:nth-child(2) button', '编辑提示词');
    await enter(studio, '#studioShotText', DESCRIPTION);
    await pressControl(studio, '#studioShotSave');
    await shows(studio, '.shot', DESCRIPTION);
    await pressControl(studio, '#studioBatch');
    await shows(studio, '#studioBatchStatus', CHANGED);
    await studio.waitForSelector('#studioBatchImport.primary');
    tell('after a restart and one new description the batch step asks for another import');

    await pressControl(studio, '.episodes li:first-child .episode');
    await pressControl(studio, '#studioEditSource');
    // Changes one word of the first shot and leaves the others as they were. with() returns a
    // copy, so the shared SHOTS stay intact.
    const corrected = SHOTS.with(0, SHOTS[0]!.replace('柜台', '灯台'));
    await enter(studio, '#novelSource', corrected.join(''));
    await pressControl(studio, '#studioIntake .close');
    // The corrected source alone doesn't replace the shots: the episode has to be cut again, and
    // the result saved, before the dialog goes away.
    await pressControl(studio, '#studioCutAgain');
    await pressControl(studio, '#studioManualSave');
    await studio.waitForSelector('#studioIntake', { hidden: true });
    // The expected result: shot 1 with the corrected word, shot 2 with the written description
    // instead of its script text, and shot 3 unchanged.
    const prompts = corrected.with(1, DESCRIPTION);
    // Reads the stored draft rather than the page, so a description that is merely still displayed
    // would not pass.
    const [episode] = (await storedDraft(studio, PROJECT.id)).episodes;
    assert.deepEqual(
      episode?.shots?.map(({ prompt }) => prompt),
      prompts,
    );
    tell('after one word was corrected and the script was divided again, the description is still there');

    await pressControl(studio, '#studioBatch');
    await shows(studio, '#studioBatchStatus', CHANGED);
    await pressControl(studio, '#studioBatchImport.primary');
    // The earlier batch is still there, so the import goes through only after this answer.
    await pressControl(embedded, 'dialog button', '保存原批次并导入');
    await shows(studio, '#studioBatchStatus', '已在当前项目工作台接收');
    await press(embedded, '#batchStart');
    await chooseModel(embedded, 'yunjing-2-pro', '720p', 5);
    await says(embedded, '#batchSummary', '3 个完成');
    // The last line of a prompt is the shot's own text, below any references. The texts are
    // trimmed because they are sent without surrounding white space.
    assert.deepEqual(
      orders(app).map(({ input }) => input.prompt.split('\n').at(-1)),
      prompts.map(text => text.trim()),
    );
    tell('each of the new texts was paid for once');
  },
} satisfies Journey;
