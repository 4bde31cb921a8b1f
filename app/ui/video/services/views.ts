// Which of the page's views is on show. The address names it; what the user may see decides.
import { plainClick } from '../../kit/page/links.ts';
import { loadAssets, renderAssetLibrary } from '../drawing.ts';
import { element } from '../elements.ts';
import { authState } from '../state.ts';

/**
 * Each key serves as the hash in the address and as the value of `data-studio-view`. It leads to
 * the id of the section and its title.
 */
const VIEWS = {
  projects: ['studioProjectsView', '我的项目'],
  home: ['studioHomeView', '项目工作台'],
  services: ['studioServicesView', '账户与服务'],
  generate: ['studioGenerateView', '视频生成'],
  models: ['studioModelsView', '模型/价格'],
  api: ['studioApiView', 'API 管理'],
  assets: ['studioAssetsView', '资产库'],
} as const;
type View = keyof typeof VIEWS;

/**
 * `hasOwn` keeps inherited names such as `toString` in the hash from passing as views.
 */
const isView = (name: string): name is View => Object.hasOwn(VIEWS, name);
const apiAllowed = (): boolean =>
  authState.authenticated && (authState.user?.role === 'admin' || authState.user?.apiAccessEnabled === true);

/** Without a fitting project, a view that works in one gives way to the choice of projects. */
function allowed(wanted: string): View {
  const view = isView(wanted) ? wanted : 'home';
  if (view === 'api' && !apiAllowed()) return 'services';
  const projects = window.DaveduProjects;
  // With projects turned off there is nothing to choose from, so the composer takes the place of
  // that view.
  if (!projects?.enabled) return view === 'projects' ? 'generate' : view;
  if (view !== 'home' && view !== 'generate' && view !== 'assets') return view;
  // Home and generate need the project in the address, while assets make do with the current one.
  // So `/?project=p1#generate` can show the composer, but `/#generate` leads to the projects.
  const named = view === 'assets' || new URLSearchParams(location.search).has('project');
  const current = projects.current();
  return named && current && !projects.isCanvas(current) ? view : 'projects';
}

export interface ShowOptions {
  updateHash?: boolean;
  focus?: boolean;
}

export function showView(wanted: string, { updateHash = false, focus = false }: ShowOptions = {}): void {
  // May differ from the view that was asked for, so everything below goes by `view`, the new hash
  // included.
  const view = allowed(wanted);
  for (const [name, [id]] of Object.entries(VIEWS)) {
    const section = document.getElementById(id);
    if (section) section.hidden = name !== view;
  }
  // Must be read before the next line overwrites the attribute, or no view would ever count as
  // changed.
  const changed = document.body.dataset.studioView !== view;
  document.body.dataset.studioView = view;
  for (const control of document.querySelectorAll<HTMLElement>('[data-studio-view]')) {
    // The body carries the same attribute as a record of the current view, so the selector finds
    // it too.
    if (control === document.body) continue;
    const here = control.dataset.studioView === view;
    control.classList.toggle('active', here);
    if (here) control.ariaCurrent = 'page';
    else control.removeAttribute('aria-current');
  }
  renderAssetLibrary();
  const title = element('studioPageTitle');
  const words = view === 'projects' && window.DaveduProjects?.destination() !== 'home' ? '项目管理' : VIEWS[view][1];
  if (title) title.textContent = words;
  document.title = `${words} - Rezove DA`;
  // `pushState` sends neither `hashchange` nor `popstate`, so this doesn't lead back into
  // `showNamed`.
  if (updateHash && location.hash !== `#${view}`) history.pushState(history.state, '', `#${view}`);
  // Loads on entering the view or on an explicit choice, not when an event merely shows the same
  // view again.
  if (view === 'assets' && authState.authenticated && (changed || updateHash)) void loadAssets();
  if (focus) {
    title?.focus({ preventScroll: true });
    window.scrollTo({ top: 0, behavior: 'instant' });
  }
}

/** The composer works in the project of the address; without one, the user chooses it first. */
function openComposer(): void {
  const projects = window.DaveduProjects;
  const project = projects?.current();
  if (!projects?.enabled) {
    showView('generate', { updateHash: true, focus: true });
  } else if (project && document.body.dataset.studioView !== 'projects') {
    const route = `/?project=${encodeURIComponent(project.id)}#generate`;
    if (window.RozudovuWorkspace?.navigate(route)) return;
    // The address must change before `showView` runs, because `allowed` looks for the project
    // there. The route already ends in the hash, so `updateHash` isn't needed.
    history.pushState(history.state, '', route);
    showView('generate', { focus: true });
  } else projects.open('generate');
}

const showNamed = (): void => showView(location.hash.slice(1));

export function installViews(): void {
  for (const name of ['hashchange', 'popstate', 'davedu:project-change']) window.addEventListener(name, showNamed);
  // One listener on the document also serves controls that are drawn later.
  document.addEventListener('click', event => {
    const target = event.target instanceof Element ? event.target : null;
    const link = plainClick(event);
    const view = link?.dataset.studioView;
    if (view) {
      event.preventDefault();
      if (view === 'generate') openComposer();
      else showView(view, { updateHash: true, focus: true });
    }
    // Passes the click on to the element whose id is named. This runs after a change of view too,
    // so one link can open a view and press something in it.
    const control = target?.closest<HTMLElement>('[data-studio-control]')?.dataset.studioControl;
    if (control) document.getElementById(control)?.click();
  });
  showNamed();
}
