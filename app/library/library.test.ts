/*
 * Runs a real `MediaLibrary` on a fresh temporary folder for each test, and compares its replies
 * with the files that are then on the disk. `testCloud` stands for the cloud: it answers from
 * `files` and notes the requests in `asked`. Most steps go through `call`, which sends a request
 * as a page would; saving videos, renaming, deleting and moving use the library's own methods. The
 * account, the projects and the cloud's files are shared variables that the library reads through
 * callbacks, so a test can change them between two steps or in the middle of a download. The steps
 * of a test build on each other, so their order matters.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { removeLeftovers } from './leftovers.ts';
import { type AssetInput, type LibraryOptions, MediaLibrary } from './media-library.ts';
import { video, picture, testCloud } from './test-media.ts';

const ORIGIN = 'https://cloud.test';
/**
 * `beforeEach` resets these variables. The callbacks in `make` read them at the time of the call,
 * so a new value also takes effect for a library that exists already: setting `owner` switches the
 * account, and `files = {}` empties the cloud.
 */
let folder: string;
let owner: string;
let library: MediaLibrary;
let asked: string[];
let files: Parameters<typeof testCloud>[0];
const projects = new Map<string, string>();

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'library-'));
  [owner, asked, files] = ['amy', [], {}];
  projects.clear();
  projects.set('p', '分镜');
  // `trashItem` moves files into this folder with `rename`, which doesn't create a missing target
  // folder.
  await mkdir(join(folder, 'trash'));
  library = make();
  await library.init();
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Builds a library on the test's folder without calling `init`. `options` comes last and so
 * replaces the defaults. A second call makes another library on the same files, like a restart of
 * the program.
 */
function make(options: Partial<LibraryOptions> = {}): MediaLibrary {
  const made = new MediaLibrary({
    root: join(folder, 'root'),
    configFile: join(folder, 'settings.json'),
    origin: ORIGIN,
    networkFetch: request => testCloud(files, asked)(request),
    getOwner: () => owner,
    trashItem: path => rename(path, join(folder, 'trash', basename(path))),
    showItemInFolder: () => {},
    ...options,
  });
  // Replaces the project lookup on this one object. Only ids in `projects` exist; for any other id
  // the answer is null, which the library must treat as a project that it can't confirm.
  made.getProject = async (_owner, id) => (projects.has(id) ? { id, name: projects.get(id) ?? '' } : null);
  return made;
}

/** Sends a page's request and returns the reply. */
async function call(
  method: string,
  path: string,
  body?: unknown,
  headers: Record<string, string> = { 'X-Workspace-Owner': owner },
) {
  // A missing body must stay undefined: `Request` refuses a GET or HEAD request that has one.
  const request = new Request(ORIGIN + path, { method, headers, body: body === undefined ? undefined : JSON.stringify(body) });
  const reply = await library.handle(request);
  // Null means that the library gave no reply at all, which differs from a reply with an error.
  // Several tests rely on this difference.
  if (!reply) return null;
  const type = reply.headers.get('content-type') ?? '';
  const value = type.includes('json') ? await reply.json() : Buffer.from(await reply.arrayBuffer());
  return { status: reply.status, headers: reply.headers, value };
}
/**
 * `input` comes last, so a case names only what differs from a valid picture in project `p`.
 */
const upload = (input: AssetInput) =>
  call('POST', '/api/library/assets', { name: '猫咪', kind: 'image', projectId: 'p', dataUrl: picture(1).dataUrl, ...input });
const listed = async () =>
  (await call('GET', '/api/library/assets?storage=local'))?.value.assets.map((asset: { id: string }) => asset.id);
/**
 * Gives the path by name, without asking the library where the project is. So it still points to
 * `分镜` after a test has moved the project away or put another folder there.
 */
const inProject = (...path: string[]) => join(library.accountRoot(owner), '分镜', ...path);
const request = () => new Request(ORIGIN);
const RESULT = { id: 'auto-1', projectId: 'p', taskId: 't1', name: '12' };
const saveVideo = (input = {}) => library.saveResult(owner, { ...RESULT, ...input }, request());

test('an upload is stored in the project folder, and edits keep its file', async () => {
  expect(await upload({ id: 'abc' })).toMatchObject({ status: 200, value: { ok: true, asset: { version: 1, inLibrary: true } } });
  const [name = ''] = await readdir(inProject('图片'));
  // The 20 hex digits are the key of the id `abc`. `removeLeftovers` finds the asset of a file by
  // this part of the name, so the pattern there must keep fitting the names made here.
  expect(name).toMatch(/^猫咪-ba7816bf8f01cfea4141-v1-[0-9a-f]{8}\.png$/);
  expect(await readFile(inProject('图片', name))).toEqual(picture(1).bytes);
  expect(JSON.parse(await readFile(inProject('项目.json'), 'utf8'))).toMatchObject({ id: 'p', name: '分镜', owner });

  const edit = { name: '小猫', version: 1 };
  const put = (body: object) => call('PUT', '/api/library/assets/abc', body);
  expect((await put(edit))?.value).toMatchObject({ asset: { name: '小猫', version: 2, originalName: '猫咪' } });
  // The same edit arrives again, still with version 1 although the asset is at 2. It counts as a
  // repeated request and makes no version 3. The next line sends another name with the same old
  // version, and that is a conflict.
  expect((await put(edit))?.value).toMatchObject({ duplicate: true, asset: { version: 2 } });
  expect(await put({ ...edit, name: '大猫' })).toMatchObject({ status: 409, value: { error: '素材已更新，请刷新后重试' } });
  expect((await upload({ id: 'abc', name: 'again' }))?.value).toMatchObject({ duplicate: true, asset: { name: '小猫' } });
  // An edit changes the name only in the catalog. Both versions share the one file, which keeps
  // its first name.
  expect(await readdir(inProject('图片'))).toEqual([name]);
  expect((await call('GET', '/api/library/assets/abc/versions'))?.value.versions).toHaveLength(2);
});

