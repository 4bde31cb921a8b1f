// The six views of the auto-edit page, and the address, history and window title that go with them.
import { TITLE_ENDINGS } from '../../../rules/brand.ts';
import { plainClick } from '../../kit/page/links.ts';
import { tellEmbedder, workflowAddress } from './embedding.ts';

/**
 * Each key is also the last part of the view's address. A new key must consist of lower-case
 * letters only, or `routeFromPath` won't recognize it and opens the home view.
 */
export const ROUTES = {
  home: {
    title: '自动剪辑',
    description: '多个片段或一个长视频组成一个项目：先分析素材，再复核闪黑、水印与配乐的整体效果，最后确认分集切点并导出。',
  },
  materials: {
    title: '项目素材与分析',
    description:
      '按列表顺序组织整个项目，一次分析所有视频，查看总进度与预计剩余；检查明显多肢、严重穿模、疑似复制人物并识别字幕。',
  },
  music: {
    title: '闪黑、水印与整体复核',
    description: '先将闪黑、水印和配乐应用到完整项目，连续预览并复核；转场时长计入后续分集，无需预先压制中间视频。',
  },
  edit: {
    title: '项目分集与切点',
    description: '整体效果确认后，在包含转场时长的项目总时间轴上定位切割、确认结尾钩子，再按时长或剧情场景分集。',
  },
  export: { title: '导出成片', description: '选择保存文件夹，按第1集、第2集……自动保存；支持单选、多选、全选和删除结果。' },
  settings: { title: 'AI 接口设置', description: '分别配置画面分析与带时间戳的语音转录接口，保存到当前账号。' },
} as const;

export type EditRoute = keyof typeof ROUTES;
type BeforeChange = (route: EditRoute, previous: EditRoute | null) => void;

const BASE = '/auto-edit';

/**
 * `Object.hasOwn` keeps inherited names such as 'toString' from passing as views.
 */
const isRoute = (name: unknown): name is EditRoute => typeof name === 'string' && Object.hasOwn(ROUTES, name);

export function routeFromPath(path: string): EditRoute {
  // '/auto-edit/music/' gives 'music'. '/auto-edit' and '/auto-edit/unknown' both lead to 'home'.
  const name = /^\/auto-edit\/([a-z]+)\/*$/.exec(path)?.[1];
  return isRoute(name) ? name : 'home';
}

/**
 * Keeps the query, because it holds the ids of the project and the episode that `workflowAddress`
 * reads.
 */
export const routeAddress = (route: EditRoute): string => (route === 'home' ? BASE : `${BASE}/${route}`) + location.search;

export type Router = ReturnType<typeof createRouter>;

export function createRouter(draw: () => void) {
  let current: EditRoute | null = null;
  let beforeChange: BeforeChange | undefined;

  function show(route: EditRoute, focus: boolean): void {
    const changed = route !== current;
    // Runs while `current` and the page still show the old view, so its playback can be stopped
    // before it disappears.
    if (changed) beforeChange?.(route, current);
    current = route;
    document.body.dataset.editRoute = route;
    document.title = (route === 'home' ? '' : `${ROUTES[route].title} - `) + ROUTES.home.title + TITLE_ENDINGS.editing;
    draw();
    tellEmbedder('editing:route', { route });
    if (!focus || !changed) return;
    // Only after `draw`, when the new view's title exists. The focus itself doesn't scroll, and
    // the next line goes to the top.
    document.getElementById('autoEditPageTitle')?.focus({ preventScroll: true });
    window.scrollTo(0, 0);
  }

  function go(route: string, { replace = false, focus = true } = {}): boolean {
    if (!isRoute(route)) return false;
    if (route !== current) {
      // Within a workflow project the current entry is replaced, so moving between views adds no
      // steps to the history.
      const write = replace || workflowAddress().projectId ? 'replaceState' : 'pushState';
      history[write]({ autoEditRoute: route }, '', routeAddress(route));
    }
    show(route, focus);
    return true;
  }

  function init(options: { beforeChange?: BeforeChange } = {}): void {
    beforeChange = options.beforeChange;
    // A second call only exchanges `beforeChange`. Adding the listeners again would handle each
    // click twice.
    if (current) return;
    document.addEventListener('click', event => {
      const route = plainClick(event)?.dataset.editRoute;
      if (!isRoute(route)) return;
      event.preventDefault();
      go(route);
    });
    // The browser has already changed the address here, so the view is shown directly. Going
    // through `go` would write another history entry.
    window.addEventListener('popstate', () => show(routeFromPath(location.pathname), true));
    show(routeFromPath(location.pathname), false);
  }

  return Object.freeze({ init, go, current: () => current, routeFromPath });
}
