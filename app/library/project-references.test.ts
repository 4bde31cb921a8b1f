/*
 * Checks which fields of a draft make `projectReferences` report a use, and which projects it then
 * lists. The function works on plain records, so the tests need no files or cleanup. Two of them
 * go through `uses`; the last reads the returned map itself, since it compares names.
 */
import { expect, test } from 'vitest';
import { projectReferences } from './project-references.ts';

const uses = (draft: unknown, ids = ['a1'], more: Partial<Parameters<typeof projectReferences>[0]> = {}, assets = {}) => {
  const data = { projects: { p: { id: 'p', name: '甲' } }, documents: { 'p:draft': { value: draft } }, ...more };
  return [...projectReferences(data, ids, [], assets)].filter(([, projects]) => projects.length).map(([id]) => id);
};

test('an id in a field for references counts as a use of the asset, an id in free text never does', () => {
  // `shotChoices` passes its meaning down, so the nested `shot7` counts there but not under
  // `elsewhere`. In the last case the excluded `gone` hides its whole object, along with the
  // `assetId` in it.
  const cases: [unknown, boolean][] = [
    [{ shots: [{ assetId: 'a1' }] }, true],
    [{ assets: [{ id: 'a1', name: '猫' }] }, true],
    [{ shotChoices: { row: { shot7: 'a1' } } }, true],
    [{ elsewhere: { row: { shot7: 'a1' } } }, false],
    [{ shot: { imageUrl: 'https://old.example/api/library/assets/a1/content?version=2' } }, true],
    [{ shot: { imageUrl: 'x/api/library/assets/a1/content' } }, false],
    [{ text: 'a1', shots: [{ prompt: 'a1', script: { assetId: 'a1' } }] }, false],
    [{ refs: ['a1'], excludedAssetIds: ['a1'], url: '/api/library/assets/a1/content' }, false],
    [{ refs: [{ id: 'gone', assetId: 'a1' }], excludedAssetIds: ['gone'] }, false],
  ];
  for (const [draft, used] of cases) expect(uses(draft), JSON.stringify(draft)).toEqual(used ? ['a1'] : []);
});

test('an asset is in use if a draft names its alias, or the picture or task that it was saved from', () => {
  // The aliases form a ring, A to B to a1 to A, so following them has to end at an id already
  // seen.
  const aliases = [
    { id: 'A', cloudAssetId: 'B' },
    { id: 'B', cloudAssetId: 'a1' },
    { id: 'a1', cloudAssetId: 'A' },
  ];
  expect(uses({ refs: ['A'], assetAliases: aliases })).toEqual(['a1']);
  const saved = { a1: { sourceImageId: 'job-2' }, a2: { taskId: 't1' } };
  // The address gives `job-2`, and excluding that id has no effect on the address of a job's
  // picture.
  const draft = { imageUrl: '/api/image-generation/jobs/job/images/2?x=1', excludedAssetIds: ['a2', 'job-2'] };
  expect(uses({ ...draft, videoUrl: '/api/user/tasks/t1/content' }, ['a1', 'a2', 'a3'], {}, saved)).toEqual(['a1', 'a2']);
});

test('each project is listed only once, and removed projects are left out', () => {
  const data = {
    projects: { p: { id: 'p', name: '甲' }, q: { id: 'q', name: '乙' } },
    documents: { 'p:draft': { value: { assetId: 'a1' } }, 'q:draft': { value: { assetId: 'a1' } } },
    removed: ['q'],
  };
  // The page for `p` repeats its draft's use and replaces that entry, so the empty name wins over
  // 甲.
  const pages = ['p', 'q', 'r'].map(id => ({ project: { id, name: '' }, value: { assetId: 'constructor', refs: ['a1'] } }));
  const found = projectReferences(data, ['a1', 'constructor'], pages, {});
  expect(found.get('a1')).toEqual([
    { id: 'p', name: '未命名项目' },
    { id: 'r', name: '未命名项目' },
  ]);
  expect(found.get('constructor')).toHaveLength(2);
});