test('what cannot be saved is refused and leaves no files', async () => {
  // Each case spoils one thing in an otherwise valid upload. The last two pass a check of the
  // plain fields and fail on the content: text that claims to be a PNG, and a picture that claims
  // to be audio.
  const cases: [AssetInput, number, string][] = [
    [{ kind: 'movie' }, 400, '素材类型无效'],
    [{ name: 'x'.repeat(161) }, 400, '素材名称或提示词长度无效'],
    [{ id: '../x' }, 400, '素材编号无效'],
    [{ projectId: 'a b' }, 400, '项目编号无效'],
    [{ projectId: 'other' }, 503, '无法确认项目，请联网后重试'],
    [{ skillPackage: {} }, 400, '文件包只能保存为 Skill 或模板'],
    [{ dataUrl: `data:image/png;base64,${btoa('a text')}` }, 422, '返回内容不是支持的图片、音频或视频，未确认保存'],
    [{ kind: 'audio' }, 422, '文件内容与素材类型不一致'],
  ];
  for (const [input, status, error] of cases)
    expect(await upload({ id: 'x', ...input })).toMatchObject({ status, value: { error } });
  expect(await listed()).toEqual([]);
  // `readdir` would fail if the folder didn't exist. So this also shows that a refused upload may
  // leave the project's folders behind, but no file in them.
  expect(await readdir(inProject('图片'))).toEqual([]);
  expect(await readdir(inProject('音频'))).toEqual([]);
});

// A plain object inherits members with these names. A lookup that doesn't check for own keys would
// find an asset or a project that nobody saved, and `__proto__` as a key could even be lost on
// writing.
test('ids such as "constructor" are ordinary ids', async () => {
  for (const id of ['constructor', '__proto__', 'toString']) {
    expect(await call('GET', `/api/library/assets/${id}`)).toBeNull();
    projects.set(id, id);
    expect((await upload({ id, projectId: id }))?.value).toMatchObject({ ok: true, asset: { id, projectName: id } });
    expect((await call('GET', `/api/library/assets/${id}`))?.value.asset.id).toBe(id);
  }
  expect((await listed()).sort()).toEqual(['__proto__', 'constructor', 'toString']);
});

test('project folders are named after their project and never take over a folder that exists', async () => {
  // A folder with the project's name is there before the project is. So `p` must get `分镜 (2)`, and
  // `a`, which has the same name, gets `分镜 (3)`.
  await mkdir(inProject(), { recursive: true });
  await writeFile(inProject('mine.txt'), 'mine');
  // The results fit a cut at 60 UTF-16 units. Here 58 characters, a dot and a space make 60, and
  // the dot and space at the end are then dropped: 58 remain. For `d`, 59 characters and an emoji
  // of two units make 61; half an emoji can't stay, so 59 remain.
  const long = `${'长'.repeat(58)}. 😀尾`;
  const names: [string, string][] = [
    ['p', '分镜 (2)'],
    ['a', '分镜 (3)'],
    ['b', '___'],
    ['c', '长'.repeat(58)],
    ['d', `${'长'.repeat(59)}`],
    ['', '未分类素材'],
  ];
  for (const [id, name] of [
    ['a', '分镜'],
    ['b', '/:?'],
    ['c', long],
    ['d', `${'长'.repeat(59)}😀`],
  ] as const)
    projects.set(id, name);
  // The order of `names` matters: `p` has to be saved before `a` to get the lower number. The
  // empty id at the end stands for assets without a project, which have a folder of their own.
  for (const [projectId, name] of names) {
    await upload({ projectId });
    expect(await readdir(join(library.accountRoot(owner), name)), name).toEqual(
      expect.arrayContaining(['剧本', '图片', '视频', '音频']),
    );
  }
  expect(await readdir(inProject())).toEqual(['mine.txt']);
});

