// The calls of the public API: their totals, and a list.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { customerErrorMessage, publicNoticeText } from '../../../../rules/notice.ts';
import { safePlaybackVideoUrl } from '../../../../rules/playback.ts';
import { type JsonObject, objectOf, stringOf } from '../../../../rules/records.ts';
import { taskDiagnostic } from '../../../../rules/task-diagnostic.ts';
import { copyText } from '../../../kit/copy.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Search } from '../../../kit/design/field.tsx';
import { Badge, Blank } from '../../../kit/design/marks.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { capture } from '../../../kit/scope.ts';
import { signedInName } from '../../account/state.ts';
import type { Notify } from '../../downloads/single.ts';
import { element } from '../../elements.ts';
import { statusFits } from '../../history/history.ts';
import { historyTaskExpired, historyTaskStatus, normalizeHistoryTask, timeOf } from '../../history/rows.ts';
import { modelDisplayName } from '../../models/catalog.ts';
import { openVideoPreview } from '../../player/player.tsx';
import { downloadUserHistoryVideo } from '../../player/results.ts';
import type { TaskListFilter } from '../../tasks/selection.ts';
import { amountText, isAmount } from '../numbers.ts';
import { type ApiRecords, apiRowId } from './records.ts';

/**
 * Badge kind and label for each status that `historyTaskStatus` returns. `Call` unpacks the pair
 * without a fallback, so a new status needs an entry here.
 */
const STATES = {
  succeeded: ['ok', '生成成功'],
  failed: ['fail', '生成失败'],
  reconciliation_required: ['waiting', '待核对'],
  queued: ['waiting', '排队中'],
  processing: ['processing', '生成中'],
} as const;

const FILTERS = [
  { value: 'all', label: '全部状态' },
  { value: 'active', label: '进行中' },
  { value: 'succeeded', label: '已完成' },
  { value: 'failed', label: '失败 / 待核对' },
] as const;

/**
 * Shared by the totals and the list, so a tile's count equals the number of rows its filter shows
 * when the search is empty.
 */
const fits = (row: JsonObject, filter: TaskListFilter): boolean => statusFits(historyTaskStatus(row.status), filter);
/**
 * Left untyped because the charge may not be known yet. Callers test it with `isAmount` before
 * they add or show it.
 */
const chargeOf = (row: JsonObject): unknown => objectOf(row.billing).actual;

/**
 * Sums up only the API rows read so far, so the figures grow as more pages are loaded.
 */
export function ApiTotals({ records }: { records: ApiRecords }): VNode {
  const rows = records.apiRows();
  const charges = rows.map(chargeOf);
  // Before the first successful read a dash is shown, since a zero would claim that there are no
  // calls.
  const known = (text: string) => (records.state.loaded ? text : '—');
  const count = (filter: TaskListFilter) => known(amountText(rows.filter(row => fits(row, filter)).length));
  // A partial sum would look final, so a single row without an amount withholds it: charges of 2
  // and 3 give 5, while 2 and an unknown one give the waiting text. With no rows the sum is 0.
  const charged = charges.every(isAmount) ? amountText(charges.reduce((sum, amount) => sum + amount, 0)) : '待同步';
  // The balance is the text that the page's `creditText` element holds at this render, not a
  // figure from the records. Signed out, or with that element empty or absent, the tile shows a
  // dash.
  const tiles = [
    ['当前账户余额', (signedInName() && element('creditText')?.textContent) || '—', '网页与 API 共用'],
    ['已加载 API 任务', count('all'), '仅统计下方已读取记录'],
    ['已完成', count('succeeded'), '已加载 API 记录'],
    ['进行中', count('active'), '已加载 API 记录'],
    ['失败 / 待核对', count('failed'), '已加载 API 记录'],
    ['实际扣费', known(charged), '已加载 API 记录的余额扣费'],
  ];
  return (
    <dl class="card api-totals">
      {tiles.map(([label, value, note]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd class="number">{value}</dd>
          <dd class="hint">{note}</dd>
        </div>
      ))}
    </dl>
  );
}

async function copyDiagnostic(row: JsonObject, say: Notify): Promise<void> {
  // Captured before the wait, so that the message is dropped if another account has signed in by
  // the time copying ends.
  const scope = capture(signedInName);
  try {
    await copyText(taskDiagnostic(row));
    if (scope.current()) say('排错信息已复制，未包含 Key、素材地址、提示词或上游原文');
  } catch {
    if (scope.current()) say('复制失败，请稍后重试', true);
  }
}

