/**
 * Limits for the program's own transfers: how many run at the same time, how long a read may stall, and how long a whole transfer
 * may last.
 */

const BUDGETS = {
  /** Image results that are saved at the same time. */
  imageConcurrency: [2, 1, 4],
  /** Assets that are imported from the cloud at the same time. The same limit applies separately to imports from inline data. */
  libraryConcurrency: [2, 1, 4],
  migrationConcurrency: [2, 1, 4],
  videoConcurrency: [2, 1, 4],
  statusConcurrency: [1, 1, 2],
  backgroundConcurrency: [3, 1, 4],
  /** Longest wait of a read without progress. */
  idleMs: [30_000, 50, 120_000],
  imageTotalMs: [150_000, 100, 1_800_000],
  mediaTotalMs: [600_000, 100, 3_600_000],
  statusMs: [30_000, 100, 120_000],
  /** The pause between two runs of the result saver. */
  pollMs: [10_000, 100, 60_000],
} as const satisfies Record<string, readonly [usual: number, least: number, most: number]>;

export type TransferBudgets = Record<keyof typeof BUDGETS, number>;

/** Rounds each number down and keeps it within its limits. Anything that isn't a finite number becomes the usual value. */
export function transferPolicy(options: Partial<TransferBudgets> = {}): Readonly<TransferBudgets> {
  const entries = Object.entries(BUDGETS).map(([name, [usual, least, most]]) => {
    const value = options[name as keyof TransferBudgets];
    return [name, Number.isFinite(value) ? Math.min(Math.max(Math.floor(value!), least), most) : usual];
  });
  return Object.freeze(Object.fromEntries(entries) as TransferBudgets);
}

/** Saving a finished video may continue after its time limit if at least this many bytes have arrived within that time. */
export const MIN_PROGRESS_BYTES = 8 * 1024 ** 2;
