/** Saves finished videos in the projects that they were ordered for. Most of the code is in the files beside this one. */
import type { Fetch } from '../../road/fetch.ts';
import { SentLists } from '../list-changes.ts';
import type { KnownProject, MediaLibrary } from '../media-library.ts';
import { handle } from './actions.ts';
import { bindSubmission, knownProject, observe, recover } from './bindings.ts';
import { type JournalHandle, type Journals, openJournals, readJournal } from './journal.ts';
import { acknowledgeSavedPoolVideos } from './receipts.ts';
import { drain, schedule } from './scheduler.ts';
import type { ListedText } from './snapshots.ts';
import { observeOptionalUpscales, observeUpscales } from './upscales.ts';

interface LocalResultsOptions {
  library: MediaLibrary;
  /** Sends a request straight to the cloud, past everything that answers on this computer. */
  networkFetch: Fetch;
  /** True (the default) if the cloud may get a receipt for each saved video. */
  allowReceipts?: boolean;
}

export class LocalResults {
  readonly library: MediaLibrary;
  readonly networkFetch: Fetch;
  readonly allowReceipts: boolean;
  readonly startedAt = Date.now();
  /** Returns the journal for reading only. Never change it. */
  readonly snapshot: Journals['snapshot'];
  /** Changes the journal. The change itself must not call `mutate` or `library.exclusive`: both would wait forever. */
  readonly mutate: Journals['mutate'];
  readonly writeFailure: Journals['writeFailure'];

  /** The run of `drain` in progress. The restart for an update waits for it. */
  running?: { owner: string; promise: Promise<void>; wake(): void; cancel(): void };
  timer?: NodeJS.Timeout;
  receipts?: { owner: string; promise: Promise<void>; controller: AbortController };
  receiptTimer?: NodeJS.Timeout;
  closed = false;
  pausedForUpdate = false;
  /** How many saves failed after their transfer had begun. The restart for an update checks whether it has grown. */
  updateSaveFailures = 0;
  /** Accounts whose interrupted saves have been continued since the program started. */
  readonly recoveredOwners = new Set<string>();
  /** Asset lists that the works center has received, so that it gets only changes the next time. */
  readonly sentLists = new SentLists<ListedText>();
  /** Replies that are still being written into the journal. */
  readonly journalUpdates = new Set<Promise<void>>();

  constructor({ library, networkFetch, allowReceipts = true }: LocalResultsOptions) {
    this.library = library;
    this.networkFetch = networkFetch;
    this.allowReceipts = allowReceipts;
    const { snapshot, mutate, writeFailure } = openJournals(library);
    this.snapshot = snapshot;
    this.mutate = mutate;
    this.writeFailure = writeFailure;
  }

  /** Answers requests about saved results. Returns null for requests that are answered elsewhere. */
  handle(request: Request): Promise<Response | null> {
    return handle(this, request);
  }

  journal(owner: string): Promise<JournalHandle> {
    return readJournal(this.library, owner);
  }

  knownProject(owner: string, projectId: unknown, taskId?: string): Promise<KnownProject> {
    return knownProject(this, owner, projectId, taskId);
  }
  /** Records which project a video submission belongs to, before the request is sent. Ignores other requests. */
  bindSubmission(request: Request, body: unknown): Promise<void> {
    return bindSubmission(this, request, body);
  }
  /** Learns from a reply what became of a video. Callers don't wait for this, so that the page gets its reply without delay. */
  observe(request: Request, reply: Response, owner: string): Promise<void> {
    return observe(this, request, reply, owner);
  }
  observeUpscales(owner: string, jobs: readonly unknown[], asked?: readonly string[], inactiveIds?: readonly unknown[]) {
    return observeUpscales(this, owner, jobs, asked, inactiveIds);
  }
  observeOptionalUpscales(owner: string, jobs: readonly unknown[], asked?: readonly string[]) {
    return observeOptionalUpscales(this, owner, jobs, asked);
  }
  /** Continues interrupted saves. Call it after each check of the session. */
  recover(owner: string): Promise<void> {
    return recover(this, owner);
  }

  schedule(delayMs?: number): void {
    schedule(this, delayMs);
  }
  drain(): Promise<void> {
    return drain(this);
  }
  acknowledge(): Promise<void> {
    return acknowledgeSavedPoolVideos(this);
  }

  /** A transfer in progress runs to its end; nothing new begins. */
  pauseForUpdate(): void {
    this.pausedForUpdate = true;
    this.stop();
  }
  resumeAfterUpdate(): void {
    if (!this.pausedForUpdate) return;
    this.pausedForUpdate = false;
    schedule(this);
  }
  close(): void {
    this.closed = true;
    this.stop();
    this.running?.cancel();
  }
  private stop(): void {
    clearTimeout(this.timer);
    clearTimeout(this.receiptTimer);
    this.receipts?.controller.abort();
    this.running?.wake();
  }
}
