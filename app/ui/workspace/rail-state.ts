// The rail lists the tools. A button collapses it, and a marker moves to the selected tool. `data-creative-project-surface` tells
// whether the page's address is inside a project.
import { onPageEvent } from '../../rules/events.ts';
import { publish } from '../kit/publish.ts';
import { iconElement } from '../kit/design/icon.tsx';
import { isProjectSurface } from './rail-entries.ts';

const root = document.documentElement;

/** Puts the button where it belongs, reads the address again and moves the marker. */
export function syncNavigation(): void {
  const rail = document.getElementById('creativeRail');
  const toggle = document.getElementById('creativeRailToggle');
  if (!rail || !toggle) return;
  const titlebar = document.getElementById('desktopTitlebar');
  const place = titlebar ?? rail;
  if (place.firstElementChild !== toggle) place.prepend(toggle);
  root.classList.toggle('creative-toggle-in-caption', titlebar !== null);
  root.dataset.creativeProjectSurface = String(isProjectSurface(location));
  scheduleMarker(rail);
}

let scheduled = 0;
function scheduleMarker(rail: HTMLElement): void {
  if (!scheduled)
    scheduled = requestAnimationFrame(() => {
      scheduled = 0;
      placeMarker(rail);
    });
}

function placeMarker(rail: HTMLElement): void {
  const group = rail.querySelector<HTMLElement>('[data-project-tools]');
  const marker = group?.querySelector<HTMLElement>(':scope > .creative-nav-marker');
  if (!group || !marker) return;
  const entry = group.querySelector<HTMLElement>('[aria-current="page"]');
  const shown = !group.hidden && entry !== null && entry.offsetWidth > 0;
  marker.hidden = !shown;
  group.dataset.slidingSelection = String(shown);
  if (!shown) return;
  const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = entry;
  Object.assign(marker.style, { width: `${width}px`, height: `${height}px`, transform: `translate(${left}px, ${top}px)` });
}

/** Makes the collapse button and returns it. The caller has to hide it together with the rail. */
export function installNavigationState(
  rail: HTMLElement,
  collapsed: boolean,
  store: (collapsed: boolean) => void,
): HTMLButtonElement {
  const toggle = document.createElement('button');
  toggle.type = 'button';
  toggle.id = 'creativeRailToggle';
  toggle.className = 'btn quiet only-icon';
  toggle.setAttribute('aria-controls', rail.id);
  toggle.append(iconElement('panel-left'));

  const apply = (value: boolean) => {
    const label = value ? '展开侧边栏' : '收起侧边栏';
    root.classList.toggle('creative-rail-collapsed', value);
    toggle.setAttribute('aria-expanded', String(!value));
    toggle.setAttribute('aria-label', label);
    toggle.title = label;
    syncNavigation();
  };
  toggle.addEventListener('click', () => {
    const value = !root.classList.contains('creative-rail-collapsed');
    apply(value);
    store(value);
  });
  rail.prepend(toggle);
  apply(collapsed);

  root.dataset.interfaceMotion = 'full';
  publish('DaveduCreativeNavigation', Object.freeze({ sync: syncNavigation }));
  new ResizeObserver(() => scheduleMarker(rail)).observe(rail);
  // The desktop program adds the title bar to the page, possibly after this script has run.
  if (!document.getElementById('desktopTitlebar')) {
    const watch = new MutationObserver(() => {
      if (!document.getElementById('desktopTitlebar')) return;
      watch.disconnect();
      syncNavigation();
    });
    watch.observe(document.body, { childList: true });
  }
  onPageEvent(window, 'workspace:navigation', syncNavigation);
  for (const name of ['hashchange', 'popstate']) window.addEventListener(name, syncNavigation);
  return toggle;
}
