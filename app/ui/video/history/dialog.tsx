// "我的视频": the account's videos as the cloud keeps them, whether they were made here or through the API.
import './history.css';
import { render, type VNode } from 'preact';
import { customerErrorMessage } from '../../../rules/notice.ts';
import type { JsonObject } from '../../../rules/records.ts';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { Blank, Notice } from '../../kit/design/marks.tsx';
import { Filter } from '../../kit/design/tabs.tsx';
import { openConfigModal } from '../account/mode.ts';
import { authState } from '../account/state.ts';
import { element } from '../elements.ts';
import { closeModal, isModalOpen, Modal, openModal } from '../modals.tsx';
import { modelDisplayName } from '../models/catalog.ts';
import { videoModels } from '../models/state.ts';
import { taskInCurrentProject } from '../tasks/project-scope.ts';
import { HistoryCard, historyPlaybackUrl } from './card.tsx';
import { deleteUserVideoHistoryTasks } from './deletion.ts';
import { chooseHistoryRows, historyFilterMatches, setHistoryFilter } from './history.ts';
import { loadUserVideoHistory } from './reading.ts';
import { historyTaskExpired } from './rows.ts';
import { type HistoryTask, userVideoHistoryState as history } from './state.ts';

const DIALOG = 'userVideoHistoryModal';
/**
 * The values are those of `TaskListFilter`. Which statuses belong to each is decided by
 * `statusFits`, which also counts `reconciliation_required` as failed.
 */
const FILTERS = [
  { value: 'all', label: '全部' },
  { value: 'active', label: '生成中' },
  { value: 'succeeded', label: '已完成' },
  { value: 'failed', label: '失败' },
] as const;

/** Finds a task in the list that was last read for the expiry warning. */
type LatestRow = (taskId: string) => JsonObject | undefined;

/**
 * Used both on opening and by the refresh button. "加载更多" calls `loadUserVideoHistory` without
 * these options.
 */
const reload = (): Promise<void> => loadUserVideoHistory({ reset: true, refreshStatuses: true });

/** Drawn once; `renderUserVideoHistory` fills it. */
export const HistoryDialog = (): VNode => <Modal id={DIALOG} class="history" unsaved={false} aria-labelledby="historyTitle" />;

function Toolbar({ shown }: { shown: readonly HistoryTask[] }): VNode {
  const { loading, deleting, selectedTaskIds: selected } = history;
  // `refreshingIds` may be missing, which counts as no row being refreshed. A single row's refresh
  // is enough to lock the button for the whole list.
  const refreshing = loading || Boolean(history.refreshingIds?.size);
  // Counts only the selected rows that are shown, whereas the delete button works on the whole
  // selection. With 5 rows selected and a filter that shows just 2 of them, the checkbox is fully
  // ticked, but the button says 5 and passes on 5. With 1 of the 2 selected it would be 'mixed',
  // and an empty list stays unticked.
  const chosen = shown.filter(row => selected.has(row.taskId)).length;
  return (
    <div class="row history-bar">
      <Checkbox
        id="historySelectAll"
        label={shown.length ? `全选当前 ${shown.length} 条视频` : '没有可选择的视频'}
        checked={chosen > 0 && (chosen === shown.length || 'mixed')}
        disabled={!shown.length || deleting}
        onChange={all => chooseHistoryRows(shown, all)}
      >
        全选
      </Checkbox>
      <Filter label="视频状态" value={history.filter} choices={FILTERS} onChange={setHistoryFilter} />
      <span class="hint number" id="historyCount">
        共 {shown.length}
        {history.nextCursor && '+'} 条
      </span>
      <Button
        id="historyDeleteSelected"
        kind="quiet"
        size="s"
        class="removes end"
        disabled={!selected.size || deleting}
        onClick={() => void deleteUserVideoHistoryTasks([...selected])}
      >
        {deleting ? '删除中…' : `删除选中${selected.size ? ` (${selected.size})` : ''}`}
      </Button>
      <Button
        id="historyDeleteAll"
        kind="quiet"
        size="s"
        class="removes"
        disabled={deleting || !history.tasks.some(taskInCurrentProject)}
        onClick={() => void deleteUserVideoHistoryTasks([], { all: true })}
      >
        {deleting ? '删除中…' : '删除全部'}
      </Button>
      <Button id="historyRefresh" size="s" disabled={refreshing || deleting} onClick={() => void reload()}>
        {refreshing ? '刷新中…' : '刷新状态'}
      </Button>
    </div>
  );
}

/**
 * The order of the cases matters. Loading hides an earlier error during a new attempt, and an
 * error must come before the texts that claim there are no videos.
 */
