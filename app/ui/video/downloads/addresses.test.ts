/*
 * Checks the names, addresses and keys of video downloads, and the texts for errors and sizes. One
 * task record serves several tests: the naming test finds it through the shared task list, which
 * is emptied after each test, while the address cases pass it directly.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { manualDownloadKey, normalizeVideoDownloadName, videoDownloadUrl } from './addresses.ts';
import { safeDownloadErrorText } from './errors.ts';
import { formatDownloadBytes } from './packing.ts';

/**
 * Has to match the origin of the test page, because videoDownloadUrl builds its addresses from
 * location.
 */
const HERE = 'https://cloud.test';
const task = {
  taskNo: 12,
  taskNoLabel: '#12 (3)',
  time: new Date(2025, 2, 5).getTime(),
  parentTaskId: 't/1',
  channel: 'derodo',
} as VideoTaskRecord;
afterEach(() => {
  taskList.set({ tasks: [] });
  vi.unstubAllGlobals();
});

// Month 2 is March, hence 0305. The label loses its # and its space.
test('a video is named after the day and the number of its task', () => {
  taskList.set({ tasks: [task] });
  expect(normalizeVideoDownloadName('#12 (3)')).toBe('视频_20250305_12(3)');
});

test.each([
  ['a task of the cloud', 'https://supplier.example/a.mp4', task, '/api/user/tasks/t%2F1/content?download=1&filename='],
  [
    'a saved video',
    '/api/library/assets/a/content?version=2',
    task,
    '/api/library/assets/a/content?version=2&download=1&filename=',
  ],
  [
    'a video of a supplier',
    'https://supplier.example/a.mp4',
    undefined,
    '/api/derodo-download?url=https%3A%2F%2Fsupplier.example%2Fa.mp4&filename=',
  ],
  [
    'a relayed address',
    '/api/derodo-download?url=https%3A%2F%2Fa.example%2F&inline=1',
    undefined,
    '/api/derodo-download?url=https%3A%2F%2Fa.example%2F&filename=',
  ],
])('there is a download address for %s', (_case, source, of, start) => {
  // Only the start is compared: the file name that follows contains today's date when no task is
  // given.
  expect(videoDownloadUrl(source, 1, of).startsWith(HERE + start)).toBe(true);
});

test('the key of a download depends neither on the order of the parameters nor on how the file is saved', () => {
  const key = `${HERE}/api/user/tasks/7/content?a=1&b=2`;
  expect(manualDownloadKey('/api/user/tasks/7/content?b=2&download=1&saveAs=1&a=1#t')).toBe(key);
  expect(manualDownloadKey('http://')).toBe('');
});

test('the error text of a failed download contains no markup and no addresses', () => {
  expect(safeDownloadErrorText('<p>失败 https://a.example/secret?x=1</p>')).toBe('失败 [地址已隐藏]');
});

// Bytes stay whole, KB and MB get one decimal and GB two: 1536 / 1024 = 1.5.
test('sizes are shown in units of 1024', () => {
  expect([1023, 1536, 1024 ** 2, 1024 ** 3].map(formatDownloadBytes)).toEqual(['1023 B', '1.5 KB', '1.0 MB', '1.00 GB']);
});
