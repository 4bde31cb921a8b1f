import { type Deadline, type DeadlineOptions, deadline } from '../rules/deadline.ts';

/** One request, and what is made of its reply. Both end at the limits, and nothing of the reply stays open afterwards. */
export async function converse<T>(
  { signal, ...limits }: DeadlineOptions & { signal?: AbortSignal },
  ask: (signal: AbortSignal) => Promise<Response>,
  use: (reply: Response, limit: Deadline) => Promise<T>,
): Promise<T> {
  const limit = deadline(signal, limits);
  let reply: Response | undefined;
  try {
    reply = await limit.wait(() => ask(limit.signal));
    return await use(reply, limit);
  } finally {
    limit.close();
    reply?.body?.cancel().catch(() => {});
  }
}
