// The tab "创作使用记录".
import './activity.css';
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import type { OpenDialog } from '../../kit/design/dialog.tsx';
import { Badge } from '../../kit/design/marks.tsx';
import { Select } from '../../kit/design/select.tsx';
import { type Column, Pager, Table } from '../../kit/design/table.tsx';
import { latestRunOnly } from '../../kit/scope.ts';
import { localTime } from '../../kit/times.ts';
import { type Choices, failed, optionsOf } from '../forms/controls.tsx';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { bind, type Message, SearchField, StatusLine, submitting } from '../frame/parts.tsx';
import { openActivityDetail } from './detail.tsx';
import { ACTIONS, actionLabel, type CreativeActivityRecord, readActivity, STATES, stateLabel } from './records.ts';

/**
 * Builds the console tab that lists usage records page by page, with filters, a pager and a detail
 * dialog for one row. The state lives in variables inside createActivityTab; View draws from them,
 * and a change shows only after admin.redraw(). A search, a change of view or a page turn ends up
 * in read, which drops the old list, asks the server and stores the reply only if no later read
 * has replaced it. On leaving the tab, the running read is ended and the dialog is closed.
 */
interface ActivityPage {
  total: number;
  records: CreativeActivityRecord[];
}

/**
 * Written year-month-day with leading zeros, so that comparing strings also compares dates.
 */
const FIRST_DAY = '2026-12-06';
/**
 * Used only to work out the page count and not sent with the query, so it has to agree with the
 * page length the server uses. A total of 61 gives 3 pages.
 */
const PAGE_SIZE = 30;
const READ_LIMIT_MS = 30_000;
const VIEWS = [
  ['records', '使用记录'],
  ['scripts', '服务端剧本'],
  ['skills', '用户 SKILL'],
] as const;

/**
 * States without a colour of their own, such as unconfirmed, replayed, unlisted or an unknown
 * code, count as waiting.
 */
function badgeOf(status: string) {
  if (status === 'processing') return 'processing';
  if (status === 'failed') return 'fail';
  return ['succeeded', 'completed', 'saved', 'published'].includes(status) ? 'ok' : 'waiting';
}

