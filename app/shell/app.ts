import { spawn } from 'node:child_process';
import type { Browser } from './browser.ts';
import { findFolders } from './folders.ts';
import { memoryOf } from './processes.ts';
import { Signals } from './signals.ts';
import type { DesktopApp, ProcessGone } from './types.ts';
import type { MainWindow } from './window.ts';

const GPU_LOOK_MS = 15_000;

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
  /** Sets the program's window, which is closed when the program ends. */
  adopt(window: MainWindow): void;
  /** `work` runs last, right before a restart or the end. After it, another instance may start. */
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
        // Don't wait for `end`: it never returns.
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
      // When the browser restarts its graphics process, it sends no event. Only the process id changes.
      const look = setInterval(async () => {
        const id = (await processes()).find(({ type }) => type === 'GPU')?.id ?? 0;
        if (known && id !== known) signals.emit('gpu', { reason: 'unknown', exitCode: 0 });
        known = id;
      }, GPU_LOOK_MS);
      next.ended.then(() => clearInterval(look));
    },
  };
}
