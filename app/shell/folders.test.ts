import { expect, it } from 'vitest';
import { registryPath } from './folders.ts';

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
