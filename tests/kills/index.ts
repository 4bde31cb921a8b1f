// Kills the program at named moments, in turn, and starts it again. See "Aimed kills" in ../README.md.
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Fetch } from '../../app/road/fetch.ts';
import type { App, AppOptions } from '../harness.ts';
import type { JourneyTools } from '../journey.ts';
import type { Moment, RequestMatch } from './moments.ts';
import { dropUnflushed } from './power-cut.ts';

export { atDisk, atRequest, atState, atStoreWrite, type Moment, type StoreMatch } from './moments.ts';
export { filesBelow } from './power-cut.ts';

export interface Round {
  /** Counts from 1. */
  number: number;
  moment: string;
  /** How many times all moments were played before. */
  turn: number;
}

export interface Plan {
  /** A list is several kills in one round: each later one happens while the program recovers from the previous one. */
  moments: Record<string, Moment | Moment[]>;
  /** Sets the round up; no kill is aimed yet. */
  prepare?(round: Round): Promise<unknown>;
  /** What the user does. It may return before the moment has come. Its errors after the kill are ignored. */
  work(round: Round): Promise<unknown>;
  /** Looks at disk and cloud while the program is dead. */
  whileDead?(round: Round): unknown;
  /** Runs after each restart: opens the page that the user would open, and presses nothing that would help the recovery. */
  resume?(round: Round): Promise<unknown>;
  /** Waits with `until` for the recovery, and asserts what must hold. */
  check(round: Round): Promise<unknown>;
}

export interface Kills {
  app: App;
  /** Plays the journey's `times` rounds, at least one for each moment. Prints the hits, and fails if a moment had none. */
  run(plan: Plan): Promise<void>;
  /** Waits until `holds` is true. Whenever nothing is under way, the time of pages, main process and cloud jumps ahead. */
  until(holds: () => unknown): Promise<void>;
  /** The program's time, which is ahead of the machine's by all jumps so far. */
  now(): number;
}

/** While a step is held, everything else continues for this long. Work that should wait, but doesn't, then overtakes the step. */
const OVERTAKE_MS = 250;
const MOMENT_TIMEOUT_MS = 120_000;
const RECOVERY_TIMEOUT_MS = 240_000;
const JUMP_MS = 5_000;
const POLL_MS = 40;

const never = new Promise<never>(() => {});

interface Aim {
  id: number;
  moment: Moment;
  skip: number;
  hit: boolean;
}

