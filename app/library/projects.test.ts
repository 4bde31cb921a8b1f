/*
 * Sends requests to `LocalProjects` and checks the replies together with the files in a temporary
 * folder. Many tests change the disk between two requests, by renaming, copying, deleting or
 * restoring files, and then expect each project to find its own folder and no script text to be
 * lost. The account, the cloud's content and the list of cloud requests are shared variables that
 * are set anew before each test. They are read when a request runs, so a test can switch the
 * account or cut off the cloud by assigning to them.
 */
import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { defaultConfig } from '../rules/workflow-core.ts';
import { MediaLibrary } from './media-library.ts';
import { LocalProjects } from './projects.ts';
import { picture, testCloud } from './test-media.ts';

const ORIGIN = 'https://cloud.test';
let folder: string;
let owner: string;
let library: MediaLibrary;
let projects: LocalProjects;
let files: Parameters<typeof testCloud>[0];
let asked: string[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'projects-'));
  [owner, files, asked] = ['amy', {}, []];
  // Looks up `files` for each request, so that a test may assign a new object to it later.
  const networkFetch = (request: Request) => testCloud(files, asked)(request);
  library = new MediaLibrary({
    root: join(folder, 'root'),
    configFile: join(folder, 'settings.json'),
    origin: ORIGIN,
    networkFetch,
    // A function, so an assignment to `owner` takes effect at once, even while a request is
    // running.
    getOwner: () => owner,
    trashItem: async () => {},
    showItemInFolder: () => {},
    // A token is simply a path inside the temporary folder here, so `chosen` stands for the folder
    // of that name.
    resolveProjectLocation: (_owner, token) => join(folder, token),
  });
  projects = new LocalProjects({ library, networkFetch });
  await library.init();
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Puts the HTTP status and the fields of the JSON reply into one object, so that a single
 * `toMatchObject` can check both.
 */
async function call(method: string, path: string, body?: unknown, headers: Record<string, string> = {}) {
  const content = body === undefined ? undefined : JSON.stringify(body);
  const reply = await projects.handle(new Request(`${ORIGIN}/api/library/${path}`, { method, headers, body: content }));
  return { status: reply?.status, ...(await reply?.json()) };
}
/**
 * Without an `id` in `body`, this repeats the request for `p1`. Tests use that for both repeated
 * and conflicting creations.
 */
const create = (body: object = {}) => call('POST', 'projects', { id: 'p1', name: '星光: 旅行', ...body });
const records = async () => JSON.parse(await readFile(library.projectsPath(owner), 'utf8'));

test('a new project has its own folder, and a repeated creation changes nothing', async () => {
  const { project } = await create();
  // The colon of the name becomes `_` in the folder's name, since Windows allows no colon there.
  expect(project).toMatchObject({ id: 'p1', projectKind: 'studio', localFolder: join(library.accountRoot(owner), '星光_ 旅行') });
  expect((await readdir(project.localFolder)).sort()).toEqual(['剧本', '图片', '视频', '音频', '项目.json'].sort());
  const marker = JSON.parse(await readFile(join(project.localFolder, '项目.json'), 'utf8'));
  expect(marker).toMatchObject({ id: 'p1', owner, projectKind: 'studio' });

  const before = await records();
  expect((await create()).project).toEqual(project);
  expect(await records()).toEqual(before);
  // The folder keeps its name: shortcuts and other programs use it.
  const renamed = (await call('PUT', 'projects/p1', { name: ' 远方 ' })).project;
  // The blanks around the new name are dropped.
  expect(renamed).toMatchObject({ name: '远方', localFolder: project.localFolder });
  expect(JSON.parse(await readFile(join(project.localFolder, '项目.json'), 'utf8')).name).toBe('远方');
  // `p1` is called 远方 by now, but its folder still has the old name. `p2` therefore gets the
  // suffix.
  expect((await create({ id: 'p2' })).project.localFolder).toBe(`${project.localFolder} (2)`);
  // The suffix isn't needed here, because the name is still free inside the chosen folder.
  const chosen = await mkdir(join(folder, 'chosen')).then(() => create({ id: 'p3', folderToken: 'chosen' }));
  expect(chosen.project.localFolder).toBe(join(folder, 'chosen', '星光_ 旅行'));
});

