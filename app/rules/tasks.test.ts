/*
 * Checks how task records and cloud answers become what a user sees: the text, badge and hint of a
 * task, its saved video, the reason for a failed save, and work numbers. The inputs are small
 * objects and responses built in place. The tables match with toMatchObject, so a field that a row
 * leaves out is not checked. The work number tests depend on order, because assignWorkNumbers
 * changes the journal it is given and is then called again on the same object.
 */
import { describe, expect, it } from 'vitest';
import { saveFailure, type SaveStage, videoTaskResponseError } from './save-failures.ts';
import { describe as present, savedVideoUrl, type TaskLike, type TaskServices } from './task-presentation.ts';
import { taskId, taskReply } from './task-reply.ts';
import { historyStatus, isFailureWord } from './task-status.ts';
import { assignWorkNumbers, cleanTaskNo, type WorkJournal, type WorkRow } from './work-numbers.ts';

describe('the presentation of a task', () => {
  // The ids must agree with the task's own: the first row below has both and shows the saved state
  // even over "failed", while project "q" or a missing project falls back to the plain status. The
  // spaces in the path are deliberate, as savedVideoUrl has to return "/v".
  const saved = { state: 'saved', taskId: 't', projectId: 'p', localVideoUrl: ' /v ' };
  const desktop: TaskServices = { projects: { enabled: true }, localFiles: { runtimeReady: true } };
  // Each row holds a task, its text, its badge and, if needed, the services. Without services the
  // row runs with an empty object, so the queued batch task reads "等待生成" in one row and takes the
  // text of the batch service in another.
  it.each<[TaskLike, string, string, TaskServices?]>([
    [{ status: 'failed', id: 't', projectId: 'p', localResult: saved }, '已保存到本地', 'ok'],
    [{ status: 'succeed', id: 't', projectId: 'q', localResult: saved }, '生成成功', 'ok'],
    [{ status: 'succeed', id: 't', localResult: saved }, '生成成功', 'ok'],
    [{ status: 'processing', processingStage: 'preparing' }, '提交准备中', 'waiting'],
    [{ status: 'processing', processingStage: 'preparing', reconciliation_required: true }, '受理待确认', 'waiting'],
    [
      { status: 'running', processing_stage: 'submission_pending', code: 'provider_rate_limited' },
      '上游限流 · 待确认',
      'waiting',
    ],
    [{ status: 'retry' }, '结果核对中', 'waiting'],
    [{ status: 'succeeded', localResult: { state: 'expired', unavailableReason: 'deleted' } }, '任务记录已删除', 'fail'],
    [{ status: 'completed', historyArchived: true }, '生成成功 · 云端视频已过期', 'ok'],
    [{ status: 'submit_failed', error: '余额不足；视频尚未提交 ' }, '提交前失败', 'fail'],
    [{ status: 'submit_failed', error: '素材准备已中断，视频尚未提交；可重新生成' }, '提交前失败', 'fail'],
    [{ status: 'cancelled', billing: { status: 'refunded' } }, '已退款', 'fail'],
    [{ status: 'cancelled' }, '已取消', 'fail'],
    [{ status: 'queued', taskId: 't', automationReferences: { batchId: 'hang-1' } }, '等待生成', 'waiting'],
    [
      { status: 'queued', automationReferences: { batchId: 'hang-1' } },
      '批量已暂停',
      'waiting',
      { batches: { waitingStatus: () => ({ text: '批量已暂停', badge: 'waiting', hint: '' }) } },
    ],
    [{ status: ' Processing ' }, '处理中', 'processing'],
    [{ status: 'running' }, '生成中', 'processing'],
    [{ status: 'pending' }, '排队中', 'waiting'],
    [{ status: 'processing', message: '任务已受理，正在排队等待生成。' }, '排队中', 'waiting'],
    [{ status: 'processing', queryStatus: 'running', resultPending: true }, '成片准备中', 'processing'],
    [{ status: 'mystery' }, '结果核对中', 'waiting'],
    [{}, '结果核对中', 'waiting'],
  ])('%j is shown as %s with the badge %s', (task, text, badge, services = {}) =>
    expect(present(task, services)).toMatchObject({ text, badge }),
  );

  it('accepts a saved file only if it is the final video of the same attempt', () => {
    // The file was saved for attempt 2, so it counts only while the upscale has succeeded and is
    // still at attempt 2. A newer attempt 3, or an attempt 2 that is still processing, gives an
    // empty address.
    const task = { id: 't', projectId: 'p', localResult: { ...saved, upscaleAttempt: 2 } };
    const url = (status: string, attempt: number) => savedVideoUrl(task, { upscale: { primary: () => ({ status, attempt }) } });
    expect([url('succeeded', 2), url('succeeded', 3), url('processing', 2)]).toEqual(['/v', '', '']);
  });

  // The same finished task gets three hints: a promise to save if projects and local files are
  // available, a request to retry once the local result is an error, and advice to download if
  // neither service exists.
  it('mentions automatic saving only where it exists', () => {
    const task = { status: 'succeed', projectId: 'p' };
    expect(present(task, desktop).hint).toBe('视频将自动保存到项目的视频文件夹。');
    expect(present({ ...task, localResult: { state: 'error' } }, desktop).hint).toBe('项目视频尚未保存，请重试保存。');
    expect(present(task, {}).hint).toBe('请预览并及时下载保存作品。');
  });
});

