/*
 * Checks what the user reads in the works center: the order and titles of videos, download links,
 * and the texts about deleting files. The deletion test replaces the confirmation, the local file
 * bridge and `fetch` with stubs, while the others call plain functions on literal data.
 */
import { expect, test, vi } from 'vitest';
import { failureList } from './failures.ts';
import { LocalFiles } from './local-files/list.ts';
import { downloadLink, rows, titleOf, type Work } from './rows.ts';

// A "#" and the spaces after it are cut from `workNo`, so "# 1-3" sorts as 1-3. A name counts as a
// number only if it is all digits: "10" does, "#12" doesn't. 乙 and #12 keep their input order
// because the sort is stable.
test('videos are sorted by their numbers, and those without a number follow', () => {
  const videos = [
    { name: '乙' },
    { workNo: '2' },
    { workNo: '# 1-3' },
    { name: '10' },
    { taskNo: '1' },
    { name: '#12' },
    { workNo: '1-2' },
  ];
  const assets = videos.map((video, id): Work => ({ id: String(id), name: '视频', kind: 'video', ...video }));
  const shown = rows({ assets, downloads: [], projects: [], cloud: [] }, { tab: 'all', type: 'video', project: '', search: '' });
  expect(shown.map(titleOf)).toEqual(['1', '1-2', '1-3', '2', '10', '乙', '#12']);
});

// Only `source` is given, so a refused address has no `dataUrl` to fall back on and gives ''.
test.each([
  ['/api/library/assets/a/content?version=2', '/api/library/assets/a/content?version=2&download=1'],
  ['/api/image-generation/jobs/j/images/3', '/api/image-generation/jobs/j/images/3?download=1'],
  ['https://elsewhere.test/api/user/tasks/t/content', ''],
  ['/api/admin/tasks/t/content', ''],
])('%s gets the download link "%s"', (source, link) => expect(downloadLink({ id: 'a', name: '', source })).toBe(link));

test('before texts are deleted forever, the user is told, and any number of files can be deleted', async () => {
  const [asked, sent] = [vi.fn(async (_: object) => true), [] as number[]];
  vi.stubGlobal('siteConfirm', asked);
  vi.stubGlobal('RozudovuLocalFiles', { info: async () => ({ owner: 'lin', canTrashLocalFiles: true }) });
  vi.stubGlobal('fetch', async (_path: string, { body }: RequestInit) => {
    // A request without a body gets empty lists and isn't counted in `sent`.
    const { ids = [] } = body ? JSON.parse(String(body)) : {};
    if (body) sent.push(ids.length);
    return Response.json({ ok: true, assets: [], deleted: ids, failed: [] });
  });
  const list = new LocalFiles(() => {});
  await list.load();
  const pictures = Array.from({ length: 1500 }, (_, id): Work => ({ id: String(id), name: '灯笼', kind: 'prop' }));
  await list.remove(pictures);
  // One picture is left out and one text added, so the total stays 1500 and again splits into 1000
  // and 500.
  await list.remove([...pictures.slice(1), { id: 'skill-1', name: '运镜规则', kind: 'prompt' }]);
  const [ofPictures, withSkill] = asked.mock.calls.map(([question]) => JSON.stringify(question));
  expect(ofPictures).not.toContain('无法恢复');
  expect(withSkill).toContain('其中 1 份文本或 Skill 删除后无法恢复');
  expect([sent, list.status.text]).toEqual([[1000, 500, 1000, 500], '已删除 1500 份，文件已移入回收站。']);
  vi.unstubAllGlobals();
});

test('files that could not be deleted are grouped by reason', () => {
  const [inn, road] = [{ id: 'a', name: '客栈' }, { id: 'b' }];
  const failed = [
    { id: '1', code: 'asset_in_use', projects: [road, inn] },
    { id: '2', error: '文件被占用' },
    { id: '3', code: 'asset_in_use', projects: [inn, road, inn] },
  ];
  // Only file 3 has a known name, so file 1 is listed by its id. 客栈 occurs three times in the
  // input but once in the summary.
  const { summary, groups } = failureList({ deleted: ['0'], withoutFile: [], failed }, 'trash', [{ id: '3', name: '灯笼' }]);
  expect(summary).toBe('已移入回收站 1 份；3 份文件未移入回收站。仍被“客栈”、“未命名项目”项目使用。文件被占用。');
  expect(groups.map(({ names }) => names)).toEqual([['1', '灯笼'], ['2']]);
});