test('a project’s folder is found after the user renames it, even if there is a copy of it too', async () => {
  const { project } = await create();
  const inAccount = (name: string) => join(library.accountRoot(owner), name);
  const folderNow = async () => (await call('GET', 'workflow/p1/config')).project.localFolder;
  // With a second project, the account has more than one folder with a marker to choose from.
  await create({ id: 'p2', name: '别的' });
  await rename(project.localFolder, inAccount('第一季'));
  // Looking for one of the project's files finds the folder, and opening the project records the new name.
  const videos = await library.resolveProject(owner, (await library.snapshot(owner)).projects['p1']!, '视频');
  expect(videos).toBe(join(inAccount('第一季'), '视频'));
  expect((await call('GET', 'projects?storage=local')).projects[0].localFolder).toBe(inAccount('第一季'));
  expect(await folderNow()).toBe(inAccount('第一季'));
  // Opening the project has stored the found folder in the index, so later lookups start from the
  // new name.
  expect((await library.snapshot(owner)).projects['p1']?.root).toBe(inAccount('第一季'));

  await rename(inAccount('第一季'), inAccount('定稿'));
  // A change of the name must find the moved folder as well, and must not create the recorded one
  // again.
  expect((await call('PUT', 'projects/p1', { name: '星光' })).project.localFolder).toBe(inAccount('定稿'));
  expect(existsSync(inAccount('第一季'))).toBe(false);

  // After these two steps, 副本 and 原稿 both have the marker of `p1`, and the recorded 定稿 is gone.
  // The marker alone can't tell the original from the copy.
  await cp(inAccount('定稿'), inAccount('副本'), { recursive: true });
  await rename(inAccount('定稿'), inAccount('原稿'));
  expect(await folderNow()).toBe(inAccount('原稿'));

  // The other account now has a project with the same id and name, which must not affect where the
  // first account's project is found.
  owner = 'bob';
  await create();
  owner = 'amy';
  expect((await call('GET', 'projects?storage=local')).projects[0].localFolder).toBe(inAccount('原稿'));
});

test('a project keeps its own folder when another project’s folder gets the old name', async () => {
  const inAccount = (name: string) => join(library.accountRoot(owner), name);
  // Opens both projects at the same time. `Promise.all` keeps the order of the ids, so the first
  // name belongs to `p1` whichever finishes first.
  const folders = async () => {
    const opened = await Promise.all(['p1', 'p2'].map(id => call('GET', `workflow/${id}/config`)));
    return opened.map(({ project }) => basename(project.localFolder));
  };
  await create({ name: '甲' });
  await rename(inAccount('甲'), inAccount('乙'));
  // The index still has 甲 as the folder of `p1`, because that project wasn't opened after the
  // rename. The path exists again, but with the marker of `p2`, so its existence proves nothing.
  await create({ id: 'p2', name: '甲' });
  expect(await folders()).toEqual(['乙', '甲']);
  // The order matters: 乙 must be free before 甲 can take its name. Then the recorded folder of `p1`
  // is really that of `p2`.
  await rename(inAccount('乙'), inAccount('丙'));
  await rename(inAccount('甲'), inAccount('乙'));
  expect(await folders()).toEqual(['丙', '乙']);

  // The folder of p1 is deleted, so p1 gets a new one.
  await rm(inAccount('丙'), { recursive: true });
  // The folder of `p2` moves to the path that was last recorded for `p1`, so `p1` must not take it
  // over and starts again in 甲, which is free.
  await rename(inAccount('乙'), inAccount('丙'));
  // The second round shows that the result is stable: the new folder is found again, and no
  // further one is made.
  for (const _opening of [1, 2]) expect(await folders()).toEqual(['甲', '丙']);

  // The user copies all files of p2 into the folder of p1, with the marker.
  await cp(inAccount('丙'), inAccount('甲'), { recursive: true });
  // Both folders have the marker of `p2` now. Each is still at its recorded path, and that has to
  // outweigh the marker.
  expect(await folders()).toEqual(['甲', '丙']);
});

