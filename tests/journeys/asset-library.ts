// Adds a folder of pictures to a project, renames one, uses them in a prompt by their names, and removes one. Along the way it
// checks the files on the disk, and that another project gets none of the pictures.
import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { dropFiles } from '../drop-files.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { pressNamed } from '../works-steps.ts';

const samples = join(import.meta.dirname, '../../cloud/media');

/**
 * Three pictures, one of them in a subfolder, and a text file: hence the message expected later,
 * with three added and one ignored. The ending "-正面" is there because the asset's name must come
 * out without it.
 */
function material(home: string): string {
  const folder = join(home, '素材');
  mkdirSync(join(folder, '场景'), { recursive: true });
  copyFileSync(join(samples, 'hat.jpg'), join(folder, '斗笠客-正面.jpg'));
  copyFileSync(join(samples, 'lamp.jpg'), join(folder, '红灯笼.jpg'));
  copyFileSync(join(samples, 'inn.jpg'), join(folder, '场景/江上客栈.jpg'));
  writeFileSync(join(folder, '说明.txt'), '不是图片');
  return folder;
}

interface Order {
  input: { media: { name: string; url: string }[] };
}

/**
 * Sorted, because the order on the screen does not matter to the comparisons. The expected lists
 * are sorted in the same way.
 */
const names = (page: Frame) => page.$$eval('.asset b', all => all.map(({ textContent }) => textContent).sort());
/**
 * Compares only the beginning, so the page may add more after the expected words.
 */
const message = (page: Frame, text: string) =>
  page.waitForFunction(start => document.querySelector('#assetMessage')?.textContent?.startsWith(start), {}, text);

/** Makes the page read the next dropped folder only when it gets the event `read-folders`, as if the disk were slow. */
const readFoldersOnCall = (page: Frame) =>
  page.evaluate(() => {
    const items = DataTransferItem.prototype as DataTransferItem & { getAsFileSystemHandle(): Promise<unknown> };
    const read = items.getAsFileSystemHandle;
    // The original is called at once, because a dropped item can be read only during its drop
    // event; only the result is held back. The original method is then restored, so one call is
    // delayed and later drops behave normally.
    items.getAsFileSystemHandle = function () {
      const handle = read.call(this);
      items.getAsFileSystemHandle = read;
      return new Promise(done => addEventListener('read-folders', () => done(handle), { once: true }));
    };
  });

/** Every asset that the library lists, with the content of its file on the disk. */
async function listed(app: App): Promise<{ id: string; name: string; projectId: string; file: Buffer }[]> {
  // The program's list gives ids and names, and the catalog on the disk gives the path for each
  // id. An asset that is listed but missing from the catalog or the disk makes this throw.
  const { body } = await app.request('GET', '/api/library/assets?offset=0');
  const account = join(app.library, readdirSync(app.library)[0] ?? '');
  const catalog = JSON.parse(readFileSync(join(account, '素材索引.json'), 'utf8'));
  return body.assets.map((asset: { id: string; name: string; projectId: string }) => ({
    ...asset,
    file: readFileSync(join(account, catalog.assets[asset.id].relative)),
  }));
}

