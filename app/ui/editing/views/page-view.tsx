// The page around its views: the steps, the state of the project, and the view of the current step.
import './frame.css';
import './docks.css';
import './source.css';
import type { VNode } from 'preact';
import { BRAND } from '../../../rules/brand.ts';
import { IconButton } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { type EditRoute, ROUTES } from '../page/router.ts';
import type { Episode } from '../plan/types.ts';
import { EffectsView } from './effects.tsx';
import { EntryView, STEPS } from './entry.tsx';
import { EpisodesView } from './episodes.tsx';
import { ExportView } from './export.tsx';
import { InterfacesView } from './interfaces.tsx';
import { MaterialsView } from './materials.tsx';
import { type PageProps, RouteLink, useRedraw } from './parts.tsx';
import { SourcePanel } from './source-panel.tsx';

/**
 * The keys are the badge texts themselves, so they must match status.badge exactly. A text that
 * isn't listed gets the look 'yours', which means that rewording a badge elsewhere silently
 * changes its look.
 */
const BADGE_LOOKS: Record<string, string> = {
  未开始: 'waiting',
  项目分析中: 'processing',
  按集导出中: 'processing',
  分析完成: 'ok',
  全部导出完成: 'ok',
  部分分析完成: 'fail',
  导出失败: 'fail',
};

/**
 * The steps that show the source panel, with the id its container takes on each. A route without
 * an entry has the panel hidden.
 */
const SOURCE_SLOTS: Partial<Record<EditRoute, string>> = {
  materials: 'autoEditSourceSlotMaterials',
  music: 'autoEditSourceSlotMusic',
  edit: 'autoEditSourceSlotEdit',
};

function TopBar({ page, route }: PageProps & { route: EditRoute }): VNode {
  // Gives undefined, not false, for the other links, so that they carry no aria-current attribute.
  const current = (link: EditRoute) => (link === route ? 'page' : undefined);
  return (
    <div class="top">
      <div class="row home">
        <a class="btn quiet" href="/#home">
          <Icon name="arrow-left" />
          返回首页
        </a>
        <span class="brand">
          {BRAND.display} <small>AI 视频平台</small>
        </span>
      </div>
      <nav class="steps" aria-label="剪辑步骤">
        <RouteLink to="home" class="aside" aria-current={current('home')}>
          剪辑入口
        </RouteLink>
        {STEPS.map(step => (
          <RouteLink key={step.route} to={step.route} aria-current={current(step.route)}>
            <i>{step.mark}</i>
            {step.name}
          </RouteLink>
        ))}
        <RouteLink to="settings" class="aside" aria-current={current('settings')}>
          AI 接口设置
        </RouteLink>
      </nav>
      <div class="row end">
        <span class="account one-line" id="autoEditAccount">
          <Icon name="circle-user-round" />
          {page.ai.accountText()}
        </span>
        <IconButton id="themeToggleBtn" icon="sun-moon" label="切换主题" />
      </div>
    </div>
  );
}

/**
 * The project's state in short: the badge, the counts, the latest message and the progress of an
 * analysis. The episode list is passed in, so the count here agrees with the one the episode view
 * works from.
 */
