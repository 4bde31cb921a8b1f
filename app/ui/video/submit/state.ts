import { Store } from '../store.ts';

type Timer = ReturnType<typeof setTimeout>;

class SubmissionQueue extends Store {
  /** True for a moment after a press of the generate button. */
  readonly isGenerating: boolean = false;
  /** Nothing is sent before this time, because the cloud was full. */
  readonly submissionCapacityUntil: number = 0;
  /** `nextSubmissionAt`: when the next batch task may leave the queue. `nextRequestAt`: when it may send its request. */
  readonly legacyTaskQueue: {
    queueTimer?: Timer | null;
    nextSubmissionAt?: number;
    nextRequestAt?: number;
    concurrency?: number;
  } = {};
}
export const submissionQueue = new SubmissionQueue();
