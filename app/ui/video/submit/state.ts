// The state of the submission queue.
import { Store } from '../store.ts';

type Timer = ReturnType<typeof setTimeout>;

class SubmissionQueue extends Store {
  /** True for a moment after a press of the generate button. */
  readonly isGenerating: boolean = false;
  /** Nothing is sent before this time, because the cloud was full. */
  readonly submissionCapacityUntil: number = 0;
  /** The queue's timer, when the next batch task may start and send its request, and how many tasks may run at the same time. */
  readonly legacyTaskQueue: {
    queueTimer?: Timer | null;
    nextSubmissionAt?: number;
    nextRequestAt?: number;
    concurrency?: number;
  } = {};
}
export const submissionQueue = new SubmissionQueue();
