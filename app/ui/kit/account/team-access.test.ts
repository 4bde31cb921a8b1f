/*
 * Clicks a link in a page with fake timers and a simulated `fetch`, and checks whether team mode
 * opens the page or explains a refusal. Each test queues its answers in `replies`, clicks, and
 * counts the calls of `opened`, `shown` and `asked`. The tests share one installation, so the
 * session end after each test has to drop the access check that is kept for reuse.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { installTeamAccess } from './team-access.ts';

/**
 * `vi.mock` is moved above the imports, so its factory needs a variable that is hoisted too.
 */
const shown = vi.hoisted(() => vi.fn());
vi.mock('./team-dialog.tsx', () => ({ showTeamAccessDialog: shown }));

const opened = vi.fn(() => true);
const replies: (Response | Error | 'never')[] = [];
const asked = vi.fn(async (_: string, { signal }: RequestInit) => {
  const reply = replies.shift() ?? new Response(null, { status: 500 });
  // Like a connection that hangs: the request ends only when its signal aborts.
  if (reply === 'never')
    return new Promise<Response>((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  if (reply instanceof Error) throw reply;
  return reply;
});
/**
 * A function, because the body of a `Response` can be read only once.
 */
const allowed = () => Response.json({ ok: true, owner: 'studio', manager: true });

document.body.innerHTML = '<a href="/team.html"><b>团队模式</b></a>';
const link = document.querySelector('b');
/** Clicks, then lets `ms` milliseconds pass. */
async function click(ms = 0) {
  link?.click();
  await vi.advanceTimersByTimeAsync(ms);
}

beforeAll(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', asked);
  window.RozudovuWorkspaceHost = { navigate: opened, videoService: () => Promise.reject() };
  installTeamAccess();
});
beforeEach(() => vi.clearAllMocks());
// Makes the page forget the access checks of the last test.
afterEach(() => window.dispatchEvent(new Event('workspace:session-end')));

// The second click comes at once and shares the first read. The third comes 15,001 ms after that
// read began, just over the limit, and needs a new one.
test('granted access is reused for clicks within fifteen seconds', async () => {
  replies.push(allowed(), allowed());
  await click();
  await click(15_001);
  expect([opened.mock.calls.length, asked.mock.calls.length]).toEqual([2, 1]);
  await click();
  expect([opened.mock.calls.length, asked.mock.calls.length]).toEqual([3, 2]);
});

test('a busy service is asked a second time', async () => {
  replies.push(new Response(null, { status: 503 }), allowed());
  await click();
  expect(opened).toHaveBeenCalledOnce();
  expect(shown).not.toHaveBeenCalled();
});

test.each([
  [[Response.json({ ok: false }, { status: 401 })], { title: '请先登录', description: '登录已失效，请重新登录后打开团队模式' }],
  [[Response.json({ ok: false, error: '尚未加入团队' }, { status: 403 })], { description: '尚未加入团队' }],
  [[new Response('', { status: 403 })], { description: undefined }],
  [[Response.json({ ok: true, owner: 'studio', manager: 'true' })], { description: '团队权限暂时无法确认，请稍后重试' }],
  [[new Response(null, { status: 503 }), new Response(null, { status: 429 })], { description: '权限服务暂时繁忙，请稍后重试' }],
  [
    [new TypeError('Failed to fetch'), new TypeError('Failed to fetch')],
    { description: '暂时无法连接团队服务，请检查网络后重试。' },
  ],
  [['never', 'never'], { description: '连接团队服务超时，已自动重试。请检查网络后重新点击团队模式。' }],
] as [typeof replies, object][])('a refusal is explained, and the next click asks again (case %#)', async (answers, dialog) => {
  replies.push(...answers);
  // Covers both attempts, 15 and 30 seconds, so even two hanging requests have timed out. It also
  // outlasts the 15 seconds for which `warmAccess` keeps the reply with `manager: 'true'`, which
  // it counts as granted.
  await click(45_000);
  expect(shown).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(dialog));
  expect(opened).not.toHaveBeenCalled();
  replies.push(allowed());
  await click();
  expect(opened).toHaveBeenCalledOnce();
});

test('signing out cancels the check and shows no message', async () => {
  replies.push('never');
  await click();
  window.dispatchEvent(new Event('workspace:session-end'));
  // A second attempt would show up as another request within this minute.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([shown.mock.calls.length, opened.mock.calls.length, asked.mock.calls.length]).toEqual([0, 0, 1]);
});
