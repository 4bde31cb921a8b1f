// The cloud is too busy for single requests, or for five minutes, while the user pauses the batch or the program is killed.
import assert from 'node:assert/strict';
import { databases } from '../../app/rules/databases.ts';
import type { Armed } from '../../cloud/core/scenarios.ts';
import { createProjectWithAssets, orders, POST, press } from '../batch-page.ts';
import { BACKUP_MODEL, Runs } from '../batch-runs.ts';
import type { Journey } from '../journey.ts';
import { atRequest, atStoreWrite, startKills } from '../kills/index.ts';

/**
 * Both requests are refused in turn below: this one and the order itself, which POST matches.
 */
const REGISTRATION = { method: 'POST', path: '/api/library/workflow' };
const LOOKUP = '/api/user/video-submission';
const BUSY_MS = 300_000;

/**
 * prepare() chooses the trouble by the words "waits" and "closes" in these names, and any other
 * name gets an uncertain order. Renaming a moment can therefore change what is tested.
 */
const MOMENTS = {
  'the cloud closes the key of a refused order': atRequest('after', { method: 'POST', path: `${LOOKUP}/close` }),
  'a refused shot waits to be tried again': atStoreWrite('after', {
    database: databases.taskRecords,
    holds: ({ raw }) => raw.includes('本次尚未提交'),
  }),
  'an order that was answered with 503 is looked up': atRequest('before', { method: 'GET', path: LOOKUP }),
};

export default {
  title: 'A busy cloud costs no shot, and none is paid for twice, even after a pause or a kill',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    const { cloud } = app;
    await createProjectWithAssets(app);
    const runs = new Runs(kills);
    // chooseNext() is called three times before the kills, hence the + 3. With tools.times at 1
    // and three moments, this imports max(1, 3) + 3 = 6 shots.
    await runs.import(Math.max(tools.times, Object.keys(MOMENTS).length) + 3);

    await runs.chooseNext();
    cloud.arm('refuse', { match: REGISTRATION, status: 429 });
    await runs.start();
    await runs.finish();
    // Shot 1 is refused with 429 at its registration, shot 2 goes ahead, and shot 1 follows. The
    // pattern reads the single digit that stands between the brackets in each prompt.
    assert.deepEqual(
      orders(app).map(({ input }) => /〔(\d)〕/.exec(input.prompt)?.[1]),
      ['2', '1'],
    );
    tools.tell('a shot was refused once, and made after the next one');

    for (const match of [REGISTRATION, POST]) {
      await runs.chooseNext();
      // Without a limit on its uses, this refusal lasts until disarm(), however often the batch
      // tries again.
      const busy = cloud.arm('refuse', { match, status: 503, times: Number.POSITIVE_INFINITY });
      const end = kills.now() + BUSY_MS;
      await runs.start();
      // More than one use means that the batch has already repeated a refused request, so the
      // pause falls between attempts.
      await kills.until(() => busy.used > 1);
      await press(runs.page, '#batchPause');
      await runs.idle();
      await press(runs.page, '#batchStart');
      // The five minutes are counted from before the start, so the time spent in the pause is part
      // of them.
      await kills.until(() => kills.now() > end);
      busy.disarm();
      await runs.finish();
      runs.check(`${match.path} was refused`);
      tools.tell(`the cloud refused ${match.path} for five minutes, ${busy.used} times`);
    }
    // Being busy is no reason to change models: even after five minutes of refusals the shots were
    // made on the chosen one.
    assert(orders(app).every(({ model }) => model !== BACKUP_MODEL));

    // Shared by the callbacks below: prepare() sets it for each round, and whileDead() disarms it,
    // so that the restarted program meets a cloud that answers normally again.
    let trouble: Armed | undefined;
    await kills.run({
      moments: MOMENTS,
      async prepare({ moment }) {
        await runs.chooseNext();
        if (moment.includes('waits')) trouble = cloud.arm('refuse', { match: REGISTRATION, status: 502 });
        else if (moment.includes('closes')) trouble = cloud.arm('refuse', { match: POST, status: 500 });
        else trouble = cloud.arm('video.uncertain', { match: POST });
      },
      work: () => runs.start(),
      whileDead: () => trouble?.disarm(),
      resume: () => runs.comeBack(),
      async check({ moment }) {
        await runs.finish();
        runs.check(moment);
      },
    });
    const { paid } = await runs.checkBalance();
    tools.tell(`${paid} shots were paid for once each`);
  },
} satisfies Journey;
