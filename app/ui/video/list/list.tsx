// "任务与作品": the tasks of the open project as cards. Every change of a task redraws the list, which can have thousands of
// cards. So a redraw compares plain values and updates only the cards whose content has changed.
import './list.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { Button } from '../../kit/design/button.tsx';
import { Blank, Skeletons } from '../../kit/design/marks.tsx';
import { authState } from '../account/state.ts';
import { syncManualDownloadStates } from '../downloads/records.ts';
import { element } from '../elements.ts';
import { videoModels } from '../models/state.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import { pendingResubmissions } from '../submit/regeneration.ts';
import { syncStoredTaskOutcomes } from '../tasks/history-sync.ts';
import { taskSelectionKey, taskStorageKey } from '../tasks/keys.ts';
import { displayTaskNo } from '../tasks/numbers.ts';
import { currentProjectTasks } from '../tasks/project-scope.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { reconcileDuplicateTaskRecords } from '../tasks/removal.ts';
import { setTaskListFilter, taskListFilterMatches, taskSelection, taskVersions, toggleAllTasks } from '../tasks/selection.ts';
import { taskList } from '../tasks/state.ts';
import { drawVersionDialog } from '../versions/dialog.tsx';
import { versionGroups } from '../versions/groups.ts';
import { Card, decorateCards } from './card.tsx';
import { dayOf } from './card-body.tsx';
import { clearAllTasksNow, clearSelectedTasks, confirmDeleteAction } from './clearing.ts';
import { readCardContext } from './status.ts';

/**
 * The first value of each pair goes into `data-studio-task-filter`, from there to
 * `setTaskListFilter`, and is compared with `taskListFilter` at each redraw. So it must stay a
 * value that the selection store knows, while the label can change freely.
 */
const FILTERS = [
  ['all', '全部'],
  ['active', '进行中'],
  ['succeeded', '已完成'],
  ['failed', '失败'],
] as const;

/** Drawn once. The functions below update its content. */
export function TaskPanel(): VNode {
  // The ids and data attributes are how `renderTasks` and `bindTaskListUi` find these elements.
  // `taskList` is left empty here because `renderTasks` uses it as a separate Preact root.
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
          {FILTERS.map(([value, label]) => (
            <button key={value} type="button" data-studio-task-filter={value} aria-pressed={value === 'all'}>
              {label}
            </button>
          ))}
        </fieldset>
        <Button kind="quiet" size="s" id="userVideoHistoryBtn" aria-haspopup="dialog">
          我的视频
        </Button>
        <Button kind="quiet" size="s" id="selectAllTasksBtn">
          全选
        </Button>
        <Button kind="quiet" size="s" class="removes" id="clearSelectedTasksBtn" hidden>
          清除选中
        </Button>
        <Button kind="quiet" size="s" id="refreshTaskHistoryBtn" title="同步本账号通过客户端和 API 创建的任务">
          同步记录
        </Button>
        <Button kind="quiet" size="s" class="removes" id="clearTasksBtn" title="清空整个任务队列，包括其他分类">
          清空全部
        </Button>
      </div>
      <p class="keep one-line" data-result-retention-note>
        云端结果有保存期限，请及时下载；任务与账务记录继续保留。
      </p>
      <div id="videoExpiryNotice" hidden />
      <div id="taskList" />
      <p class="muted none" id="studioTaskFilterEmpty" hidden>
        当前分类暂无任务
      </p>
    </section>
  );
}

// ---- When there are no cards

const nothing = (
  <section class="blank">
    <img src="/davedu-cutout.png" alt="喝奶茶的Davedu" />
    <h3>让想象，成为电影</h3>
    <blockquote>
      “愿原力与你同在。”<cite>——《星球大战》</cite>
    </blockquote>
    <p>写下你的故事，让下一幕开始。</p>
    <p>提交生成后，任务进度与成片会显示在这里。</p>
  </section>
);

const reading = (
  <Skeletons count={4} label="正在读取任务">
    <div class="card task">
      <div class="words">
        <i class="skeleton" />
        <i class="skeleton" />
        <i class="skeleton" />
      </div>
      <div class="task-video skeleton" />
    </div>
  </Skeletons>
);

