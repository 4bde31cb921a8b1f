// The recharges that administrators have booked by hand. Only the super administrator sees them.
import { Button } from '../../kit/design/button.tsx';
import { type Column, Table } from '../../kit/design/table.tsx';
import { localTime } from '../../kit/times.ts';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { bind, Excerpt, Metrics, number, SearchField, submitting } from '../frame/parts.tsx';
import { taskAccountMarkup, type NamesAccount } from '../users/account-name.tsx';
import { createPagedList, type PagedReply } from './paged-list.tsx';

/**
 * One booked recharge, as used by this tab and by the business tab. `amount` is in credits and
 * `cash` in yuan.
 */
export interface RechargeAuditEntry extends NamesAccount {
  /**
   * The time may come under either spelling. The time column takes this one first and falls back
   * to the other.
   */
  createdAt?: string;
  created_at?: string;
  actor?: string;
  /**
   * Null means that no payment was recorded and is shown as such, whereas 0 is shown as a number.
   */
  cash: number | null;
  /** The number of credits for one yuan at the time of the recharge. */
  rate: number | null;
  amount: number;
  note?: string;
}

/**
 * The totals come from the cloud beside the rows. They aren't added up here, where only one page
 * of rows is at hand.
 */
interface AuditReply extends PagedReply<RechargeAuditEntry> {
  summary?: Partial<Record<'cashTotal' | 'creditsTotal' | 'adminCount' | 'userCount', number>>;
}

/** The recharge tab and the business tab show the same columns in different orders. */
export const rechargeColumns = (admin: AdminConsole, cashHead: string) =>
  ({
    time: { head: '时间', width: 156, cell: row => localTime(row.createdAt ?? row.created_at) },
    actor: { head: '操作管理员', cell: row => (row.actor ? <b>{row.actor}</b> : '—') },
    user: { head: '充值用户', cell: row => taskAccountMarkup(admin, row) },
    cash: { head: cashHead, right: true, cell: row => (row.cash === null ? '未登记' : number(row.cash)) },
    rate: { head: '当时比例', right: true, cell: row => (row.rate === null ? '—' : number(row.rate)) },
    amount: { head: '到账余额', right: true, cell: row => number(row.amount) },
    note: { head: '备注', class: 'note', cell: row => <Excerpt text={row.note} /> },
  }) satisfies Record<string, Column<RechargeAuditEntry>>;

/**
 * Searching, clearing and turning pages all go through the paged list, which also keeps the reply
 * that the metrics read.
 */
export function createRechargeAuditTab(admin: AdminConsole): ConsoleTab {
  const filters = { search: '' };
  // The search text is trimmed when a request is made, so the field keeps what was typed. The
  // cloud knows it as `q`.
  const list = createPagedList<AuditReply>(admin, '/api/admin/super/recharges', () => ({ q: filters.search.trim() }));
  // The column order here is the order of the members in `rechargeColumns`, so moving a member
  // there rearranges this table. The business tab picks its columns by name and isn't affected.
  const columns = Object.values(rechargeColumns(admin, '充值金额（元）'));

  function clear(): void {
    filters.search = '';
    // Loads at once, whereas typing in the field waits for the form to be submitted.
    void list.turnTo(1);
  }

  function View() {
    const summary = list.reply()?.summary;
    // Without a summary each figure is a dash. With one, the sign is put before the formatted
    // number, so a cash total of 50 reads ¥50.
    const figure = (label: string, value?: number, sign = '') => ({ label, value: summary ? sign + number(value) : '—' });
    return (
      <>
        <Metrics
          id="rechargeAuditMetrics"
          figures={[
            figure('充值总金额', summary?.cashTotal, '¥'),
            figure('到账总余额', summary?.creditsTotal),
            figure('操作管理员', summary?.adminCount),
            figure('充值用户', summary?.userCount),
          ]}
        />
        <form class="tools" onSubmit={submitting(() => list.turnTo(1))}>
          <SearchField label="搜索管理员、充值用户或备注" {...bind(admin, filters, 'search')} />
          <Button type="submit">搜索</Button>
          <Button kind="quiet" onClick={clear}>
            清除
          </Button>
        </form>
        <Table
          id="rechargeAuditTable"
          label="管理员充值记录"
          columns={columns}
          rows={list.reply()?.rows ?? []}
          page={list.page()}
          keyOf={(_, index) => index}
          empty={list.emptyText()}
        />
        <list.Foot note="此入口仅超级管理员可见。这里记录所有已实际入账的管理员充值，重复提交不会产生重复记录。" />
      </>
    );
  }

  // `leave` ends the running request's turn, so a late reply is ignored once the tab has been
  // left.
  return { View, load: list.load, leave: list.stop };
}
