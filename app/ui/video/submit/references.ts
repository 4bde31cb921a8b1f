import type { ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from '../tasks/record.ts';

export type ReferenceItem = ReferenceImageItem | ReferenceMediaItem;
/** One reference of a task; `index` is its place among the task's distinct images, or among its clips. */
export interface TaskReference {
  item: ReferenceItem;
  index: number;
  type: string;
}

export function prepareTaskReferenceMedia(_task: VideoTaskRecord): Promise<void> {
  throw new Error('not written yet');
}
export function reusePreparedLibraryReference(_task: VideoTaskRecord, _reference: TaskReference): Promise<void> {
  throw new Error('not written yet');
}
export function prepareSingleTaskReference(_reference: TaskReference): Promise<void> {
  throw new Error('not written yet');
}
export function uniqueReferenceImages(_images: readonly (ReferenceImageItem | null | undefined)[]): ReferenceImageItem[] {
  throw new Error('not written yet');
}
/** The @-references of a prompt, with the item that each names (or none). */
export function taskReferenceTokens(
  _prompt: string,
  _images: readonly ReferenceImageItem[],
  _media: readonly ReferenceMediaItem[],
): { name: string; item: ReferenceItem | null; start: number; end: number }[] {
  throw new Error('not written yet');
}
