import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type Browser,
  type BrowserOptions,
  killBrowser,
  readProfileFile,
  refuseOldBrowser,
  startBrowser,
  writePreferences,
} from './browser.ts';
import { prepareLinkRemoval } from './links.ts';
import { PRIVATE_PATHS } from './messages.ts';
import type { LoopbackProxy } from './proxy.ts';
import { firstPage } from './page.ts';
import type { PrivateWindowOptions } from './types.ts';

const digest = (data: Uint8Array | string) => createHash('sha256').update(data).digest();

/** Returns the id that the browser gives to an installed page. The browser computes it from the page's address. */
const appId = (origin: string) =>
  [...digest(digest(`${origin}/`)).subarray(0, 16)].map(byte => String.fromCharCode(97 + (byte >> 4), 97 + (byte & 15))).join('');

interface ProfileState {
  /** The browser's own user agent at its last start. */
  userAgent: string;
  /** The origin whose page is installed; only an installed page may draw its own title bar. */
  installed: string;
  /** Failed installs in a row. After too many, the browser isn't asked again at every start: each try takes a second. */
  failures: number;
}

const MAX_INSTALL_FAILURES = 3;

export interface Profile {
  /** True if the profile is new or its page isn't installed. After too many failed installs, a missing page no longer counts. */
  readonly needsSetUp: boolean;
  /** Reads the browser's user agent and tries to install the page, without showing a window. Fails if the browser is too old. */
  setUp(loopback: LoopbackProxy, title: string): Promise<void>;
  /** Starts the browser with the installed page, or with an empty page if none is installed. */
  start(): Browser;
  /** Makes the running browser open an empty private window without an address bar. */
  askForPrivateWindow(browser: Browser, options: PrivateWindowOptions): Promise<void>;
  /** Stores the browser's version for the next start, because the browser may have been updated. Fails only if it is too old. */
  remember(browser: Browser): Promise<void>;
  /** Call this if the installed page didn't open. Starts the browser without it. The next start installs the page again. */
  startWithoutApp(): Promise<Browser>;
}

/** The window without an installed page: the same pages, but below the system's own title bar. */
const PLAIN_WINDOW = ['--app=data:text/html,<body style="background:%23171717">'];

const FIRST_SIZE = '--window-size=1440,940';

export function openProfile(
  options: Omit<BrowserOptions, 'userAgent'>,
  { origin, token, desktop }: { origin: string; token: string; desktop: string },
): Profile {
  const file = join(options.profile, 'shell.json');
  writePreferences(options.profile, origin);
  const state: ProfileState = { userAgent: '', installed: '', failures: 0, ...readProfileFile(file) };
  const save = () => writeFile(file, JSON.stringify(state));
  // A headless browser gets a size at every start. A visible one gets it only after `setUp`: later it remembers its own size.
  let size: string[] = options.headless ? [FIRST_SIZE] : [];

  async function setUp(loopback: LoopbackProxy, title: string): Promise<void> {
    size = [FIRST_SIZE];
    // The browser adds shortcuts for an installed page to the user's desktop and menu. They would open the page without this
    // program. So on Linux the browser gets a home folder of its own here; on other systems the shortcuts are removed afterwards.
    const home = join(options.profile, 'home');
    const env =
      process.platform === 'linux'
        ? { HOME: home, XDG_DATA_HOME: join(home, 'data'), XDG_CONFIG_HOME: join(home, 'config') }
        : {};
    const removeLinks = await prepareLinkRemoval(title, desktop, appId(origin));
    let product = '';
    const browser = startBrowser({ ...options, userAgent: '', headless: true, debugging: false }, ['--app=data:,'], env);
    try {
      loopback.hold();
      ({ product, userAgent: state.userAgent } = await browser.protocol.send('Browser.getVersion'));
      const page = await firstPage(browser, loopback);
      await page.send('Page.enable');
      await page.firstLoad(origin + PRIVATE_PATHS.install);
      const manifestId = `${origin}/`;
      await browser.protocol.send('PWA.install', { manifestId, installUrlOrBundleUrl: origin + PRIVATE_PATHS.install });
      await browser.protocol.send('PWA.changeAppUserSettings', { manifestId, displayMode: 'standalone' });
      state.installed = origin;
      state.failures = 0;
    } catch {
      state.installed = '';
      state.failures++;
    }
    browser.protocol.send('Browser.close').catch(() => {});
    const late = setTimeout(() => killBrowser(browser), 5000);
    await browser.ended;
    clearTimeout(late);
    await removeLinks();
    refuseOldBrowser(product);
    await save();
  }

  const startWith = (what: string[]) =>
    startBrowser({ ...options, userAgent: state.userAgent.replace(/(?:Headless)?Chrome\//, `${token} Chrome/`) }, what);

  return {
    needsSetUp: !state.userAgent || (state.installed !== origin && state.failures < MAX_INSTALL_FAILURES),
    setUp,
    start: () => startWith([...(state.installed === origin ? [`--app-id=${appId(origin)}`] : PLAIN_WINDOW), ...size]),
    async askForPrivateWindow({ protocol }, { title, background }) {
      // A headless browser can't be asked for a private window as below, so open the window directly. It has tabs, but nobody
      // sees them.
      if (options.headless) {
        const { browserContextId } = await protocol.send('Target.createBrowserContext');
        await protocol.send('Target.createTarget', { url: 'about:blank', browserContextId, newWindow: true });
        return;
      }
      // The window bears this title until the gateway's page is there.
      const page = `data:text/html;charset=utf-8,${encodeURIComponent(`<title>${title}</title><body style="background:${background}">`)}`;
      const root = process.platform === 'linux' && process.getuid?.() === 0 ? ['--no-sandbox'] : [];
      // A second start with the same profile passes its request on to the running browser and ends.
      const wish = [`--user-data-dir=${options.profile}`, '--test-type', '--incognito', `--app=${page}`, ...root];
      spawn(options.path, wish, { stdio: 'ignore', timeout: 30_000 }).on('error', () => {});
    },
    async remember({ protocol }) {
      const product = await protocol.send('Browser.getVersion').then(
        found => found.product,
        () => '',
      );
      refuseOldBrowser(product);
      const version = /\/(\d+)/.exec(product)?.[1];
      const known = /Chrome\/(\d+)/.exec(state.userAgent)?.[1];
      if (!version || version === known) return;
      state.userAgent = state.userAgent.replace(/Chrome\/\d+/, `Chrome/${version}`);
      state.failures = 0;
      await save().catch(() => {});
    },
    async startWithoutApp() {
      await rm(file, { force: true });
      return startWith(PLAIN_WINDOW);
    },
  };
}
