/** Reads a JSON answer of the cloud, with limits for its time and size. */
import { readBounded } from '../rules/bytes.ts';
import { deadline } from '../rules/deadline.ts';
import { Failure } from '../rules/failure.ts';
import type { Fetch } from './fetch.ts';

interface CloudJsonOptions {
  /** Limit for the whole exchange, the body included. */
  ms: number;
  maxBytes?: number;
  /** Makes the error for a reply with an error status. It may read the body; otherwise the body is dropped. */
  failure?: (reply: Response) => Error | Promise<Error>;
}

const refused = (reply: Response) => new Failure(`云端返回状态 ${reply.status}`, { status: reply.status });

export async function cloudJson<T>(fetch: Fetch, request: Request, options: CloudJsonOptions): Promise<T> {
  const limit = deadline(request.signal, { totalMs: options.ms });
  try {
    const reply = await limit.wait(() => fetch(new Request(request, { signal: limit.signal })));
    if (!reply.ok) {
      const error = await limit.wait(async () => (options.failure ?? refused)(reply));
      if (!reply.bodyUsed) await reply.body?.cancel().catch(() => {});
      throw error;
    }
    // The reply had a success status, so the errors below don't carry a status.
    const { body } = reply;
    if (!body) throw new Failure('云端返回内容为空');
    const tooLarge = () => new Failure('云端返回内容过大');
    const bytes = await limit.wait(() => readBounded(body, options.maxBytes ?? 8 << 20, tooLarge));
    try {
      return JSON.parse(new TextDecoder().decode(bytes)) as T;
    } catch (cause) {
      throw new Failure('云端返回格式异常', { cause });
    }
  } finally {
    limit.close();
  }
}
