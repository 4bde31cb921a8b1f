/** Saves every finished video by itself into the project that its submission was bound to. */
import type { Fetch } from '../../road/fetch.ts';
import type { KnownProject, MediaLibrary } from '../media-library.ts';
import { type JournalHandle, readJournal } from './journal.ts';

export interface LocalResultsOptions {
  library: MediaLibrary;
  /** The main process's own way to the cloud, below every local answer. */
  networkFetch: Fetch;
  /** Whether saved videos may be acknowledged to the cloud; a development preview must not. */
  allowReceipts?: boolean;
}

export class LocalResults {
  readonly library: MediaLibrary;
  readonly networkFetch: Fetch;
  /** The pass in progress; a restart waits for it. */
  running?: { owner: string; promise: Promise<void>; wake(): void };
  /** Saves that failed after their transfer had begun; a restart that drains compares it. */
  updateSaveFailures = 0;

  constructor({ library, networkFetch }: LocalResultsOptions) {
    this.library = library;
    this.networkFetch = networkFetch;
  }

  /** The local result paths; null for every other request. */
  async handle(_request: Request): Promise<Response | null> {
    throw new Error('later');
  }
  journal(owner: string): Promise<JournalHandle> {
    return readJournal(this.library, owner);
  }
  async knownProject(_owner: string, _projectId: unknown, _taskId?: string): Promise<KnownProject> {
    throw new Error('later');
  }
  /** Ties a video submission to its project before it leaves; other requests pass. */
  async bindSubmission(_request: Request, _body: unknown): Promise<void> {
    throw new Error('later');
  }
  /** Learns from a reply that passes. Settles when the journal knows; nobody has to wait for that. */
  async observe(_request: Request, _reply: Response, _owner: string): Promise<void> {
    throw new Error('later');
  }
  /** After each check of the session. */
  async recover(_owner: string): Promise<void> {
    throw new Error('later');
  }
  pauseForUpdate(): void {}
  resumeAfterUpdate(): void {}
  close(): void {}
}
