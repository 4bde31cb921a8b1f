import { expect, test } from 'vitest';
import { failureList } from './failures.ts';
import { downloadLink, rows, titleOf, type Work } from './rows.ts';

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

test.each([
  ['/api/library/assets/a/content?version=2', '/api/library/assets/a/content?version=2&download=1'],
  ['/api/image-generation/jobs/j/images/3', '/api/image-generation/jobs/j/images/3?download=1'],
  ['https://elsewhere.test/api/user/tasks/t/content', ''],
  ['/api/admin/tasks/t/content', ''],
])('%s gets the download link "%s"', (source, link) => expect(downloadLink({ id: 'a', name: '', source })).toBe(link));

test('files that could not be deleted are grouped by reason', () => {
  const [inn, road] = [{ id: 'a', name: '客栈' }, { id: 'b' }];
  const failed = [
    { id: '1', code: 'asset_in_use', projects: [road, inn] },
    { id: '2', error: '文件被占用' },
    { id: '3', code: 'asset_in_use', projects: [inn, road, inn] },
  ];
  const { summary, groups } = failureList({ deleted: ['0'], withoutFile: [], failed }, 'trash', [{ id: '3', name: '灯笼' }]);
  expect(summary).toBe('已移入回收站 1 份；3 份文件未移入回收站。仍被“客栈”、“未命名项目”项目使用。文件被占用。');
  expect(groups.map(({ names }) => names)).toEqual([['1', '灯笼'], ['2']]);
});
