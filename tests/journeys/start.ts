/*
 * Leads one running program through sign-in, crashes, restarts and a lost cloud, and checks that
 * its window and session come through. The steps share one `app` and depend on their order: the
 * session made by the first step must survive the restart in a later one, which then signs out, so
 * the step without the cloud signs in again. Facts that the program doesn't tell, such as its
 * proxy's port, are read from the browser's command lines in `/proc`, so this needs Linux. The
 * last three steps can run at the same time, because two of them start programs of their own and
 * the third ends the shared one.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser } from '../../app/shell/browser.ts';
import type { App } from '../harness.ts';
import type { Journey, JourneyTools } from '../journey.ts';

const PROBE = { method: 'GET', path: '/auth/me' };

export default {
  title: 'The program starts, keeps its window and its session through crashes and restarts, and ends normally',
  async run(tools) {
    // Empty `LC_ALL` and `LC_CTYPE` count as unset, so `LANG` decides, and it names a locale that
    // doesn't exist. The bus address leads nowhere, so no session bus can be reached.
    const app = await tools.start({
      env: { LC_ALL: '', LC_CTYPE: '', LANG: 'xx_XX.UTF-8', DBUS_SESSION_BUS_ADDRESS: 'unix:path=/none' },
    });
    await signsIn(app, tools);
    await findsChineseNames(app, tools);
    await strangersStayOutside(app, tools);
    await secondStart(app, tools);
    await asksBeforeClosing(app, tools);
    await survivesTheCrash(app, tools);
    await keepsTheSession(app, tools);
    await waitsForTheKeyRing(app, tools);
    await opensLate(app, tools);
    await saysWhyTheCloudIsAway(app, tools);
    // The step with the hung page ends the shared program, so no step that uses `app` may follow.
    await Promise.all([refusesWrongOrigins(tools), refusesOldBrowsers(tools), letsGoOfHungPages(app, tools)]);
  },
} satisfies Journey;

async function signsIn(app: App, { tell }: JourneyTools) {
  assert.equal(await app.page.evaluate(() => document.body.hasAttribute('data-workspace-host')), true);
  const page = await app.request('GET', '/workspace.html');
  assert.equal(page.headers['x-davedu-asset'], 'bundled');
  const reply = await app.request('POST', '/auth/login', { username: 'demo', password: 'davedu-demo' });
  assert.equal(reply.status, 200);
  // Both places are checked because `document.cookie` doesn't show a cookie marked `HttpOnly`.
  assert.equal(reply.headers['set-cookie'], undefined);
  assert.equal(await app.page.evaluate(() => document.cookie), '');
  // This also checks that the main process knows who is signed in: it stores these settings for each account.
  await app.request('POST', '/api/desktop/eye-mask-settings?model=m', { mode: 'classic' });
  assert.match(readFileSync(join(app.userData, 'eye-mask-preferences.json'), 'utf8'), /demo/);
  const [entry] = app.cloud.log.find({ method: 'POST', path: '/auth/login' });
  assert.match(entry?.headers['x-client-machine'] ?? '', /^linux-[0-9a-f]{64}$/);
  assert.equal(entry?.headers['x-davedu-client'], 'desktop');
  tell("the host page came from the program's own files; signed in as demo, and no cookie reached the page");
  // The 14 characters are `linux-` and the first 8 of the 64 hexadecimal digits.
  tell(`the cloud saw ${entry?.headers['x-client-machine']?.slice(0, 14)}… as a desktop client`);
}

/** The system's locale isn't installed here, so the program gets one without Chinese. It must still read Chinese file names. */
async function findsChineseNames(app: App, { tell }: JourneyTools) {
  const path = join(app.home, '雨夜.txt');
  writeFileSync(path, '灯笼');
  // The field is never added to the document; the handle is enough to give it a file. Reading the
  // text proves that the browser found the path, not just that it took the name.
  const field = await app.page.evaluateHandle(() => Object.assign(document.createElement('input'), { type: 'file' }));
  await field.uploadFile(path);
  assert.equal(await field.evaluate(({ files }) => files?.[0]?.text()), '灯笼');
  tell('a file with a Chinese name can be read although the system’s locale isn’t installed');
}