export async function startKills({ start, tell, times }: JourneyTools, options: AppOptions = {}): Promise<Kills> {
  const folder = mkdtempSync(join(tmpdir(), 'davedu-kills-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  let aim: Aim | null = null;
  let aims = 0;
  let ahead = 0;
  let requestsUnderWay = 0;

  const writeOrders = () => {
    const moment = aim?.moment;
    const disk = moment?.kind === 'disk' ? { ...moment, path: moment.path.source, id: aim?.id, skip: aim?.skip } : null;
    const page = `{ ahead: ${ahead}, hit: null, aim: ${storeAimText(aim)} }`;
    writeFileSync(join(folder, 'orders.new'), JSON.stringify({ ahead, disk, page }));
    renameSync(join(folder, 'orders.new'), join(folder, 'orders.json'));
  };

  const between = async (request: Request, cloud: Fetch): Promise<Response> => {
    const mine = aim;
    const moment = mine?.moment;
    requestsUnderWay++;
    try {
      if (!mine || moment?.kind !== 'request' || !(await fits(request, moment.match)) || mine.skip-- !== 0)
        return await cloud(request);
      const reply = moment.when === 'before' ? null : await cloud(request);
      const cut = moment.when === 'during' && reply ? await cutShort(reply) : never;
      mine.hit = true;
      return cut;
    } finally {
      requestsUnderWay--;
    }
  };

  writeOrders();
  const app = await start({
    ...options,
    between,
    preload: [...(options.preload ?? []), join(import.meta.dirname, 'in-program.mjs')],
    env: { ...options.env, DAVEDU_TEST_KILLS: folder },
  });
  let attached = true;

  /** Runs code in the page. Returns undefined if the page is loading or gone. */
  const inPage = (text: string): Promise<unknown> =>
    attached ? Promise.race([app.page.evaluate(text).catch(() => undefined), pause(2000)]) : Promise.resolve();

  const jump = async () => {
    // A jump would make every open request time out.
    if (requestsUnderWay || !(await inPage('killProbe.isIdle()')) || aim?.hit) return;
    ahead += JUMP_MS;
    app.cloud.clock.advance(JUMP_MS);
    writeOrders();
    await inPage(`killProbe.ahead = ${ahead}; killProbe.isIdle() && killProbe.runTimers()`);
  };

  const isHit = async (one: Aim): Promise<boolean> => {
    const { moment } = one;
    const sign = join(folder, 'hit');
    if (moment.kind === 'disk') return existsSync(sign) && readFileSync(sign, 'utf8') === String(one.id);
    if (moment.kind === 'state') return attached && moment.holds();
    if (moment.kind === 'request') return one.hit;
    const hit = (await inPage('killProbe.hit')) as { durability: string } | undefined;
    if (hit && !moment.match.mayBeLost)
      assert.equal(hit.durability, 'strict', `A power cut could undo this write to ${moment.match.database.name}.`);
    return Boolean(hit);
  };

  /** Kills the program when the moment comes during or after `act`, or when it is no longer expected. */
  const killAt = async (moment: Moment, act: () => Promise<unknown>): Promise<boolean> => {
    const mine: Aim = { id: ++aims, moment, skip: moment.skip ?? 0, hit: false };
    aim = mine;
    writeOrders();
    await inPage(`Object.assign(killProbe, { ahead: ${ahead}, hit: null, aim: ${storeAimText(mine)} })`);
    let late = Number.POSITIVE_INFINITY;
    let failure: { error: unknown } | undefined;
    const acting = act().then(
      () => (late = Date.now() + MOMENT_TIMEOUT_MS),
      error => (failure = { error }),
    );
    for (let look = 1; !(await isHit(mine)); look++) {
      if (failure) throw failure.error;
      if (Date.now() > late) break;
      if (Number.isFinite(late) && look % 4 === 0) await jump();
      await pause(POLL_MS);
    }
    const hit = Date.now() <= late;
    if (moment.kind !== 'state') await pause(OVERTAKE_MS);
    attached = false;
    await app.kill();
    // Wait until `act` ends, so that it doesn't continue with the program that starts next.
    await Promise.race([acting, pause(2000)]);
    aim = null;
    writeOrders();
    if (!moment.crash) dropUnflushed(join(folder, 'unflushed.jsonl'), [app.home, app.userData]);
    return hit;
  };

  const playRound = async (plan: Plan, round: Round): Promise<boolean> => {
    const startAgain = async () => {
      await app.start();
      attached = true;
      await plan.resume?.(round);
    };
    await plan.prepare?.(round);
    let hit = true;
    for (const [index, moment] of [plan.moments[round.moment] ?? []].flat().entries()) {
      if (!(await killAt(moment, index ? startAgain : () => plan.work(round)))) hit = false;
      await plan.whileDead?.(round);
    }
    await startAgain();
    await plan.check(round);
    return hit;
  };

  return {
    app,
    now: () => Date.now() + ahead,
    async until(holds) {
      const late = Date.now() + RECOVERY_TIMEOUT_MS;
      for (let look = 1; !(await holds()); look++) {
        assert(Date.now() < late, `Waited in vain for: ${holds}`);
        if (look % 4 === 0) await jump();
        await pause(POLL_MS);
      }
    },
    async run(plan) {
      // `MOMENT=text` plays only the moments whose name contains that text.
      const names = Object.keys(plan.moments).filter(name => name.includes(process.env['MOMENT'] ?? ''));
      const hits = new Map(names.map(name => [name, { aimed: 0, hit: 0 }]));
      for (let index = 0; names.length && index < Math.max(times, names.length); index++) {
        const round = { number: index + 1, moment: names[index % names.length]!, turn: Math.floor(index / names.length) };
        const count = hits.get(round.moment)!;
        count.aimed++;
        try {
          if (await playRound(plan, round)) count.hit++;
        } catch (error) {
          tell(`failed in round ${round.number}, with the kill aimed at: ${round.moment}`);
          throw error;
        }
      }
      for (const [name, { aimed, hit }] of hits) tell(`hit ${hit} of ${aimed}: ${name}`);
      const missed = names.filter(name => !hits.get(name)?.hit);
      assert(!missed.length, `No kill met: ${missed.join('; ')}`);
    },
  };
}

function storeAimText(aim: Aim | null): string {
  if (aim?.moment.kind !== 'store') return 'null';
  const { when, match } = aim.moment;
  const fields = JSON.stringify({ when, database: match.database.name, store: match.store, skip: aim.skip });
  // The compiler adds calls of `__name`, which doesn't exist in the page.
  return `{ ...${fields}, holds: (__name => ${match.holds ?? null})(value => value) }`;
}

async function fits(request: Request, { method, path, holds }: RequestMatch): Promise<boolean> {
  const { pathname } = new URL(request.url);
  if (method && method !== request.method) return false;
  if (typeof path === 'string' ? path !== pathname : !path.test(pathname)) return false;
  return !holds || holds(request, await request.clone().text());
}

async function cutShort(reply: Response): Promise<Response> {
  const reader = reply.body?.getReader();
  const piece = (await reader?.read())?.value ?? new Uint8Array();
  await reader?.cancel();
  const body = new ReadableStream({ start: controller => controller.enqueue(piece.subarray(0, piece.length >> 1)) });
  return new Response(body, reply);
}
