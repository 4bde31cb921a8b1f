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

// No kill shows a rename that a power cut would undo.
it('a record counts as written only when its bytes, and then its name, have reached the disk', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'record-'));
  await writeRecord(join(folder, 'record.json'), {});
  expect(steps).toEqual(['flush file', 'rename', ...(process.platform === 'win32' ? [] : ['flush folder'])]);
  await rm(folder, { recursive: true });
});
