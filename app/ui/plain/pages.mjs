// Old addresses of features that have moved. The build writes a page for each, which opens the new page in the same project.

const PAGES = {
  workflow: '前往 网文转剧本',
  'script-assets': '前往 网文转剧本',
};

const html = title => `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${title}</title>
    <script src="/theme.js"></script>
    <link rel="stylesheet" href="/workspace-runtime.css">
    <script type="module" src="/workspace-runtime.js"></script>
    <link rel="stylesheet" href="/plain-page.css">
    <script type="module" src="/plain-page.js"></script>
  </head>
  <body>
    <main class="blank">
      <p>剧本资产提取已移至 <a id="movedTo" href="/novel-script.html">网文转剧本</a></p>
    </main>
  </body>
</html>
`;

/** File names and contents. */
export const movedPages = Object.entries(PAGES).map(([name, title]) => [`${name}.html`, html(title)]);
