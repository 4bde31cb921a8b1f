// Kills the program at several moments of a batch. Each shot must be paid for once, and the batch may only continue on request.
import assert from 'node:assert/strict';
import { databases } from '../../app/rules/databases.ts';
import type { Armed } from '../../cloud/core/scenarios.ts';
import { createProjectWithAssets, POST, storedBatch } from '../batch-page.ts';
import { BACKUP_MODEL, Runs } from '../batch-runs.ts';
import type { Journey } from '../journey.ts';
import { atRequest, atStoreWrite, startKills } from '../kills/index.ts';

/**
 * Builds a table of kill moments from store writes and cloud requests and hands it to the kill
 * runner, with callbacks that set up a round, start the batch and judge the result. The callbacks
 * share two variables: `prepare` sets the armed trouble, which `whileDead` disarms, and the stored
 * record, which `resume` may put back. The balance is checked once at the end, over all runs
 * together.
 */
const database = databases.taskRecords;

const MOMENTS = {
  'a shot waits in the composer': atStoreWrite('after', { database, holds: ({ raw }) => raw.includes('"status":"queued"') }),
  'the order was sent, but has not arrived': atRequest('before', POST),
  'the cloud has taken the order': atRequest('after', POST),
  'the cloud has taken the order for the backup model': atRequest('after', {
    ...POST,
    holds: (_request, body) => body.includes(BACKUP_MODEL),
  }),
};

export default {
  title: 'After a kill, a batch pays for each shot once and continues only when the user says so',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    await createProjectWithAssets(app);
    const runs = new Runs(kills);
    // Imports at least as many as there are moments: with `times` at 2, the four moments still
    // give 4.
    await runs.import(Math.max(tools.times, Object.keys(MOMENTS).length));

    let trouble: Armed | undefined;
    let recordAtStart = '';
    await kills.run({
      moments: MOMENTS,
      async prepare({ number, moment, turn }) {
        await runs.chooseNext();
        // An order reaches the backup model only after a failure, so that moment needs
        // `video.fail`. Elsewhere the choice rotates: a sum of 3 gives no trouble, 4 gives
        // `video.uncertain`, 5 gives `video.fail`.
        const scenario = moment.includes('backup')
          ? 'video.fail'
          : ([undefined, 'video.uncertain', 'video.fail'] as const)[(number + turn) % 3];
        trouble = scenario && app.cloud.arm(scenario, { match: POST, atOnce: true });
        recordAtStart = JSON.stringify(await storedBatch(runs.page));
      },
      work: () => runs.start(),
      whileDead: () => trouble?.disarm(),
      // In every other round the batch's record is from before the run, as if a slow disk had not stored any later version.
      resume: ({ number, turn }) => runs.comeBack((number + turn) % 2 ? undefined : recordAtStart),
      async check({ moment }) {
        await runs.finish();
        runs.check(moment);
      },
    });
    // At least one round must have met an outdated record, or the rounds with `recordAtStart`
    // would prove nothing. Setting `MOMENT` waives this.
    assert(runs.forgotten > 0 || process.env['MOMENT']);
    tools.tell(`${runs.forgotten} shots had been ordered although the batch's record did not show it`);
    const { paid, backups } = await runs.checkBalance();
    tools.tell(`${paid} shots were paid for once each, ${backups} of them on the backup model`);
  },
} satisfies Journey;
