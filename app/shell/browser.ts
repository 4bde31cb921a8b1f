import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { Protocol } from './protocol.ts';

/** The places where browsers are installed. The window uses the installed browser, but never the user's own profile. */
function candidates(): string[] {
  const { env, platform } = process;
  const below = (roots: (string | undefined)[], ...names: string[]) =>
    roots.flatMap(root => (root ? names.map(name => join(root, name)) : []));
  if (platform === 'win32') {
    const roots = [env['PROGRAMFILES'], env['ProgramW6432'], env['ProgramFiles(x86)'], env['LOCALAPPDATA']];
    return below(roots, 'Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe');
  }
  if (platform === 'darwin') {
    return below(
      ['/Applications', join(env['HOME'] ?? '/', 'Applications')],
      'Google Chrome.app/Contents/MacOS/Google Chrome',
      'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
      'Chromium.app/Contents/MacOS/Chromium',
    );
  }
  const names = ['google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser', 'microsoft-edge-stable'];
  return ['/opt/google/chrome/chrome', ...below((env['PATH'] ?? '').split(delimiter), ...names)];
}

export function findBrowser(): string {
  const chosen = process.env['DAVEDU_BROWSER'];
  const found = chosen || candidates().find(file => existsSync(file));
  if (!found) throw new Error('找不到 Chrome、Edge 或 Chromium 浏览器，请安装后重新打开。');
  return found;
}

/** The pages use features of this version, such as `URL.parse`, and the build is made for it (scripts/build.mjs). */
const OLDEST_BROWSER = 126;

/** `product` is what the browser calls itself, such as "Chrome/126.0.6478.55". */
export function refuseOldBrowser(product: string): void {
  const version = Number(/\/(\d+)/.exec(product)?.[1] ?? OLDEST_BROWSER);
  if (version >= OLDEST_BROWSER) return;
  throw new Error(`浏览器版本 ${version} 太旧，请将 Chrome、Edge 或 Chromium 更新到 ${OLDEST_BROWSER} 或更新版本后重新打开。`);
}

/** Writes the pages' permissions into the browser's profile before the browser starts, so that it doesn't ask the user. */
export function writePreferences(profile: string, origin: string): void {
  const file = join(profile, 'Default/Preferences');
  const refused = [
    'geolocation notifications media_stream_camera media_stream_mic clipboard midi midi_sysex sensors local_fonts window_placement',
    'idle_detection serial_guard usb_guard hid_guard bluetooth_guard bluetooth_scanning payment_handler background_sync vr ar',
    'display_capture file_system_read_guard file_system_write_guard',
  ].flatMap(line => line.split(' '));
  const { port } = new URL(origin);
  const allowed = { [`${origin}${port ? '' : ':443'},*`]: { last_modified: '13300000000000000', setting: 1 } };
  const ours = {
    translate: { enabled: false },
    credentials_enable_service: false,
    browser: { enable_spellchecking: false },
    profile: {
      password_manager_enabled: false,
      default_content_setting_values: Object.fromEntries(refused.map(name => [name, 2])),
      content_settings: { exceptions: { file_system_read_guard: allowed, file_system_write_guard: allowed } },
    },
  };
  const kept = readProfileFile(file);
  if (holds(kept, ours)) return;
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(merge(kept, ours)), { mode: 0o600 });
}

