// The logo and the theme switch in the header of secondary pages, the fixed backdrop behind a page, and the closing of previews.
// Older versions let users choose their own background. What these versions left in the page or the store is removed.
import { onPageEvent } from '../../../rules/events.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { stored } from '../stored.ts';

const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string): HTMLElementTagNameMap[Tag] =>
  Object.assign(document.createElement(tag), { className });

function addLogo(): void {
  const heading = document.querySelector('.secondary-page-heading, .edit-topbar .brand');
  if (!heading || heading.querySelector('.davedu-page-logo')) return;
  heading.prepend(Object.assign(make('img', 'davedu-page-logo'), { src: '/playful-davedu.svg', alt: 'Rezove DA' }));
}

/** Returns the header's area for actions. If the header has none, the area is added. */
function actionArea(): Element | null {
  const area = document.querySelector('header .top-actions');
  if (area) return area;
  const header = document.querySelector('main.shell > header');
  if (!header) return null;
  document.body.classList.add('studio-secondary-docs');
  const added = make('nav', 'top-actions studio-doc-actions');
  added.setAttribute('aria-label', '页面外观');
  header.append(added);
  return added;
}

/** Call this from the page's own module. `theme.ts` then finds the switch and doesn't add a second one. */
export function installSecondaryChrome(): void {
  const { classList } = document.body;
  classList.add('studio-secondary');
  classList.toggle('studio-secondary-image', document.querySelector('.image-app') !== null);
  classList.toggle('studio-secondary-agent', document.getElementById('agentApp') !== null);
  addLogo();
  const area = actionArea();
  if (!area || document.getElementById('themeToggleBtn')) return;
  const control = make('button', 'btn quiet studio-theme-entry theme-toggle');
  const icon = make('span', 'theme-icon');
  const label = make('b', '');
  control.type = 'button';
  control.id = 'themeToggleBtn';
  control.setAttribute('aria-label', '切换主题');
  icon.setAttribute('aria-hidden', 'true');
  icon.textContent = '◐';
  label.textContent = '黑色';
  control.append(icon, label);
  area.append(control);
}

const oldBackground = stored(storedKeys.oldStudioBackground);

function restoreBackdrop(): void {
  const root = document.documentElement;
  oldBackground.remove();
  root.classList.add('studio-background');
  root.dataset.studioBackground = 'studio';
  for (const name of ['--studio-bg-image', '--studio-bg-dim', '--studio-bg-blur']) root.style.removeProperty(name);
  for (const old of document.querySelectorAll('[data-background-settings], #studioBackgroundDialog, #studioBackgroundNotice')) {
    if (old instanceof HTMLDialogElement && old.open) old.close();
    old.remove();
  }
  for (const bottom of document.querySelectorAll('.studio-sidebar-bottom')) if (!bottom.textContent?.trim()) bottom.remove();
  Reflect.deleteProperty(window, 'StudioBackground');
  if (document.body && !document.getElementById('studioBackdrop')) {
    const backdrop = make('div', '');
    backdrop.id = 'studioBackdrop';
    backdrop.setAttribute('aria-hidden', 'true');
    document.body.prepend(backdrop);
  }
  window.__studioBackgroundReady = true;
}

export function installBackdrop(): void {
  restoreBackdrop();
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', restoreBackdrop, { once: true });
  window.addEventListener('pageshow', restoreBackdrop);
  oldBackground.onChange(restoreBackdrop);
}

/** Closes the preview on Escape, and when the page is left or the session ends. Otherwise it would play on in the background. */
export function installPreviewGuard(preview: { isOpen(): boolean; close(): void }): void {
  const close = () => {
    if (preview.isOpen()) preview.close();
  };
  document.addEventListener('keydown', event => event.key === 'Escape' && close());
  onPageEvent(window, 'workspace:visibility', detail => {
    if (detail?.active !== true) close();
  });
  onPageEvent(window, 'workspace:session-end', close);
}
