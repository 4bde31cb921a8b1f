// Paid requests to the text models. A request gets its id and is stored before it is sent. It is posted once. After that, the
// program reads the outcome by the request's id. The same work is posted again only if the request has ended without a result, or
// if the cloud doesn't know the request and the user clicks to send it again.
import { Failure, type FailureFields } from '../../rules/failure.ts';
import { backOff, pause } from '../../rules/waits.ts';
import { changeDraft, remember } from './draft-change.ts';

export const STORYBOARD_PATH = '/api/script-assets/storyboard';
export const EXTRACT_PATH = '/api/script-assets/extract';
const READ_MS = 35_000;
const POST_MS = 270_000;

export type Answer = Record<string, unknown>;

export interface RequestProgress {
  phase: 'waiting' | 'receiving' | 'validating';
  characters?: number;
}

/** A page's request function: POST with a body, GET without. It fails with a `StudioRequestError` when the cloud refuses. */
export type SendRequest = (
  path: string,
  body?: object,
  options?: { method?: string; signal?: AbortSignal; onProgress?: (progress: RequestProgress) => void },
) => Promise<Answer>;

export class StudioRequestError extends Failure {
  /** "failed": the cloud has closed the request, whatever the code says. */
  declare requestState?: string;
  declare details?: Answer;
  /** True if the refusal is the stored outcome of an earlier attempt. */
  declare replayed?: boolean;

  constructor(message: string, fields: FailureFields & Pick<StudioRequestError, 'requestState' | 'details' | 'replayed'> = {}) {
    super(message, fields);
  }
}

const isRecord = (value: unknown): value is Answer => typeof value === 'object' && value !== null;
const textIn = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/** Returns the answer of a successful reply. Throws a `StudioRequestError` for any other reply. */
export function acceptedAnswer(reply: Pick<Response, 'ok' | 'status'>, value: unknown, fallback = '请求未完成，请重试'): Answer {
  const answer = isRecord(value) ? value : {};
  if (reply.ok && answer.ok !== false) return answer;
  throw new StudioRequestError(textIn(answer.error) ?? fallback, {
    status: typeof answer.status === 'number' ? answer.status : reply.status,
    code: textIn(answer.code),
    requestState: textIn(answer.requestState),
    details: isRecord(answer.details) ? answer.details : undefined,
    replayed: Boolean(answer.replayed),
  });
}

const fieldsOf = (error: unknown): Partial<StudioRequestError> => (isRecord(error) ? error : {});

export const stopError = (): Error => new DOMException('已停止', 'AbortError');
export const isStop = (error: unknown): boolean => fieldsOf(error).name === 'AbortError';

const REQUEST_MISSING = 'script_request_missing';
export const isRequestMissing = (error: unknown): boolean => fieldsOf(error).code === REQUEST_MISSING;

const UNCERTAIN_CODES = [
  'request_processing',
  'request_unconfirmed',
  'upstream_unconfirmed',
  REQUEST_MISSING,
  'desktop_network_error',
];
const UNCERTAIN_STATUSES = [408, 429, 500, 502, 503, 504];
/** A time-out, a network failure, and an answer that is not JSON, as the browser names them. */
const TRANSPORT_ERRORS = ['TimeoutError', 'TypeError', 'SyntaxError'];

/** True when the outcome is not known yet and should be read again. */
export function recoverableStudioError(error: unknown): boolean {
  const { requestState, code, name = '', status = 0 } = fieldsOf(error);
  if (requestState === 'failed') return false;
  if (TRANSPORT_ERRORS.includes(name)) return true;
  return code ? UNCERTAIN_CODES.includes(code) : UNCERTAIN_STATUSES.includes(status);
}

const OUTPUT_CODES = ['script_output_incomplete', 'script_output_invalid_json', 'script_output_invalid_schema'];
const MODEL_CODES = ['invalid_upstream', 'upstream_rejected', 'upstream_timeout'];
const SERVICE_CODES = ['invalid_input', 'not_configured', 'insufficient_credits'];

interface Ending {
  codes: readonly string[];
  /** Returns true for a refusal that ends the request, whatever its code is. */
  mark?: (error: Partial<StudioRequestError>) => boolean;
  /** Codes that end the request only when a later run reads them again. */
  whenReread?: readonly string[];
}

const closedByCloud: Ending['mark'] = error => error.requestState === 'failed';

