/**
 * A file that grows while its bytes arrive, hashed on the way. It may begin again from nothing when the cloud turns out to hold
 * another version. A write that fails is the disk's fault, whatever code it has, and no other try mends it.
 */
import { createHash, type Hash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { SaveError } from '../../rules/save-failures.ts';

const headSize = 64;

export interface ReadResult {
  size: number;
  /** The first 64 bytes, enough to tell the type. */
  head: Uint8Array;
  contentHash: string;
}

export class GrowingFile {
  size = 0;
  head: Uint8Array = new Uint8Array();
  private hash: Hash = createHash('sha256');

  constructor(
    private readonly handle: FileHandle,
    private readonly emptyWrite: string,
  ) {}

  async append(chunk: Uint8Array): Promise<void> {
    const written = this.writeAt(chunk, this.size);
    // Hashed while the disk works.
    this.hash.update(chunk);
    await written;
    if (this.head.length < headSize) this.head = Buffer.concat([this.head, chunk.subarray(0, headSize - this.head.length)]);
    this.size += chunk.length;
  }

  /** Writes a part wherever it belongs; it counts for neither size nor hash. */
  async writeAt(chunk: Uint8Array, position: number): Promise<void> {
    for (let done = 0; done < chunk.length; ) {
      const { bytesWritten } = await this.handle.write(chunk, done, chunk.length - done, position + done).catch(localFailure);
      if (!bytesWritten) throw new SaveError(this.emptyWrite, { saveStage: 'write_file', localWrite: true });
      done += bytesWritten;
    }
  }

  async reset(): Promise<void> {
    await this.handle.truncate(0).catch(localFailure);
    this.size = 0;
    this.head = new Uint8Array();
    this.hash = createHash('sha256');
  }

  /** Once, at the end. */
  result(): ReadResult {
    return { size: this.size, head: this.head, contentHash: this.hash.digest('hex') };
  }
}

/** Marks what the file system threw. */
export function localFailure(error: unknown): never {
  throw Object.assign(error as Error, { localWrite: true, saveStage: 'write_file' });
}
