// Puts in place what the program needs and a fresh machine lacks: its packages, and a browser to draw the window.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const root = join(import.meta.dirname, '..');

/** Installs the packages when the lock file is not the one they were installed from. */
function packages() {
  const stamp = join(root, 'node_modules/.installed-from');
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  console.log('Installing packages …');
  execFileSync('npm', ['ci', '--no-audit', '--no-fund'], { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  writeFileSync(stamp, lock);
}

export const onPath = name =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .map(folder => join(folder, name))
    .find(file => existsSync(file)) ?? '';

const browserNames = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge-stable',
  'microsoft-edge',
];

/** On Linux the missing programs come from the system's packages when we may install them; else we say what to install. */
function systemPrograms(needs) {
  if (process.platform !== 'linux' || process.env.DAVEDU_BROWSER) return;
  const missing = [];
  if (needs.browser && !browserNames.some(onPath)) missing.push('chromium');
  if (needs.display && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY && !onPath('Xvfb')) missing.push('xvfb');
  if (!missing.length) return;
  const command = ['apt-get', 'install', '-y', '--no-install-recommends', ...missing, 'fonts-noto-cjk'];
  if (process.getuid?.() === 0 && onPath('apt-get')) {
    console.log(`Installing ${missing.join(' and ')} …`);
    const quiet = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
    spawnSync('apt-get', ['update'], quiet);
    if (spawnSync(command[0], command.slice(1), quiet).status === 0) return;
  }
  throw new Error(`This machine lacks ${missing.join(' and ')}. Install it with:\n  sudo ${command.join(' ')}`);
}

/** @param {{browser?: boolean, display?: boolean}} needs */
export async function prepare(needs = {}) {
  packages();
  systemPrograms(needs);
}
