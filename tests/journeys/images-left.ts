// Orders pictures on four pages and leaves each page immediately. Every picture must still be saved in its project's folder.
import assert from 'node:assert/strict';
import type { StudioAsset } from '../../app/ui/script/core/types.ts';
import { act, openCanvas, saved, storedBoard } from '../canvas-page.ts';
import { ask, openChat } from '../chat-steps.ts';
import type { App } from '../harness.ts';
import { CREATE, cardsOf, compose, openImages, picturesIn, picturesMade } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { atRequest, startKills } from '../kills/index.ts';
import { openScript, press, storeDraft } from '../script-steps.ts';

const HOUR = 3_600_000;
/**
 * A character without any picture. The script page is to order one for her, and the stored draft
 * refers to her by this id.
 */
const LADY: StudioAsset = {
  id: 'lady',
  identityId: 'lady',
  versionName: '基础版',
  kind: 'character',
  name: '沈青梧',
  description: '',
  prompt: '客栈的掌柜',
  evidence: [],
  manual: true,
};

/** Waits until the cloud has taken the order, and delays the pictures until after the program is killed. */
async function delayPictures({ cloud, until }: App, count: number): Promise<void> {
  const { images } = cloud.inside;
  // The count covers all jobs so far, not just the new one, so successive calls pass 1, 2 and 3.
  await until(() => images.jobs.size === count);
  // Only jobs due within half an hour are moved. One due in a minute becomes due in 61 minutes,
  // and the next call leaves it alone because 61 is more than 30. Without this condition the first
  // job would be moved again by each call.
  for (const job of images.jobs.values())
    if (job.endsAt[0]! < cloud.clock.now() + HOUR / 2) images.keep({ ...job, endsAt: job.endsAt.map(time => time + HOUR) });
}

export default {
  title: 'Pictures ordered on four pages are saved in their project although the pages were left, and each is paid for once',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo', cloud: { pace: 'staged' } });
    const { app } = kills;
    const { body } = await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    // The pictures of all four pages must end up in this one folder. The second project below
    // serves only as a place to go to.
    const folder: string = body.project.localFolder;
    await app.request('POST', '/api/library/projects', { id: 'ferry', name: '夜渡青峡' });
    const cast = { assetRefs: [{ assetId: LADY.id, evidence: [], manual: true }] };
    await storeDraft(app, 'inn', [{ script: '夜。', inputKind: 'script', ...cast }], { projectAssets: [LADY] });
    // Declared out here because the board is opened again after the restart.
    let board = '';

    // Three orders are let through, and the program is killed after the fourth, which comes from
    // the script page. That is why no call to delayPictures follows the last click.
    await kills.run({
      moments: { 'the fourth picture was ordered': atRequest('after', CREATE, { skip: 3 }) },
      async work() {
        const images = await openImages(app, 'inn');
        await compose(images, '雨夜长街', 1);
        await images.click('#generateImageBtn');
        await delayPictures(app, 1);
        await openImages(app, 'ferry');

        const canvas = await openCanvas(app, 'inn');
        await act(canvas, 'new');
        await saved(canvas);
        await act(canvas, 'image', '#toolBar');
        await canvas.focus('#nodePrompt');
        await app.page.keyboard.sendCharacter('千盏河灯');
        await act(canvas, 'generate-image');
        await delayPictures(app, 2);
        // The id must be read while the board is open. The next two steps switch to a new board,
        // so the picture arrives for one that is no longer shown.
        board = (await storedBoard(canvas)).id;
        await act(canvas, 'boards');
        await act(canvas, 'new');

        const chat = await openChat(app, 'inn');
        await ask(chat, '画一张千灯夜的江面');
        await press(chat, '.reply button', '生成图片');
        await press(chat, '.editor button', '确认生成 1 张');
        await delayPictures(app, 3);

        const script = await openScript(app, 'inn');
        await press(script, '.side button', '全部资产');
        await press(script, '#studioGenerateImages');
        await press(script, '#siteConfirmDialog button', '开始生图');
      },
      // An empty folder proves that nothing was saved before the kill, so all four pictures must
      // be fetched by the next start. Two hours are more than the delay of one hour, so by then
      // the cloud has finished them.
      whileDead() {
        assert.deepEqual(picturesIn(folder), []);
        app.cloud.clock.advance(2 * HOUR);
      },
      async check() {
        await kills.until(() => picturesIn(folder).length === 4);
      },
    });
    const { images: cloudImages, accounts } = app.cloud.inside;
    const jobs = [...cloudImages.jobs.values()].map(({ jobId }) => jobId).sort();
    // A charge names its job in "about". Equal sorted lists mean that each job has exactly one
    // charge: a second charge or a missing one would change the list.
    const charged = [...accounts.entries.values()].filter(entry => entry.kind === 'consume' && jobs.includes(entry.about ?? ''));
    assert.deepEqual(charged.map(({ about }) => about).sort(), jobs);
    const made = await picturesMade(app);
    assert.deepEqual(picturesIn(folder), made);
    tools.tell(`after the next start, on another page, the folder held ${made.length} pictures, each paid once`);

    await app.quit();
    app.cloud.clock.advance(48 * HOUR);
    // Armed before the program starts, so it applies from the first request of the new run.
    app.cloud.arm('image.forget', { times: 1000 });
    await app.start();
    const images = await openImages(app, 'inn');
    await images.waitForSelector('.work .work-on-disk');
    // The gallery of this page holds only its own order. The pictures from the canvas, the chat
    // and the script belong to those pages.
    assert.deepEqual(
      (await cardsOf(images)).map(({ state }) => state),
      ['ready'],
    );
    const canvas = await openCanvas(app, 'inn', board);
    // The natural width is 0 until the image has been loaded and decoded, so a broken image does
    // not pass.
    await canvas.waitForFunction(() => document.querySelector<HTMLImageElement>('.node > img')?.naturalWidth);
    await (await openChat(app, 'inn')).waitForSelector('.made img');
    const script = await openScript(app, 'inn');
    await press(script, '.side button', '全部资产');
    await script.waitForSelector('.asset img');
    assert.deepEqual(picturesIn(folder), made);
    // Four orders in all: neither the restarts nor opening the pages again ordered anything.
    assert.equal(app.cloud.log.find(CREATE).length, 4);
    tools.tell('two days later every page showed its picture');
  },
} satisfies Journey;
