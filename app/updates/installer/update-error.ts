import { Failure } from '../../rules/failure.ts';

/** A failure of an update whose text is meant for the user; others are shown as a general text. */
export class UpdateFailure extends Failure {
  constructor(
    readonly updateMessage: string,
    /** The bytes that were fetched so far are worthless. */
    readonly reset: boolean,
  ) {
    super(updateMessage);
  }
}

export const updateError = (message: string, { reset = false } = {}) => new UpdateFailure(message, reset);
