// A row at the top of a page, with the link back to the home view. A window with the navigation rail at its side has no such row.
// A page inside the workspace, or inside another page that has the row, doesn't add one.
import './home-bar.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { VIDEO_PATHS } from '../../../rules/routes.ts';

/** x in % of the width, top, size and angle. Fixed, so that the stickers never jump from page to page. */
const STICKERS = [
  [3, 15, 30, -18],
  [9, 1, 43, 12],
  [15, 27, 25, -8],
  [23, 6, 34, 20],
  [27, 26, 28, -22],
  [35, -9, 42, -12],
  [42, 18, 32, 15],
  [48, 4, 24, -24],
  [55, 17, 45, 9],
  [61, -6, 29, -17],
  [68, 15, 35, 22],
  [73, 31, 25, -10],
  [80, 2, 43, -15],
  [87, 24, 27, 17],
  [94, 8, 34, 13],
] as const;
const DOODLES = [
  [18, 9, '✦'],
  [32, 35, '·'],
  [51, 37, '✧'],
  [76, 11, '✦'],
  [91, 0, '·'],
] as const;

const HomeBar = (): VNode => (
  <>
    <a id="pageHomeReturn" class="btn" href="/#home">
      <span aria-hidden="true">←</span>
      返回首页
    </a>
    <div class="home-davedu-scatter" aria-hidden="true">
      {STICKERS.map(([x, y, size, angle]) => (
        <img
          key={x}
          src="/davedu-cutout.png"
          alt=""
          draggable={false}
          style={{ '--davedu-x': `${x}%`, '--davedu-y': `${y}px`, '--davedu-size': `${size}px`, '--davedu-angle': `${angle}deg` }}
        />
      ))}
      {DOODLES.map(([left, top, mark]) => (
        <i key={left} style={{ left: `${left}%`, top: `${top}px` }}>
          {mark}
        </i>
      ))}
    </div>
  </>
);

function outerHasBar(): boolean {
  try {
    const outer = window.parent === window ? null : window.parent.document.body;
    return outer?.matches('[data-workspace-host], .unified-home-navigation') === true;
  } catch {
    return false;
  }
}

const OTHER_VIEW_HASHES = ['#generate', '#models', '#api', '#assets', '#services'];

export function installHomeBar(): void {
  const { body, documentElement: root } = document;
  body.classList.add('unified-home-navigation');
  // `creative-trial-host` marks a window with the navigation rail.
  if (outerHasBar() || root.classList.contains('creative-trial-host')) return;
  const hosts = body.hasAttribute('data-workspace-host');
  const video = body.id === 'studioRoot';

  const bar = document.createElement('nav');
  bar.id = 'pageHomeNavigation';
  bar.setAttribute('aria-label', '首页导航');
  render(<HomeBar />, bar);
  body.prepend(bar);
  root.classList.add('has-home-navigation');

  const synchronise = () => {
    const home = hosts
      ? (VIDEO_PATHS as readonly string[]).includes(location.pathname) && !OTHER_VIEW_HASHES.includes(location.hash)
      : video && body.dataset.studioView === 'home';
    bar.hidden = home;
    root.classList.toggle('home-navigation-visible', !bar.hidden);
  };

  bar.addEventListener('click', event => {
    if (event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey) return;
    if (hosts) {
      const frame = document.querySelector<HTMLIFrameElement>('.workspace-view[data-active="true"]');
      if (frame?.contentWindow?.RozudovuWorkspace?.navigate('/#home')) event.preventDefault();
    } else if (video) {
      event.preventDefault();
      location.hash = 'home';
    }
  });

  onPageEvent(window, 'workspace:navigation', synchronise);
  for (const name of ['hashchange', 'popstate']) window.addEventListener(name, synchronise);
  new MutationObserver(synchronise).observe(body, { attributeFilter: ['data-studio-view'] });
  synchronise();
}