test('stored files are served whole or in parts, and refused when they are incomplete', async () => {
  // The name has a slash and half of an emoji. Neither may reach the download header:
  // `encodeURIComponent` throws on a lone surrogate. The expected name below is `a_b.png`.
  await upload({ id: 'a', name: 'a/b\ud83d' });
  const { bytes } = picture(1);
  const path = '/api/library/assets/a/content?version=1';
  const tag = `"${createHash('sha256').update(bytes).digest('hex')}"`;
  // Ranges count from 0 and include their end, so `0-3` is four bytes, and `-4` means the last
  // four. A range that starts at the length is past the last byte: 416. An `If-Range` tag that
  // doesn't fit means that the page has another file, so it gets the whole one. Two ranges in one
  // request are refused.
  const cases: [Record<string, string>, number, Buffer | null, string | null][] = [
    [{}, 200, bytes, null],
    [{ Range: 'bytes=0-3' }, 206, bytes.subarray(0, 4), `bytes 0-3/${bytes.length}`],
    [{ Range: 'bytes=-4' }, 206, bytes.subarray(-4), `bytes ${bytes.length - 4}-${bytes.length - 1}/${bytes.length}`],
    [{ Range: 'bytes=0-3', 'If-Range': tag }, 206, bytes.subarray(0, 4), `bytes 0-3/${bytes.length}`],
    [{ Range: 'bytes=0-3', 'If-Range': '"other"' }, 200, bytes, null],
    [{ Range: `bytes=${bytes.length}-` }, 416, null, `bytes */${bytes.length}`],
    [{ Range: 'bytes=0-1,3-4' }, 416, null, `bytes */${bytes.length}`],
  ];
  for (const [headers, status, body, range] of cases) {
    const reply = await call('GET', path, undefined, headers);
    expect([reply?.status, reply?.headers.get('content-range')], JSON.stringify(headers)).toEqual([status, range]);
    if (body) expect([reply?.value, reply?.headers.get('etag')]).toEqual([body, tag]);
  }
  const saved = await call('HEAD', `${path}&download=1`);
  expect(saved?.headers.get('content-disposition')).toBe("attachment; filename*=UTF-8''a_b.png");
  // A HEAD reply has no body, but it still gives the full length.
  expect([saved?.value.length, saved?.headers.get('content-length')]).toEqual([0, String(bytes.length)]);

  const [name = ''] = await readdir(inProject('图片'));
  // The file is now shorter than the catalog says. It must be refused with 409 rather than served
  // as if it were whole.
  await truncate(inProject('图片', name), 5);
  expect(await call('GET', path)).toMatchObject({ status: 409, value: { error: '本地文件不完整，请从原文件重新导入' } });
  await rm(inProject('图片', name));
  expect(await call('GET', path)).toMatchObject({ status: 404 });
  // A link in place of the file must not be followed, or the library would serve a file from
  // outside its folder. The file was removed first because `symlink` doesn't replace an existing
  // name.
  await symlink('/etc/passwd', inProject('图片', name));
  expect(await call('GET', path)).toMatchObject({ status: 403 });
});

test('only the signed-in account is answered, and a change must name the account whose list the user saw', async () => {
  await upload({ id: 'a' });
  // A wrong account is refused even for reading. For a change, a missing header is refused as
  // well: the ids might come from a list that the user saw under another account.
  const cases: [string, string, Record<string, string>, number, string][] = [
    ['GET', '/api/library/assets', { 'X-Workspace-Owner': 'bob' }, 409, '账号已切换'],
    ['POST', '/api/library/assets/remove', {}, 409, '请刷新素材列表后重试'],
    ['POST', '/api/desktop-storage/delete', {}, 409, '请刷新本地文件列表后重试'],
    ['PUT', '/api/library/assets/skill-1/note', {}, 409, '请刷新个人库后重试'],
    ['PUT', '/api/desktop-storage/status', {}, 405, '不支持的操作'],
    ['GET', '/api/library/assets/a/b/c', {}, 404, '素材地址无效'],
  ];
  for (const [method, path, headers, status, error] of cases)
    expect(await call(method, path, method === 'GET' ? undefined : { ids: ['a'] }, headers)).toMatchObject({
      status,
      value: { error },
    });
  expect(await call('GET', '/api/user/video-upscales/x/content')).toBeNull();
  expect(await call('GET', '/api/library/assets?storage=cloud')).toBeNull();
  owner = '';
  // The headers are given as empty on purpose. The default would send the account's name, which is
  // now an empty text.
  expect(await call('GET', '/api/library/assets/a', undefined, {})).toMatchObject({ status: 401 });
});

test('the list has the local assets and those of the cloud', async () => {
  await upload({ id: 'a' });
  await upload({ id: 'hidden' });
  await call('DELETE', '/api/library/assets/hidden');
  // The library has never stored this id, but it must remember the deletion. The cloud goes on
  // listing the asset, and the list has to hide it.
  await call('DELETE', '/api/library/assets/only-cloud');
  const cloud = ['a', 'hidden', 'only-cloud', 'c'].map(id => ({ id }));
  files['/api/library/assets'] = () => Response.json({ assets: cloud, nextOffset: 20 });
  const list = async (query = '') => {
    const { assets, ...rest } = (await call('GET', `/api/library/assets${query}`))?.value ?? {};
    return [assets.map((asset: { id: string }) => asset.id), rest];
  };
  // `a` is both local and in the cloud and appears once. `nextOffset` is passed on from the
  // cloud's reply.
  expect(await list()).toEqual([['a', 'c'], { ok: true, cloudWarning: '', nextOffset: 20 }]);
  // Local assets belong to the first page only. `a` is left out here although the cloud's reply
  // has it again, so a page that loads more doesn't show it twice.
  expect(await list('?offset=20')).toMatchObject([['c'], {}]);
  files = {};
  expect(await list()).toEqual([['a'], { ok: true, cloudWarning: '云端素材暂时无法读取，历史本地素材仍可使用' }]);
  // With `storage=local` the cloud isn't needed, so there is no warning although it still has
  // nothing to answer with.
  expect(await list('?storage=local&projectId=other')).toEqual([[], { ok: true, cloudWarning: '' }]);
});

test('editing a cloud asset makes a local copy', async () => {
  const dataUrl = '/api/library/assets/c/content?version=4';
  files['/api/library/assets/c'] = () =>
    Response.json({ asset: { id: 'c', kind: 'image', name: '云', projectId: 'p', version: 4, dataUrl } });
  files['/api/library/assets/c/content'] = picture(3).bytes;
  // The local copy continues the cloud's count: version 4 becomes 5. The `_cloudVersion` that the
  // page sends has no influence on that.
  const edited = await call('PUT', '/api/library/assets/c', { name: '新名', version: 4, _cloudVersion: 90 });
  expect(edited?.value).toMatchObject({ asset: { name: '新名', version: 5, cloudOriginal: true } });
  // Only the new version is local. For the old one the library gives no reply, rather than the
  // content of another version.
  expect(await call('GET', '/api/library/assets/c/content?version=4')).toBeNull();
  expect((await call('GET', '/api/library/assets/c/content?version=5'))?.value).toEqual(picture(3).bytes);
  // Each line starts with the method. Only GET requests went out, so the original in the cloud was
  // not changed.
  expect(asked.every(line => line.startsWith('GET'))).toBe(true);
});

