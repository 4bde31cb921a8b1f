// Sixty shots run overnight, while the connection breaks, the session ends and the user keeps working on the same page.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import sharp from 'sharp';
import type { Model } from '../../cloud/video/catalog.ts';
import {
  chooseModel,
  enterProject,
  holdCountdown,
  openPanel,
  orders,
  POST,
  PROJECT,
  press,
  says,
  textOf,
  uploadDocument,
} from '../batch-page.ts';
import { frontalPortrait, lacksFaceData } from '../face-data.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { type Kills, startKills } from '../kills/index.ts';

const MODEL = 'rozudovu-2-pro';
const BACKUP = 'yunjing-2-pro';
const COUNT = 60;
/**
 * 顾 is the start of 顾望舒, and 林 of 林抱朴, so a careless name search would attach the picture of the
 * wrong character. The first entry is kept for the ambiguous shots.
 */
const PEOPLE = ['沈青梧', '陆无声', '顾望舒', '顾', '林抱朴', '林'];
const AMBIGUOUS_NAME = '沈青梧';
/**
 * Shot numbers count from 1, as on the page.
 */
const AMBIGUOUS_SHOTS = [5, 33];
const DRAFT = ['a draft that is written', ' while shots come and go'];

/**
 * The other shots cycle through entries 1 to 5 and never reach entry 0: shot 7 gives 1 + 7 % 5 =
 * 3, which is 顾.
 */
const nameOf = (number: number) =>
  AMBIGUOUS_SHOTS.includes(number) ? AMBIGUOUS_NAME : PEOPLE[1 + (number % (PEOPLE.length - 1))]!;
/**
 * The brackets around the number make each text unique: 〔1〕 isn't part of 〔11〕. The final check
 * finds the tasks of a shot by searching for this text.
 */
const SHOTS = Array.from({ length: COUNT }, (_, index) => {
  const name = nameOf(index + 1);
  return name === AMBIGUOUS_NAME
    ? `主体：${name}=@\n正文：她推开第〔${index + 1}〕扇门。`
    : `${name}走进第〔${index + 1}〕间茶馆。`;
});

/** A different picture for each character, and two for one of them. */
async function addPeople(app: App): Promise<void> {
  const portrait = lacksFaceData ? join(import.meta.dirname, '../../cloud/media/lady.jpg') : frontalPortrait;
  // Seven pictures for six names: the first name comes again at the end and so has two. The hues
  // run from 0 to 300 degrees, below a full turn, so no two pictures get the same shift.
  for (const [index, name] of [...PEOPLE, AMBIGUOUS_NAME].entries()) {
    const file = await sharp(portrait)
      .resize(256)
      .modulate({ hue: 50 * index })
      .jpeg()
      .toBuffer();
    await addPicture(app, { id: `person${index}`, kind: 'character', name }, file);
  }
}

async function addPicture(app: App, asset: object, file: Buffer): Promise<void> {
  const dataUrl = `data:image/jpeg;base64,${file.toString('base64')}`;
  const { status, body } = await app.request('POST', '/api/library/assets', { ...asset, projectId: PROJECT.id, dataUrl });
  assert.equal(status, 200, JSON.stringify(body));
}

/**
 * Makes the page use the program's time, which jumps ahead while nothing happens. Otherwise each shot would be shown for two
 * real seconds.
 */
const showByProgramTime = (page: Frame) =>
  page.evaluate(() => {
    // This lasts only as long as the document, so it is set again each time the project is
    // entered.
    performance.now = () => Date.now();
  });

async function enter(app: App): Promise<Frame> {
  const page = await enterProject(app);
  await showByProgramTime(page);
  await openPanel(page);
  return page;
}

/** Chooses the picture for each shot whose character has two. The page must ask for it before anything is paid. */
async function choosePictures(page: Frame): Promise<void> {
  // Each start is refused with the number of shots still undecided, first "2 镜" and then "1 镜".
  // Settling a shot must remove its issue before the next start is tried.
  for (const [index, number] of AMBIGUOUS_SHOTS.entries()) {
    await press(page, '#batchStart');
    await says(page, '#batchModelUnbound', `${AMBIGUOUS_SHOTS.length - index} 镜`);
    await press(page, '#batchModelUnbound button');
    const shot = `#batchReviewDialog [data-shot="${number}"]`;
    await says(page, `${shot} .batch-issue`, `${AMBIGUOUS_NAME}：存在同名资产`);
    await press(page, `${shot} input[title="人物 · ${AMBIGUOUS_NAME}"]`);
    await says(page, `${shot} .batch-bound`, `${AMBIGUOUS_NAME}=@图1`);
    await page.waitForSelector(`${shot} .batch-issue`, { hidden: true });
    await press(page, '#batchReviewBack');
  }
}

async function deleteWaiting(page: Frame): Promise<void> {
  await press(page, '#batchMinimize');
  // The countdown is held while the card is selected, deleted and confirmed. Otherwise the waiting
  // shot could be submitted between two clicks, and nothing would be left to delete.
  const goOn = await holdCountdown(page);
  await says(page, '#batchShotNote', '秒后提交');
  await page.click('#taskList .status-queued .badge');
  await page.click('#clearSelectedTasksBtn');
  await (await page.waitForSelector('dialog[open] .btn.danger'))?.click();
  await page.waitForSelector('#taskList .status-queued', { hidden: true });
  await goOn();
  // Sets the clock of the page again after the hold is released, before the run goes on.
  await showByProgramTime(page);
  await press(page, '.batch-dock');
}

