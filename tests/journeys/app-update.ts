/*
 * Plays updates of an installed program against a local cloud, in two parts that run at the same
 * time in separate temporary folders. `update` goes through one chain of versions, where each step
 * builds on the version and the files that the last one left: a broken download, a failed delta, a
 * failing installer and an urgent version. `killDuringUpdates` publishes a new version per round,
 * kills the program at a chosen moment, and compares what is installed with the list of versions
 * it had allowed. Both talk to the program through `ask`, which calls the update interface of its
 * page.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AppUpdateInfo } from '../../app/updates/index.ts';
import { UPDATE_PATHS } from '../../app/rules/releases.ts';
import { deltaOf, releaseOf, TEST_KEY } from '../../app/updates/installer/test-releases.ts';
import { type App, cloudOrigin } from '../harness.ts';
import { installations, installProgram, makeInstaller, partsOf, releaseInstaller } from '../installed-program.ts';
import type { Journey, JourneyTools } from '../journey.ts';
import { atDisk, atRequest, type Round, startKills } from '../kills/index.ts';

export default {
  title: 'An update continues after a broken download, is installed when the user asks, and reports a failed installation',
  rounds: 6,
  // `update` ignores `times` and plays once. The default of six rounds equals the number of
  // entries in `MOMENTS`.
  run: async tools => {
    await Promise.all([update, killDuringUpdates].map(part => inFolder(place => part(tools, place))));
  },
} satisfies Journey;

/**
 * The folder is removed even if the work fails. In `update`, an inner `finally` has by then ended
 * the program that the installer started from this folder.
 */
