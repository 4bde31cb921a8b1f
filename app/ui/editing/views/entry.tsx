/*
 * Shows the start page, with one card for each step and one for the interface settings, and
 * decides which step comes next. `nextStep` derives the answer from the plan, the review and the
 * hooks at each call, so nothing is stored that could go stale. `EntryView` highlights the card
 * with that route, and the episodes view uses the same function for its link to the export.
 */
import type { VNode } from 'preact';
import { Icon } from '../../kit/design/icon.tsx';
import type { EditingPage } from '../page/page.ts';
import { type EditRoute, ROUTES } from '../page/router.ts';
import { type PageProps, RouteLink } from './parts.tsx';

/**
 * `as const` keeps each `route` and `icon` as an exact string, so the compiler can check them.
 */
export const STEPS = [
  {
    route: 'materials',
    mark: '01',
    icon: 'film',
    name: '素材与分析',
    text: '多个片段按顺序组成一个项目，也支持已拼好的长视频；一次分析整个项目。',
    action: '进入素材工作区',
  },
  {
    route: 'music',
    mark: '02',
    icon: 'sparkles',
    name: '闪黑、水印与复核',
    text: '将闪黑、水印和配乐应用到完整项目，连续预览并复核整体效果。',
    action: '进入效果复核',
  },
  {
    route: 'edit',
    mark: '03',
    icon: 'scissors',
    name: '分集与切点',
    text: '整体效果确认后，在包含转场时长的项目时间轴上设置结尾钩子、切割和分集。',
    action: '进入分集工作区',
  },
  {
    route: 'export',
    mark: '04',
    icon: 'download',
    name: '导出成片',
    text: '选择格式、画面比例和保存文件夹，按项目方案逐集自动保存。',
    action: '进入导出工作区',
  },
] as const;

/** The step that the user has to do next. */
export function nextStep({ shell, review, cuts }: EditingPage): EditRoute {
  if (!shell.state.plan || !review.effectsReady()) return 'materials';
  if (!review.effectsReviewed()) return 'music';
  // Compared with undefined because the first hook is 0: a plain truth test would send the user to
  // the export while that hook is still open.
  return cuts.openHook() === undefined ? 'export' : 'edit';
}

export function EntryView({ page }: PageProps): VNode {
  const next = nextStep(page);
  return (
    <div class="entry">
      <header>
        <img src="/playful-davedu.svg" alt="" />
        <p aria-hidden="true">{ROUTES.home.description}</p>
      </header>
      {STEPS.map(step => (
        <RouteLink key={step.route} to={step.route} class="card pressable" data-next={step.route === next || undefined}>
          <i>
            {step.mark}
            <Icon name={step.icon} />
          </i>
          <h2>{step.name}</h2>
          <p>{step.text}</p>
          <span class={step.route === next ? 'btn primary' : 'btn'}>{step.action}</span>
        </RouteLink>
      ))}
      <RouteLink to="settings" class="card pressable aside">
        <i aria-hidden="true">⚙</i>
        <h2>AI 接口设置</h2>
        <p>分别配置画面分析与字幕转录接口，保存到当前账号。</p>
        <span class="btn">管理我的接口</span>
      </RouteLink>
    </div>
  );
}
