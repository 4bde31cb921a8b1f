/*
 * Runs the wrapped `fetch` against a queue of prepared answers. Calls with a plain string address
 * are the module's own and take the next answer; a call with a `Request` is the submission, and
 * its body is recorded. Each case then checks that the queue is empty and that the body went out
 * once or not at all.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { installModelEyeMaskPolicy } from './eye-mask-policy.ts';

const BODY = JSON.stringify({ model: 'm 1', input: { media: [{ type: 'first_frame', url: '/a.png' }] } });
const models = (enabled: boolean) => () =>
  Response.json({ data: [{ id: 'm 1', referenceProcessing: { enabled, mode: 'soft-black' } }] });
const saved = () => Response.json({ localOnly: true, mode: 'soft-black' });
const status = (code: number) => () => new Response('', { status: code });
/**
 * Ends the session while the model list is being read. The list itself is good, so only the ended
 * session can cause the refusal.
 */
const signOut = () => {
  window.dispatchEvent(new Event('workspace:session-end'));
  return models(true)();
};

afterEach(() => vi.unstubAllGlobals());

it.each([
  ['stores the mask mode from the cloud before it sends the request', [status(500), models(true), saved], undefined],
  ['writes nothing while masking is off', [models(false)], undefined],
  ['refuses when the desktop program can’t store the mode', [models(true), status(404)], { stage: 'policy_sync', attempts: 1 }],
  ['gives up after the first try without a session', [status(401)], { stage: 'policy_read', attempts: 1 }],
  ['refuses after a sign-out', [signOut], { error: '登录账号已切换，请在当前账号重新提交；视频尚未提交' }],
])('%s', async (_, answers, refusal) => {
  const waiting = [...answers];
  const paid: string[] = [];
  vi.stubGlobal('fetch', async (input: Request | string) => {
    if (typeof input === 'string') return waiting.shift()!();
    paid.push(await input.text());
    return Response.json({});
  });
  // Must follow the stub, because the installer keeps the `fetch` it finds.
  installModelEyeMaskPolicy();
  const reply = await fetch('/api/derodo/v1/videos', { method: 'POST', body: BODY });
  expect([waiting, paid]).toEqual([[], refusal ? [] : [BODY]]);
  if (refusal) expect(await reply.json()).toMatchObject({ video_submitted: false, ...refusal });
});
