// Makes pictures from a prompt. Each is paid for once, shown in the gallery, and saved in the project's folder automatically.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle, Frame } from 'puppeteer-core';
import sharp from 'sharp';
import { enter } from '../fields.ts';
import type { App } from '../harness.ts';
import { CREATE, cardsOf, compose, openImages, picturesIn, picturesMade, sha256 } from '../image-page.ts';
import type { Journey, JourneyTools } from '../journey.ts';

const HAT = join(import.meta.dirname, '../../cloud/media/hat.jpg');
/** "红灯" as Chinese Windows writes it. */
const LAMP_GB18030 = Buffer.from([0xba, 0xec, 0xb5, 0xc6]);

/**
 * Finds a card by its place, counted from 1, and not by its identity. New cards are added at the
 * end, so a number stays valid until a card before it is deleted.
 */
const card = (number: number) => `#imageResults > .work:nth-child(${number})`;
const says = (page: Frame, text: string) =>
  page.waitForFunction(wanted => document.getElementById('imageStatus')?.textContent?.includes(wanted), {}, text);
/**
 * The function runs in the page, so the selector and the number are passed as arguments. A count
 * of 0 waits until the last match is gone.
 */
const counts = (page: Frame, selector: string, count: number) =>
  page.waitForFunction((css, wanted) => document.querySelectorAll(css).length === wanted, {}, selector, count);
const choose = async (page: Frame, input: string, file: string) =>
  ((await page.waitForSelector(`${input}:enabled`)) as ElementHandle<HTMLInputElement>).uploadFile(file);

async function answer(page: Frame, how: 'accept' | 'cancel'): Promise<void> {
  await page.locator(`dialog[open] [data-answer="${how}"]`).click();
  // An open dialog would catch the next click, so this returns only when none is left.
  await counts(page, 'dialog[open]', 0);
}

async function rename(page: Frame, number: number, name: string): Promise<void> {
  await page.locator(`${card(number)} .more`).click();
  await page.locator('[role="menuitem"]::-p-text(重命名)').click();
  await enter(page, 'dialog[open] #siteConfirmInput', name);
  await answer(page, 'accept');
  // The message shows that the change is complete, so the caller can go on with the same card.
  await says(page, '图片名称已修改');
}

