/** Installs the program as a user gets it, updates it twice, and removes it: real installers, real processes, a simulated cloud. */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { DOWNLOAD_CDN, DOWNLOAD_SITE, packagePath } from '../../../app/rules/releases.ts';
import type { AppUpdateInfo } from '../../../app/updates/index.ts';
import { SAMPLE_PASSWORD } from '../../../cloud/account/accounts.ts';
import { createCloud } from '../../../cloud/index.ts';
import { signer } from '../keys.ts';
import { PROGRAM_NAME, VERSION } from '../program.ts';
import { changePage, releaseQuickly } from '../test-release.ts';
import { installBrowser } from './browser.ts';
import { openInternet } from './internet.ts';
import type { Wine } from './wine.ts';

const root = join(import.meta.dirname, '../../..');
/**
 * The path has two spaces and letters outside ASCII, so each installer run meets both. Split at
 * its spaces, the folder argument becomes `/D=C:\应用`, `程序\Davedu` and `AI`.
 */
const FOLDER = 'C:\\应用 程序\\Davedu AI';
const PROXY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
/** A Node script that waits until the file `sign` exists, and then keeps `file` open. */
const HOLD_FILE_SCRIPT = `const { existsSync, openSync } = require('fs');
  const [, file, sign] = process.argv;
  while (!existsSync(sign));
  openSync(file, 'r+');
  setInterval(() => {}, 1e6);`;

type Action = 'info' | 'check' | 'restart';
/**
 * The function runs inside the page and can't see variables of this script, so the action travels
 * as an argument. The returned promise rejects if the page has no update interface.
 */
const ask = (page: Page, action: Action) =>
  page.evaluate(action => window.DaveduClientRelease!.appUpdates!(action), action) as Promise<AppUpdateInfo>;
/**
 * Asks the running program, not the files on disk, so it shows which installation has really
 * started.
 */
const versionOf = (page: Page) => page.evaluate(async () => (await window.DaveduClientRelease!.info()).version);

/**
 * Takes one installation through its whole life in a fixed order: install, cut off an update,
 * start, refuse a second installer, update fully, update by delta, uninstall. Each stage begins
 * with what the one before left on disk or running, so the stages can't be reordered. The first
 * failed assertion rejects the promise, after the cleanup.
 */
