// Finds, filters and selects rows of the account's video history.
import { taskInCurrentProject } from '../tasks/project-scope.ts';
import type { TaskListFilter } from '../tasks/selection.ts';
import { type HistoryTask, userVideoHistoryState as history } from './state.ts';

/**
 * Compares as text, so the number 12 finds the row '12'. An unknown id gives null.
 */
export const historyTaskById = (id: unknown): HistoryTask | null => history.tasks.find(row => row.taskId === String(id)) ?? null;

/**
 * The key type leaves out only 'all', so a new filter won't compile until its statuses are listed
 * here.
 */
const FILTERED: Record<Exclude<TaskListFilter, 'all'>, readonly HistoryTask['status'][]> = {
  active: ['queued', 'processing'],
  succeeded: ['succeeded'],
  failed: ['failed', 'reconciliation_required'],
};

export const statusFits = (status: HistoryTask['status'], filter: TaskListFilter): boolean =>
  filter === 'all' || FILTERED[filter].includes(status);

export const historyFilterMatches = (row: HistoryTask): boolean =>
  taskInCurrentProject(row) && statusFits(row.status, history.filter);

/**
 * Leaves the selection alone: rows that the new filter hides stay selected.
 */
export function setHistoryFilter(filter: TaskListFilter): void {
  history.set({ filter });
}

export function chooseHistoryRows(rows: readonly HistoryTask[], chosen: boolean): void {
  // The selection is frozen while a deletion runs.
  if (history.deleting) return;
  for (const { taskId } of rows) {
    if (chosen) history.selectedTaskIds.add(taskId);
    else history.selectedTaskIds.delete(taskId);
  }
  // The set was edited in place, so listeners must be told explicitly. Once after the loop is
  // enough, even for "全选".
  history.changed();
}
