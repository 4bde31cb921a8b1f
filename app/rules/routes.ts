/** Finds the page for an address. The main process and the pages share these rules, so that an address means the same in both. */

export type RouteKey =
  | 'video'
  | 'image'
  | 'chat'
  | 'canvas'
  | 'novelScript'
  | 'aiToolbox'
  | 'editing'
  | 'agent'
  | 'billing'
  | 'rewards'
  | 'docs'
  | 'apiSettings'
  | 'admin'
  | 'adminRewards'
  | 'balanceMonitor'
  | 'workflow'
  | 'script';

interface PageRoute {
  readonly label: string;
  /** Names that also match with `.html` and with a trailing slash. */
  readonly paths: readonly string[];
  /** Steps below the first path; they match with a trailing slash, but never with `.html`. */
  readonly steps?: readonly string[];
  readonly file: string;
  /** How many frames the host keeps: one for the page, one for each project, or one for each view. */
  readonly frame: 'page' | 'project' | 'view';
  /** The page works in a project, although one frame serves all projects. */
  readonly ofProject?: true;
  /** The feature has moved. In the workspace, its addresses open the assets of the image page. */
  readonly retired?: true;
}

const page = (label: string, name: string, more?: Partial<PageRoute>): PageRoute => ({
  label,
  paths: [`/${name}`],
  file: `${name}.html`,
  frame: 'page',
  ...more,
});

export const routes: Readonly<Record<RouteKey, PageRoute>> = {
  video: { label: '视频生成', paths: [], file: 'index.html', frame: 'page' },
  image: page('AI 生图', 'image', { ofProject: true }),
  chat: page('AI 对话', 'chat', { frame: 'project' }),
  canvas: page('画布', 'canvas', { frame: 'project' }),
  novelScript: page('网文转剧本', 'novel-script', { frame: 'project' }),
  aiToolbox: page('AI 工具箱', 'ai-toolbox', { frame: 'project' }),
  editing: page('自动剪辑', 'auto-edit', {
    ofProject: true,
    steps: ['materials', 'edit', 'music', 'export', 'settings'],
  }),
  agent: page('团队模式', 'agent', { paths: ['/agent', '/team'] }),
  billing: page('消费记录', 'billing'),
  rewards: page('签到与邀请', 'rewards', { frame: 'view' }),
  docs: page('接口文档', 'api-docs'),
  apiSettings: page('API 配置', 'api-settings'),
  admin: page('后台管理', 'admin'),
  adminRewards: page('签到与邀请账务', 'admin-rewards'),
  balanceMonitor: page('余额监控', 'balance-monitor'),
  workflow: page('工作流', 'workflow', { frame: 'project', retired: true }),
  script: page('剧本资产', 'script-assets', {
    frame: 'project',
    retired: true,
    steps: ['overview', 'script', 'characters', 'scenes', 'props', 'assets', 'settings'],
  }),
};

/** The video page's addresses match exactly as written. */
export const VIDEO_PATHS = ['/', '/index.html', '/app'] as const;

const exact = new Map<string, RouteKey>(VIDEO_PATHS.map(path => [path, 'video']));
for (const [key, route] of Object.entries(routes) as [RouteKey, PageRoute][]) {
  for (const path of route.paths) for (const form of [path, `${path}.html`]) exact.set(form, key).set(`${form}/`, key);
  for (const step of route.steps ?? []) exact.set(`${route.paths[0]}/${step}`, key).set(`${route.paths[0]}/${step}/`, key);
}

export const routeKey = (path: string): RouteKey | null => exact.get(path) ?? null;

/** Whether the path is a page that works in a project. On the video page this depends on the view, not on the path. */
export function isProjectPage(path: string): boolean {
  const key = routeKey(path);
  return key !== null && (routes[key].frame === 'project' || routes[key].ofProject === true);
}

/** The file of a page, or null if the path isn't a page. `/image.html/` opens the page in the host, but it isn't a file. */
export function pageFile(path: string): string | null {
  const key = path.endsWith('.html/') ? null : routeKey(path);
  return key && routes[key].file;
}

export const isProjectId = (value: string): boolean => /^[A-Za-z0-9_-]{1,100}$/.test(value);

export interface WorkspaceRoute {
  key: RouteKey;
  /** The host keeps one frame for each identity. */
  identity: string;
  /** Path, query and fragment. */
  url: string;
}

export function parseRoute(address: string, base: string): WorkspaceRoute | null {
  if (!URL.canParse(address, base)) return null;
  const url = new URL(address, base);
  if (url.origin !== new URL(base).origin || url.username || url.password) return null;
  const key = routeKey(url.pathname);
  if (!key) return null;
  if (key === 'video' && url.searchParams.has('automation')) {
    url.searchParams.delete('automation');
    url.searchParams.delete('project');
    url.hash = '#generate';
  }
  let identity: string = key;
  if (routes[key].frame === 'project') {
    const project = url.searchParams.get('project') ?? '';
    if (project && !isProjectId(project)) return null;
    if (project) identity += `:${project}`;
  } else if (routes[key].frame === 'view') {
    identity += url.searchParams.get('view') === 'invite' ? ':invite' : ':signin';
  }
  return { key, identity, url: url.pathname + url.search + url.hash };
}

/** Where an address of a retired page leads today; null for every other address. */
export function retiredRoute(address: string, base: string): string | null {
  const route = parseRoute(address, base);
  if (!route || !routes[route.key].retired) return null;
  const project = new URL(address, base).searchParams.get('project');
  return `/image.html${project ? `?project=${project}` : ''}#assets`;
}

const RETIRED_FEATURES: readonly { error: string; noStore?: true; paths: RegExp }[] = [
  { error: '创作集市已移除', noStore: true, paths: /^\/(?:api\/skill-market(?:\/.*)?|(?:admin-)?skill-market(?:[./-].*)?)$/s },
  {
    error: '客户自主视频超分已移除',
    paths:
      /^\/(?:upscale(?:[./-].*)?|optional-video-upscale\.(?:js|css)|api\/user\/video-upscales\/(?:(?:options|sources|upload)(?:\/.*)?|[^/]+\/(?:quote|create)\/?))$/s,
  },
  { error: '功能已移除', paths: /^\/(?:(?:api\/subsites|s)(?:\/.*)?|subsites?(?:[./-].*)?|api\/admin\/balances\/reset\/?)$/s },
];

/** The error for a removed feature (status 410), or null. Tests the path as it arrives, without decoding it. */
export function removedFeature(path: string): { error: string; noStore: boolean } | null {
  const feature = RETIRED_FEATURES.find(one => one.paths.test(path));
  return feature ? { error: feature.error, noStore: feature.noStore === true } : null;
}
