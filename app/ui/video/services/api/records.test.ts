/*
 * Tests how `ApiRecords` reads the task list page by page, and what the diagnostic report
 * discloses. A stubbed `fetch` derives each page from the cursor in the request, and `next`
 * decides which cursor follows, so a test can shape the chain of pages.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { taskDiagnostic } from '../../../../rules/task-diagnostic.ts';
import { authState } from '../../account/state.ts';
import { ApiRecords } from './records.ts';

afterEach(() => void vi.unstubAllGlobals());

/** Serves five pages with a hundred tasks each. The tasks of the first page weren't made through the API. */
function recordsOver(next = (page: number) => (page < 4 ? String(page + 1) : '')): ApiRecords {
  Object.assign(authState, { authenticated: true, user: { username: 'demo', role: 'user' } });
  vi.stubGlobal('fetch', async (path: string) => {
    // The first request has no cursor; `Number(null)` is 0, so it gets page 0.
    const page = Number(new URL(path, location.href).searchParams.get('cursor'));
    const tasks = Array.from({ length: 100 }, (_, n) => ({ taskId: `${page}-${n}`, source: page ? 'API' : 'web' }));
    return Response.json({ tasks, nextCursor: next(page) });
  });
  return new ApiRecords(() => {});
}

test('tasks that weren’t made through the API are skipped, and a refresh reads as far as before', async () => {
  const records = recordsOver();
  const counts: number[] = [];
  // Page 0 holds no API task, so the first read goes on to page 1 and ends with 100. Continuing
  // adds page 2, and the refresh reads up to page 2 again instead of falling back to 100.
  for (const reset of [true, false, true]) {
    await records.loadApiTasks(reset);
    counts.push(records.apiRows().length);
  }
  expect(counts).toEqual([100, 200, 200]);
});

test('if the cloud sends the same cursor twice, the read ends with an error', async () => {
  // Page 0 names itself as the next page, so following the cursors would never end.
  const records = recordsOver(() => '0');
  await records.loadApiTasks(true);
  expect(records.state).toMatchObject({ error: '任务分页暂时异常，请刷新重试', loaded: false, loading: false });
});

test('a report for support leaves out keys, prompts and unknown error codes', () => {
  const row = {
    taskId: 'sk-secret',
    requestId: 'r-1',
    status: 'expired',
    prompt: '秘密',
    code: '秘密',
    billing: { actual: 2, refunded: null },
  };
  // The ID looks like a key and is withheld, and the unknown code is replaced by a fixed text. Of
  // the amounts only `actual` is a number; null and absent ones are both reported as awaiting a
  // check.
  expect(JSON.parse(taskDiagnostic(row))).toEqual({
    ...{
      任务编号: '未提供',
      请求追踪编号: 'r-1',
      提交时间: '未提供',
      状态: '待核对',
      HTTP状态: '未记录',
      错误码: '未记录标准错误码',
    },
    账务: { expected: '待核对', charged: '待核对', actual: 2, refunded: '待核对' },
  });
});
