import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { trash } from './trash.ts';

/** Moving or deleting the file with this path fails, as if it were on another disk that is read-only. */
const readOnly = vi.hoisted(() => ({ path: '' }));
vi.mock('node:fs/promises', async original => {
  const files = await original<typeof import('node:fs/promises')>();
  const refusing =
    <Rest extends unknown[]>(code: string, work: (path: string, ...rest: Rest) => Promise<void>) =>
    async (path: string, ...rest: Rest) => {
      if (path === readOnly.path) throw Object.assign(new Error(code), { code });
      await work(path, ...rest);
    };
  return { ...files, rename: refusing('EXDEV', files.rename), rm: refusing('EROFS', files.rm) };
});

it.runIf(process.platform === 'linux')(
  'keeps files of the same name apart in the trash, and remembers where each came from',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'trash-'));
    vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
    const bin = join(folder, 'data/Trash');
    for (const place of ['一', 'two %']) {
      mkdirSync(join(folder, place));
      writeFileSync(join(folder, place, 'clip.mp4'), place);
      await trash(join(folder, place, 'clip.mp4'));
      expect(existsSync(join(folder, place, 'clip.mp4'))).toBe(false);
    }
    expect(readdirSync(join(bin, 'files')).sort()).toEqual(['clip.2.mp4', 'clip.mp4']);
    expect(readFileSync(join(bin, 'files/clip.2.mp4'), 'utf8')).toBe('two %');
    const record = readFileSync(join(bin, 'info/clip.2.mp4.trashinfo'), 'utf8');
    expect(decodeURIComponent(/^Path=(.*)$/m.exec(record)?.[1] ?? '')).toBe(join(folder, 'two %', 'clip.mp4'));
    await expect(trash(join(folder, 'missing.mp4'))).rejects.toThrow();
    expect(readdirSync(join(bin, 'info'))).toHaveLength(2);

    const cutInsideEmoji = join(folder, '灯笼🏮'.slice(0, -1));
    writeFileSync(cutInsideEmoji, '');
    await trash(cutInsideEmoji);
    expect(existsSync(cutInsideEmoji)).toBe(false);
  },
);

it.runIf(process.platform === 'linux')('keeps a complete, restorable copy if the original can’t be deleted', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'trash-'));
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
  readOnly.path = join(folder, 'clip.mp4');
  writeFileSync(readOnly.path, 'lantern');
  await expect(trash(readOnly.path)).rejects.toThrow('EROFS');
  expect(readFileSync(join(folder, 'data/Trash/files/clip.mp4'), 'utf8')).toBe('lantern');
  expect(readdirSync(join(folder, 'data/Trash/info'))).toEqual(['clip.mp4.trashinfo']);
});
