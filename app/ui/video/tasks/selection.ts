// Which cards of the task list are shown and chosen.
import { savedVideoUrl } from '../../../rules/task-presentation.ts';
import { historyStatus } from '../../../rules/task-status.ts';
import type { TaskVersions } from '../published.ts';
import { Store } from '../store.ts';
import { type Identified, taskSelectionKey } from './keys.ts';
import { currentProjectTasks, taskInCurrentProject } from './project-scope.ts';
import type { VideoTaskRecord } from './record.ts';

/** The grouping of versions, once it is loaded. Until then every task has a card of its own. */
export const taskVersions = (): Partial<TaskVersions> | undefined => window.DaveduTaskVersions;

export type TaskListFilter = 'all' | 'active' | 'succeeded' | 'failed';

class TaskSelection extends Store {
  /**
   * `readonly` only prevents reassignment. The set itself is edited in place, also by the code
   * that removes tasks.
   */
  readonly selectedTaskKeys: Set<string> = new Set();
  readonly taskListFilter: TaskListFilter = 'all';
}
export const taskSelection = new TaskSelection();

/**
 * Typed as plain strings so that `includes` accepts any input, while `satisfies` still checks the
 * names.
 */
const FILTERS: readonly string[] = ['all', 'active', 'succeeded', 'failed'] satisfies TaskListFilter[];

export function taskListFilterMatches(task: VideoTaskRecord): boolean {
  if (!taskInCurrentProject(task)) return false;
  if (taskSelection.taskListFilter === 'all') return true;
  // A saved video outweighs the status: such a task counts as succeeded even if its status says
  // failed.
  const status = savedVideoUrl(task) ? 'succeeded' : historyStatus(task.status);
  if (taskSelection.taskListFilter === 'succeeded') return status === 'succeeded';
  // A task awaiting reconciliation is listed under 'failed'. Whatever is neither ended nor
  // succeeded falls under 'active'.
  const ended = status === 'failed' || status === 'reconciliation_required';
  return taskSelection.taskListFilter === 'failed' ? ended : !ended && status !== 'succeeded';
}

export function selectableTasks(): VideoTaskRecord[] {
  const tasks = currentProjectTasks();
  // Versions are grouped before filtering, so the filter judges the tasks that the grouping
  // returns, not the versions it leaves out.
  return (taskVersions()?.displayTasks?.(tasks) ?? tasks).filter(taskListFilterMatches);
}

export function setTaskListFilter(filter: string): void {
  if (!FILTERS.includes(filter)) return;
  // A real change of filter empties the selection, so no hidden card stays chosen. Setting the
  // same filter again keeps it.
  if (filter !== taskSelection.taskListFilter)
    taskSelection.set({ taskListFilter: filter as TaskListFilter, selectedTaskKeys: new Set() });
}

/** Makes sure that the filter doesn't hide the card of a task that the user has just ordered. */
export function showNewTasks(): void {
  const { taskListFilter } = taskSelection;
  if (taskListFilter === 'succeeded' || taskListFilter === 'failed') taskSelection.set({ taskListFilter: 'all' });
}

export const isSelected = (task: Identified) => taskSelection.selectedTaskKeys.has(taskSelectionKey(task));

export function allTasksSelected(): boolean {
  const tasks = selectableTasks();
  // `every` is true for an empty list, so the length check keeps an empty list from counting as
  // fully selected.
  return tasks.length > 0 && tasks.every(isSelected);
}

export function toggleAllTasks(): void {
  const tasks = selectableTasks();
  if (!tasks.length) return;
  // With two of three cards chosen, the first call adds the third and the next call clears the
  // whole selection.
  if (tasks.every(isSelected)) taskSelection.selectedTaskKeys.clear();
  else for (const task of tasks) taskSelection.selectedTaskKeys.add(taskSelectionKey(task));
  // The set was edited in place, without `set`, so the change must be announced here.
  taskSelection.changed();
}
