// For a page whose address names a project: finds out who is signed in, and selects the project.
import { Failure } from '../../../rules/failure.ts';
import type { LocalProject } from '../contracts/projects.ts';
import { request } from '../request.ts';

interface SignedInUser {
  username: string;
  loginName?: string;
}

/** Returns null if nobody is signed in. Throws if the cloud couldn't be asked: the user may be signed in all the same. */
export async function readUser(): Promise<SignedInUser | null> {
  type Reply = { user?: Partial<SignedInUser> | null };
  const asked = request<Reply>('/auth/me', { timeoutMs: 15_000, retryReads: true });
  const { user }: Reply = await asked.catch(error => {
    if (error.status === 401 || error.status === 403) return {};
    // Without a connection, the desktop program has answered, and says why.
    throw error.code === 'desktop_network_error' ? error : new Failure('云端暂时没有响应，请稍后重试', { cause: error });
  });
  return user?.username ? { ...user, username: user.username } : null;
}

/** The signed-in account. Empty if nobody is signed in. */
export const readAccount = async (): Promise<string> => (await readUser())?.username ?? '';

/** Tells library, workspace and project context who works here, and makes the project the page's current one. */
export async function enterProject(owner: string, id: string): Promise<LocalProject> {
  const { rozudovuLibrary: library, DaveduProjects: projects } = window;
  if (!library || !projects) throw new Failure('项目暂时无法读取，请刷新页面后重试');
  library.setOwner(owner);
  await projects.ready();
  return projects.select(id);
}
