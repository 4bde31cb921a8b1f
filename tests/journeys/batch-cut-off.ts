/*
 * Breaks off a running batch in three ways, at two different moments, and checks after each that
 * the shots are still paid for correctly. Each round holds the cloud's answer to an order, starts
 * the batch, begins the interruption and then releases the answer, so that it arrives around the
 * break. The rounds share one app and one imported batch, and each takes the next shot.
 */
import { createProjectWithAssets, orders, POST } from '../batch-page.ts';
import { Runs } from '../batch-runs.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { startKills } from '../kills/index.ts';

/** What ends or cuts off a running batch while the program keeps running. */
const INTERRUPTIONS: Record<string, (app: App, runs: Runs) => Promise<unknown>> = {
  reloaded: app => app.reload(),
  // The reload comes after the connection is restored, since the page itself couldn't load without
  // it.
  async 'cut off'(app, runs) {
    app.unreachable = true;
    await runs.idle();
    app.unreachable = false;
    await app.reload();
  },
  async 'signed out'(app, runs) {
    await app.signOut();
    await runs.idle();
    await app.signIn('demo');
  },
};

export default {
  title: 'After a reload, a lost connection or a sign-out, a batch waits for the user, and each shot is paid once',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    const interruptions = Object.entries(INTERRUPTIONS);
    const rounds = Math.max(interruptions.length, tools.times);
    await createProjectWithAssets(app);
    const runs = new Runs(kills);
    await runs.import(rounds);
    for (let round = 0; round < rounds; round++) {
      const [name, interrupt] = interruptions[round % interruptions.length]!;
      await runs.chooseNext();
      const sent = orders(app).length;
      const held = app.cloud.arm('hold', { match: POST });
      await runs.start();
      // With three interruptions, six rounds cover each one at both moments: round 0 reloads
      // during an order, round 3 while a shot is shown.
      const isAtOrder = round % 2 === 0;
      await kills.until(async () =>
        isAtOrder ? orders(app).length > sent : (await runs.page.$('#batchShotNote')) || orders(app).length > sent,
      );
      // Not awaited yet, because the held answer has to be released while the interruption is
      // under way.
      const upsetting = interrupt(app, runs);
      await app.cloud.log.quiet(Math.random() * 100, POST);
      held.disarm();
      held.release();
      await upsetting;
      await runs.comeBack();
      await runs.finish();
      runs.check(`${name} ${isAtOrder ? 'during an order' : 'while a shot was shown'}`);
    }
    const { paid, backups } = await runs.checkBalance();
    tools.tell(`${rounds} reloads, lost connections and sign-outs`);
    tools.tell(`${paid} shots paid once each, ${backups} of them on the backup model`);
  },
} satisfies Journey;
