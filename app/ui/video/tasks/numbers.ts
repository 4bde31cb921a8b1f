// Task numbers. A label may end in an index: 12(2) is the second video with the number 12.
import type { VideoTaskRecord } from './record.ts';

type Numbered = { taskNoLabel?: unknown; taskNo?: unknown; requestIndex?: unknown };

/**
 * Values become text before the choice, so the number 0 counts as the label `0` instead of being
 * passed over.
 */
export function taskNoLabel(task: Numbered | null | undefined): string {
  const labels = [task?.taskNoLabel, task?.taskNo, task?.requestIndex].map(value => String(value ?? ''));
  return labels.find(Boolean) ?? '';
}

const COPY = /\((\d+)\)$/;

/**
 * `12(2)` gives `12`. A label that is only `(2)` stays whole, so the base isn't empty.
 */
export const taskNoBase = (label: string): string => label.trim().replace(COPY, '') || label.trim();

/**
 * A label without an index counts as the first video, and `12(0)` is raised to 1 as well.
 */
export const taskNoRerollIndex = (label: string): number => Math.max(1, Number(COPY.exec(label.trim())?.[1] ?? 1));

export const displayTaskNo = (task: Numbered | null | undefined, fallback: string | number = ''): string =>
  taskNoLabel(task) || String(fallback);

export const isDuplicateGeneratedTask = (task: VideoTaskRecord): boolean =>
  taskNoRerollIndex(displayTaskNo(task)) > 1 || Boolean(task.rerollFrom);
