/*
 * Kills the program at chosen moments while a video is being ordered, starts it again, and
 * compares the cloud's tasks and charges with the cards on the page. In each round `prepare` fills
 * in an order and arms a trouble, `work` clicks, `whileDead` looks at what was sent, `resume`
 * opens the page again, and `check` waits for open tasks to settle before it compares. These
 * callbacks share `page`, `trouble`, `expired` and `sentBefore`. The comparison goes through all
 * keys in the cloud's log, so a later round also finds damage to an earlier order.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import type { ElementHandle, Frame } from 'puppeteer-core';
import { databases } from '../../app/rules/databases.ts';
import type { VideoPageState } from '../../app/ui/video/published.ts';
import type { Armed, ScenarioName, ScenarioOptions } from '../../cloud/core/scenarios.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { atRequest, atStoreWrite, type Kills, type StoreMatch, startKills } from '../kills/index.ts';

const POST = { method: 'POST', path: '/api/derodo/v1/videos' };
/**
 * The balance that the account is expected to start with. `check` subtracts the price of the tasks
 * made from it.
 */
const START_CREDITS = 500;
/**
 * The request by which the page asks what became of an order whose answer it doesn't have.
 */
const LOOKUP = { path: '/api/user/video-submission' };

/** These match the stored task list: the first while a task is prepared, the second when it is about to be sent. */
const PREPARING: StoreMatch = {
  database: databases.taskRecords,
  // Searches the raw JSON text, so it depends on there being no space after the colon. One such
  // task anywhere in the list is enough.
  holds: ({ raw }) => raw.includes('"status":"queued"') || raw.includes('"submission_phase":"preparing"'),
};
const DISPATCHING: StoreMatch = {
  database: databases.taskRecords,
  // This status is stored before the order leaves. After a kill, the page then finds a task to
  // look up and not one to send afresh.
  holds: ({ raw }) => raw.includes('"status":"reconciliation_required"'),
};

/**
 * The keys are more than labels: `BEFORE_SENDING` and `OWN_TROUBLES` refer to moments by this
 * text. A list of two means that the program is killed twice in one round.
 */
const MOMENTS = {
  'the task is stored, nothing is sent': atStoreWrite('after', PREPARING),
  'the dispatch is being stored': atStoreWrite('before', DISPATCHING),
  'the dispatch is stored': atStoreWrite('after', DISPATCHING),
  'the order was sent, but has not arrived': atRequest('before', POST),
  'the cloud has taken the order': atRequest('after', POST),
  'half of the answer has arrived': atRequest('during', POST),
  'the answer was lost, and the lookup has reached the cloud': atRequest('after', LOOKUP),
  'the cloud has taken the order; killed again while asking for it': [atRequest('after', POST), atRequest('after', LOOKUP)],
};

/**
 * `satisfies` makes the type checker reject a name that is not in `MOMENTS`. A misspelt one would
 * otherwise switch off the check in `whileDead` unnoticed.
 */
const BEFORE_SENDING = new Set<string>([
  'the dispatch is being stored',
  'the dispatch is stored',
] satisfies (keyof typeof MOMENTS)[]);

type Trouble = [scenario?: ScenarioName, options?: ScenarioOptions];
/** What else goes wrong, besides the kill. The rounds take these in turn, except at the moments in `OWN_TROUBLES`. */
const TROUBLES: Trouble[] = [[], ['video.capacity', { times: 2 }], ['video.uncertain'], ['signed-out']];
/**
 * The first moment needs a lost answer, or there would be no lookup to be killed at. The empty
 * entry means no trouble at all; `??` keeps it, because an empty array is not nullish.
 */
const OWN_TROUBLES: Record<string, Trouble> = {
  'the answer was lost, and the lookup has reached the cloud': ['drop-after'],
  'the cloud has taken the order; killed again while asking for it': [],
};

