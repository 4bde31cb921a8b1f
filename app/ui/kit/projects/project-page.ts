// For a page whose address names a project: finds out who is signed in, and selects the project.
import { Failure } from '../../../rules/failure.ts';
import type { LocalProject } from '../contracts/projects.ts';
import { request } from '../request.ts';

/** The signed-in account. Empty if nobody is signed in. */
export async function readAccount(): Promise<string> {
  const { user } = await request<{ user?: { username?: unknown } | null }>('/auth/me', { timeoutMs: 15_000 });
  return typeof user?.username === 'string' ? user.username : '';
}

/** Tells library, workspace and project context who works here, and makes the project the page's current one. */
export async function enterProject(owner: string, id: string): Promise<LocalProject> {
  const { rozudovuLibrary: library, DaveduProjects: projects } = window;
  if (!library || !projects) throw new Failure('项目暂时无法读取，请刷新页面后重试');
  library.setOwner(owner);
  await projects.ready();
  return projects.select(id);
}
