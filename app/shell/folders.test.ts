/*
 * Checks folder lookup in two ways: registry values are parsed from a fixed export text, and a
 * linked desktop folder is resolved inside a temporary home.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { findFolders, registryPath } from './folders.ts';

/**
 * The trailing backslash continues the value on the next line, so both must be joined before the
 * bytes are converted.
 */
const EXPORTED = [
  'Windows Registry Editor Version 5.00',
  '"Desktop"=hex(2):25,00,48,00,25,00,5c,00,\\',
  '  4c,68,62,97,00,00',
  '"Personal"="C:\\\\资料\\\\文档"',
].join('\r\n');

it.each([
  ['Desktop', 'C:\\资料\\桌面'],
  ['Personal', 'C:\\资料\\文档'],
  ['Videos', undefined],
])('reads the folder %s of Windows as %s', (name, path) => {
  expect(registryPath(EXPORTED, name, { H: 'C:\\资料' })).toBe(path);
});

it.skipIf(process.platform === 'win32')('gives the real path of a desktop folder that is a link', () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'folders-')));
  for (const name of ['home', 'disk']) mkdirSync(join(folder, name));
  symlinkSync(join(folder, 'disk'), join(folder, 'home/Desktop'));
  vi.stubEnv('HOME', join(folder, 'home'));
  // This folder has no user-dirs.dirs, so on Linux the read fails and the usual places apply.
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  const { desktop, documents } = findFolders('Test', folder);
  expect([desktop, documents]).toEqual([join(folder, 'disk'), join(folder, 'home/Documents')]);
  vi.unstubAllEnvs();
});
