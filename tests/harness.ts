// Starts the real built program, without a screen. The cloud is simulated in this process. See README.md.
import { type ChildProcess, spawn } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Browser, ElementHandle, type Frame, type Page, type Target } from 'puppeteer-core';
import type { Fetch } from '../app/road/fetch.ts';
import { isCloudRoute } from '../app/rules/cloud-paths.ts';
import { parseRoute, type RouteKey, routes } from '../app/rules/routes.ts';
import { createCloud, type SimulatedCloud } from '../cloud/index.ts';
import { type RemoteEnd, serveCloud } from '../cloud/remote.ts';
import { SAMPLE_PASSWORD } from '../cloud/account/accounts.ts';
import { buildFolder } from '../scripts/build-folder.mjs';
import { type Desktop, fakeDesktop } from './harness-desktop.ts';
import { partsOf } from './installed-program.ts';

export const cloudOrigin = 'https://cloud.davedu.example';
/** Long enough for a busy machine. Waits end as soon as their condition holds, so only real failures take this long. */
export const MAX_WAIT_MS = 120_000;

export interface AppOptions {
  /** Signs this sample account in before `startApp` returns. */
  as?: string;
  /** Further environment variables. */
  env?: Record<string, string>;
  /** Changes to the simulated cloud; by default it is quick and its clips are tiny. */
  cloud?: Parameters<typeof createCloud>[0];
  /** Runs the program from this folder, which is arranged as an installer leaves it; see installed-program.ts. */
  installed?: string;
  /** Whether to wait until the workspace has loaded. Set it to false for starts that are meant to fail. */
  open?: boolean;
  /** Files that are loaded into the main process before its own code. */
  preload?: string[];
  /** Answers the program's requests in place of the cloud, and may pass them on to it. */
  between?(request: Request, cloud: Fetch): Promise<Response>;
}

export interface App {
  /** The simulated cloud: `arm` a scenario, read the `log`, look `inside`. */
  readonly cloud: SimulatedCloud;
  /** While true, no request of the program reaches the cloud. */
  unreachable: boolean;
  /** The workspace host page. */
  readonly page: Page;
  readonly browser: Browser;
  readonly desktop: Desktop;
  /** Folders: the user's home, the program's own data, and the media library. */
  readonly home: string;
  readonly userData: string;
  readonly library: string;
  readonly process: ChildProcess;
  /** What the program wrote to its terminal. */
  readonly output: string;
  /** Errors that no page caught, and page files that are missing. A journey fails when there are any. */
  readonly faults: string[];
  /** Opens a page of the workspace, as a click in its navigation would, and returns the page's frame. */
  open(route: RouteKey | string): Promise<Frame>;
  /** The frame of a page that is already there. */
  frame(route: RouteKey | string): Promise<Frame>;
  /** Reloads the workspace from inside the page. The program would treat puppeteer's own reload as closing the window. */
  reload(): Promise<void>;
  signIn(username: string): Promise<void>;
  signOut(): Promise<void>;
  /** A request of the page, through all layers of the program. */
  request(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<PageReply>;
  /** Chooses an entry of the application menu by its labels. */
  chooseInMenu(...labels: string[]): Promise<void>;
  /** Waits until `holds` returns true. Use this for conditions that no page shows. */
  until(holds: () => boolean | Promise<boolean>): Promise<void>;
  /** Connects to the workspace page again after its process has ended. */
  reattach(): Promise<void>;
  /** Resolves when the program has ended. */
  ended(): Promise<void>;
  /** Ends the program as the user would; everything is on disk afterwards. */
  quit(): Promise<void>;
  /** Ends the program as a power cut would. */
  kill(): Promise<void>;
  /** Starts again with the same folders and the same cloud. */
  start(options?: { open?: boolean }): Promise<void>;
  /** Starts the program again while it is running. Resolves with the state that the new start reports, normally "second". */
  startAgain(): Promise<string>;
  close(): Promise<void>;
}

export interface PageReply {
  status: number;
  headers: Record<string, string>;
  // biome-ignore lint/suspicious/noExplicitAny: tests read replies freely
  body: any;
}

/** The compiler wraps named functions in calls of `__name`. Tests send such functions into pages, where it doesn't exist. */
export const COMPILER_HELPER = 'globalThis.__name ??= value => value';

/** Finds the page that shows the workspace. Waits for it, because the window may be changing from one page to the next. */
export async function workspacePage(browser: Browser, origin: string): Promise<Page> {
  const isWorkspace = (one: Target) => one.type() === 'page' && one.url().startsWith(origin);
  const page = await (await browser.waitForTarget(isWorkspace, { timeout: MAX_WAIT_MS })).page();
  if (!page) throw new Error('The workspace has no page.');
  return page;
}

/** Puppeteer clicks at a position. So first wait until the element is enabled, has stopped moving, and isn't covered. */
const clickAtOnce = ElementHandle.prototype.click;
ElementHandle.prototype.click = async function (options) {
  await this.evaluate(async target => {
    if (!(target instanceof Element)) return;
    target.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
    // An element that never stops moving, such as a progress sign, is clicked where it is after 60 tries.
    for (let before = '', tries = 60; tries && target.isConnected; tries--) {
      await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)));
      const box = target.getBoundingClientRect();
      const top = document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2);
      const isFree = !target.matches(':disabled') && (target.contains(top) || top?.contains(target));
      const now = isFree ? JSON.stringify(box) : '';
      if (now && now === before) return;
      before = now;
    }
  });
  await clickAtOnce.call(this, options);
};

