/*
 * Feeds task records of many shapes through the functions that make history rows and their texts.
 * The tables pin which words give which status, which addresses count as a video or a cover, and
 * how an answer changes an existing row. The rows are built by `normalizeHistoryTask` itself, so
 * the tests for answers and texts also depend on it.
 */
import { expect, test } from 'vitest';
import { historyFindImageUrl, historyFindVideoUrl } from '../tasks/history-addresses.ts';
import { applyHistoryQueryResult, historyTaskStatus, normalizeHistoryTask } from './rows.ts';
import { billingLine, historyTaskMetaText } from './words.ts';

test.each([
  ['succeeded', ['SUCCESS', 'Done', 'finished:ok', 'success_2']],
  ['failed', ['fail', 'Error', 'cancel_by_user', 'Canceled', 'fail: timeout']],
  ['reconciliation_required', ['reconciliation-required', 'Reconciliation Required']],
  ['processing', ['uploading', 'FAILED: timeout']],
  ['queued', [undefined, 'submitting']],
])('recognises the states that mean %s', (status, words) => {
  expect(words.map(historyTaskStatus)).toEqual(words.map(() => status));
});

/**
 * An object that contains itself. A search that doesn't remember where it has been would never
 * finish.
 */
const cyclic: Record<string, unknown> = {};
cyclic.self = cyclic;

test.each([
  [{ audioUrl: 'https://a.test/a.mp4' }, '', ''],
  [{ video_url: 'https://a.test/a.mp3' }, '', ''],
  [{ url: 'https://a.test/a.mp4?sig=1', cover: 'https://a.test/c' }, 'https://a.test/a.mp4?sig=1', 'https://a.test/c'],
  [{ url: 'https://a.test/a' }, '', ''],
  [{ url: 'https://a.test/a.png', images: ['https://a.test/a.png'] }, '', ''],
  [{ parts: [{ url: '/api/user/tasks/42/content' }] }, '/api/user/tasks/42/content', ''],
  [cyclic, '', ''],
])('finds the video and the cover in %o', (record, video, cover) => {
  expect([historyFindVideoUrl(record, 'video'), historyFindImageUrl(record, 'cover')]).toEqual([video, cover]);
});

test('a wrapped record becomes a row that expires one day after `created_at`', () => {
  const task = { task_id: 't', state: 'running', duration_ms: 5000, parameters: { ratio: '9:16' } };
  // Cost, creation time and the reconciliation flag stand on the wrapper, the rest on the task
  // inside, so both levels must be read. The ratio comes from `parameters`, and 5000 ms become 5
  // seconds.
  const row = normalizeHistoryTask({ task, cost: '0.5', created_at: '2025-03-05T10:00:00Z', reconciliation_required: true });
  expect(row).toMatchObject({ taskId: 't', status: 'processing', expiresAt: '2025-03-06T10:00:00.000Z' });
  expect([row.error, historyTaskMetaText(row)]).toEqual([
    '任务正在确认中，系统会自动继续处理，请稍候',
    '9:16 · 5秒 · 0.500000 余额',
  ]);
});

const SUPPLIER = 'https://supplier.test/a.mp4';
const OWN = '/api/user/tasks/t/content';

// In order: a nested answer is unwrapped; a running task gets no video although an address is
// present, and loses its old error; an address without any status word means finished; the
// reconciliation flag outranks `running`.
test.each([
  [{ data: { task: { state: 'SUCCEEDED', video_url: SUPPLIER } } }, { status: 'succeeded', videoUrl: OWN }],
  [
    { status: 'running', video_url: SUPPLIER },
    { status: 'processing', videoUrl: '', error: '' },
  ],
  [{ video_url: SUPPLIER }, { status: 'succeeded', videoUrl: OWN }],
  [{ status: 'running', reconciliation_required: true }, { status: 'reconciliation_required' }],
])('updates a row with the answer %j', (answer, row) => {
  expect(applyHistoryQueryResult(normalizeHistoryTask({ id: 't', status: 'queued', error: '排队' }), answer)).toMatchObject(row);
});

test('one line says what was charged', () => {
  expect([billingLine({ expected: 1500.5, actual: 1.5, status: 'charged' }), billingLine(null)]).toEqual([
    '预计费用 ¥1,500.50 · 实际扣费 ¥1.50 · 已退款 ¥0.00 · 已扣费',
    '消费记录待同步',
  ]);
});
