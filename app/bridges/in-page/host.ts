// What the desktop program adds to the workspace host page: title bar, menu, exit dialog and a few scripts.
import menuIcon from 'lucide-static/icons/menu.svg';
import { withoutBrand } from '../../rules/brand.ts';
import { pageFiles } from '../../rules/page-files.ts';
import { isMain, settings } from '../../shell/in-page/guard.ts';
import { onPush, send } from '../../shell/in-page/port.ts';
import { shapesOf, svgElement } from '../../ui/kit/design/svg.ts';
import { element } from './elements.ts';
import { installExitDialog } from './exit-dialog.ts';
import { installMenu } from './menu.ts';

/** The system draws its window buttons on a background in the colour of the `theme-color` tag. */
function followTheme(): void {
  const mark = element('meta', { name: 'theme-color' });
  document.head.append(mark);
  const apply = () => {
    mark.content = getComputedStyle(document.documentElement).getPropertyValue('--window');
  };
  apply();
  // Only a change of data-theme on the root element triggers a new reading. A colour changed in
  // another way isn't noticed.
  new MutationObserver(apply).observe(document.documentElement, { attributeFilter: ['data-theme'] });
  // Style sheets may still be loading at the first reading, and then the variable is empty. The
  // load event gives a second chance.
  addEventListener('load', apply, { once: true });
}

function titleBar(): HTMLElement {
  // The demo is tested first, so if both flags are set the bar shows the demo text.
  const small = settings.demo ? '模拟体验 · 不扣费' : settings.development ? '开发预览' : '创作工作台';
  const menu = element(
    'button',
    {
      id: 'desktopMenu',
      type: 'button',
      class: 'btn quiet only-icon',
      'aria-label': '打开应用菜单',
      'aria-haspopup': 'menu',
      'aria-expanded': 'false',
      title: '应用菜单（Alt+M）',
    },
    svgElement(shapesOf(menuIcon)),
  );
  const end = element('span', { class: 'end' }, menu);
  const title = element('span', { class: 'title one-line', id: 'desktopPageTitle' });
  const bar = element(
    'header',
    { id: 'desktopTitlebar', class: 'titlebar', 'aria-label': '桌面窗口标题栏' },
    element(
      'span',
      { class: 'brand' },
      element('img', { src: '/playful-davedu.svg', alt: '' }),
      'Rezove DA ',
      element('small', {}, small),
    ),
    title,
    end,
  );
  const follow = () => {
    title.textContent = withoutBrand(document.title);
  };
  follow();
  // Watching the whole head catches a new title element as well as a changed text inside the old
  // one. The bar is in the body, so writing its title doesn't trigger the observer again.
  new MutationObserver(follow).observe(document.head, { childList: true, characterData: true, subtree: true });

  if (settings.development) {
    bar.classList.add('is-dev-preview');
    const refresh = element(
      'button',
      { id: 'desktopRefreshPreview', type: 'button', class: 'btn quiet', title: 'CSS 修改自动更新；脚本和页面修改后点击刷新' },
      '刷新预览',
    );
    refresh.addEventListener('click', () => send('desktop:refresh-preview'));
    // The changed label stays until the page is loaded again, as nothing here sets it back.
    onPush('desktop:preview-updated', () => {
      refresh.textContent = '有更新 · 刷新预览';
      refresh.dataset.updated = 'true';
    });
    menu.before(refresh);
  }
  installMenu(menu);
  return bar;
}

function addFiles(): void {
  // Scripts inserted from code run when each has loaded, so they may run in another order than the
  // list gives. They mustn't rely on one another's order.
  for (const { file, kind } of pageFiles.hostAdditions) {
    const address = `/${file}`;
    if (kind === 'style') document.head.append(element('link', { rel: 'stylesheet', href: address }));
    else document.head.append(element('script', kind === 'module' ? { type: 'module', src: address } : { src: address }));
  }
  if (settings.samples) document.head.append(element('script', { type: 'module', src: `/${pageFiles.sampleAddition}` }));
}

function install(): void {
  const root = document.documentElement;
  // The class for macOS and the theme colour apply to any main page. The title bar, menu, extra
  // files and exit dialog need the host attribute on the body.
  if (settings.platform === 'darwin') root.classList.add('desktop-mac');
  followTheme();
  if (!document.body?.hasAttribute('data-workspace-host')) return;
  root.classList.add('desktop-chrome');
  // The title bar and the exit dialog are added in the same run as the script tags. Module
  // scripts, which run later, therefore find both in the page.
  document.body.prepend(titleBar());
  addFiles();
  installExitDialog();
}

if (isMain) {
  // While the document is still loading, the body may not exist and its attribute can't be read.
  // In later states DOMContentLoaded may already have passed, so waiting for it could mean that
  // install never runs.
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', install, { once: true });
  else install();
}
