/** Shared by the code that closes, refreshes and restarts the program. */
export interface Leaving {
  /** The program may end: the window closes, and pages can't prevent it. */
  exiting: boolean;
  /** The exit question is open. */
  closing: boolean;
  /** The user has confirmed a refresh. */
  refreshApproved: boolean;
}

export const createLeaving = (): Leaving => ({ exiting: false, closing: false, refreshApproved: false });
