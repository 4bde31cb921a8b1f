// Which tasks belong to the open project.
import { currentGenerationProjectId, projectWorkspaceEnabled } from '../project.ts';
import type { VideoTaskRecord } from './record.ts';
import { taskList } from './state.ts';

type OwnedByProject = { projectId?: unknown; project_id?: unknown };

/**
 * The first non-empty id wins, `projectId` before `project_id`; a missing task or id gives an
 * empty string.
 */
export const taskProjectId = (task: OwnedByProject | null | undefined): string =>
  String(task?.projectId || task?.project_id || '');

export function taskInCurrentProject(task: OwnedByProject | null | undefined): boolean {
  if (!projectWorkspaceEnabled()) return true;
  const current = currentGenerationProjectId();
  // Without the `Boolean` check, a task without a project would match an empty current id, because
  // both sides would be empty strings.
  return Boolean(current) && taskProjectId(task) === current;
}

export const currentProjectTasks = (): VideoTaskRecord[] => taskList.tasks.filter(taskInCurrentProject);
