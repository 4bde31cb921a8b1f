/** Reads a generated picture from the cloud into an open file, in ranges that all belong to one version of it. */
import type { FileHandle } from 'node:fs/promises';
import type { Fetch } from '../../road/fetch.ts';
import type { TransferBudgets } from './policy.ts';
import type { ReadResult } from './video-reader.ts';

export interface ImageReadOptions {
  fetch: Fetch;
  request: Request;
  handle: FileHandle;
  assertActive: () => void;
  policy: Readonly<TransferBudgets>;
  onProgress?: (progress: { downloadedBytes: number; totalBytes: number }) => void;
}

export async function readImageResult(_options: ImageReadOptions): Promise<ReadResult> {
  throw new Error('later');
}
