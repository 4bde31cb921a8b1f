import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { trash } from './trash.ts';

/**
 * A file on another disk. Deleting it fails with `code`. With `isKnown`, its folder already says that it can't be changed. With
 * `isGone`, the file disappears nevertheless.
 */
const disk = vi.hoisted(() => ({ file: '', code: '', isKnown: false, isGone: false }));
vi.mock('node:fs/promises', async original => {
  const files = await original<typeof import('node:fs/promises')>();
  const fail = (code: string) => {
    throw Object.assign(new Error(code), { code });
  };
  return {
    ...files,
    access: async () => disk.isKnown && fail(disk.code),
    cp: vi.fn(files.cp),
    rename: async (from: string, to: string) => (from === disk.file ? fail('EXDEV') : files.rename(from, to)),
    async unlink(path: string) {
      if (path !== disk.file || disk.isGone) await files.unlink(path);
      if (path === disk.file) fail(disk.code);
    },
  };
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

it.runIf(process.platform === 'linux').each([
  { code: 'EROFS', isKnown: true, isGone: false, copies: 0, kept: [] },
  { code: 'EPERM', isKnown: false, isGone: false, copies: 1, kept: [] },
  { code: 'EBUSY', isKnown: false, isGone: false, copies: 1, kept: [] },
  { code: 'EBUSY', isKnown: false, isGone: true, copies: 1, kept: ['clip.mp4'] },
  { code: 'EIO', isKnown: false, isGone: false, copies: 1, kept: ['clip.mp4'] },
])(
  'after a failed deletion, keeps a copy in the trash only if the original may be gone: $code, $isGone',
  async ({ copies, kept, ...fault }) => {
    const folder = mkdtempSync(join(tmpdir(), 'trash-'));
    vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
    vi.mocked(cp).mockClear();
    Object.assign(disk, fault, { file: join(folder, 'clip.mp4') });
    writeFileSync(disk.file, 'lantern');
    await expect(trash(disk.file)).rejects.toThrow(fault.code);
    expect(cp).toHaveBeenCalledTimes(copies);
    expect(readdirSync(join(folder, 'data/Trash/files'))).toEqual(kept);
    expect(readdirSync(join(folder, 'data/Trash/info'))).toEqual(kept.map(name => `${name}.trashinfo`));
  },
);
