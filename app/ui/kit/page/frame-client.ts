/**
 * The page's side of the workspace; the other side is workspace/host.ts. Each feature page has its own frame, which stays loaded
 * while another page is shown. So a page must not leave its document or add entries to the window's history. It reports its own
 * address and asks the host to open other pages, and only the host decides what is shown.
 */
import type { AssetKind } from '../../../rules/asset-kinds.ts';
import { pageEvent } from '../../../rules/events.ts';
import { publish } from '../publish.ts';
import { parseRoute, type WorkspaceRoute } from '../../../rules/routes.ts';
import { WORKSPACE_CHANNEL } from '../../../rules/stored-keys.ts';
import type { RozudovuWorkspace } from '../contracts/workspace.ts';
import { plainClick } from './links.ts';

/** A step of the novel-to-script page that finished in the background. */
export interface StudioCompletion {
  id: string;
  kind: 'assets' | 'shots' | 'describe' | 'episodes' | 'adaptation';
  assetKind?: AssetKind;
  detail: string;
  forceNotice?: boolean;
  owner: string;
  projectId: string;
}

/** What a page tells the host. */
export type PageMessage =
  | { type: 'ready'; url: string }
  | { type: 'title'; title: string }
  | { type: 'route'; url: string; replace: boolean }
  | { type: 'navigate'; url: string }
  | { type: 'open-video'; url: string }
  | { type: 'owner'; owner: string }
  | { type: 'session-reset' }
  | { type: 'project-deleted'; projectId: string }
  | ({ type: 'studio-task-complete' } & StudioCompletion);

/** What the host tells a page. */
export type HostMessage =
  | { type: 'route'; url: string }
  | { type: 'active'; active: boolean }
  | { type: 'studio-task-current' | 'studio-task-dismiss' | 'studio-task-open'; id: string };

/** Posts to a document of the same origin only. */
export const post = (target: Window, message: PageMessage | HostMessage): void =>
  target.postMessage({ channel: WORKSPACE_CHANNEL, ...message }, location.origin);

/** A message of the workspace, or null for any other message between windows. */
export function workspaceMessage<M extends PageMessage | HostMessage>(event: MessageEvent): M | null {
  const message: unknown = event.data;
  if (event.origin !== location.origin || typeof message !== 'object' || message === null) return null;
  return 'channel' in message && message.channel === WORKSPACE_CHANNEL ? (message as unknown as M) : null;
}

/** The workspace around this page, or undefined when the page isn't in one. */
export const workspace = (): RozudovuWorkspace | undefined => window.RozudovuWorkspace;

/** Whether this page is the one that is shown. Pollers and players pause while it isn't. */
export const isActive = (): boolean => workspace()?.isActive() ?? true;

/** Opens another page: in the workspace if there is one and it accepts the address, otherwise in this window. */
export function openPage(address: string, { replace = false } = {}): void {
  const shell = workspace() ?? window.RozudovuWorkspaceHost;
  if (shell?.navigate(address)) return;
  if (replace) location.replace(address);
  else location.assign(address);
}

/** The body of the window around this page, when that window can be read at all. */
function parentBody(): HTMLElement | null {
  try {
    return window.parent === window ? null : window.parent.document.body;
  } catch {
    return null;
  }
}

/**
 * Once the session is over, stops pages from asking the user before they close ("unsaved changes"). Such a question could prevent
 * the host's reload, and the old account's data would stay on the screen while the next account signs in.
 */
export function allowClosingAfterSession(): void {
  const ended = (): boolean => {
    try {
      return window.top?.workspaceSessionEnded === true;
    } catch {
      return false;
    }
  };
  window.addEventListener('beforeunload', event => ended() && event.stopImmediatePropagation(), { capture: true });
}

/** Connects the page to the workspace around it. Does nothing in the host itself and in a page outside the workspace. */
export function installFrameClient(): void {
  if (!parentBody()?.hasAttribute('data-workspace-host')) return;
  if (/^\/rewards(?:\.html)?\/?$/.test(location.pathname) && new URLSearchParams(location.search).get('modal') === '1') return;

  // Hide the page's own theme switch: the host has one for all pages.
  const style = document.createElement('style');
  style.textContent = '#themeToggleBtn { display: none !important; }';
  document.head.append(style);

  const initial = parseRoute(location.href, location.href);
  if (initial) joinWorkspace(initial);
}

