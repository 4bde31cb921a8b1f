/** The entry of the main process: checks the cloud's address, allows one instance, opens the browser, then starts the rest. */
import {
  app,
  dialogs,
  getWindow,
  startOptions,
  invitations,
  quitWithoutAsking,
  leaving,
  libraryPlaces,
  names,
  readJson,
  withLibrary,
} from './application.ts';
import { userMessageOf } from './road/user-message.ts';
import { findLibrary } from './library/root.ts';
import { messageOf } from './rules/failure.ts';
import { checkOrigin } from './shell/flavour.ts';
import { lockInstance } from './shell/instance.ts';
import { launchBrowser } from './shell/launch.ts';
import { knowsUtf8 } from './shell/programs.ts';
import { openProtection } from './shell/protection.ts';

async function run(): Promise<void> {
  // A failed promise that nobody waits for must not end the program: other tasks, such as saving a video, continue.
  process.on('unhandledRejection', error => console.error(error));
  // Without these two lines, a signal could open the debugger's port, and the environment could switch off the certificate check.
  if (process.platform !== 'win32') process.on('SIGUSR1', () => {});
  delete process.env['NODE_TLS_REJECT_UNAUTHORIZED'];
  // End if the test or script that started this program has died. The browser then ends too, because its pipe closes.
  process.once('disconnect', startOptions.debugging ? () => process.exit() : quitWithoutAsking);
  // In a locale without UTF-8, the browser and the file dialogs can't handle Chinese file names.
  if (process.platform === 'linux' && !(await knowsUtf8())) process.env['LC_ALL'] = 'C.UTF-8';
  try {
    const origin = checkOrigin(startOptions.origin || readJson('config.json')['cloudOrigin']);
    const folders = { userData: app.folder('userData'), temp: app.folder('temp') };
    const instance = await lockInstance(folders, () => {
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
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quitWithoutAsking);

    // Find the library before the browser starts. If it is missing, the user is asked where it is, and may take any time to
    // answer. The first page can't wait that long.
    const root = withLibrary ? await findLibrary(libraryPlaces, dialogs) : '';
    if (root === null) return quitWithoutAsking();
    // The key store may ask the user for its password, so wait for the answer before the browser starts. Windows never asks, but
    // is slow: there, the browser starts at the same time.
    const protection = openProtection(names.application, folders.userData);
    if (process.platform !== 'win32') await protection;

    // The browser takes longest to start, so the rest of the code is loaded at the same time.
    const launch = await launchBrowser({ app, origin, headless: startOptions.headless, debugging: startOptions.debugging });
    const { start } = await import('./start.ts');
    await start(launch, root, protection);
  } catch (error) {
    const detail = messageOf(error, String(error));
    const message = userMessageOf(error, detail);
    console.error(detail);
    // The technical text names the folder that the user has to look at.
    const box = { type: 'error', title: '桌面版启动失败', message, detail: detail === message ? '' : detail } as const;
    await dialogs.message(box).catch(() => {});
    process.exitCode = 1;
    quitWithoutAsking();
  }
}

run();
