// One submission at a time, whether the composer or the script studio makes it.

export class SubmissionLock {
  private submissionToken: object | null = null;

  constructor(private readonly onChange: (held: boolean) => void) {}

  get held(): boolean {
    return this.submissionToken !== null;
  }

  /** The caller has made sure that the lock is free. `isMine` turns false when the account changes meanwhile. */
  async hold<T>(work: (isMine: () => boolean) => Promise<T>): Promise<T> {
    const token = {};
    const isMine = () => this.submissionToken === token;
    this.submissionToken = token;
    this.onChange(true);
    try {
      return await work(isMine);
    } finally {
      if (isMine()) this.release();
    }
  }

  release(): void {
    this.submissionToken = null;
    this.onChange(false);
  }
}
