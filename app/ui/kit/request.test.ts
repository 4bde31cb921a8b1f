/*
 * Checks `request` from the options that a page passes down to the headers and body that reach
 * `fetch`, and back from the reply to the returned value or the thrown failure. No network is
 * involved: `answers` puts a fake `fetch` on the global object and returns the list of calls that
 * it records. A test queues its replies first, calls `request`, and then looks at the result, the
 * recorded calls or both.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { messageInReply, request } from './request.ts';

// Takes away the fake `fetch` and `RozudovuLocalFiles`. Otherwise local mode would carry over into
// later tests.
afterEach(() => vi.unstubAllGlobals());

/**
 * Replies are used up in call order, one per `fetch`, and an `Error` makes that call reject as a
 * lost connection does. The returned array keeps growing, so read it after the requests.
 */
function answers(...replies: (Response | Error)[]) {
  const sent: { path: string; init: RequestInit; headers: Headers }[] = [];
  vi.stubGlobal('fetch', async (path: string, init: RequestInit) => {
    sent.push({ path, init, headers: new Headers(init.headers) });
    const reply = replies[sent.length - 1];
    if (reply instanceof Error) throw reply;
    return reply;
  });
  return sent;
}

it('sends JSON for an account, whose name may hold any character', async () => {
  const sent = answers(Response.json({ ok: true, id: 7 }));
  expect(await request('/api/x', { method: 'POST', json: { a: 1 }, owner: '林 溪' })).toEqual({ ok: true, id: 7 });
  // A header value can't hold these characters, so the name travels percent-encoded.
  expect(sent[0]?.headers.get('X-Workspace-Owner')).toBe('%E6%9E%97%20%E6%BA%AA');
  expect(sent[0]?.headers.get('Content-Type')).toBe('application/json');
  expect(sent[0]?.init).toMatchObject({ method: 'POST', body: '{"a":1}', cache: 'no-store', credentials: 'same-origin' });
});

it('streams a long text only to the library on this computer', async () => {
  const sent = answers(...Array.from({ length: 3 }, () => Response.json({ ok: true })));
  // At this length `jsonBody` gives a stream. It stays one only in the second call, which has both
  // local mode and a library path.
  const json = { dataUrl: 'x'.repeat(300_000) };
  await request('/api/library/assets', { method: 'POST', json });
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true });
  for (const path of ['/api/library/assets', '/api/images']) await request(path, { method: 'POST', json });
  expect(sent.map(({ init }) => init.body?.constructor.name)).toEqual(['Blob', 'ReadableStream', 'Blob']);
  for (const { init } of sent) expect(await new Response(init.body).json()).toEqual(json);
});

it('fails with the message of the reply, and lets "ok: false" pass if the caller asks for it', async () => {
  const refused = { ok: false, error: '素材正在使用', code: 'asset_in_use', projects: ['p'] };
  // The first two replies have status 200, so only `ok: false` can make them fail. The third has
  // no text and no `Retry-After` header: the message comes from `fallback` and the wait from
  // `busyMs`.
  answers(Response.json(refused), Response.json(refused), Response.json({}, { status: 429 }));
  await expect(request('/a', { message: messageInReply })).rejects.toMatchObject({
    message: '素材正在使用',
    code: 'asset_in_use',
    status: 200,
    reply: { projects: ['p'] },
  });
  expect(await request('/a', { okFalse: 'passes' })).toEqual(refused);
  const busy = { status: 429, retryAfterMs: 60_000, message: '稍后再试' };
  await expect(request('/a', { message: messageInReply, fallback: '稍后再试' })).rejects.toMatchObject(busy);
});

// Both 403 replies contain Chinese, but the first starts with `<`. It counts as a web page, so the
// fallback is shown.
it.each([
  [413, '<html><h1>413 Request Entity Too Large</h1></html>', '文件或内容太大，服务器没有接收，请压缩后重试'],
  [502, 'upstream connect error', '服务器暂时没有响应，请稍后重试（HTTP 502）'],
  [403, '<!doctype html><title>禁止访问</title>', '上传失败'],
  [403, '项目已归档', '项目已归档'],
])('explains status %i to the user if the reply is %s, and keeps the reply as detail', async (status, body, message) => {
  answers(new Response(body, { status }));
  await expect(request('/a', { fallback: '上传失败' })).rejects.toMatchObject({ message, status, detail: body });
});

it('repeats a read that got no answer, but never a request that may have changed something', async () => {
  const sent = answers(new TypeError('x'), Response.json({ n: 1 }), new TypeError('x'));
  expect(await request('/a', { retryReads: true })).toEqual({ n: 1 });
  await expect(request('/a', { method: 'POST', json: {}, retryReads: true })).rejects.toThrow(TypeError);
  // Two calls for the GET and one for the POST. A repeated POST would be a fourth.
  expect(sent).toHaveLength(3);
});

it('fails with the timeout text when time is up, and with the caller’s reason when the caller cancels', async () => {
  // This `fetch` never settles and ignores its signal, so the wait itself has to be broken off.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  await expect(request('/a', { timeoutMs: 10, timeoutText: '读取超时' })).rejects.toMatchObject({
    message: '读取超时',
    status: 408,
  });
  const caller = new AbortController();
  const running = request('/a', { signal: caller.signal, retryReads: true });
  caller.abort(new Error('换了账号'));
  await expect(running).rejects.toThrow('换了账号');
});
