/*
 * Fills the cloud with 2,000 video records and then works through the history dialog: paging,
 * playing, downloading, filtering and deleting. The steps build on each other's counts, from 2,000
 * records to 1,900, 1,751 and finally none, so they cannot be reordered. What the page says is
 * compared with the cloud's own task list. Two armed scenarios hold back one reply to a deletion
 * and spoil the next. A file downloaded early is looked for again at the very end.
 */
import assert from 'node:assert/strict';
import * as videos from '../finished-videos.ts';
import type { Journey } from '../journey.ts';

const { agree, press, says } = videos;
/**
 * Used both to hold a deletion and to count deletions in the log.
 */
const DELETION = { method: 'DELETE', path: '/api/user/tasks' };

export default {
  title: 'A history of 2,000 videos is paged, filtered, played and downloaded, and loses only what the cloud confirms as deleted',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { cloud } = app;
    const folder = videos.downloadFolder(app);
    await app.request('POST', '/api/library/projects', { id: videos.PROJECT, name: '临江客栈' });
    // The cloud still has the files of the newest few videos. Of the others only the records are left.
    const each = (number: number) => ({ projectId: videos.PROJECT, ...(number % 8 === 0 && { failure: '生成服务繁忙' }) });
    // Every eighth video has failed. Numbers 1 to 1995 contain 249 multiples of 8, and 2001 to
    // 2005 contain none, which gives the 249 that the filter must find.
    videos.addVideos(cloud, 1995, { ageMs: 30 * videos.HOUR, each });
    const recent = videos.addVideos(cloud, 5, { first: 2001, each });
    const page = await videos.openProject(app);
    // Counts in the cloud, not on the page. Tasks marked with deletedAt don't count.
    const left = () => cloud.inside.tasks.of('demo').filter(task => !task.deletedAt).length;

    await press(page, '#userVideoHistoryBtn');
    // The plus sign means that more records follow. With 24 to a page, 2,000 records need 84
    // pages.
    await says(page, '#historyCount', '共 24+ 条');
    const began = Date.now();
    // The condition does the work itself: every 10 ms it presses the button for more records if it
    // is visible, until the count has lost its plus sign. The limit of four minutes is for all
    // pages together.
    await page.waitForFunction(
      () => {
        document.querySelector<HTMLElement>('#historyMore:not([hidden])')?.click();
        return document.querySelector('#historyCount')?.textContent === '共 2000 条';
      },
      { polling: 10, timeout: 240_000 },
    );
    const ids = await page.$$eval('[data-history-card]', cards => cards.map(card => card.getAttribute('data-history-card')));
    // Comparing the complete lists finds a missing, repeated or misplaced card. The cloud lists
    // the oldest task first, hence the reversal.
    assert.deepEqual(
      ids,
      cloud.inside.tasks
        .of('demo')
        .map(task => task.id)
        .reverse(),
    );
    tell(`84 pages gave every video once, newest first, in ${Math.round((Date.now() - began) / 1000)} s`);

    const newest = recent.at(-1)!;
    const card = `[data-history-card="${newest.id}"]`;
    await says(page, `${card} .recorded-billing`, '实际扣费 ¥0.00 · 已退款 ¥0.00 · 已扣费');
    await press(page, `${card} .task-preview-button`);
    await page.waitForFunction(() => (document.querySelector<HTMLVideoElement>('#previewVideo')?.currentTime ?? 0) > 0.1);
    await app.page.keyboard.press('Escape');
    await page.waitForSelector('#videoModal:not([open])');
    // Escape may close only the player. The history below it must stay open.
    assert(await page.$('#userVideoHistoryModal[open]'));
    await press(page, `${card} .history-actions ::-p-text(下载)`);
    const hash = await videos.cloudHash(cloud, newest);
    // The file is recognized by its content, so a partial download does not count.
    await app.until(() => videos.holdsFile(folder, hash));
    // Indexes 0 to 4 are the five recent videos, so index 7 belongs to the older ones, whose files
    // are gone.
    assert.equal(await page.$eval(`[data-history-card="${ids[7]}"] .history-actions`, row => row.textContent), '删除');
    tell('a video was played while the history stayed open, and was downloaded completely; an expired video can only be deleted');

    await press(page, '.history-bar .filter ::-p-text(失败)');
    await says(page, '#historyCount', '共 249 条');
    await press(page, '#historySelectAll');
    // The first hundred deletions are confirmed. The reply about the second hundred leaves one out.
    const first = cloud.arm('hold', { match: DELETION });
    await press(page, '#historyDeleteSelected');
    await says(page, '.site-confirm', '删除 249 条视频记录？');
    await agree(page);
    // At this point the cloud has deleted the first hundred, but its reply is still held. Arming
    // the next scenario only now makes it apply to the second request and not to the first.
    await app.until(() => first.used === 1 && left() === 1900);
    cloud.arm('history.echo');
    first.release();
    await says(page, '#historyNotice', '已删除 100 条，其余未删除：服务器未确认全部清除');
    await says(page, '#historyCount', '共 149 条');
    await says(page, '#historyDeleteSelected', '删除选中 (149)');
    // 249 records would take three requests. After the unconfirmed second reply the third is not
    // sent.
    assert.equal(cloud.log.find(DELETION).length, 2);
    tell('100 of 249 failed videos were confirmed as deleted; the other 149 stayed in the list, still selected');

    await press(page, '#historyDeleteSelected');
    await agree(page);
    await says(page, '#historyNotice', '已删除 149 条视频记录');
    await says(page, '#historyList', '当前筛选下没有记录');
    assert.equal(left(), 1751);

    // The page must know of the deletions first, because the confirmation below names the number
    // of records in the project.
    await page.waitForFunction(() => window.DaveduProjectTasks?.scope().length === 1751);
    await press(page, '.history-bar .filter ::-p-text(全部)');
    await press(page, '#historyDeleteAll');
    await says(page, '.site-confirm', '当前项目的 1751 条任务记录');
    await agree(page);
    await says(page, '#historyNotice', '已删除确认范围内的视频记录');
    await says(page, '#historyCount', '共 0 条');
    assert.equal(left(), 0);
    assert(videos.holdsFile(folder, hash));
    tell('a second try deleted the other 149, then the whole history was cleared; the downloaded file stayed on the disk');
  },
} satisfies Journey;
