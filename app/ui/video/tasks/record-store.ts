// The account's task snapshots, one durable JSON text a key.
export type TaskRecordFailure = 'quota' | 'access' | 'blocked' | 'invalid' | 'timeout' | 'unavailable' | 'unknown';

export interface TaskRecordStore {
  ready(key: string): Promise<void>;
  get(key: string): string;
  set(key: string, raw: string): true;
  remove(key: string): true;
  flush(key: string): Promise<void>;
  failure(key: string): TaskRecordFailure | null;
}

export const DaveduTaskRecordStore: TaskRecordStore = {
  ready() {
    throw new Error('not written yet');
  },
  get() {
    throw new Error('not written yet');
  },
  set() {
    throw new Error('not written yet');
  },
  remove() {
    throw new Error('not written yet');
  },
  flush() {
    throw new Error('not written yet');
  },
  failure() {
    throw new Error('not written yet');
  },
};
