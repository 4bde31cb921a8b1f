/*
 * Runs `request` against a stubbed `fetch` and checks the result text together with the number of
 * attempts. `outcome` installs the stub, starts the request and lets the fake clock run out. The
 * last test reads the diagnostics that session requests leave in `localStorage`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { type ConsoleRequestOptions, request } from './request.ts';

// Time limits of 20 s and the pause before a retry pass at once on a fake clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const reply = (status: number, body: string) => async () => new Response(body, { status });
const silence = () => new Promise<Response>(() => {});

/**
 * Gives the reply as JSON or the failure's message, then the count of fetches. Both handlers are
 * attached before the timers run, so a rejection during that run is already handled.
 */
async function outcome(answer: () => Promise<Response>, options: ConsoleRequestOptions, path = '/api/admin/stats') {
  const fetch = vi.fn(answer);
  vi.stubGlobal('fetch', fetch);
  const result = request(path, options).then(JSON.stringify, (error: Error) => error.message);
  await vi.runAllTimersAsync();
  return [await result, fetch.mock.calls.length];
}

test.each([
  ['GET', reply(502, '<h1>Bad gateway</h1>'), '请求失败（HTTP 502）', 2],
  ['GET', reply(404, '{"error":"用户不存在"}'), '用户不存在', 1],
  ['GET', reply(200, ''), '云端响应不完整，请重试。', 2],
  ['GET', silence, '云端响应超时，已自动重试。请稍后点击“重试”。', 2],
  ['POST', reply(503, '{}'), '请求失败（HTTP 503）', 1],
  ['POST', () => Promise.reject(new TypeError('Failed to fetch')), '连接中断，请重试', 1],
  ['POST', silence, '请求超时，尚未确认操作结果，请稍后核对或重试。', 1],
  ['POST', reply(200, ''), '{}', 1],
] as const)('repeats only GET requests, and only if that may help: %s %#', async (method, answer, text, attempts) => {
  expect(await outcome(answer, { method, timeoutMs: 20_000 })).toEqual([text, attempts]);
});

test('a session reply without a role is incomplete, and its log entries hold no name', async () => {
  // The list starts full at 20. Two attempts add two entries and the two oldest drop out, so the
  // length stays 20 and the last entry is attempt 2.
  localStorage.setItem(storedKeys.adminDiagnostics, JSON.stringify(Array(20).fill({})));
  await outcome(reply(200, '{"authenticated":true,"user":{"username":"linxi"}}'), {}, '/auth/me');
  const kept = localStorage.getItem(storedKeys.adminDiagnostics) ?? '';
  expect(JSON.parse(kept)).toHaveLength(20);
  expect(JSON.parse(kept).at(-1)).toMatchObject({ attempt: 2, code: 'INVALID_RESPONSE' });
  expect(kept).not.toContain('linxi');
});