/** What ends a request permanently, so that the next attempt is a new request with a new id. The lists differ on purpose. */
const ENDINGS = {
  studio: {
    codes: [...MODEL_CODES, ...SERVICE_CODES, ...OUTPUT_CODES, 'script_source_evidence_mismatch', 'key_unreadable'],
    mark: closedByCloud,
  },
  adaptation: { codes: [...MODEL_CODES, ...SERVICE_CODES, 'key_unreadable'], mark: closedByCloud, whenReread: OUTPUT_CODES },
  extraction: { codes: [...MODEL_CODES, ...OUTPUT_CODES, 'script_source_evidence_mismatch', 'insufficient_credits'] },
  batchSplit: { codes: [...MODEL_CODES, ...SERVICE_CODES, 'upstream_redirect'] },
  chat: { codes: ['insufficient_credits'] },
  reversePrompt: {
    codes: ['invalid_upstream', 'upstream_rejected', 'not_configured', 'key_unreadable', 'request_conflict'],
    mark: error => error.replayed === true,
  },
} satisfies Record<string, Ending>;

type RequestKind = keyof typeof ENDINGS;

export function endsRequest(kind: RequestKind, error: unknown, reread = false): boolean {
  const ending: Ending = ENDINGS[kind];
  const fields = fieldsOf(error);
  const codes = reread ? [...ending.codes, ...(ending.whenReread ?? [])] : ending.codes;
  return codes.includes(fields.code ?? '') || (ending.mark?.(fields) ?? false);
}

export interface ReadOptions {
  request: SendRequest;
  requestId: string;
  /** Must be set for every request that was posted to the storyboard path. */
  legacy?: boolean;
  signal?: AbortSignal;
  timeoutMs?: number;
}

/** Reads the outcome of a request once. Costs nothing. */
export function readStudioRequest({ request, requestId, legacy, signal, timeoutMs = READ_MS }: ReadOptions): Promise<Answer> {
  const path = `/api/script-assets/requests/${encodeURIComponent(requestId)}${legacy ? '?legacy=1' : ''}`;
  const limit = AbortSignal.timeout(timeoutMs);
  return request(path, undefined, { signal: signal ? AbortSignal.any([signal, limit]) : limit });
}

interface WaitOptions extends ReadOptions {
  signal: AbortSignal;
  guard(): void;
  onWaiting?(error: unknown): void;
}

/** Reads a request again and again, until its outcome is known or the signal stops the wait. Never posts. */
export async function waitForStudioRequest(options: WaitOptions): Promise<Answer> {
  const check = () => {
    options.guard();
    if (options.signal.aborted) throw stopError();
  };
  for (let attempt = 1; ; attempt++) {
    check();
    try {
      return await readStudioRequest(options);
    } catch (error) {
      check();
      if (!recoverableStudioError(error)) throw error;
      options.onWaiting?.(error);
    }
    // A stop cuts the pause short; the next check reports it.
    await pause(backOff.reread(attempt), options.signal).catch(() => {});
  }
}

/** A part of a draft, with the request that was made for it. */
export interface RequestHolder<Body> {
  request?: Body;
  failedRequest?: Body;
  /** True if the wait was stopped while the cloud didn't know the request. */
  resubmit?: boolean;
}

export const RESUBMIT_LABEL = '沿用原编号提交';
/** True when the holder's run button shows `RESUBMIT_LABEL`, and a click on it may pass `resubmit`. */
export const mayResubmit = (holder: RequestHolder<unknown> | undefined): boolean => Boolean(holder?.request && holder.resubmit);

export interface DurableOptions<Body extends { requestId: string }, Result> {
  kind: 'studio' | 'adaptation';
  path: typeof STORYBOARD_PATH | typeof EXTRACT_PATH;
  holder: RequestHolder<Body>;
  page: { request: SendRequest; guard(): void; save(): Promise<void>; flush(): Promise<void> };
  signal: AbortSignal;
  /** Makes the body, with a new id. Called only when the holder has no request. */
  create(): Promise<Body>;
  /** Saves the holder with its new request, in place of `page.save`: for a holder that must first be put into the draft. */
  store?(): Promise<void>;
  /** Set only by the user's click on `RESUBMIT_LABEL`, never by a resumed run. */
  resubmit?: boolean;
  /** Checks the answer and throws when it can't be used. Changes nothing. */
  accept(answer: Answer): Result;
  /** Returns a result if the refusal contains usable parts, otherwise undefined. May throw like `accept`. */
  acceptPart?(error: unknown): Result | undefined;
  /** True if this error of `accept` ends the request immediately. Otherwise it ends when a later run gets the error again. */
  refusedForGood?(error: unknown): boolean;
  onProgress?(progress: RequestProgress): void;
  onWaiting?(error: unknown): void;
}

/** Moves the request to `failedRequest`: from now on the holder may get a new one. */
function endRequest<Body>(holder: RequestHolder<Body>, save: () => Promise<void>): Promise<void> {
  const end = () => {
    holder.failedRequest = holder.request;
    delete holder.request;
  };
  return changeDraft([remember(holder, 'request', 'failedRequest')], end, save);
}

