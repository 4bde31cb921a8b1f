// Which tasks belong to the open project.
import { Failure } from '../../../rules/failure.ts';
import { taskList } from './list.ts';
import type { VideoTaskRecord } from './record.ts';

export type OwnedByProject = { projectId?: unknown; project_id?: unknown };

export const projectWorkspaceEnabled = (): boolean => window.DaveduProjects?.enabled === true;
export const currentGenerationProjectId = (): string =>
  projectWorkspaceEnabled() ? String(window.DaveduProjects?.id() ?? '') : '';
export const taskProjectId = (task: OwnedByProject | null | undefined): string =>
  String(task?.projectId || task?.project_id || '');

export function taskInCurrentProject(task: OwnedByProject | null | undefined): boolean {
  if (!projectWorkspaceEnabled()) return true;
  const current = currentGenerationProjectId();
  return Boolean(current) && taskProjectId(task) === current;
}

export const currentProjectTasks = (): VideoTaskRecord[] => taskList.tasks.filter(taskInCurrentProject);

/** The project that a generation or an upload belongs to; refuses when projects are on and another or none is open. */
export function requireGenerationProject(projectId?: string): string {
  if (!projectWorkspaceEnabled())
    return (
      projectId || String(window.rozudovuLibrary?.currentProject() ?? new URLSearchParams(location.search).get('project') ?? '')
    );
  const current = String(window.DaveduProjects?.requireCurrent().id ?? '');
  if (projectId && projectId !== current) throw new Failure('请打开该任务所属项目后操作；项目已删除时不能重新生成');
  return current;
}
