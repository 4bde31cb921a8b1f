// The promise on which everything else rests: a click on "开始生成" makes one video and one payment, whatever dies on the way.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Frame } from 'puppeteer-core';
import type { VideoPageState } from '../../app/ui/video/state.ts';
import type { ScenarioName, ScenarioOptions } from '../../cloud/core/scenarios.ts';
import type { App } from '../harness.ts';
import type { Journey, Traveller } from '../journey.ts';

const POST = { method: 'POST', path: '/api/derodo/v1/videos' };
const START = 500;
const AWAY_MS = 150;

/** What else goes wrong while the program dies. */
const TROUBLES: [name: string, scenario?: ScenarioName, options?: ScenarioOptions][] = [
  ['nothing else'],
  ['the answer lost', 'drop-after'],
  ['the answer cut off', 'cut-body'],
  ['the service full', 'video.capacity', { times: 2 }],
  ['the outcome open', 'video.uncertain'],
  ['the session expired', 'signed-out'],
  ['the network cut'],
];

export default {
  title: 'Killed between the click and the answer, a video is made once, paid once and never lost',
  rounds: 3,
  async run({ start, tell, times }) {
    const sides = Math.min(3, Math.ceil(times / 4));
    // SEED=… plays the same troubles again.
    const seed = Number(process.env['SEED'] ?? Date.now() % 1_000_000);
    tell(`seeds from ${seed} on`);
    const done = await Promise.all(
      Array.from({ length: sides }, (_, side) => strike(start, seed + side * 1000, Math.ceil(times / sides))),
    );
    tell('a second page over the same list left alone what the first one was preparing');
    const sum = (name: keyof Figures) => done.reduce((total, figures) => total + figures[name], 0);
    tell(
      `${sum('kills')} kills between click and answer, ${sum('open')} of them with an order at the cloud; ${sum('late')} after it`,
    );
    tell(`${sum('sent')} tasks sent, ${sum('made')} made, ${sum('paid')} paid; ${sum('again')} sent again after "full"`);
  },
} satisfies Journey;

interface Figures {
  kills: number;
  /** Of these, with an order at the cloud whose answer hadn't arrived. */
  open: number;
  late: number;
  sent: number;
  made: number;
  paid: number;
  again: number;
}

/** The same numbers for the same seed. */
function numbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

async function strike(start: Traveller['start'], firstSeed: number, kills: number): Promise<Figures> {
  const app = await start({ as: 'demo' });
  await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
  // A cloud that is some way off.
  app.cloud.arm('hold', { match: POST, times: Number.POSITIVE_INFINITY, ms: AWAY_MS });
  let page = await enter(app);
  await order(app, page, 1, true);
  const clicked = performance.now();
  await page.waitForFunction(() => (window as unknown as Page).state.tasks[0]?.parentTaskId);
  const usual = performance.now() - clicked;
  await twice(app, page);

  const figures = { kills: 0, open: 0, late: 0 };
  for (let seed = firstSeed; figures.kills < kills; seed++) {
    const next = numbers(seed);
    const [name, scenario, options] = TROUBLES[Math.floor(next() * TROUBLES.length)]!;
    const count = 1 + Math.floor(next() * 3);
    const armed = scenario && app.cloud.arm(scenario, { match: POST, ...options });
    const before = app.cloud.log.find(POST).length;
    const sent = () => app.cloud.log.find(POST).slice(before);
    await order(app, page, count, next() < 0.3);

    let span = usual;
    if (next() < 0.5) {
      // Most is at stake from the moment when the cloud has the order until its answer has arrived.
      for (const late = performance.now() + usual; !sent().length && performance.now() < late; ) await pause(5);
      span = 2 * AWAY_MS;
    }
    const half = (next() * span) / 2;
    await pause(half);
    app.unreachable = name === 'the network cut';
    await pause(half);
    const open = sent().filter(entry => !entry.end || entry.broken);
    const answered = sent().filter(entry => entry.status === 200 && !open.includes(entry));
    await app.kill();
    if (answered.length === count) figures.late++;
    else figures.kills++;
    if (open.length) figures.open++;

    armed?.disarm();
    app.unreachable = false;
    await app.start();
    // Sometimes it dies again while it takes up what was left.
    if (next() < 0.15) {
      await pause(next() * usual);
      await app.kill();
      await app.start();
    }
    const { body } = await app.request('GET', '/auth/me');
    if (!body.authenticated) await app.signIn('demo');
    page = await enter(app);
    await settle(page);
    await check(app, page, `seed ${seed}: ${count} tasks, with ${name}`);
  }
  return { ...figures, ...(await check(app, page, 'at the end')) };
}

interface Page {
  state: VideoPageState;
}

async function enter(app: App): Promise<Frame> {
  const page = await app.open('/?project=inn#generate');
  await page.waitForFunction(() => {
    const { state } = window as unknown as Page;
    return state?.projectEditorScope?.projectId === 'inn' && !state.projectEditorRestoring && state.taskStorageReadyKey;
  });
  await page.waitForSelector('.model-trigger:enabled');
  return page;
}

/** Fills the composer as a user does, and clicks. */
async function order(app: App, page: Frame, count: number, withPicture: boolean): Promise<void> {
  await compose(app, page, count, withPicture);
  await page.click('#generateBtn');
}