/**
 * Gets the result of the holder's request. A new request is stored and posted. For a stored request, the outcome is read from
 * the cloud, and the request is posted again only with `resubmit`. The request stays on the holder. The caller must remove it in
 * the same save that stores the result.
 */
export async function sendDurable<Body extends { requestId: string }, Result>(
  options: DurableOptions<Body, Result>,
): Promise<Result> {
  const { holder, page, signal, path } = options;
  const check = () => {
    page.guard();
    if (signal.aborted) throw stopError();
  };
  const resubmits = options.resubmit === true && mayResubmit(holder);
  const isNew = !holder.request;
  check();
  const body = holder.request ?? (await options.create());
  if (isNew) {
    check();
    const attach = () => Object.assign(holder, { request: body });
    await changeDraft([remember(holder, 'request')], attach, () => (options.store ? options.store() : page.save()));
  }
  await page.flush();
  page.guard();
  if (signal.aborted) {
    // The run was stopped before it sent this request. If the request stayed, the next run would wait for its answer forever. A
    // holder with its own `store` keeps it, because without a request that holder doesn't belong in the draft.
    if (isNew && !options.store)
      await changeDraft(
        [remember(holder, 'request')],
        () => delete holder.request,
        () => page.save(),
      );
    throw stopError();
  }
  delete holder.resubmit;

  const reading = { request: page.request, requestId: body.requestId, legacy: path !== EXTRACT_PATH, signal };
  let posted = false;
  let missing = false;

  async function firstAttempt(): Promise<Answer> {
    if (!isNew) {
      try {
        return await readStudioRequest(reading);
      } catch (error) {
        if (!isRequestMissing(error) || !recoverableStudioError(error)) throw error;
      }
      check();
    }
    posted = true;
    return page.request(path, body, { signal, onProgress: progress => signal.aborted || options.onProgress?.(progress) });
  }

  async function outcome(): Promise<Answer> {
    try {
      if (isNew || resubmits) return await firstAttempt();
    } catch (error) {
      if (signal.aborted) throw stopError();
      if (!recoverableStudioError(error)) throw error;
    }
    const onWaiting = (error: unknown) => {
      missing = isRequestMissing(error);
      options.onWaiting?.(error);
    };
    return waitForStudioRequest({ ...reading, guard: () => page.guard(), onWaiting });
  }

  /**
   * An unusable answer is read once more by a later run. Then the request ends. Otherwise the request would block its holder
   * forever.
   */
  async function checked<T>(accept: () => T): Promise<T> {
    page.guard();
    try {
      return accept();
    } catch (error) {
      if (!posted || options.refusedForGood?.(error)) await endRequest(holder, () => page.save());
      throw error;
    }
  }

  let answer: Answer;
  try {
    answer = await outcome();
  } catch (error) {
    if (isStop(error)) {
      if (!missing) throw error;
      holder.resubmit = true;
      await page.save();
      throw error;
    }
    const part = await checked(() => options.acceptPart?.(error));
    if (part !== undefined) return part;
    if (endsRequest(options.kind, error, !posted)) await endRequest(holder, () => page.save());
    throw error;
  }
  return checked(() => options.accept(answer));
}

export interface PlainRequestOptions {
  owner: string;
  signal?: AbortSignal;
  method?: string;
  /** By default 270 s with a body and 35 s without. */
  timeoutMs?: number;
  /** The error text for a refusal that has no text of its own. */
  fallback?: string;
  /** The error text for a reply that is not JSON. By default the parser's own error is thrown. */
  unreadable?: string;
}

/**
 * One call of `/api/script-assets/…` without progress reports. The page must store its request with its id first, send the same
 * body again only when the user clicks, and ask `endsRequest` before it makes a new id.
 */
export async function plainStudioRequest(path: string, body: object | undefined, options: PlainRequestOptions): Promise<Answer> {
  const limit = AbortSignal.timeout(options.timeoutMs ?? (body ? POST_MS : READ_MS));
  const signal = options.signal ? AbortSignal.any([options.signal, limit]) : limit;
  const reply = await fetch(path, {
    method: options.method ?? (body ? 'POST' : 'GET'),
    credentials: 'same-origin',
    cache: 'no-store',
    headers: {
      'Content-Type': 'application/json',
      'X-Workspace-Owner': encodeURIComponent(options.owner),
      ...(body ? { 'X-Script-Stream': '1' } : {}),
    },
    body: body && JSON.stringify(body),
    signal,
  });
  const value: unknown = await reply.json().catch(error => {
    signal.throwIfAborted();
    throw options.unreadable ? new StudioRequestError(options.unreadable, { cause: error }) : error;
  });
  return acceptedAnswer(reply, value, options.fallback);
}
