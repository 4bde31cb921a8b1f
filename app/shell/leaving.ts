/**
 * Who may leave, and who has been asked: the flags that closing, refreshing and restarting share.
 */
export interface Leaving {
  /** An end is authorised: the window closes, and pages can't hold it. */
  exiting: boolean;
  /** The exit question is open. */
  closing: boolean;
  /** The user has confirmed a refresh. */
  refreshApproved: boolean;
}

export const createLeaving = (): Leaving => ({ exiting: false, closing: false, refreshApproved: false });
