import { beforeEach, expect, it } from 'vitest';
import { databases } from '../../../rules/databases.ts';
import { database } from '../database.ts';
import { readProjectReferenceDocuments } from './local-project-reference-reader.entry.ts';

const put = (key: string, value: unknown) => localStorage.setItem(key, JSON.stringify(value));
beforeEach(() => localStorage.clear());

it('collects the drafts, pending changes and boards of one account, and creates nothing', async () => {
  put('workflow-series-v1:a:p1', { name: '长剧', episodes: [{ id: 'e1', name: '第一集' }] });
  put('rozudovu-workflow-v1:a:p1:draft', { revision: 2, value: { refs: ['x'] }, pending: { value: { refs: ['y'] } } });
  put('rozudovu-workflow-v1:a:p1:config', { value: {} });
  put('workflow-storyboard-v1:a:p1--episode-e1', { shots: [] });
  put('rozudovu-script-assets-v1:a', { assets: [] });
  put('rozudovu-script-assets-v1:a:project:p2', { project: { name: '短片' } });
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
  expect(await indexedDB.databases()).toEqual([]);
});

it('fails if one entry cannot be read', async () => {
  localStorage.setItem('workflow-storyboard-v1:a:p1', '{"shots":');
  await expect(readProjectReferenceDocuments('a')).rejects.toThrow();
  await expect(readProjectReferenceDocuments('')).rejects.toThrow('账号无效');
});

it('reads the video queues of the account', async () => {
  const runs = database<{ runs: object }>(databases.workflowVideo);
  await runs.run(['runs'], 'readwrite', async tx => {
    await tx.put('runs', { key: '1', owner: 'a', projectId: 'p1', projectName: '队列', refs: ['x'] });
    await tx.put('runs', { key: '2', owner: 'b', projectId: 'p1' });
    await tx.put('runs', { key: '3', owner: 'a' });
  });
  const found = await readProjectReferenceDocuments('a');
  expect(found.map(({ project }) => project)).toEqual([{ id: 'p1', name: '队列' }]);
});
