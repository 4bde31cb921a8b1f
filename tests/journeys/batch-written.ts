// A user's edit of a shot in the composer stays in the shot, even after a change of project, a restart or a retry.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import {
  chooseModel,
  enterProject,
  createProjectWithAssets,
  holdCountdown,
  openPanel,
  orders,
  POST,
  press,
  says,
  uploadDocument,
} from '../batch-page.ts';
import { dropFiles } from '../drop-files.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * Edits the shown shot in the composer and then interrupts the user in harsher and harsher ways:
 * another project, a restart, and a refused picture just before closing. `writeOverShot` makes
 * each edit while the shot is counting down. The texts pile up over the two parts, so the prompts
 * of the three orders at the end show whether any piece was lost.
 */
const OTHER = { id: 'pass', name: '雪岭' };

async function writeOverShot(app: App, page: Frame, text: string): Promise<void> {
  // The shot must already be counting down, because the typing is what pauses it, and the last
  // line checks that pause.
  await says(page, '#batchShotNote', '秒后提交');
  await page.click('#editor');
  // The click alone may leave the caret inside the text. Placing it after the last child node
  // makes the new text an addition at the end.
  await page.$eval('#editor', editor => getSelection()?.setPosition(editor, editor.childNodes.length));
  await app.page.keyboard.type(text);
  await says(page, '#batchShotNote', '已暂停');
}

export default {
  title: 'A shot that was changed in the composer is sent as it was written, even after a change of project or in a retry',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await createProjectWithAssets(app);
    await app.request('POST', '/api/library/projects', OTHER);
    let page = await enterProject(app);
    await openPanel(page);
    await uploadDocument(app, page, '第一集.json', JSON.stringify(['斗笠客推门而入。']));
    await says(page, '#batchNotice', '导入 1 个分镜');
    // The hold is never released. It keeps the shot from being sent while it is edited, and ends
    // when the program quits.
    await holdCountdown(page);
    await press(page, '#batchStart');
    await chooseModel(page, 'yunjing-2-pro', '720p', 5);
    await press(page, '#batchMinimize');
    await writeOverShot(app, page, '雨停了。');
    await app.open(`/?project=${OTHER.id}#generate`);
    // Waits until the page has switched and the shot has left the composer, so the program closes
    // with the edit already taken out of the editor.
    await page.waitForFunction(
      id => window.DaveduProjects?.id() === id && !document.querySelector('#batchShotNote'),
      {},
      OTHER.id,
    );
    await app.quit();
    await app.start();

    page = await enterProject(app);
    await openPanel(page);
    // Two failures are needed: one for the order sent here and one for the order after the next
    // restart. The retry after that is the third order and succeeds.
    app.cloud.arm('video.fail', { match: POST, atOnce: true, times: 2 });
    await press(page, '#batchStart');
    // The button's position is measured right after the press and again when the run has ended. A
    // layout that moved it could put another button under the user's pointer.
    const top = () => page.$eval('#batchStart', button => button.getBoundingClientRect().top);
    const pressedAt = await top();
    await says(page, '#batchSummary', '1 个失败');
    assert(Math.abs((await top()) - pressedAt) < 20, 'the paid button has gone from under the pointer');
    tell('the project was changed with the edit still in the composer, then the program was restarted: the edit was sent');

    await press(page, '#batchClose');
    await holdCountdown(page);
    await press(page, '.status-failed .task-regenerate');
    await writeOverShot(app, page, '灯');
    // The picture is refused between two pieces of typing. '灯' comes before it and '灭了。' after it,
    // so the text must survive the failed upload on both sides.
    app.cloud.arm('refuse', { match: { path: '/api/upload-image' }, status: 400 });
    await dropFiles(app.page, page, '#editor', [join(import.meta.dirname, '../../cloud/media/lamp.jpg')]);
    await page.waitForSelector('#imageList .failed');
    await app.page.keyboard.type('灭了。');
    await app.quit();
    await app.start();
    page = await enterProject(app);
    await openPanel(page);
    await press(page, '#batchStart');
    await app.until(() => orders(app).length === 2);
    await press(page, '#batchRetry');
    await chooseModel(page, 'yunjing-2-pro', '720p', 5);
    await says(page, '#batchSummary', '1 个完成');
    // The original text, the first edit, and '灯' with '灭了。' from the second edit. The failed order
    // and its retry both carry the full text.
    const last = '斗笠客推门而入。雨停了。灯灭了。';
    assert.deepEqual(
      orders(app).map(({ input }) => input.prompt.split('\n').at(-1)),
      ['斗笠客推门而入。雨停了。', last, last],
    );
    tell(
      'the failed shot was made again from its card and edited beside a refused picture just before the program was closed; that edit was sent, and sent again in a retry',
    );
  },
} satisfies Journey;
