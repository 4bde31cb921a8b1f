// Kills the program and breaks the connection during paid script requests. Each piece of an adaptation, an extraction, a
// split and a round of descriptions must still be paid once and end up in the draft. The user sends a request again if it
// never arrived.
import assert from 'node:assert/strict';
import { randomInt } from 'node:crypto';
import type { Frame } from 'puppeteer-core';
import { databases } from '../../app/rules/databases.ts';
import type { NovelScriptDraft, StudioBatch, StudioEpisode, StudioRequest } from '../../app/ui/script/core/types.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { atRequest, atStoreWrite, type Kills, type Moment, type StoreMatch, startKills } from '../kills/index.ts';
import { handSplit, NOVEL, openScript, press, storeDraft, storedDraft } from '../script-steps.ts';

const PAID = { method: 'POST', path: /\/script-assets\/(storyboard|extract)$/ };
/** Only paid requests have this header; the same path also serves the model lists. */
const PROGRESS_HEADER = 'x-script-progress';
const SENT = { ...PAID, holds: (request: Request) => request.headers.has(PROGRESS_HEADER) };
const REREAD = { method: 'GET', path: /\/script-assets\/requests\// };
const RESUBMIT = '沿用原编号提交';

const STORY = NOVEL.split('\n').filter(line => !line.startsWith('第'));
const night = (number: number) => STORY.map(line => `第${number}夜，${line}\n`).join('');
/** Long enough for two requests, and without repetitions. */
const SCRIPT = Array.from({ length: 7 }, (_, index) => night(index + 1)).join('');

interface Work {
  episode: Partial<StudioEpisode>;
  pieces: number;
  /** Goes to the button that starts the work. */
  approach(page: Frame): Promise<void>;
  button: string;
  /** The texts whose answers are in the episode. Undefined until the work is complete. */
  finished(episode: StudioEpisode): string[] | undefined;
}

const piecesOf = (batch: StudioBatch | undefined) =>
  batch?.complete ? batch.jobs.flatMap(job => (job.result ? [job.text] : [])) : undefined;

const ADAPTATION: Work = {
  episode: { script: night(1), inputKind: 'novel', episodeConfirmed: true, episodeRangeConfirmed: true },
  pieces: 1,
  approach: page => press(page, '#studioScript'),
  button: '#adaptationRun',
  finished: ({ adaptation, script }) =>
    adaptation?.applied && adaptation.result?.script === script ? [adaptation.source] : undefined,
};
const EXTRACTION: Work = {
  episode: { script: SCRIPT, inputKind: 'script' },
  pieces: 2,
  approach: page => press(page, '.side button', '人物'),
  button: '#studioRun',
  finished: episode => piecesOf(episode.assetBatch),
};
const SPLIT: Work = {
  episode: { script: SCRIPT, inputKind: 'script' },
  pieces: 2,
  async approach(page) {
    await press(page, '.episode');
    await press(page, '#studioAiMode');
  },
  button: ':is(#studioRun, #studioSourceAiRun)',
  finished({ shots = [], shotBatch }) {
    const covered = shots.map(shot => shot.text.replace(/\s/g, '')).join('') === SCRIPT.replace(/\s/g, '');
    return covered ? piecesOf(shotBatch) : undefined;
  },
};
const DESCRIPTIONS: Work = {
  episode: handSplit(STORY.slice(0, 5).map(line => `${line}\n`)),
  pieces: 5,
  approach: page => press(page, '.episode'),
  button: '#studioDescribe',
  finished: ({ shots = [] }) => (shots.every(shot => shot.generatedInstructions) ? shots.map(shot => shot.text) : undefined),
};
/** These works store and send their requests in the same way, so each round runs only one of them. */
const SIMILAR_WORKS = [ADAPTATION, EXTRACTION, SPLIT];

const NEW_REQUEST: StoreMatch = { database: databases.novelDrafts, holds: row => JSON.stringify(row).includes('"request":') };
const NEW_ANSWER: StoreMatch = {
  database: databases.novelDrafts,
  holds: row => /"result":/.test(JSON.stringify(row)) && !JSON.stringify(row).includes('"request":'),
};

const MOMENTS: Record<string, Moment | Moment[]> = {
  'the request is being stored': atStoreWrite('before', NEW_REQUEST),
  'the request is on its way': atRequest('before', SENT),
  'the answer is being stored': atStoreWrite('before', NEW_ANSWER),
  'the answer has begun': atRequest('during', SENT),
  'the cloud has taken it': atRequest('after', SENT),
  'the cloud has taken it, and then sent the answer again': [atRequest('after', SENT), atRequest('after', REREAD)],
  'the cloud has taken one of several descriptions': atRequest('after', SENT),
};
const CUTS = ['drop-after', 'cut-body', 'drop-before'] as const;

/** One of the works, done in its own project. */
interface Round {
  project: string;
  work: Work;
  page: Frame;
}

async function prepare(app: App, project: string, work: Work): Promise<Round> {
  await storeDraft(app, project, [work.episode]);
  const page = await openScript(app, project, project);
  await work.approach(page);
  return { project, work, page };
}

const postsOf = (app: App, project: string) =>
  app.cloud.log
    .find(PAID)
    .map(entry => ({ ...(entry.body as StudioRequest), created: entry.created }))
    .filter(body => body.projectId === project && body.requestId);

const pendingIds = (draft: NovelScriptDraft) =>
  [...JSON.stringify(draft).matchAll(/"request":\{.*?"requestId":"([^"]+)"/g)].map(found => found[1]);

const isMissing = (page: Frame) => page.evaluate(() => /暂未查到原(改编)?请求/.test(document.body.textContent));

/** Handles a request that never arrived: stops waiting, and sends the request again with its old id. */
async function resubmit({ app, until }: Kills, { page, project, work }: Round): Promise<void> {
  const pending = pendingIds(await storedDraft(page, project));
  const lost = () => pending.filter(id => !app.cloud.inside.studio.requests.records.get(`demo:${id}`));
  const readings = () => app.cloud.log.find(REREAD).filter(entry => entry.path.endsWith(`/${lost()[0]}`)).length;
  await until(() => lost().length === 0 || readings() >= 2);
  assert(lost().length > 0, 'a request that the cloud did not know was sent without a click');
  await press(page, 'button', '停止等待');
  if (work === EXTRACTION && (await page.$('.studio-project-asset-pending'))) await press(page, '.studio-project-asset-pending');
  const before = lost().length;
  await press(page, 'button', RESUBMIT);
  await until(() => lost().length < before);
}

/** Waits for the end of the work. Returns how many clicks on "沿用原编号提交" were needed. */
async function finish(kills: Kills, round: Round): Promise<number> {
  const { app } = kills;
  const { page, project, work } = round;
  const finished = async () => work.finished((await storedDraft(page, project)).episodes[0]!);
  let clicks = 0;
  // After a shot was sent again with its own button, the other shots wait for the main button.
  const restsAfterStop = async () => work === DESCRIPTIONS && clicks > 0 && (await page.$(`${work.button}:enabled`));
  while (!(await finished())) {
    // Remember that the page said a request is missing. Another description's message may soon replace that text.
    let missing = false;
    await kills.until(async () => (missing = await isMissing(page)) || (await restsAfterStop()) || finished());
    if (missing) {
      await resubmit(kills, round);
      clicks++;
    } else if (!(await finished())) await press(page, work.button);
  }

  const posts = postsOf(app, project);
  const paid = posts.filter(post => post.created);
  const ids = new Set(posts.map(post => post.requestId));
  const charges = [...app.cloud.inside.accounts.entries.values()].filter(entry => ids.has(entry.about ?? ''));
  assert.deepEqual(paid.map(post => post.text).sort(), (await finished())?.sort(), 'what was paid is not what the draft holds');
  assert.equal(paid.length, work.pieces);
  assert.deepEqual(charges.map(charge => charge.about).sort(), [...ids].sort(), 'not one charge for each request id');
  assert(posts.length - ids.size <= clicks, 'a request was posted again without a click');
  assert.deepEqual(pendingIds(await storedDraft(page, project)), [], 'the episode is still locked');
  await kills.until(() => page.evaluate(() => !document.body.textContent.includes('已保留未完成请求')));
  return clicks;
}

export default {
  title: 'Each piece of an adaptation, extraction or split is paid once and kept after a crash or a broken connection',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    let round: Round;
    let clicks = 0;

    await kills.run({
      moments: MOMENTS,
      async prepare({ number, moment }) {
        const work = moment.includes('descriptions') ? DESCRIPTIONS : SIMILAR_WORKS[(number - 1) % SIMILAR_WORKS.length]!;
        const [first] = [MOMENTS[moment]].flat();
        Object.assign(first!, { skip: randomInt(work.pieces) });
        round = await prepare(app, `killed-${number}`, work);
      },
      work: () => press(round.page, round.work.button),
      async resume() {
        round.page = await openScript(app, round.project);
      },
      async check({ moment }) {
        // Nothing of this adaptation was stored, so it has not begun. Start it again.
        if (round.work === ADAPTATION && moment === 'the request is being stored') {
          assert.deepEqual(postsOf(app, round.project), [], 'a request left before it was stored');
          await round.work.approach(round.page);
          await press(round.page, round.work.button);
        }
        const needed = await finish(kills, round);
        if (round.work !== DESCRIPTIONS) assert.equal(needed, moment.includes('on its way') ? 1 : 0);
        clicks += needed;
      },
    });

    const cuts = Math.max(CUTS.length, Math.ceil(tools.times / 3));
    for (let index = 0; index < cuts; index++) {
      const cut = CUTS[index % CUTS.length]!;
      round = await prepare(app, `cut-${index}`, SIMILAR_WORKS[(index + Math.floor(index / 3)) % 3]!);
      await app.cloud.log.quiet(200);
      const armed = app.cloud.arm(cut, { match: { header: PROGRESS_HEADER }, at: randomInt(1, 300) });
      await press(round.page, round.work.button);
      await kills.until(() => armed.used > 0);
      // Keep the connection broken while the page tries a few times to read the answer.
      app.unreachable = true;
      const back = kills.now() + randomInt(5_000, 15_000);
      await kills.until(() => kills.now() > back);
      app.unreachable = false;
      clicks += await finish(kills, round);
    }
    const paid = app.cloud.inside.studio.requests.records.size;
    tools.tell(`${cuts} broken connections; ${paid} requests, each paid once; ${clicks} never arrived and needed a click`);
  },
} satisfies Journey;
