/**
 * The way to feeds, plans and installers. It takes the user's proxy settings and nothing else of the session: whoever distributes
 * the files learns nothing of the account. Redirects come back as they are, to be judged one by one.
 */
import type { Fetch } from '../../road/fetch.ts';
import { Failure } from '../../rules/failure.ts';

interface UpdateTransportOptions {
  /** One request on the wire: no cookies, no redirects, a body at the pace of its reader. */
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
    return reply.body ? new Response(unbroken(reply.body, signal), reply) : reply;
  };
}

/** Passes a body on, piece by piece; where it breaks off, it says so. */
function unbroken(body: ReadableStream<Uint8Array>, signal: AbortSignal): ReadableStream<Uint8Array> {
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