/** Another local program must not get through the proxy, and must not be able to read the session on the disk. */
async function strangersStayOutside(app: App, { tell }: JourneyTools) {
  const port = proxyPort(app);
  // Resolves with the first line of the proxy's answer, or with `closed` if the connection ends
  // without one. The promise settles once, so the `close` that follows `destroy` changes nothing.
  // A header must bring its own line end, because the template adds only the empty line that ends
  // the request.
  const tryProxy = (header = '') =>
    new Promise<string>((resolve, reject) => {
      const socket = connect(port, '127.0.0.1', () =>
        socket.write(`CONNECT cloud.davedu.example:443 HTTP/1.1\r\nHost: cloud.davedu.example:443\r\n${header}\r\n`),
      );
      socket.once('data', data => {
        resolve(String(data).split('\r\n')[0] ?? '');
        socket.destroy();
      });
      socket.once('close', () => resolve('closed'));
      socket.once('error', reject);
    });
  // Without a credential the connection is closed without an answer; with a wrong one, as below,
  // the proxy answers 407.
  for (let times = 0; times < 5; times++) assert.equal(await tryProxy(), 'closed');
  assert.match(await tryProxy(`Proxy-Authorization: Basic ${Buffer.from('desktop:guess').toString('base64')}\r\n`), /407/);

  // The browser's own requests must still pass after the six refused attempts.
  assert.equal((await app.request('GET', '/auth/me')).status, 200);

  const files = readdirSync(app.userData, { withFileTypes: true }).filter(file => file.isFile());
  // A machine with `secret-tool` but no key ring keeps the session under a longer name.
  const session = files.find(file => file.name.startsWith('session'));
  assert.ok(session, 'the session is written as soon as somebody has signed in');
  // The mask keeps the rights of the group and of others: mode 0600 gives 0, while 0640 would give
  // 0040 and fail.
  assert.equal(statSync(join(app.userData, session.name)).mode & 0o077, 0);
  assert.doesNotMatch(readFileSync(join(app.userData, session.name), 'utf8'), /cookie|demo|session/i);
  tell('the proxy refused another program and kept working; the stored session is encrypted and only its owner can read it');
}

/** Returns the browser's processes whose command line contains the given text. */
function browserProcesses(app: App, holds: string): { id: number; line: string }[] {
  // The folders in `/proc` whose names are numbers are the processes. The browser's profile folder
  // tells this program's browser from those of programs running at the same time. An empty `holds`
  // finds all processes of that browser.
  return readdirSync('/proc').flatMap(name => {
    try {
      const line = /^\d+$/.test(name) ? readFileSync(`/proc/${name}/cmdline`, 'utf8') : '';
      return line.includes(`--user-data-dir=${app.userData}/browser`) && line.includes(holds) ? [{ id: Number(name), line }] : [];
    } catch {
      return []; // the process has ended
    }
  });
}

/**
 * Gives `NaN` if no process has the option. The port is looked up anew at each call, since a
 * restarted program has new processes.
 */
const proxyPort = (app: App) =>
  Number(browserProcesses(app, '--proxy-server')[0]?.line.match(/--proxy-server=http:\/\/127\.0\.0\.1:(\d+)/)?.[1]);

async function secondStart(app: App, { tell }: JourneyTools) {
  assert.equal(await app.startAgain(), 'second');
  tell('a second start ended and left the work to the first');
}

/** Closes the window as its close button does. */
const pressClose = (app: App) => app.page.close({ runBeforeUnload: true });

async function asksBeforeClosing(app: App, { tell }: JourneyTools) {
  await pressClose(app);
  await app.page.waitForSelector('#desktopExitModal[open]');
  await app.page.click('#desktopExitModal .primary');
  await app.page.waitForSelector('#desktopExitModal:not([open])');
  // `exitCode` stays null as long as the process runs.
  assert.equal(app.process.exitCode, null);
  tell('the close button asked; "继续创作" kept the window');
}

