import './plain-page.css';
import { openPage } from '../kit/page/frame-client.ts';
import { enterProject, readAccount } from '../kit/projects/project-page.ts';
import { installProjects } from '../kit/projects/index.ts';

const query = new URLSearchParams(location.search);
const project = query.get('project');

/** The rail shows the project of the page on show; a closed page still belongs to one. */
async function showProject(id: string): Promise<void> {
  const owner = await readAccount();
  if (owner) await enterProject(owner, id);
}

if (document.body.hasAttribute('data-project-page')) installProjects();
if (project && document.body.hasAttribute('data-project-page')) {
  // Nothing on this page depends on it.
  showProject(project).catch(() => {});
}

// Pages whose work has moved lead on by themselves and keep the project.
const target = document.querySelector<HTMLAnchorElement>('#movedTo');
if (target) {
  if (project) target.search = new URLSearchParams({ project }).toString();
  openPage(target.pathname + target.search, { replace: true });
}