export default {
  title: 'Each video is paid for at most once, and no paid video is lost, even if the program is killed before the answer',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    let page = await enter(app);
    await checkSecondPage(kills, page);
    tools.tell('a second page with the same task list did not touch the task that the first page was preparing');

    let trouble: Armed | undefined;
    let expired = false;
    let sentBefore = 0;
    await kills.run({
      moments: MOMENTS,
      async prepare({ number, moment, turn }) {
        // Orders 1 to 3 videos, with a picture in rounds whose number is divisible by 4. The same
        // sum picks the trouble: number 2 in turn 1 gives 3, hence 1 video and `TROUBLES[3]`, the
        // lost session. As 3 and 4 share no divisor, counts and troubles meet in changing pairs.
        await compose(app, page, 1 + ((number + turn) % 3), number % 4 === 0);
        const [scenario, options] = OWN_TROUBLES[moment] ?? TROUBLES[(number + turn) % TROUBLES.length]!;
        // Taken before the click, so that `whileDead` can tell whether this round's order has
        // left.
        sentBefore = app.cloud.log.find(POST).length;
        expired = scenario === 'signed-out';
        // Without a scenario this becomes `undefined`, which also drops the handle of the round
        // before.
        trouble = scenario && app.cloud.arm(scenario, { match: POST, ...options });
      },
      work: () => page.click('#generateBtn'),
      whileDead({ moment }) {
        // The trouble ends with the kill, so the restarted program is not hit by what is left of
        // it.
        trouble?.disarm();
        // An order must be stored before it is sent. Otherwise, after a kill, its card would offer to pay for it again.
        if (BEFORE_SENDING.has(moment))
          assert.equal(app.cloud.log.find(POST).length, sentBefore, 'an order left before its record');
      },
      async resume() {
        const { body } = await app.request('GET', '/auth/me');
        if (!body.authenticated) {
          // Having to sign in again is accepted only in a round that ended the session itself.
          // Otherwise the kill has lost it.
          assert(expired, 'the session was lost');
          await app.signIn('demo');
        }
        page = await enter(app);
      },
      async check({ moment }) {
        // An order that is still being looked up may not have its task's id yet, and the
        // comparison would fail too early.
        await kills.until(() => isSettled(page));
        await check(app, page, moment);
      },
    });
    const { sent, made, paid, again } = await check(app, page, 'at the end');
    tools.tell(`${sent} tasks sent, ${made} made, ${paid} paid; ${again} sent again because the cloud had been too busy`);
  },
} satisfies Journey;

interface Page {
  state: VideoPageState;
}

async function enter(app: App): Promise<Frame> {
  const page = await app.open('/?project=inn#generate');
  // The page is ready only when the project is the right one, its editor is restored and the task
  // storage has its key. An order filled in sooner would race with the restoring.
  await page.waitForFunction(() => {
    const { state } = window as unknown as Page;
    return state?.projectEditorScope?.projectId === 'inn' && !state.projectEditorRestoring && state.taskStorageReadyKey;
  });
  await page.waitForSelector('.model-trigger:enabled');
  return page;
}

async function compose(app: App, page: Frame, count: number, withPicture: boolean): Promise<void> {
  await page.click('#editor');
  // The keyboard belongs to the whole page and not to a frame. The text goes to whatever has the
  // focus, hence the click on the editor first.
  await app.page.keyboard.type('雨夜长街，一盏灯亮起');
  if (withPicture) {
    const input = (await page.$('#fileInput')) as ElementHandle<HTMLInputElement>;
    await input.uploadFile(join(import.meta.dirname, '../../cloud/media/hat.jpg'));
    await page.waitForSelector('#imageList .reference.ok');
  }
  await page.$eval('#derodoModel', select => {
    (select as HTMLSelectElement).value = 'yunjing-2-lite';
    // Setting a value from a script fires no event, so the page has to be told of the change.
    select.dispatchEvent(new Event('change'));
  });
  await page.select('#duration', '5');
  await page.select('#count', String(count));
  await page.waitForSelector('#generateBtn:enabled');
}