export async function checkUpdate(wine: Wine): Promise<void> {
  const { cloudOrigin } = JSON.parse(await readFile(join(root, 'app/config.json'), 'utf8'));
  const scratch = await mkdtemp(join(tmpdir(), 'davedu-update-'));
  const webRoot = join(scratch, 'web');
  const key = signer(generateKeyPairSync('ed25519').privateKey);
  const [major, minor, patch] = VERSION.split('.').map(Number) as [number, number, number];
  // Counts up the patch number: if VERSION were 1.4.9, this would give 1.4.9, 1.4.10 and 1.4.11.
  // VERSION must consist of three plain numbers, because a suffix would turn into NaN.
  const versions = [0, 1, 2].map(step => `${major}.${minor}.${patch + step}`) as [string, string, string];

  const release = (version: string, change?: (code: string) => Promise<void>) =>
    releaseQuickly({ folder: scratch, webRoot, version, key, cloudOrigin, change });
  // The installer takes the rest of the line as its folder, without quotes. So each word of the path is an argument of its own.
  const install = (installer: string, ...args: string[]) =>
    wine.run(wine.toWindows(installer), ['/S', ...args, ...`/D=${FOLDER}`.split(' ')]);

  // The cloud reads its releases from the same folder that `release` packages into.
  const cloud = createCloud({ releases: webRoot });
  const hosts = [cloudOrigin, DOWNLOAD_SITE, DOWNLOAD_CDN].map(origin => new URL(origin).host);
  const certificates = join(scratch, 'certificates.pem');
  const internet = await openInternet(cloud.fetch, hosts, certificates);
  // Declared outside `try`, so that the cleanup can also run when a step fails before the browser
  // exists.
  let browser: Awaited<ReturnType<typeof installBrowser>> | undefined;
  try {
    console.log('Packaging three versions …');
    const first = await release(versions[0]);
    const second = await release(versions[1]);
    const third = await release(versions[2], changePage);

    const installed = wine.toHere(FOLDER);
    const firstSetup = join(webRoot, packagePath(first));
    assert.equal(await install(firstSetup), 0);
    const links = ['Desktop', 'AppData/Roaming/Microsoft/Windows/Start Menu/Programs'].map(place =>
      join(wine.home, place, `${PROGRAM_NAME}.lnk`),
    );
    // Reading rejects if a shortcut is missing, so this loop is a check.
    for (const link of links) await readFile(link);
    console.log(`✓ ${first.version} installs silently into ${FOLDER}`);

    // Keep the executable open, so that the installer waits before its last step. Then end the installer there.
    const executable = `${FOLDER}\\${PROGRAM_NAME}.exe`;
    const secondSetup = join(webRoot, packagePath(second));
    // This process opens the executable only once the installer has created `.new\resources`. It
    // never ends by itself, so it is awaited only after the `taskkill` below.
    const held = wine.node(['-e', HOLD_FILE_SCRIPT, executable, `${FOLDER}\\.new\\resources`]);
    const cutOff = install(secondSetup, '--updated');
    const isBeforeLastStep = () =>
      ['.old/resources', 'resources', `.new/${PROGRAM_NAME}.exe`].every(path => existsSync(join(installed, path)));
    // Waits up to two minutes (2400 × 50 ms) for the state in which the old resources are set
    // aside, the new ones are in place, and the new executable still lies in `.new`. After a
    // timeout both processes are still ended, and the assertion below reports it.
    for (let attempt = 0; attempt < 2400 && !isBeforeLastStep(); attempt++) await pause(50);
    await wine.run('taskkill', ['/f', '/im', basename(secondSetup), '/im', 'node.exe']);
    await Promise.all([held, cutOff]);
    assert.ok(isBeforeLastStep());

    // Set a proxy in Windows, as companies do. Through it, the program reaches the simulated cloud.
    for (const [name, type, value] of [
      ['ProxyEnable', 'REG_DWORD', '1'],
      ['ProxyServer', 'REG_SZ', `127.0.0.1:${internet.port}`],
    ] as const) {
      await wine.run('reg', ['add', PROXY, '/v', name, '/t', type, '/d', value, '/f']);
    }
    browser = await installBrowser(wine, join(installed, `${PROGRAM_NAME}.exe`));
    // Node reads extra certificates only when a process starts, so they must be given here, as a
    // Windows path.
    wine.start(executable, [], { NODE_EXTRA_CA_CERTS: wine.toWindows(certificates) });
    let page = await browser.workspace(cloudOrigin);
    assert.equal(await versionOf(page), versions[0]);
    await page.evaluate(async password => {
      const headers = { 'Content-Type': 'application/json' };
      await fetch('/auth/login', { method: 'POST', headers, body: JSON.stringify({ username: 'demo', password }) });
    }, SAMPLE_PASSWORD);
    // Starts waiting before the reload, since a quick navigation could otherwise be over before
    // anyone listens.
    await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
    page = await browser.workspace(cloudOrigin);
    console.log(
      `✓ ${versions[0]} opens its workspace, although an installation of ${versions[1]} was cut off before its last step`,
    );

    assert.notEqual(await install(firstSetup, '--updated'), 0);
    assert.equal(await versionOf(page), versions[0]);
    console.log('✓ an installer refuses to replace a program that runs, and touches nothing');

    // Each round updates the program that the round before left running, so the delta leads from
    // the second version to the third.
    for (const [next, method] of [
      [second, 'full'],
      [third, 'delta'],
    ] as const) {
      cloud.inside.releases.publish('app', next);
      await ask(page, 'check');
      let info = await ask(page, 'info');
      // `idle` also ends the loop. A check that finds no update then fails the assertion below
      // instead of being polled forever.
      while (!['ready', 'failed', 'idle'].includes(info.status)) {
        await pause(500);
        info = await ask(page, 'info');
      }
      assert.deepEqual([info.status, info.error, info.downloadMethod], ['ready', '', method]);
      // If the restart works, the program ends instead of answering.
      const ended = new Promise<string>(done => page.browser().once('disconnected', () => done('')));
      // Gives the error text if the program answers. If the call breaks off, the program may just
      // be ending: it then has five seconds to disconnect, which gives an empty string, before the
      // call's own error counts as the result.
      const refusal = ask(page, 'restart').then(
        ({ error }) => error,
        error => Promise.race([ended, pause(5000, String(error))]),
      );
      assert.equal(await Promise.race([ended, refusal]), '');
      page = await browser.workspace(cloudOrigin);
      assert.deepEqual([await versionOf(page), (await ask(page, 'info')).installError], [next.version, '']);
      const way = method === 'full' ? 'downloaded whole' : 'rebuilt from the last one by a delta';
      console.log(`✓ ${next.version}, ${way}, is installed after the restart and opens its workspace`);
    }

    await wine.run('taskkill', ['/f', '/im', `${PROGRAM_NAME}.exe`]);
    // This folder lies outside the installation folder, where the uninstaller must leave it alone.
    const works = join(wine.home, 'Desktop/Davedu素材区');
    await mkdir(works, { recursive: true });
    // The uninstaller starts a copy of itself and exits, so its exit doesn't mean that the removal has finished.
    wine.start(`${FOLDER}\\Uninstall.exe`, ['/S']);
    const left = () => [installed, ...links].filter(path => existsSync(path));
    // Allows one minute (120 × 500 ms). The assertion then compares the remaining paths, so a
    // failure names what was left behind.
    for (let attempt = 0; attempt < 120 && left().length; attempt++) await pause(500);
    assert.deepEqual(left(), []);
    assert.ok(existsSync(works));
    console.log('✓ the program is removed, and the works stay');
  } finally {
    // The scratch folder goes last, because the cloud serves its releases from there.
    browser?.close();
    internet.close();
    await cloud.close();
    await rm(scratch, { recursive: true, force: true });
  }
}
