// The account's tasks on this page, and what is stored of those that are no cards yet.
import { Store } from '../store.ts';
import type { StoredTaskEntry, VideoTaskRecord } from './record.ts';

export type PersistenceFailure = '' | 'account' | 'unavailable' | 'quota' | 'access' | 'unknown';

class TaskList extends Store {
  /** In display order, newest first. */
  readonly tasks: readonly VideoTaskRecord[] = [];
  /** The account's stored entries, those that need recovery first. */
  readonly storedTaskEntries: readonly StoredTaskEntry[] = [];
  /** How many of them, from the front, are cards already. The rest is carried over by every write of the list. */
  readonly storedTaskLoadedCount: number = 0;
  readonly taskRestoreBatchRunning: boolean = false;

  /** Raised by every clearing of the list and every change of account: work that captured an older value drops its result. */
  readonly taskClearGeneration: number = 0;
  readonly taskClearInFlight: boolean = false;
  /** Selection keys, cloud ids and idempotency keys of tasks that must not come back. */
  readonly cancelledTaskKeys: Set<string> = new Set();

  readonly nextTaskNo: number = 0;
  readonly nextQueueSeq: number = 0;

  readonly taskStorageModuleUnavailable: boolean = false;
  /** The task list key whose records are loaded; nothing is written or submitted while it isn't the current account's. */
  readonly taskStorageReadyKey: string = '';
  readonly taskPersistenceFailure: PersistenceFailure = '';

  /** Changes a task. What says only what was known already changes nothing, and false is returned. */
  update(task: VideoTaskRecord, change: Partial<VideoTaskRecord>): boolean {
    const isNew = Object.entries(change).some(([name, value]) => !Object.is(task[name as keyof VideoTaskRecord], value));
    Object.assign(task, change);
    if (isNew) this.changed();
    return isNew;
  }

  /** The number of a new task: above all that are in use. */
  takeTaskNo(): number {
    this.set({ nextTaskNo: this.nextTaskNo + 1 } as Partial<this>);
    return this.nextTaskNo;
  }
}
export const taskList = new TaskList();

/** Tells that a task may be sent which could not be before: a place is free, or an unsent task is back. */
export const sendable = new Store();
