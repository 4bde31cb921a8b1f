// The batch runner of the video page, and the storyboard that the script studio hands to it.
import type { TaskPresentation } from './video.ts';

export interface StudioBatchShot {
  title: string;
  /** What is sent to the video model: 1 to 10,000 characters. */
  text: string;
  /** The project's art style, when it is a preset. */
  styleRef?: { id: string; version: number };
  /** The library's images and voices that the shot binds, each with the name that it has in the library. */
  selection: { assetId: string; name: string }[];
  /** Its episode has no assets, and nobody has chosen any: the batch matches the project's library itself. */
  automatic?: true;
}

export interface StudioBatchPayload {
  /** Made for this hand-over. A batch that already carries it ignores the payload. */
  id: string;
  owner: string;
  projectId: string;
  name: string;
  /** 1 to 2,000 shots with at most 500,000 characters in all. */
  shots: StudioBatchShot[];
  /** The script's picture ratio, with which the question for the run's model begins. */
  ratio?: string;
  missingImages?: { episode: string; name: string }[];
  /** The character of each voice, by the voice's asset id. */
  voiceRoles: Record<string, string>;
  createdAt: number;
}

export interface DaveduBatchRunner {
  /** May this queued batch task be sent now? Asking may start showing it in the composer. */
  canSubmit(task: object): boolean;
  /**
   * Lets one regenerated batch task through, also while its batch is paused. If its shot has no video, it is the shot's task now,
   * and what the user has edited on the card is what the shot asks for.
   */
  authoriseRetry(task: object, isEdited?: boolean): void;
  waitingStatus(task: object): TaskPresentation;
  /** The task will never give a video: its shot may have another, after the next start when the user has deleted its card. */
  freeShot(task: object, isDeleted?: boolean): void;
  /** Puts the user's own draft back into the composer. */
  releaseComposer(): void;
  /** The same for the user, who puts something into the draft from elsewhere: no shot comes back while he goes on with it. */
  useComposer(): void;
  /** Shows the batch panel of the current project. A failure is shown there, never returned. */
  open(): Promise<void>;
  /** Replaces the project's batch and starts nothing. Rejects with a message for the user. */
  importStudio(payload: StudioBatchPayload): Promise<void>;
}

/** What a page that embeds the video page restyles of the batch panel. */
export const BATCH_PANEL = {
  /** The panel, a `dialog`. It carries `data-studio-import="true"` while it shows a storyboard from the studio. */
  id: 'batchRunnerDialog',
  /** The class of the controls that close, minimise and resize it. */
  windowControl: 'batch-window-control',
  /** The class of the mode tabs, the rules of both modes and the row of the split button. */
  splitControls: 'batch-split',
  /** The class of the scrolling part between header and footer. */
  body: 'batch-body',
} as const;

declare global {
  interface PageGlobals {
    DaveduBatchRunner?: DaveduBatchRunner;
  }
}