function StatusStrip({ page, episodes }: PageProps & { episodes: Episode[] }): VNode {
  const { state, status, onStatus } = page.shell;
  // Ties this strip to the shell's status signal, so a new message or badge can redraw it without
  // PageView having to pass anything down.
  useRedraw(onStatus);
  const progress = page.progress.texts();
  const music = page.sounds.music ? '已配乐' : '未配乐';
  // The progress block is hidden rather than removed when nothing is running. Counts, elapsed time
  // and stage are joined into one text for screen readers only, while the percentage and the
  // remaining time are visible.
  return (
    <section class="status" aria-label="当前制作状态">
      <div class="row">
        <span class={`badge ${BADGE_LOOKS[status.badge] ?? 'yours'}`} id="autoEditStatus">
          {status.badge}
        </span>
        <span class="hint number" id="autoEditWorkflowSummary">
          {state.clips.length
            ? `1 个项目 · ${state.clips.length} 个片段 · ${episodes.length} 集 · ${music} · 已导出 ${page.outputs.list.length} 集`
            : '当前项目尚未导入视频'}
        </span>
      </div>
      <p id="autoEditMessage" class={status.isError ? 'wrong-text' : undefined} role="status">
        {status.message}
      </p>
      <section class="analysis" id="autoEditAnalysisProgress" aria-label="分析进度" hidden={!progress.isRunning}>
        <span>
          正在分析 <b class="number">{progress.percent}%</b>
        </span>
        <progress
          class="progress"
          max={100}
          value={progress.percent}
          aria-label="整个项目的分析完成比例"
          aria-valuetext={progress.spoken}
        />
        <span class="hint number">{progress.remaining}</span>
        <span class="only-read">{[progress.counts, progress.elapsed, progress.stage].join('。')}</span>
      </section>
    </section>
  );
}

/**
 * Renders all the views at once and hides those that aren't current. Switching steps therefore
 * doesn't unmount them, and what they hold, such as half-typed text or the mounted player, is
 * still there on return.
 */
export function PageView({ page }: PageProps): VNode {
  // With no current route the page shows the entry view. The page description below asks the
  // router again, because by then 'home' no longer tells a missing route from a chosen one.
  const route = page.router.current() ?? 'home';
  // Worked out once for each draw and shared by the status strip, the episode view and the source
  // panel, so that all three show the same episodes.
  const episodes = page.review.episodes();
  // The name must be the view's own route, since it alone decides visibility: on 'edit',
  // view('edit', …) gives hidden false and the others true.
  const view = (name: EditRoute, label: string) => ({ 'data-edit-page': name, 'aria-label': label, hidden: name !== route });
  // The step container is hidden for home and settings, which have sheets of their own. From
  // 'materials' to 'music' the slot stays the same element and only its id changes; on 'export' it
  // has no id and is hidden, but the source panel stays mounted inside it.
  return (
    <>
      <header class="page-heading">
        <p class="hint">视频制作 / 自动剪辑</p>
        <h1 id="autoEditPageTitle" tabIndex={-1}>
          {ROUTES[route].title}
        </h1>
        <p id="autoEditPageDescription">
          {page.router.current() ? ROUTES[route].description : '选择要进入的工作区，按步骤完成你的成片。'}
        </p>
      </header>
      <TopBar page={page} route={route} />
      <StatusStrip page={page} episodes={episodes} />
      <section class="sheet" {...view('home', '剪辑工作区入口')}>
        <EntryView page={page} />
      </section>
      <div class="step" hidden={route === 'home' || route === 'settings'}>
        <section {...view('materials', '素材与分析')}>
          <MaterialsView page={page} />
        </section>
        <section {...view('music', '闪黑、水印与复核')}>
          <EffectsView page={page} />
        </section>
        <section {...view('edit', '分集与切点')}>
          <EpisodesView page={page} episodes={episodes} />
        </section>
        <section {...view('export', '导出成片')}>
          <ExportView page={page} />
        </section>
        {/* One panel serves three steps. It is never moved in the document, because a player that is moved loses its picture. */}
        <div class="slot" id={SOURCE_SLOTS[route]} hidden={!SOURCE_SLOTS[route]}>
          <SourcePanel page={page} episodes={episodes} />
        </div>
      </div>
      <section class="sheet" {...view('settings', 'AI接口设置')}>
        <InterfacesView page={page} />
      </section>
      <footer class="page-foot hint">
        <p>AI 分析结果与最终剪辑方案由你复核。</p>
        <p>常用参数保存在本浏览器，源视频与音乐文件需重新导入。</p>
      </footer>
    </>
  );
}