/** Returns an empty object at the first start of a profile, or if the file is damaged. */
export function readProfileFile(file: string): object {
  try {
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isRecord(content) ? content : {};
  } catch {
    return {};
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const holds = (kept: unknown, wanted: unknown): boolean =>
  isRecord(wanted) ? isRecord(kept) && Object.keys(wanted).every(key => holds(kept[key], wanted[key])) : kept === wanted;

function merge(old: unknown, changes: Record<string, unknown>): Record<string, unknown> {
  const result = isRecord(old) ? { ...old } : {};
  for (const [key, value] of Object.entries(changes)) result[key] = isRecord(value) ? merge(result[key], value) : value;
  return result;
}

export interface BrowserOptions {
  path: string;
  profile: string;
  proxyPort: number;
  fingerprint: string;
  /** Empty at the first start of a profile, when the browser's own user agent isn't known yet. */
  userAgent: string;
  /** True if nothing may appear on a screen. */
  headless: boolean;
  /** Opens a port for test tools. The browser writes the port's number into its profile. Always false in builds for users. */
  debugging: boolean;
}

export interface Browser {
  readonly process: ChildProcess;
  readonly protocol: Protocol;
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
}

export function startBrowser(options: BrowserOptions, extra: string[], env: NodeJS.ProcessEnv = {}): Browser {
  const child = spawn(options.path, [...switches(options), ...extra], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // A process group of its own: a stuck browser can be ended with all its processes, and Ctrl+C reaches only this program.
    detached: process.platform !== 'win32',
    // On Linux the window shows the background of the desktop theme until the page is drawn: with a light theme it would flash
    // white. `LANGUAGE` sets the browser's language on Linux; on other systems `--lang` does.
    env: { ...process.env, GTK_THEME: 'Adwaita:dark', LANGUAGE: 'zh_CN:zh', ...env },
  });
  const ended = new Promise<Awaited<Browser['ended']>>(resolve => {
    child.once('error', () => resolve({ code: -1, signal: null }));
    child.once('exit', (code, signal) => resolve({ code, signal }));
  });
  return { process: child, protocol: new Protocol(child.stdio[3] as Writable, child.stdio[4] as Readable), ended };
}

/** Ends a browser that no longer answers, with its page processes. */
export function killBrowser({ process: child }: Browser): void {
  if (!child.pid || child.exitCode !== null || child.signalCode !== null) return;
  if (process.platform === 'win32') spawn('taskkill', ['/pid', String(child.pid), '/T', '/F'], { stdio: 'ignore' }).unref();
  else process.kill(-child.pid, 'SIGKILL');
}

const UNWANTED = [
  'AutofillServerCommunication',
  // The next four keep extra processes ready for the address bar and for new pages. The window has no address bar, and all its
  // pages share one process.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'PreloadTopChromeWebUI',
  'SpareRendererForSitePerProcess',
  // Hands every request to another thread and back, which takes longer than most of our answers do.
  'BackgroundResourceFetch',
];

function switches(options: BrowserOptions): string[] {
  return [
    '--remote-debugging-pipe',
    ...(options.debugging ? ['--remote-debugging-port=0'] : []),
    `--user-data-dir=${options.profile}`,
    `--proxy-server=http://127.0.0.1:${options.proxyPort}`,
    '--proxy-bypass-list=<-loopback>',
    `--ignore-certificate-errors-spki-list=${options.fingerprint}`,
    // Without this, a warning about the switch above covers part of the page.
    '--test-type',
    '--lang=zh-CN',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--password-store=basic',
    '--force-dark-mode',
    // The browser's own animations show the cloud's host name beside the window's buttons. Those of the pages are not touched.
    '--animation-duration-scale=0',
    ...(options.userAgent ? [`--user-agent=${options.userAgent}`] : []),
    // Exports, uploads and polls must continue while the window is covered or minimised.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // Without this, `localStorage` reaches the disk up to minutes later, and a power cut loses batches and request ids.
    '--enable-aggressive-domstorage-flushing',
    // The switches up to `--gaia-url` stop the browser's own requests: it must talk only to this program.
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    '--gaia-url=https://127.0.0.1:1',
    '--enable-features=DesktopPWAsWindowControlsOverlayWithNoToggle',
    // Lets the `application-title` tag keep the page's title out of the window's title.
    '--enable-blink-features=AppTitle',
    `--disable-features=${UNWANTED.join(',')}`,
    ...(options.headless ? ['--headless=new'] : []),
    ...(process.platform === 'linux' && process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(process.platform === 'darwin' ? ['--use-mock-keychain'] : []),
  ];
}
