// The tab of everybody's tasks: filters, table, selection and the actions of each row.
import './tasks.css';
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Select } from '../../kit/design/select.tsx';
import { type Column, Pager, Table } from '../../kit/design/table.tsx';
import { poll } from '../../kit/page/visible.ts';
import { localTime } from '../../kit/times.ts';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { ActionButton, bind, SearchField, StatusLine, submitting } from '../frame/parts.tsx';
import { taskAccountMarkup } from '../users/account-name.tsx';
import { deleteAdminTask, terminateAdminTask } from './actions.ts';
import { taskCanDownload, taskCoverUrl } from './addresses.ts';
import { amountCell, identityCell, modelCell, promptCell, statusCell, taskTimingMarkup } from './cells.tsx';
import { openTaskDetails, openTaskError } from './details-dialog.tsx';
import { createTaskDownloads } from './downloads.ts';
import { type TaskFilters, TaskMonitor } from './monitor.ts';
import { openTaskPreview } from './preview-dialog.tsx';
import {
  type AdminTaskRow,
  expiresAtOf,
  isAccepted,
  isActive,
  isVideo,
  taskErrorText,
  taskSelectionId,
  taskSourceName,
  taskSubmissionPending,
} from './rows.ts';

/**
 * The time between two redraws while a listed task is active. It doesn't set how often the list is
 * loaded.
 */
const TICK_MS = 1000;
const QUIET = { kind: 'quiet', size: 's' } as const;
const KINDS = [
  { value: 'video', label: '视频任务' },
  { value: 'image', label: '图片任务' },
  { value: 'canvas', label: '画布生成' },
  { value: 'upscale', label: '主动视频超分' },
] as const;
/**
 * The empty value stands for no filter. The form offers 'partial' only while the kind is 'image'.
 */
const STATUSES = [
  { value: '', label: '全部状态' },
  { value: 'pending', label: '排队中' },
  { value: 'processing', label: '生成中' },
  { value: 'succeeded', label: '成功' },
  { value: 'partial', label: '部分成功' },
  { value: 'failed', label: '失败' },
];
const RETENTION_NOTE =
  '这里显示保留期内的任务（通常 24 小时），不是累计生成量；历史提交失败若未保存来源，请在“全部来源”查看。列表自动刷新。';
const UPSCALE_NOTE =
  '显示已提交的主动视频超分记录，包含处理状态与扣退款。视频过期后保留记录，成片不再提供预览下载。列表自动刷新。';

/**
 * The monitor, the downloads and the typed text belong to this call, not to a component, so they
 * outlast each drawing of the tab. View reads them afresh every time. Handlers change them first
 * and then either ask for a redraw or start a load through admin.attempt.
 */
