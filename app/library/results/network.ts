/**
 * The requests that the program sends by itself to save finished videos. They read from the cloud, or tell it that a video is
 * saved on this computer. They never order anything or repeat an order.
 */
import { replyJson } from '../../road/whole-response.ts';
import { cloudJson } from '../../road/cloud-json.ts';
import { HEADER_NAMES } from '../../rules/cloud-paths.ts';
import { videoTaskResponseError } from '../../rules/save-failures.ts';
import type { LocalResults } from './local-results.ts';

export async function readNetwork(
  { library, networkFetch }: LocalResults,
  owner: string,
  path: string,
  signal?: AbortSignal,
  options: { method?: 'GET' | 'POST'; body?: unknown } = {},
): Promise<unknown> {
  library.assertOwner(owner);
  const headers = new Headers({ [HEADER_NAMES.owner]: encodeURIComponent(owner) });
  const { method = 'GET', body } = options;
  if (body !== undefined) headers.set('Content-Type', 'application/json');
  const request = new Request(library.origin + path, { method, headers, signal, body: JSON.stringify(body) });
  const answer = await cloudJson(networkFetch, request, {
    ms: library.transferPolicy.statusMs,
    failure: async reply => videoTaskResponseError(reply, await replyJson(reply), { readTask: true }),
  });
  signal?.throwIfAborted();
  library.assertOwner(owner);
  return answer;
}

/** The path that says what became of a submission. */
export const lookupPath = (key: string): string => `/api/user/video-submission?${new URLSearchParams({ key })}`;

/** The path that says which of these tasks the cloud upscales. */
export const upscalesPath = (tasks: readonly string[]): string =>
  `/api/user/video-upscales?${new URLSearchParams({ ids: tasks.join(',') })}`;
