// The account's tasks: those that this page shows as cards, and the stored ones.
import { Store } from '../store.ts';
import type { StoredTaskEntry, VideoTaskRecord } from './record.ts';

export type PersistenceFailure = '' | 'account' | 'unavailable' | 'quota' | 'access' | 'unknown';

class TaskList extends Store {
  /** In display order. */
  readonly tasks: readonly VideoTaskRecord[] = [];
  readonly storedTaskEntries: readonly StoredTaskEntry[] = [];
  /** How many stored entries, from the front, have cards already. Saving the tasks keeps the entries that have no card yet. */
  readonly storedTaskLoadedCount: number = 0;
  readonly taskRestoreBatchRunning: boolean = false;

  /** Goes up when the account's list is cleared and when the account changes. Work that began before then drops its result. */
  readonly taskClearGeneration: number = 0;
  readonly taskClearInFlight: boolean = false;
  /** Selection keys, cloud ids and idempotency keys of deleted tasks. Late answers must not bring these tasks back. */
  readonly cancelledTaskKeys: Set<string> = new Set();

  readonly nextTaskNo: number = 0;
  readonly nextQueueSeq: number = 0;

  readonly taskStorageModuleUnavailable: boolean = false;
  /** The storage key of the loaded task list. Its tasks are stored and submitted only if this is the current account's key. */
  readonly taskStorageReadyKey: string = '';
  readonly taskPersistenceFailure: PersistenceFailure = '';

  /** Changes a task. If all values were the same already, returns false and causes no redraw. */
  update(task: VideoTaskRecord, change: Partial<VideoTaskRecord>): boolean {
    const isNew = Object.entries(change).some(([name, value]) => !Object.is(task[name as keyof VideoTaskRecord], value));
    Object.assign(task, change);
    if (isNew) this.changed();
    return isNew;
  }

  /** Returns the number for a new task. It is higher than the numbers of all tasks in the list. */
  takeTaskNo(): number {
    this.set({ nextTaskNo: this.nextTaskNo + 1 } as Partial<this>);
    return this.nextTaskNo;
  }
}
export const taskList = new TaskList();

/** Signals that the queue may be able to send a task now. */
export const sendable = new Store();
