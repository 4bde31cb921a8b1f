/**
 * Files that are being written, beside the place where they will stay. They begin with a dot, carry no asset's key, and so are
 * never taken for anybody's work.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';

const FORM = /^\.保存中-[0-9a-f-]{36}\.part$/;
const inUse = new Set<string>();
const swept = new Set<string>();

/** What a stopped program left: gigabytes, perhaps, that nobody else would ever remove. Once for each folder is enough. */
export async function sweepPartialFiles(folder: string): Promise<void> {
  if (swept.has(folder)) return;
  swept.add(folder);
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    if (FORM.test(name) && !inUse.has(path)) await rm(path, { force: true }).catch(() => {});
  }
}

/** Gives `use` a new path in the folder. Whatever is there afterwards goes; what was finished has got its own name by then. */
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