function joinWorkspace(initial: WorkspaceRoute): void {
  const { parent } = window;
  const tell = (message: PageMessage): void => post(parent, message);
  const report = (replace: boolean): void => tell({ type: 'route', url: location.href, replace });
  const replaceEntry = history.replaceState.bind(history);
  let active = true;
  let routing = false;

  /**
   * Moves the page to another of its own addresses, and sends its router the same events as a step in the history. Returns the
   * address that was set, even if the page has changed it since, or undefined for an address of another page.
   */
  const setRoute = (address: string): string | undefined => {
    const route = parseRoute(address, location.href);
    if (route?.identity !== initial.identity) return undefined;
    const before = location.href;
    const hash = location.hash;
    const { state } = history;
    let set = '';
    routing = true;
    try {
      replaceEntry(state, '', route.url);
      set = location.href;
      window.dispatchEvent(new PopStateEvent('popstate', { state }));
      if (location.hash !== hash)
        window.dispatchEvent(new HashChangeEvent('hashchange', { oldURL: before, newURL: location.href }));
    } finally {
      routing = false;
    }
    return set;
  };

  const write = (replace: boolean) => (state: unknown, unused: string, url?: string | URL | null) => {
    replaceEntry(state, unused, url);
    if (!routing) report(replace);
  };
  history.pushState = write(false);
  history.replaceState = write(true);

  // Setting the fragment would add a second entry to the window's history, and the user would go back twice for each step. So the
  // current entry is replaced instead. That happens right here, because the page's code may read the fragment next.
  window.navigation?.addEventListener('navigate', event => {
    const { navigationType: kind } = event;
    if (!event.hashChange || !event.cancelable || event.downloadRequest !== null || (kind !== 'push' && kind !== 'replace'))
      return;
    event.preventDefault();
    if (setRoute(event.destination.url)) report(kind === 'replace');
  });
  window.addEventListener('hashchange', () => {
    if (!routing) report(false);
  });

  document.addEventListener(
    'click',
    event => {
      const link = plainClick(event);
      const route = link && parseRoute(link.href, location.href);
      if (!link || !route) return;
      const elsewhere = route.identity !== initial.identity;
      // These links belong to the page's own router.
      if (!elsewhere && link.matches('[data-edit-route], [data-page], [data-studio-view]')) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (elsewhere) return tell({ type: 'navigate', url: route.url });
      setRoute(route.url);
      report(false);
      const target = location.hash && document.getElementById(decoded(location.hash.slice(1)));
      if (target) target.scrollIntoView();
    },
    { capture: true },
  );

  window.addEventListener('message', event => {
    const message = event.source === parent ? workspaceMessage<HostMessage>(event) : null;
    if (message?.type === 'route') {
      const ordered = setRoute(String(message.url));
      if (ordered && location.href !== ordered) report(true);
    }
    if (message?.type === 'active') {
      active = message.active === true;
      window.dispatchEvent(pageEvent('workspace:visibility', { active }));
    }
  });

  const client: RozudovuWorkspace = {
    isActive: () => active,
    setOwner: owner => tell({ type: 'owner', owner: String(owner || '') }),
    resetSession: () => tell({ type: 'session-reset' }),
    removeProject: projectId => tell({ type: 'project-deleted', projectId }),
    videoService: async () => {
      const host = parent.RozudovuWorkspaceHost;
      if (!host) throw new Error('视频服务未能加载，请刷新预览后重试');
      return host.videoService();
    },
    openVideoPreview: address => {
      tell({ type: 'open-video', url: String(address) });
      return true;
    },
    navigate: address => {
      if (!parseRoute(address, location.href)) return false;
      tell({ type: 'navigate', url: address });
      return true;
    },
  };
  publish('RozudovuWorkspace', Object.freeze(client));

  whenStarted(() => {
    tell({ type: 'ready', url: location.href });
    const tellTitle = (): void => tell({ type: 'title', title: document.title });
    const title = document.querySelector('title');
    if (title) new MutationObserver(tellTitle).observe(title, { childList: true, characterData: true, subtree: true });
    tellTitle();
  });
}

/** Decodes a fragment. Returns it unchanged if it can't be decoded. */
function decoded(fragment: string): string {
  try {
    return decodeURIComponent(fragment);
  } catch {
    return fragment;
  }
}

/** Runs `start` when the document is parsed and the page's modules have run, so that the page is never shown half built. */
function whenStarted(start: () => void): void {
  const once = (): void => {
    document.removeEventListener('DOMContentLoaded', once);
    window.removeEventListener('load', once);
    start();
  };
  document.addEventListener('DOMContentLoaded', once);
  window.addEventListener('load', once);
  if (document.readyState === 'complete') once();
}