/** Two pages may show the same task list. The second page must not touch a task that the first page is still preparing. */
async function checkSecondPage({ app, until }: Kills, page: Frame): Promise<void> {
  // The picture is essential here: holding back its reading keeps the task in preparation for as
  // long as the test needs.
  await compose(app, page, 1, true);
  const reading = app.cloud.arm('hold', { match: { path: /^\/api\/uploaded-image\// }, times: Number.POSITIVE_INFINITY });
  const sent = app.cloud.log.find(POST).length;
  await page.click('#generateBtn');
  await page.waitForFunction(() => (window as unknown as Page).state.tasks[0]?.status === 'submitting');
  // The frame has the same origin as the page around it, so both work on the same stored task
  // list.
  const frame = await page.evaluateHandle(() => {
    const frame = document.createElement('iframe');
    frame.src = '/index.html?project=inn#generate';
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%';
    document.body.append(frame);
    return frame;
  });
  const second = await frame.contentFrame();
  await second.waitForFunction(() => (window as unknown as Page).state?.tasks.length === 1);
  const lookups = () => app.cloud.log.find(LOOKUP).length;
  const before = lookups();
  await (await second.waitForSelector('#taskList button:enabled ::-p-text(重新查询)'))?.click();
  // Proves that the second page really asked the cloud. Without this wait, the check that nothing
  // was sent could pass before anything had happened.
  await app.until(() => lookups() > before);
  await second.waitForFunction(() => (window as unknown as Page).state.tasks[0]?.status === 'reconciliation_required');
  assert.equal(app.cloud.log.find(POST).length, sent);
  // Disarming comes first, so that no new reading is held once the waiting ones are released.
  reading.disarm();
  reading.release();
  for (const one of [page, second]) {
    await until(() => isSettled(one));
    const [task] = await one.evaluate(() => (window as unknown as Page).state.tasks.map(({ parentTaskId }) => parentTaskId));
    // Both pages must end with the id of the newest task in the cloud, though only the first one
    // sent the order.
    assert.equal(task, [...app.cloud.inside.tasks.tasks.values()].at(-1)?.id);
  }
  // One order from two pages: the first has now sent its task, and the second has not sent it
  // again.
  assert.equal(app.cloud.log.find(POST).length, sent + 1);
  await frame.evaluate(element => element.remove());
}

/** True if no task is still being submitted, restored or looked up. */
const isSettled = (page: Frame) =>
  page.evaluate(() => {
    const open = ['queued', 'submitting', 'restoring', 'reconciliation_required'];
    const { state } = window as unknown as Page;
    // Right after opening, the list is empty although entries are stored. Without this condition,
    // such a page would count as settled.
    const restored = state.storedTaskLoadedCount || !state.storedTaskEntries.length;
    return restored && !state.tasks.some(task => open.includes(task.status));
  });

/** Each key must have one card, and at most one task and one payment. Only an order refused as "full" may be sent again. */
async function check(app: App, page: Frame, when: string) {
  const cards = await page.evaluate(() => {
    const { state } = window as unknown as Page;
    const shown = new Set(state.tasks.map(task => task.idempotencyKey));
    // A finished task may get its card only when the user scrolls to it.
    const later = state.storedTaskEntries.slice(state.storedTaskLoadedCount).filter(entry => !shown.has(entry.idempotencyKey));
    return [...state.tasks, ...later].map(({ idempotencyKey, parentTaskId = '', localId, status, error }) => ({
      idempotencyKey,
      taskId: parentTaskId.startsWith('local-') ? '' : parentTaskId,
      localId,
      status,
      error,
    }));
  });
  const { tasks, accounts } = app.cloud.inside;
  // A set, because an order that is sent again keeps its key and must count as one.
  const keys = new Set(app.cloud.log.find(POST).map(entry => entry.headers['idempotency-key'] ?? ''));
  const charges = [...accounts.entries.values()].filter(entry => entry.kind === 'consume');
  const figures = { sent: keys.size, made: tasks.tasks.size, paid: charges.length, again: 0 };
  for (const key of keys) {
    const sent = app.cloud.log.find({ ...POST, key });
    const made = [...tasks.tasks.values()].filter(task => task.key === key);
    const own = cards.filter(card => card.idempotencyKey === key);
    const details = `${when}\n${key}\n${JSON.stringify(sent.map(({ status, code, broken, scenarios }) => ({ status, code, broken, scenarios })))}\n${JSON.stringify(own)}`;
    assert(made.length <= 1, details);
    // A task that was made needs exactly one charge that refers to it.
    assert.equal(charges.filter(entry => entry.about === made[0]?.id).length, made.length, details);
    // Leaves out the last sending, which may have ended in any way. Those before it must have been
    // refused for lack of capacity, since any other outcome might already have made a task.
    assert(
      sent.slice(0, -1).every(entry => entry.code === 'submission_capacity'),
      details,
    );
    assert.equal(own.length, 1, details);
    assert(own[0]?.localId, details);
    // An id that begins with `local-` was turned into an empty string above. A card without a task
    // in the cloud therefore has to match the empty string here.
    assert.equal(own[0]?.taskId, made[0]?.id ?? '', details);
    // If the cloud made nothing, the card must say that sending failed and not leave the user
    // waiting.
    if (!made.length) assert.equal(own[0]?.status, 'submit_failed', details);
    // Counts only the repetitions: a key that was sent three times adds 2.
    figures.again += sent.length - 1;
  }
  const price = [...tasks.tasks.values()].reduce((total, task) => total + task.amount, 0);
  const { body } = await app.request('GET', '/api/credits');
  // Sums of decimal fractions leave tiny binary remainders, so the expected balance is rounded to
  // six places before it is compared.
  assert.equal(body.credits, Math.round((START_CREDITS - price) * 1e6) / 1e6, when);
  return figures;
}
