// One theme for all pages. The choice is stored under one key. Each document applies it, and the store reports later changes.
// `theme.classic.ts` installs the theme in the head, before the first paint.
import sun from 'lucide-static/icons/sun.svg';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { shapesOf, svgElement } from '../design/svg.ts';
import { stored } from '../stored.ts';

export type Theme = 'mono' | 'light';

const choice = stored(storedKeys.theme);
const CONTROLS = '#themeToggleBtn, [data-global-theme]';

/** Stored values that mean the light theme. Older versions had several bright themes. */
const BRIGHT = new Set(['light', 'soft-pink', 'blue']);

const currentTheme = (): Theme => (document.documentElement.dataset.theme === 'light' ? 'light' : 'mono');

/** Until the user has signed in, the page is dark, whatever theme was chosen. */
const awaitsSignIn = () =>
  document.documentElement.classList.contains('auth-checking') || document.body?.classList.contains('auth-locked') === true;

const chosenTheme = (): Theme => (!awaitsSignIn() && BRIGHT.has(choice.get()) ? 'light' : 'mono');

function showState(): void {
  const light = currentTheme() === 'light';
  for (const control of document.querySelectorAll<HTMLElement>(CONTROLS)) {
    control.classList.toggle('active', light);
    control.setAttribute('aria-pressed', String(light));
    control.title = light ? '切换黑色主题' : '切换白色主题';
    const action = light ? '切换到黑色主题' : '切换到白色主题';
    const shown = light ? '白色' : '黑色';
    const label = control.querySelector('b, strong');
    if (label) label.textContent = shown;
    // Users of speech input say the words that they see, so the name has to begin with them.
    control.setAttribute('aria-label', label ? `${shown}，${action}` : action);
  }
}

export function applyTheme(theme: Theme): void {
  const root = document.documentElement;
  if (root.dataset.theme !== theme) root.dataset.theme = theme;
  showState();
}

/** Applies the stored theme. Call it whenever the sign-in gate opens or closes: the sign-in page is always dark. */
export const restoreTheme = (): void => applyTheme(chosenTheme());

/** Changes the theme for every page. The event tells where the new theme spreads from. */
function toggleTheme(event?: Event): void {
  const next: Theme = currentTheme() === 'mono' ? 'light' : 'mono';
  const update = () => {
    applyTheme(next);
    choice.set(next);
  };
  if (window.StudioMotion) window.StudioMotion.changeTheme(update, event);
  else update();
}

/** True inside the workspace, where only the host has a theme switch. */
function isInWorkspace(): boolean {
  try {
    return window.top !== window && window.top?.document.body.hasAttribute('data-workspace-host') === true;
  } catch {
    return false;
  }
}

const SLOTS = [
  '.canvas-header .header-actions',
  'header :is(.top-actions, .header-actions, .actions)',
  '.chat-topbar',
  '#pageHomeNavigation',
].join(', ');

function place(control: HTMLElement): boolean {
  const titlebar = document.getElementById('desktopTitlebar');
  // Without a visible bar, the switch floats over the page until one is added.
  const slot = titlebar ?? [...document.querySelectorAll(SLOTS)].find(area => !area.closest('[hidden]'));
  control.classList.toggle('theme-switch-floating', !slot);
  if (!slot) {
    if (!control.isConnected) document.body.append(control);
    return false;
  }
  const menu = titlebar?.querySelector('#desktopMenu');
  if (menu) menu.before(control);
  else slot.append(control);
  return true;
}

function makeSwitch(id: string): HTMLButtonElement {
  const control = document.createElement('button');
  control.type = 'button';
  control.id = id;
  control.className = 'btn quiet only-icon theme-switch';
  control.dataset.globalTheme = '';
  control.append(svgElement(shapesOf(sun)));
  return control;
}

function addSwitch(): void {
  const control = makeSwitch('workspaceThemeToggle');
  if (!place(control)) {
    const watch = new MutationObserver(() => {
      if (place(control)) watch.disconnect();
    });
    watch.observe(document.body, { childList: true, subtree: true });
  }
  document.querySelector('#canvasLibrary .library-summary > *')?.prepend(makeSwitch('canvasLibraryTheme'));
}

export function installTheme(): void {
  restoreTheme();
  choice.onChange(restoreTheme);
  window.addEventListener('pageshow', restoreTheme);
  document.addEventListener('click', event => {
    if (event.target instanceof Element && event.target.closest(CONTROLS)) toggleTheme(event);
  });
  new MutationObserver(showState).observe(document.documentElement, { attributeFilter: ['data-theme'] });
  const parsed = () => {
    if (!isInWorkspace() && !document.getElementById('themeToggleBtn')) addSwitch();
    restoreTheme();
  };
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', parsed, { once: true });
  else parsed();
}
