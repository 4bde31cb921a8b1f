/*
 * Checks which stored documents the reader returns for one account and which project it assigns
 * each of them to. The tests write entries to localStorage or IndexedDB, call the reader with an
 * account name and compare the list it gives. Entries of other accounts lie beside the wanted
 * ones, so a loose key match shows up as an extra result. Only localStorage is emptied before each
 * test.
 */
import { beforeEach, expect, it } from 'vitest';
import { databases, recordKeys } from '../../../rules/databases.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { database } from '../database.ts';
import { readProjectReferenceDocuments } from './local-project-reference-reader.entry.ts';

const put = (key: string, value: unknown) => localStorage.setItem(key, JSON.stringify(value));
beforeEach(() => localStorage.clear());

it('collects the drafts, pending changes and boards of one account, and creates nothing', async () => {
  put('workflow-series-v1:a:p1', { name: '长剧', episodes: [{ id: 'e1', name: '第一集' }] });
  // The pending change has to come back as a document of its own, { refs: ['y'] }, without the
  // wrapper around it.
  put('rozudovu-workflow-v1:a:p1:draft', { revision: 2, value: { refs: ['x'] }, pending: { value: { refs: ['y'] } } });
  put('rozudovu-workflow-v1:a:p1:config', { value: {} });
  put('workflow-storyboard-v1:a:p1--episode-e1', { shots: [] });
  put('rozudovu-script-assets-v1:a', { assets: [] });
  put('rozudovu-script-assets-v1:a:project:p2', { project: { name: '短片' } });
  // Account ab begins with the letter of account a, so a key match that stopped before the colon
  // would let this board in.
  put('workflow-storyboard-v1:ab:p1', { other: 'account' });
  localStorage.setItem('workflow-series-v1:a:p1:novel', 'not JSON');

  const found = await readProjectReferenceDocuments('a');
  expect(found.map(({ project }) => [project.id, project.name]).sort()).toEqual([
    ['p1', '长剧'],
    ['p1', '长剧'],
    ['p1', '长剧 · 第一集'],
    ['p2', '短片'],
    ['standalone-script-assets', '独立剧本资产工作台'],
  ]);
  expect(found.map(({ value }) => value)).toContainEqual({ refs: ['y'] });
  // Opening a missing database would create it. The check needs a start without databases, so the
  // tests that fill some come later.
  expect(await indexedDB.databases()).toEqual([]);
});

it('names the project of a damaged entry, and still reads the others', async () => {
  // JSON that is cut off can't be parsed, so the id p1 has to come from the key.
  localStorage.setItem('workflow-storyboard-v1:a:p1', '{"shots":');
  put('workflow-storyboard-v1:a:p2', { refs: ['x'] });
  expect(await readProjectReferenceDocuments('a')).toMatchObject([
    { project: { id: 'p1' }, unreadable: true },
    { project: { id: 'p2' }, value: { refs: ['x'] } },
  ]);
  await expect(readProjectReferenceDocuments('')).rejects.toThrow('账号无效');
});

it('finds the pictures and voices of a batch and of a script, but not those of its restore points', async () => {
  const drafts = database<{ drafts: object }>(databases.novelDrafts);
  const images = database<{ generated_results: object }>(databases.assetLibrary);
  const script = (...projectAssets: object[]) => ({ value: { projectAssets } });
  await drafts.run(['drafts'], 'readwrite', async tx => {
    // This one asset yields three ids: lady, then earlier from its previous picture, then voice.
    const lady = { libraryId: 'lady', voiceId: 'voice', previousImage: { libraryId: 'earlier' } };
    await tx.put('drafts', script(lady, { imageKey: 'lamp:1' }), recordKeys.novelDraft('c', 'p1'));
    await tx.put('drafts', script({ libraryId: 'x' }), recordKeys.novelRestorePoint('c', 'p1', 'uuid'));
    await tx.put('drafts', { value: { projectAssets: null } }, recordKeys.novelDraft('c', 'damaged'));
    await tx.put('drafts', script({ libraryId: 'x' }), recordKeys.novelDraft('b', 'p1'));
  });
  // The second asset of the draft has only the key lamp:1. It turns into job-0 because this record
  // carries the same studioKey.
  await images.run(['generated_results'], 'readwrite', tx =>
    tx.put('generated_results', { id: 'job-0', sourceAsset: { studioKey: 'lamp:1' } }),
  );
  put(recordKeys.novelDraft('c', 'older'), { episodes: [{ assets: [{ libraryId: 'inn' }] }] });
  put(storedKeys.batch('c', 'p1'), { source: '', shots: [{ selection: [{ assetId: 'lady' }] }] });
  const found = await readProjectReferenceDocuments('c');
  expect(found.every(({ filesOnly }) => filesOnly)).toBe(true);
  expect(found.map(({ project, value, unreadable }) => unreadable ?? [project.id, value])).toEqual([
    true,
    ['p1', { assetIds: ['lady', 'earlier', 'voice', 'job-0'] }],
    ['older', { assetIds: ['inn'] }],
    ['p1', { shots: [{ selection: [{ assetId: 'lady' }] }] }],
  ]);
});

it('reads the video queues of the account', async () => {
  const runs = database<{ runs: object }>(databases.workflowVideo);
  await runs.run(['runs'], 'readwrite', async tx => {
    await tx.put('runs', { key: '1', owner: 'a', projectId: 'p1', projectName: '队列', refs: ['x'] });
    await tx.put('runs', { key: '2', owner: 'b', projectId: 'p1' });
    // Without a projectId the run belongs to no project and must be absent from the result, like
    // the run of owner b.
    await tx.put('runs', { key: '3', owner: 'a' });
  });
  const found = await readProjectReferenceDocuments('a');
  expect(found.map(({ project }) => project)).toEqual([{ id: 'p1', name: '队列' }]);
});
