/** Reads one small JSON record from the cloud. */
import { cloudJson } from '../../road/cloud-json.ts';
import type { Fetch } from '../../road/fetch.ts';
import { Failure } from '../../rules/failure.ts';

export const readRemoteJson = (fetch: Fetch, request: Request, timeoutMs = 30_000): Promise<unknown> =>
  cloudJson(fetch, request, {
    ms: timeoutMs,
    failure: reply => new Failure('云端资料暂时无法读取，请重试', { status: reply.status }),
  });
