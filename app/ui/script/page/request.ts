// Sends the page's requests to the cloud. Retrying is left to the caller.
import { acceptedAnswer, type SendRequest } from '../../kit/durable-request.ts';
import { readStudioResponse } from '../studio/answer-stream.ts';
import { studioDevelopmentPath } from './development.ts';
import type { ScriptPage } from './page.ts';

/**
 * Applies only if the caller passes no `signal`. A caller's own signal replaces this limit and
 * isn't combined with it.
 */
export const REQUEST_MS = 35_000;
const STREAM_HEADERS = { 'X-Script-Stream': '1', 'X-Script-Progress': '1' };

/**
 * Binds a page and returns the sender. The guard runs before sending, at each progress report and
 * before the answer is accepted, because the page's state can change during each wait.
 */
export const studioRequest =
  (page: Pick<ScriptPage, 'guard' | 'owner'>): SendRequest =>
  async (path, body, { method = body ? 'POST' : 'GET', signal = AbortSignal.timeout(REQUEST_MS), onProgress } = {}) => {
    page.guard();
    const reply = await fetch(studioDevelopmentPath(path, body), {
      method,
      credentials: 'same-origin',
      cache: 'no-store',
      headers: {
        'Content-Type': 'application/json',
        'X-Workspace-Owner': encodeURIComponent(page.owner),
        ...(body && 'requestId' in body ? STREAM_HEADERS : {}),
      },
      body: body && JSON.stringify(body),
      signal,
    });
    const value = await readStudioResponse(reply, {
      signal,
      onProgress(progress) {
        // If this throws, the reading ends, and `readStudioResponse` reports it as
        // `request_unconfirmed` with the thrown error as its cause.
        page.guard();
        onProgress?.(progress);
      },
    });
    page.guard();
    return acceptedAnswer(reply, value);
  };