/** Creates the projects `p1` and `p2` with a picture in each. */
async function createWithPictures(): Promise<void> {
  for (const [index, id] of ['p1', 'p2'].entries()) {
    await create({ id, name: id });
    // The index makes the arguments differ, 1 for `p1` and 10 for `p2`, so the two works don't
    // come from the same input.
    const asset = { id: `a-${id}`, name: id, kind: 'image', projectId: id, dataUrl: picture(10 ** index).dataUrl };
    const headers = { 'X-Workspace-Owner': owner };
    await library.handle(new Request(`${ORIGIN}/api/library/assets`, { method: 'POST', headers, body: JSON.stringify(asset) }));
  }
}

test('two projects keep their works after one was copied into the other’s folder and then renamed', async () => {
  const inAccount = (name: string) => join(library.accountRoot(owner), name);
  await createWithPictures();
  await cp(inAccount('p1'), inAccount('p1 backup'), { recursive: true });
  // Merges `p2` into the folder of `p1`: the marker there is replaced by that of `p2`, and the
  // works of both lie side by side. The only marker of `p1` is now in the backup.
  await cp(inAccount('p2'), inAccount('p1'), { recursive: true });
  await rename(inAccount('p2'), inAccount('p2 old'));
  // In this test, `projects` is the map from the index and hides the `LocalProjects` object of the
  // same name.
  const { projects, assets } = await library.snapshot(owner);
  const found = ['p1', 'p2'].map(id => library.projectFolder(owner, projects[id]!));
  // By the markers alone, `p1` would end up in its backup and `p2` in the folder of `p1`.
  expect(await Promise.all(found)).toEqual([inAccount('p1'), inAccount('p2 old')]);
  // The right folder isn't enough: the file of each asset must be found there as well.
  for (const asset of Object.values(assets)) expect(existsSync(await library.resolveRecord(owner, asset, asset))).toBe(true);
});

test('a renamed project is found by its works if an older folder has its marker, too', async () => {
  const inAccount = (name: string) => join(library.accountRoot(owner), name);
  await createWithPictures();
  await rename(inAccount('p1'), inAccount('p1 new'));
  // Now 'p1 new' says that it is `p2` but contains only the picture of `p1`. Once 'p2' is renamed
  // too, two folders have its marker, and just one of them has its work.
  await cp(join(inAccount('p2'), '项目.json'), join(inAccount('p1 new'), '项目.json'));
  await rename(inAccount('p2'), inAccount('p2 new'));
  const { projects } = await library.snapshot(owner);
  expect(await library.projectFolder(owner, projects['p2']!)).toBe(inAccount('p2 new'));
});

test('a project is found in this library when the records come from another computer', async () => {
  const { project } = await create({ name: '甲' });
  await rename(project.localFolder, join(library.accountRoot(owner), '乙'));
  const account = basename(library.accountRoot(owner));
  // A path in Windows form and one in POSIX form, both ending in the account's folder and the old
  // name 甲. Neither exists here, and the folder is now called 乙, so the recorded path can't lead
  // to it directly.
  for (const root of [`C:\\Users\\lin\\Desktop\\library\\${account}\\甲`, `/Users/lin/Desktop/library/${account}/甲`]) {
    const catalog = await library.catalog(owner);
    // Written anew in each round, so that the second path is also tried from a foreign record and
    // not from the folder found in the first round.
    await library.writeCatalog(owner, { ...catalog, projects: { p1: { ...catalog.projects['p1']!, root } } });
    expect((await call('GET', 'workflow/p1/config')).project.localFolder).toBe(join(library.accountRoot(owner), '乙'));
  }
});

