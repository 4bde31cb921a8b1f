/**
 * Files that are still being written, in the folder where they will stay. Their names begin with a dot, so that nobody takes them
 * for finished files.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';

const PARTIAL_NAME = /^\.保存中-[0-9a-f-]{36}\.part$/;
const inUse = new Set<string>();
const swept = new Set<string>();

/**
 * Removes what a stopped program left: it may be gigabytes, and nothing else would remove it. Once per run is enough for a
 * folder.
 */
export async function sweepPartialFiles(folder: string): Promise<void> {
  if (swept.has(folder)) return;
  swept.add(folder);
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    if (PARTIAL_NAME.test(name) && !inUse.has(path)) await rm(path, { force: true }).catch(() => {});
  }
}

/** Gives `use` a new path in the folder, and removes the file there at the end. To keep a finished file, `use` renames it. */
export async function withPartialFile<T>(folder: string, use: (path: string) => Promise<T>): Promise<T> {
  const path = join(folder, `.保存中-${randomUUID()}.part`);
  inUse.add(path);
  try {
    await mkdir(folder, { recursive: true });
    await sweepPartialFiles(folder);
    return await use(path);
  } finally {
    await rm(path, { force: true }).catch(() => {});
    inUse.delete(path);
  }
}
