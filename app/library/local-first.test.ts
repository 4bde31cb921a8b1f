/*
 * Runs the library, the projects and the results together on real files in a temporary folder,
 * with a test cloud in place of the network. Each test fills `files` with what the cloud answers
 * for a path, sends requests through `call` or straight to `handle`, and then looks at the reply,
 * the disk and `asked`. `asked` holds the requests that reached the cloud, so an empty list proves
 * that the answer came from this computer. The state is shared through module variables, which are
 * set anew before each test.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rename, rm, rmdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createLocalFirst, type LocalFirst, openInterim } from './local-first.ts';
import { picture, testCloud } from './test-media.ts';

const ORIGIN = 'https://cloud.test';
const OWNER = 'amy';
let folder: string;
let files: Parameters<typeof testCloud>[0];
let asked: string[];
let local: LocalFirst;

const optionsAt = (root: string) => ({
  root: join(folder, root),
  configFile: join(folder, 'settings.json'),
  origin: ORIGIN,
  // `files` and `asked` are read at each request, not when the library is created. That is why a
  // test can assign a new `files` after `beforeEach` has run.
  networkFetch: (request: Request) => testCloud(files, asked)(request),
  getOwner: () => OWNER,
  trashItem: async () => {},
  showItemInFolder: () => {},
});

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'local-first-'));
  [files, asked] = [{}, []];
  local = createLocalFirst(optionsAt('root'));
  await local.init();
});
afterEach(() => {
  local.close();
  return rm(folder, { recursive: true, force: true });
});

/**
 * Gives null if `handle` leaves the request to the cloud, otherwise the status merged with the
 * fields of the JSON reply. Without a `body` the request has none, which GET needs: `Request`
 * throws if a GET has a body.
 */
async function call(
  method: string,
  path: string,
  body?: unknown,
  headers: Record<string, string> = { 'X-Workspace-Owner': OWNER },
) {
  const content = body === undefined ? undefined : JSON.stringify(body);
  const reply = await local.handle(new Request(ORIGIN + path, { method, headers, body: content }));
  return reply && { status: reply.status, ...(await reply.json()) };
}

test('an asset that is meant only for the cloud is sent there after its project, and not for another account', async () => {
  // With the 409 the cloud refuses to register a project, so an asset of a known local project
  // must stop there.
  files = {
    '/api/library/workflow': () => new Response('', { status: 409 }),
    '/api/library/assets': () => Response.json({ ok: true }),
  };
  await call('POST', '/api/library/projects', { id: 'p1', name: '分镜' });
  const send = (body: object, headers?: Record<string, string>) =>
    call('POST', '/api/library/assets?storage=cloud', body, headers);
  expect(await send({}, {})).toEqual({ ok: false, status: 400, error: '账号已切换' });
  expect(await send({ projectId: 'p1' })).toMatchObject({ status: 409, error: '生成服务尚未确认本地项目归属，请重试' });
  // The list has one entry: the asset was not sent once the registration had failed, and the
  // request without an owner never got as far as the network.
  expect(asked).toEqual(['POST /api/library/workflow']);
  // No local project has this id, so the refused registration doesn't stop the upload.
  expect(await send({ projectId: 'unknown' })).toEqual({ ok: true, status: 200 });
  expect(asked.at(-1)).toBe('POST /api/library/assets?storage=cloud');
  expect(await readdir(local.library.accountRoot(OWNER))).not.toContain('未分类素材');
});

test('assets of the cloud are copied if their hash is right, and the others are reported', async () => {
  const hash = createHash('sha256').update(picture(1).bytes).digest('hex');
  const record = (id: string, contentHash = hash) =>
    Buffer.from(
      JSON.stringify({
        asset: { id, name: id, kind: 'image', version: 3, contentHash, dataUrl: `/api/library/assets/${id}/content` },
      }),
    );
  // `other` answers with the record of `good`, so the ids don't match. `changed` promises a hash
  // that its bytes don't have.
  files = {
    '/api/library/assets/good': record('good'),
    '/api/library/assets/good/content': picture(1).bytes,
    '/api/library/assets/other': record('good'),
    '/api/library/assets/changed': record('changed', 'f'.repeat(64)),
    '/api/library/assets/changed/content': picture(1).bytes,
  };
  const migrate = (ids: unknown) => call('POST', '/api/desktop-local/migrate', { ids });
  // No ids, one more than the limit of 50, and an id that would climb out of a folder.
  for (const ids of [[], Array.from({ length: 51 }, (_, n) => `a${n}`), ['../x']])
    expect(await migrate(ids)).toMatchObject({ status: 400, error: '每次可迁移 1–50 份素材' });
  // The second `good` falls away because the outcomes are kept in a map by id. The map also keeps
  // the order of the request, whichever copy ends first.
  const done = await migrate(['good', 'other', 'good', 'changed']);
  expect(done).toMatchObject({ saved: ['good'], cloudOriginalsKept: true });
  expect(done.failed).toEqual([
    { id: 'other', error: '云端素材读取失败' },
    { id: 'changed', error: expect.stringContaining('校验不一致') },
  ]);
  // The cloud's version 3 is passed on as `_cloudVersion` 2, and the first local version is one
  // more, so the copy is version 3 again.
  expect((await local.library.catalog(OWNER)).assets['good']).toMatchObject({ version: 3, contentHash: hash });
});