async function finish(kills: Kills, page: Frame, summary: string): Promise<void> {
  await kills
    .until(async () => (await textOf(page, '#batchSummary')).includes(summary))
    .catch(async cause => {
      // Puts the text at the foot of the dialog into the error, because a timeout alone wouldn't
      // tell where the run got stuck. The first error is kept as the cause.
      throw new Error(`The run doesn't end: ${await textOf(page, '#batchRunnerDialog > footer')}`, { cause });
    });
}

/** Every shot must have one video, made with only the picture of the shot's character. */
function check({ cloud }: App): void {
  const tasks = [...cloud.inside.tasks.tasks.values()];
  for (const [index, text] of SHOTS.entries()) {
    const ofShot = tasks.filter(({ prompt }) => prompt.includes(text));
    // The expected list has one row, so a shot that was lost gives none and a shot that was made
    // twice gives two. Both fail, as does the backup model, a failed task or an additional
    // picture.
    assert.deepEqual(
      ofShot.map(({ modelId, failure, references }) => [modelId, failure, references.map(({ name }) => name)]),
      [[MODEL, undefined, [nameOf(index + 1)]]],
      `shot ${index + 1}`,
    );
  }
  // Catches a task whose prompt contains none of the shot texts, which the loop above can't see.
  assert.equal(tasks.length, COUNT);
}

export default {
  title: 'Sixty shots become sixty videos overnight, although the connection breaks, the session ends and the page is in use',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    const { cloud } = app;
    const { keyboard } = app.page;
    const sent = () => orders(app).length;
    const reach = (count: number) => kills.until(() => sent() >= count);
    // Done before the page is entered. The single duration has to agree with the 5 that is chosen
    // below.
    cloud.inside.state.table<Model>('models').patch(MODEL, { durations: [5], eyeMaskEnabled: !lacksFaceData });
    await app.request('POST', '/api/library/projects', PROJECT);
    await addPeople(app);
    let page = await enter(app);
    await uploadDocument(app, page, '第一集.json', JSON.stringify(SHOTS));
    await says(page, '#batchNotice', `导入 ${COUNT} 个分镜`);

    await press(page, '#batchStart');
    // This first choice has to be refused at shot 1. The pictures are settled next, and the
    // working model is chosen only after that.
    await chooseModel(page, 'shiguang-story', '720p', 5);
    await says(page, '#batchNotice', '第 1 镜：');
    await choosePictures(page);
    await page.select('#batchFallback', `${BACKUP} 720p`);
    await press(page, '#batchStart');
    await chooseModel(page, MODEL, '720p', 5);
    tools.tell('a model that takes no pictures was refused; the user chose between pictures of the same name before paying');

    // Breaks the connection once 4 and then 10 orders are out. Two more orders after each break, 6
    // and 12 in all, show that the run goes on without a press on start.
    for (const count of [4, 10]) {
      await reach(count);
      app.unreachable = true;
      await says(page, '#batchNotice', '暂时连不上云端');
      app.unreachable = false;
      await reach(count + 2);
    }
    tools.tell('the connection broke twice, and the run continued automatically');

    // The word 茶馆 occurs in every shot text except the two ambiguous ones. A scene added in the
    // middle of the run must still not join the later shots, as the final check accepts the
    // character's picture alone.
    await addPicture(
      app,
      { id: 'tea', kind: 'scene', name: '茶馆' },
      readFileSync(join(import.meta.dirname, '../../cloud/media/inn.jpg')),
    );
    await page.evaluate(() => void window.dispatchEvent(new Event('library-changed')));

    // Wait until no shot is in the composer. Otherwise the typing would change the shot.
    await page.waitForFunction(
      () => !document.getElementById('batchShotNote') && document.getElementById('editor')?.focus() === undefined,
    );
    // The wait above has also placed the cursor: focus() returns undefined, so that half holds
    // once the editor exists, and it runs in the same step as the check for a waiting shot. Two
    // more orders after each part prove that the run and the draft don't block each other.
    for (const words of DRAFT) {
      await keyboard.type(words);
      await reach(sent() + 2);
    }
    tools.tell('a draft was written between the shots');

    await deleteWaiting(page);
    await reach(sent() + 2);
    tools.tell('the card of a waiting shot was deleted');

    cloud.arm('signed-out', { match: POST });
    await kills.until(async () => (await textOf(page, '#batchNotice')).includes('因登录失效而暂停'));
    await app.signIn('demo');
    // Entering again gives a new frame, so the old one is replaced for all later steps.
    page = await enter(app);
    // Both parts of the draft must have survived the shots, the deletion and the new sign-in.
    assert.equal(await textOf(page, '#editor'), DRAFT.join(''));
    await press(page, '#batchStart');
    // One card was deleted, so this pass can finish 59 of the 60. The next start submits the
    // remaining shot, and the summary then reaches 60.
    await finish(kills, page, `${COUNT - 1} 个完成`);
    await says(page, '#batchNotice', '镜未提交，原因见“查看分镜”');
    tools.tell('the session ended; the user signed in again and continued the batch by hand');

    await press(page, '#batchStart');
    await chooseModel(page, MODEL, '720p', 5);
    await finish(kills, page, `${COUNT} 个完成`);
    check(app);
    tools.tell(`${COUNT} shots, ${COUNT} videos, each paid once and none on the backup model`);
  },
} satisfies Journey;
