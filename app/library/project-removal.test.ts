/*
 * Runs `removeProject` on real files in a temporary folder and reads back the three records it may
 * change: the projects, the library index and the video journal. The setup saves one picture each
 * for `p` and `q`, then writes the project records directly. Each test puts its own journal in
 * place with `record` before it calls `remove`, because the journal decides whether a plain
 * removal is refused.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { JOURNAL_FILE } from './journal-backups.ts';
import { MediaLibrary } from './media-library.ts';
import { removeProject } from './project-removal.ts';
import type { ProjectRecords } from './projects.ts';
import { atomicJson, jsonFile } from './storage.ts';
import { picture, testCloud } from './test-media.ts';

const OWNER = 'amy';
let folder: string;
let library: MediaLibrary;
const project = (id: string) => ({ id, name: `项目${id}`, createdAt: '', updatedAt: '' });
const journal = () => join(library.accountRoot(OWNER), JOURNAL_FILE);
const records = () => jsonFile(library.projectsPath(OWNER), {} as ProjectRecords);

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'removal-'));
  library = new MediaLibrary({
    root: join(folder, 'root'),
    configFile: join(folder, 'settings.json'),
    origin: 'https://cloud.test',
    networkFetch: testCloud({}),
    getOwner: () => OWNER,
    trashItem: async () => {},
    showItemInFolder: () => {},
  });
  await library.init();
  // Answers for any id, since the assets are saved before the project records below exist.
  library.getProject = async (_owner, id) => project(id);
  const request = new Request('https://cloud.test');
  for (const id of ['p', 'q'])
    await library.saveAsset(
      OWNER,
      { id: `of-${id}`, name: id, kind: 'image', projectId: id, dataUrl: picture(1).dataUrl },
      null,
      request,
    );
  const data = {
    version: 1,
    projects: { p: project('p'), q: project('q') },
    documents: { 'p:draft': { value: {} } },
    removed: [],
  };
  await atomicJson(library.projectsPath(OWNER), data);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Reads the records inside the write queue, as `removeProject` requires; read earlier, they could
 * be out of date.
 */
const remove = (id: string, keep = false) =>
  library.exclusive(async () => removeProject(library, OWNER, id, library.projectsPath(OWNER), await records(), keep));
const record = (results: object, bindings: object = {}) => atomicJson(journal(), { version: 2, results, bindings });

test('a project with unfinished videos can only be removed if its records are kept', async () => {
  await record({ r: { projectId: 'p', protocol: 2, state: 'saving' } });
  await expect(remove('p')).rejects.toMatchObject({ status: 409, message: '此项目还有视频正在生成或保存，请等待完成后再删除' });
  // No result is left, so the submission alone blocks: it has no task id, and its `nextAt` isn't
  // the value for "no more lookups".
  await record({}, { b: { projectId: 'p', taskId: '', nextAt: 5 } });
  await expect(remove('p')).rejects.toMatchObject({ status: 409 });

  // Raw bytes, to show that keeping the records changes neither the journal nor the index.
  const before = [await readFile(journal()), await readFile(library.indexPath(OWNER))];
  expect(await remove('p', true)).toMatchObject({ removed: true, pendingResultsKept: true });
  const first = await records();
  expect([Object.keys(first.projects), first.removed, Object.keys(first.documents)]).toEqual([['q'], ['p'], ['p:draft']]);
  // `p` is already retired, so a plain removal keeps its records too, along with the first
  // `deletedAt`.
  expect(await remove('p')).toMatchObject({ pendingResultsKept: true });
  expect((await records()).retiredProjects).toEqual(first.retiredProjects);
  expect([await readFile(journal()), await readFile(library.indexPath(OWNER))]).toEqual(before);
});

test('removing a project deletes its records, but not its files', async () => {
  // Neither entry of `p` blocks the removal: `r` has ended, and `b` needs no more lookups although
  // it has no task id.
  const never = Number.MAX_SAFE_INTEGER;
  await record(
    { r: { projectId: 'p', protocol: 2, state: 'saved' }, s: { projectId: 'q' } },
    { b: { projectId: 'p', nextAt: never } },
  );
  const used = { ...(await records()), documents: { 'q:draft': { value: { assetId: 'of-p' } }, 'p:draft': { value: {} } } };
  await writeFile(library.projectsPath(OWNER), JSON.stringify(used));
  await expect(remove('p')).rejects.toMatchObject({ status: 409, message: '此项目的素材仍被“项目q”引用，请先移除引用后再删除' });
  await writeFile(
    library.projectsPath(OWNER),
    JSON.stringify({ ...used, documents: { 'p:draft': { value: { assetId: 'of-p' } } } }),
  );

  expect(await remove('p')).toEqual({ projectId: 'p', removed: true, localFilesKept: true });
  expect(await records()).toMatchObject({ removed: ['p'], documents: {} });
  expect(await library.catalog(OWNER)).toMatchObject({ removed: ['of-p'], assets: { 'of-q': {} } });
  // No remaining asset has files stored under `p`, so its folder entry is deleted instead of
  // marked as removed.
  expect(Object.keys((await library.catalog(OWNER)).projects)).toEqual(['q']);
  expect(JSON.parse(await readFile(journal(), 'utf8'))).toMatchObject({ results: { s: {} }, bindings: {} });
  expect(await readdir(join(library.accountRoot(OWNER), '项目p/图片'))).toHaveLength(1);
  await expect(remove('unknown')).rejects.toMatchObject({ status: 404 });
  // The id is in `removed` by now, so a repeated request succeeds instead of getting a 404.
  expect(await remove('p')).toMatchObject({ removed: true });
});
