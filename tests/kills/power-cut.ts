import { existsSync, readdirSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { join, sep } from 'node:path';

export const filesBelow = (folder: string): string[] =>
  existsSync(folder)
    ? readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter(entry => entry.isFile())
        .map(entry => join(entry.parentPath, entry.name))
    : [];

/** A power cut loses what wasn't flushed; killing a process doesn't. So this cuts the files back to their flushed size. */
export function dropUnflushed(list: string, folders: string[]): void {
  const lines = readFileSync(list, 'utf8').split('\n').slice(0, -1);
  const safeSizes = new Map(lines.map(line => JSON.parse(line) as [id: string, safeSize: number | null]));
  // The browser writes its profile itself, and its flushes aren't recorded.
  for (const file of folders.flatMap(filesBelow).filter(file => !file.includes(`${sep}browser${sep}`))) {
    const entry = statSync(file, { throwIfNoEntry: false });
    const safeSize = entry && safeSizes.get(`${entry.ino}:${entry.birthtimeMs}`);
    if (entry && typeof safeSize === 'number' && safeSize < entry.size) truncateSync(file, safeSize);
  }
}