test('a project opens although the index is damaged, and the index is not overwritten', async () => {
  await create();
  // Two kinds of damage: a file with no content, and one with nothing but zero bytes.
  for (const content of [Buffer.alloc(0), Buffer.alloc(64)]) {
    await writeFile(library.indexPath(owner), content);
    expect((await call('GET', 'projects?storage=local')).projects).toHaveLength(1);
    for (const kind of ['config', 'draft']) expect(await call('GET', `workflow/p1/${kind}`)).toMatchObject({ status: 200 });
    const failed = { status: 500, error: expect.stringContaining('本地素材索引无法读取') };
    // A rename has to write to the index, so it fails, while the list and the documents above can
    // do without it.
    expect(await call('PUT', 'projects/p1', { name: '远方' })).toMatchObject(failed);
    // The damaged bytes must still be there afterwards, so that no attempt has replaced them with
    // an empty index.
    expect(await readFile(library.indexPath(owner))).toEqual(content);
  }
});

test('a project that can’t be created is refused, and leaves nothing behind', async () => {
  await create();
  await create({ id: 'gone', name: '旧' });
  // A deletion must name the account it is meant for. Without the header it is refused, and the
  // next line repeats it with one.
  expect(await call('DELETE', 'projects/gone')).toMatchObject({ status: 409, error: '请刷新项目列表后重试' });
  expect(await call('DELETE', 'projects/gone', {}, { 'X-Workspace-Owner': owner })).toMatchObject({ localFilesKept: true });
  // Each body is laid over the defaults of `create`. A row without an `id` therefore asks for `p1`
  // again, with another name or kind, and conflicts with the existing project.
  const cases: [object, number, string][] = [
    [{ projectKind: 'video' }, 400, '项目类型无效'],
    [{ id: 'p4', path: '/etc', folderToken: 'chosen' }, 400, '请使用原生文件夹选择器设置项目保存位置'],
    [{ id: '../p4' }, 400, '项目编号或名称无效'],
    [{ id: 'p4', name: 'x'.repeat(121) }, 400, '项目编号或名称无效'],
    [{ name: '别的' }, 409, '创建请求编号已用于其他项目'],
    [{ id: 'gone' }, 409, '此项目已删除，请使用新编号创建'],
    [{ projectKind: 'canvas' }, 409, '创建请求编号已用于其他项目'],
    [{ id: 'p4', folderToken: '' }, 400, '文件夹选择已取消或失效，请重新选择'],
  ];
  for (const [body, status, error] of cases) expect(await create(body)).toMatchObject({ status, error });
  // The header names an account other than the current one, so even reading the list is refused.
  expect(await call('GET', 'projects', undefined, { 'X-Workspace-Owner': 'bob' })).toMatchObject({ status: 409 });
  expect(Object.keys((await records()).projects)).toEqual(['p1']);
  const folders = (await readdir(library.accountRoot(owner))).filter(name => !name.endsWith('.json'));
  // The folder of the deleted project stays, since a removal deletes no files. None of the refused
  // requests has added one.
  expect(folders.sort()).toEqual(['旧', '星光_ 旅行'].sort());
});

test('ids that mean something in JavaScript are ordinary ids', async () => {
  // A plain lookup of these names on an object finds inherited members, and a plain assignment to
  // `__proto__` creates no entry. The records must treat both as missing until they are created,
  // and as their own entries after that.
  for (const id of ['constructor', '__proto__']) {
    expect((await create({ id, name: id })).project).toMatchObject({ id });
    expect((await call('GET', `workflow/${id}/config`)).value).toEqual(defaultConfig());
  }
  expect((await call('GET', 'projects?storage=local')).projects).toHaveLength(2);
});

