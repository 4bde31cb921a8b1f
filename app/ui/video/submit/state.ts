// What the submission queue waits for.
import { Store } from '../store.ts';

type Timer = ReturnType<typeof setTimeout>;

class SubmissionQueue extends Store {
  /** True for a moment after a press of the generate button. */
  readonly isGenerating: boolean = false;
  /** The cloud is full: until then nothing is sent. */
  readonly submissionCapacityUntil: number = 0;
  /** How the batch runner's tasks are spaced. */
  readonly legacyTaskQueue: {
    queueTimer?: Timer | null;
    nextSubmissionAt?: number;
    nextRequestAt?: number;
    concurrency?: number;
  } = {};
}
export const submissionQueue = new SubmissionQueue();
