// Deletes library files that a script shows, and takes away the disk with its pictures.
import assert from 'node:assert/strict';
import { mkdirSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { says } from '../finished-videos.ts';
import { CREATE } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { openAssets, press, showAssets, shows, storedDraft } from '../script-steps.ts';
import { closeCenter, CENTER, enter, lists, pressNamed, QUESTION } from '../works-steps.ts';

/**
 * The order matters. The badge checks below give one state per card in this order, and the last
 * check reads the lantern as `projectAssets[1]`.
 */
const CAST = [
  ['character', '沈青梧'],
  ['prop', '灯笼'],
] as const;
const DIALOG = '#studioImageSettings';

const cardsSay = (page: Frame, ...states: string[]) => lists(page, '.asset .badge', states);

async function openCard(page: Frame, name: string): Promise<void> {
  await press(page, `.studio-asset-open:has([title="${name}"])`);
}

export default {
  title: 'A script’s pictures stay when the user tidies up, and are not paid for again while their disk is away',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const host = app.page.mainFrame();
    // Counts over the whole run, so the expected numbers add up: 2 for the first pictures of both
    // assets, still 2 after the disk was away and after the deletion, and 3 once the lantern is
    // made again.
    const paid = () => app.cloud.log.find(CREATE).length;
    const [disk, drawer] = ['大盘', '抽屉'].map(name => join(realpathSync(app.home), name)) as [string, string];
    mkdirSync(disk);
    app.desktop.answer('选择', disk);
    const folder = await app.page.evaluate(() => window.DaveduProjectFolders?.choose());
    const folderToken = folder && 'token' in folder && folder.token;
    let page = await openAssets(app, { id: 'inn', name: '临江客栈', folderToken }, CAST);

    await press(page, '#studioGenerateImages');
    await press(page, '#siteConfirmDialog button', '开始生图');
    await cardsSay(page, '已保存本地 · 待入库', '已保存本地 · 待入库');
    // An empty folder takes the place of the renamed one, so the chosen path still exists and only
    // the pictures are gone. The reload replaces the frame, which is why `page` is assigned again.
    const takeDiskAway = async () => {
      renameSync(disk, drawer);
      mkdirSync(disk);
      await app.reload();
      page = await showAssets(app, 'inn');
      await cardsSay(page, '找不到图片文件', '找不到图片文件');
    };
    // The empty folder must go first to free the name. There is no reload here: the callers check
    // that the open page finds its pictures again by itself.
    const bringDiskBack = () => {
      rmSync(disk, { recursive: true });
      renameSync(drawer, disk);
    };
    await takeDiskAway();
    bringDiskBack();
    await cardsSay(page, '已保存本地 · 待入库', '已保存本地 · 待入库');
    await openCard(page, '沈青梧');
    await press(page, `${DIALOG} footer button`, '存入资产库');
    await shows(page, `${DIALOG} footer`, '已入库');
    await press(page, `${DIALOG} footer button`, '完成');

    await app.chooseInMenu('文件', '本地文件');
    await host.waitForSelector('#localFiles .local-file');
    await pressNamed(host, '#localFiles', '全部删除');
    await pressNamed(host, QUESTION, '移入回收站');
    await says(host, '#localFiles', '已删除 0 份；1 份未删除，仍保留在列表中，可重试。仍被“临江客栈”项目使用。');
    await pressNamed(host, '#localFiles', '关闭');
    tell('the list of local files kept the picture, and named the project that uses it');

    // Leaves the question open, so the caller decides between cancelling and deleting. Waiting
    // until the search shows only this name matters, because the checkbox selects in bulk and
    // would otherwise take other works too.
    const askToDelete = async (name: string) => {
      await host.evaluate(() => void window.DaveduLocalResults?.open());
      await host.waitForSelector(`${CENTER}[aria-busy="false"]`);
      await enter(host, `${CENTER} [type="search"]`, name);
      await lists(host, `${CENTER} .work-row h3`, [name]);
      await press(host, `${CENTER} .works-bulk .check`);
      await pressNamed(host, CENTER, '删除所选');
      await says(host, QUESTION, '其中 1 份文件正在被“临江客栈”使用');
    };
    await takeDiskAway();
    // Both assets still have a picture on record, although its file can't be found. The page must
    // therefore refuse instead of ordering new ones.
    await press(page, '#studioGenerateImages');
    await shows(page, '#studioStatus', '所选资产已有图片或正在生成');
    await askToDelete('灯笼');
    await says(host, QUESTION, '找不到，可能在未连接的磁盘上');
    await pressNamed(host, QUESTION, '取消');
    await closeCenter(app);
    bringDiskBack();
    await cardsSay(page, '已入库', '已保存本地 · 待入库');
    assert.equal(paid(), 2);
    tell('while the disk was away, nothing was paid for; when it came back, the cards showed their pictures again');

    await askToDelete('灯笼');
    await pressNamed(host, QUESTION, '仍然删除');
    await says(host, CENTER, '已移入系统回收站。');
    await closeCenter(app);
    // A deleted picture has a different badge from one whose disk is away. Even so, the general
    // button only reports the deletion and pays for nothing; a new picture needs the button in the
    // card's own dialog and a confirmation.
    await cardsSay(page, '已入库', '图片已删除 · 点击补图');
    await press(page, '#studioGenerateImages');
    await shows(page, '#studioStatus', '1 项资产的图片已删除');
    assert.equal(paid(), 2);
    await openCard(page, '灯笼');
    await press(page, `${DIALOG} footer button`, '重新生成此版本');
    await press(page, '#siteConfirmDialog button', '开始生图');
    await cardsSay(page, '已入库', '已保存本地 · 待入库');
    assert.equal(paid(), 3);
    // The deleted picture must not live on as the earlier version of the new one.
    assert.equal((await storedDraft(page, 'inn')).projectAssets?.[1]?.previousImage, undefined);
    tell('the picture was deleted after a question that named the project; its card said so, and made a new one');
  },
} satisfies Journey;