test('two pages that edit one draft never overwrite each other', async () => {
  const { project } = await create();
  const draft = (text: string) => ({ version: 1, text, assets: [] });
  const put = (revision: number, mutationId: string, value: unknown) =>
    call('PUT', 'workflow/p1/draft', { revision, mutationId, value });
  // Before the first save, a document has revision 0, no request id and no value, so the first
  // save has to send 0.
  expect(await call('GET', 'workflow/p1/draft')).toMatchObject({ revision: 0, mutationId: '', value: null });
  expect(await put(0, 'a', draft('第一幕'))).toMatchObject({ revision: 1, mutationId: 'a', project: { id: 'p1' } });
  // Revision, request id, value, expected status and error. The document is at revision 1 here.
  // The first row repeats the accepted request, as after a lost reply, and succeeds although its
  // revision is old. The same id with other content, or a new id with the old revision, is a
  // conflict.
  const cases: [number, string, unknown, number, string | undefined][] = [
    [0, 'a', draft('第一幕'), 200, undefined],
    [0, 'a', draft('另一幕'), 409, '请求编号已使用，不能更改原请求内容'],
    [0, 'b', draft('另一幕'), 409, '另一页面已更新项目，请读取最新本地版本'],
    [-1, 'b', draft('另一幕'), 400, '保存版本或请求编号无效'],
    [1, 'b', draft('x'.repeat(200_001)), 400, '项目草稿格式无效或过大'],
    [1, 'b', { ...draft(''), assets: Array(5001).fill(0) }, 400, '项目草稿格式无效或过大'],
  ];
  for (const [revision, id, value, status, error] of cases)
    expect(await put(revision, id, value)).toMatchObject({ status, ...(error && { error }) });
  // Still 1: the repeated request was answered without a second save, and the refused ones changed
  // nothing.
  expect((await call('GET', 'workflow/p1/draft')).revision).toBe(1);
  expect(await readFile(join(project.localFolder, '剧本', '剧本.txt'), 'utf8')).toBe('第一幕');
  expect(JSON.parse(await readFile(join(project.localFolder, '剧本', '剧本草稿.json'), 'utf8')).revision).toBe(1);
  // Revisions are counted for each document, so 0 is right for the config. It is the empty value
  // that gets refused.
  expect(await call('PUT', 'workflow/p1/config', { revision: 0, mutationId: 'c', value: {} })).toMatchObject({ status: 400 });
});

test('before the script’s file is replaced, it is copied if the user or another draft has changed it', async () => {
  const { project } = await create();
  const folder = join(project.localFolder, '剧本');
  const file = join(folder, '剧本.txt');
  let revision = 0;
  // `draftRevision` follows the record's revision unless a test sets it, to imitate a draft that
  // goes back to an older state.
  const put = async (id: string, text: string, draftRevision = revision) => {
    const value = { version: 1, text, assets: [], id, draftRevision };
    // The order of the fields matters: `revision` is read before `revision++` raises it for the
    // next call. The expected object is built after the reply, so it holds the raised number.
    expect(await call('PUT', 'workflow/p1/draft', { revision, mutationId: `m${revision++}`, value })).toMatchObject({ revision });
    expect(await readFile(file, 'utf8')).toBe(text);
  };
  const texts = async () => {
    // A space sorts before a dot, so the numbered copies come first and the current 剧本.txt is
    // last.
    const names = (await readdir(folder)).filter(name => name.endsWith('.txt')).sort();
    return Promise.all(names.map(name => readFile(join(folder, name), 'utf8')));
  };

  for (const text of ['甲\n', '甲\n乙\n', '甲\n乙\n丙\n']) await put('a', text);
  // The same text as an editor may save it, with a byte order mark and Windows line ends. That is
  // no change by the user, so no copy is made of it.
  await writeFile(file, '\uFEFF甲\r\n乙\r\n丙\r\n');
  await put('a', '丁');
  expect(await texts()).toEqual(['丁']);

  await writeFile(file, '我的批注');
  // Reading the draft leaves the user's edit in the file. It is copied only when the next save
  // replaces it.
  await call('GET', 'workflow/p1/draft');
  expect(await texts()).toEqual(['我的批注']);
  // The name with (1) is taken by a file of the user's, so the copy has to go to the next free
  // number.
  await writeFile(join(folder, '剧本 (1).txt'), '早先的');
  await put('a', '戊');
  expect(await texts()).toEqual(['早先的', '我的批注', '戊']);
  // Two drafts take turns. The first save copies 戊 and the second 另一稿. The third finds 戊 in the
  // file again but adds nothing, because a copy with this text exists.
  for (const [id, text] of [
    ['b', '另一稿'],
    ['a', '戊'],
    ['b', '另一稿'],
  ] as const)
    await put(id, text);
  expect(await texts()).toEqual(['早先的', '我的批注', '戊', '另一稿', '另一稿']);
  // Going back to draft revision 1 would copy 另一稿, but there is one already. The step from 1 to 2
  // is ordinary progress and copies nothing. The step from 2 back to 1 copies 旧备份里的一稿.
  await put('b', '旧备份里的另一稿', 1);
  await put('b', '旧备份里的一稿', 2);
  await put('b', '更旧的', 1);
  expect(await texts()).toEqual(['早先的', '我的批注', '戊', '另一稿', '旧备份里的一稿', '更旧的']);

  // The user copies another project's script into the folder.
  await writeFile(file, '别的剧本');
  await writeFile(join(folder, '剧本草稿.json'), JSON.stringify({ revision: 99, value: { id: 'c', text: '别的剧本' } }));
  await call('GET', 'workflow/p1/draft');
  // Unlike the edited file further up, this one is replaced on reading: the foreign text moves to
  // a copy, and the project's own text is back in the file.
  expect((await texts()).slice(-2)).toEqual(['别的剧本', '更旧的']);
});