it('recognises failure words, but not words that only begin like them', () => {
  // Case is ignored, and a failure word may be followed by an underscore, a colon of either width
  // or a space. In the next list the word runs on into another letter or character, which makes it
  // a different word.
  const failed = ['FAILED', 'Failed_timeout', 'error:3', '失败：内容违规', '失败 12 · x', 'expired'];
  const other = ['failedx', 'errors', '失败的任务', '', 'succeeded'];
  expect([failed.filter(isFailureWord), other.filter(isFailureWord)]).toEqual([failed, []]);
  // Several spellings fold into one status, such as "waiting" into "queued", while
  // "reconciliation_required" passes through unchanged. Since map also hands over the index, a
  // second parameter added to historyStatus would receive it.
  expect(['Succeed', 'submit_failed', 'waiting', 'running', 'reconciliation_required'].map(historyStatus)).toEqual([
    'succeeded',
    'failed',
    'queued',
    'processing',
    'reconciliation_required',
  ]);
});

it('reads the fields of a task answer in both spellings, and leaves missing fields undefined', () => {
  // Fields sit both inside "data" and beside it, in snake case and camel case. The wait of 300
  // seconds would be 300,000 ms and is cut to 120,000.
  const answer = { data: { task_id: ' t1 ', state: 'FAILED', videoUrl: '/v' }, video_submitted: false, retry_after: 300 };
  expect(taskReply(answer)).toMatchObject({ status: 'failed', videoUrl: '/v', videoSubmitted: false, retryAfterMs: 120_000 });
  expect(taskReply({ error: { code: 'VIDEO_RESULT_PENDING' } })).toMatchObject({ pending: true, reconcile: false });
  // The key itself must be absent; a key that is present with the value undefined would fail here.
  expect('videoSubmitted' in taskReply({})).toBe(false);
  // For tracking, the local id goes before the plain id; for acceptance, the plain id counts.
  expect([taskId({ local_task_id: 'l', id: 'a' }, 'tracking'), taskId({ local_task_id: 'l', id: 'a' }, 'accepted')]).toEqual([
    'l',
    'a',
  ]);
  // A local id alone is no proof of acceptance, so it gives an empty string, as does a null
  // answer.
  expect([taskId(answer, 'tracking'), taskId({ local_task_id: 'l' }, 'accepted'), taskId(null, 'accepted')]).toEqual([
    't1',
    '',
    '',
  ]);
});

describe('why a video could not be saved', () => {
  // The body stays null because the parsed detail is passed to videoTaskResponseError as a
  // separate argument.
  const reply = (status: number, after?: string) =>
    new Response(null, { status, headers: after ? { 'retry-after': after } : {} });
  // A 404 alone doesn't mean that the task is gone; it takes an expiry message as well, whereas
  // 410 is enough by itself and a 500 isn't believed even with "task_deleted". Waits are in
  // seconds: 1000 is capped at 300, 12.5 is rounded up to 13, and a date counts as 0.
  it.each<[Response, unknown, object]>([
    [
      reply(404),
      { error: 'not here' },
      { unavailable: false, saveReason: 'http_error', message: '成片暂时无法保存（HTTP 404）' },
    ],
    [reply(404), { error: { message: '该任务已过期' } }, { unavailable: true, unavailableReason: 'unavailable' }],
    [reply(410), undefined, { unavailable: true, saveReason: 'task_unavailable' }],
    [reply(400), { code: 'video_task_expired' }, { unavailableReason: 'expired', saveReason: 'task_expired' }],
    [reply(500), { code: 'task_deleted' }, { unavailable: false }],
    [
      reply(409),
      { error: { code: 'video_result_pending' }, retry_after: 1000 },
      { saveReason: 'result_pending', retryAfter: 300 },
    ],
    [reply(409, '12.5'), { code: 'video_result_pending' }, { retryAfter: 13 }],
    [reply(503, 'Wed, 21 Oct 2026 07:28:00 GMT'), null, { retryAfter: 0 }],
  ])('is read from the answer of the cloud (%#)', (response, detail, fields) =>
    expect(videoTaskResponseError(response, detail)).toMatchObject(fields),
  );

  // Shows which clue wins. ENOSPC beats the reason stored on the error, a local write turns a
  // connection code into a disk failure, and the error's own stage beats the argument:
  // "verify_file" gives "incomplete" despite "connect". "constructor" is a name that plain objects
  // inherit, so a stored reason must be checked against own keys only.
  it.each<[object, SaveStage | undefined, string, string]>([
    [{ code: 'ENOSPC', saveReason: 'incomplete' }, 'write_file', 'disk_full', 'ENOSPC'],
    [{ code: 'ECONNRESET', localWrite: true }, 'write_file', 'disk_write', 'ECONNRESET'],
    [{ cause: { code: 'ERR_CONNECTION_TIMED_OUT' } }, 'connect', 'timeout', 'ERR_CONNECTION_TIMED_OUT'],
    [{ connectionDiagnostic: { code: 'ERR_NETWORK_CHANGED' } }, 'connect', 'connection', 'ERR_NETWORK_CHANGED'],
    [{ code: 'EMFILE' }, 'connect', 'connection', 'EMFILE'],
    [{ status: 503 }, 'lookup_task', 'http_error', ''],
    [{ saveReason: 'slow_transfer', code: 'VIDEO_SLOW_TRANSFER' }, 'read_body', 'slow_transfer', 'VIDEO_SLOW_TRANSFER'],
    [{ saveReason: 'constructor' }, 'read_body', 'unknown', ''],
    [{ saveStage: 'verify_file', code: 'own_code' }, 'connect', 'incomplete', ''],
    [new DOMException('', 'AbortError'), 'flush_file', 'connection', ''],
    [{}, undefined, 'unknown', ''],
  ])('is found for the error %j in the stage %s: %s', (error, stage, reason, systemCode) =>
    expect(saveFailure(error, stage)).toMatchObject({ reason, systemCode }),
  );
});