export default {
  title: 'Pictures are made, saved in the project’s folder, renamed, added to the library, made again, deleted and downloaded',
  async run(tools) {
    const { start, tell } = tools;
    const app = await start({ as: 'demo' });
    const { body } = await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    const folder: string = body.project.localFolder;
    const orders = () => app.cloud.log.find(CREATE);
    let page = await openImages(app, 'inn');

    // A phone stores an upright photo turned, and marks it.
    const photo = join(app.home, 'hat.jpg');
    // The pixels are turned by 270 degrees, and orientation 6 tells a viewer to turn them by
    // another 90, which makes the photo upright again.
    await sharp(HAT).rotate(270).withMetadata({ orientation: 6 }).toFile(photo);
    await choose(page, '#imageReferenceFile', photo);
    await page.waitForSelector('#imageReferenceStatus::-p-text(已选择：hat.jpg)');
    await compose(page, '暮色中的江上客栈', 4);
    await page.select('#imageRatio', '9:16');
    // Four pictures at ¥0.10 each.
    assert.match(await page.$eval('#imageCost', line => line.textContent), /^预计费用 ¥0\.40/);
    const { keyboard } = app.page;
    // Two clicks in quick succession, and then Enter once the button reports the order as
    // submitted. Together they may make only one job.
    await page.click('#generateImageBtn', { count: 2 });
    await page.waitForSelector('#generateImageBtn::-p-text(已提交)');
    await keyboard.press('Enter');
    await counts(page, '.work-on-disk', 4);
    await page.$eval('#generateImageBtn', button => (button as HTMLElement).blur());
    // Enter goes down while the button has no focus. The second "down" without an "up" between
    // them counts as a repetition by the held key, and it reaches the button that has just got the
    // focus. Such a repetition must not order anything.
    await keyboard.down('Enter');
    await page.focus('#generateImageBtn');
    await keyboard.down('Enter');
    await keyboard.up('Enter');
    // That no second order was sent can only be claimed after giving one time to arrive.
    await app.cloud.log.quiet(300, CREATE);
    await counts(page, '.result-artwork[data-state="ready"]', 4);
    assert.equal(orders().length, 1);
    const { referenceImage } = orders()[0]!.body as { referenceImage: string };
    const reference = await sharp((await app.cloud.inside.uploads.bytesOf(referenceImage))?.path).metadata();
    // The reference has to arrive turned in its pixels and with the neutral orientation 1, so that
    // it is upright even for a reader that ignores the mark.
    assert.deepEqual([reference.width, reference.height, reference.orientation], [300, 400, 1]);
    assert.deepEqual(picturesIn(folder), await picturesMade(app));
    assert.match(await page.$eval('#imageAccount', line => line.textContent), /余额 ¥499\.60$/);
    await app.page.setViewport({ width: 960, height: 680 });
    await page.waitForFunction(() => {
      const balance = document.getElementById('imageAccount')!;
      // A scroll width above the visible width would mean that the balance is cut off in the
      // narrow window.
      return innerWidth < 960 && balance.clientWidth > 0 && balance.scrollWidth <= balance.clientWidth;
    });
    await app.page.setViewport(null);
    // A click in the middle of an upright picture enlarges it. No button may be there.
    await page.click(`${card(1)} .work-frame`);
    await page.waitForSelector('#imagePreview[open]');
    await keyboard.press('Escape');
    await counts(page, 'dialog[open]', 0);
    tell('a double click, another press and a held key made one job with an upright reference; its four pictures are in 图片');

    // A backslash is not kept in a name: the label below shows a space in its place.
    await rename(page, 1, '夜灯\\客栈');
    await page.locator(`${card(1)} [data-action="save"]`).click();
    await page.waitForSelector(`${card(1)}.saved`);
    assert.match((await cardsOf(page))[0]?.label ?? '', /^夜灯 客栈，/);
    const { assets } = (await app.request('GET', '/api/library/assets?offset=0')).body;
    assert.equal(assets.length, 1);
    const video = await app.open('/?project=inn#generate');
    await video.waitForSelector('.model-trigger:enabled');
    await video.locator('#editor').click();
    // The asset's name within the typed sentence is enough to attach its picture as a reference.
    // No file is chosen for it.
    await app.page.keyboard.type(`镜头推向${assets[0].name} `);
    await counts(video, '#imageList .reference.ok', 1);
    tell('one was renamed and kept in the asset library, where the video composer found it');

    page = await openImages(app, 'inn');
    await whilePolling(app, page);
    tell('an answer about another job did not disturb the open menu, the focus or the loaded previews');

    // The first answer is "cancel", and the number of orders must stay at two: the four pictures
    // and the failed job. Only the accepted question makes it three.
    await page.locator(`${card(5)} [data-action="retry"]`).click();
    await answer(page, 'cancel');
    assert.equal(orders().length, 2);
    await page.locator(`${card(5)} [data-action="retry"]:enabled`).click();
    await answer(page, 'accept');
    await page.waitForSelector(`${card(6)} .work-on-disk`);
    await page.waitForSelector(`${card(5)} ::-p-text(查看结果)`);
    assert.equal(orders().length, 3);
    tell('a failed picture was made again only after a confirmation, and is shown beside the failed one');

    const second = await secondPage(page);
    await rename(second, 2, '别处改的名字');
    // The deletion happens in the second page, but the wait is on the first one, which must drop
    // the card without being reloaded.
    await second.locator(`${card(4)} [data-action="delete"]`).click();
    await answer(second, 'accept');
    await counts(page, '.work', 5);
    // The frame covers the first page and would catch its clicks.
    await page.evaluate(() => document.querySelector('iframe')?.remove());
    // This card has just been renamed in the other page. Saving it here must not write the old
    // name back, which is checked after the reload.
    await page.locator(`${card(2)} [data-action="save"]`).click();
    await page.waitForSelector(`${card(2)}.saved`);
    // The thumbnail of the reference isn't found, and a second request confirms that.
    app.cloud.arm('upload.expired', { times: 2 });
    await app.reload();
    page = await openImages(app, 'inn');
    await page.waitForSelector('#imageReferenceStatus::-p-text(参考图“hat.jpg”在云端已过期)');
    await page.waitForSelector('#generateImageBtn:disabled');
    await choose(page, '#imageReferenceFile', photo);
    await page.waitForSelector('#generateImageBtn:enabled');
    await counts(page, '.work', 5);
    await page.waitForSelector(`${card(2)}.saved[aria-label^="别处改的名字，"]`);
    // One card has been deleted, yet the folder must still hold every picture ever made.
    assert.deepEqual(picturesIn(folder), await picturesMade(app));
    tell('two pages renamed, deleted and saved pictures at the same time: no change was lost, and every file is still there');
    tell('no order was possible with an expired reference until it was chosen again');

    const prompts = join(app.home, '提示词.txt');
    // Digits, spaces and line ends have the same bytes in GB18030 as in ASCII, so only the word
    // needs encoded bytes. Each line is a pair of buffers, and flat() joins the pairs into one
    // list.
    const lines = Array.from({ length: 30 }, (_, index) => [LAMP_GB18030, Buffer.from(` ${index + 1}\r\n`)]);
    writeFileSync(prompts, Buffer.concat(lines.flat()));
    await choose(page, '#imagePromptFile', prompts);
    await page.locator('#generateImageBtn:enabled::-p-text(一键批量生成（30 条）)').click();
    await page.waitForSelector('#generateImageBtn::-p-text(开始生成图片)');
    await keyboard.press('Enter');
    // Six cards less the deleted and the failed one leave 4, and 30 new ones make 34. The failed
    // card is counted separately.
    await page.waitForSelector('#imageGallerySummary::-p-text(34 张作品 · 1 张待重试)');
    await page.waitForSelector('#imageExpiryNotice[hidden]');
    const asked = orders().map(order => (order.body as { prompt: string }).prompt);
    // The first three orders come from the steps above. Both sides are sorted because the prompts
    // need not be sent in the order of the file. The comparison also shows that the last Enter
    // added nothing.
    assert.deepEqual(asked.slice(3).sort(), lines.map((_, index) => `红灯 ${index + 1}`).sort());
    assert.deepEqual(picturesIn(folder), await picturesMade(app));
    assert.equal(await page.$('.batch-row'), null);
    await page.waitForFunction(() => JSON.parse(localStorage.getItem('rozudovu_image_jobs_v1:demo') ?? '').length === 1);
    tell(
      'thirty prompts from a text file in GB18030 were all made, and another Enter ordered nothing; the journal keeps only the failed picture',
    );

    await app.quit();
    await withoutLibrary(tools);
  },
} satisfies Journey;