test('a note on a Skill has its own version', async () => {
  const skill = { id: 'skill-1', kind: 'prompt', prompt: '长'.repeat(40_000), dataUrl: '', projectId: '' };
  expect((await upload(skill))?.value).toMatchObject({ ok: true });
  const note = (note: string, version: number) => call('PUT', '/api/library/assets/skill-1/note', { note, version });
  // A Skill without a note has note version 0. Saving a note raises `skillNoteVersion` to 1 and
  // leaves the Skill's own version at 1, so it doesn't conflict with an edit of the Skill that is
  // still open.
  expect((await note('好用', 0))?.value).toMatchObject({ asset: { skillNote: '好用', skillNoteVersion: 1, version: 1 } });
  expect((await note('好用', 0))?.value).toMatchObject({ duplicate: true });
  expect(await note('别的', 0)).toMatchObject({ status: 409 });
  const next = await call('PUT', '/api/library/assets/skill-1', { prompt: '新', version: 1 });
  expect(next?.value.asset).toMatchObject({ skillNote: '好用', skillNoteVersion: 1, version: 2 });
});

describe('the files of a Skill', () => {
  const base64 = (text: string) => Buffer.from(text).toString('base64');
  // `table` is the same unless a test says otherwise. So packages with different texts have one
  // file in common, and the counts of stored files below depend on this.
  const skillPackage = (text: string, table = '镜头表') => ({
    format: 1,
    entry: 'SKILL.md',
    files: [
      { path: 'SKILL.md', data: base64(text) },
      { path: '示例/表.txt', data: base64(table) },
    ],
  });
  const skill = (id: string, text: string) => ({ id, kind: 'prompt', prompt: text, skillPackage: skillPackage(text) });
  const path = '/api/library/assets/skill-1';
  const packages = async () => (await call('GET', `${path}/versions`))?.value.versions.map((v: AssetInput) => v.skillPackage);
  // The folder may not exist yet or any more; that counts as no files.
  const stored = () => readdir(join(library.accountRoot(owner), 'Skill文件')).catch(() => []);
  const index = () => readFile(library.indexPath(owner), 'utf8');

  test('are stored once for all versions, and pages get all of them', async () => {
    await upload(skill('skill-1', '一'));
    const edit = { prompt: '二', version: 1, skillPackage: skillPackage('二') };
    expect((await call('PUT', path, edit))?.value.asset.skillPackage).toEqual(skillPackage('二'));
    expect((await call('PUT', path, edit))?.value).toMatchObject({ duplicate: true, asset: { version: 2 } });
    // This edit sends no package. The entry file still follows the new prompt, and the table is
    // taken over from the version before.
    expect((await call('PUT', path, { prompt: '三', version: 2 }))?.value.asset.skillPackage).toEqual(skillPackage('三'));
    // Three versions with two files each would be six files. The table is the same in all three,
    // so there are 3 + 1 = 4.
    expect([await stored(), await packages()]).toEqual([
      Array(4).fill(expect.any(String)),
      ['一', '二', '三'].map(text => skillPackage(text)),
    ]);
    expect(await index()).not.toContain(base64('镜头表'));
    const list = await call('GET', '/api/library/assets?storage=local');
    expect(list?.value.assets[0]).toMatchObject({ id: 'skill-1', skillPackage: skillPackage('三') });
  });

  test('are removed when no Skill in the catalog uses them any more', async () => {
    for (const id of ['skill-1', 'skill-2']) await upload(skill(id, id));
    await library.trashAssets(owner, ['skill-1']);
    // Both Skills together had three files: two entry files and the shared table. Only the entry
    // file of `skill-1` may go, because `skill-2` still uses the table.
    expect(await stored()).toHaveLength(2);
    // No Skill uses this file. `removeLeftovers` ignores errors, so only the count afterwards
    // shows that the file was removed.
    await writeFile(join(library.accountRoot(owner), 'Skill文件', '0'.repeat(64)), 'left by a stopped program');
    await removeLeftovers(library, owner);
    expect(await stored()).toHaveLength(2);
    await library.trashAssets(owner, ['skill-2']);
    expect(await stored()).toEqual([]);
  });

  test('are kept while the catalog is missing', async () => {
    await upload(skill('skill-1', '一'));
    const whole = await packages();
    await rename(library.indexPath(owner), `${library.indexPath(owner)}.away`);
    // This upload makes a new catalog that doesn't know `skill-1`. The files of that Skill now
    // look unused, but deleting them would destroy it for good once the old catalog is back.
    await upload({});
    await removeLeftovers(library, owner);
    await rename(`${library.indexPath(owner)}.away`, library.indexPath(owner));
    expect(await packages()).toEqual(whole);
  });

  test('are read from an older catalog that contains them, and become files with the next save', async () => {
    await upload(skill('skill-1', '一'));
    await call('PUT', path, { prompt: '二', version: 1 });
    const old = await library.catalog(owner);
    const whole = await packages();
    // Builds the older form of the catalog, in which each version contains its whole package.
    // `packages` returns the versions in the catalog's order, so `whole[n]` belongs to version
    // `n`.
    const versions = old.assets['skill-1']!.versions.map((version, n) => ({ ...version, skillPackage: whole[n] }));
    // With the files gone, the content can only come from the catalog itself.
    await rm(join(library.accountRoot(owner), 'Skill文件'), { recursive: true });
    const assets = { 'skill-1': { ...versions[1]!, versions } };
    await writeFile(library.indexPath(owner), JSON.stringify({ ...old, assets }, null, 2));
    // Reading must not write: no files appear until the next save. That save, of an unrelated
    // picture, stores three files: two entry files and one table.
    expect([await packages(), await stored()]).toEqual([whole, []]);
    await upload({});
    expect([await packages(), (await stored()).length]).toEqual([whole, 3]);
    expect(await index()).not.toContain(base64('镜头表'));
  });

  test('count as lost when they are damaged, until the Skill is imported again', async () => {
    await upload(skill('skill-1', '一'));
    for (const name of await stored()) await writeFile(join(library.accountRoot(owner), 'Skill文件', name), '坏了');
    const [damaged] = await packages();
    expect(damaged.files.map(({ data }: { data: unknown }) => data)).toEqual([null, null]);
    // Another Skill with the same content writes the same files again. This also repairs
    // `skill-1`, which refers to them by their content.
    await upload(skill('skill-2', '一'));
    expect(await packages()).toEqual([skillPackage('一')]);
  });

  test('are listed without their content when they cannot be read, and the Skill cannot be saved then', async () => {
    await upload(skill('skill-1', '一'));
    await rm(join(library.accountRoot(owner), 'Skill文件'), { recursive: true });
    const list = await call('GET', '/api/library/assets?storage=local');
    const found = list?.value.assets[0];
    expect(found.skillPackage.files).toEqual(['SKILL.md', '示例/表.txt'].map(path => ({ path, data: null })));
    // The page sends back what it was given, with null as the content. Saving that would make the
    // loss permanent. The next line shows that even an edit without a package is refused.
    expect(await call('PUT', path, { ...found, prompt: '二' })).toMatchObject({ status: 400 });
    expect(await call('PUT', path, { name: '别的', version: 1 })).toMatchObject({ status: 400 });
  });
});

