// Downloads videos one by one, into a folder and as a package. The cards must show whether their files are on the disk.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { VideoTask } from '../../cloud/video/tasks.ts';
import * as videos from '../finished-videos.ts';
import type { Journey } from '../journey.ts';

const { addVideos, cardOf, cloudHash, filesIn, holdsFile, press, says } = videos;

/**
 * Opens the package with a second, independent reader. testzip returns the name of the first
 * damaged entry, or None. The printed JSON maps each entry's name to its text for .txt files and
 * to its SHA-256 for all others.
 */
const READ_PACKAGE = `
import hashlib, json, sys, zipfile
package = zipfile.ZipFile(sys.argv[1])
assert package.testzip() is None
print(json.dumps({name: package.read(name).decode() if name.endswith('.txt') else hashlib.sha256(package.read(name)).hexdigest()
  for name in package.namelist()}))`;

export default {
  title: 'Videos are downloaded one by one, into a folder and as a package, and the saved files are complete',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { cloud } = app;
    const folder = videos.downloadFolder(app);
    await app.request('POST', '/api/library/projects', { id: videos.PROJECT, name: '临江客栈' });
    const [older, newer] = addVideos(cloud, 2, { first: 101, each: () => ({ projectId: videos.PROJECT }) }) as [
      VideoTask,
      VideoTask,
    ];
    // These twenty belong to no project and have the task numbers 1 to 20, so twenty[6] is task 7.
    // At 19 hours of age they come under the banner's notice about expiring copies.
    const twenty = addVideos(cloud, 20, { ageMs: 19 * videos.HOUR });
    // Waits for a file with the cloud's hash, whatever its name. A file that is only partly
    // written doesn't match, so this also proves that the download is complete.
    const arrives = async (task: VideoTask) => {
      const hash = await cloudHash(cloud, task);
      await app.until(() => holdsFile(folder, hash));
    };
    // Refuses the content of this one task. The high count makes repeated attempts fail as well,
    // until the caller disarms it.
    const refuse = (task: VideoTask) =>
      cloud.arm('refuse', {
        status: 404,
        error: '视频源文件不存在',
        times: 99,
        match: { path: `/api/user/tasks/${task.id}/content` },
      });

    let page = await videos.openProject(app);
    await press(page, `${cardOf(newer)} .task-preview-button`);
    await press(page, '#videoModal[open] #downloadPreviewBtn');
    await says(page, '#videoModal .toast', '已发起下载');
    await arrives(newer);
    await press(page, '#closeVideoModal');
    await press(page, '#userVideoHistoryBtn');
    await press(page, `[data-history-card="${older.id}"] .history-actions ::-p-text(下载)`);
    await arrives(older);
    await press(page, '#userVideoHistoryModal > .close');
    assert(filesIn(folder).every(name => name.endsWith('.mp4')));
    tell(`the preview and the history downloaded ${filesIn(folder).join(' and ')}`);
    // Empties the folder, so that the later count of 19 files covers the batch alone.
    for (const name of filesIn(folder)) rmSync(join(folder, name));

    await videos.turnProjectsOff(page);
    // Expects all twenty to be unsaved, so both uses must come before the videos are saved one by
    // one. It also waits until no task has an upscale entry; a state that has not loaded yet keeps
    // it waiting.
    const openDialog = async (mode: string) => {
      await says(page, '#videoExpiryNotice', '20 个视频尚未保存到本地，云端副本将在 6 小时内过期');
      await page.waitForFunction(() => window.state?.tasks.every(task => !window.DaveduVideoUpscale?.primary(task)));
      await press(page, '#videoExpiryNotice button');
      await press(page, `#downloadModal[open] [data-value="${mode}"]`);
      assert.equal((await page.$$('#taskList > .task-selected')).length, 20);
    };
    // Two different tasks fail, numbers 7 and 18. The one missing from the package must therefore
    // arrive in the second batch.
    const [unpacked, unfetched] = [twenty[6]!, twenty[17]!];
    let broken = refuse(unpacked);
    await openDialog('package');
    await page.type('#packageNameInput', '临江 样片');
    await press(page, '#downloadModal .primary');
    await says(page, '#packageProgress', '成功 19 个，跳过 1 个');
    // The space in the typed name has become an underscore.
    const zip = join(folder, '临江_样片.zip');
    await says(app.page.mainFrame(), 'body', `已保存到：${zip}`);
    // The UTF-8 locale keeps the Chinese entry names readable in the output, as the pattern needs
    // them. A damaged package also makes unzip exit with an error, and execFileSync then throws.
    assert.match(
      execFileSync('unzip', ['-t', zip], { encoding: 'utf8', env: { ...process.env, LC_ALL: 'C.UTF-8' } }),
      /视频_\d{8}_20\.mp4 +OK[\s\S]*No errors detected/,
    );
    const packed: Record<string, string> = JSON.parse(execFileSync('python3', ['-c', READ_PACKAGE, zip], { encoding: 'utf8' }));
    // Nineteen videos and the list of failures.
    assert.equal(Object.keys(packed).length, 20);
    for (const task of twenty.filter(one => one !== unpacked)) {
      // The underscore before the number and the dot after it keep task 1 from matching task 11.
      const name = Object.keys(packed).find(one => new RegExp(`^视频_\\d{8}_${task.taskNo}\\.mp4$`).test(one));
      assert.equal(packed[name ?? ''], await cloudHash(cloud, task));
    }
    // The list has CRLF line ends, and its third line is the first one about a task.
    assert.equal(packed['下载失败记录.txt']?.split('\r\n')[2], `任务 #7（${unpacked.id}）：视频源文件不存在`);
    tell('the banner selected twenty expiring videos; their package holds nineteen complete ones and names the one that failed');
    rmSync(zip);
    // Without this, task 7 would fail again in the next batch and there would be two failures
    // instead of one.
    broken.disarm();

    broken = refuse(unfetched);
    await openDialog('download');
    await press(page, '#downloadModal .primary');
    await says(page, '#statusLine', '已发起 19 个视频的下载，另有 1 个失败：视频源文件不存在');
    for (const task of twenty.filter(one => one !== unfetched)) await arrives(task);
    assert.equal(filesIn(folder).length, 19);
    await says(page, '#videoExpiryNotice', '1 个视频尚未保存到本地');
    broken.disarm();
    tell('nineteen of twenty were saved completely; the banner now counts only the one that failed');

    const last = twenty[19]!;
    await says(page, `${cardOf(last)} .task-actions`, '打开文件夹另存为');
    rmSync(join(folder, filesIn(folder).find(name => name.endsWith('_20.mp4')) ?? ''));
    // Every try sends a focus event first, as if the person had come back to the window, and then
    // reads the card. dispatchEvent returns true here unless a listener cancels the event, so the
    // text decides.
    await app.until(() =>
      page.$eval(cardOf(last), card => window.dispatchEvent(new Event('focus')) && card.textContent.includes('重试下载')),
    );
    await press(page, `${cardOf(last)} ::-p-text(重试下载)`);
    await arrives(last);
    await says(page, cardOf(last), '已保存到本机');
    tell('after a file was deleted on the disk, its card offered the download again');

    // The slow body keeps the download running long enough for the kill below to hit it. The wait
    // for 下载中… makes sure that it has begun.
    cloud.arm('slow-body', { rate: 200, times: 99, match: { path: `/api/user/tasks/${unfetched.id}/content` } });
    await press(page, `${cardOf(unfetched)} .task-actions > button`);
    await says(page, cardOf(unfetched), '下载中…');
    await app.kill();
    await app.start();
    // The restart needs a new page, and projects have to be turned off again before the cards are
    // looked up.
    page = await videos.openProject(app);
    await videos.turnProjectsOff(page);
    await says(page, cardOf(unfetched), '下载未完成，请重试。');
    await says(page, cardOf(last), '已保存到本机');
    tell('a download that a power cut interrupted is shown as failed; the others are still saved');
  },
} satisfies Journey;
