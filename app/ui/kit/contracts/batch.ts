// The batch runner of the video page, and the storyboard that the script studio hands to it.
import type { TaskPresentation } from './video.ts';

export interface StudioBatchShot {
  title: string;
  /** The shot's prompt: 1 to 10,000 characters. */
  text: string;
  /** The project's art style, when it is a preset. */
  styleRef?: { id: string; version: number };
  /** The library's images and voices that the shot uses, each with the name that it has in the library. */
  selection: { assetId: string; name: string }[];
  /** Set if the episode has no assets and the user chose none: the batch then finds matching ones in the project's library. */
  automatic?: true;
}

export interface StudioBatchPayload {
  /** New for each hand-over, so that the same payload isn't imported twice. */
  id: string;
  owner: string;
  projectId: string;
  name: string;
  /** 1 to 2,000 shots with at most 500,000 characters in all. */
  shots: StudioBatchShot[];
  /** The script's picture ratio, preselected when the user chooses the model of the run. */
  ratio?: string;
  missingImages?: { episode: string; name: string }[];
  /** Names of characters, by the asset id of their voice. */
  voiceRoles: Record<string, string>;
  createdAt: number;
}

export interface DaveduBatchRunner {
  /** Whether the queued batch task may be sent now. Shows the task in the composer first, and returns false during that time. */
  canSubmit(task: object): boolean;
  /** Whether the task must wait for the user, because its batch was paused or replaced. */
  isStopped(task: object): boolean;
  /** Whether the backup model would make the task's video if the task failed now. */
  hasBackup(task: object): boolean;
  /**
   * Allows one regenerated batch task to be sent, even while its batch is paused. If its shot has no video yet, this task becomes
   * the shot's task. If `isEdited` is true, the shot also gets the task's prompt and references.
   */
  authoriseRetry(task: object, isEdited?: boolean): void;
  waitingStatus(task: object): TaskPresentation;
  /** What to show for a task that was never submitted, while its shot waits for another one. Otherwise undefined. */
  retryStatus(task: object): TaskPresentation | undefined;
  /**
   * Call this when a task will never give a video, so that its shot can get a new task. If the user has deleted the task, the
   * shot gets the new one only in the next run.
   */
  freeShot(task: object, isDeleted?: boolean): void;
  /** Puts the user's own draft back into the composer. */
  releaseComposer(): void;
  /** Like `releaseComposer`, but also keeps shots out of the composer until the user has finished writing there. */
  useComposer(): void;
  /** Shows the batch panel of the current project. Never rejects: a failure is shown to the user. */
  open(): Promise<void>;
  /** Replaces the project's batch and starts nothing. Rejects with a message for the user. */
  importStudio(payload: StudioBatchPayload): Promise<void>;
}

/** The parts of the batch panel that a page may restyle when it embeds the video page. */
export const BATCH_PANEL = {
  /** The panel, a `dialog`. */
  id: 'batchRunnerDialog',
  /** The class of the controls that close, minimise and resize it. */
  windowControl: 'batch-window-control',
  /** The class of the scrolling part between header and footer. */
  body: 'batch-body',
} as const;

declare global {
  interface PageGlobals {
    DaveduBatchRunner?: DaveduBatchRunner;
  }
}
