// Tells the main process whether the workspace has started well, and whether its pages may be replaced while it is open.
import type { UiUpdateGate } from '../../kit/contracts/page.ts';
import { eachFrame } from '../../kit/frames.ts';
import { hasOpenDialog, playsMedia } from './attention.ts';

/** The pages are replaced only if the user has touched nothing for this long. */
const UNTOUCHED_MS = 60_000;
const LOOK_EVERY_MS = 1000;
const INPUTS = ['pointerdown', 'keydown', 'input', 'change'];
const SETTINGS = 'select, input:is([type="radio"], [type="checkbox"], [type="number"])';
/** The browser reports this as an error, but nothing is wrong: it delivers the next sizes one frame later. */
const HARMLESS_ERROR = /^ResizeObserver loop/;

const isDocumentation = ({ location }: Window) => /^\/api-docs(\.html)?\/?$/.test(location.pathname);

export function createUiUpdateGate(host: Window): UiUpdateGate {
  const watched = new WeakSet<Document>();
  const changed = new WeakSet<Document>();
  let failed = false;
  let lastInput = performance.now();
  let locked = false;

  function watch(page: Window): void {
    const { document } = page;
    if (watched.has(document)) return;
    watched.add(document);
    const touched = ({ type, target }: Event) => {
      lastInput = performance.now();
      if (type === 'change' && (target as Element).matches?.(SETTINGS)) changed.add(document);
    };
    for (const type of INPUTS) document.addEventListener(type, touched, true);
    page.addEventListener('error', ({ message }) => {
      if (!HARMLESS_ERROR.test(message)) failed = true;
    });
    page.addEventListener('unhandledrejection', () => {
      failed = true;
    });
  }

  /** The host and every page in it. Throws while an inner page is still loading or can't be reached. */
  function pages(): Window[] {
    const found: Window[] = [];
    const unfinished = () => {
      throw new Error('A page is still loading');
    };
    eachFrame(
      host,
      page => {
        if (page !== host && page.document.readyState !== 'complete') unfinished();
        watch(page);
        found.push(page);
      },
      unfinished,
    );
    return found;
  }

  const startedWell = () =>
    !failed &&
    host.document.readyState === 'complete' &&
    host.RozudovuWorkspaceHost !== undefined &&
    host.document.querySelector('#workspaceViews > iframe') !== null &&
    ['workspaceLoading', 'workspaceError'].every(id => host.document.getElementById(id)?.hidden === true) &&
    pages().every(({ document }) => document.body !== null && document.URL !== 'about:blank');

  const isIdle = (page: Window) =>
    !changed.has(page.document) &&
    !hasOpenDialog(page.document) &&
    !playsMedia(page.document) &&
    (page === host || isDocumentation(page) || page.DaveduUiUpdatePage?.() === true);

  /** A page that fails to answer is neither healthy nor idle. */
  const answer = (test: () => boolean) => {
    try {
      return test();
    } catch {
      return false;
    }
  };

  // Looks regularly to find new pages and watch them.
  const look = () => void answer(() => pages().length > 0);
  look();
  setInterval(look, LOOK_EVERY_MS);

  return Object.freeze({
    healthy: () => answer(startedWell),
    prepare() {
      const untouched = performance.now() - lastInput >= UNTOUCHED_MS;
      if (!answer(() => startedWell() && untouched && pages().every(isIdle))) return false;
      locked = host.document.body.inert = true;
      return true;
    },
    release() {
      if (locked) locked = host.document.body.inert = false;
    },
  });
}
