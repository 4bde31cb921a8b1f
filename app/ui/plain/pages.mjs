// Pages that stand at their final address, with title, theme and place in the workspace, while their feature is closed. The build
// writes one for every name below that has no page file of its own: a feature that opens brings its page and needs no change here.

const HOME = { href: '/#projects', text: '返回创作项目' };

const PAGES = {
  home: { title: 'Rezove DA 官网 · 下载 Windows 客户端', name: 'Rezove DA', about: '桌面创作工作台的下载页。' },
  workflow: { title: '前往 网文转剧本', moved: true },
  'script-assets': { title: '前往 网文转剧本', moved: true },
};

const closed = ({ name, about }) => `
      <img src="/playful-davedu.svg" alt="">
      <h1>${name}</h1>
      <p>${about}</p>
      <p>这个页面暂未开放，已有的项目、任务和余额不受影响。</p>
      <a class="btn" href="${HOME.href}">${HOME.text}</a>`;

const MOVED = `
      <p>剧本资产提取已移至 <a id="movedTo" href="/novel-script.html">网文转剧本</a></p>`;

const html = page => `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${page.title}</title>
    <script src="/theme.js"></script>
    <link rel="stylesheet" href="/workspace-runtime.css">
    <script type="module" src="/workspace-runtime.js"></script>
    <link rel="stylesheet" href="/plain-page.css">
    <script type="module" src="/plain-page.js"></script>
  </head>
  <body data-closed-page${page.project ? ' data-project-page' : ''}>
    <main class="blank">${page.moved ? MOVED : closed(page)}
    </main>
  </body>
</html>
`;

/** File names and contents of the pages that nobody else provides. */
export const plainPages = existing =>
  Object.entries(PAGES)
    .map(([name, page]) => [`${name}.html`, html(page)])
    .filter(([file]) => !existing.includes(file));
