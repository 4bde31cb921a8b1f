import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { writeRecord } from './record-file.ts';

const steps = vi.hoisted((): string[] => []);
vi.mock('node:fs/promises', async original => {
  const real = await original<typeof import('node:fs/promises')>();
  return {
    ...real,
    rename: (from: string, to: string) => real.rename(from, to).then(() => void steps.push('rename')),
    async open(path: string, flags: string) {
      const handle = await real.open(path, flags);
      const kind = (await handle.stat()).isFile() ? 'file' : 'folder';
      return Object.assign(handle, { sync: async () => void steps.push(`flush ${kind}`) });
    },
  };
});

// Checks only the order of the steps. A power cut would undo a rename that hasn't reached the disk, but no test can cause one.
it('flushes a record before the rename, and its folder after it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'record-'));
  await writeRecord(join(folder, 'record.json'), {});
  expect(steps).toEqual(['flush file', 'rename', ...(process.platform === 'win32' ? [] : ['flush folder'])]);
  await rm(folder, { recursive: true });
});
