/**
 * New pages take effect at a start and are on trial at first: unless they run well for some seconds in a row, the previous pages
 * come back. During the trial, no other update of the pages can begin.
 */
import { join } from 'node:path';
import type { Fetch } from '../../road/fetch.ts';
import { isNavigationCancelled } from '../../road/workspace-loader.ts';
import { userMessageOf } from '../../road/user-message.ts';
import { messageOf } from '../../rules/failure.ts';
import type { DesktopApp, DesktopWindow } from '../../shell/types.ts';
import { runtimeFingerprint } from './ui-update-core.ts';
import { type UiUpdateStatus, UiUpdates } from './ui-updates.ts';

interface UiUpdateServiceOptions {
  app: Pick<DesktopApp, 'packaged' | 'folder'>;
  /** Folder of the installed pages. */
  bundledRoot: string;
  origin: string;
  fetcher: Fetch;
  enabled: boolean;
  getWindow(): DesktopWindow | null;
  /** Called when other pages come into use. */
  onRoot(root: string): void;
  verificationKey?: string;
}

export interface UiUpdateInfo {
  enabled: boolean;
  status: UiUpdateStatus | 'development';
  /** Identifiers of the bundle in use and of the one that waits for the next start. */
  active: string | null;
  pending: string | null;
  error: string;
}

export interface UiUpdateService {
  readonly updater: UiUpdates;
  /** The folder of page files in use. */
  root(): string;
  info(): UiUpdateInfo;
  check(): Promise<UiUpdateInfo>;
  /** Uses the waiting pages while the workspace is open, if no work is going on in it. */
  apply(): Promise<UiUpdateInfo>;
  start(): void;
  /** Resolves when no pages are being restored. A page that is loaded earlier could be one of those that failed. */
  settled(): Promise<void>;
  close(): void;
}

interface Watch {
  timer: NodeJS.Timeout;
  /** Count seconds instead of measuring time, because the time in which the computer sleeps doesn't count. */
  seconds: number;
  healthySince: number | null;
  asking: boolean;
  scriptFailed: boolean;
}

const HEALTHY_SECONDS = 10;
const STARTUP_LIMIT_SECONDS = 60;
const TEXTS = {
  script: '新版页面脚本异常，已恢复旧版',
  late: '页面更新未能正常启动，已恢复旧版',
  process: '页面进程异常，已恢复旧版',
};

const askGate = (window: DesktopWindow, operation: 'healthy' | 'prepare' | 'release') =>
  window.run('operation => globalThis.DaveduUiUpdateGate?.[operation]()', operation).then(
    answer => answer === true,
    () => false,
  );

export async function createUiUpdateService(options: UiUpdateServiceOptions): Promise<UiUpdateService> {
  const { app, bundledRoot, onRoot } = options;
  const store = new UiUpdates({
    directory: join(app.folder('userData'), 'page-updates'),
    bundledRoot,
    origin: options.origin,
    // The fingerprint covers the program's own files and the version of Node.js that runs them.
    runtime: await runtimeFingerprint(app.folder('resources'), process.version),
    fetcher: options.fetcher,
    requireBundledManifest: app.packaged,
    ...(options.verificationKey !== undefined && { verificationKey: options.verificationKey }),
  });
  let { enabled } = options;
  let applying = false;
  let watch: Watch | null = null;
  if (enabled) {
    try {
      await store.init();
    } catch (error) {
      enabled = false;
      store.root = bundledRoot;
      store.status = 'failed';
      store.error = userMessageOf(error, String(error));
    }
  }

  const existingWindow = () => {
    const window = options.getWindow();
    return window?.isDestroyed() === false ? window : null;
  };

  const info = (): UiUpdateInfo => {
    const known = store.info();
    return { ...known, status: enabled || known.status === 'failed' ? known.status : 'development', enabled };
  };

  /** Ends the watch. Returns true only to the first caller, who then decides about the bundle. */
  const endWatch = (): boolean => {
    clearInterval(watch?.timer);
    const ended = watch !== null;
    watch = null;
    return ended;
  };

  const beginWatch = () => {
    endWatch();
    if (!store.state.attempt) return;
    const timer = setInterval(look, 1000);
    timer.unref();
    watch = { timer, seconds: 0, healthySince: null, asking: false, scriptFailed: false };
  };

  let restoring = Promise.resolve();
  const restore = (message: string) => {
    restoring = store
      .rollback(message)
      .catch(error => console.warn('page_rollback_not_saved', messageOf(error)))
      .then(() => onRoot(store.root));
    return restoring;
  };

  const recover = async (message: string) => {
    if (!endWatch()) return;
    await restore(message);
    await existingWindow()?.reload();
  };

  const confirm = async () => {
    endWatch();
    try {
      await store.confirm();
    } catch {
      // A full disk isn't the pages' fault, so keep watching.
      beginWatch();
    }
  };

  async function look(): Promise<void> {
    const mine = watch;
    const window = existingWindow();
    if (!mine || !window) return;
    const late = ++mine.seconds > STARTUP_LIMIT_SECONDS;
    if (mine.scriptFailed) return recover(TEXTS.script);
    // A page that hangs never answers.
    if (mine.asking) return late ? recover(TEXTS.late) : undefined;
    mine.asking = true;
    const healthy = await askGate(window, 'healthy');
    mine.asking = false;
    if (mine !== watch || mine.scriptFailed) return;
    mine.healthySince = healthy ? (mine.healthySince ?? mine.seconds) : null;
    if (mine.healthySince !== null && mine.seconds - mine.healthySince >= HEALTHY_SECONDS) return confirm();
    if (late) return recover(TEXTS.late);
  }

  return {
    updater: store,
    root: () => store.root,
    info,
    async check() {
      if (enabled && !applying && !store.state.attempt) await store.check();
      return info();
    },

    async apply() {
      const window = existingWindow();
      if (!enabled || applying || store.checking || store.state.attempt || !store.state.pending || !window) return info();
      applying = true;
      try {
        if ((await askGate(window, 'prepare')) && (await store.activate())) {
          onRoot(store.root);
          beginWatch();
          await window.reload();
        }
      } catch (error) {
        const message = messageOf(error, String(error));
        // The load was replaced by another one, which shows the new pages as well.
        if (isNavigationCancelled(error)) return info();
        if (store.state.attempt) await recover(message);
        else {
          store.status = 'failed';
          store.error = message;
          await store.save({ ...store.state, pending: null });
        }
      } finally {
        applying = false;
        await askGate(window, 'release');
      }
      return info();
    },

    start() {
      const window = existingWindow();
      if (!enabled || !window) return;
      window.on('script-error', () => {
        if (watch) watch.scriptFailed = true;
      });
      // An error of the previous document says nothing about this one.
      window.on('navigated', () => {
        if (watch) Object.assign(watch, { scriptFailed: false, healthySince: null });
      });
      // `installGuards` makes the window load the page again, but only after `settled`.
      window.on('gone', () => void (endWatch() && restore(TEXTS.process)));
      beginWatch();
    },
    settled: () => restoring,
    close: () => void endWatch(),
  };
}
