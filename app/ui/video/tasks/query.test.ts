/*
 * Checks how the cloud's answers change a task, which address is taken as its video, and how
 * failed queries are sorted. Most cases are table rows. Each row of the first table applies one
 * answer to a fresh task in processing, then compares the return value and the changed fields. The
 * other tables pass a payload or an error to functions and compare what they return. The task has
 * to be in the shared `taskList`, because an answer for a task outside it is ignored.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  derodoVideoUrl,
  isTaskAuthError,
  isTaskTerminalQueryError,
  isTaskTransientQueryError,
  normalizeDerodoQueryTaskResult,
} from './query.ts';
import { makeGenerationTask, type VideoTaskRecord } from './record.ts';
import { taskList } from './state.ts';

let task: VideoTaskRecord;
beforeEach(() => {
  task = makeGenerationTask({ taskNo: 1, prompt: 'p', fixedPrompt: '', requestPrompt: 'p', images: [], media: [], options: {} });
  // The old address makes it visible whether an answer clears or replaces `videoUrl`.
  Object.assign(task, { status: 'processing', parentTaskId: 't1', videoUrl: 'old' });
  taskList.set({ tasks: [task] });
});

const VIDEO = 'https://cdn.example/a.mp4';

// `final` is the return value that ends the polling, and `after` names just the fields that matter
// for the row. The `retry_after` rows show its limits: 300 seconds become 120,000 ms, 0.5 becomes
// 1,000 ms, and 0 falls back to 20,000 ms.
test.each<[answer: object, final: boolean, after: Partial<VideoTaskRecord>]>([
  [
    { status: 'SUCCEEDED', video_url: VIDEO, cover_url: 'https://cdn.example/a.jpg' },
    true,
    { status: 'succeed', videoUrl: VIDEO },
  ],
  // A task that is reported as done, but without a playable video, keeps waiting for its video.
  [
    { status: 'done', video_url: 'https://cdn.example/cover.jpg' },
    false,
    { status: 'processing', resultPending: true, nextPollDelayMs: 20_000 },
  ],
  [{ result_pending: true, retry_after: 300 }, false, { resultPending: true, nextPollDelayMs: 120_000, videoUrl: '' }],
  [{ code: 'VIDEO_RESULT_PENDING', retry_after: 0.5 }, false, { resultPending: true, nextPollDelayMs: 1_000 }],
  [{ code: 'video_result_pending', retry_after: 0 }, false, { nextPollDelayMs: 20_000 }],
  [{ status: 'FAILED', video_submitted: false }, true, { status: 'submit_failed', success: false }],
  [{ data: { status: 'Failed_timeout' } }, true, { status: 'failed', videoUrl: '' }],
  [{ status: 'failedx' }, false, { status: 'processing', error: '' }],
  [
    { status: 'FAILED', reconciliation_required: true },
    false,
    { status: 'processing', error: '任务正在确认中，系统会自动继续处理，请稍候' },
  ],
  [
    { status: 'failed', history_archived: true, chargeStatus: 'refunded' },
    true,
    { status: 'failed', historyArchived: true, mediaExpired: false, error: '任务已结束，原扣款已退回' },
  ],
  [{ status: 'succeeded', history_archived: true, media_expired: true }, false, { status: 'processing', historyArchived: false }],
])('the answer %o is applied to the task', (answer, final, after) => {
  expect(normalizeDerodoQueryTaskResult(task, answer)).toBe(final);
  expect(task).toMatchObject(after);
});

test('an answer for a task that has left the list changes nothing', () => {
  taskList.set({ tasks: [] });
  // The same status would end an active task, so the unchanged task shows that the answer was
  // dropped before any field was set.
  expect(normalizeDerodoQueryTaskResult(task, { status: 'FAILED' })).toBe(false);
  expect(task.status).toBe('processing');
});

// An empty string means that no address qualifies. The field name matters: the same address
// without a file extension is taken from `video_url` but not from `url`, while `audio_url` is
// refused even for an .mp4 file.
test.each<[payload: object, found: string]>([
  [{ video_url: 'https://a.example/f?sig=1' }, 'https://a.example/f?sig=1'],
  [{ url: 'https://a.example/f?sig=1' }, ''],
  [{ url: `${VIDEO}?sig=1` }, `${VIDEO}?sig=1`],
  [{ audio_url: VIDEO }, ''],
  [{ input: { type: 'image/png', video_url: VIDEO } }, ''],
  [{ anything: 'https://a.example/v1/videos/abc/content' }, 'https://a.example/v1/videos/abc/content'],
  [{ result: { files: [{ content_type: 'video/mp4', href: 'https://a.example/f' }] } }, 'https://a.example/f'],
  [{ thumb: 'https://a.example/a.png', providerUrl: ` ${VIDEO} ` }, VIDEO],
])('%o is searched for the address of the video', (payload, found) => {
  expect(derodoVideoUrl(payload)).toBe(found);
});

test.each<[error: object, kinds: { terminal?: true; auth?: true; transient?: true }]>([
  [{ status: 400, message: 'task_not_exist' }, { terminal: true }],
  [{ status: 500, message: 'task_not_exist' }, { transient: true }],
  [{ message: '任务不存在' }, { terminal: true }],
  [{ status: 422 }, { terminal: true }],
  [{ status: 401 }, { auth: true }],
  [{ message: '请求失败（HTTP 403）' }, { auth: true }],
  [{ status: 403, message: '账户余额不足，请充值后再试' }, {}],
  [{ status: 429 }, { transient: true }],
  [{ name: 'TypeError', message: 'Failed to fetch' }, { transient: true }],
  [{ message: 'x', cause: { code: 'ECONNRESET' } }, { transient: true }],
  [{ message: '返回格式不正确（HTTP 200）' }, {}],
])('the failed query %o is classified', (error, kinds) => {
  const found = {
    terminal: isTaskTerminalQueryError(error),
    auth: isTaskAuthError(error),
    transient: isTaskTransientQueryError(error),
  };
  // Kinds that a row doesn't name must be false, so an error that falls into an additional kind
  // fails the test.
  expect(found).toEqual({ terminal: false, auth: false, transient: false, ...kinds });
});
