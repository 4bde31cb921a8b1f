/**
 * Starting the browser takes longest, so it starts first. Everything that this file imports delays the browser, so import little
 * here. The rest of the code is loaded while the browser starts.
 */
import { join } from 'node:path';
import type { ShellApp } from './app.ts';
import { type Browser, findBrowser } from './browser.ts';
import { type ProxyListener, listenForProxy } from './proxy-listener.ts';
import { openProfile, type Profile } from './profile.ts';

interface LaunchOptions {
  app: ShellApp;
  origin: string;
  /** True for tests in which nothing appears on a screen. */
  headless: boolean;
  debugging: boolean;
}

export interface Launch {
  app: ShellApp;
  origin: string;
  listener: ProxyListener;
  profile: Profile;
  /** Undefined if the profile has to be set up first. */
  browser: Browser | undefined;
}

export async function launchBrowser({ app, origin, headless, debugging }: LaunchOptions): Promise<Launch> {
  const listener = await listenForProxy();
  const profile = openProfile(
    {
      path: findBrowser(),
      profile: join(app.folder('userData'), 'browser'),
      proxyPort: listener.port,
      fingerprint: listener.identity.fingerprint,
      headless,
      debugging,
    },
    { origin, token: `${app.name}/${app.version}`, desktop: app.folder('desktop') },
  );
  return { app, origin, listener, profile, browser: profile.needsSetUp ? undefined : profile.start() };
}
