/*
 * Takes the update service through whole trials of new pages, with a simulated window, a clock
 * that the tests move, and real files in temporary folders. `publishing` prepares a fresh world
 * for each test. `start` makes a service on that world's folder, and a second `start` on the same
 * folder acts as a restart, because the state is read back from the disk. The tests then move the
 * clock with `seconds`, send window events through `signals`, and wait for the outcome with
 * `decided`.
 */
import { mkdtempSync, readFileSync, rmdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Signals } from '../../shell/signals.ts';
import type { DesktopWindow, WindowEvents } from '../../shell/types.ts';
import { type Bundle, ORIGIN, publishing } from './test-pages.ts';
import { runtimeFingerprint } from './ui-update-core.ts';
import { createUiUpdateService } from './ui-update-service.ts';

const program = mkdtempSync(join(tmpdir(), 'program-'));
/**
 * The service computes the same fingerprint from `program`, so the bundles made for `runtime` fit
 * this build. With another value it would refuse the manifests.
 */
const runtime = await runtimeFingerprint(program, process.version);
// `rmdirSync` removes only an empty folder, so this fails if a test leaves a file in `program`.
afterAll(() => rmdirSync(program));

let world: ReturnType<typeof publishing>;
let newPages: Bundle;
beforeEach(() => {
  // The watch ticks only when a test moves the clock, while disk work and `setImmediate` go on in
  // real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  world = publishing(runtime);
  newPages = world.bundle({ 'index.html': 'new' }, 20);
  world.cloud.published = newPages;
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(world.folder, { recursive: true });
});

type Gate = (operation: string) => unknown;

/** Starts the program with a page whose answers come from `gate`. */
async function start(gate: Gate = () => true) {
  const signals = new Signals<WindowEvents>();
  const loaded: string[] = [];
  let root = '';
  const window = {
    isDestroyed: () => false,
    run: async (_source: string, operation: string) => gate(operation),
    reload: async () => {
      // The event comes before the file is read, as the service must forget errors of the old
      // document first. `root` must already be set by `onRoot`.
      signals.emit('navigated');
      loaded.push(readFileSync(join(root, 'index.html'), 'utf8'));
    },
    on: signals.on.bind(signals),
  } as unknown as DesktopWindow;
  const { bundledRoot, verificationKey, cloud, folder } = world;
  const pages = await createUiUpdateService({
    app: { packaged: true, folder: name => (name === 'resources' ? program : folder) },
    origin: ORIGIN,
    fetcher: cloud.fetch,
    enabled: true,
    getWindow: () => window,
    onRoot: next => {
      root = next;
    },
    bundledRoot,
    verificationKey,
  });
  pages.start();
  return {
    pages,
    signals,
    /** The text of `index.html` at each reload. */
    loaded,
    async seconds(count: number) {
      for (let n = 0; n < count; n++) await vi.advanceTimersByTimeAsync(1000);
    },
    /** Waits until the new pages are either kept or replaced by the old ones. */
    async decided() {
      // The status becomes `rolled-back` before the old pages are loaded, so a rollback counts as
      // finished only after the reload.
      const isDecided = () => pages.info().status === 'current' || loaded.includes('installed index.html');
      while (!isDecided()) await new Promise(setImmediate);
      return [pages.info().status, pages.info().error, ...loaded];
    },
  };
}

async function startWithNewPages(gate?: Gate) {
  // This first service has no bundle on trial, so it starts no timer that could disturb the second
  // one.
  await (await start()).pages.check();
  const app = await start(gate);
  expect(app.pages.info()).toMatchObject({ status: 'activating', active: newPages.manifest.id });
  return app;
}

const back = (message: string) => ['rolled-back', message, 'installed index.html'];
const late = back('页面更新未能正常启动，已恢复旧版');
const broken = back('新版页面脚本异常，已恢复旧版');

it('keeps new pages after ten healthy seconds in a row', async () => {
  // The ninth answer is unhealthy, so the count begins again at second 10. At second 19 only 9
  // seconds have passed, and at second 20 the difference is 10, which confirms the pages. Without
  // the bad answer, second 11 would be enough.
  let second = 0;
  const app = await startWithNewPages(() => ++second !== 9);
  await app.seconds(19);
  expect(app.pages.info().status).toBe('activating');
  await app.seconds(1);
  expect(await app.decided()).toEqual(['current', '']);
});

it.each<[string, Gate]>([
  ['never get ready', () => false],
  ['hang', () => new Promise(() => {})],
  ['answer with an error', () => Promise.reject(new Error('navigating'))],
])('restores the old pages after a minute if the new pages %s', async (_what, gate) => {
  const app = await startWithNewPages(gate);
  // Second 60 is still within the limit, because the service compares with `>`. Second 61 is late,
  // even when the first question is still unanswered.
  await app.seconds(60);
  expect(app.pages.info().status).toBe('activating');
  await app.seconds(1);
  expect(await app.decided()).toEqual(late);
});

it('restores the old pages immediately after an uncaught error, unless the previous document caused it', async () => {
  const app = await startWithNewPages();
  // The error only sets a flag that the next tick reads. `navigated` clears it before that tick,
  // so the trial goes on.
  app.signals.emit('script-error');
  app.signals.emit('navigated');
  await app.seconds(5);
  expect(app.pages.info().status).toBe('activating');
  app.signals.emit('script-error');
  await app.seconds(1);
  expect(await app.decided()).toEqual(broken);
});

it('restores the old pages only once, even if the page process ends several times', async () => {
  const app = await startWithNewPages();
  // The first event ends the watch and starts the rollback. The later ones find no watch and do
  // nothing.
  for (let n = 0; n < 3; n++) app.signals.emit('gone', { reason: 'crashed', exitCode: 1 });
  await app.pages.settled();
  expect(app.pages.info()).toMatchObject({ status: 'rolled-back', error: '页面进程异常，已恢复旧版' });
  expect(app.pages.root()).toBe(world.bundledRoot);
  app.signals.emit('gone', { reason: 'crashed', exitCode: 1 });
  await app.pages.settled();
  expect(app.pages.updater.state.blocked).toEqual([newPages.manifest.id]);
});

it('applies new pages to an open workspace only if the workspace allows it', async () => {
  const asked: string[] = [];
  // `push` returns the new length: the first `prepare` gives 1 and is refused, and the second is
  // the third entry, so it is allowed.
  const app = await start(operation => asked.push(operation) > 1);
  await app.pages.check();
  expect(await app.pages.apply()).toMatchObject({ status: 'ready', active: null });
  expect(await app.pages.apply()).toMatchObject({ status: 'activating', active: newPages.manifest.id });
  // `release` follows a refusal, too. No second passes here, so `healthy` is not asked.
  expect([asked, app.loaded]).toEqual([['prepare', 'release', 'prepare', 'release'], ['new']]);
  app.signals.emit('script-error');
  await app.seconds(1);
  expect(await app.decided()).toEqual([...broken.slice(0, 2), 'new', 'installed index.html']);
});

it('keeps using the installed pages when one of their own files is missing', async () => {
  // The manifest still lists this file, so the check of the installed pages fails, which turns
  // updates off.
  rmSync(join(world.bundledRoot, 'index.html'));
  const { pages } = await start();
  expect([pages.root(), await pages.check()]).toMatchObject([world.bundledRoot, { enabled: false, status: 'failed' }]);
});
