// When the cloud upscales a video, the card, the player, the project and downloads use only the latest attempt, once it is ready.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import * as videos from '../finished-videos.ts';
import type { Journey } from '../journey.ts';

const { agree, cloudHash, filesIn, holdsFile, press, says } = videos;

export default {
  title: 'An upscaled video goes through every state, and only its latest attempt is played, saved and downloaded',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { cloud } = app;
    const { tasks } = cloud.inside;
    const downloads = videos.downloadFolder(app);
    const { body } = await app.request('POST', '/api/library/projects', { id: videos.PROJECT, name: '临江客栈' });
    const saved = join(body.project.localFolder, '视频');
    // The base of every upscale state below. It has no status of its own, so each state adds one;
    // attempt 3 is later set without any, and is then expected to be playable.
    const job = { resolution: '1080p', attempt: 1, startedAt: 0, endsAt: 0 };
    // The unsettled fault gives the first of the five states, in which the page is still
    // confirming the video. The loop below clears it with an empty fault.
    const task = videos.addVideos(cloud, 1, {
      ageMs: 20 * videos.HOUR,
      each: () => ({ projectId: videos.PROJECT, upscale: { ...job, status: 'queued' }, fault: { unsettled: true } }),
    })[0]!;
    const binding = { action: 'bind', taskId: task.id, projectId: videos.PROJECT, requestKey: task.key };
    await app.request('POST', '/api/desktop-local/project-results', binding, { 'X-Workspace-Owner': 'demo' });
    const page = await videos.openProject(app);
    const card = videos.cardOf(task);
    // Each try refreshes the upscale state before it reads the badge, so the test doesn't depend
    // on when the page would next ask by itself. The text must match exactly.
    const shows = (text: string) =>
      app.until(() =>
        page.evaluate(
          async (badge, text) => {
            await window.DaveduVideoUpscale?.refresh();
            return document.querySelector(badge)?.textContent === text;
          },
          `${card} .badge`,
          text,
        ),
      );
    // Lists each read of video bytes with the attempt it asked for, such as a path ending in
    // "/content?2". A read without an attempt ends in "?undefined".
    const contentReads = () => cloud.log.find({ path: /\/content$/ }).map(({ path, query }) => `${path}?${query['attempt']}`);

    await shows('正在确认成片');
    const states = [
      ['waiting_source', '视频处理中'],
      ['uncertain', '结果核对中'],
      ['processing', '视频处理中'],
      ['failed', '视频处理失败'],
    ] as const;
    // The failed state must come last: the notice, the history card and the retry after the loop
    // all rely on it.
    for (const [status, text] of states) {
      tasks.change(task, { fault: {}, upscale: { ...job, status } });
      await shows(text);
      assert.equal(await page.$(`${card} .task-preview-button`), null);
      // Two states share the text for a video in work and offer no result button. The uncertain
      // and the failed state offer exactly one.
      assert.equal((await page.$$(`${card} [data-upscale-result]`)).length, text === '视频处理中' ? 0 : 1);
    }
    await says(page, '#videoExpiryNotice', '1 个视频尚未保存到本地');
    await press(page, '#userVideoHistoryBtn');
    await says(page, '[data-history-card] .badge', '视频处理失败');
    assert.equal(await page.$eval('.history-actions', row => row.textContent), '删除');
    await press(page, '#userVideoHistoryModal > .close');
    // Checked after all five states, so a read or a saved file in any of them would show up here.
    assert.deepEqual([contentReads(), filesIn(saved)], [[], []]);
    tell('the card showed each of five states; before the video was ready, it could not be played, and no byte of it was read');

    await press(page, `${card} [data-upscale-result]`);
    await press(page, '#upscaleDialog ::-p-text(重试处理)');
    await agree(page);
    await shows('已保存到本地');
    // The retry raises the attempt from 1 to 2, so the saved file must have the hash of attempt 2.
    const delivered = await cloudHash(cloud, task, { ...job, attempt: 2 });
    assert.equal(filesIn(saved).length, 1);
    assert(holdsFile(saved, delivered));
    await page.waitForSelector('#videoExpiryNotice[hidden]');
    tell('after a retry the second attempt was saved into the project, and the warning that it would expire disappeared');

    // From here on, the file on the disk comes from an earlier attempt.
    tasks.change(task, { upscale: { ...job, attempt: 3, status: 'processing' } });
    await shows('视频处理中');
    // The file of attempt 2 is still in the project folder, yet the card must not offer it while
    // attempt 3 is in work.
    assert.equal(await page.$(`${card} .task-preview-button`), null);
    tasks.change(task, { upscale: { ...job, attempt: 3 } });
    await page.evaluate(() => window.DaveduVideoUpscale?.refresh());
    await press(page, `${card} .task-preview-button`);
    // A time above 0.1 s proves that the video really plays; the element alone would exist without
    // any data.
    await page.waitForFunction(() => (document.querySelector<HTMLVideoElement>('#previewVideo')?.currentTime ?? 0) > 0.1);
    await press(page, '#downloadPreviewBtn');
    const last = await cloudHash(cloud, task, { ...job, attempt: 3 });
    // The download folder is not the project folder, so the saved attempt 2 can't satisfy this
    // check.
    await app.until(() => holdsFile(downloads, last));
    // Two forms of address are accepted: a path with "upscale-2/" or "upscale-3/", or a path of
    // video-upscales that ends in "?2" or "?3". A read of attempt 1, or of the source without an
    // attempt, fails, and the message then lists all reads.
    assert(
      contentReads().every(read => /upscale-[23]\/|video-upscales.*\?[23]$/.test(read)),
      contentReads().join(),
    );
    tell('a third attempt hid the saved second one, and was itself played and downloaded');
  },
} satisfies Journey;
