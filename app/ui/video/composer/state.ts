// What is in the composer, except the prompt's text, which is kept in the editor.
import { Store } from '../store.ts';
import type { ReferenceImageItem, ReferenceMediaItem, TaskOptions } from '../tasks/record.ts';

/** The account and project that the composer belongs to. */
export interface ProjectScope {
  owner: string;
  projectId: string;
}

export interface ProjectEditorDraft {
  key: string;
  owner: string;
  projectId: string;
  prompt: string;
  fixedPrompt: string;
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
  ratio: string;
  model: string;
  resolution: string;
  duration: string;
  count: string;
  options: TaskOptions;
  updatedAt: number;
}

class ComposerContent extends Store {
  readonly images: ReferenceImageItem[] = [];
  readonly referenceMedia: ReferenceMediaItem[] = [];
  readonly fixedPrompt: string = '';
  /** What the user had in the composer before a batch showed its shots there; null at other times. */
  readonly batchComposerDraft: { scope: ProjectScope | null; draft: ProjectEditorDraft | null } | null = null;
}
export const composer = new ComposerContent();

/** Signals changes of the prompt's text, which is kept in the editor. */
export const promptEdits = new Store();

export const hasUploadingImages = (): boolean => composer.images.some(image => image.status === 'uploading');