test('local files are read from the disk, and a lost file is not fetched from the cloud', async () => {
  await call('POST', '/api/library/assets', { id: 'cat', name: '猫', kind: 'image', dataUrl: picture(1).dataUrl });
  // `createLocalFirst` has replaced this `networkFetch` with one that asks the results and the
  // library before the cloud.
  const read = () => local.library.networkFetch(new Request(`${ORIGIN}/api/library/assets/cat/content?version=1`));
  expect(Buffer.from(await (await read()).arrayBuffer())).toEqual(picture(1).bytes);
  const { projects } = await local.library.catalog(OWNER);
  // The files go but the catalog still lists the asset. The library then answers 404 itself, and
  // any answer ends the search before the cloud is asked.
  await rm(join(projects['unassigned']?.root ?? '', '图片'), { recursive: true });
  expect((await read()).status).toBe(404);
  expect(asked).toEqual([]);
});

test('a removed project still takes the videos that were bound to it before, and no others', async () => {
  await call('POST', '/api/library/projects', { id: 'p1', name: '分镜' });
  // Writes the row straight into the journal. A removed project is found for a task only through a
  // row with protocol 2 and the same project and task.
  await local.results.mutate(OWNER, journal => {
    const row = { id: 'r1', taskId: 't1', projectId: 'p1', protocol: 2, state: 'waiting', kind: 'video' };
    Object.assign(journal.results, { r1: row });
  });
  const project = (taskId: string) => local.library.getResultProject?.(OWNER, 'p1', taskId);
  expect(await call('DELETE', '/api/library/projects/p1', {})).toMatchObject({ status: 409 });
  expect(await call('DELETE', '/api/library/projects/p1', { keepPendingResults: true })).toMatchObject({
    pendingResultsKept: true,
  });
  expect(await local.library.getProject?.(OWNER, 'p1')).toBeUndefined();
  expect(await project('t1')).toMatchObject({ name: '分镜', deletedAt: expect.any(String) });
  // `t2` has no row, and an empty task id is turned away before the rows are searched.
  expect([await project('t2'), await project('')]).toEqual([null, null]);
});

test.each([
  ['/api/library/assets', '{', OWNER],
  ['/api/library/assets/remove', '{', OWNER],
  ['/api/library/projects', '{', OWNER],
  ['/api/desktop-storage/delete', '', OWNER],
  ['/api/desktop-local/results', '{', OWNER],
  ['/api/library/assets', '{}', '%E4%'],
])('a request to %s with the body "%s" and the owner "%s" is refused with a Chinese message', async (path, body, owner) => {
  const reply = await local.handle(new Request(ORIGIN + path, { method: 'POST', body, headers: { 'X-Workspace-Owner': owner } }));
  // The pattern allows no Latin letter, so the English text of a JSON parser's error would fail
  // here, as would a missing message.
  expect([reply?.status, (await reply?.json())?.error]).toEqual([400, expect.stringMatching(/^[^A-Za-z]+$/)]);
});

test('a library is not created again while its disk is disconnected, and works again when the disk is back', async () => {
  await call('POST', '/api/library/projects', { id: 'p1', name: '分镜' });
  await local.results.recover(OWNER);
  const { root } = local.library;
  // An empty folder takes the library's place, as a mount point may when its disk is away. The
  // existence of the folder alone must therefore not count as the library.
  await rename(root, `${root}-away`);
  await mkdir(root);
  const list = () => call('GET', '/api/library/projects?storage=local');
  expect(await list()).toMatchObject({ status: 503, error: '找不到素材库，请确认它所在的磁盘已连接后重试' });
  await expect(local.results.recover(OWNER)).rejects.toThrow('找不到素材库');
  expect(await readdir(root)).toEqual([]);
  // `rmdir` removes only an empty folder, and frees the name for the real library. The same
  // `local` object must then work without another `init`.
  await rmdir(root);
  await rename(`${root}-away`, root);
  expect(await list()).toMatchObject({ projects: [{ id: 'p1' }] });
});

test('a picture that was ordered while a temporary library was open is saved there', async () => {
  const address = '/api/image-generation/jobs/lamp/images/0';
  files = { [address]: picture(1).bytes };
  const other = createLocalFirst(optionsAt('interim'));
  await other.init();
  const road = JSON.stringify({ id: 'road', name: '路' });
  const headers = { 'X-Workspace-Owner': OWNER };
  // `call` is tied to `local`, so this request is built by hand. The project `road` now exists
  // only in the other library.
  await other.handle(new Request(`${ORIGIN}/api/library/projects`, { method: 'POST', body: road, headers }));
  await writeFile(join(folder, 'settings.json'), JSON.stringify({ interim: [other.library.root] }));
  // Reads the roots from the settings file written above and hands the opened libraries to
  // `local.library`, which then saves the picture of `road` there.
  const interim = await openInterim(optionsAt('root'), local.library);
  const save = { id: 'lamp', name: '灯', kind: 'prop', projectId: 'road', dataUrl: address };
  expect(await call('POST', '/api/library/assets', save)).toMatchObject({ status: 200, asset: { localSaved: true } });
  expect(await readdir(join(other.library.accountRoot(OWNER), '路', '图片'))).toHaveLength(1);
  interim.close();
});