async function survivesTheCrash(app: App, { tell }: JourneyTools) {
  await crash(app);
  // The handle to the crashed page is of no more use, so the test has to attach to the page again.
  await app.reattach();
  assert.equal(await app.page.evaluate(() => document.body.hasAttribute('data-workspace-host')), true);
  tell('the page crashed and was automatically loaded again');

  // A new network process doesn't know the proxy's credential. The program must give it again.
  const [network] = browserProcesses(app, 'network.mojom.NetworkService');
  assert.ok(network);
  process.kill(network.id, 'SIGKILL');
  // Requests may fail while the browser starts a new network process, so a rejection and a status
  // from 500 up both mean "not yet".
  await app.until(() =>
    app.request('GET', '/auth/me').then(
      ({ status }) => status < 500,
      () => false,
    ),
  );
  tell("the browser's network process was killed, and requests still worked afterwards");
}

async function letsGoOfHungPages(app: App, { tell }: JourneyTools) {
  await app.page.evaluate(() => {
    // The timer lets `evaluate` return before the endless loop begins. Started directly, the loop
    // would keep the test waiting forever.
    setTimeout(() => {
      for (;;);
    });
  });
  await app.quit();
  assert.equal(app.process.exitCode, 0);
  tell('the page hung, and the program still ended normally');
}

async function crash(app: App) {
  const client = await app.page.createCDPSession();
  // A crashed page may never answer, so the command isn't awaited. Its rejection is caught, as it
  // would otherwise end the test run.
  client.send('Page.crash').catch(() => {});
}

async function keepsTheSession(app: App, { tell }: JourneyTools) {
  await app.quit();
  await app.start();
  assert.equal((await app.request('GET', '/auth/me')).body.user.username, 'demo');
  await app.request('POST', '/auth/logout');
  // Killing leaves no time for work at the end, so the signing out must already be on the disk
  // when the request is answered.
  await app.kill();
  await app.start();
  assert.equal((await app.request('GET', '/auth/me')).body.authenticated, false);
  // The cloud's log shows that the restarted program sent no cookie, not merely that the cloud
  // refused one. With no matching entry the result is `undefined`, which fails too.
  assert.equal(app.cloud.log.find(PROBE).at(-1)?.cookie, false);
  tell('the session was kept through a restart; after signing out it was gone, although the program was killed right away');
}

/** The user may take minutes to enter the key ring's password, but the browser's first page gives up after half a minute. */
async function waitsForTheKeyRing(app: App, { tell }: JourneyTools) {
  await app.quit();
  const [asked, answered] = [join(app.home, 'asked'), join(app.home, 'answered')];
  // Stands in for the key ring's tool: it reports that it was called, waits for the second file,
  // and then fails as if it had no answer. It stays in place, but later calls return at once
  // because that file still exists.
  const ring = `#!/bin/sh\ntouch ${asked}\nuntil [ -e ${answered} ]; do sleep 0.05; done\nexit 1\n`;
  writeFileSync(join(app.desktop.path, 'secret-tool'), ring, { mode: 0o755 });
  const started = app.start();
  await app.until(() => existsSync(asked));
  // Taken while the key ring is still waiting, but compared only after the start, so that a
  // failure doesn't leave the program hanging.
  const early = browserProcesses(app, '');
  writeFileSync(answered, '');
  await started;
  assert.deepEqual(early, []);
  tell('the browser began only when the key ring had answered');
}

/** The browser stops loading its first page after half a minute, or earlier if the proxy gets too many other connections. */
async function opensLate(app: App, { tell }: JourneyTools) {
  await app.quit();
  // `mkfifo` fails if the file exists, so no earlier step may have made the program save this
  // setting.
  const settings = join(app.userData, 'connection-mode.json');
  // The program's read of this pipe waits until the test writes to it.
  execFileSync('mkfifo', [settings]);
  const started = app.start();
  // Attaches while the start is still held up, because the test must watch the first page fail
  // before it lets the program go on.
  await app.reattach();
  const port = proxyPort(app);
  // These connections send nothing and stay open, so they use up the proxy's places and the page
  // fails early.
  for (let times = 0; times < 70; times++) connect(port, '127.0.0.1').on('error', () => {});
  await app.page.waitForFunction(() => location.protocol === 'chrome-error:');
  // Writing releases the program's read, and closing the pipe ends it, so the program gets a
  // complete, empty JSON object.
  writeFileSync(settings, '{}');
  await started;
  // If the pipe stayed, the next read of the settings would wait again.
  rmSync(settings);
  await app.page.waitForSelector('body[data-workspace-host]');
  tell('the browser had given up its first page before the program was ready, and the workspace opened anyway');
}