test('an older version of a project keeps its script if the project has no other folder, even after the script was cleared', async () => {
  // `p0` goes on to another text after the copy is made, and `p1` is cleared. In both cases the
  // records no longer contain 甲.
  for (const [n, text] of ['乙', ''].entries()) {
    const id = `p${n}`;
    const { project } = await create({ id, name: id });
    let revision = 0;
    const put = (text: string) => {
      const value = { version: 1, text, assets: [], id: 'a', draftRevision: revision };
      return call('PUT', `workflow/${id}/draft`, { revision, mutationId: `m${revision++}`, value });
    };
    await put('甲');
    const old = join(library.accountRoot(owner), `${id} 第一版`);
    await cp(project.localFolder, old, { recursive: true });
    await put(text);
    await rm(project.localFolder, { recursive: true });
    // The copy is the only folder left with the project's marker, so the project continues there.
    expect((await call('GET', `workflow/${id}/draft`)).project.localFolder).toBe(old);
    await put('丙');
    const kept = ['剧本 (1).txt', '剧本.txt'].map(name => readFile(join(old, '剧本', name), 'utf8'));
    // 甲 was only in the old folder's file, so it has to be copied before 丙 replaces it.
    expect(await Promise.all(kept)).toEqual(['甲', '丙']);
  }
});

