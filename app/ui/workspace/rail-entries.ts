// The entries of the window's navigation rail, and which of them belongs to the window's address.
import { isProjectPage } from '../../rules/routes.ts';
import type { IconName } from '../kit/design/icon.tsx';

/**
 * The `id` is what `selectedEntry` returns for the entry's addresses, so the two have to agree for
 * the entry to be marked.
 */
export interface RailEntry {
  id: string;
  label: string;
  icon: IconName;
  /** The address without a project. */
  base: string;
}

const entry = (id: string, label: string, icon: IconName, base: string): RailEntry => ({ id, label, icon, base });

export const home = entry('projects', '回到首页', 'house', '/#projects');
export const projectHome = entry('projectHome', '创作首页', 'layout-dashboard', '/#home');
export const tools: readonly RailEntry[] = [
  entry('novelScript', '网文转剧本', 'scroll-text', '/novel-script.html'),
  entry('video', '生成视频', 'clapperboard', '/?next=generate#projects'),
  entry('canvas', '画布', 'workflow', '/canvas.html'),
  entry('image', 'AI 生图', 'image', '/image.html'),
  entry('chat', 'AI 对话', 'messages-square', '/chat.html'),
  entry('editing', '自动剪辑', 'scissors', '/auto-edit'),
  entry('aiToolbox', 'AI 工具箱', 'toolbox', '/ai-toolbox.html'),
  entry('assets', '资产库', 'archive', '/#assets'),
];
export const services: readonly RailEntry[] = [
  entry('models', '模型 / 价格', 'tags', '/#models'),
  entry('team', '团队模式', 'users', '/team.html'),
];
export const admin = entry('admin', '后台管理', 'shield', '/admin');

/** The entry's address inside a project. */
export function addressIn(project: string, { id, base }: RailEntry): string {
  // The base address of this entry leads to the project list first (`#projects`). Inside a project
  // that step is left out.
  if (id === 'video') return `/?project=${encodeURIComponent(project)}#generate`;
  // The origin is needed only for parsing and is dropped again: `/#assets` in project p1 becomes
  // `/?project=p1#assets`.
  const url = new URL(base, location.origin);
  url.searchParams.delete('next');
  url.searchParams.set('project', project);
  return url.pathname + url.search + url.hash;
}

/**
 * Matches `/chat`, `/chat.html` and `/chat/`, but not `/chat/x`. The name is put into the pattern
 * as it is, so alternatives need a group of their own, as in `(?:a|b)`.
 */
export const path = (name: string): RegExp => new RegExp(`^/${name}(?:\\.html)?/?$`);
/**
 * The first match wins. The last two patterns match anywhere in the path, so they have to stay
 * behind the exact ones.
 */
const pages: readonly [RegExp, string][] = [
  [path('ai-toolbox'), 'aiToolbox'],
  [path('novel-script'), 'novelScript'],
  [/^\/auto-edit(?:[./]|$)/, 'editing'],
  [path('chat'), 'chat'],
  [path('admin'), 'admin'],
  [/image/, 'image'],
  [/team|agent/, 'team'],
];
const VIEWS: Readonly<Record<string, string>> = { '#generate': 'video', '#assets': 'assets', '#models': 'models' };

/** The entry that the address selects, or empty. */
export function selectedEntry({ pathname, search, hash }: Pick<URL, 'pathname' | 'search' | 'hash'>, inProject: boolean): string {
  // Comes before the path is looked at: the project list selects the tool that it was opened for,
  // named by `next`, or else itself.
  if (hash === '#projects') {
    const next = new URLSearchParams(search).get('next');
    return next === 'generate' ? 'video' : next === 'assets' ? 'assets' : 'projects';
  }
  if (path('canvas').test(pathname)) return 'canvas';
  // The path goes before the hash, so `/image.html#assets` selects `image` and not `assets`.
  const page = pages.find(([pattern]) => pattern.test(pathname))?.[1] ?? VIEWS[hash];
  if (page) return page;
  const atHome = ['/', '/app', '/index.html'].includes(pathname) && (hash === '' || hash === '#home');
  return atHome && inProject ? 'projectHome' : '';
}

/** Whether the address is inside a project. A page for the whole account never is, even if its address names a project. */
export function isProjectSurface({ pathname, search, hash }: Pick<URL, 'pathname' | 'search' | 'hash'>): boolean {
  const query = new URLSearchParams(search);
  if (!query.get('project') || query.get('legacy') === '1') return false;
  // Here an empty hash doesn't count, although `selectedEntry` treats it like `#home`:
  // `/?project=p1` selects `projectHome` but isn't inside the project.
  if (['/', '/index.html', '/app'].includes(pathname)) return ['#home', '#generate', '#assets'].includes(hash);
  return isProjectPage(pathname);
}