test('a finished video is read once, however many requests wait for it', async () => {
  // Creates the project's folders before any video is saved, so that the test can put an
  // unfinished file there. The catalog is read and written inside the write queue, so no other
  // change can come in between.
  await library.exclusive(async () => {
    const catalog = await library.catalog(owner);
    await library.ensureProjectFolders(owner, catalog, 'p', '分镜');
    await library.writeCatalog(owner, catalog);
  });
  files['/api/user/tasks/t1/content'] = video(1);
  await writeFile(inProject(`视频/.保存中-${crypto.randomUUID()}.part`), 'left by a stopped program');
  const events: unknown[] = [];
  library = make({ recordVideoSave: event => events.push(event) });
  const [saved, joined, watched] = await Promise.all([saveVideo(), saveVideo(), call('GET', '/api/user/tasks/t1/content')]);
  // `toBe` compares identity: the second call got the very result of the first, not a second one
  // that looks the same.
  expect(joined).toBe(saved);
  expect(watched?.value).toEqual(video(1));
  expect(asked.filter(line => line.includes('t1'))).toHaveLength(1);
  // A video that was saved automatically waits for a decision and is not yet in the library. So
  // the list after it is empty although the file exists.
  expect(saved.asset).toMatchObject({ version: 1, reviewState: 'pending', inLibrary: false });
  expect(await listed()).toEqual([]);
  expect(events).toMatchObject([{ taskId: 't1', outcome: 'saved', downloadedBytes: video(1).length }]);

  expect(await saveVideo()).toMatchObject({ duplicate: true });
  // Takes the first name as the video, so the old `.part` file must be gone by now. With the
  // video's file removed, the next save reads it again and makes version 2 instead of answering
  // `duplicate`.
  const [name = ''] = await readdir(inProject('视频'));
  await rm(inProject('视频', name));
  expect(await saveVideo()).toMatchObject({ asset: { version: 2 } });
  for (const file of await readdir(inProject('视频'))) await rm(inProject('视频', file));
  expect(await library.trashAssets(owner, ['auto-1'])).toMatchObject({
    deleted: ['auto-1'],
    withoutFile: ['auto-1'],
    failed: [],
  });
  // A deleted video must stay deleted, even though the cloud still has it and the program asks to
  // save it again.
  await expect(saveVideo()).rejects.toMatchObject({ status: 410, message: '文件已移入回收站，不会重新保存' });

  files['/api/user/tasks/t2/content'] = picture(1).bytes;
  // One byte is missing at the end. The start still looks like a video, so only a check of the
  // whole file can find this.
  files['/api/user/tasks/t3/content'] = video(1).subarray(0, -1);
  const refused: [object, string][] = [
    [{ id: 'auto-2', taskId: 't2' }, '成片内容不是视频，未确认保存'],
    [{ id: 'auto-3', taskId: 't3' }, '视频文件下载不完整，请重试保存'],
    [{ taskId: 't1-upscale-0', _upscaleSourceTaskId: 't1' }, '视频超分任务来源无效'],
    [{ id: 'auto-2', projectId: 'gone' }, '项目已删除或不属于当前账号'],
  ];
  for (const [input, message] of refused) await expect(saveVideo(input)).rejects.toThrow(message);
  expect(await readdir(inProject('视频'))).toEqual([]);
});

