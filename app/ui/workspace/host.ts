/**
 * The workspace host: the window's one top-level page. It keeps a frame for every page that the user has opened, even while
 * another page is shown. It owns the window's address and history, and ends the account's session in all pages together.
 * The pages' side is kit/page/frame-client.ts.
 */
import { TITLE_ENDINGS } from '../../rules/brand.ts';
import { inClass } from '../../rules/cloud-paths.ts';
import { pageEvent } from '../../rules/events.ts';
import { publish } from '../kit/publish.ts';
import { isProjectId, isProjectPage, parseRoute, retiredRoute, routeKey, routes, VIDEO_PATHS } from '../../rules/routes.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import type { WorkflowVideoService } from '../kit/contracts/video.ts';
import { desktop } from '../kit/desktop.ts';
import { type HostMessage, workspaceMessage, type PageMessage, post } from '../kit/page/frame-client.ts';
import { stored } from '../kit/stored.ts';
import { createView, enter, LOAD_LIMIT_MS, setShown, type WorkspaceView, windowOf } from './frames.ts';
import { followOrderedImages } from './ordered-images.ts';
import { createStudioTasks } from './studio-tasks.ts';
import { openVideoPreview } from './video-preview.tsx';

interface HostElements {
  views: HTMLElement;
  loading: HTMLElement;
  error: HTMLElement;
  retry: HTMLButtonElement;
  back: HTMLButtonElement;
}

interface NavigateOptions {
  /** Replaces the current entry of the window's history. */
  replace?: boolean;
  /** If true, `/auto-edit` without a step doesn't return to the step that the user left. */
  restore?: boolean;
  /** Makes the frame without showing it. */
  preload?: boolean;
}

