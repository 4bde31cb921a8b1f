import type { VideoTaskRecord } from './record.ts';

export function loadStoredTaskIndex(): boolean | Promise<boolean> {
  throw new Error('not written yet');
}
export function switchTaskStateForAuth(): Promise<void> {
  throw new Error('not written yet');
}
export function restoreNextStoredTaskBatch(): Promise<void> {
  throw new Error('not written yet');
}
export function maybeRestoreNextStoredTaskBatch(): void {
  throw new Error('not written yet');
}
export function taskListNearBottom(): boolean {
  throw new Error('not written yet');
}
export function bindTaskRestoreScroll(): void {
  throw new Error('not written yet');
}
export function restoreTaskDetailsOnce(_task: VideoTaskRecord): Promise<void> {
  throw new Error('not written yet');
}