export default {
  title: "A project's pictures are added, renamed, used in a prompt by their names, and removed, on the screen and on the disk",
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    // Input goes to the whole window, while `page` is the frame inside it and is assigned again at
    // each `open`.
    const { keyboard, mouse } = app.page;
    for (const [id, name] of Object.entries({ 'tea-house': '临江客栈', snow: '雪山' }))
      await app.request('POST', '/api/library/projects', { id, name });
    const folder = material(app.home);

    let page = await app.open('/?project=tea-house#assets');
    await page.waitForSelector('#assetGrid > .blank');
    await dropFiles(app.page, page, '#assetGrid', [folder]);
    await message(page, '资产上传完成：成功 3 个，失败 0 个；已忽略 1 个');
    assert.deepEqual(await names(page), ['斗笠客', '江上客栈', '红灯笼'].sort());
    tell(`dropped a folder: ${(await names(page)).join('、')}`);

    // The order matters: the delay is installed, the folder dropped, the project changed, and only
    // then is the reading allowed to finish. Otherwise the pictures could be added before the
    // change.
    await readFoldersOnCall(page);
    await dropFiles(app.page, page, '#assetGrid', [folder]);
    page = await app.open('/?project=snow#assets');
    await page.waitForSelector('#assetGrid > .blank');
    await page.evaluate(() => dispatchEvent(new Event('read-folders')));
    await message(page, '账号或项目已切换');
    assert.deepEqual(await names(page), []);
    page = await app.open('/?project=tea-house#assets');
    // The second drop must not have reached the first project either, which still has its three
    // pictures.
    await page.waitForFunction(() => document.querySelectorAll('.asset').length === 3);
    tell('a folder that was still being read when the project changed was added to neither project');

    // The lamp is first given the hat's name, which must become "斗笠客_2", and then a free name,
    // which the prompt uses later.
    await (await page.waitForSelector('[aria-label="修改名称 红灯笼"]'))?.click();
    await keyboard.type('斗笠客');
    await keyboard.press('Enter');
    await page.waitForFunction(() => document.querySelector('#assetGrid')?.textContent?.includes('斗笠客_2'));
    await (await page.waitForSelector('[aria-label="修改名称 斗笠客_2"]'))?.click();
    await keyboard.type('宫灯');
    await keyboard.press('Enter');
    // The screen may show the new name before it is saved, so this waits for the program's own
    // list.
    await app.until(async () => (await listed(app)).some(({ name }) => name === '宫灯'));
    const [hat, lamp] = ['hat.jpg', 'lamp.jpg'].map(name => readFileSync(join(samples, name)));
    const saved = await listed(app);
    assert(saved.every(({ projectId }) => projectId === 'tea-house'));
    // Comparing the bytes under each name shows that the renames did not mix up the two files.
    assert.deepEqual(
      ['斗笠客', '宫灯'].map(name => saved.find(asset => asset.name === name)?.file),
      [hat, lamp],
    );
    tell('a name that was already taken got a number; the files on the disk are unchanged');

    page = await app.open('/?project=snow#generate');
    // Typing waits until the editor has finished restoring the project's text, so that the
    // restoration cannot interfere with what is typed.
    const writes = async (text: string) => {
      await page.waitForFunction(
        () => !(window as unknown as { state: { projectEditorRestoring?: boolean } }).state.projectEditorRestoring,
      );
      await page.click('#editor');
      await keyboard.type(text);
    };
    // The same sentence is typed in the project without pictures, where it must produce no
    // references.
    await writes('斗笠客提着宫灯走进客栈');
    page = await app.open('/?project=tea-house#generate');
    await writes('斗笠客提着宫灯走进客栈');
    await page.waitForFunction(() => document.querySelectorAll('#imageList .reference.ok').length === 2);
    await page.waitForSelector('.model-trigger:enabled');
    await page.click('.model-trigger');
    await (await page.waitForSelector('.model-picker:popover-open .models button:enabled'))?.click();
    await page.waitForSelector('#generateBtn:enabled');
    await page.click('#generateBtn');
    const orders = () => app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' });
    await app.until(() => orders().length === 1);
    const { media } = (orders()[0] as { body: Order }).body.input;
    // The prompt also contains "客栈", but that is only a part of the name "江上客栈", so the third
    // picture must not be sent.
    assert.deepEqual(media.map(({ name }) => name).sort(), ['宫灯', '斗笠客'].sort());
    assert(media.every(({ url }) => url.includes('/api/uploaded-image/')));
    page = await app.open('/?project=snow#generate');
    assert.equal(await page.$('#imageList .reference'), null);
    tell(`the pictures named in the prompt were sent: ${media.map(({ name }) => name).join('、')}; none in the other project`);

    // Waiting for the empty project first ensures that the cards measured afterwards have been
    // drawn anew.
    page = await app.open('/?project=snow#assets');
    await page.waitForSelector('#assetGrid > .blank');
    page = await app.open('/?project=tea-house#assets');
    // The comma in the selector ends the name, so a name that merely begins alike does not match.
    // The point is in the middle of the card's width and a third of the way down.
    const place = async (name: string) => {
      const box = await (await page.waitForSelector(`.asset[aria-label^="${name}，"]`))?.boundingBox();
      assert(box);
      return [box.x + box.width / 2, box.y + box.height / 3] as const;
    };
    await page.waitForFunction(() => document.querySelectorAll('.asset b').length === 3);
    const chosen = () => page.$$eval('.asset[data-selected]', all => all.length);
    const order = await page.$$eval('.asset b', all => all.map(({ textContent }) => String(textContent)));
    await mouse.move(...(await place(order[0] ?? '')));
    await mouse.down();
    // The steps produce several mouse movements, as a hand would, instead of one jump from the
    // first card to the third.
    await mouse.move(...(await place(order[2] ?? '')), { steps: 4 });
    await mouse.up();
    assert.equal(await chosen(), 3);
    await mouse.click(...(await place('江上客栈')));
    assert.equal(await chosen(), 1);
    await keyboard.press('Space');
    assert.equal(await chosen(), 0);
    // The first press took the picture out of the selection; this one puts it back, so that
    // exactly one is removed below.
    await keyboard.press('Space');

    // Waits for the button to be usable again, so the next step does not begin while the dialog is
    // still being dealt with.
    const answer = async (button: 'cancel' | 'accept') => {
      await page.click('#deleteAssetsBtn');
      await (await page.waitForSelector(`#siteConfirmDialog[open] [data-answer="${button}"]`))?.click();
      await page.waitForSelector('#deleteAssetsBtn:enabled');
    };
    await answer('cancel');
    assert.equal((await names(page)).length, 3);
    await answer('accept');
    await message(page, '已从资产库移除 1 份素材；原文件保留');
    const left = ['宫灯', '斗笠客'].sort();
    assert.deepEqual(await names(page), left);
    const pictures = join(app.library, readdirSync(app.library)[0] ?? '', '临江客栈/图片');
    // Removal takes the picture out of the library's list, but its file stays in the project's
    // folder.
    assert(readdirSync(pictures).some(name => name.startsWith('江上客栈')));
    tell('pictures were selected with a frame, a click and the space bar; removing one asked first and kept its file');

    await app.quit();
    await app.start();
    page = await app.open('/?project=tea-house#assets');
    await page.waitForFunction(() => document.querySelectorAll('.asset img[src^="blob:"]').length === 2);
    assert.deepEqual(await names(page), left);
    // Counts the requests for picture contents that this page has made since it was loaded. Zero,
    // with both pictures visible, means that they came from what the browser had kept.
    const read = () => performance.getEntriesByType('resource').filter(({ name }) => name.includes('/content?')).length;
    assert.equal(await page.evaluate(read), 0);
    tell('after a restart the same two pictures are shown, and their files did not have to be read again');

    // Saving fails as if the connection were broken, while reading still works. The replacement is
    // lost with the reload below, so the retry can then succeed.
    await page.evaluate(() => {
      const { fetch } = window;
      window.fetch = (address, options) =>
        options?.method === 'POST' ? Promise.reject(new TypeError('Failed to fetch')) : fetch(address, options);
    });
    await dropFiles(app.page, page, '#assetGrid', [join(folder, '场景/江上客栈.jpg')]);
    await message(page, '资产上传完成：成功 0 个，失败 1 个');
    await app.reload();
    page = await app.open('/?project=tea-house#assets');
    await pressNamed(page, '.asset', '重试保存');
    await page.waitForFunction(
      () => document.querySelectorAll('.asset').length === 3 && !document.querySelector('.asset .retry'),
    );
    // The new picture gets the plain name, although the file of the removed one is still on the
    // disk.
    assert.deepEqual((await listed(app)).find(({ name }) => name === '江上客栈')?.file, readFileSync(join(samples, 'inn.jpg')));
    tell('a picture that could not be saved was still shown after a reload, and its retry button saved it');
  },
} satisfies Journey;
