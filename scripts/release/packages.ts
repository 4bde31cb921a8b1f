/** Finds and installs the npm packages that are shipped with the program. */
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { cachedFolder, npm } from '../cache.mjs';

const root = join(import.meta.dirname, '../..');

export interface InstalledPackage {
  folder: string;
  name: string;
  version: string;
  licence: string;
  homepage?: string;
  /** True if the package is compiled for one system. */
  native: boolean;
}

/** Installs the locked packages for another system in a separate folder, and returns that folder. */
export async function fetchLocked(
  name: string,
  system: { platform: string; arch: string },
  ...options: string[]
): Promise<string> {
  const lock = readFileSync(join(root, 'package-lock.json'));
  return cachedFolder(`${name}-${createHash('sha256').update(lock).digest('hex').slice(0, 16)}`, async making => {
    for (const file of ['package.json', 'package-lock.json', '.npmrc']) await copyFile(join(root, file), join(making, file));
    npm(making, 'ci', `--os=${system.platform}`, `--cpu=${system.arch}`, ...options);
  });
}

/** Returns the named packages and all their installed dependencies. Dependencies for other systems aren't installed. */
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
