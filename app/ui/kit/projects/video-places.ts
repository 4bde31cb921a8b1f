// Updates what the video page shows about its project: the home view, the link back from the assets, and the button for the
// saved works.
import { readGlobal } from '../../../rules/globals.ts';
import { isProjectPage } from '../../../rules/routes.ts';
import type { DaveduLocalResults } from '../contracts/projects.ts';
import type { ProjectContext } from './context.ts';

const works = () => readGlobal<DaveduLocalResults>(window.top, 'DaveduLocalResults');

/** Adds the button "作品中心" to the toolbar of the task list. */
function addWorksEntry(context: ProjectContext): HTMLElement {
  const entry = document.createElement('button');
  Object.assign(entry, { id: 'projectWorksEntry', type: 'button', className: 'btn quiet s', hidden: true });
  entry.textContent = '作品中心';
  entry.title = '查看本项目已保存的图片和视频';
  entry.setAttribute('aria-haspopup', 'dialog');
  entry.addEventListener('click', () => {
    let projectId: string;
    try {
      projectId = context.requireCurrent().id;
    } catch {
      return;
    }
    void works()?.open(entry, { projectId, mediaType: 'video' });
  });
  document.getElementById('selectAllTasksBtn')?.before(entry);
  return entry;
}

/** Returns a function that sets the link back from the assets. Users who came from the script workbench return to it. */
function createWayBack(): (projectId: string) => void {
  let usual: { view: string | undefined; label: string } | null = null;
  return projectId => {
    const link = document.getElementById('studioAssetsReturn');
    if (!(link instanceof HTMLAnchorElement)) return;
    const text = link.querySelector('span') ?? link;
    const toStudio = new URLSearchParams(location.search).get('from') === 'studio';
    const id = encodeURIComponent(projectId);
    link.href = !id ? '/#projects' : toStudio ? `/novel-script.html?project=${id}` : `/?project=${id}#home`;
    if (toStudio && !usual) {
      usual = { view: link.dataset['studioView'], label: text.textContent ?? '' };
      delete link.dataset['studioView'];
      text.textContent = '返回剧本工作台';
    } else if (!toStudio && usual) {
      if (usual.view !== undefined) link.dataset['studioView'] = usual.view;
      text.textContent = usual.label;
      usual = null;
    }
  };
}

/** Adds the button for the saved works. Returns a function that updates the page for the current project. */
export function installVideoPlaces(context: ProjectContext, home: HTMLElement): () => void {
  const entry = addWorksEntry(context);
  const heading = home.querySelector('header h2');
  const about = home.querySelector('header p');
  if (heading) heading.id = 'projectHomeName';
  if (about) about.textContent = '当前项目 · 创作工作台';
  const drawWayBack = createWayBack();

  return () => {
    const { current } = context;
    entry.hidden = !works()?.open;
    if (heading) heading.textContent = current?.name ?? '请选择项目';
    drawWayBack(current?.id ?? '');
    if (!current) return;
    for (const link of home.querySelectorAll<HTMLAnchorElement>('a[href]')) {
      const url = new URL(link.href);
      if (url.origin !== location.origin || !isProjectPage(url.pathname)) continue;
      url.searchParams.set('project', current.id);
      link.href = url.pathname + url.search + url.hash;
    }
  };
}
