import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CONTINUATION_FILE, JOURNAL_FILE } from './journal-backups.ts';
import { atomicJson, atomicText, key, LibraryStorage, safeName } from './storage.ts';

let folder: string;
let storage: LibraryStorage;
let owner = 'abc';

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'library-'));
  owner = 'abc';
  storage = new LibraryStorage({
    root: join(folder, 'root'),
    legacyRoot: join(folder, 'old'),
    configFile: join(folder, 'settings.json'),
    getOwner: () => owner,
  });
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('folder and file names are made as in earlier versions', () => {
  expect(basename(storage.accountRoot('abc'))).toBe('abc-ba7816bf8f01cfea4141');
  const cases = [
    ['CON', '_CON'],
    ['lpt1.txt', '_lpt1.txt'],
    ['a/b:c', 'a_b_c'],
    ['. . ', '未命名'],
    [`${'a'.repeat(59)}. more`, `${'a'.repeat(59)}.`],
  ];
  for (const [text, name] of cases) expect(safeName(text)).toBe(name);
});

test('an older library stays in use until the user moves it', async () => {
  await mkdir(join(folder, 'old'));
  await storage.init();
  expect(storage.root).toBe(join(folder, 'old'));
  expect(JSON.parse(await readFile(join(folder, 'settings.json'), 'utf8'))).toEqual({ root: join(folder, 'old') });
});

test('once it has an account folder, the default library is recorded in the settings; if that fails, work goes on', async () => {
  await storage.init();
  await storage.exclusive(async () => {});
  expect(await readdir(folder)).toEqual(['root']);
  const makeAccount = () => mkdir(storage.accountRoot(owner));
  await storage.exclusive(makeAccount);
  expect(JSON.parse(await readFile(join(folder, 'settings.json'), 'utf8'))).toEqual({ defaultRoot: storage.root });

  await symlink(join(folder, 'nowhere'), join(folder, 'data'));
  const { root, getOwner } = storage;
  const other = new LibraryStorage({ root, getOwner, configFile: join(folder, 'data/settings.json') });
  expect(await other.exclusive(async () => 'done')).toBe('done');
});

test('a damaged record, or one of a newer version, is reported and never changed', async () => {
  const cases: [Uint8Array | string, string][] = [
    [Buffer.alloc(4096), '本地素材索引无法读取，请保留文件并重试（记录文件全部为空字节）'],
    ['', '本地素材索引无法读取，请保留文件并重试（文件内容不完整或格式异常）'],
    ['{"version":2,"projects":{},"assets":{}}', '本地素材索引版本不兼容，请更新客户端'],
    ['{"version":1', '本地素材索引无法读取，请保留文件并重试（文件内容不完整或格式异常）'],
  ];
  await mkdir(storage.accountRoot(owner), { recursive: true });
  for (const [content, message] of cases) {
    await writeFile(storage.indexPath(owner), content);
    await expect(storage.catalog(owner)).rejects.toThrow(message);
    expect(await readFile(storage.indexPath(owner))).toEqual(Buffer.from(content));
  }
  await writeFile(storage.indexPath(owner), '\ufeff{"version":1,"projects":{},"assets":{"a":{"id":"a"}}}');
  expect((await storage.catalog(owner)).assets).toEqual({ a: { id: 'a' } });
});

test('the journal keeps its last two good versions and is never replaced while damaged', async () => {
  const file = join(folder, JOURNAL_FILE);
  const version = (n: number) => ({ version: 2, results: { [n]: {} }, bindings: {} });
  for (const n of [1, 2, 3]) await atomicJson(file, version(n));
  const kept = async (name: string) => JSON.parse(await readFile(`${file}${name}`, 'utf8'));
  expect([await kept(''), await kept('.backup-1.json'), await kept('.backup-2.json')]).toEqual([
    version(3),
    version(2),
    version(1),
  ]);

  for (const wrong of [{ version: 3 }, { results: [] }, { bindings: { a: 1 } }])
    await expect(atomicJson(file, wrong)).rejects.toThrow();
  expect(await kept('')).toEqual(version(3));

  await writeFile(file, Buffer.alloc(4096));
  await expect(atomicJson(file, version(4))).rejects.toMatchObject({ localIndexReason: 'all_zero' });
  expect(await readFile(file)).toEqual(Buffer.alloc(4096));
  expect(await kept('.backup-1.json')).toEqual(version(2));
  expect((await readdir(folder)).filter(name => name.endsWith('.tmp'))).toEqual([]);
  await atomicJson(join(folder, CONTINUATION_FILE), version(5));
});