export function createActivityTab(admin: AdminConsole): ConsoleTab {
  const readings = latestRunOnly();
  const filter = { view: 'records', q: '', action: '', status: '', from: FIRST_DAY, to: '' };
  let page = 1;
  let list: ActivityPage | null = null;
  let reading = false;
  let status: Message = { text: '打开后读取记录。' };
  let detail: OpenDialog | undefined;

  // Sets page and clears the list before the request goes out, so the pager already shows the
  // wanted page while rows of the former query are gone.
  async function read(wanted: number): Promise<void> {
    const turn = readings.begin();
    page = wanted;
    list = null;
    reading = true;
    status = { text: '正在读取…' };
    admin.redraw();
    try {
      const { view, q, action, from, to } = filter;
      // A start day before FIRST_DAY is raised to it, since the form is noValidate and min alone
      // doesn't stop a typed date: 2026-12-01 is sent as 2026-12-06, 2026-12-10 unchanged. The
      // status filter is read as filter.status because unpacking it above would hide the outer
      // status message that is assigned below.
      const query = { view, page, q: q.trim(), action, status: filter.status, from: from > FIRST_DAY ? from : FIRST_DAY, to };
      const reply = await readActivity<ActivityPage>(query, READ_LIMIT_MS, turn.signal);
      // An outdated run leaves without touching reading, list or status, because these now belong
      // to the newer run.
      if (!turn.current()) return;
      status = { text: `已读取 ${reply.records.length} 条。` };
      list = reply;
    } catch (error) {
      // The failure of a replaced run is dropped too, or it would overwrite the newer run's
      // message.
      if (!turn.current()) return;
      status = failed(error);
    }
    reading = false;
    admin.redraw();
  }

  // Only a change of view reads at once; action and status just update the filter and wait for the
  // form to be submitted.
  function choice(name: 'view' | 'action' | 'status', label: string, choices: Choices): VNode {
    const choose = (value: string) => {
      filter[name] = value;
      admin.redraw();
      if (name !== 'view') return;
      // Cleared so that a choice made in one view doesn't narrow the next. The search text and the
      // dates are kept.
      filter.action = filter.status = '';
      void read(1);
    };
    return <Select label={label} value={filter[name]} options={optionsOf(choices)} onChange={choose} />;
  }

  function showDetail(record: CreativeActivityRecord): void {
    // Closes the dialog opened before, so this tab has at most one open.
    detail?.close();
    detail = openActivityDetail(admin, filter.view, record);
  }

  const columns: Column<CreativeActivityRecord>[] = [
    { head: '时间', width: 160, cell: record => localTime(record.created_at) },
    { head: '使用账号', cell: record => <b>{record.loginName || record.username}</b> },
    { head: '功能 / 名称', class: 'activity-lines', cell: record => `${actionLabel(record.action)}\n${record.title}` },
    { head: '状态', width: 112, cell: record => <Badge kind={badgeOf(record.status)}>{stateLabel(record.status)}</Badge> },
    {
      head: '项目 / 原请求',
      class: 'activity-lines',
      // Missing ids are left out before joining, so a record with only a request id shows one line
      // without a blank above it, and one with neither shows a dash.
      cell: record => [record.project_id, record.request_id].filter(Boolean).join('\n') || '—',
    },
    {
      head: '操作',
      width: 88,
      cell: record => (
        <span class="row-actions">
          <Button kind="quiet" size="s" onClick={() => showDetail(record)}>
            查看详情
          </Button>
        </span>
      ),
    },
  ];

  function View(): VNode {
    // Passed to the table only once a list has arrived. Before that, and after a failed read, the
    // table gets an empty text, so it doesn't claim that there are no records.
    const none =
      filter.view === 'skills'
        ? '暂无符合日期的用户 SKILL。用户保存到库后会自动同步；旧版客户端需升级后打开个人库。'
        : '今天起暂无符合条件的记录。';
    return (
      <>
        <form class="tools" data-unsaved="false" noValidate onSubmit={submitting(() => read(1))}>
          {choice('view', '记录分类', VIEWS)}
          <SearchField label="搜索创作记录" placeholder="账号、名称或请求编号" {...bind(admin, filter, 'q')} />
          {choice('action', '功能', [['', '全部功能'], ...Object.entries(ACTIONS)])}
          {choice('status', '状态', [['', '全部状态'], ...Object.entries(STATES)])}
          <input
            class="input activity-day"
            type="date"
            min={FIRST_DAY}
            aria-label="开始日期"
            title="开始日期"
            {...bind(admin, filter, 'from')}
          />
          <input
            class="input activity-day"
            type="date"
            min={FIRST_DAY}
            aria-label="结束日期"
            title="结束日期"
            {...bind(admin, filter, 'to')}
          />
          <Button type="submit" busy={reading}>
            查询
          </Button>
        </form>
        <p class="hint">
          从 2026 年 12 月 6 日起记录。用户 SKILL
          包含已提交到服务端的内容和保存到库后自动同步的个人库；本机尚未同步的内容无法查看。
        </p>
        <Table
          label="创作使用记录"
          columns={columns}
          rows={list?.records ?? []}
          page={page}
          keyOf={record => record.id}
          busy={reading}
          empty={list ? none : ''}
        />
        <div class="admin-foot">
          <StatusLine id="creativeActivityStatus" message={status} />
          <Pager page={page} pages={Math.ceil((list?.total ?? 0) / PAGE_SIZE)} disabled={reading} onChange={read}>
            {list ? `第 ${page} 页 · 共 ${list.total} 条` : ''}
          </Pager>
        </div>
      </>
    );
  }

  return {
    View,
    // Asks again for the page last wanted, with the filter as it was left, since both outlive a
    // redraw of the tab.
    load: () => read(page),
    leave() {
      readings.end();
      detail?.close();
    },
  };
}