test('everyday work leaves no copies of the script', async () => {
  const { project } = await create();
  const folder = join(project.localFolder, '剧本');
  const file = join(folder, '剧本.txt');
  let draftRevision = 0;
  const put = async (text: string) => {
    // Asks for the revision before each save, because parts of this test put older records back.
    // `draftRevision` keeps growing regardless, as in a page that stays open.
    const { revision } = await call('GET', 'workflow/p1/draft?storage=local');
    const value = { version: 1, text, assets: [], id: 'a', draftRevision: ++draftRevision };
    await call('PUT', 'workflow/p1/draft', { revision, mutationId: `m${draftRevision}`, value });
    // Returns the text of the file, or the error's code if it can't be read.
    return readFile(file, 'utf8').catch(error => error.code);
  };
  const open = () => call('GET', 'workflow/p1/draft');
  for (const text of ['甲', '乙']) expect(await put(text)).toBe(text);
  // Clearing the draft doesn't empty the file: the last text stays in it, also after a second
  // empty save.
  for (const empty of ['', '']) expect(await put(empty)).toBe('乙');
  await open();
  expect(await put('丙')).toBe('丙');

  // The account's disk is full: the script's files are written, but not the records.
  const records = await readFile(library.projectsPath(owner));
  for (const text of ['丁', '戊']) {
    expect(await put(text)).toBe(text);
    // Puts back the records from before the save. The file is now one step ahead of them, and the
    // next save must still see its text as the draft's own and not as a change by the user.
    await writeFile(library.projectsPath(owner), records);
  }
  expect(await put('己')).toBe('己');

  // The file can't be read for a while.
  await rename(file, join(folder, 'away'));
  // A folder in the file's place makes reading it fail with `EISDIR`.
  await mkdir(file);
  for (const text of ['庚', '辛']) expect(await put(text)).toBe('EISDIR');
  await rm(file, { recursive: true });
  await rename(join(folder, 'away'), file);
  // The file that returns still has 己, two saves behind the records. It is an earlier text of the
  // same draft, so it needs no copy.
  expect(await put('壬')).toBe('壬');
  expect((await readdir(folder)).sort()).toEqual(['剧本.txt', '剧本草稿.json'].sort());
});

test('a script that is newer than the restored records stays in a file', async () => {
  const { project } = await create();
  const put = (revision: number, text: string) => {
    const value = { version: 1, text, assets: [] };
    // The code of the first character gives each text its own request id.
    return call('PUT', 'workflow/p1/draft', { revision, mutationId: `${text.codePointAt(0)}`, value });
  };
  await put(0, '甲');
  const records = await readFile(library.projectsPath(owner));
  await put(1, '乙');
  // The records are back at revision 1 with 甲, while the script's file has 乙 from revision 2. No
  // record contains 乙 any more, so the file is the only place that has it.
  await writeFile(library.projectsPath(owner), records);
  await call('GET', 'workflow/p1/draft');
  // Revision 1 is accepted because the records were restored. The save also leads to revision 2,
  // the number 乙 had, so the number alone can't show that the texts differ.
  await put(1, '丙');
  const texts = ['剧本 (1).txt', '剧本.txt'].map(name => readFile(join(project.localFolder, '剧本', name), 'utf8'));
  expect(await Promise.all(texts)).toEqual(['乙', '丙']);
});

test('a project opens although its script file can’t be read, and the file is written later', async () => {
  const { project } = await create();
  const file = join(project.localFolder, '剧本', '剧本.txt');
  // A folder with the script's name exists before the first save, so the file can't be written.
  await mkdir(file);
  const value = { version: 1, text: '甲', assets: [] };
  expect(await call('PUT', 'workflow/p1/draft', { revision: 0, mutationId: 'a', value })).toMatchObject({ status: 200 });
  expect(await call('GET', 'workflow/p1/config')).toMatchObject({ status: 200 });
  await rm(file, { recursive: true });
  // With the way clear, reading the draft is enough to write the missing file from the records.
  expect(await call('GET', 'workflow/p1/draft')).toMatchObject({ status: 200, value });
  expect(await readFile(file, 'utf8')).toBe('甲');
});