test('a video of one account is never saved for another', async () => {
  await upload({});
  // The account changes after the request was sent and before the content arrives. The library
  // must check the account again after the wait, and may store the video for neither `amy` nor
  // `bob`.
  files['/api/user/tasks/t1/content'] = () => {
    owner = 'bob';
    return new Response(new Uint8Array(video(1)));
  };
  await expect(saveVideo()).rejects.toMatchObject({ status: 401 });
  expect(await readdir(join(library.root))).toEqual([basename(library.accountRoot('amy'))]);
  // `inProject` uses the current account, so this must come before the check of the folder.
  owner = 'amy';
  expect(await readdir(inProject('视频'))).toEqual([]);
  files['/api/user/tasks/t1/content'] = video(1);
  // The failed attempt leaves nothing that blocks a later one: the video is saved as version 1.
  expect(await saveVideo()).toMatchObject({ asset: { version: 1 } });
});

test('a generated picture is saved once for all requests', async () => {
  const dataUrl = '/api/image-generation/jobs/j/images/1';
  files[dataUrl] = picture(5).bytes;
  const ask = (more = {}) => upload({ id: 'j-1', dataUrl, sourceImageId: 'j-1', ...more });
  // The first two requests are the same, so they share one download and the second is a duplicate.
  // The third has the same id but another picture, and must not be answered with the first one.
  const replies = await Promise.all([ask(), ask(), ask({ dataUrl: '/api/image-generation/jobs/j/images/2' })]);
  expect(replies.map(reply => [reply?.status, reply?.value.duplicate])).toEqual([
    [200, undefined],
    [200, true],
    [409, undefined],
  ]);
  expect(asked.filter(line => line.includes('images/1')).length).toBe(1);
  expect((await call('GET', '/api/library/assets/j-1/content'))?.value).toEqual(picture(5).bytes);
});

test('assets that a project uses are kept until the user confirms, and the refusal names the project', async () => {
  await upload({ id: 'a' });
  const draft = { value: { assetId: 'a' } };
  // A draft of project `q` mentions the asset inside its value. This is enough to refuse the
  // deletion, although the asset itself belongs to project `p`.
  await writeFile(
    library.projectsPath(owner),
    JSON.stringify({ projects: { q: { id: 'q', name: '乙' } }, documents: { 'q:draft': draft } }),
  );
  const remove = (ids: unknown) => call('POST', '/api/library/assets/remove', { ids });
  const refusal = { code: 'asset_in_use', projects: [{ id: 'q', name: '乙' }] };
  expect(await remove(['a'])).toMatchObject({ status: 409, value: refusal });
  expect(await library.trashAssets(owner, ['a', 'b'])).toMatchObject({
    deleted: [],
    failed: [{ id: 'a', ...refusal }, { id: 'b' }],
  });
  expect(await library.trashAssets(owner, ['a'], { checkOnly: true })).toMatchObject({ warnings: [{ id: 'a', name: '猫咪' }] });
  // The cases are an empty list, an invalid id, one id more than the 1000 allowed, and a text
  // instead of a list.
  for (const ids of [[], ['a b'], Array(1001).fill('a'), 'a']) expect(await remove(ids)).toMatchObject({ status: 400 });

  // If the references can't be read, nobody knows whether an asset is in use, so nothing may be
  // removed.
  library = make({ getProjectReferenceDocuments: () => Promise.reject(new Error('工作区尚未就绪')) });
  expect(await remove(['b'])).toMatchObject({ status: 503 });
  const script = { project: { id: 'p', name: '' }, value: { assetIds: ['b'] }, filesOnly: true };
  const damaged = { project: { id: 'q', name: '' }, value: {}, filesOnly: true, unreadable: true };
  library = make({ getProjectReferenceDocuments: async () => [script, damaged] });
  projects.set('q', '乙');
  for (const [id, projectId] of Object.entries({ b: 'p', c: 'p', d: 'q' })) await upload({ id, projectId });
  // References with `filesOnly` don't stop an asset from being taken out of the library, because
  // its file stays. They do stop `trashAssets` below, which would remove the file.
  expect(await remove(['b', 'd'])).toMatchObject({ status: 200 });
  // `c` is in the same project as `b`, but nothing mentions it. `d` is refused without a known
  // use: the record of its project is damaged, so a use can't be ruled out.
  expect(await library.trashAssets(owner, ['b', 'c', 'd'])).toMatchObject({
    deleted: ['c'],
    failed: [
      { id: 'b', projects: [{ id: 'p', name: '分镜' }] },
      { id: 'd', projects: [{ id: 'q', name: '乙（项目记录已损坏，无法核对）' }] },
    ],
  });
  library = make();
  expect(await library.trashAssets(owner, ['a'], { confirmReferenced: true })).toMatchObject({ deleted: ['a'] });
  // The files of `c` and `a`. What was refused has not reached the trash.
  expect(await readdir(join(folder, 'trash'))).toHaveLength(2);
  expect(await call('GET', '/api/library/assets/a')).toMatchObject({ status: 404 });
  // The id of a deleted asset can't be used again.
  expect(await upload({ id: 'a' })).toMatchObject({ status: 410 });
  const shownOfD = join(library.accountRoot(owner), '乙/图片');
  for (const file of await readdir(shownOfD)) await writeFile(join(shownOfD, file), 'edited');
  await rename(inProject(), join(folder, 'away'));
  // `a` was deleted by the user, and `b` is missing because its project folder was moved. `d` is
  // in neither list: its file has other content now, but it is still there.
  expect(await call('POST', '/api/library/assets/lost', { ids: ['a', 'b', 'd'] })).toMatchObject({
    value: { deleted: ['a'], missing: ['b'] },
  });
});

