// Starts the program as users get it. That build ignores all test switches, so it is driven from outside: its cloud is a real
// https server on this machine, and its browser is started by a script that opens a debugging port for puppeteer.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { delimiter, join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { findBrowser } from '../app/shell/browser.ts';
import { createIdentity } from '../app/shell/certificate.ts';
import { createCloud } from '../cloud/index.ts';
import { answerHttpRequest } from '../cloud/remote.ts';
import { buildForUsers } from '../scripts/release/program.ts';
import { COMPILER_HELPER, workspacePage } from './harness.ts';
import { fakeDesktop } from './harness-desktop.ts';

const root = join(import.meta.dirname, '..');

/** Builds the program into `folder` and links its packages there, so that it can be started. */
export async function buildPackaged(folder: string, updateKey: string): Promise<void> {
  await buildForUsers(folder, updateKey);
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'));
}

/** Runs the simulated cloud as an https server. The cloud publishes the updates in the folder `releases`. */
export async function openSecureCloud(folder: string, releases: string) {
  const { key, cert } = createIdentity(Date.now(), 'localhost');
  const server = createServer({ key, cert }, (incoming, outgoing) => {
    if (end.unreachable) return void incoming.socket.destroy();
    void answerHttpRequest(incoming, outgoing, cloud.fetch, `${end.origin}${incoming.url}`);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const certificate = join(folder, 'cloud.pem');
  writeFileSync(certificate, cert);
  const origin = `https://localhost:${(server.address() as AddressInfo).port}`;
  const cloud = createCloud({ hosts: { cloud: origin }, releases });
  const end = {
    origin,
    certificate,
    log: cloud.log,
    unreachable: false,
    async close() {
      server.closeAllConnections();
      server.close();
      await cloud.close();
    },
  };
  return end;
}

interface PackagedApp {
  readonly page: Page;
  readonly output: string;
  start(): Promise<void>;
  quit(): Promise<void>;
}

/** `program` is the folder of the built program, which keeps its data in `folder`. */
export function packagedApp(program: string, folder: string, cloud: { origin: string; certificate: string }): PackagedApp {
  const [home, userData] = ['home', 'data'].map(name => join(folder, name)) as [string, string];
  mkdirSync(home, { recursive: true });
  const browserProgram = join(folder, 'browser');
  writeFileSync(browserProgram, `#!/bin/sh\nexec '${findBrowser()}' "$@" --headless=new --remote-debugging-port=0\n`);
  chmodSync(browserProgram, 0o755);
  const desktop = fakeDesktop(join(folder, 'desktop'));
  const env = {
    ...process.env,
    HOME: home,
    XDG_CONFIG_HOME: '',
    XDG_DATA_HOME: '',
    DBUS_SESSION_BUS_ADDRESS: '',
    PATH: desktop.path + delimiter + process.env['PATH'],
    DAVEDU_TEST_DESKTOP: desktop.path,
    DAVEDU_BROWSER: browserProgram,
    NODE_EXTRA_CA_CERTS: cloud.certificate,
    NO_PROXY: 'localhost',
  };
  let child: ChildProcess | undefined;
  let browser: Browser | undefined;
  let page: Page | undefined;
  let output = '';
  return {
    get page() {
      if (!page) throw new Error('The program has no window.');
      return page;
    },
    get output() {
      return output;
    },
    async start() {
      const started = spawn(process.execPath, [join(program, 'main.cjs'), `--user-data-dir=${userData}`], {
        env,
        stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      });
      child = started;
      for (const stream of [started.stdout, started.stderr]) stream?.on('data', part => (output += part));
      const [word] = await Promise.race([once(started, 'message'), once(started, 'exit')]);
      if ((word as { state?: string } | null)?.state !== 'open')
        throw new Error(`The program ended instead of opening.\n${output}`);
      const [port, path] = readFileSync(join(userData, 'browser/DevToolsActivePort'), 'utf8').split('\n');
      browser = await puppeteer.connect({ browserWSEndpoint: `ws://127.0.0.1:${port}${path}`, defaultViewport: null });
      page = await workspacePage(browser, cloud.origin);
      await page.evaluateOnNewDocument(COMPILER_HELPER);
      // This fails if the page is just being replaced. The next page gets the helper by the line above.
      await page.evaluate(COMPILER_HELPER).catch(() => {});
    },
    async quit() {
      await browser?.disconnect();
      if (!child || child.exitCode !== null || child.signalCode !== null) return;
      child.kill('SIGTERM');
      await once(child, 'exit');
    },
  };
}