/** A browser profile that has been started once. Each app gets a copy, because the first start of a profile takes longest. */
let preparedProfile: Promise<string> | undefined;

export async function startApp(options: AppOptions = {}): Promise<App> {
  preparedProfile ??= prepareProfile();
  return startWith(await preparedProfile, options);
}

async function prepareProfile(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'davedu-profile-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const app = await startWith('', {});
  await app.quit();
  cpSync(join(app.userData, 'browser'), folder, {
    recursive: true,
    filter: file => !/Singleton|IndexedDB|Local Storage|Session Storage|DevToolsActivePort/.test(file),
  });
  await app.close();
  return folder;
}

async function startWith(profile: string, options: AppOptions): Promise<App> {
  if (!existsSync(join(buildFolder, 'main.cjs'))) throw new Error('The program is not built: run `npm run build` first.');
  const folder = mkdtempSync(join(tmpdir(), 'davedu-journey-'));
  const home = join(folder, 'home');
  const userData = join(folder, 'data');
  mkdirSync(home);
  mkdirSync(userData, { mode: 0o700 });
  if (profile) cpSync(profile, join(userData, 'browser'), { recursive: true });
  const desktop = fakeDesktop(join(folder, 'desktop'));
  const cloud = createCloud(options.cloud);
  const end: RemoteEnd = await serveCloud(request => options.between?.(request, cloud.fetch) ?? cloud.fetch(request));

  const env: NodeJS.ProcessEnv = {
    ...process.env,
    HOME: home,
    USERPROFILE: home,
    XDG_CONFIG_HOME: '',
    XDG_DATA_HOME: '',
    DBUS_SESSION_BUS_ADDRESS: '',
    PATH: desktop.path + delimiter + process.env['PATH'],
    DAVEDU_TEST_DESKTOP: desktop.path,
    DAVEDU_CLOUD: end.address,
    DAVEDU_HEADLESS: '1',
    DAVEDU_DEBUGGING: '1',
    DAVEDU_SAMPLE_WORKS: options.cloud?.sampleWorks ? '1' : '',
    ...options.env,
  };
  let child: ChildProcess;
  let browser: Browser | undefined;
  let page: Page | undefined;
  let output = '';
  const faults: string[] = [];

  const launch = () => {
    const preload = (options.preload ?? []).map(file => `--import=${pathToFileURL(file)}`);
    const { executable, resources } = options.installed
      ? partsOf(options.installed)
      : { executable: process.execPath, resources: buildFolder };
    const started = spawn(executable, [...preload, join(resources, 'main.cjs'), `--user-data-dir=${userData}`], {
      env,
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    });
    for (const stream of [started.stdout, started.stderr]) stream?.on('data', part => (output += part));
    return started;
  };
  const ended = (one: ChildProcess) =>
    one.exitCode !== null || one.signalCode !== null
      ? Promise.resolve()
      : new Promise<void>(done => one.once('exit', () => done()));
  /** Resolves with the state that the program reports, or with "ended" when it ends without a report. */
  const said = (one: ChildProcess) =>
    new Promise<string>((resolve, reject) => {
      const late = setTimeout(() => reject(new Error(`The program did not open in time.\n${output}`)), MAX_WAIT_MS);
      const done = (word: string) => {
        clearTimeout(late);
        resolve(word);
      };
      one.once('message', message => done((message as { state: string }).state));
      one.once('exit', () => done('ended'));
    });

  const attach = async () => {
    const [port, path] = readFileSync(join(userData, 'browser/DevToolsActivePort'), 'utf8').split('\n');
    const browserWSEndpoint = `ws://127.0.0.1:${port}${path}`;
    // No limit for a single call: a busy machine may answer late, and every wait has its own limit.
    browser = await puppeteer.connect({ browserWSEndpoint, defaultViewport: null, protocolTimeout: 0 });
    page = await workspacePage(browser, cloudOrigin);
    page.setDefaultTimeout(MAX_WAIT_MS);
    page.on('pageerror', error => faults.push(error instanceof Error ? (error.stack ?? error.message) : String(error)));
    page.on('response', reply => {
      const { origin, pathname } = new URL(reply.url());
      if (reply.status() === 404 && origin === cloudOrigin && !isCloudRoute(pathname)) faults.push(`${pathname} is missing.`);
    });
    await page.evaluateOnNewDocument(COMPILER_HELPER);
    await Promise.all(page.frames().map(frame => frame.evaluate(COMPILER_HELPER).catch(() => {})));
  };

  const app: App = {
    cloud,
    desktop,
    home,
    userData,
    library: join(home, 'Desktop/Davedu素材区/模拟体验'),
    get unreachable() {
      return end.unreachable;
    },
    set unreachable(value) {
      end.unreachable = value;
    },
    get page() {
      if (!page) throw new Error('The program has no window.');
      return page;
    },
    get browser() {
      if (!browser) throw new Error('The program has no window.');
      return browser;
    },
    get process() {
      return child;
    },
    get output() {
      return output;
    },
    faults,

    async open(route) {
      const address = route in routes ? (routes[route as RouteKey].paths[0] ?? '/') : route;
      const known = await app.page.evaluate(url => window.RozudovuWorkspaceHost?.navigate(url), address);
      if (!known) throw new Error(`The workspace has no page ${address}.`);
      return app.frame(route);
    },
    async frame(route) {
      const fits = (url: string) =>
        parseRoute(url, cloudOrigin)?.key === (route in routes ? route : parseRoute(route, cloudOrigin)?.key);
      const found = await app.page.waitForFrame(frame => frame !== app.page.mainFrame() && fits(frame.url()));
      await found.waitForFunction(() => document.readyState === 'complete');
      return found;
    },

    async request(method, path, body, headers) {
      return app.page.evaluate(
        async ({ method, path, body, headers }) => {
          const json = body !== undefined;
          const reply = await fetch(path, {
            method,
            headers: { ...(json && { 'Content-Type': 'application/json' }), ...headers },
            ...(json && { body: JSON.stringify(body) }),
          });
          const text = await reply.text();
          let value: unknown = text;
          try {
            value = JSON.parse(text);
          } catch {}
          return { status: reply.status, headers: Object.fromEntries(reply.headers), body: value };
        },
        { method, path, body, headers },
      );
    },
    async reload() {
      await app.page.evaluate(() => {
        Object.assign(window, { beforeReload: true });
        location.reload();
      });
      await app.page.waitForFunction(() => !('beforeReload' in window) && document.readyState === 'complete');
    },
    async signIn(username) {
      const { status, body } = await app.request('POST', '/auth/login', { username, password: SAMPLE_PASSWORD });
      if (status !== 200) throw new Error(`Signing in as ${username} failed: ${JSON.stringify(body)}`);
      // The page reloads itself, because the program treats a reload from outside as closing the window. Reset the address first:
      // it may name a project of the previous account.
      await app.page.evaluate(() => history.replaceState(null, '', '/'));
      await Promise.all([app.page.waitForNavigation(), app.page.evaluate(() => location.reload())]);
    },
    async signOut() {
      await app.request('POST', '/auth/logout');
    },

    async chooseInMenu(...labels) {
      await app.page.keyboard.press('F10');
      for (const label of labels) {
        const entry = await app.page.waitForSelector(`.desktop-menu > button ::-p-text(${label})`);
        await entry?.click();
      }
    },
    async until(holds) {
      const end = Date.now() + MAX_WAIT_MS;
      while (!(await holds())) {
        if (Date.now() > end) throw new Error(`Waited in vain for: ${holds}`);
        await pause(25);
      }
    },
    async reattach() {
      await browser?.disconnect();
      await app.until(async () => {
        // A page whose process has just ended may never answer.
        await Promise.race([attach().catch(() => {}), pause(3000)]);
        const ready = page?.evaluate(() => document.readyState === 'complete').catch(() => false) ?? false;
        return Promise.race([ready, pause(1000, false)]);
      });
    },
    ended: () => ended(child),

    async quit() {
      await browser?.disconnect();
      child.kill('SIGTERM');
      await ended(child);
    },
    async kill() {
      child.kill('SIGKILL');
      // Kill the browser, too. Left alone, it would still write everything to the disk.
      try {
        const lock = readlinkSync(join(userData, 'browser/SingletonLock'), { encoding: 'utf8' });
        process.kill(-Number(lock.split('-').at(-1)), 'SIGKILL');
      } catch (error) {
        // Early in a start there is no browser yet.
        if (!['ENOENT', 'ESRCH'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
      }
      await browser?.disconnect();
      await ended(child);
    },
    async start({ open = true } = {}) {
      child = launch();
      const word = await said(child);
      if (!open) return;
      if (word !== 'open') throw new Error(`The program ended instead of opening.\n${output}`);
      await attach();
    },
    async startAgain() {
      return said(launch());
    },

    async close() {
      if (child.exitCode === null && child.signalCode === null) await app.quit();
      await end.close();
      await cloud.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };

  try {
    await app.start({ open: options.open });
    if (options.as) await app.signIn(options.as);
    return app;
  } catch (error) {
    await app.close().catch(() => {});
    throw error;
  }
}