function NoRows(): VNode {
  if (history.loading)
    return (
      <p class="blank" role="status">
        <span class="turning" />
        正在读取视频记录
      </p>
    );
  if (history.loadError)
    return (
      <Blank kind="fail" title="视频记录读取失败，请点击“刷新状态”重试。">
        {customerErrorMessage(history.loadError)}
      </Blank>
    );
  // A cursor means that the cloud has more rows, so the list can't be called empty yet. With 50
  // rows loaded and none of them failed, the filter "失败" leads to "最近 50 条记录中没有符合筛选的视频". The
  // number counts all loaded rows, including those of other projects.
  if (history.nextCursor) {
    const wanted = history.filter === 'all' ? '本项目的视频' : '符合筛选的视频';
    return <Blank title={`最近 ${history.tasks.length} 条记录中没有${wanted}`}>点击“加载更多”继续查找。</Blank>;
  }
  return (
    <Blank title={history.filter === 'all' ? '暂时没有视频记录' : '当前筛选下没有记录'}>生成完成后，视频会显示在这里。</Blank>
  );
}

function History({ latest }: { latest: LatestRow }): VNode {
  const { loading, deleting, notice } = history;
  // The toolbar gets this same array, so its count and "全选" cover exactly the rows that have a
  // card.
  const shown = history.tasks.filter(historyFilterMatches);
  // The key ties a card to its task when rows are added or removed. The address is worked out at
  // each drawing because it also depends on the upscaling service and can change while the row
  // stays the same object. Billing comes from the latest reading if that contains the task,
  // otherwise from the row.
  const card = (row: HistoryTask) => (
    <HistoryCard
      key={row.taskId}
      row={row}
      model={modelDisplayName(row.modelId || row.model, row.modelName || row.model)}
      billing={(latest(row.taskId) ?? row).billing}
      address={historyPlaybackUrl(row)}
      expired={historyTaskExpired(row)}
      selected={history.selectedTaskIds.has(row.taskId)}
      refreshing={history.refreshingIds?.has(row.taskId) ?? false}
      deleting={deleting}
    />
  );
  return (
    <>
      <DialogClose onPress={() => closeModal(DIALOG)} />
      <header>
        <h2 id="historyTitle">我的视频</h2>
        <p class="hint">云端结果有保存期限，本机文件不自动清理；API 结果从生成成功起保留 24 小时。</p>
      </header>
      <Toolbar shown={shown} />
      <div id="historyList" aria-busy={loading}>
        {shown.length ? <ul>{shown.map(card)}</ul> : <NoRows />}
        <Button id="historyMore" hidden={!history.nextCursor || loading || deleting} onClick={() => void loadUserVideoHistory()}>
          加载更多
        </Button>
      </div>
      <footer id="historyNotice">{notice && <Notice kind={history.noticeIsError ? 'fail' : 'info'}>{notice}</Notice>}</footer>
    </>
  );
}

/**
 * The history belongs to an account, so a signed-out user gets the configuration dialog instead
 * and nothing is read.
 */
export function openUserVideoHistory(): void {
  if (!authState.authenticated) {
    openConfigModal();
    return;
  }
  closeModal('configModal');
  // Draw first: opening the dialog puts the focus on a control in it.
  element(DIALOG)?.classList.remove('hidden');
  // Must follow the removal of `hidden` and precede `openModal`, which needs the controls to
  // exist.
  renderUserVideoHistory();
  openModal(DIALOG);
  // Not awaited: the dialog is already open with the rows in the store, and changes of the store
  // draw it again.
  void reload();
}

/**
 * Until `bindUserVideoHistoryUi` supplies a real lookup, this one finds nothing, and cards show
 * the billing of their own row.
 */
let latest: LatestRow = () => undefined;

/**
 * Runs after every change of the two stores and passes the whole tree to Preact, which updates the
 * existing elements. `HistoryCard` keeps this cheap for long lists.
 */
export function renderUserVideoHistory(): void {
  const dialog = element(DIALOG);
  // A closed dialog is drawn only when the list is empty, to remove its old cards.
  if (dialog && (isModalOpen(DIALOG) || !history.tasks.length)) render(<History latest={latest} />, dialog);
}

/**
 * Meant to run once at the start, when the button already exists: without the button, no click
 * listener is added. The model store is watched too, because the cards show model names.
 */
export function bindUserVideoHistoryUi(latestRow: LatestRow): void {
  latest = latestRow;
  for (const store of [history, videoModels]) store.onChange(renderUserVideoHistory);
  element('userVideoHistoryBtn')?.addEventListener('click', openUserVideoHistory);
}
