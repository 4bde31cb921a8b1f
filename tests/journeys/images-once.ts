// A click on "开始生成图片" makes at most one job and one charge, even if the program is killed at one of the moments below. The
// pictures that the cloud makes reach the user.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { databases } from '../../app/rules/databases.ts';
import type { Armed } from '../../cloud/core/scenarios.ts';
import type { App } from '../harness.ts';
import { CREATE, cardsOf, compose, openImages, picturesIn, picturesMade } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { atDisk, atRequest, atStoreWrite, type StoreMatch, startKills } from '../kills/index.ts';

const START_CREDITS = 500;
/**
 * The pattern ends after the job's id, so it does not match the request for a picture, whose path
 * continues with /images/.
 */
const QUERY = { method: 'GET', path: /^\/api\/image-generation\/jobs\/[^/]+$/ };
const PICTURE = { method: 'GET', path: /^\/api\/image-generation\/jobs\/[^/]+\/images\/\d$/ };
const RECORDS = { database: databases.assetLibrary, store: 'generated_results' };
/**
 * A record that was stored for an order before the cloud has accepted it.
 */
const NEW: StoreMatch = { ...RECORDS, holds: record => record.pending && !record.accepted };
/**
 * The picture has been fetched and is in the record, but its file is not yet marked as saved.
 */
const FINISHED: StoreMatch = { ...RECORDS, holds: record => !record.pending && record.dataUrl && !record.localSaved };

/**
 * The moments follow an order from the first stored record to the finished file. A list stands for
 * several kills, one after the other. The names are more than labels: the word "lost" in a name
 * makes prepare drop the answer to the order, so renaming that moment changes the test.
 */
const MOMENTS = {
  'the records are being stored': atStoreWrite('before', NEW),
  'the records are stored, nothing is sent': atStoreWrite('after', NEW),
  'the order was sent, but has not arrived': atRequest('before', CREATE),
  'the cloud has taken the order': atRequest('after', CREATE),
  'half of the answer has arrived': atRequest('during', CREATE),
  'the cloud has taken the order; killed again while asking for its state': [
    atRequest('after', CREATE),
    atRequest('after', QUERY),
  ],
  'the answer was lost, and the job is queried': atRequest('after', QUERY),
  'the finished picture is being stored': atStoreWrite('before', FINISHED),
  'half of the picture has been fetched': atRequest('during', PICTURE),
  'the file has its name': atDisk('after', 'rename', /图片\/[^.]+\.png$/),
};

/** The record ids of all pictures in the cloud's jobs. */
const madeBy = (app: App) =>
  [...app.cloud.inside.images.jobs.values()].flatMap(job => job.endsAt.map((_, index) => `${job.jobId}-${index}`));

export default {
  title: 'An image job is made and paid at most once, and its pictures arrive, although the program is killed after the click',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    const { body } = await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    const folder: string = body.project.localFolder;
    let page = await openImages(app, 'inn');
    let lost: Armed | undefined;

    await kills.run({
      moments: MOMENTS,
      async prepare({ number, moment, turn }) {
        // The number makes every prompt unique, which the check for orders sent twice depends on.
        // Jobs of one and two pictures alternate: number 3 in turn 0 asks for two, in turn 1 for
        // one.
        await compose(page, `第 ${number} 夜的长街`, 1 + ((number + turn) % 2));
        lost = moment.includes('lost') ? app.cloud.arm('drop-after', { match: CREATE }) : undefined;
      },
      work: () => page.click('#generateImageBtn'),
      // The lost answer belongs to this moment alone. Disarming it before the next start keeps it
      // away from later orders.
      whileDead: () => lost?.disarm(),
      async resume() {
        // The old frame is gone with the killed program, so the variable must point to the new one
        // before check uses it.
        page = await openImages(app, 'inn');
      },
      async check({ moment }) {
        // Wait for all cards, because a long gallery draws its first hundred before the others.
        await kills.until(async () => {
          const cards = new Set((await cardsOf(page)).map(({ id }) => id));
          return madeBy(app).every(id => cards.has(id));
        });
        // Nothing may be in progress any more. While a card is pending or the notice is visible,
        // the gallery and the folder can still change.
        await kills.until(() => page.evaluate(() => !document.querySelector('.work.pending, #imageExpiryNotice:not([hidden])')));
        await check(app, page, folder, moment);
      },
    });
    tools.tell(await check(app, page, folder, 'at the end'));
  },
} satisfies Journey;

/**
 * Compares everything ordered since the start, not just the last click. Damage to an earlier
 * picture is therefore also noticed at a later moment.
 */
async function check(app: App, page: Frame, folder: string, when: string): Promise<string> {
  const { images, accounts } = app.cloud.inside;
  const jobs = [...images.jobs.values()];
  const sent = app.cloud.log.find(CREATE).map(entry => entry.body as { jobId: string; prompt: string });
  const charges = [...accounts.entries.values()].filter(entry => entry.kind === 'consume');
  // Every click has a prompt of its own.
  assert.equal(new Set(sent.map(({ prompt }) => prompt)).size, sent.length, `${when}: a click was sent twice`);
  // The sorted lists are equal only if every job has exactly one charge.
  assert.deepEqual(charges.map(({ about }) => about).sort(), jobs.map(({ jobId }) => jobId).sort(), when);

  const cards = await cardsOf(page);
  const made = madeBy(app);
  // Orders that never reached the cloud remain as failed cards. They are left out here and only
  // counted in the summary.
  const shown = cards.filter(({ state }) => state === 'ready').map(({ id }) => id);
  assert.deepEqual(shown.sort(), made.sort(), `${when}: the gallery is not what the cloud has made`);
  assert.deepEqual(picturesIn(folder), await picturesMade(app), `${when}: the folder is not what the cloud has made`);
  const { body } = await app.request('GET', '/api/credits');
  // A picture costs 0.1. The sum is done in tenths to avoid rounding errors: after 3 pictures it
  // is (5000 − 3) / 10 = 499.7.
  assert.equal(body.credits, Math.round(START_CREDITS * 10 - made.length) / 10, when);
  return `${sent.length} jobs sent, ${charges.length} paid, ${made.length} pictures in gallery and folder; ${cards.length - made.length} never sent and shown as failed`;
}
