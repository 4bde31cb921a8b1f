// The task whose prompt is being changed in the dialog, with copies of its references.
import { Store } from '../store.ts';
import type { ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from '../tasks/record.ts';

class EditedTask extends Store {
  readonly activeEditTask: VideoTaskRecord | null = null;
  readonly editImages: ReferenceImageItem[] = [];
  readonly editMedia: ReferenceMediaItem[] = [];
}
export const editedTask = new EditedTask();