/** Lets a job fail while a menu is open. The menu, the focus and the loaded previews must stay. */
async function whilePolling(app: App, page: Frame): Promise<void> {
  app.cloud.arm('image.partial');
  // Holding the reply keeps the order pending until the menu is open. The failure then arrives at
  // a known time.
  const held = app.cloud.arm('hold', { match: CREATE });
  await compose(page, '雨夜长街', 1);
  await page.click('#generateImageBtn');
  await app.until(() => held.used === 1);
  await page.locator(`${card(3)} .more`).click();
  // The menu item and the image are kept as handles before the reply is released. If the gallery
  // were drawn anew, similar elements would take their place, and the checks on these exact ones
  // would fail.
  const item = await page.waitForSelector('[role="menuitem"]:focus');
  const picture = await page.waitForSelector(`${card(3)} [data-state="ready"] img`);
  held.release();
  await page.waitForSelector(`${card(5)}.failed`);
  assert(await item?.evaluate(element => element === document.activeElement && element.checkVisibility()));
  assert(await picture?.evaluate(element => element.isConnected));
  await app.page.keyboard.press('Escape');
}

/** Opens the same page a second time, with the same stored data. */
async function secondPage(page: Frame): Promise<Frame> {
  const frame = await page.evaluateHandle(() => {
    // The added "&second" sets the address apart from the plain one, because browsers don't load a
    // page into itself under the same address.
    const frame = Object.assign(document.createElement('iframe'), { src: '/image.html?project=inn&second' });
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; z-index: 99';
    return document.body.appendChild(frame);
  });
  const second = await frame.contentFrame();
  // All six cards must be there before the caller picks one by its place.
  await counts(second, '.work', 6);
  return second;
}

/** The demonstration has no library on the disk, so its pictures are saved as downloads. */
async function withoutLibrary({ start, tell }: JourneyTools): Promise<void> {
  const app = await start({ env: { DAVEDU_DEV: '1', DAVEDU_DEMO: '1' }, cloud: { sampleWorks: true } });
  await app.page.waitForSelector('#demoGuide[open]');
  await app.page.keyboard.press('Escape');
  await app.page.waitForFunction(() => !document.querySelector('dialog[open]'));
  const target = join(app.home, '下载');
  mkdirSync(target);
  // The answer to the system's folder dialog is prepared in advance, since no click in the page
  // can give it.
  app.desktop.answer('选择下载文件夹', target);
  const page = await openImages(app, 'demo-starlight');
  // The sample pictures exist before the order, so they are noted here and added to the downloaded
  // ones in the comparison below.
  const samples = await picturesMade(app);
  await compose(page, '清晨竹林', 3);
  await page.click('#generateImageBtn');
  await page.locator('#imageExpiryNotice ::-p-text(选择到期结果批量下载)').click();
  await page.locator('#downloadSelectedImagesBtn:enabled').click();
  await says(page, '已打包下载 3 张图片');
  await app.page.waitForSelector('#desktopDownloadNotice ::-p-text(已保存到)');
  // If the folder is empty the name becomes an empty string, and the next line fails with a clear
  // message.
  const [name = ''] = readdirSync(target);
  assert.match(name, /^AI生图_\d{4}-\d\d-\d\d\.zip$/);
  // Tests the archive's checksums. A damaged archive gives an exit code other than 0, which makes
  // execFileSync throw.
  execFileSync('unzip', ['-t', join(target, name)]);
  const unpacked = join(app.home, '解压');
  execFileSync('unzip', [join(target, name), '-d', unpacked]);
  // The names are read as raw bytes, because unzip may write names that are not valid UTF-8. Read
  // as text they could be altered, and the files would not be found.
  const files = readdirSync(unpacked, { encoding: 'buffer' }).map(file => Buffer.concat([Buffer.from(`${unpacked}/`), file]));
  assert.deepEqual([...samples, ...files.map(file => sha256(readFileSync(file)))].sort(), await picturesMade(app));
  // The three pictures are still selected after the download, so they can be added to the library
  // without being chosen again.
  await page.locator('#saveSelectedImagesBtn:enabled').click();
  await says(page, '已将 3 张图片存入资产库');
  tell(`without a library on the disk, three pictures were downloaded as ${name} and added to the account’s library`);
}
