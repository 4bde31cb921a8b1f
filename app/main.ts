/** The entry of the main process: one valid cloud, one instance, one window; then everything else. */
import {
  app,
  dialogs,
  getWindow,
  startOptions,
  invitations,
  leave,
  leaving,
  libraryPlaces,
  names,
  readJson,
  withLibrary,
} from './application.ts';
import { findLibrary } from './library/root.ts';
import { messageOf } from './rules/failure.ts';
import { checkOrigin } from './shell/flavour.ts';
import { takeInstance } from './shell/instance.ts';
import { launchBrowser } from './shell/launch.ts';
import { knowsUtf8 } from './shell/programs.ts';
import { openProtection } from './shell/protection.ts';

async function run(): Promise<void> {
  // What fails while nobody waits for it concerns its own task only. The others, and works on their way to the disk, go on.
  process.on('unhandledRejection', error => console.error(error));
  // Neither a signal nor the environment opens the debugger's port or switches the check of certificates off.
  if (process.platform !== 'win32') process.on('SIGUSR1', () => {});
  delete process.env['NODE_TLS_REJECT_UNAUTHORIZED'];
  // Nobody else would end a program whose test or start script has died. The browser ends with its pipe.
  process.once('disconnect', startOptions.debugging ? () => process.exit() : leave);
  // In a locale without UTF-8 the browser and the choosers would lose every file with a Chinese name.
  if (process.platform === 'linux' && !(await knowsUtf8())) process.env['LC_ALL'] = 'C.UTF-8';
  try {
    const origin = checkOrigin(startOptions.origin || readJson('config.json')['cloudOrigin']);
    const folders = { userData: app.folder('userData'), temp: app.folder('temp') };
    const instance = await takeInstance(folders, () => {
      if (leaving.exiting) return false;
      invitations.refresh();
      getWindow()?.bringForward();
      return true;
    });
    if (!instance) {
      process.send?.({ state: 'second' });
      return process.exit();
    }
    app.atEnd(instance.release);
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, leave);

    // The first page waits for the library, though not for long, and nobody knows when a user answers.
    const root = withLibrary ? await findLibrary(libraryPlaces, dialogs) : '';
    if (root === null) return leave();
    // The key store may ask for its password. Windows never asks, and is slow to answer: there it works beside the browser.
    const protection = openProtection(names.application, folders.userData);
    if (process.platform !== 'win32') await protection;

    // The browser takes longest, so it starts first; the services, with all their code, come in while it does.
    const launch = await launchBrowser({ app, origin, headless: startOptions.headless, debugging: startOptions.debugging });
    const { start } = await import('./start.ts');
    await start(launch, root, protection);
  } catch (error) {
    const message = messageOf(error, String(error));
    console.error(message);
    await dialogs.message({ type: 'error', title: '桌面版启动失败', message }).catch(() => {});
    process.exitCode = 1;
    leave();
  }
}

run();
