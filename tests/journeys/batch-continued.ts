// After a restart two video pages know the shot that was waiting: the workspace's own, and the one in the script workbench.
import assert from 'node:assert/strict';
import { chooseModel, enterProject, orders, PROJECT, press, says } from '../batch-page.ts';
import type { Journey } from '../journey.ts';
import { openScript } from '../script-steps.ts';
import { handOverStoryboard, reopenBatch } from '../storyboard.ts';

export default {
  title: 'A storyboard whose run ended with the window goes on in the workbench, and every shot is paid once',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const [, before] = await handOverStoryboard(app);
    await press(before, '#batchStart');
    await chooseModel(before, 'yunjing-2-pro', '720p', 5);
    await app.until(() => orders(app).length === 1);
    await says(before, '#batchShotNote', '第 2 镜');
    await app.quit();
    await app.start();
    tell('the window was closed while the second shot waited');

    await enterProject(app);
    const embedded = await reopenBatch(app, await openScript(app, PROJECT.id));
    await press(embedded, '#batchStart');
    await says(embedded, '#batchSummary', '3 个完成');
    assert.deepEqual(
      orders(app).map(({ input }) => /镜头\d/.exec(input.prompt)?.[0]),
      ['镜头1', '镜头2', '镜头3'],
    );
    tell('"继续后续任务" in the workbench sent the rest, each shot once');
  },
} satisfies Journey;
