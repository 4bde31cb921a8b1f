import { expect, test } from 'vitest';
import { generatedImageUrls, taskReferenceUrls, taskVideoUrl } from './addresses.ts';
import { type AdminTaskRow, badgeText, taskElapsed } from './rows.ts';

test.each<[AdminTaskRow, string]>([
  [{ status: ' In-Progress ', upstreamTaskId: '' }, '受理待确认'],
  [{ status: 'running', upstreamTaskId: '', error: 'http 429' }, '上游限流 · 待确认'],
  [{ status: 'done', upscale: { status: 'processing', enabled: true } }, '原视频已生成'],
  [{ status: 'failed', error: '管理员手动终止：超时' }, '已终止'],
  [{ status: 'succeeded', kind: 'image', failed: 1 }, '部分成功'],
  [{ status: 'expired' }, 'expired'],
])('%o is shown as %s', (row, text) => {
  expect(badgeText(row)).toBe(text);
});

test.each([
  [3725, '1时02分05秒'],
  [65, '1分05秒'],
  [-1, '未记录'],
])('%i seconds are shown as %s', (seconds, text) => {
  const at = (offset: number) => new Date(1e12 + offset * 1000).toISOString();
  expect(taskElapsed({ status: 'done', createdAt: at(0), completedAt: at(seconds) })).toBe(text);
});

test('only addresses that are safe in the session of an administrator are used', () => {
  for (const unsafe of ['javascript:alert(1)', 'data:text/html,x', 'https://name:secret@images.example/a.png'])
    expect(generatedImageUrls(unsafe)).toBeNull();
  expect(generatedImageUrls('https://images.example/a.png?sign=1')?.download).toBe(
    'https://images.example/a.png?sign=1&download=1',
  );

  const path = '/api/admin/tasks/t1/references/0';
  expect(taskReferenceUrls('t1', { index: 0, url: path }, 'original')).not.toBeNull();
  for (const url of [`${path}?x=1`, `https://other.example${path}`, path.replace('t1', 't2')])
    expect(taskReferenceUrls('t1', { index: 0, url }, 'original')).toBeNull();

  expect(taskVideoUrl({ videoUrl: 'http://other.example/a.mp4' })).toBe('');
  expect(taskVideoUrl({ videoUrl: '/a.mp4', upscale: { status: 'processing' } })).toBe('');
  expect(taskVideoUrl({ taskId: 'a/b c', videoUrl: 'https://other.example/a.mp4' }, 'download')).toMatch(
    /\/api\/derodo-download\?url=.*inline=0&filename=rozudovu-a_b_c$/,
  );
});
