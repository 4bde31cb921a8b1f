/*
 * Tests the server list and the page's request functions against a replaced `fetch`. The request
 * tests install a reply with `answer`, then check the returned value or, through `failure`, the
 * fields of the error. The central question is whether a failed submission may still have created
 * a task, which `isDerodoSubmissionTimeout` decides from those fields. Timers are fake, so a limit
 * of 31 minutes passes at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authState } from './account/state.ts';
import { configuredServerList, pageConfiguration } from './configuration.ts';
import { api, derodoRequest, requestJson } from './request.ts';
import { isDerodoSubmissionTimeout } from './submit/submission.ts';

// Converting sound files needs a real browser.
vi.mock('./uploads/reference-audio.ts', () => ({
  prepareReferenceAudioUpload: async (form: FormData) => ({ form, profile: 'converted' }),
}));

// The clock is replaced before a request creates its time limit. `derodoRequest` throws at once
// unless the user is signed in.
beforeEach(() => {
  vi.useFakeTimers();
  authState.set({ authenticated: true });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  Object.assign(globalThis, { ROZUDOVU_SERVER_LIST: undefined, ROZUDOVU_BACKEND_URL: undefined });
});

/**
 * Takes a function because the body of a `Response` can be read only once. The async wrapper also
 * turns an error thrown by `reply` into a rejection, as a failed connection would.
 */
const answer = (reply: () => Response | Promise<Response>) =>
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => reply()),
  );
/**
 * Turns the expected error into a plain object. Spreading an error skips `message`, which isn't
 * enumerable, so it is added by hand.
 */
const failure = (work: Promise<unknown>) =>
  work.then(
    () => Promise.reject(new Error('it succeeded')),
    error => ({ ...error, message: error.message }),
  );

test('configured server addresses are cleaned up, and there is always at least one server', () => {
  const configured = (list: unknown, url?: string) => {
    Object.assign(pageConfiguration(), { ROZUDOVU_SERVER_LIST: list, ROZUDOVU_BACKEND_URL: url });
    return configuredServerList();
  };
  // An entry with a blank address is dropped, and one without a name is named by its position.
  expect(
    configured([{ name: ' 一 ', url: ' https://a. example// ' }, { url: 'https://b.example' }, { name: 'x', url: ' ' }]),
  ).toEqual([
    { name: '一', url: 'https://a.example' },
    { name: 'server-2', url: 'https://b.example' },
  ]);
  expect(configured(null, 'https://c.example/')).toEqual([{ name: 'default', url: 'https://c.example' }]);
  expect(configured([])).toEqual([{ name: 'default', url: location.origin }]);
});

// A submission with pictures gets 1380 s plus 60 s for each distinct picture after the first,
// counting at most 9, whatever limit the caller gives. Two distinct pictures give 1440, and twelve
// give 1380 + 8 × 60 = 1860. Without pictures the caller's limit is capped at 180, so 500 becomes
// 180.
test.each([
  [['a', 'a', 'b'], undefined, 1440],
  [Array.from('abcdefghijkl'), 180, 1860],
  [[], 180, 180],
  [null, 500, 180],
])('with the pictures %j and the time limit %j, a request ends after %i seconds', async (pictures, seconds, limit) => {
  answer(() => new Promise(() => {}));
  const media = pictures?.map(url => ({ type: 'reference_image', url }));
  const timeoutMs = seconds && seconds * 1000;
  const sent = failure(
    pictures
      ? derodoRequest('/v1/videos', { method: 'POST', body: JSON.stringify({ input: { media } }), timeoutMs })
      : derodoRequest('/v1/videos/task-1', { timeoutMs }),
  );
  const ended = vi.fn();
  void sent.then(ended);
  await vi.advanceTimersByTimeAsync(limit * 1000 - 1);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(await sent).toMatchObject({ message: '视频接口请求超时，请稍后重试', status: 504, retryAfterMs: 5000 });
});

