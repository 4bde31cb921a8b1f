/**
 * Writes bytes from the cloud into a file and checks that they arrived. Size and hash are taken from the stream and the data is
 * flushed. Then the file is read back and hashed again, before it counts as saved.
 */
import { createHash, type Hash } from 'node:crypto';
import { type FileHandle, open, rm } from 'node:fs/promises';

const HEAD_SIZE = 64;

export interface Proof {
  size: number;
  sha256: string;
}

interface HashOptions {
  signal?: AbortSignal;
  /** Called for each piece; throws when nobody waits for the result any more. */
  active?: () => void;
}

const PIECE_BYTES = 1 << 20;

/** Returns the file's size and hash. Reads the next piece while it hashes one, and needs two buffers for a file of any size. */
export async function hashFile(path: string, { signal, active }: HashOptions = {}): Promise<Proof> {
  const hash = createHash('sha256');
  const file = await open(path, 'r');
  let size = 0;
  let next: ReturnType<typeof file.read<Buffer>> | undefined;
  try {
    const buffers = [Buffer.allocUnsafeSlow(PIECE_BYTES), Buffer.allocUnsafeSlow(PIECE_BYTES)];
    next = file.read(buffers[0]!, 0, PIECE_BYTES, 0);
    for (let turn = 1; ; turn ^= 1) {
      const { bytesRead, buffer } = await next;
      if (!bytesRead) return { size, sha256: hash.digest('hex') };
      size += bytesRead;
      next = file.read(buffers[turn]!, 0, PIECE_BYTES, size);
      signal?.throwIfAborted();
      active?.();
      hash.update(buffer.subarray(0, bytesRead));
    }
  } finally {
    await next?.catch(() => {});
    await file.close();
  }
}

export class ProvedFile {
  private readonly hash: Hash = createHash('sha256');
  private first = Buffer.alloc(0);
  private closed?: Promise<Proof>;
  size = 0;

  private constructor(
    readonly path: string,
    private readonly handle: FileHandle,
  ) {}

  /** The file must not exist yet, so that two saves never write into the same one. */
  static async create(path: string): Promise<ProvedFile> {
    return new ProvedFile(path, await open(path, 'wx'));
  }

  async write(chunk: Uint8Array): Promise<void> {
    if (this.first.length < HEAD_SIZE) this.first = Buffer.concat([this.first, chunk.subarray(0, HEAD_SIZE - this.first.length)]);
    this.hash.update(chunk);
    for (let done = 0; done < chunk.length; ) {
      const { bytesWritten } = await this.handle.write(chunk, done, chunk.length - done, this.size + done);
      done += bytesWritten;
    }
    this.size += chunk.length;
  }

  /** The first 64 bytes, enough to tell the type. */
  head(): Uint8Array {
    return this.first;
  }

  /** Flushes and closes the file. The proof is for the bytes that were received. */
  close(): Promise<Proof> {
    this.closed ??= (async () => {
      try {
        await this.handle.sync();
      } finally {
        await this.handle.close();
      }
      return { size: this.size, sha256: this.hash.digest('hex') };
    })();
    return this.closed;
  }

  /** Whether the disk gives back what was received. */
  async verify(signal?: AbortSignal): Promise<boolean> {
    const [received, stored] = [await this.close(), await hashFile(this.path, { signal })];
    return received.size === stored.size && received.sha256 === stored.sha256;
  }

  async discard(): Promise<void> {
    await this.close().catch(() => {});
    await rm(this.path, { force: true });
  }
}