test('no path leads out of the account or through a link', async () => {
  await storage.init();
  const account = storage.accountRoot(owner);
  await mkdir(join(folder, 'elsewhere'));
  await mkdir(account, { recursive: true });
  await symlink(join(folder, 'elsewhere'), join(account, 'link'));
  for (const path of ['..', '.', '', '../other/file', '/etc/passwd']) {
    await expect(storage.resolve(owner, path)).rejects.toMatchObject({ status: 403, message: '素材路径无效' });
  }
  await expect(storage.resolve(owner, 'link/not-there.png')).rejects.toThrow('素材目录包含链接，请使用普通文件夹');

  const asset = { id: 'a1', kind: 'video', taskId: 't1' };
  const project = { id: 'p', name: 'P', folder: 'P', root: join(account, 'P') };
  const catalog = { version: 1 as const, projects: { p: project }, assets: {} };
  const find = (relative: string, more = {}) =>
    storage.resolveRecord('abc', { relative, storageProjectId: 'p', ...more }, asset, catalog);
  const mine = `名字-${key('a1')}-v1.mp4`;
  expect(await find(`P/视频/${mine}`)).toBe(join(account, 'P/视频', mine));
  const numbered = '12(2)-3.mp4';
  expect(await find(`P\\视频\\${numbered}`, { numberedFile: { assetId: 'a1', name: numbered } })).toBe(
    join(account, 'P/视频', numbered),
  );
  const refused: [string, object?][] = [
    [`Q/视频/${mine}`],
    [`P/剧本/${mine}`],
    [`P/视频/${mine}/x`],
    ['P/视频/other.mp4'],
    [`P/视频/${numbered}`],
    [`P/视频/${numbered}`, { numberedFile: { assetId: 'a2', name: numbered } }],
    [`P/图片/${numbered}`, { numberedFile: { assetId: 'a1', name: numbered } }],
  ];
  for (const [relative, more] of refused) await expect(find(relative, more)).rejects.toThrow('素材路径不属于当前项目');
  await expect(storage.resolveRecord(owner, { relative: 'x', storageProjectId: 'constructor' }, asset, catalog)).rejects.toThrow(
    '素材路径不属于当前项目',
  );
  owner = 'other';
  await expect(find(`P/视频/${mine}`)).rejects.toMatchObject({ status: 401 });
});

test('a failed change does not hold up the next', async () => {
  const order: string[] = [];
  const first = storage.exclusive(async () => {
    order.push('first');
    throw new Error('disk full');
  });
  const second = storage.exclusive(async () => order.push('second'));
  await expect(first).rejects.toThrow('disk full');
  await second;
  expect(order).toEqual(['first', 'second']);
  await atomicText(join(folder, 'note.txt'), 'x');
});

test('a save that copies unchanged assets writes the same catalog as a complete save', async () => {
  const asset = (id: string, more = {}) => ({ id, relative: '', name: '猫 "}\n    }', versions: [{ id }], ...more });
  const first = { version: 1 as const, projects: {}, assets: JSON.parse('{"__proto__":{"id":"__proto__"}}'), removed: ['x'] };
  for (let n = 0; n < 40; n++) first.assets[`a${n}`] = asset(`a${n}`, { prompt: '长'.repeat(20_000) });
  await storage.writeCatalog(owner, first);
  const text = () => readFile(storage.indexPath(owner), 'utf8');
  expect(await text()).toBe(JSON.stringify(first, null, 2));

  await new Promise(done => setTimeout(done, 60));
  const again = new LibraryStorage({ root: storage.root, configFile: storage.configFile, getOwner: () => owner });
  const catalog = await again.catalog(owner);
  expect(() => Object.assign(catalog.assets['a1'] ?? {}, { name: 'changed in place' })).toThrow();
  const changed: typeof first.assets = { ...catalog.assets, a1: asset('a1'), a99: asset('a99') };
  delete changed.a2;
  await again.writeCatalog(owner, { ...catalog, assets: changed });
  expect(await text()).toBe(JSON.stringify({ ...first, assets: changed }, null, 2));
  expect((await again.snapshot(owner)).assets['a1']).toEqual(asset('a1'));
});
