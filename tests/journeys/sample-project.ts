/*
 * Opens the pages of a sample project one after another and checks what each of them shows and
 * what reaches the disk. All steps use one account and one library, so the counts add up from page
 * to page. Near the end a board is deleted and the program is restarted, to show that the sample
 * is not added a second time. Finally another account signs in and must get no sample records.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import type { Journey } from '../journey.ts';
import { openCanvas, storedBoards } from '../canvas-page.ts';
import { filesBelow } from '../kills/index.ts';

const PROJECT = 'demo-starlight';

export default {
  title: 'The sample project is added to the account only once, and a deleted board does not come back',
  async run({ start, tell }) {
    const app = await start({ as: 'demo', cloud: { sampleWorks: true } });
    // The mark in localStorage appears when the records of this account have been added. Opening a
    // page earlier could show an empty project.
    await app.until(() => app.page.evaluate(() => Boolean(localStorage.getItem('davedu-sample-records:demo'))));
    const shows = async (address: string, selector: string, count: number) => {
      const page = await app.open(`${address}?project=${PROJECT}`);
      await page.waitForFunction((selector, count) => document.querySelectorAll(selector).length === count, {}, selector, count);
    };
    await shows('/novel-script.html', '.episode', 3);
    // The pattern looks at the file name alone: after 剧本 no further slash may follow, so a folder
    // with that word in its name doesn't count.
    const scripts = () => filesBelow(app.library).filter(file => /剧本[^/]*$/.test(file));
    // The draft can exist before it has its final content, so the wait looks for draftRevision
    // inside it and not just for the file.
    const isWritten = (file: string) => file.endsWith('草稿.json') && readFileSync(file, 'utf8').includes('draftRevision');
    await app.until(() => scripts().some(isWritten));
    assert.deepEqual(
      scripts().map(file => basename(file)),
      ['剧本.txt', '剧本草稿.json'],
    );
    await shows('/chat.html', '.mine', 3);
    await shows('/image.html', '[data-image-id] img', 9);
    // The sample library (9 pictures, 3 texts, 3 Skills) is on this computer. The 9 pictures of the gallery and the one of the
    // conversation are added to it automatically.
    await app.until(async () => {
      const { body } = await app.request('GET', '/api/desktop-storage/status');
      // The sum is 9 + 3 + 3 = 15 for the sample library, and 9 + 1 = 10 for the added pictures,
      // which makes 25.
      return body.count === 25;
    });
    tell('script, conversation and gallery are there; the library and the new pictures are in the project folder');

    const editing = await app.open('/auto-edit/materials');
    await editing.waitForSelector('#autoEditFiles:enabled');

    const canvas = await openCanvas(app, PROJECT);
    assert.equal((await storedBoards(canvas)).length, 1);
    await canvas.click('[aria-label^="删除画布"]');
    await canvas.click('#siteConfirmDialog .btn.danger');
    // Waits until the stored boards are gone and not just the one on the screen, because the
    // restart below reads what was stored.
    await app.until(async () => (await storedBoards(canvas)).length === 0);
    // The sample project has no clips for the editing page: users edit their own films there.
    assert.equal((await editing.$$('#autoEditList .clip')).length, 0);
    await app.quit();
    await app.start();
    // A sample that was added again at the start would bring its board back, and the count would
    // be 1.
    assert.equal((await storedBoards(await openCanvas(app, PROJECT))).length, 0);
    tell('a deleted board did not come back with the next start');

    await app.signIn('studio');
    const { body } = await app.request('GET', '/api/demo/records');
    // The sample works are switched on for the whole cloud, but the records belong to one account,
    // so this one gets null.
    assert.equal(body.records, null);
  },
} satisfies Journey;
