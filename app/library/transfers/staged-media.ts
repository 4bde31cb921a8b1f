/** Downloads one media source into a temporary file and proves it complete, before the library makes it its own. */
import type { Fetch } from '../../road/fetch.ts';
import type { TransferBudgets } from './policy.ts';

export interface StageOptions {
  /** Must not exist yet; the caller removes it. */
  file: string;
  input: { dataUrl?: string; taskId?: string; _expectedHash?: string };
  kind: string;
  /** Its address gives the origin; its headers and its signal go with the read. */
  request: Request;
  fetch: Fetch;
  /** Throws when nobody waits for the file any more. */
  assertActive: () => void;
  format: (head: Uint8Array) => { mimeType: string; ext: string };
  policy: Readonly<TransferBudgets>;
}

export interface StagedMedia {
  file: string;
  size: number;
  mimeType: string;
  ext: string;
  contentHash: string;
}

export async function stageMedia(_options: StageOptions): Promise<StagedMedia> {
  throw new Error('later');
}