test('a cloud project is copied to this computer when it is used, and the list works without the cloud', async () => {
  await create();
  // The second entry has an id that is not valid and must not show up in the list at the end.
  files['/api/library/projects'] = Buffer.from(
    JSON.stringify({ projects: [{ id: 'old', name: '旧作', owner: 7 }, { id: '../x' }] }),
  );
  const document = { revision: 4, mutationId: 'm4', value: { version: 1, text: '旧剧本', assets: [] } };
  files['/api/library/workflow/old/draft'] = Buffer.from(JSON.stringify({ ok: true, ...document }));
  expect(await call('GET', 'workflow/old/draft')).toMatchObject({ ...document, project: { cloudOriginal: true, owner: 7 } });
  expect(await readFile(join(library.accountRoot(owner), '旧作', '剧本', '剧本.txt'), 'utf8')).toBe('旧剧本');

  // From here on the cloud knows no address. `asked` is emptied, so it shows only requests made
  // after this point.
  files = {};
  asked.length = 0;
  expect(await call('GET', 'workflow/old/draft')).toMatchObject(document);
  expect(await call('GET', 'projects?storage=local')).toMatchObject({ cloudWarning: '', projectKinds: true });
  // With `storage=local`, an unknown project is a 404 at once, and the cloud isn't asked for it.
  expect(await call('GET', 'workflow/new/config?storage=local')).toMatchObject({ status: 404 });
  expect(asked).toEqual([]);
  const offline = await call('GET', 'projects');
  expect(offline.cloudWarning).toBe('云端旧项目暂时无法读取，本机项目仍可使用');
  // The cloud's project stays in the list because it was copied when its draft was read.
  expect(offline.projects.map(({ id }: { id: string }) => id)).toEqual(['p1', 'old']);
});

test('a write error names the folder, and a project that can’t be created leaves no empty folder', async () => {
  const busy = () => Promise.reject(Object.assign(new Error('busy'), { code: 'EBUSY' }));
  const write = vi.spyOn(library, 'writeCatalog');
  // Two failed writes and then the real method: a file that is busy for a moment must not make the
  // creation fail.
  write.mockImplementationOnce(busy).mockImplementationOnce(busy);
  expect(await create()).toMatchObject({ status: 200 });

  // This replacement stays for the rest of the test. The later cases fail at an earlier stage,
  // before the index would be written.
  write.mockImplementation(() => Promise.reject(Object.assign(new Error('full'), { code: 'ENOSPC' })));
  const root = library.accountRoot(owner);
  expect(await create({ id: 'p2', name: '第二部' })).toMatchObject({
    status: 500,
    error: '账号记录所在磁盘空间不足，请释放空间后重试。',
    localFailure: { stage: 'asset_index_write', folder: root, code: 'ENOSPC' },
  });
  // The folder was made before the index was written, so the failure has to take it away again.
  expect(existsSync(join(root, '第二部'))).toBe(false);

  // An ordinary file where a parent folder is expected, so no folder can be created below it.
  await writeFile(join(folder, 'file'), '');
  expect(await create({ id: 'p3', folderToken: 'file/inside' })).toMatchObject({
    error: '项目保存位置不是文件夹，请检查下方路径。',
    localFailure: { stage: 'project_folders', folder: join(folder, 'file/inside') },
  });

  // A damaged or newer file is someone's work: it is reported, never replaced.
  for (const [content, message] of [
    [Buffer.alloc(64), '记录文件全部为空字节'],
    [Buffer.from('{"version":2,"projects":{}}'), '本地项目记录版本不兼容，请更新客户端'],
  ] as const) {
    await writeFile(library.projectsPath(owner), content);
    expect(await create({ id: 'p4' })).toMatchObject({ error: expect.stringContaining(message) });
    // Compares bytes, so even rewriting the same records in another form would be noticed.
    expect(await readFile(library.projectsPath(owner))).toEqual(content);
  }
});

test('nothing of one account is saved for another', async () => {
  // The account changes while the cloud's reply is on its way: the request starts for one owner,
  // and its result arrives under another.
  files['/api/library/projects'] = () => {
    owner = 'bob';
    return Response.json({ projects: [{ id: 'old', name: '旧作' }] });
  };
  expect(await call('GET', 'projects')).toMatchObject({ status: 401, error: '登录账号已变化，请重新打开本地文件' });
  // Empty means that neither account got a folder or a record from the mixed request.
  expect(await readdir(library.root)).toEqual([]);
});

test('reading a document restores a folder that is missing on the disk', async () => {
  const { project } = await create();
  await rm(project.localFolder, { recursive: true });
  // Reading the config is enough. No other folder has the project's marker, so its folder is
  // created again with its subfolders.
  await call('GET', 'workflow/p1/config');
  expect(await readdir(project.localFolder)).toContain('视频');
});
