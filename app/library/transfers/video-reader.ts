/** Reads a finished film from the cloud into an open file, and goes on where it stopped when the line breaks. */
import type { FileHandle } from 'node:fs/promises';
import type { Fetch } from '../../road/fetch.ts';
import type { SaveFailure, SaveStage } from '../../rules/save-failures.ts';

export interface VideoReadEvent extends Partial<Omit<SaveFailure, 'stage'>> {
  outcome: 'failed' | 'retrying' | 'recovered';
  stage: SaveStage;
  attempt: number;
  route: 'direct' | 'proxy' | 'unknown';
  elapsedMs: number;
  downloadedBytes: number;
  totalBytes: number;
}

export interface VideoReadOptions {
  fetch: Fetch;
  /** A read of the task's content; its signal cancels. */
  request: Request;
  /** Open and empty. */
  handle: FileHandle;
  assertActive: () => void;
  onProgress?: (progress: { downloadedBytes: number; totalBytes: number }) => void;
  onEvent?: (event: VideoReadEvent) => void;
  idleMs?: number;
  maxAttempts?: number;
}

export interface ReadResult {
  size: number;
  /** The first 64 bytes. */
  head: Uint8Array;
  contentHash: string;
}

export async function readVideoResult(_options: VideoReadOptions): Promise<ReadResult> {
  throw new Error('later');
}
