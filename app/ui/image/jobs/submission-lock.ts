// Allows one submission at a time, from the composer or from the script studio.

export class SubmissionLock {
  private submissionToken: object | null = null;

  constructor(private readonly onChange: (held: boolean) => void) {}

  get held(): boolean {
    return this.submissionToken !== null;
  }

  /** Runs `work` under the lock. Call this only while the lock is free. `isMine` returns false once the account has changed. */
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
