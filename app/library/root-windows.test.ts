// Tests root.ts with Windows paths. A temporary folder takes the place of drive Q.
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { posix } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { NativeDialogs } from '../shell/types.ts';
import { findLibrary } from './root.ts';

const drive = vi.hoisted(() => ({ folder: '' }));
/** A network folder that never answers. */
const SILENT = vi.hoisted(() => '\\\\office\\');
vi.mock('node:path', async original => (await original<typeof import('node:path')>()).win32);
vi.mock('node:fs/promises', async original => {
  const there = (path: unknown) =>
    typeof path === 'string' && /^q:/i.test(path) ? `${drive.folder}/${path.slice(3).replaceAll('\\', '/')}` : path;
  const never = new Promise(() => {});
  const call = (member: (...args: unknown[]) => unknown, args: unknown[]) =>
    String(args[0]).startsWith(SILENT) ? never : member(...args.map(there));
  const wrapped = ([name, member]: [string, unknown]) => [
    name,
    typeof member === 'function' ? (...args: unknown[]) => call(member as never, args) : member,
  ];
  return Object.fromEntries(Object.entries(await original<object>()).map(wrapped));
});
beforeEach(async () => {
  drive.folder = await mkdtemp(posix.join(tmpdir(), 'drive-'));
});
afterEach(() => rm(drive.folder, { recursive: true, force: true }));

const HOME = 'Q:\\Users\\lin';
const ACCOUNT = 'demo-0123456789abcdef0123';
const configFile = 'Q:\\data\\settings.json';
const start = (desktop: string, ...answers: string[]) => {
  const next = async () => answers.shift() ?? '';
  const dialogs = { message: async () => (answers.length ? 1 : 2), chooseFolder: next } as unknown as NativeDialogs;
  return findLibrary({ root: `${desktop}\\Davedu素材区`, desktop, configFile }, dialogs);
};

it('finds the library after a cloud drive has moved the desktop, and makes a new one only if the user asks for it', async () => {
  const [desktop, cloud] = [`${HOME}\\Desktop`, `${HOME}\\Cloud\\桌面`];
  const account = `${desktop}\\Davedu素材区\\${ACCOUNT}`;
  await mkdir(`${account}\\a`, { recursive: true });
  await writeFile(`${account}\\素材索引.json`, JSON.stringify({ projects: { a: { root: `${account}\\a` } } }));
  expect(await start(desktop)).toBe(`${desktop}\\Davedu素材区`);
  expect(await start(cloud)).toBe(`${desktop}\\Davedu素材区`);

  await mkdir(`${HOME}\\Cloud`);
  await rename(desktop, cloud);
  expect(await start(cloud)).toBe(`${cloud}\\Davedu素材区`);
  const moved = `${cloud}\\Davedu素材区\\${ACCOUNT}`;
  expect(JSON.parse(await readFile(`${moved}\\素材索引.json`, 'utf8')).projects.a.root).toBe(`${moved}\\a`);

  await rename(`${cloud}\\Davedu素材区`, `${cloud}\\films`);
  expect(await start(cloud)).toBeNull();
  expect(await start(cloud, cloud.toLowerCase())).toBe(`${cloud}\\Davedu素材区`);
  expect(await start(cloud)).toBe(`${cloud}\\Davedu素材区`);
});

it('opens without waiting for the network folder that the library was moved away from', async () => {
  const root = 'Q:\\films\\Davedu素材区';
  for (const folder of [`${root}\\${ACCOUNT}`, 'Q:\\data']) await mkdir(folder, { recursive: true });
  await writeFile(configFile, JSON.stringify({ root, copies: [`${SILENT}Davedu素材区`] }));
  expect(await start(`${HOME}\\Desktop`)).toBe(root);
});
