import type { Deadline } from '../../rules/deadline.ts';

/**
 * The chunks of a body. The deadline's limit for silence counts only while waiting for a chunk, not while the caller works with
 * it. If the caller stops early or fails, the transfer ends too.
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
