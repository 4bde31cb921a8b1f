/** Packages from the npm registry: those that go into a program, and a few that only the tool needs. */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { copyFile, mkdir, readFile, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

const root = join(import.meta.dirname, '../..');
const cache = join(root, 'node_modules/.cache/release');
const QUIETLY = ['--ignore-scripts', '--no-bin-links', '--no-audit', '--no-fund', '--loglevel=error'];

export interface InstalledPackage {
  folder: string;
  name: string;
  version: string;
  licence: string;
  homepage?: string;
  /** Compiled for one system. */
  native: boolean;
}

const npm = (folder: string, ...args: string[]) =>
  execFileSync('npm', [...args, ...QUIETLY], {
    cwd: folder,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  });

/** Fills a folder of the cache once; an interrupted attempt leaves nothing that looks finished. */
async function once(name: string, fill: (folder: string) => Promise<void>): Promise<string> {
  const ready = join(cache, name);
  if (existsSync(ready)) return ready;
  const making = `${ready}.${process.pid}`;
  await mkdir(making, { recursive: true });
  await fill(making);
  // Somebody else may have finished the same.
  await rename(making, ready).catch(() => rm(making, { recursive: true }));
  return ready;
}

/** The folder of one package in one version, also when it is made for another system. */
export async function fetchPackage(name: string, version: string): Promise<string> {
  const folder = await once(
    `${name}-${version}`,
    async making => void npm(making, 'install', '--force', '--prefix', '.', `${name}@${version}`),
  );
  return join(folder, 'node_modules', name);
}

/** The locked packages that the program depends on, for another system than this one; gives their `node_modules`. */
export async function fetchDependencies(system: { platform: string; arch: string }): Promise<string> {
  const lock = await readFile(join(root, 'package-lock.json'));
  const name = `${system.platform}-${system.arch}-${createHash('sha256').update(lock).digest('hex').slice(0, 16)}`;
  const folder = await once(name, async making => {
    for (const file of ['package.json', 'package-lock.json', '.npmrc']) await copyFile(join(root, file), join(making, file));
    npm(making, 'ci', '--omit=dev', `--os=${system.platform}`, `--cpu=${system.arch}`);
  });
  return join(folder, 'node_modules');
}

/** The named packages with all that they need, as far as it is installed: what only other systems need is not. */
export function withDependencies(modules: string, names: readonly string[]): InstalledPackage[] {
  const found = new Map<string, InstalledPackage>();
  const locate = (name: string, from: string): string | undefined => {
    for (let at = from; at.length >= modules.length; at = dirname(at)) {
      const folder = join(at === modules ? at : join(at, 'node_modules'), name);
      if (existsSync(folder)) return folder;
    }
    return undefined;
  };
  const add = (name: string, from: string, optional: boolean) => {
    const folder = locate(name, from);
    if (!folder && !optional) throw new Error(`The package ${name} is missing`);
    if (!folder || found.has(folder)) return;
    const { version, license, homepage, os, dependencies, optionalDependencies } = JSON.parse(
      readFileSync(join(folder, 'package.json'), 'utf8'),
    );
    found.set(folder, { folder, name, version, licence: license ?? 'see below', homepage, native: os !== undefined });
    for (const needed of Object.keys(dependencies ?? {})) add(needed, folder, needed in (optionalDependencies ?? {}));
    for (const needed of Object.keys(optionalDependencies ?? {})) add(needed, folder, true);
  };
  for (const name of names) add(name, modules, false);
  return [...found.values()].sort((a, b) => (a.name < b.name ? -1 : 1));
}
