// Makes, shows and hides the workspace's frames. A hidden frame keeps its full size, because the browser pauses pages without a
// layout, and the page's queues, uploads and players must continue.
import { type RouteKey, routes } from '../../rules/routes.ts';

/** One page that the workspace keeps open. */
export interface WorkspaceView {
  readonly key: RouteKey;
  readonly identity: string;
  readonly frame: HTMLIFrameElement;
  /** Path, query and fragment of the page, as far as the host knows. */
  url: string;
  ready: boolean;
  /** True if the page hasn't answered within the time limit. If it answers later, it still becomes ready. */
  failed: boolean;
  title: string;
  timer: number;
  /** The address last shown with the entry animation. */
  presentedUrl: string;
  entryAnimation: Animation | null;
}

export const LOAD_LIMIT_MS = 30_000;

export function createView(key: RouteKey, identity: string, url: string): WorkspaceView {
  const frame = document.createElement('iframe');
  frame.className = 'workspace-view';
  frame.dataset.workspace = key;
  frame.title = routes[key].label;
  frame.allow = 'autoplay; fullscreen; clipboard-read; clipboard-write';
  setShown(frame, false);
  // Set before the frame is in the document: a later change would add an entry to the window's history.
  frame.src = url;
  return {
    key,
    identity,
    frame,
    url,
    ready: false,
    failed: false,
    title: '',
    timer: 0,
    presentedUrl: '',
    entryAnimation: null,
  };
}

export function setShown(frame: HTMLIFrameElement, shown: boolean): void {
  frame.dataset.active = String(shown);
  frame.inert = !shown;
  if (shown) frame.removeAttribute('aria-hidden');
  else frame.setAttribute('aria-hidden', 'true');
}

/** Moves the page up into its place with a short animation. */
export function enter(view: WorkspaceView): void {
  view.entryAnimation?.cancel();
  view.entryAnimation = matchMedia('(prefers-reduced-motion: reduce)').matches
    ? null
    : view.frame.animate(
        [
          { opacity: 0, transform: 'translateY(12px)' },
          { opacity: 1, transform: 'none' },
        ],
        { duration: 320, easing: 'cubic-bezier(.22,1,.36,1)' },
      );
  view.presentedUrl = view.url;
}

/** The page's window, when it can be reached: a frame may show an error page of the browser. */
export function windowOf(frame: HTMLIFrameElement): Window | null {
  try {
    return frame.contentWindow?.document ? frame.contentWindow : null;
  } catch {
    return null;
  }
}
