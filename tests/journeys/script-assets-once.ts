// "一键生图" pays for each asset's picture once, although the user presses it again after every kill and reload.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { databases } from '../../app/rules/databases.ts';
import { CREATE } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { atRequest, atStoreWrite, type Kills, type StoreMatch, startKills } from '../kills/index.ts';
import { openAssets, press, showAssets, shows, storedDraft } from '../script-steps.ts';

const CAST = [
  ['character', '沈青梧'],
  ['scene', '临江客栈'],
  ['prop', '灯笼'],
] as const;

/**
 * Searches the whole serialized row, so a key counts however deep it lies in the draft. The kill
 * therefore comes before the first write of a draft in which an asset already has its key.
 */
const KEYS: StoreMatch = { database: databases.novelDrafts, holds: row => JSON.stringify(row).includes('"imageKey"') };
const RECORDS = { database: databases.assetLibrary, store: 'generated_results' };
const NEW: StoreMatch = { ...RECORDS, holds: record => record.pending && !record.accepted };

/**
 * The names are data as well as labels: the word "replaced" decides which work runs. Two moments
 * share the match NEW and differ only in that work. With skip: 1 the first order passes and the
 * second is hit.
 */
const MOMENTS = {
  'the keys are being stored': atStoreWrite('before', KEYS),
  'the keys are stored, the jobs are not': atStoreWrite('before', NEW),
  'the second order is on its way': atRequest('before', CREATE, { skip: 1 }),
  'a picture is being replaced: the new key is stored, the job is not': atStoreWrite('before', NEW),
};
const replaces = (moment: string) => moment.includes('replaced');

/** Presses the button, and agrees to whatever it asks. */
async function generate(page: Frame): Promise<void> {
  await press(page, '#studioGenerateImages');
  // Runs inside the page. A null or false result keeps the polling going, so the wait ends only
  // when a dialog asks or the button is enabled again. The dialog is looked for first, and one
  // that is just closing doesn't count.
  const outcome = () => {
    if (document.querySelector('#siteConfirmDialog[open]:not(.is-closing)')) return 'asks';
    return document.querySelector('#studioGenerateImages:enabled') && 'done';
  };
  if ((await (await page.waitForFunction(outcome, { polling: 30 })).jsonValue()) === 'done') return;
  await press(page, '#siteConfirmDialog button', '开始生图');
  await page.waitForSelector('#studioGenerateImages:enabled');
}

async function replaceFirst(page: Frame): Promise<void> {
  await press(page, '.studio-asset-open');
  await press(page, '#studioImageSettings footer button', '重新生成此版本');
  await press(page, '#siteConfirmDialog button', '开始生图');
}

const states = (page: Frame) => page.$$eval('.asset', cards => cards.map(card => card.getAttribute('data-image-state')));

/** Presses the button again for orders that never arrived. Then checks that each picture was paid for only once. */
async function finish({ app, until }: Kills, page: Frame, project: string): Promise<void> {
  // A failed picture counts as settled here, because the next press may order it again. The
  // stricter wait after the loop accepts only "done".
  const settled = async () => (await states(page)).every(state => state === 'done' || state === 'failed');
  for (let presses = 0; presses < 2; presses++) {
    await generate(page);
    await until(settled);
  }
  await until(async () => (await states(page)).every(state => state === 'done'));
  // With all pictures done, one more press must lead to this message and to no new job.
  await generate(page);
  await shows(page, '#studioStatus', '所选资产已有图片或正在生成');

  const { images, accounts } = app.cloud.inside;
  // The cloud keeps the jobs of earlier projects too, so those of this project are found by its
  // name in the prompt.
  const jobs = [...images.jobs.values()].filter(job => job.prompt.includes(`《${project}》`));
  const { projectAssets = [] } = await storedDraft(page, project);
  // A replaced picture was paid for as well. Three assets, one of them replaced, give four
  // pictures and must match four jobs.
  const pictures = projectAssets.flatMap(asset => (asset.previousImage ? [asset, asset.previousImage] : [asset]));
  assert.deepEqual(jobs.map(job => job.prompt).sort(), pictures.map(picture => picture.imagePrompt).sort(), project);
  // Charges are compared across all projects so far: a second charge for a job, or a job without
  // one, makes the two lists differ.
  const charges = [...accounts.entries.values()].filter(entry => entry.kind === 'consume');
  assert.deepEqual(charges.map(charge => charge.about).sort(), [...images.jobs.values()].map(job => job.jobId).sort());
}

export default {
  title: 'Pressed again after a kill or a reload, "一键生图" makes no second paid job for an asset',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    let project = 'reloaded';
    let page = await openAssets(app, { id: project }, CAST);

    // The cloud takes every order, but the page gets no reply.
    const unanswered = app.cloud.arm('drop-after', { match: CREATE, times: CAST.length });
    await generate(page);
    // All three orders must have reached the cloud before the reload, or the test would not cover
    // orders that were taken but never answered.
    await app.until(() => unanswered.used === CAST.length);
    await app.reload();
    await finish(kills, await showAssets(app, project), project);

    await kills.run({
      moments: MOMENTS,
      async prepare({ number, moment }) {
        // Each run gets its own project, so that its jobs can be told from those of the runs
        // before it. The later callbacks read the same two variables.
        project = `killed-${number}`;
        page = await openAssets(app, { id: project }, CAST);
        if (replaces(moment)) await finish(kills, page, project);
      },
      work: ({ moment }) => (replaces(moment) ? replaceFirst(page) : generate(page)),
      async resume() {
        page = await showAssets(app, project);
      },
      async check({ moment }) {
        await finish(kills, page, project);
        // The comparison is strict: a draft without projectAssets gives undefined, which equals
        // neither true nor false, and the check fails.
        const replaced = (await storedDraft(page, project)).projectAssets?.some(asset => asset.previousImage);
        assert.equal(replaced, replaces(moment));
      },
    });
    tools.tell(`${app.cloud.inside.images.jobs.size} pictures, each paid once`);
  },
} satisfies Journey;
