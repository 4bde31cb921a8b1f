// Desktop programs without `nativePolicy` take the eye-mask mode from their own record. Right before a request with pictures is
// sent, this module copies the model's mode from the cloud into that record.
import { inClass } from '../../../rules/cloud-paths.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { imageAddresses, INVALID_POLICY_MODE, isMaskMode, isRetryableStatus, requestedModel } from '../../../rules/eye-mask.ts';
import { Failure, messageOf, refuseSubmission } from '../../../rules/failure.ts';
import { readGlobal } from '../../../rules/globals.ts';
import { objectOf } from '../../../rules/records.ts';
import { tries } from '../../../rules/waits.ts';
import { desktop } from '../desktop.ts';

const LABELS = { policy_read: '读取模型挡眼设置', policy_sync: '同步本地挡眼设置' };

/**
 * The state of one submission. `readModels` and `copyMode` update `attempts` and `stage` as they
 * go, so that the refusal can tell how far the work got. `attempts` counts only reads of the model
 * list: a failed sync after one read still reports 1.
 */
interface Preparation {
  request: Request;
  body: unknown;
  signal: AbortSignal;
  stage: keyof typeof LABELS;
  attempts: number;
}

const factsOf = (error: unknown) => (error ?? {}) as { name?: string; status?: number };
/**
 * `fetch` rejects with a TypeError when the connection fails. An error without a status counts as
 * status 0 and is judged by its name.
 */
const isTransient = (error: unknown) =>
  isRetryableStatus(factsOf(error).status ?? 0) ||
  ['AbortError', 'TimeoutError', 'TypeError'].includes(factsOf(error).name ?? '');
/**
 * The time limit starts at this call, so each try to read the models gets its own 30 seconds.
 */
const limited = (signal: AbortSignal, ms: number) => AbortSignal.any([signal, AbortSignal.timeout(ms)]);

/** A reply that isn't JSON counts as empty. A broken connection is still a failure. */
const jsonOf = async (reply: Response) =>
  objectOf(await reply.json().catch(error => (factsOf(error).name === 'SyntaxError' ? null : Promise.reject(error))));

function readModels(send: typeof fetch, work: Preparation): Promise<unknown[]> {
  // Iterating over `Headers` gives lower-case names, so these comparisons match however the caller
  // wrote them.
  const headers = [...work.request.headers].filter(([name]) => name === 'authorization' || name === 'x-workspace-owner');
  return tries({ count: 2, pauseMs: () => 800, again: isTransient, signal: work.signal }, async attempt => {
    work.signal.throwIfAborted();
    work.attempts = attempt;
    const reply = await send('/api/derodo/pricing', { headers, cache: 'no-store', signal: limited(work.signal, 30_000) });
    if (!reply.ok) {
      // The body isn't needed, so it is cancelled. An error from that must not hide the status.
      void reply.body?.cancel().catch(() => {});
      throw new Failure('读取模型挡眼设置失败', { status: reply.status });
    }
    const { data } = await jsonOf(reply);
    if (!Array.isArray(data)) throw new Failure('模型挡眼设置返回格式异常，请稍后重试');
    return data;
  });
}