describe('work numbers', () => {
  // By default all rows share project "p" and task number "7", so they compete for the same
  // numbers; `more` comes last and can override any field.
  const work = (id: string, createdAt: number, more: WorkRow = {}): WorkRow => ({
    id,
    taskId: id,
    requestKey: id,
    projectId: 'p',
    taskNo: '7',
    state: 'saved',
    createdAt,
    ...more,
  });
  const journal = (...rows: WorkRow[]): WorkJournal => ({
    workNumberSchema: 1,
    bindings: {},
    results: Object.fromEntries(rows.map(row => [row.id, row])),
  });
  // Returns the numbers by row id after the journal has been changed in place; a row without a
  // number shows as undefined.
  const numbers = (data: WorkJournal) => {
    assignWorkNumbers(data);
    return Object.fromEntries(Object.values(data.results ?? {}).map(row => [row.id, row.workNo]));
  };

  it('follow the order of submission and are never given twice', () => {
    // Rows "a" and "b" tie at time 1, and "a" comes first although "b" is listed first. The failed
    // "f" uses up no number, so "c" gets 7-3. Project "other" counts separately and starts at 7.
    const data = journal(
      work('c', 3, { state: 'queued', completed: true }),
      work('b', 1),
      work('a', 1),
      work('f', 2, { state: 'generation_failed' }),
      work('q', 0, { projectId: 'other' }),
      work('n', 0, { taskNo: '' }),
    );
    expect(numbers(data)).toEqual({ a: '7', b: '7-2', c: '7-3', f: undefined, q: '7', n: undefined });
    const { results = {} } = data;
    (results['b'] as WorkRow).state = 'discarded';
    delete results['c'];
    // The row "c" is gone, but its binding still holds version 3, with "#7" read as "7". So "d"
    // becomes 7-4, even though it has the earliest time, and the discarded "b" keeps 7-2.
    data.bindings = { c: { projectId: 'p', taskNo: '#7', workVersion: 3 } };
    results['d'] = work('d', 0);
    expect(numbers(data)).toMatchObject({ a: '7', b: '7-2', d: '7-4' });
  });

  it('come from the binding, pass to upscaled videos, and are assigned again if the journal has an older format', () => {
    // Both upscaled rows are older than their source "a", so their numbers can't depend on the
    // source being handled first.
    const data = journal(
      work('a', 1),
      work('u', 0, { taskNo: '', upscaleSourceTaskId: 'a' }),
      work('o', 0, { upscaleSourceTaskId: 'a', optionalUpscaleId: 'up-1' }),
    );
    data.bindings = { a: { projectId: 'p', taskNo: '7', workVersion: 3 } };
    expect(numbers(data)).toEqual({ a: '7-3', u: '7-3', o: '超分7-3' });
    // Without the schema mark, stored numbers no longer count: "a" is numbered afresh as 7, and
    // its binding is rewritten from version 3 to 1.
    delete data.workNumberSchema;
    expect(numbers(data)).toEqual({ a: '7', u: '7', o: '超分7' });
    expect(data.bindings['a']).toMatchObject({ workNo: '7', workVersion: 1 });
  });

  it('use a task number only if it is valid', () => {
    // A leading "#" and spaces are dropped and a number becomes text. Thirteen digits are refused,
    // and so is "12-2", which has the shape of an assigned work number.
    expect(['# 12', '12(3)', 7, '1234567890123', '12-2', null].map(cleanTaskNo)).toEqual(['12', '12(3)', '7', '', '', '']);
  });
});
