// Puts the tabs, actions and back button of the video page's asset library in one line, because the workspace has the navigation.

export function compactAssets(page: Document): void {
  const view = page.getElementById('studioAssetsView');
  const toolbar = view?.querySelector('.studio-assets-toolbar');
  const actions = toolbar?.querySelector('.studio-assets-actions');
  const tabs = page.getElementById('assetTypeTabs');
  const back = page.getElementById('studioAssetsReturn');
  if (!toolbar || !actions || !tabs || !back) return;
  toolbar.prepend(tabs);
  actions.append(back);
  const text = back.querySelector('span') ?? back;
  text.textContent = '返回项目首页';
  const title = page.getElementById('studioAssetsTitle');
  if (title) title.textContent = '资产库';
  page.documentElement.dataset.projectAssetsLayout = 'compact';
}