// Three ways in which a project's place can look while its disk is away. In none of them does a
// missing file prove that the user deleted it.
test.each<[string, () => Promise<unknown>]>([
  ['its folder is missing', async () => {}],
  ['an empty folder is left in its place', () => mkdir(inProject())],
  ['a new folder was made there', () => upload({ id: 'b' })],
])('while the disk of a project is away (%s), its files count as deleted only if the user agrees', async (_name, leave) => {
  for (const id of ['a', 'gone']) await upload({ id });
  const away = join(folder, 'away');
  await rename(inProject(), away);
  await leave();
  expect(await library.trashAssets(owner, ['a'], { checkOnly: true })).toMatchObject({ unreachable: ['a'] });
  // Agreeing to delete an asset that is in use doesn't cover this case. It needs
  // `confirmUnreachable`, because the file would come back with the disk.
  expect(await library.trashAssets(owner, ['a'], { confirmReferenced: true })).toMatchObject({
    deleted: [],
    failed: [{ id: 'a', code: 'folder_missing' }],
  });
  expect(await library.trashAssets(owner, ['gone'], { confirmUnreachable: true })).toMatchObject({ withoutFile: ['gone'] });
  // `rename` can't replace a folder that has files in it, so the one made meanwhile must go before
  // the disk comes back.
  await rm(inProject(), { recursive: true, force: true });
  await rename(away, inProject());
  expect((await call('GET', '/api/library/assets/a/content'))?.value).toEqual(picture(1).bytes);
  // The new folder, and what was saved there, may be hidden under the disk.
  expect(await library.trashAssets(owner, ['b'])).toMatchObject({ deleted: [] });
});

test('a rename renames the files of all versions and overwrites nothing', async () => {
  await upload({ id: 'a' });
  await call('PUT', '/api/library/assets/a', { version: 1, replaceMedia: true, dataUrl: picture(2).dataUrl });
  expect(await library.renameAsset(owner, 'a', '小猫')).toMatchObject({ asset: { version: 3, name: '小猫' } });
  // Three versions but two files: the rename makes version 3, which shares the file of version 2.
  const names = await readdir(inProject('图片'));
  expect(names.map(name => name.slice(0, 3))).toEqual(['小猫-', '小猫-']);
  for (const [version, bytes] of [
    [1, picture(1).bytes],
    [2, picture(2).bytes],
    [3, picture(2).bytes],
  ] as const)
    expect((await call('GET', `/api/library/assets/a/content?version=${version}`))?.value).toEqual(bytes);

  const [taken = ''] = names;
  // Only one of the two new names is taken. The rename must then fail as a whole: both files keep
  // their old names, and the user's file stays.
  await writeFile(inProject('图片', taken.replace('小猫', '大猫')), 'mine');
  await expect(library.renameAsset(owner, 'a', '大猫')).rejects.toMatchObject({ status: 409 });
  expect((await readdir(inProject('图片'))).filter(name => name.startsWith('小猫'))).toHaveLength(2);
  for (const name of ['a/b', 'a.', 'x'.repeat(161), ' '])
    await expect(library.renameAsset(owner, 'a', name)).rejects.toThrow('请填写');
  await expect(library.renameAsset(owner, 'a', '12', { taskNumberFilename: true })).rejects.toThrow('仅支持');
});

test('the file of a video is named after the number of its task', async () => {
  await upload({});
  // Both tasks get the number 12. The first file is `12.mp4`, and the second must not overwrite
  // it, so it becomes `12-版本2.mp4`.
  for (const n of [1, 2]) {
    files[`/api/user/tasks/t${n}/content`] = video(n);
    await saveVideo({ id: `auto-${n}`, taskId: `t${n}` });
    await library.renameAsset(owner, `auto-${n}`, '12', { taskNumberFilename: true });
  }
  expect((await readdir(inProject('视频'))).sort()).toEqual(['12-版本2.mp4', '12.mp4']);
  expect((await call('GET', '/api/user/tasks/t2/content'))?.value).toEqual(video(2));
  await library.renameAsset(owner, 'auto-1', '片头');
  // An ordinary name brings back the key of the id in the file name. The other file keeps `-版本2`
  // although `12.mp4` is free again.
  expect((await readdir(inProject('视频'))).sort()).toEqual([
    '12-版本2.mp4',
    expect.stringMatching(/^片头-[0-9a-f]{20}-v1-[0-9a-f]{8}\.mp4$/),
  ]);
  expect((await call('GET', '/api/user/tasks/t1/content'))?.value).toEqual(video(1));
});

test('a project whose folder is gone never shows, renames or deletes another project’s videos', async () => {
  projects.set('q', '外景');
  // Both projects now have a file `12.mp4`, so the path alone can't tell whose video it is.
  for (const [n, projectId] of ['p', 'q'].entries()) {
    files[`/api/user/tasks/t${n}/content`] = video(n);
    await saveVideo({ id: `auto-${n}`, taskId: `t${n}`, projectId });
    await library.renameAsset(owner, `auto-${n}`, '12', { taskNumberFilename: true });
  }
  await rename(inProject(), join(folder, 'away'));
  // The folder of `q` now lies where that of `p` was. Looking only at the path would find the
  // wrong video for `auto-0`.
  await rename(join(library.accountRoot(owner), '外景'), inProject());
  const shown = (id: string) => call('GET', `/api/library/assets/${id}/content`);
  expect(await shown('auto-0')).toMatchObject({ status: 404, value: { code: 'file_missing' } });
  await expect(library.renameAsset(owner, 'auto-0', '13', { taskNumberFilename: true })).rejects.toThrow('已移动或删除');

  // Saving the video again gives its project a new folder.
  await saveVideo({ id: 'auto-0', taskId: 't0' });
  expect((await shown('auto-0'))?.value).toEqual(video(0));
  const next = join(library.accountRoot(owner), '分镜 (2)');
  await rm(next, { recursive: true });
  // Does the same with the new folder of `p`. Deleting `auto-0` must then leave the file there
  // alone, and `auto-1` must be found in the place to which its folder was moved.
  await rename(inProject(), next);
  expect(await library.trashAssets(owner, ['auto-0'], { confirmUnreachable: true })).toMatchObject({ deleted: ['auto-0'] });
  expect((await shown('auto-1'))?.value).toEqual(video(1));
});