async function copyMode(send: typeof fetch, work: Preparation): Promise<void> {
  const model = requestedModel(work.body, await readModels(send, work));
  work.signal.throwIfAborted();
  const { enabled, mode } = objectOf(model?.referenceProcessing);
  if (typeof enabled !== 'boolean') throw new Failure('当前模型挡眼设置不可用，请刷新模型列表后重试');
  // With masking off there is nothing to copy, and the submission goes ahead.
  if (!enabled || !mode) return;
  if (!isMaskMode(mode)) throw new Failure(INVALID_POLICY_MODE);
  // Set before the call, so that a failure from here on is reported as a sync failure.
  work.stage = 'policy_sync';
  const reply = await send(`/api/desktop/eye-mask-settings?model=${encodeURIComponent(String(model?.id))}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ mode }),
    signal: limited(work.signal, 15_000),
  });
  const saved = await jsonOf(reply);
  // A good status isn't enough: the reply must repeat the same mode and confirm `localOnly`. An
  // empty 404 reply also ends here, since `jsonOf` turns it into an empty record.
  if (!reply.ok || saved.localOnly !== true || saved.mode !== mode) {
    throw new Failure('请更新并重新启动 1.2.15 或更新版本的客户端，以使用管理员设置的挡眼功能');
  }
  work.signal.throwIfAborted();
}

/**
 * The order matters. A cancelled request is named first, whatever error it led to, and a timeout
 * comes before `isTransient`, which would call it a lost connection.
 */
function failureText({ request, stage }: Preparation, error: unknown): string {
  if (request.signal.aborted)
    return factsOf(request.signal.reason).name === 'TimeoutError' ? '提交前准备超时，请稍后重试' : '任务已取消';
  const { name, status } = factsOf(error);
  if (status === 401 || status === 403) return '读取模型挡眼设置失败，当前登录或权限不可用，请重新登录后重试';
  if (name === 'TimeoutError') return `${LABELS[stage]}超时，请检查网络后重试`;
  return isTransient(error) ? `${LABELS[stage]}连接失败，请检查网络后重试` : messageOf(error, `${LABELS[stage]}失败，请稍后重试`);
}

/**
 * Returns the call as a new `Request` if it is a paid submission to this origin. For any other call, returns undefined and
 * leaves the body unread.
 */
function submissionOf(input: RequestInfo | URL, init?: RequestInit): Request | undefined {
  try {
    const url = new URL(input instanceof Request ? input.url : input, location.href);
    const method = init?.method ?? (input instanceof Request ? input.method : 'GET');
    // The check uses a bare request with only address and method, so the caller's body stays
    // untouched for other calls.
    if (url.origin !== location.origin || !inClass(new Request(url, { method }), 'paidSubmission')) return undefined;
    // This takes over the body of a `Request` passed as `input`. From here on, only the new
    // request can be sent.
    return new Request(input instanceof Request ? input : url, init);
  } catch {
    // An address or option that `Request` rejects goes to the real `fetch` as it came, and the
    // caller gets the error from there.
    return undefined;
  }
}

export function installModelEyeMaskPolicy(): void {
  const native = window.DaveduReferenceProcessing ?? desktop.references();
  if (native?.nativePolicy === true || readGlobal(window, 'DaveduWebVideo')) return;
  // Kept before `window.fetch` is replaced, so the module's own calls don't pass through the
  // wrapper.
  const send = window.fetch.bind(window);
  let session = new AbortController();
  onPageEvent(window, 'workspace:session-end', () => {
    session.abort();
    // An aborted controller stays aborted, so submissions after the sign-out need a new one.
    session = new AbortController();
  });

  window.fetch = async (input, init) => {
    const request = submissionOf(input, init);
    if (!request) return send(input, init);
    const started = performance.now();
    // Read before the first `await`. A sign-out replaces `session`, and a later read would return
    // the new session's signal, which isn't aborted.
    const sessionEnd = session.signal;
    // Reads a clone, because `request` itself is still to be sent.
    const body: unknown = await request
      .clone()
      .json()
      .catch(() => null);
    if (!imageAddresses(body).length) return send(request);
    const work: Preparation = {
      request,
      body,
      signal: AbortSignal.any([request.signal, sessionEnd]),
      stage: 'policy_read',
      attempts: 0,
    };
    try {
      await copyMode(send, work);
    } catch (error) {
      // The session is checked first, because its abort would otherwise be described as a
      // connection failure.
      const text = sessionEnd.aborted ? '登录账号已切换，请在当前账号重新提交' : failureText(work, error);
      return refuseSubmission(422, 'local_reference_processing_failed', `${text}；视频尚未提交`, {
        retryable: false,
        stage: work.stage,
        attempts: work.attempts,
        elapsed_ms: Math.round(performance.now() - started),
      });
    }
    return send(request);
  };
}
