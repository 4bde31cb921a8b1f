// Keeps slow downloads and other files that are slow to make in node_modules/.cache. Only their first use has to wait.
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';

const cache = join(import.meta.dirname, '../node_modules/.cache');
const NPM_OPTIONS = ['--ignore-scripts', '--no-bin-links', '--no-audit', '--no-fund', '--loglevel=error'];

/**
 * Returns the path of a folder in the cache, and fills it first if it doesn't exist. An interrupted attempt isn't used later.
 * @param {string} name
 * @param {(folder: string) => Promise<unknown>} fill
 */
export async function cachedFolder(name, fill) {
  const ready = resolve(cache, name);
  if (existsSync(ready)) return ready;
  const making = `${ready}.${process.pid}`;
  await mkdir(making, { recursive: true });
  await fill(making);
  // Another process may have made the same folder by now. Either one is complete.
  await rename(making, ready).catch(() => rm(making, { recursive: true }));
  return ready;
}

/** @type {(folder: string, ...args: string[]) => void} */
export const npm = (folder, ...args) =>
  execFileSync('npm', [...args, ...NPM_OPTIONS], {
    cwd: folder,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  });

/**
 * Installs one version of a package, even if it is made for another system, and returns its folder.
 * @param {string} name
 * @param {string} version
 */
export async function fetchPackage(name, version) {
  const folder = await cachedFolder(`packages/${name}-${version}`, async making =>
    npm(making, 'install', '--force', '--prefix', '.', `${name}@${version}`),
  );
  return join(folder, 'node_modules', name);
}
