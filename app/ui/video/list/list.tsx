// The tasks of the current project as cards. Preact changes only what differs, so a playing picture is never loaded anew by
// an answer about another task.
import './list.css';
import { render, type VNode } from 'preact';
import { taskPlaybackUrl } from '../../../rules/playback.ts';
import { describe } from '../../../rules/task-presentation.ts';
import { Badge } from '../../kit/design/marks.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Viewfinder } from '../../kit/design/pictures.tsx';
import { drawWith } from '../drawing.ts';
import { element } from '../elements.ts';
import { modelDisplayName } from '../models/catalog.ts';
import { openVideoPreview } from '../player/player.tsx';
import { state } from '../state.ts';
import { currentProjectTasks, displayTaskNo, formatDateTime } from '../tasks/order.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import {
  clearAllTasksNow,
  confirmDeleteAction,
  setTaskListFilter,
  taskListFilterMatches,
  taskSelectionKey,
  toggleAllTasks,
} from '../tasks/selection.ts';
import { clearSelectedTasks, syncStoredTaskOutcomes } from './deletion.ts';

const filters = [
  ['all', '全部'],
  ['active', '进行中'],
  ['succeeded', '已完成'],
  ['failed', '失败'],
] as const;

/** Drawn once; the operations below change what is in it. */
export function TaskPanel(): VNode {
  return (
    <section class="tasks" aria-label="任务与作品">
      <header class="head">
        <h2>任务与作品</h2>
        <span class="muted number" id="studioTaskCount">
          0
        </span>
      </header>
      <div class="bar">
        <fieldset class="filter" aria-label="任务筛选">
          {filters.map(([value, label]) => (
            <button key={value} type="button" data-studio-task-filter={value} aria-pressed={value === 'all'}>
              {label}
            </button>
          ))}
        </fieldset>
        <button type="button" class="btn quiet s" id="selectAllTasksBtn">
          全选
        </button>
        <button type="button" class="btn quiet s removes" id="clearSelectedTasksBtn" hidden>
          清除选中
        </button>
        <button type="button" class="btn quiet s wide" id="refreshTaskHistoryBtn" title="同步本账号通过客户端和 API 创建的任务">
          同步记录
        </button>
        <button type="button" class="btn quiet s removes wide" id="clearTasksBtn" title="清空整个任务队列，包括其他分类">
          清空全部
        </button>
      </div>
      <p class="keep one-line" data-result-retention-note>
        云端结果有保存期限，请及时下载；任务与账务记录继续保留。
      </p>
      <div id="taskList" />
    </section>
  );
}

function Film({ task }: { task: VideoTaskRecord }): VNode {
  const address = task.status === 'succeed' ? taskPlaybackUrl(task) : '';
  if (!address)
    return (
      <div class="film">
        <Viewfinder ratio={task.options.video_aspect_ratio}>
          {describe(task).badge === 'processing' && <progress class="progress" />}
        </Viewfinder>
      </div>
    );
  return (
    <div class="picture film">
      <video src={`${address}#t=0.1`} preload="metadata" muted />
      <button
        type="button"
        class="play"
        aria-label={`预览任务 #${displayTaskNo(task)} 视频`}
        onClick={() => void openVideoPreview(address)}
      >
        <Icon name="play" />
      </button>
    </div>
  );
}

function Card({ task }: { task: VideoTaskRecord }): VNode {
  const { text, badge, hint } = describe(task);
  const { video_aspect_ratio: ratio, duration_ms: duration, resolution, model, modelName } = task.options;
  const facts = [modelDisplayName(model, modelName), ratio, duration && `${Number(duration) / 1000}s`, resolution];
  return (
    <article class={`card task status-${task.status || 'processing'}`}>
      <div class="words">
        <header>
          <Badge kind={badge}>{text}</Badge>
          <b class="number">#{displayTaskNo(task)}</b>
          <time>{formatDateTime(task.time)}</time>
          <span class="facts number">
            {facts.filter(Boolean).map(fact => (
              <span key={fact}>{fact}</span>
            ))}
          </span>
        </header>
        <p class="said" title={task.prompt}>
          {task.prompt}
        </p>
        {task.error && <p class="error">{task.error}</p>}
        {hint && <p class="next">{hint}</p>}
      </div>
      <Film task={task} />
    </article>
  );
}

const nothing = (
  <section class="blank">
    <img src="/playful-davedu.svg" alt="喝奶茶的Davedu" />
    <h3>让想象，成为电影</h3>
    <p>写下你的故事，让下一幕开始。</p>
    <p>提交生成后，任务进度与成片会显示在这里。</p>
  </section>
);

function renderTasks(): void {
  const list = element('taskList');
  if (!list) return;
  const tasks = currentProjectTasks();
  const shown = tasks.filter(taskListFilterMatches);
  render(tasks.length ? shown.map(task => <Card key={task.localId || taskSelectionKey(task)} task={task} />) : nothing, list);
  const count = element('studioTaskCount');
  if (count) count.textContent = tasks.length ? `${shown.length} / ${tasks.length}` : '0';
}

function renderTaskListFilter(): void {
  for (const button of document.querySelectorAll<HTMLElement>('[data-studio-task-filter]'))
    button.ariaPressed = String(button.dataset.studioTaskFilter === state.taskListFilter);
  renderTasks();
}

drawWith({ renderTasks, renderTaskListFilter });

export function bindTaskListUi(): void {
  for (const button of document.querySelectorAll<HTMLElement>('[data-studio-task-filter]'))
    button.addEventListener('click', () => setTaskListFilter(button.dataset.studioTaskFilter ?? ''));
  element('selectAllTasksBtn')?.addEventListener('click', toggleAllTasks);
  element('refreshTaskHistoryBtn')?.addEventListener('click', () => void syncStoredTaskOutcomes());
  element('clearSelectedTasksBtn')?.addEventListener('click', () => void confirmDeleteAction(clearSelectedTasks));
  element('clearTasksBtn')?.addEventListener('click', () => void confirmDeleteAction(clearAllTasksNow));
}