export function createTasksTab(admin: AdminConsole): ConsoleTab {
  const monitor = new TaskMonitor(admin);
  const downloads = createTaskDownloads(admin.redraw);
  // This reference is taken once, so the selection must be changed in place. If the monitor put a
  // new map in its field, the tab would go on using the old one.
  const { taskSelection } = monitor;
  /** The text in the search field. It is used from the next search or filter change on. */
  const typed = { search: '' };

  // This asks only for a redraw and loads no tasks. Whatever a cell works out from the current
  // time can so move on between two loads.
  const ticking = poll(async () => admin.redraw(), {
    everyMs: TICK_MS,
    // Leaving the tab doesn't stop the poll. This condition keeps it from redrawing while another
    // tab is open or when no listed task is active.
    when: () => admin.tab === 'tasks' && monitor.rows.some(isActive),
  });
  // Ends the poll together with the console, as nothing else here stops it.
  admin.signal.addEventListener('abort', ticking.stop);

  // The typed text goes along with every change, so choosing a model also applies a search that
  // wasn't submitted. Submitting the form passes an empty change and so applies the text alone.
  function filter(change: Partial<TaskFilters>): void {
    monitor.setFilters({ q: typed.search, ...change });
    void admin.attempt(() => monitor.loadTasks());
  }

  function clearFilters(): void {
    // This must come before the call of filter, which reads the typed text. Otherwise the old
    // search would be sent again. The kind of task isn't reset.
    typed.search = '';
    filter({ status: '', source: '', model: '' });
    document.getElementById('taskSearch')?.focus();
  }

  function turnTo(page: number): void {
    // loadTasks isn't given a page, so the new one has to be in the monitor before the call.
    monitor.tasksPage = page;
    void admin.attempt(() => monitor.loadTasks());
  }

  // The map holds the row itself under its ID, not just the ID. That lets a download start for a
  // task whose page is no longer shown. Selecting the same task twice replaces the entry and adds
  // no second one.
  function toggleTaskSelection(row: AdminTaskRow, selected: boolean): void {
    if (selected) taskSelection.set(taskSelectionId(row), row);
    else taskSelection.delete(taskSelectionId(row));
    admin.redraw();
  }

  // Touches only the downloadable rows of the current page. Tasks selected on other pages stay
  // selected when the box is cleared.
  function selectAllVisibleTasks(selected: boolean): void {
    for (const row of monitor.rows.filter(taskCanDownload)) toggleTaskSelection(row, selected);
  }

  function clearTaskSelection(): void {
    taskSelection.clear();
    admin.redraw();
  }

  // Compares IDs, not row objects, so a task stays ticked when a load brings a new object for it.
  const isSelected = (row: AdminTaskRow) => taskSelection.has(taskSelectionId(row));

  // Starts a download for each selected row, in the order of selection, without waiting for the
  // one before. The selection may be emptied only after the loop, which reads from the same map.
  function downloadSelectedAdminTasks(): void {
    for (const row of taskSelection.values()) downloads.downloadAdminTask(row);
    clearTaskSelection();
  }

  // The box has three states, counted on the current page only. With three downloadable rows, none
  // chosen gives false, one gives 'mixed' and three give true. The test for more than zero keeps
  // the box unticked on a page without downloadable rows, where 0 would equal 0.
  function selectAllBox(): VNode {
    const selectable = monitor.rows.filter(taskCanDownload);
    const chosen = selectable.filter(isSelected).length;
    return (
      <Checkbox
        label="全选当前页可下载视频"
        disabled={!selectable.length}
        checked={chosen > 0 && (chosen === selectable.length || 'mixed')}
        onChange={selectAllVisibleTasks}
      />
    );
  }

  function actionCell(row: AdminTaskRow): VNode {
    const playable = taskCanDownload(row);
    const pending = row.recordKind === 'submission_pending';
    // An active row with an error text gets no button for it, unless its submission is still
    // pending. Once the task is no longer active, any error text can be opened.
    const explained = taskErrorText(row.error) !== '' && (!isActive(row) || pending || taskSubmissionPending(row));
    // Ending and deleting are offered for accepted video tasks only. Ending also needs an active
    // task, while deleting doesn't, so an active task shows both buttons.
    const changeable = isVideo(row) && isAccepted(row);
    // False for a row that can't be played. A playable row without a cover still gets its preview
    // button, with the icon alone.
    const cover = playable && taskCoverUrl(row);
    const details = () => openTaskDetails(admin, row);
    return (
      <div class="task-actions">
        <div class="row-actions">
          {isAccepted(row) && (
            <Button {...QUIET} onClick={details}>
              查看详情
            </Button>
          )}
          {playable && (
            <Button {...QUIET} busy={downloads.isBusy(row)} onClick={() => downloads.downloadAdminTask(row)}>
              {downloads.isBusy(row) ? '正在下载…' : '下载'}
            </Button>
          )}
          {explained && (
            <Button {...QUIET} onClick={() => openTaskError(admin, row)}>
              {pending ? '提交说明' : '错误详情'}
            </Button>
          )}
          {row.kind === 'image' && !!row.images?.length && (
            <Button {...QUIET} onClick={details}>
              图片预览
            </Button>
          )}
          {changeable && isActive(row) && (
            <ActionButton {...QUIET} admin={admin} class="removes" run={() => terminateAdminTask(monitor, row)}>
              终止并退款
            </ActionButton>
          )}
          {changeable && (
            <ActionButton {...QUIET} admin={admin} class="removes" run={() => deleteAdminTask(monitor, row)}>
              删除记录
            </ActionButton>
          )}
        </div>
        {playable && (
          <button
            type="button"
            class="picture"
            aria-label="预览视频"
            title="视频预览"
            onClick={() => openTaskPreview(admin, row, downloads)}
          >
            {cover && <img src={cover} alt="" loading="lazy" />}
            <Icon name="play" />
          </button>
        )}
      </div>
    );
  }

  // A function, not a constant, because two heads depend on the current state: the box that
  // selects all rows, and the prompt column, which names the source video for upscaling tasks.
  const columns = (): Column<AdminTaskRow>[] => [
    {
      head: selectAllBox(),
      label: '选择',
      width: 32,
      cell: row => (
        <Checkbox
          label={`选择任务 ${taskSelectionId(row)}`}
          disabled={!taskCanDownload(row)}
          checked={isSelected(row)}
          onChange={selected => toggleTaskSelection(row, selected)}
        />
      ),
    },
    { head: '任务和创建时间', width: 164, share: 3, cell: identityCell },
    {
      head: '账号和来源',
      width: 124,
      share: 2,
      cell: row => (
        <>
          {taskAccountMarkup(admin, row)}
          <small>{taskSourceName(row.source)}</small>
        </>
      ),
    },
    { head: '模型规格', width: 138, share: 2, cell: modelCell },
    {
      head: monitor.filters.kind === 'upscale' ? '来源视频' : '提示词',
      class: 'task-prompt-cell',
      secondLine: true,
      cell: promptCell,
    },
    { head: '状态', width: 132, class: 'task-status', cell: statusCell },
    { head: '任务耗时', width: 96, cell: taskTimingMarkup },
    { head: '余额', width: 72, right: true, cell: amountCell },
    { head: '到期时间', width: 88, cell: row => <small>{localTime(expiresAtOf(row))}</small> },
    { head: '操作', width: 160, class: 'task-actions-cell', secondLine: true, cell: actionCell },
  ];

  // Filters and View are created once for each tab. If they were created anew at every drawing,
  // Preact would take them for other components and rebuild the form, and the search field would
  // lose its focus.
  function Filters(): VNode {
    const { kind, model, status, source } = monitor.filters;
    // Spreading makes a new array, so sorting leaves the monitor's own collection as it is. The
    // order follows the raw values, not the labels shown.
    const sources = [...monitor.taskSources]
      .sort((a, b) => a.localeCompare(b))
      .map(value => ({ value, label: taskSourceName(value) }));
    return (
      <form class="tools" data-unsaved="false" onSubmit={submitting(() => filter({}))}>
        <Select id="taskKind" label="任务类型" options={KINDS} value={kind} onChange={next => filter({ kind: next })} />
        <Select
          id="taskModel"
          label="按模型筛选任务"
          title={monitor.listsVideos ? monitor.videoModels.hint() : ''}
          options={[{ value: '', label: '全部模型' }, ...monitor.modelOptions()]}
          value={model}
          onChange={next => filter({ model: next })}
        />
        <Select
          id="taskStatus"
          label="状态"
          options={STATUSES.filter(({ value }) => kind === 'image' || value !== 'partial')}
          value={status}
          onChange={next => filter({ status: next })}
        />
        <Select
          id="taskSource"
          label="来源"
          options={[{ value: '', label: '全部来源' }, ...sources]}
          value={source}
          onChange={next => filter({ source: next })}
        />
        <SearchField
          id="taskSearch"
          label="搜索账号 / 任务 ID / 提示词"
          placeholder="输入账号、任务 ID 或提示词"
          {...bind(admin, typed, 'search')}
        />
        <Button type="submit">搜索</Button>
        <Button kind="quiet" onClick={clearFilters}>
          清除筛选
        </Button>
      </form>
    );
  }

  // A row with an empty ID falls back to its index as the key.
  const renderTaskRows = () => (
    <Table
      label="图片与视频任务"
      class="task-table two-lined"
      bodyId="taskRows"
      columns={columns()}
      rows={monitor.rows}
      page={monitor.tasksPage}
      keyOf={(row, index) => taskSelectionId(row) || index}
      rowAttributes={row => ({ 'data-task': taskSelectionId(row) })}
      selected={isSelected}
      busy={monitor.busy}
      empty={monitor.emptyText}
    />
  );

  function View(): VNode {
    const { kind } = monitor.filters;
    // The note follows the kind, as does the download bar below, which is hidden for images.
    // Hiding it doesn't empty the selection.
    const note = kind === 'upscale' ? UPSCALE_NOTE : RETENTION_NOTE;
    return (
      <>
        <Filters />
        <p class="hint one-line task-note" title={note}>
          {note}
        </p>
        <StatusLine id="taskDownloadNotice" message={downloads.notice()} />
        {renderTaskRows()}
        <footer class="admin-foot">
          <div class="row" hidden={kind === 'image'}>
            <Button size="s" icon="download" disabled={!taskSelection.size} onClick={downloadSelectedAdminTasks}>
              {taskSelection.size ? `下载选中视频（${taskSelection.size}）` : '下载选中视频'}
            </Button>
            <Button {...QUIET} disabled={!taskSelection.size} onClick={clearTaskSelection}>
              取消选择
            </Button>
            <span class="hint one-line">
              {taskSelection.size ? `已选 ${taskSelection.size} 个视频，可跨页下载` : '未选择视频'}
            </span>
          </div>
          <Pager page={monitor.tasksPage} pages={monitor.tasksPages} onChange={turnTo}>
            {monitor.pagerText}
          </Pager>
        </footer>
      </>
    );
  }

  return {
    View,
    load: () => monitor.loadTasks(),
    // Only the loading is cancelled. The typed text is still there when the tab is opened again.
    leave: () => monitor.cancelAdminTaskLoading(),
    // Sets the field and the filter together, because the next filter change would otherwise
    // overwrite the account's name with the old text. It loads nothing itself, and it passes no
    // kind or model.
    showAccount(username) {
      typed.search = username;
      monitor.setFilters({ q: username, status: '', source: '' });
    },
  };
}
