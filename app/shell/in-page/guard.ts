// Runs in an isolated world of every frame before any page script: the page can neither see nor change it.
import { routeKey } from '../../rules/routes.ts';
import { isPicture } from '../addresses.ts';
import { type FromPage, type KeyAction, type PageSettings, PRIVATE_PATHS } from '../messages.ts';

declare global {
  var __desktop: (message: string) => void;
  /** Set before this script runs. */
  var desktopSettings: PageSettings;
  /** The main process calls these functions in this isolated world. */
  var allowLeaving: (value: boolean) => void;
  var setZoom: (factor: number) => void;
  var setMinimised: (value: boolean) => void;
  var comeBack: () => void;
}

export const settings = desktopSettings;
export const isMain = top === window;
export const tell = (message: FromPage): void => __desktop(JSON.stringify(message));

/* ---------- Leaving ---------- */

let leaving = false;
globalThis.allowLeaving = value => {
  leaving = value;
};
// Keep the window open until the program has asked the user. The browser's own question never shows, because the main process
// answers it immediately.
if (isMain) {
  addEventListener('beforeunload', event => {
    if (!leaving) event.preventDefault();
  });
}

navigation.addEventListener('navigate', event => {
  const { destination, downloadRequest } = event;
  if (!event.cancelable || destination.sameDocument) return;
  const url = new URL(destination.url);
  if (downloadRequest !== null) {
    event.preventDefault();
    if (url.protocol === 'blob:' || url.protocol === 'data:') saveOwnFile(url.href, downloadRequest);
    else tell({ type: 'download', url: url.href, name: downloadRequest });
  } else if (isMain || url.origin !== location.origin || isPicture(url.href, settings.origin)) {
    event.preventDefault();
    tell({ type: 'navigate', url: url.href, main: isMain, reload: event.navigationType === 'reload' });
  }
});

/**
 * Saves a file that the page made. It is read immediately, because the page may revoke its address in the next moment. If a file
 * has several hundred MiB, the browser may lose a part of it without an error. Then the download is reported as failed.
 */
async function saveOwnFile(url: string, name: string): Promise<void> {
  const file = await fetch(url).catch(() => null);
  const query = new URLSearchParams({ name, url: url.startsWith('blob:') ? url : '' });
  // If the page is closed, the body ends as if it were complete. The size shows that something is missing.
  query.set('size', file?.headers.get('content-length') ?? '');
  if (!file) query.set('lost', '1');
  await fetch(`${PRIVATE_PATHS.download}?${query}`, { method: 'POST', body: file?.body, duplex: 'half' } as RequestInit);
}

/* ---------- New windows ---------- */

const opensElsewhere = (event: MouseEvent): void => {
  const link = event
    .composedPath()
    .find((node): node is HTMLAnchorElement => node instanceof Element && node.matches('a[href], area[href]'));
  if (!link || link.hasAttribute('download')) return;
  const target = link.target || document.querySelector('base')?.target || '_self';
  const newWindow = !['_self', '_top', '_parent'].includes(target) && !(target in window);
  if (!newWindow && event.button !== 1 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return;
  event.preventDefault();
  tell({ type: 'open', url: link.href });
};
// These listeners run after those of the page's elements, so that a page can handle its links itself, even with a modifier key.
addEventListener('click', event => event.defaultPrevented || opensElsewhere(event));
addEventListener('auxclick', event => event.button === 1 && !event.defaultPrevented && opensElsewhere(event));
// The program replaces the page's `window.open` with a function that sends this event.
addEventListener('desktop:open', event => tell({ type: 'open', url: String((event as CustomEvent).detail) }));

/* ---------- Keys ---------- */

function keyAction(event: KeyboardEvent): KeyAction | null {
  const { key } = event;
  const control = event.ctrlKey || event.metaKey;
  const letter = key.toLowerCase();
  if (key === 'Escape') return isOnWorkspace() ? null : 'home';
  if (key === 'F5' || (control && letter === 'r')) return 'refresh';
  if (key === 'F11') return 'full-screen';
  if (key === 'F10' || (event.altKey && letter === 'm')) return 'menu';
  if (control && key === '0') return 'zoom-reset';
  if (control && (key === '+' || key === '=')) return 'zoom-in';
  if (control && key === '-') return 'zoom-out';
  if (event.metaKey && letter === 'q' && settings.platform === 'darwin') return 'quit';
  return null;
}

function isOnWorkspace(): boolean {
  try {
    const { origin, pathname } = (top ?? window).location;
    return origin === settings.origin && Boolean(routeKey(pathname));
  } catch {
    // A frame of another origin can't read the main page's address.
    return true;
  }
}

addEventListener(
  'keydown',
  event => {
    if (!event.isTrusted) return;
    const action = keyAction(event);
    if (!action) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    tell({ type: 'key', action });
  },
  true,
);

/**
 * Shortcuts for browser features that this window doesn't have: tabs, printing, find, source view, history. Pages may use these
 * keys themselves, so this listener stops only what the browser would do.
 */
const BROWSER_KEYS = new Set(['n', 't', 'w', 'p', 'f', 'g', 'u', 'j', 'h', 'd', 'o', 's', 'tab', 'f4', 'delete', 'i', 'c', 'b']);
const WITH_SHIFT_ONLY = new Set(['i', 'c', 'b', 'delete']);
addEventListener('keydown', event => {
  const key = event.key.toLowerCase();
  const control = (event.ctrlKey || event.metaKey) && BROWSER_KEYS.has(key) && (event.shiftKey || !WITH_SHIFT_ONLY.has(key));
  const alone = ['f1', 'f3', 'f6', 'f7', 'f12'].includes(key);
  const history = event.altKey && ['arrowleft', 'arrowright', 'home', 'f', 'e', 'd'].includes(key);
  if (control || alone || history) event.preventDefault();
});

/* ---------- Features of the browser ---------- */

// The browser's menu offers printing, casting and developer tools. A page can still show a menu of its own.
addEventListener('contextmenu', event => event.preventDefault());

// Outside a field, "select all" would highlight the whole interface.
addEventListener('selectstart', event => event.target === document.body && event.preventDefault());

// The "Download" button of a media player wouldn't work, because this program saves files itself.
addEventListener(
  'loadstart',
  ({ target }) => target instanceof HTMLMediaElement && target.setAttribute('controlslist', 'nodownload noremoteplayback'),
  true,
);

/* ---------- Size ---------- */

if (isMain) {
  let resting: ReturnType<typeof setTimeout> | undefined;
  addEventListener('resize', () => {
    clearTimeout(resting);
    resting = setTimeout(() => tell({ type: 'resized' }), 150);
  });
  const tabbed = matchMedia('(display-mode: browser)');
  tabbed.addEventListener('change', () => tabbed.matches && tell({ type: 'tabbed' }));
}
globalThis.setZoom = factor => {
  document.documentElement.style.zoom = factor === 1 ? '' : String(factor);
  document.documentElement.style.setProperty('--desktop-zoom', String(factor));
};

/* ---------- Minimised ---------- */

if (isMain) {
  const report = () => tell({ type: 'hidden', value: document.hidden });
  document.addEventListener('visibilitychange', report);
  // The previous document reported itself as hidden when it ended, so report the state of this one.
  report();
}
// The pages of a minimised window count as visible. Code that needs to know whether the user can see the page checks this mark.
globalThis.setMinimised = value => document.documentElement.toggleAttribute('data-minimised', value);
globalThis.comeBack = () => {
  if (frameElement?.checkVisibility({ visibilityProperty: true }) !== false) dispatchEvent(new Event('focus'));
};
