import { spawn } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Browser } from './browser.ts';
import { findBrowser, startBrowser } from './browser.ts';
import { openEntrance } from './entrance.ts';
import { findFolders } from './folders.ts';
import type { PageSettings } from './messages.ts';
import { memoryOf } from './processes.ts';
import { openProfile } from './profile.ts';
import { serve } from './serve.ts';
import { createSession, type WindowSession } from './session.ts';
import { Signals } from './signals.ts';
import type { DesktopApp, ProcessGone } from './types.ts';
import { MainWindow } from './window.ts';

const gpuLookMs = 15_000;

export interface AppOptions {
  name: string;
  version: string;
  packaged: boolean;
  /** Folder of the main process's own files. */
  resources: string;
  /** Another user-data folder than the platform's. */
  userData?: string;
}

export interface ShellApp extends DesktopApp {
  /** The window whose browser belongs to the application. */
  adopt(window: MainWindow): void;
  /** The last thing before a new start or the end: from now on another instance may take this one's place. */
  atEnd(work: () => void): void;
  watchBrowser(browser: Browser): void;
}

export function createApp({ name, version, packaged, resources, userData }: AppOptions): ShellApp {
  const folders = findFolders(name, resources, userData);
  const signals = new Signals<{ gpu: [ProcessGone] }>();
  const holds: (() => Promise<void>)[] = [];
  let window: MainWindow | null = null;
  let browser: Browser | null = null;
  let quitting: Promise<void> | null = null;
  let startAgain = false;
  let last = () => {};

  const processes = async () => {
    const info = await browser?.protocol.send('SystemInfo.getProcessInfo').catch(() => null);
    return info?.processInfo ?? [];
  };

  const end = async () => {
    await window?.destroy();
    last();
    if (startAgain) {
      const [program = process.execPath, ...args] = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
      spawn(program, args, { detached: true, stdio: 'ignore' }).unref();
    }
    process.exit();
  };

  return {
    name,
    version,
    packaged,
    folder: key => folders[key],
    quit() {
      quitting ??= Promise.allSettled(holds.splice(0).map(hold => hold())).then(() => {
        // Nobody waits for the end itself: it takes this process with it.
        end();
      });
      return quitting;
    },
    holdQuit: work => void holds.push(work),
    relaunch() {
      startAgain = true;
      return () => {
        startAgain = false;
      };
    },
    metrics: async () => memoryOf([process.pid, ...(await processes()).map(({ id }) => id)]),
    onGpuGone: listener => signals.on('gpu', listener),
    adopt(next) {
      window = next;
    },
    atEnd(work) {
      last = work;
    },
    watchBrowser(next) {
      browser = next;
      let known = 0;
      // The browser starts its graphics process anew without a word; only its number changes.
      const look = setInterval(async () => {
        const id = (await processes()).find(({ type }) => type === 'GPU')?.id ?? 0;
        if (known && id !== known) signals.emit('gpu', { reason: 'unknown', exitCode: 0 });
        known = id;
      }, gpuLookMs);
      next.ended.then(() => clearInterval(look));
    },
  };
}

export interface ShellOptions {
  app: ShellApp;
  origin: string;
  title: string;
  settings: PageSettings;
  mayUnload(): boolean;
  /** Nothing shows on a screen; for tests. */
  headless?: boolean;
  debugging?: boolean;
}

export interface Shell {
  session: WindowSession;
  window: MainWindow;
  /** The window stands, still empty. */
  opened: Promise<void>;
}

/** Starts the browser and gives its coming window, together with the road on which its requests come. */
export async function openShell(options: ShellOptions): Promise<Shell> {
  const { app, origin, settings, headless = false, debugging = false } = options;
  const resources = app.folder('resources');
  const session = createSession({ origin, title: options.title, icon: join(resources, 'icon.png') });
  let window: MainWindow | null = null;
  const entrance = await openEntrance({
    answer: serve(session.answer),
    onForgotten: () => window?.introduceAgain(),
  });
  const start = {
    path: findBrowser(),
    profile: join(app.folder('userData'), 'browser'),
    proxyPort: entrance.port,
    fingerprint: entrance.fingerprint,
    headless,
    debugging,
  };
  const [profile, isolated, page] = await Promise.all([
    openProfile(start, { origin, title: options.title, token: `${app.name}/${app.version}`, entrance }),
    readFile(join(resources, 'in-page/isolated.js'), 'utf8'),
    readFile(join(resources, 'in-page/page.js'), 'utf8'),
  ]);
  const withSettings = (script: string) => `{const desktopSettings=${JSON.stringify(settings)};${script}}`;
  window = new MainWindow({
    origin,
    entrance,
    scripts: { isolated: withSettings(isolated), page: withSettings(page) },
    minimum: { width: 960, height: 680 },
    mayUnload: options.mayUnload,
    async launch(attempt) {
      // The installed page may be gone, removed by its user or by an update of the browser.
      const what = attempt > 2 ? await profile.withoutApp() : profile.startWith;
      const browser = startBrowser({ ...start, userAgent: profile.userAgent }, what);
      app.watchBrowser(browser);
      profile.remember(browser).catch(() => {});
      return browser;
    },
  });
  app.adopt(window);
  const opened = window.open();
  // Whoever waits for it hears of a failure, however late that is.
  opened.catch(() => {});
  return { session, window, opened };
}
