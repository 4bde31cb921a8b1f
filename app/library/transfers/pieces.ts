import type { Deadline } from '../../rules/deadline.ts';

/**
 * The chunks of a body, each waited for under the deadline. Only the wait counts as silence, not what is done with a chunk. Whoever
 * stops early, or fails, also ends the transfer.
 */
export async function* pieces(body: ReadableStream<Uint8Array>, limit: Deadline): AsyncGenerator<Uint8Array, void, undefined> {
  const reader = body.getReader();
  try {
    for (;;) {
      const { done, value } = await limit.wait(() => reader.read());
      limit.rest();
      if (done) return;
      yield value;
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}
