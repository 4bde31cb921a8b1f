/**
 * Fetches the files of a program update. It uses the user's proxy settings but nothing else of the session, so the servers of
 * these files learn nothing about the account. Redirects are returned, not followed, because each one has to be checked.
 */
import type { Fetch } from '../../road/fetch.ts';
import { Failure } from '../../rules/failure.ts';

interface UpdateTransportOptions {
  /** Sends one request without cookies and follows no redirect. The body is fetched only as fast as it is read. */
  exchange: Fetch;
}

export function createUpdateTransport({ exchange }: UpdateTransportOptions): Fetch {
  return async request => {
    const { url, method, headers, signal } = request;
    const reply = await exchange(new Request(url, { method, headers, signal, credentials: 'omit', redirect: 'manual' }));
    const location = reply.status >= 300 && reply.status < 400 ? reply.headers.get('location') : null;
    if (location !== null) {
      await reply.body?.cancel().catch(() => {});
      const target = URL.parse(location, url)?.href ?? location;
      return new Response(null, { status: reply.status, headers: { Location: target } });
    }
    return reply.body ? new Response(withUserError(reply.body, signal), reply) : reply;
  };
}

/** Passes a body on piece by piece. If the connection breaks, the reader gets an error for the user. */
function withUserError(body: ReadableStream<Uint8Array>, signal: AbortSignal): ReadableStream<Uint8Array> {
  const reader = body.getReader();
  return new ReadableStream(
    {
      async pull(sink) {
        try {
          const { done, value } = await reader.read();
          if (done) sink.close();
          else sink.enqueue(value);
        } catch (error) {
          throw signal.aborted ? signal.reason : new Failure('更新下载连接中断', { cause: error });
        }
      },
      cancel: reason => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  );
}