async function compose(app: App, page: Frame, count: number, withPicture: boolean): Promise<void> {
  await page.click('#editor');
  await app.page.keyboard.type('雨夜长街，一盏灯亮起');
  if (withPicture) {
    const input = (await page.$('#fileInput')) as ElementHandle<HTMLInputElement>;
    await input.uploadFile(join(import.meta.dirname, '../../cloud/media/hat.jpg'));
    await page.waitForSelector('#imageList .reference.ok');
  }
  await page.$eval('#derodoModel', select => {
    (select as HTMLSelectElement).value = 'yunjing-2-lite';
    select.dispatchEvent(new Event('change'));
  });
  await page.select('#duration', '5');
  await page.select('#count', String(count));
  await page.waitForSelector('#generateBtn:enabled');
}

/** The page may live twice over one list. The second one doesn't touch what the first is still preparing. */
async function twice(app: App, page: Frame): Promise<void> {
  await compose(app, page, 1, true);
  const reading = app.cloud.arm('hold', { match: { path: /^\/api\/uploaded-image\// }, times: Number.POSITIVE_INFINITY });
  const sent = app.cloud.log.find(POST).length;
  await page.click('#generateBtn');
  await page.waitForFunction(() => (window as unknown as Page).state.tasks[0]?.status === 'submitting');
  const frame = await page.evaluateHandle(() => {
    const frame = document.createElement('iframe');
    frame.src = '/index.html?project=inn#generate';
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%';
    document.body.append(frame);
    return frame;
  });
  const second = await frame.contentFrame();
  await second.waitForFunction(() => (window as unknown as Page).state?.tasks.length === 2);
  const lookups = () => app.cloud.log.find({ path: '/api/user/video-submission' }).length;
  const before = lookups();
  await ask(second);
  await app.until(() => lookups() > before);
  await second.waitForFunction(() => (window as unknown as Page).state.tasks[0]?.status === 'reconciliation_required');
  assert.equal(app.cloud.log.find(POST).length, sent);
  reading.disarm();
  reading.release();
  for (const one of [page, second]) {
    await settle(one);
    const [task] = await one.evaluate(() => (window as unknown as Page).state.tasks.map(({ parentTaskId }) => parentTaskId));
    assert.equal(task, [...app.cloud.inside.tasks.tasks.values()].at(-1)?.id);
  }
  assert.equal(app.cloud.log.find(POST).length, sent + 1);
  await frame.evaluate(element => element.remove());
}

/** Presses "重新查询" on every card that has it, a minute later for the page. */
const ask = (page: Frame) =>
  page.evaluate(() => {
    Date.now = () => Math.floor(performance.timeOrigin + performance.now() + 60_000);
    for (const button of document.querySelectorAll<HTMLButtonElement>('#taskList button:enabled')) {
      if (button.textContent?.includes('重新查询')) button.click();
    }
  });

/** Asks for every task whose outcome is open, until none is. */
async function settle(page: Frame): Promise<void> {
  const open = () =>
    page.evaluate(() => {
      const open = ['queued', 'submitting', 'restoring', 'reconciliation_required'];
      const { state } = window as unknown as Page;
      const restored = state.storedTaskLoadedCount || !state.storedTaskEntries.length;
      return !restored || state.tasks.some(task => open.includes(task.status));
    });
  for (const late = Date.now() + 60_000; await open(); await pause(100)) {
    assert(Date.now() < late, 'a task stays open');
    await ask(page);
  }
  await page.evaluate(() => {
    Date.now = () => Math.floor(performance.timeOrigin + performance.now());
  });
}

/** One task and one payment for each key, nothing sent again whose outcome was open, and the user's own card for each. */
async function check(app: App, page: Frame, when: string): Promise<Omit<Figures, 'kills' | 'open' | 'late'>> {
  const cards = await page.evaluate(() => {
    const { state } = window as unknown as Page;
    const shown = new Set(state.tasks.map(task => task.idempotencyKey));
    // What is over becomes a card when the user scrolls to it.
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
  const keys = new Set(app.cloud.log.find(POST).map(entry => entry.headers['idempotency-key'] ?? ''));
  const charges = [...accounts.entries.values()].filter(entry => entry.kind === 'consume');
  const figures = { sent: keys.size, made: tasks.tasks.size, paid: charges.length, again: 0 };
  for (const key of keys) {
    const sent = app.cloud.log.find({ ...POST, key });
    const made = [...tasks.tasks.values()].filter(task => task.key === key);
    const own = cards.filter(card => card.idempotencyKey === key);
    const details = `${when}\n${key}\n${JSON.stringify(sent.map(({ status, code, broken, scenarios }) => ({ status, code, broken, scenarios })))}\n${JSON.stringify(own)}`;
    assert(made.length <= 1, details);
    assert.equal(charges.filter(entry => entry.about === made[0]?.id).length, made.length, details);
    assert(
      sent.slice(0, -1).every(entry => entry.code === 'submission_capacity'),
      details,
    );
    assert.equal(own.length, 1, details);
    assert(own[0]?.localId, details);
    assert.equal(own[0]?.taskId, made[0]?.id ?? '', details);
    if (!made.length) assert.equal(own[0]?.status, 'submit_failed', details);
    figures.again += sent.length - 1;
  }
  const price = [...tasks.tasks.values()].reduce((total, task) => total + task.amount, 0);
  const { body } = await app.request('GET', '/api/credits');
  assert.equal(body.credits, Math.round((START - price) * 1e6) / 1e6, when);
  return figures;
}
