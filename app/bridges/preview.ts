import { spawn } from 'node:child_process';
import { watch } from 'node:fs';
import type { Channels, DesktopWindow } from '../shell/types.ts';

const DEBOUNCE_MS = 160;

/** Loads every style sheet again, in all frames. The old one is removed only after the new one has loaded. */
const RENEW_STYLES = `() => {
  const renew = view => {
    for (const link of view.document.querySelectorAll('link[rel=stylesheet]')) {
      const address = new URL(link.href);
      address.searchParams.set('_dev', Date.now());
      const copy = link.cloneNode();
      copy.href = address.href;
      copy.onload = () => link.remove();
      copy.onerror = () => copy.remove();
      link.after(copy);
    }
    for (const frame of view.document.querySelectorAll('iframe')) {
      try { renew(frame.contentWindow); } catch {}
    }
  };
  renew(window);
}`;

/** For development builds: applies changed style sheets immediately, and tells the page about other changed page files. */
export function watchPages(root: string, window: DesktopWindow, channels: Pick<Channels, 'push'>): void {
  let resting: NodeJS.Timeout | undefined;
  const watcher = watch(root, { recursive: true }, (_event, file) => {
    if (!file) return;
    if (/\.(?:js|html)$/.test(file)) channels.push('desktop:preview-updated');
    if (!file.endsWith('.css')) return;
    clearTimeout(resting);
    resting = setTimeout(() => window.run(RENEW_STYLES).catch(() => {}), DEBOUNCE_MS);
  });
  // A build replaces the whole folder, which ends this watch. The next start watches the new folder.
  watcher.on('error', () => {});
  window.on('closed', () => {
    clearTimeout(resting);
    watcher.close();
  });
}

/** Starts a second copy of this program that uses the simulated cloud. */
export function startDemo(): void {
  const env = { ...process.env, DAVEDU_DEV: '1', DAVEDU_DEMO: '1', DAVEDU_CLOUD: '' };
  const demo = spawn(process.execPath, process.argv.slice(1, 2), { env, detached: true, stdio: 'ignore', windowsHide: true });
  demo.on('error', () => {});
  demo.unref();
}
