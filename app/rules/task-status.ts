/**
 * The words for the state of a task, as the cloud, its suppliers and the pages use them. The sets differ in a few words, so one
 * can't replace another: each is for the purpose that its comment names.
 */

const set = (text: string): ReadonlySet<string> => new Set(text.split(' '));

export const words = {
  /** Success, in replies to status queries and in rows of the account's history. */
  success: set('succeed succeeded success complete completed done finished'),
  /** Success, for the history sync only: unlike `success`, it doesn't contain "finished". */
  syncSuccess: set('succeed succeeded success complete completed done'),
  /** Failed rows of the history. */
  rowFailed: set('failed failure error canceled cancelled submit_failed'),
  /** Rows of the history that still run. */
  rowRunning: set('processing pending queued queueing running submitted submitting reconciliation_required'),
  /** An attempt in one of these states has ended, so its task may be made again. */
  settled: set('succeed succeeded success completed complete done failed submit_failed rejected cancelled canceled expired'),
} as const;

/** A word in the form that the sets contain. */
export const statusWord = (value: unknown): string => (typeof value === 'string' ? value.trim().toLowerCase() : '');

/** Suppliers put codes and reasons after the word: "Failed_timeout", "失败：内容违规". */
export const isFailureWord = (word: string): boolean =>
  /^(?:(?:failed|failure|error|canceled|cancelled|stopped|aborted|rejected|denied|expired)(?:$|[\s:_\-\d])|失败\s*\d*\s*(?:$|[:：·•-]))/.test(
    word.trim().toLowerCase(),
  );

export type HistoryStatus = 'queued' | 'processing' | 'succeeded' | 'failed' | 'reconciliation_required';

/** Turns any word for a task's state into one of the five states that the history has labels for. */
export function historyStatus(word: string): HistoryStatus {
  const status = statusWord(word).replace(/[\s-]+/g, '_');
  if (status === 'reconciliation_required') return status;
  if (words.success.has(status) || /^(?:succeed|success|complete|done|finished)[:_]/.test(status)) return 'succeeded';
  if (words.rowFailed.has(status) || /^(?:fail|error|cancel)(?:$|[:_])/.test(status)) return 'failed';
  return ['', 'queued', 'pending', 'waiting', 'created', 'submitting'].includes(status) ? 'queued' : 'processing';
}