const unreadable = (
  <Blank kind="fail" title="本机任务记录读取失败">
    原记录保留；请点击“同步记录”重试。暂不提交新视频。
  </Blank>
);

/**
 * Chooses what stands in for the cards. A user who isn't signed in has nothing to wait for and
 * gets the welcome. Otherwise the list counts as read only if it was read under the current
 * storage key, so a list read under another key still shows the placeholders.
 */
function noCards(): VNode {
  const isRead = !authState.authenticated || taskList.taskStorageReadyKey === taskStorageKey();
  return isRead ? nothing : taskList.taskPersistenceFailure === 'unavailable' ? unreadable : reading;
}

// ---- Drawing

/** A window usually shows fewer cards than this. */
const CARDS_IN_VIEW = 12;

/** A new object for the same task gets a new card, because the buttons of the old card act on the old object. */
const objects = new WeakMap<VideoTaskRecord, number>();
/**
 * Numbers begin at 1, because `cardKey` takes 0 for "no number yet".
 */
let lastObject = 0;
/**
 * The first object numbered, with `parentTaskId` 'task-1', gets 'server:task-1:1'. If another
 * object replaces it, the key ends in a new number. A record changed in place keeps its key, until
 * it receives a `parentTaskId` and moves from 'local:' to 'server:'.
 */
function cardKey(task: VideoTaskRecord): string {
  let object = objects.get(task);
  if (!object) objects.set(task, (object = ++lastObject));
  return `${task.parentTaskId?.trim() ? `server:${task.parentTaskId.trim()}` : `local:${taskSelectionKey(task)}`}:${object}`;
}

function toggle(task: VideoTaskRecord): void {
  const key = taskSelectionKey(task);
  // `delete` returns false if the key wasn't selected, and only then is it added.
  if (!taskSelection.selectedTaskKeys.delete(key)) taskSelection.selectedTaskKeys.add(key);
  taskSelection.changed();
}

/** Keeps only the first record of each cloud task. */
function distinct(tasks: readonly VideoTaskRecord[]): VideoTaskRecord[] {
  const seen = new Set<string>();
  // `add` returns the set, which is truthy, so the first record with an id passes and later ones
  // don't. Records without an id are all kept, since nothing shows that two of them are the same
  // task.
  return tasks.filter(({ parentTaskId }) => !parentTaskId || (!seen.has(parentTaskId) && seen.add(parentTaskId)));
}

/** Sets a text only if it has changed. Otherwise the browser would lay out the page for nothing. */
function say(place: Element | null, text: string): void {
  if (place && place.textContent !== text) place.textContent = text;
}

/**
 * Brings the records up to date first, then reads what all cards share once, corrects the
 * selection, draws the cards, and last updates the controls around them. Does nothing while the
 * panel isn't in the page.
 */
