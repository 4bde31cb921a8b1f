/**
 * A file that grows while its bytes arrive. The bytes are hashed and written in large blocks. More bytes can arrive while a
 * block is written. Each written block is read back and compared. The file can start again from nothing if the cloud turns out
 * to have another version.
 */
import { createHash, type Hash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { SaveError } from '../../rules/save-failures.ts';

const HEAD_SIZE = 64;
const BLOCK_SIZE = 1 << 20;
/** Bytes between two flushes. With only one flush at the end, the user would wait long for the disk after a large video. */
const FLUSH_EVERY = 64 * BLOCK_SIZE;

export interface ReadResult {
  size: number;
  /** The first 64 bytes, enough to tell the type. */
  head: Uint8Array;
  contentHash: string;
}

/** Marks an error of the file system, so that nobody takes it for a network error: downloading again wouldn't help. */
export function localFailure(error: unknown): never {
  throw Object.assign(error as Error, { localWrite: true, saveStage: 'write_file' });
}

export class GrowingFile {
  /** All bytes that have arrived, also those that aren't written yet. */
  size = 0;
  head: Uint8Array = new Uint8Array();
  private hash: Hash = createHash('sha256');
  private block = Buffer.allocUnsafeSlow(BLOCK_SIZE);
  private spare = Buffer.allocUnsafeSlow(BLOCK_SIZE);
  private readonly stored = Buffer.allocUnsafeSlow(BLOCK_SIZE);
  private filled = 0;
  private writing: Promise<void> = Promise.resolve();
  private flushing: Promise<void> = Promise.resolve();
  private flushed = true;

  constructor(
    private readonly handle: FileHandle,
    private readonly emptyWrite: string,
  ) {}

  async append(chunk: Uint8Array): Promise<void> {
    if (this.head.length < HEAD_SIZE) this.head = Buffer.concat([this.head, chunk.subarray(0, HEAD_SIZE - this.head.length)]);
    for (let at = 0; at < chunk.length; ) {
      const part = chunk.subarray(at, at + BLOCK_SIZE - this.filled);
      this.block.set(part, this.filled);
      this.filled += part.length;
      this.size += part.length;
      at += part.length;
      if (this.filled === BLOCK_SIZE) await this.pass();
    }
  }

  /** Starts to write the current block. The next one fills while the disk works. */
  private async pass(): Promise<void> {
    await this.writing;
    const block = this.block.subarray(0, this.filled);
    const position = this.size - this.filled;
    this.writing = this.store(block, position);
    this.writing.catch(() => {}); // thrown where `writing` is awaited next
    this.hash.update(block);
    [this.block, this.spare, this.filled] = [this.spare, this.block, 0];
    if (this.size % FLUSH_EVERY === 0) this.flush();
  }

  /** The system reports a failed flush only once, and a later flush would succeed. So the failure is kept until `settle`. */
  private flush(): void {
    if (!this.flushed) return;
    this.flushed = false;
    this.flushing = this.handle.datasync().then(() => void (this.flushed = true), localFailure);
    this.flushing.catch(() => {}); // thrown in `settle`
  }

  private async store(block: Uint8Array, position: number): Promise<void> {
    await this.writeAt(block, position);
    const { bytesRead } = await this.handle.read(this.stored, 0, block.length, position).catch(localFailure);
    if (bytesRead !== block.length || this.stored.compare(block, 0, block.length, 0, block.length))
      throw new SaveError('本地文件写入校验失败，请重试', { saveStage: 'verify_file', status: 500, localWrite: true });
  }

  /** Writes a part at any position. `size` and the hash leave it out, so the caller has to check it. */
  async writeAt(chunk: Uint8Array, position: number): Promise<void> {
    for (let done = 0; done < chunk.length; ) {
      const { bytesWritten } = await this.handle.write(chunk, done, chunk.length - done, position + done).catch(localFailure);
      if (!bytesWritten) throw new SaveError(this.emptyWrite, { saveStage: 'write_file', localWrite: true });
      done += bytesWritten;
    }
  }

  async reset(): Promise<void> {
    await this.writing.catch(() => {});
    await this.handle.truncate(0).catch(localFailure);
    this.writing = Promise.resolve();
    this.size = 0;
    this.filled = 0;
    this.head = new Uint8Array();
    this.hash = createHash('sha256');
  }

  /** Resolves when everything that arrived is in the file. */
  async settle(): Promise<void> {
    if (this.filled) await this.pass();
    await this.writing;
    await this.flushing;
  }

  /** Call it once, at the end. */
  async result(): Promise<ReadResult> {
    await this.settle();
    return { size: this.size, head: this.head, contentHash: this.hash.digest('hex') };
  }
}
