// Reads the cloud's model list, which says for each model whether and how its pictures are masked. Every submission reads it
// again; only submissions at the same time share a read.
import { cloudJson } from '../road/cloud-json.ts';
import type { Fetch } from '../road/fetch.ts';
import { networkFailure } from '../road/network-failure.ts';
import { Failure } from '../rules/failure.ts';
import { objectOf } from '../rules/records.ts';
import { tries } from '../rules/waits.ts';
import { isSignedOut, isTransient, nameOf, sharedWork, statusFailure } from './attempts.ts';

export const MALFORMED_POLICY = '模型挡眼设置返回格式异常';
/** The headers that say who is asking. */
export const CREDENTIAL_HEADERS = ['Cookie', 'Authorization', 'X-Workspace-Owner'];

interface ModelList {
  data: unknown[];
}

const refused = (reply: Response) =>
  statusFailure(reply, isSignedOut(reply) ? '登录已失效，请重新登录' : '无法读取模型挡眼设置，请稍后重试');
const again = (error: unknown) =>
  isTransient(error) || nameOf(error) === 'AbortError' || networkFailure(error).category === 'proxy';

export function createModelPolicyReader({
  origin,
  networkFetch,
  timeoutMs = 30_000,
}: {
  origin: string;
  networkFetch: Fetch;
  timeoutMs?: number;
}) {
  const share = sharedWork<ModelList>();

  const read = (headers: Headers, signal: AbortSignal): Promise<ModelList> =>
    tries({ count: 2, pauseMs: () => 0, again, signal }, async () => {
      const request = new Request(`${origin}/api/derodo/pricing`, { headers, signal });
      const { data } = objectOf(await cloudJson(networkFetch, request, { ms: timeoutMs, failure: refused }));
      if (!Array.isArray(data)) throw new Failure(MALFORMED_POLICY);
      return { data };
    });

  return (headers: Headers, revision: number, signal: AbortSignal): Promise<ModelList> => {
    const key = JSON.stringify([revision, ...CREDENTIAL_HEADERS.map(name => headers.get(name))]);
    return share(key, signal, shared => read(headers, shared));
  };
}
