// The project that is open, and the project that a generation or an upload belongs to.
import { Failure } from '../../rules/failure.ts';

export const projectWorkspaceEnabled = (): boolean => window.DaveduProjects?.enabled === true;
export const currentGenerationProjectId = (): string =>
  projectWorkspaceEnabled() ? String(window.DaveduProjects?.id() ?? '') : '';

/**
 * Returns the project of a generation or an upload. If projects are on, throws when another project, or none, is open. If they
 * are off, returns `projectId` or else the project that is selected in the library or named in the address.
 */
export function requireGenerationProject(projectId?: string): string {
  if (!projectWorkspaceEnabled())
    return (
      projectId || String(window.rozudovuLibrary?.currentProject() ?? new URLSearchParams(location.search).get('project') ?? '')
    );
  const current = String(window.DaveduProjects?.requireCurrent().id ?? '');
  if (projectId && projectId !== current) throw new Failure('请打开该任务所属项目后操作；项目已删除时不能重新生成');
  return current;
}
