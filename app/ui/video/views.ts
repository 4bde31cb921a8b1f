// Shows one of the page's views: the one that the address names, if the user may see it.
import { onPageEvent } from '../../rules/events.ts';
import { plainClick } from '../kit/page/links.ts';
import { poll } from '../kit/page/visible.ts';
import { request } from '../kit/request.ts';
import { apiAccessAllowed, authState, signedInName } from './account/state.ts';
import { renderAssetLibrary } from './assets/index.ts';
import { loadAssets } from './assets/store.ts';
import { currentView } from './current-view.ts';
import { element } from './elements.ts';
import { finishModal } from './modals.tsx';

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

const isView = (name: string): name is View => Object.hasOwn(VIEWS, name);

/** A view that draws itself. */
export interface ViewFeature {
  /** `entered` is false if the view was already showing. */
  show(entered: boolean): void;
  /** Called when something about the account has changed. `isAnother` is true if another account is signed in now. */
  syncAccount(isAnother: boolean): void;
}

let features: Partial<Record<View, ViewFeature>> = {};

/**
 * Returns the wanted view, or another one if it isn't available: the API view needs access, and a view that works in a project
 * needs a suitable open project.
 */
function allowed(wanted: string): View {
  const view = isView(wanted) ? wanted : 'home';
  if (view === 'api' && !apiAccessAllowed()) return 'services';
  const projects = window.DaveduProjects;
  if (!projects?.enabled) return view === 'projects' ? 'generate' : view;
  if (view !== 'home' && view !== 'generate' && view !== 'assets') return view;
  const named = view === 'assets' || new URLSearchParams(location.search).has('project');
  const current = projects.current();
  return named && current && !projects.isCanvas(current) ? view : 'projects';
}

interface ShowOptions {
  updateHash?: boolean;
  focus?: boolean;
}

export function showView(wanted: string, { updateHash = false, focus = false }: ShowOptions = {}): void {
  const view = allowed(wanted);
  for (const [name, [id]] of Object.entries(VIEWS)) {
    const section = document.getElementById(id);
    if (section) section.hidden = name !== view;
  }
  const changed = document.body.dataset.studioView !== view;
  // In this dialog the user pays to send a task again. It must not stay open over a view that doesn't show the task list.
  if (changed) finishModal('editPromptModal');
  document.body.dataset.studioView = view;
  for (const control of document.querySelectorAll<HTMLElement>('[data-studio-view]')) {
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
  if (updateHash && location.hash !== `#${view}`) history.pushState(history.state, '', `#${view}`);
  if (view === 'assets' && authState.authenticated && (changed || updateHash)) void loadAssets();
  features[view]?.show(changed);
  if (focus) {
    title?.focus({ preventScroll: true });
    window.scrollTo({ top: 0, behavior: 'instant' });
  }
}

/** Opens the composer in the current project, or lets the user choose a project first. */
function openComposer(): void {
  const projects = window.DaveduProjects;
  const project = projects?.current();
  if (!projects?.enabled) {
    showView('generate', { updateHash: true, focus: true });
  } else if (project && document.body.dataset.studioView !== 'projects') {
    const route = `/?project=${encodeURIComponent(project.id)}#generate`;
    if (window.RozudovuWorkspace?.navigate(route)) return;
    history.pushState(history.state, '', route);
    showView('generate', { focus: true });
  } else projects.open('generate');
}

const showNamed = (): void => showView(location.hash.slice(1));

/** A model that was chosen in the gallery still needs a project to work in. */
export function openComposerWithModel(): void {
  if (window.DaveduProjects?.enabled) window.DaveduProjects.open('generate');
  else showView('generate', { updateHash: true, focus: true });
}

// ---- The account

const ACCESS_MS = 30_000;
const ACCESS_LIMIT_MS = 10_000;
let lastAccount = '';

function syncAccount(): void {
  const mayUseApi = apiAccessAllowed();
  for (const entry of document.querySelectorAll<HTMLElement>('[data-api-access-entry]')) entry.hidden = !mayUseApi;
  const isAnother = signedInName() !== lastAccount;
  lastAccount = signedInName();
  for (const feature of Object.values(features)) feature.syncAccount(isAnother);
  if (!mayUseApi && currentView() === 'api') showView('services', { updateHash: true });
  else if (mayUseApi && location.hash === '#api' && currentView() !== 'api') showView('api');
}

/** Operators grant and withdraw access while the page is open. If the request fails, the last known access stays. */
async function refreshApiAccess(): Promise<void> {
  const asked = signedInName();
  const { enabled } = await request('/api/user/api-access', { timeoutMs: ACCESS_LIMIT_MS });
  if (typeof enabled !== 'boolean' || !authState.user || signedInName() !== asked) return;
  authState.user.apiAccessEnabled = enabled;
  syncAccount();
}

function followAccount(): void {
  let due = false;
  // One change of the account sends several events, some of them before the page is up to date. Wait until the code that sends
  // them has finished.
  onPageEvent(window, 'rozudovu:account-updated', () => {
    if (due) return;
    due = true;
    queueMicrotask(() => {
      due = false;
      syncAccount();
    });
  });
  poll(refreshApiAccess, { everyMs: ACCESS_MS, when: () => signedInName() !== '', on: ['focus'] });
  syncAccount();
}

export function installViews(drawn: typeof features): void {
  features = drawn;
  followAccount();
  for (const name of ['hashchange', 'popstate', 'davedu:project-change']) window.addEventListener(name, showNamed);
  document.addEventListener('click', event => {
    const target = event.target instanceof Element ? event.target : null;
    const link = plainClick(event);
    const view = link?.dataset.studioView;
    if (view) {
      event.preventDefault();
      if (view === 'generate') openComposer();
      else showView(view, { updateHash: true, focus: true });
    }
    const control = target?.closest<HTMLElement>('[data-studio-control]')?.dataset.studioControl;
    if (control) document.getElementById(control)?.click();
  });
  showNamed();
}
