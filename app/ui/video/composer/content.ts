// What is in the composer, and the project that it belongs to.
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
  /** While a batch shows its shots in the composer: what the user had in it before. */
  readonly batchComposerDraft: { scope: ProjectScope | null; draft: ProjectEditorDraft | null } | null = null;

  /** The page knows its project. Changes that were announced before have nothing to act on. */
  readonly projectEditorInitialized: boolean = false;
  readonly projectEditorScope: ProjectScope | null = null;
  /** The project's draft is being read. */
  readonly projectEditorRestoring: boolean = false;
  /** By key: the drafts that are complete, as they were read or have been written since. */
  readonly projectEditorDrafts: Map<string, ProjectEditorDraft> = new Map();
  readonly projectEditorSaveTimer: ReturnType<typeof setTimeout> | null = null;
  /** Settles when all drafts are on the disk. */
  readonly projectDraftWrites: Promise<unknown> | undefined = undefined;
}
export const composer = new ComposerContent();