test('until a task’s own video is saved, its address serves the latest upscaled one', async () => {
  // The order tells three rules apart. The highest attempt is 10, the last one saved is 2, and the
  // greatest as text is 9. The address must serve 10.
  for (const attempt of [9, 10, 2]) {
    const taskId = `t1-upscale-${attempt}`;
    files[`/api/user/tasks/${taskId}/content`] = video(attempt);
    await saveVideo({ id: `auto-${attempt}`, taskId, _upscaleSourceTaskId: 't1' });
  }
  const at = async (path: string) => (await call('GET', `/api/user/${path}`))?.value;
  expect(await at('tasks/t1/content')).toEqual(video(10));
  expect(await at('video-upscales/t1/content?attempt=2')).toEqual(video(2));
  expect(await at('video-upscales/t1/content?attempt=3')).toBeUndefined();
  // `t` is only the beginning of `t1` and must not match its videos.
  expect(await at('tasks/t/content')).toBeUndefined();
  files['/api/user/tasks/t1/content'] = video(1);
  await saveVideo({ id: 'auto-1' });
  expect(await at('tasks/t1/content')).toEqual(video(1));
  await rm(inProject('视频'), { recursive: true });
  // The task's own video is recorded, so its missing file is reported as such.
  expect(await at('tasks/t1/content')).toMatchObject({ code: 'file_missing' });
});

test.each<[string, (away: string) => Promise<unknown>]>([
  ['its folder is missing', async () => {}],
  ['an empty folder is left in its place', () => mkdir(library.root)],
])('while the disk of the library is away (%s), the library is neither moved nor created again', async (_name, leave) => {
  await upload({ id: 'a' });
  await rename(library.root, join(folder, 'away'));
  await leave(library.root);
  // Lists the whole tree, so that even an empty folder made by a failed call would show up in the
  // comparison.
  const before = await readdir(folder, { recursive: true });
  const missing = { status: 503, message: '找不到素材库，请确认它所在的磁盘已连接后重试' };
  await expect(library.assertThere()).rejects.toMatchObject(missing);
  await expect(library.relocate(join(folder, 'disk'))).rejects.toMatchObject(missing);
  expect(await readdir(folder, { recursive: true })).toEqual(before);
});

test('when another account signs in while the disk of the library is away, no new library is created', async () => {
  await upload({ id: 'a' });
  await rename(library.root, join(folder, 'away'));
  const before = await readdir(folder);
  // This account has never saved anything, so it has no folder that could be missed. The library
  // must notice from something else that its place is gone, and not start an empty one there.
  owner = 'ben';
  expect(await upload({ id: 'b' })).toMatchObject({ status: 503 });
  await expect(library.relocate(join(folder, 'disk'))).rejects.toThrow('找不到素材库');
  expect(await readdir(folder)).toEqual(before);
});

test('an empty library and a library with a damaged index can be moved', async () => {
  await library.relocate(join(folder, 'b'));
  await mkdir(library.accountRoot(owner));
  await writeFile(library.indexPath(owner), 'damaged');
  await library.assertThere();
  // The call fails, but only after the move: `root` is already the new place, and the damaged
  // index was copied as it is. So an error from `relocate` doesn't prove that the library stayed
  // where it was.
  await expect(library.relocate(join(folder, 'c'))).rejects.toThrow('本地素材索引无法读取');
  expect(library.root).toBe(join(folder, 'c/root'));
  expect(await readFile(library.indexPath(owner), 'utf8')).toBe('damaged');
});

test('moving the library copies it, and a failed move leaves no files behind', async () => {
  await upload({ id: 'a' });
  const disk = join(folder, 'disk');
  await expect(library.relocate(join(library.root, 'inner'))).rejects.toThrow('请选择当前素材目录以外的位置');
  // The link leads to a folder that doesn't exist, so nothing can be saved there.
  await symlink(join(folder, 'away'), join(folder, 'link'));
  await expect(library.relocate(join(folder, 'link'))).rejects.toThrow('所选位置不能保存文件');
  await rm(join(folder, 'settings.json'), { force: true });
  // A folder in place of the settings file makes it impossible to record the new location. The
  // copy on the new disk must then be removed again, or a later attempt would find the name taken.
  await mkdir(join(folder, 'settings.json'));
  await expect(library.relocate(disk)).rejects.toThrow();
  expect(await readdir(disk)).toEqual([]);
  await rm(join(folder, 'settings.json'), { recursive: true });

  const old = library.root;
  expect(await library.relocate(disk)).toMatchObject({ root: join(disk, 'root'), count: 1, previousFilesKept: true });
  expect((await call('GET', '/api/library/assets/a/content'))?.value).toEqual(picture(1).bytes);
  // The old copy stays after a successful move. This is also why the next move, back to `folder`,
  // is refused: `root` still exists there.
  expect(await readdir(old)).toHaveLength(1);
  await expect(library.relocate(folder)).rejects.toThrow('目标位置已有同名素材目录');
  // The options still name the old root. The new location must come from the settings file, or the
  // library would return to the old copy after a restart.
  const restarted = make();
  await restarted.init();
  expect(restarted.root).toBe(join(disk, 'root'));
});
