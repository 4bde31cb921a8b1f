/** Part of a file as the body of a reply: read only as fast as it is taken, in pieces large enough to keep up with the disk. */
import { type FileHandle, open } from 'node:fs/promises';

export const PIECE_BYTES = 256 * 1024;

/** Returns the bytes from `start` to `end`, both included. Opens the file at the first read, so an unread body costs nothing. */
export function fileBody(path: string, start: number, end: number): ReadableStream<Uint8Array<ArrayBuffer>> {
  let file: FileHandle | undefined;
  let at = start;
  const close = async () => {
    const open = file;
    file = undefined;
    await open?.close();
  };
  return new ReadableStream(
    {
      async pull(sink) {
        try {
          file ??= await open(path, 'r');
          // Don't use the shared memory pool: a piece that waits for a slow reader would keep the pool's whole block in memory.
          const piece = Buffer.allocUnsafeSlow(Math.min(PIECE_BYTES, end + 1 - at));
          const { bytesRead } = await file.read(piece, 0, piece.length, at);
          if (!bytesRead) throw new Error(`File ended at ${at} of ${end + 1} bytes`);
          at += bytesRead;
          sink.enqueue(bytesRead === piece.length ? piece : piece.subarray(0, bytesRead));
          if (at <= end) return;
          await close();
          sink.close();
        } catch (error) {
          await close().catch(() => {});
          throw error;
        }
      },
      cancel: close,
    },
    { highWaterMark: 0 },
  );
}