export function renderTasks(): void {
  const list = element('taskList');
  if (!list) return;
  syncManualDownloadStates();
  reconcileDuplicateTaskRecords();
  const context = readCardContext();
  const mine = currentProjectTasks();
  // Without a version service that picks the tasks to display, all tasks of the project are
  // candidates. `versionGroups` below still gets the full list, including records that have no
  // card here.
  const tasks = distinct(taskVersions()?.displayTasks?.(mine) ?? mine);
  const shown = new Set(tasks.filter(taskListFilterMatches));
  const selectable = new Set([...shown].map(taskSelectionKey));
  // From here on the selection holds only tasks that the filter shows. The keys are deleted
  // without `taskSelection.changed()`, which would call this function again. Deleting from a Set
  // during its own loop is allowed.
  for (const key of taskSelection.selectedTaskKeys) if (!selectable.has(key)) taskSelection.selectedTaskKeys.delete(key);

  const isResubmitted = pendingResubmissions();
  const groupOf = versionGroups(mine);
  const today = dayOf(Date.now());
  // Taken from the shown tasks, not from all, so hidden cards don't use up the places.
  const first = new Set([...shown].slice(0, CARDS_IN_VIEW));
  // Hidden tasks get a card too, so a change of filter doesn't have to build cards. The fallback
  // number counts down: of three tasks the one at index 0 gets 3 and the last gets 1. Hidden tasks
  // count, so filtering doesn't renumber the cards.
  const cards = tasks.map((task, index) => (
    <Card
      key={cardKey(task)}
      task={task}
      number={String(task.localResult?.workNo || displayTaskNo(task, tasks.length - index))}
      context={context}
      isResubmitted={isResubmitted}
      groupOf={groupOf}
      today={today}
      first={first.has(task)}
      hidden={!shown.has(task)}
      selected={taskSelection.selectedTaskKeys.has(taskSelectionKey(task))}
      toggle={toggle}
    />
  ));
  // Depends on all tasks, not on the shown ones. If the filter merely hides every card, the
  // welcome stays away and the note below appears.
  render(cards.length ? cards : noCards(), list);
  decorateCards();
  drawVersionDialog();

  const kept = projectWorkspaceEnabled()
    ? '生成完成后自动保存到当前项目的视频文件夹。'
    : '生成结果在点击下载后保存到本机；云端结果有保存期限，请及时下载。';
  for (const note of document.querySelectorAll('[data-result-retention-note]')) say(note, kept);
  // With one of three tasks shown this reads '1 / 3'.
  say(element('studioTaskCount'), tasks.length ? `${shown.size} / ${tasks.length}` : '0');
  const none = element('studioTaskFilterEmpty');
  if (none) none.hidden = !tasks.length || shown.size > 0;
  for (const button of document.querySelectorAll<HTMLElement>('[data-studio-task-filter]'))
    button.ariaPressed = String(button.dataset.studioTaskFilter === taskSelection.taskListFilter);
  syncTaskSelectionControls([...shown]);
}

/**
 * Runs after the selection has been corrected, and gets only the shown tasks, so both buttons
 * speak about what the user can see.
 */
function syncTaskSelectionControls(selectable: readonly VideoTaskRecord[]): void {
  const clear = element('clearSelectedTasksBtn');
  if (clear) {
    clear.hidden = !taskSelection.selectedTaskKeys.size;
    // While a clearing runs, the button can't start another one.
    clear.disabled = clear.hidden || taskList.taskClearInFlight;
    say(clear, taskList.taskClearInFlight ? '正在清除…' : '清除选中');
  }
  const all = element('selectAllTasksBtn');
  if (!all) return;
  // `every` is true for an empty list, so without the length check an empty category would offer
  // to deselect all.
  const isAll = selectable.length > 0 && selectable.every(task => taskSelection.selectedTaskKeys.has(taskSelectionKey(task)));
  say(all, isAll ? '取消全选' : taskSelection.taskListFilter === 'all' ? '全选' : '全选当前');
  all.title = `仅${isAll ? '取消选择' : '选择'}当前显示的 ${selectable.length} 个任务`;
  all.disabled = !selectable.length;
}

/**
 * Call this after `TaskPanel` has been rendered, because buttons that aren't in the page yet are
 * skipped. Calling it again for the same panel would add the arrow functions a second time, and
 * one click would then act twice.
 */
export function bindTaskListUi(): void {
  // A change in any of these stores redraws the whole list, so code that changes a task only has
  // to notify its store.
  for (const store of [taskList, taskSelection, videoModels]) store.onChange(renderTasks);
  onPageEvent(window, 'davedu:project-change', renderTasks);
  for (const button of document.querySelectorAll<HTMLElement>('[data-studio-task-filter]'))
    button.addEventListener('click', () => setTaskListFilter(button.dataset.studioTaskFilter ?? ''));
  element('selectAllTasksBtn')?.addEventListener('click', toggleAllTasks);
  element('refreshTaskHistoryBtn')?.addEventListener('click', () => void syncStoredTaskOutcomes());
  // The action is handed over uncalled, so that `confirmDeleteAction` decides whether it runs.
  element('clearSelectedTasksBtn')?.addEventListener('click', () => void confirmDeleteAction(clearSelectedTasks));
  element('clearTasksBtn')?.addEventListener('click', () => void confirmDeleteAction(clearAllTasksNow));
}
