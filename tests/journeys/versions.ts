// Every attempt at a shot is kept as a version of one video.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { agree, filesIn, openProject, PROJECT, press, says } from '../finished-videos.ts';
import type { Journey } from '../journey.ts';
import { lists, pressNamed, QUESTION } from '../works-steps.ts';

const DIALOG = '#taskVersionsDialog';
/**
 * Positions count from one in the order of the dialog, so version(2) is the row of 1-2.
 */
const version = (position: number) => `${DIALOG} .version:nth-child(${position})`;

export default {
  title: 'A video that is made three times is one card with three versions',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { body } = await app.request('POST', '/api/library/projects', { id: PROJECT, name: '临江客栈' });
    // Sorted, because a folder has no promised order. "1-2.mp4" comes before "1.mp4", since a
    // hyphen sorts before a dot.
    const files = () => filesIn(join(body.project.localFolder, '视频')).sort();
    let page = await openProject(app);
    await press(page, '.model-trigger');
    await (await page.waitForSelector('.model-picker:popover-open .models button:enabled'))?.click();
    await page.click('#editor');
    await app.page.keyboard.type('雨后的临江客栈，檐下灯火在积水里晃动');
    await press(page, '#generateBtn:enabled');
    // The first turn only waits for the video ordered above; the second and third turn order
    // another attempt. Waiting for both the label and the file keeps a new attempt from starting
    // before the last one is saved.
    for (const count of [1, 2, 3]) {
      if (count > 1) await pressNamed(page, '#taskList', '重新抽卡');
      await lists(page, '#taskList .task-versions', [`视频版本 ${count}`]);
      await app.until(() => files().length === count);
    }
    tell(`three attempts are shown as one card; their files are ${files().join(', ')}`);

    await press(page, '.task-versions');
    await lists(page, `${DIALOG} h3`, ['1', '1-2', '1-3 · 最新']);
    await pressNamed(page, version(2), '选为主视频');
    await lists(page, '#taskList header > :is(b, .task-main)', ['#1-2', '主视频']);
    tell('the second version was chosen as the main video');
    // The page is opened anew, so the choice must have been stored and not just kept in the old
    // page.
    page = await openProject(app);
    await lists(page, '#taskList header > :is(b, .task-main)', ['#1-2', '主视频']);
    tell('after a reload, the second version was still the main video');

    await press(page, '.task-versions');
    await pressNamed(page, version(3), '删除');
    await says(page, QUESTION, '删除视频 1-3？');
    await agree(page);
    // The mark for the latest version moves to 1-2 once 1-3 is gone.
    await lists(page, `${DIALOG} h3`, ['1', '1-2 · 最新']);
    assert.deepEqual(files(), ['1-2.mp4', '1.mp4']);
    tell('the third version was deleted with its file and its record');

    // The refusal is armed for 100 requests, so repeated tries fail too, until it is disarmed
    // below.
    const refused = app.cloud.arm('refuse', { times: 100, status: 503, match: { method: 'DELETE', path: '/api/user/tasks' } });
    await pressNamed(page, version(2), '删除');
    await press(page, `${QUESTION} .danger`);
    await says(page, QUESTION, '视频已移入回收站，记录未移除');
    // The file is deleted although its record stays, which is the half-finished state that the
    // second try must resolve.
    assert.deepEqual(files(), ['1.mp4']);
    tell('when the cloud refused to remove the record of the second version, the notice said that only its file was deleted');
    await pressNamed(page, QUESTION, '知道了');
    // The notice and the next question use the same dialog, so the old one must be gone before the
    // next text is awaited.
    await page.waitForSelector('.site-confirm[open]', { hidden: true });
    refused.disarm();
    await pressNamed(page, version(2), '删除');
    // With its file already gone, the same button now asks only about the record.
    await says(page, QUESTION, '移除此版本的记录');
    await agree(page);
    await lists(page, `${DIALOG} h3`, ['1 · 最新']);
    page = await openProject(app);
    // Version 1-2 was the main video. Without it, the card shows #1 again and counts one version.
    await lists(page, '#taskList :is(header > b, .task-versions)', ['#1', '视频版本 1']);
    assert.deepEqual(files(), ['1.mp4']);
    tell('a second try removed the record; the first version is left, and no file came back');
  },
} satisfies Journey;