const VIDEO_SERVICE_LIMIT_MS = 45_000;
const isVideoPath = (path: string): boolean => (VIDEO_PATHS as readonly string[]).includes(path);
const isEditingBase = (url: string): boolean => /^\/auto-edit(?:\.html)?\/?(?:\?[^#]*)?$/.test(url);
const here = (): string => location.pathname + location.search + location.hash;

export function startHost(elements: HostElements): void {
  const root = `${location.origin}/`;
  const views = new Map<string, WorkspaceView>();
  let active: WorkspaceView | null = null;
  let previous: WorkspaceView | null = null;
  let owner = '';
  let ended = false;

  const recorded = (view: WorkspaceView): boolean => views.get(view.identity) === view;
  const tell = (view: WorkspaceView, message: HostMessage): void => {
    const target = view.frame.contentWindow;
    if (target) post(target, message);
  };

  /** Some addresses need a project. This adds the account's current project, or returns the address of the project list. */
  function complete(address: string): string {
    const url = new URL(address, root);
    if (url.origin !== location.origin) return address;
    const path = url.pathname;
    if (isVideoPath(path) && url.hash === '#generate' && !url.searchParams.has('project')) return '/?next=generate#projects';
    if (!owner) return address;
    // Automatic editing works without a project too.
    const ofProject =
      (isProjectPage(path) && routeKey(path) !== 'editing' && url.searchParams.get('legacy') !== '1') ||
      (isVideoPath(path) && (url.hash === '#generate' || url.hash === '#assets'));
    if (!ofProject) return address;
    const project = url.searchParams.get('project') || stored(storedKeys.project(owner)).get();
    if (!project) return '/#projects';
    url.searchParams.set('project', project);
    return url.href;
  }

  function navigate(address: string, { replace = false, restore = false, preload = false }: NavigateOptions = {}): boolean {
    if (!URL.canParse(address, root)) return false;
    if (!preload && active && parseRoute(address, root)?.key === 'rewards')
      return window.DaveduRewardsModal?.open(address) ?? false;
    const wanted = preload ? address : complete(address);
    const route = parseRoute(retiredRoute(wanted, root) ?? wanted, root);
    if (!route) return false;

    let view = views.get(route.identity);
    // `/auto-edit` without a step returns to the step that the user left. A project in the new address replaces the earlier one.
    if (view?.key === 'editing' && !restore && isEditingBase(route.url)) {
      const { search } = new URL(route.url, root);
      route.url = search ? new URL(view.url, root).pathname + search : view.url;
    }
    if (!view) {
      view = open(route);
    } else if (view.url !== route.url) {
      view.url = route.url;
      if (view.ready) tell(view, { type: 'route', url: view.url });
    }
    if (!preload) {
      setAddress(view.url, replace);
      show(view);
    }
    return true;
  }

  function open({ key, identity, url }: { key: WorkspaceView['key']; identity: string; url: string }): WorkspaceView {
    const view = createView(key, identity, url);
    views.set(identity, view);
    elements.views.append(view.frame);
    view.timer = window.setTimeout(() => {
      if (view.ready || !recorded(view)) return;
      view.failed = true;
      if (view === active) showState(view);
    }, LOAD_LIMIT_MS);
    return view;
  }

  function showState(view: WorkspaceView): void {
    elements.loading.hidden = view.ready || view.failed;
    elements.error.hidden = !view.failed;
  }

  function show(view: WorkspaceView): void {
    const entering = view !== active || view.presentedUrl !== view.url;
    if (active && active !== view) previous = active;
    active = view;
    for (const each of views.values()) {
      const shown = each === view;
      setShown(each.frame, shown);
      if (!shown) {
        each.entryAnimation?.cancel();
        each.presentedUrl = '';
      }
      if (each.ready) tell(each, { type: 'active', active: shown });
    }
    document.title = view.title || routes[view.key].label + TITLE_ENDINGS.host;
    showState(view);
    if (!view.ready) return;
    if (entering) enter(view);
    view.frame.focus({ preventScroll: true });
  }

  function setAddress(url: string, replace: boolean): void {
    if (replace) history.replaceState({ workspace: true }, '', url);
    else if (here() !== url) history.pushState({ workspace: true }, '', url);
    window.dispatchEvent(pageEvent('workspace:navigation'));
  }

  /** Removes a page from the workspace, which ends everything that the page was doing. */
  function drop(view: WorkspaceView): void {
    clearTimeout(view.timer);
    view.frame.remove();
    views.delete(view.identity);
    if (active === view) active = null;
    if (previous === view) previous = null;
  }

  function endSession(view: WorkspaceView): void {
    try {
      view.frame.contentWindow?.dispatchEvent(pageEvent('workspace:session-end'));
    } catch {
      // A frame that shows an error page of the browser has no account to forget.
    }
  }

  function resetSession(): void {
    if (ended) return;
    ended = true;
    studio.end();
    window.DaveduRewardsModal?.close();
    // Set this first: pages then no longer ask to stay open. Such a question could stop the reload, and the next account would
    // see this account's data.
    window.workspaceSessionEnded = true;
    for (const view of views.values()) endSession(view);
    window.dispatchEvent(pageEvent('workspace:session-end'));
    location.replace('/');
  }

  function removeProject(sender: WorkspaceView, project: unknown): void {
    if (sender !== active || sender.key !== 'video' || typeof project !== 'string' || !isProjectId(project)) return;
    for (const key of ['workflow', 'script', 'chat', 'canvas', 'novelScript']) {
      const view = views.get(`${key}:${project}`);
      if (!view) continue;
      endSession(view);
      drop(view);
    }
  }

  const studio = createStudioTasks({
    owner: () => owner,
    recorded,
    shown: view => view === active,
    open: view => navigate(view.url),
    tell,
  });

  function take(view: WorkspaceView, message: PageMessage): void {
    switch (message.type) {
      case 'ready':
        view.ready = true;
        view.failed = false;
        clearTimeout(view.timer);
        // While the page was loading, the user may have gone to another address of the same page.
        if (parseRoute(String(message.url), root)?.url !== view.url) tell(view, { type: 'route', url: view.url });
        tell(view, { type: 'active', active: view === active });
        if (view === active) show(view);
        return;
      case 'title':
        view.title = String(message.title || '') || routes[view.key].label;
        if (view === active) document.title = view.title;
        return;
      case 'route': {
        const route = parseRoute(String(message.url), root);
        if (route?.identity !== view.identity) return;
        view.url = route.url;
        if (view === active) setAddress(view.url, message.replace === true);
        return;
      }
      case 'navigate':
        if (view === active) navigate(String(message.url));
        return;
      case 'open-video':
        openPreview(String(message.url));
        return;
      case 'owner':
        if (typeof message.owner !== 'string' || !message.owner) return;
        if (!owner) owner = message.owner;
        else if (owner !== message.owner) resetSession();
        return;
      case 'session-reset':
        resetSession();
        return;
      case 'project-deleted':
        removeProject(view, message.projectId);
        return;
      case 'studio-task-complete':
        void studio.complete(view, message);
    }
  }

  /** Shows a task's video over the workspace. Returns false for every other address. */
  function openPreview(address: string): boolean {
    if (!URL.canParse(address, root)) return false;
    const url = new URL(address, root);
    if (url.origin !== location.origin || !inClass(new Request(url), 'hostPreview')) return false;
    openVideoPreview(url.href);
    return true;
  }

  async function videoService(): Promise<WorkflowVideoService> {
    if (!views.has('video')) navigate('/', { preload: true });
    const until = performance.now() + VIDEO_SERVICE_LIMIT_MS;
    for (;;) {
      const frame = views.get('video')?.frame;
      const service = frame && windowOf(frame)?.WorkflowVideoService;
      if (service) return service;
      if (performance.now() >= until) throw new Error('视频服务未能加载，请刷新预览后重试');
      await new Promise(resolve => setTimeout(resolve, 100));
    }
  }

  window.addEventListener('message', event => {
    if (ended) return;
    const message = workspaceMessage<PageMessage>(event);
    const sender = message && [...views.values()].find(view => view.frame.contentWindow === event.source);
    if (sender) take(sender, message);
  });
  window.addEventListener('popstate', () => navigate(here(), { replace: true, restore: true }));
  elements.retry.addEventListener('click', () => {
    if (!active?.failed) return;
    const { url } = active;
    drop(active);
    navigate(url, { replace: true, restore: true });
  });
  elements.back.addEventListener('click', () => {
    if (!previous || !navigate(previous.url, { restore: true })) navigate('/');
  });
  publish('RozudovuWorkspaceHost', Object.freeze({ navigate: (address: string) => navigate(address), videoService }));

  followOrderedImages(() => (ended ? '' : owner));
  navigate(startAddress(), { replace: true, restore: true });
}

/** The page that the window opens with. */
function startAddress(): string {
  const canvas = parseRoute(new URLSearchParams(location.search).get('canvasRoute') ?? '', location.origin);
  const url = (canvas?.key === 'canvas' ? canvas : parseRoute(here(), location.origin))?.url ?? '/';
  const { pathname, searchParams, hash } = new URL(url, location.origin);
  const home = isVideoPath(pathname) && !searchParams.has('project') && (hash === '' || hash === '#home');
  return desktop.release() && home ? '/#projects' : url;
}
