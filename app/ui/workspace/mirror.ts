/**
 * What the rail (the list of tools beside the page) needs to know about the shown page: whether it is a sign-in screen, which
 * project it works in, and whether the account is an administrator. The first two are read from that page's document each time,
 * so they never belong to another page.
 */
import { onPageEvent } from '../../rules/events.ts';
import { isProjectPage } from '../../rules/routes.ts';
import type { DaveduProjects, LocalProject } from '../kit/contracts/projects.ts';
import { request } from '../kit/request.ts';
import { windowOf } from './frames.ts';

export interface ProjectContext {
  window: Window;
  projects: DaveduProjects;
  project: LocalProject;
  owner: string;
}

export const isCanvas = (project: LocalProject): boolean => project.projectKind === 'canvas';
const PROJECT_VIEWS = ['home', 'generate', 'assets'];

const activeFrame = (): HTMLIFrameElement | null =>
  document.querySelector<HTMLIFrameElement>('#workspaceViews > .workspace-view[data-active="true"]');

/** The window of the shown page: that of its frame, or this window when a page is open without the workspace. */
export function shownWindow(): Window | null {
  if (!document.body.hasAttribute('data-workspace-host')) return window;
  const frame = activeFrame();
  return frame && windowOf(frame);
}

/** Which view of a project the page shows, or empty for a page without projects. */
export function projectView({ document, location }: Window): string {
  if (document.body?.id === 'studioRoot') {
    const view = document.body.dataset.studioView ?? '';
    return PROJECT_VIEWS.includes(view) ? view : '';
  }
  return isProjectPage(location.pathname) ? 'page' : '';
}

export function projectContext(): ProjectContext | null {
  try {
    const page = shownWindow();
    if (!page?.document.body || !projectView(page) || page.document.body.classList.contains('auth-locked')) return null;
    const query = new URLSearchParams(page.location.search);
    const projects = page.DaveduProjects;
    const project = projects?.current();
    const owner = projects?.owner();
    if (!query.get('project') || query.get('legacy') === '1' || !projects || !owner || !project?.id) return null;
    return { window: page, projects, project, owner };
  } catch {
    return null;
  }
}

export const contextKey = (context: ProjectContext | null): string =>
  context ? JSON.stringify([context.owner, context.project.id]) : '';

/**
 * Whether the shown page is a sign-in screen; null while that is unknown. A page that is still loading says nothing about the
 * account, and hiding the rail for that moment would make the whole window jump.
 */
export function isSignInScreen(): boolean | null {
  const page = shownWindow();
  const body = page?.document.body;
  if (!page || !body || page.location.href === 'about:blank') return null;
  if (page.document.documentElement.classList.contains('auth-checking')) return null;
  return body.classList.contains('auth-locked');
}

/** Tells whether the account is an administrator. The video page's button shows it. Without a button, the cloud's answer does. */
export function createAdministration(changed: () => void) {
  let source: HTMLElement | null = null;
  let sessionAdmin = false;

  void request<{ authenticated?: unknown; user?: { role?: unknown } }>('/auth/me', { timeoutMs: 15_000 }).then(
    reply => {
      sessionAdmin = reply.authenticated === true && reply.user?.role === 'admin';
      changed();
    },
    () => {},
  );

  return {
    allowed(): boolean {
      if (!source?.isConnected || !source.ownerDocument.defaultView) return sessionAdmin;
      const locked = source.ownerDocument.body.classList.contains('auth-locked');
      return !locked && !source.hidden && !source.classList.contains('hidden');
    },
    /** Hides the page's administration button with CSS, because the rail has one. `allowed` still reads the button's state. */
    bind(page: Window): void {
      const button = page.document.getElementById('adminEntryBtn');
      if (!button) return;
      source = button;
      page.document.documentElement.classList.add('creative-sidebar-admin');
      const style = page.document.createElement('style');
      style.textContent =
        '.creative-sidebar-admin #studioRoot #adminEntryBtn, .creative-sidebar-admin #adminEntryBtn { display: none; }';
      page.document.head.append(style);
      const watch = new MutationObserver(changed);
      watch.observe(button, { attributeFilter: ['hidden', 'class'] });
      watch.observe(page.document.body, { attributeFilter: ['class'] });
      onPageEvent(page, 'workspace:session-end', () => {
        sessionAdmin = false;
        source = null;
        changed();
      });
    },
  };
}
