import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { openProxy } from './proxy.ts';
import type { Launch } from './launch.ts';
import type { PageSettings } from './messages.ts';
import { createSession, type WindowSession } from './session.ts';
import { MainWindow } from './window.ts';

interface ShellOptions {
  title: string;
  settings: PageSettings;
  mayUnload(): boolean;
}

export interface Shell {
  session: WindowSession;
  window: MainWindow;
  /** Resolves when the window is open. It is still empty then. */
  opened: Promise<void>;
}

/** Opens the program's window, and creates the session that answers the window's requests. */
export async function openShell(launch: Launch, { title, settings, mayUnload }: ShellOptions): Promise<Shell> {
  const { app, origin, profile } = launch;
  const resources = app.folder('resources');
  const session = createSession({ origin, title, icon: join(resources, 'icon.png') });
  let window: MainWindow | null = null;
  const loopback = openProxy(launch.listener, { answer: session.answer, onForgotten: () => window?.giveCredentialAgain() });
  const script = async (name: string) =>
    `{const desktopSettings=${JSON.stringify(settings)};${await readFile(join(resources, 'in-page', name), 'utf8')}}`;
  const [isolated, page] = await Promise.all([script('isolated.js'), script('page.js')]);
  if (profile.needsSetUp) await profile.setUp(loopback, title);
  let running = launch.browser;
  let remembered = Promise.resolve();
  window = new MainWindow({
    origin,
    loopback,
    scripts: { isolated, page },
    minimum: { width: 960, height: 680 },
    mayUnload,
    async launch(attempt) {
      // After two failed starts, open the window without the installed web page: a browser update may have removed that page.
      const browser = running ?? (attempt > 2 ? await profile.startWithoutApp() : profile.start());
      running = undefined;
      app.watchBrowser(browser);
      remembered = profile.remember(browser);
      remembered.catch(() => {});
      return browser;
    },
  });
  app.adopt(window);
  const opened = window.open().then(() => remembered);
  // A failure must not count as unhandled. Those who wait for `opened` still get it, however late.
  opened.catch(() => {});
  return { session, window, opened };
}
