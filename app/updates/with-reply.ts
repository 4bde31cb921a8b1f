import { type Deadline, type DeadlineOptions, deadline } from '../rules/deadline.ts';

/** Sends a request and passes the reply to `use`. The limits cover both, and afterwards the reply's body is closed. */
export async function withReply<T>(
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