async function inFolder(work: (folder: string) => Promise<void>): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'davedu-installed-'));
  try {
    await work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

type Action = 'info' | 'check' | 'restart';
/**
 * The function runs inside the page and cannot see variables of this process, so the action is
 * passed as an argument.
 */
const ask = (app: App, action: Action) =>
  app.page.evaluate(action => window.DaveduClientRelease!.appUpdates!(action), action) as Promise<AppUpdateInfo>;

/** Checks for updates, and waits until this version is ready or has failed. */
async function check(app: App, version: string): Promise<AppUpdateInfo> {
  let info = await ask(app, 'check');
  // The version is compared as well as the status, because "ready" may still describe the release
  // before this one. A failure also ends the wait, and the caller decides whether it was expected.
  await app.until(async () => {
    info = await ask(app, 'info');
    return info.release?.version === version && ['ready', 'failed'].includes(info.status);
  });
  return info;
}

async function update({ start, tell }: JourneyTools, place: string): Promise<void> {
  const at = (name: string) => join(place, name);
  installProgram(at('应用 程序'), '1.3.0');
  mkdirSync(at('releases'));
  // After an installation, the program is started without arguments. Here its executable is plain Node.js, which then has no
  // script to run. So boot.cjs, which Node.js always loads first, starts the program.
  writeFileSync(
    at('boot.cjs'),
    `if (process.argv.length === 1) {
      const { readFileSync, writeFileSync } = require('fs');
      writeFileSync(${JSON.stringify(at('running'))}, String(process.pid));
      process.argv.push(${JSON.stringify(join(partsOf(at('应用 程序')).resources, 'main.cjs'))});
      process.argv.push('--user-data-dir=' + readFileSync(${JSON.stringify(at('user-data'))}, 'utf8'));
      require(process.argv[1]);
    }`,
  );
  // `NODE_OPTIONS` makes Node.js load boot.cjs first. At this start the program has arguments, so
  // boot.cjs does nothing; it acts when an installation starts the executable without any.
  const app = await start({
    as: 'demo',
    installed: at('应用 程序'),
    cloud: { releases: at('releases') },
    env: { DAVEDU_UPDATE_SYSTEM: 'win32-x64', DAVEDU_UPDATE_KEY: TEST_KEY, NODE_OPTIONS: `--require=${at('boot.cjs')}` },
  });
  // The folder is known only after the start. boot.cjs reads this file at the first start without
  // arguments, so it must be written before the first `restart`.
  writeFileSync(at('user-data'), app.userData);
  // The log is cleared with each new version, so `fetched` tells only of downloads since then.
  const publish = (version: string, installer: Buffer, more = {}) => {
    const release = releaseInstaller(at('releases'), cloudOrigin, version, installer, more);
    app.cloud.inside.releases.publish('app', release);
    app.cloud.log.clear();
    return release;
  };
  // Gives the downloads in order as one text, for example "200 for all, 206 for bytes=4096-": a
  // whole request, then a continuation from byte 4096.
  const fetched = () =>
    app.cloud.log
      .find({ method: 'GET', path: /^\/(?:releases|desktop-updates\/deltas)\// })
      .map(({ headers, status }) => `${status} for ${headers['range'] ?? 'all'}`)
      .join(', ');
  // The process number that boot.cjs wrote last. Zero means that no installation has started the
  // program yet.
  let running = 0;
  /** Restarts to install the update, and connects to the program that is started after the installation. Returns its version. */
  const restart = async () => {
    const before = running;
    // The program ends instead of answering.
    await Promise.race([ask(app, 'restart').then(info => assert.fail(info.error)), app.page.waitForFunction('false')]).catch(
      () => {},
    );
    // The flag `a+` creates a missing file instead of throwing. Before the first installation the
    // text is empty, `Number('')` is 0 and equals `before`, so the wait goes on until a process
    // number appears.
    await app.until(() => (running = Number(readFileSync(at('running'), { encoding: 'utf8', flag: 'a+' }))) !== before);
    await app.reattach();
    return app.page.evaluate(async () => (await window.DaveduClientRelease!.info()).version);
  };

  const generate = () => app.request('POST', '/api/derodo/v1/videos', { prompt: '雪夜灯笼' });

  try {
    // One MiB of random bytes, shared by two installers, so that the second can be described as a
    // short new beginning plus a copy from the first.
    const padding = randomBytes(1 << 20);
    const second = makeInstaller('1.4.0', { padding });
    const base = publish('1.4.0', second);
    // The fault has to be armed before the check, which starts the download. The pattern below
    // requires a continuation from a byte other than 0, which proves that the part already
    // received was used.
    app.cloud.arm('cut-body', { match: { path: /^\/releases\// } });
    assert.equal((await check(app, '1.4.0')).status, 'ready');
    assert.match(fetched(), /^200 for all, 206 for bytes=[1-9]\d*-$/);
    assert.equal(await restart(), '1.4.0');
    tell('the download was cut off and then continued; after the restart the new version was running');

    // This installer differs from the last one only before the padding.
    const third = makeInstaller('1.5.0', { padding, exitCode: 3 });
    // The padding ends both installers, but what precedes it may differ in length. So each offset
    // is computed from its own installer: new bytes are 0 to `head - 1`, and the copy starts at
    // `second.length - padding.length`.
    const head = third.length - padding.length;
    const { delta, file } = deltaOf(base, releaseOf(third, '1.5.0'), [
      { kind: 'download', offset: 0, bytes: head },
      { kind: 'copy', offset: second.length - padding.length, bytes: padding.length },
    ]);
    mkdirSync(at('releases/desktop-updates/deltas'), { recursive: true });
    writeFileSync(at(`releases${UPDATE_PATHS.deltaPlan(delta.sha256)}`), file);
    publish('1.5.0', third, { updateMode: 'required', deltas: [delta] });
    // Publishing a required version does not block anything by itself, as the program has not
    // checked for it yet.
    assert.notEqual((await generate()).status, 426);
    app.cloud.arm('release.no-ranges', { match: { path: /^\/releases\// } });
    assert.equal((await check(app, '1.5.0')).status, 'ready');
    // The first request is for the delta's plan. The second asks for a range, and 200 instead of
    // 206 means that the range was not honoured. The third fetches the whole installer. Ranges
    // include their last byte: with a `head` of 5000 it is bytes=0-4999.
    assert.equal(fetched(), `200 for all, 200 for bytes=0-${head - 1}, 200 for all`);
    const refused = await generate();
    assert.deepEqual([refused.status, refused.body.requiredVersion], [426, '1.5.0']);
    // The block concerns generation; the list of tasks still has to be readable.
    assert.equal((await app.request('GET', '/api/user/tasks')).status, 200);
    tell('after a failed delta the whole installer was downloaded; the required version then blocked new generations');

    // The installer ends with exit code 3, so the program that comes back is the old version, in a
    // new process.
    assert.equal(await restart(), '1.4.0');
    assert.match((await ask(app, 'info')).installError, /^上次自动安装未完成/);
    // The downloaded installer stays ready after the failure.
    assert.equal((await ask(app, 'info')).status, 'ready');
    tell('the installer failed: the old version opened again and reported the failure');

    publish('1.6.0', makeInstaller('1.6.0'), { updateMode: 'urgent' });
    app.cloud.arm('burst', { match: { path: /^\/releases\// }, times: 2 });
    assert.equal((await check(app, '1.6.0')).error, '更新下载暂时不可用，稍后会重试');
    assert.equal((await generate()).body.requiredVersion, '1.6.0');
    tell('an urgent version blocks generation even while its installer cannot be downloaded');
    // Neither the failed 1.5.0 nor the undownloaded 1.6.0 may have left an installation.
    assert.deepEqual(installations(at('应用 程序')), ['1.4.0']);
  } finally {
    // Zero must not reach `process.kill`, since it would signal this whole process group. The wait
    // lets the process disappear before `inFolder` deletes its files.
    if (running) {
      process.kill(running);
      await app.until(() => !existsSync(`/proc/${running}`));
    }
  }
}

/**
 * The final name ends in 64 hexadecimal digits and `.exe`. The `$` keeps names with a further
 * ending from matching.
 */
const INSTALLER = /app-updates\/[0-9a-f]{64}\.exe$/;
const crash = { crash: true } as const;

/** Each name begins with what the user does. */
const MOMENTS = {
  'check: the new version is about to be recorded': atDisk('before', 'rename', /app-updates\/state\.json$/),
  'check: half of the installer has arrived': atRequest('during', { path: /^\/releases\// }),
  'check: the installer is complete, but still has its temporary name': atDisk('before', 'rename', INSTALLER),
  'check: the installer has just got its final name': atDisk('after', 'rename', INSTALLER),
  'restart: everything is saved, and the installation not yet allowed': atDisk('before', 'write', /\.commit$/, crash),
  'restart: the installation has just been allowed': atDisk('after', 'write', /\.commit$/, crash),
};

/** Kills the program during updates. Only updates that the program has allowed may be installed, and it must start again. */
async function killDuringUpdates(tools: JourneyTools, place: string): Promise<void> {
  const [installed, releases] = [join(place, '应用 程序'), join(place, 'releases')];
  installProgram(installed, '1.3.0');
  const env = { DAVEDU_UPDATE_SYSTEM: 'win32-x64', DAVEDU_UPDATE_KEY: TEST_KEY };
  const kills = await startKills(tools, { as: 'demo', installed, cloud: { releases }, env });
  const { app, until } = kills;
  // Each round has its own version, so a "ready" left from an earlier round does not count.
  const isReady = async (version: string, action: Action) => {
    const { status, release } = await ask(app, action);
    return status === 'ready' && release?.version === version;
  };
  // The expected installations, oldest first. A version is added when its kill comes after the
  // permission, and its last entry is the version that must be running.
  const allowed: string[] = [];
  const versionOf = ({ number }: Round) => `1.4.${number}`;
  await kills.run({
    moments: MOMENTS,
    // For moments of a check, the version is only published, so that the download happens during
    // `work`, where the kill is due. For moments of a restart, it must be ready beforehand.
    async prepare(round) {
      const version = versionOf(round);
      app.cloud.inside.releases.publish('app', releaseInstaller(releases, cloudOrigin, version, makeInstaller(version)));
      if (round.moment.startsWith('check')) return;
      await until(() => isReady(version, 'check'));
    },
    work: ({ moment }) => ask(app, moment.startsWith('check') ? 'check' : 'restart'),
    async whileDead(round) {
      // Both restart moments end with "allowed", so the words "not yet" tell them apart. Only
      // after a given permission does an installation follow, and it has to finish while the
      // program is dead.
      if (!round.moment.endsWith('allowed') || round.moment.includes('not yet')) return;
      allowed.push(versionOf(round));
      await app.until(() => installations(installed).length === allowed.length);
    },
    async check(round) {
      const { version } = await app.page.evaluate(() => window.DaveduClientRelease!.info());
      assert.equal(version, allowed.at(-1) ?? '1.3.0');
      // Don't check for updates here: the download must continue automatically.
      if (version !== versionOf(round)) await until(() => isReady(versionOf(round), 'info'));
      // The whole list is compared, so an extra installation fails as much as a missing one. If
      // rounds 2 and 5 gave permission, it is exactly 1.4.2 and 1.4.5.
      assert.deepEqual(installations(installed), allowed);
    },
  });
  tools.tell(`only what had been allowed was installed: ${allowed.join(', ')}`);
}