async function saysWhyTheCloudIsAway(app: App, { tell }: JourneyTools) {
  await app.signIn('demo');
  app.unreachable = true;
  // The query holds a made-up secret, so that the check of the report below can prove that queries
  // are left out.
  const reply = await app.request('GET', '/api/user/tasks?token=secret-of-the-query');
  assert.equal(reply.status, 503);
  assert.equal(reply.body.code, 'desktop_network_error');
  assert.ok(reply.body.error.endsWith(reply.body.diagnosticId));

  const file = join(app.home, 'report.json');
  // The answer must be ready before the menu opens the dialog.
  app.desktop.answer('导出连接诊断', file);
  await app.chooseInMenu('帮助', '导出连接诊断');
  await app.until(() => app.desktop.asked().some(({ text }) => text.startsWith('连接诊断已导出')));
  const report = readFileSync(file, 'utf8');
  assert.ok(report.includes(reply.body.diagnosticId));
  assert.doesNotMatch(report, /secret-of-the-query|davedu-demo|cookie/i);
  app.unreachable = false;
  tell(`without the cloud the page got 503 with the number ${reply.body.diagnosticId}; the exported report has it and no secret`);
}

async function refusesWrongOrigins({ start, tell }: JourneyTools) {
  // Each is close to a valid origin: one has a slash at the end, one lacks HTTPS, and one has a
  // path.
  for (const origin of ['https://cloud.davedu.example/', 'http://cloud.davedu.example', 'https://cloud.davedu.example/app']) {
    const app = await start({ open: false, env: { DAVEDU_CLOUD_ORIGIN: origin } });
    await app.ended();
    assert.match(app.output, /云端配置必须是 HTTPS origin/);
    assert.equal(app.desktop.asked()[0]?.title, '桌面版启动失败');
    assert.deepEqual(browserProcesses(app, ''), []);
  }
  tell('three wrong cloud origins were refused with "云端配置必须是 HTTPS origin", and no window opened');
}

/** Runs the installed browser, but reports a version that is too old. */
const OLD_BROWSER = `#!${process.execPath}
const { createReadStream, createWriteStream } = require('node:fs');
const stdio = ['ignore', 'ignore', 'ignore', 3, 'pipe'];
const browser = require('node:child_process').spawn('${findBrowser()}', process.argv.slice(2), { stdio });
const out = createWriteStream('', { fd: 4 });
browser.stdio[4].on('data', data => out.write(data.toString('latin1').replace(/Chrome\\/\\d+/g, 'Chrome/125'), 'latin1'));
browser.on('exit', code => process.exit(code ?? 1));
`;

async function refusesOldBrowsers({ start, tell }: JourneyTools) {
  const folder = mkdtempSync(join(tmpdir(), 'old-browser-'));
  const DAVEDU_BROWSER = join(folder, 'browser');
  // The script passes descriptor 3 on to the real browser and changes `Chrome/` with its number to
  // `Chrome/125` in what comes back on descriptor 4. Latin-1 maps each byte to one character, so
  // other bytes come through unchanged. It must be executable, as the program starts it like a
  // browser.
  writeFileSync(DAVEDU_BROWSER, OLD_BROWSER, { mode: 0o755 });
  // With another cloud, the program has to set up the browser profile again, as at a first start.
  for (const DAVEDU_CLOUD_ORIGIN of ['', 'https://another.davedu.example']) {
    const app = await start({ open: false, env: { DAVEDU_BROWSER, DAVEDU_CLOUD_ORIGIN } });
    await app.ended();
    const [question] = app.desktop.asked();
    assert.equal(question?.title, '桌面版启动失败');
    // The message has to name both the version found, 125, and the 126 it is measured against.
    assert.match(question.text, /浏览器版本 125 太旧.*126/);
    assert.deepEqual(browserProcesses(app, ''), []);
  }
  rmSync(folder, { recursive: true });
  tell('a browser of version 125 was refused, at the first start and at a later one');
}