test('every failed submission says whether a task may exist', async () => {
  const reply =
    (status: number, body: object | string, headers = {}) =>
    () =>
      new Response(typeof body === 'string' ? body : JSON.stringify(body), { status, headers });
  // `open` means that a task may exist. A bare 503 or a 200 with unreadable text leaves that open,
  // while `video_submitted: false`, a failed validation before submission or a 429 rules it out.
  const cases: [reply: () => Response, open: boolean, fields: object][] = [
    [reply(503, {}), true, { status: 503, retryAfterMs: 0 }],
    [
      reply(503, { video_submitted: false, code: 'request_capacity' }, { 'Retry-After': '300' }),
      false,
      { code: 'request_capacity', retryAfterMs: 300_000 },
    ],
    [reply(422, { reconciliation_required: true, local_task_id: ' t1 ' }), true, { taskId: 't1' }],
    [
      reply(422, { pre_submit_validation: true, error: { code: 'bad', message: '不行' } }),
      false,
      { code: 'bad', preSubmitValidation: true },
    ],
    [reply(429, {}), false, { retryAfterMs: 60_000 }],
    [reply(200, '<html>'), true, { message: '视频接口返回格式不正确（HTTP 200）' }],
    [
      () => {
        throw new TypeError('Failed to fetch');
      },
      true,
      { submissionOutcomeUnknown: true },
    ],
  ];
  for (const [respond, open, fields] of cases) {
    answer(respond);
    const error = await failure(derodoRequest('/v1/videos', { method: 'POST', body: '{}' }));
    expect(error).toMatchObject(fields);
    expect([fields, isDerodoSubmissionTimeout(error)]).toEqual([fields, open]);
  }
  answer(reply(502, '<h1>Bad</h1><p>gateway</p>'));
  expect((await failure(derodoRequest('/v1/videos'))).message).not.toMatch(/[<>]/);
});

test('a general request sends the client id, and sends JSON without a preflight request', async () => {
  answer(() => Response.json({ ok: false, code: 'no' }));
  const error = await failure(requestJson('https://cloud.test/api/x?clientId=old', { method: 'post', body: { a: 1 } }));
  expect(error).toMatchObject({ status: 200, code: 'no' });
  const [address, init] = vi.mocked(fetch).mock.calls[0] as [string, RequestInit];
  // `getAll` shows that the old id was replaced and not joined by a second one.
  expect(new URL(address).searchParams.getAll('clientId')).toEqual([localStorage.getItem('rozudovuClientId')]);
  expect([init.method, init.body, new Headers(init.headers).get('content-type')]).toEqual([
    'POST',
    '{"a":1}',
    'text/plain;charset=UTF-8',
  ]);
});

test('an upload succeeds only if its public address serves the file', async () => {
  const upload = (url: string, ...probe: Response[]) => {
    // The first reply answers the upload, the next one the check of the public address.
    const replies = [Response.json({ media: { url, type: 'audio' } }), ...probe];
    answer(() => replies.shift() ?? new Response());
    const form = new FormData();
    form.set('mediaType', 'audio');
    return api('/api/upload-media', { method: 'POST', body: form });
  };
  const sound = new Response('x', { headers: { 'Content-Type': 'audio/mpeg' } });
  expect(await upload('https://cloud.test/api/uploaded-media/uploads%2Fa.mp3', sound)).toMatchObject({
    media: { url: 'https://cloud.test/api/uploaded-media/uploads/a.mp3', audioNormalization: 'converted' },
  });
  await expect(upload('https://cloud.test/api/uploaded-media/a.mp3', new Response('', { status: 404 }))).rejects.toThrow(
    'HTTP 404',
  );
  // Another host, an encoded path that climbs out of the upload folder, and a path outside that
  // folder. They need no probe, since they are refused before the address is checked.
  for (const url of [
    'https://other.test/api/uploaded-media/a.mp3',
    'https://cloud.test/api/uploaded-media/..%2F..%2Fauth/me',
    '/a.mp3',
  ]) {
    await expect(upload(url)).rejects.toThrow('上传未返回可公开下载的素材链接');
  }
});