function Call({ row, say }: { row: JsonObject; say: Notify }): VNode {
  const status = historyTaskStatus(row.status);
  const [badge, label] = STATES[status];
  // Rows may carry either spelling of the creation time. A time that can't be determined is shown
  // as not recorded.
  const time = timeOf(row.createdAt ?? row.created_at);
  // An empty `modelId` falls back to `model` too, which `??` would not do.
  const modelId = row.modelId || row.model;
  // Absent parts become empty strings and are filtered out when joined: 16:9, 5 and 720p give
  // `16:9 · 5 秒 · 720p`, and without a ratio `5 秒 · 720p`. A duration of 0 is left out as well.
  const spec = [stringOf(row.ratio), row.duration ? `${stringOf(row.duration)} 秒` : '', stringOf(row.resolution)];
  const charge = chargeOf(row);
  // An expired task loses its preview and download buttons even if it succeeded and still has a
  // URL. The diagnostic button stays for every row.
  const expired = historyTaskExpired(row);
  // The row is normalized only on a click, and its URL goes through `safePlaybackVideoUrl` before
  // it reaches the player.
  const preview = () => {
    const task = normalizeHistoryTask(row);
    openVideoPreview(safePlaybackVideoUrl(task.videoUrl), task.taskId);
  };
  return (
    <li class="card api-call">
      <header class="row">
        <Badge kind={badge}>{label}</Badge>
        <b class="one-line">{modelId || row.modelName ? modelDisplayName(modelId, row.modelName) : '未记录模型'}</b>
        <time class="end hint number">{time ? new Date(time).toLocaleString('zh-CN', { hour12: false }) : '时间未记录'}</time>
      </header>
      <p class="said">{stringOf(row.prompt) || '未记录提示词'}</p>
      {statusFits(status, 'failed') && Boolean(row.error) && <p class="api-error">{customerErrorMessage(row.error)}</p>}
      <p class="facts number">
        <span>{spec.filter(Boolean).join(' · ') || '规格未记录'}</span>
        <span>{isAmount(charge) ? `实际扣费 ${amountText(charge)} 余额` : '扣费待同步'}</span>
        {expired && <span>已过期</span>}
      </p>
      <code class="hint">{apiRowId(row)}</code>
      <div class="task-actions">
        {status === 'succeeded' && Boolean(row.videoUrl) && !expired && (
          <>
            <Button kind="quiet" size="s" onClick={preview}>
              预览视频
            </Button>
            <Button kind="quiet" size="s" onClick={() => void downloadUserHistoryVideo(normalizeHistoryTask(row), say)}>
              下载视频
            </Button>
          </>
        )}
        <Button kind="quiet" size="s" onClick={() => void copyDiagnostic(row, say)}>
          复制排错信息
        </Button>
      </div>
    </li>
  );
}

/**
 * The order of the checks decides what is said: being signed out hides an old error, and an error
 * hides the counts. A background refresh keeps the counts visible instead of announcing a read.
 */
function noticeOf(records: ApiRecords): string {
  const { rows, total, cursor, loading, background, error } = records.state;
  if (!signedInName()) return '登录后查看 API 调用记录。';
  if (error) return publicNoticeText(error);
  if (loading && !background) return '正在读取任务记录…';
  // The first figure covers all tasks of the account that were read, the last only those from the
  // API. With 200 of 350 read and 100 from the API, it says `已读取 200 / 350 条账户任务，其中 100 条来自 API。`;
  // the total is left out while it is null.
  const read = `已读取 ${rows.size}${total === null ? '' : ` / ${total}`} 条账户任务，其中 ${records.apiRows().length} 条来自 API。`;
  // A cursor means that further pages exist. The reminder to download in time appears only after
  // the last one.
  return read + (cursor ? '还有更多记录可继续加载。' : '任务及生成结果保留 24 小时，请及时下载。');
}

/**
 * The searchable text of a row in lower case, to match the lowered search term. The fields are
 * joined by spaces, so a term can span the end of one and the start of the next.
 */
const wordsOf = (row: JsonObject): string =>
  [apiRowId(row), row.modelName, row.modelId || row.model, row.prompt].map(stringOf).join(' ').toLowerCase();

/**
 * Search and filter are local and work on loaded rows only; neither starts a request. A refresh is
 * left to the caller, while loading more continues here from the cursor. Both buttons are disabled
 * during a read, so neither can start a second one.
 */
export function ApiCalls({ records, say, refresh }: { records: ApiRecords; say: Notify; refresh(): void }): VNode {
  const [search, setSearch] = useState('');
  const [filter, setFilter] = useState<TaskListFilter>('all');
  const { cursor, loaded, loading, background, error } = records.state;
  const wanted = search.trim().toLowerCase();
  // An empty search matches every row, because every string includes the empty string.
  const shown = records.apiRows().filter(row => fits(row, filter) && wordsOf(row).includes(wanted));
  // Tells apart a search or filter without a match, an account whose loaded records hold no API
  // task, and records that haven't been loaded yet.
  const none = wanted || filter !== 'all' ? '没有匹配的 API 记录' : loaded ? '已加载记录中暂无 API 任务' : 'API 调用记录';
  return (
    <section class="api-calls" aria-labelledby="apiCallsTitle">
      <header>
        <h3 id="apiCallsTitle">API 调用记录</h3>
        <p id="studioApiNotice" class={error ? 'api-error' : 'hint'} role="status">
          {noticeOf(records)}
        </p>
      </header>
      <div class="row">
        <Search label="搜索 API 调用记录" placeholder="搜索任务 ID、模型或提示词" value={search} onChange={setSearch} />
        <Select<TaskListFilter> label="任务状态" value={filter} options={FILTERS} onChange={setFilter} />
        <Button icon="refresh-cw" disabled={loading || !signedInName()} onClick={refresh}>
          刷新
        </Button>
      </div>
      <ul id="studioApiList">
        {shown.map(row => (
          <Call key={apiRowId(row)} row={row} say={say} />
        ))}
      </ul>
      {!shown.length && (!loading || background) && (
        <Blank kind={error ? 'fail' : 'empty'} title={none}>
          {error ? '请点击刷新重试。' : '通过 API Key 创建的视频会显示在这里。'}
        </Blank>
      )}
      {cursor && (
        <Button disabled={loading} onClick={() => void records.loadApiTasks(false)}>
          {loading ? '正在加载…' : '继续加载账户记录'}
        </Button>
      )}
    </section>
  );
}
