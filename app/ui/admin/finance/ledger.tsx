// The tab that lists changes to the accounts' credits.
import { own } from '../../../rules/records.ts';
import { Button } from '../../kit/design/button.tsx';
import { Select } from '../../kit/design/select.tsx';
import { type Column, Table } from '../../kit/design/table.tsx';
import { localTime } from '../../kit/times.ts';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { bind, Excerpt, number, SearchField, submitting } from '../frame/parts.tsx';
import type { LedgerEntry } from '../frame/records.ts';
import { taskAccountMarkup } from '../users/account-name.tsx';
import { createPagedList, type PagedReply } from './paged-list.tsx';

/**
 * The kinds offered in the filter. `KINDS` adds those that can turn up in rows but can't be
 * chosen.
 */
const FILTERED_KINDS = { recharge: '充值', card: '卡密兑换', adjust: '余额修正', consume: '任务扣款', refund: '任务退款' };
const KINDS: Record<string, string> = {
  ...FILTERED_KINDS,
  personal_to_team: '个人余额转入团队',
  team_fund: '工作室充值',
  team_fund_reversal: '误充值冲销',
  team_precision_reclaim: '分配尾差收回',
};

/**
 * Ties the filters to a paged list. The list calls back for `filters` at each request, so a change
 * takes effect with the next load and not before.
 */
export function createLedgerTab(admin: AdminConsole): ConsoleTab {
  // Changed in place and never replaced, because the query callback and the bound search field
  // both use this object.
  const filters = { kind: '', q: '' };
  const list = createPagedList<PagedReply<LedgerEntry>>(admin, '/api/admin/ledger', () => filters);
  // The empty kind stands for no filter and comes first, as `Object.entries` keeps the order of
  // these keys. The recharge kind is offered to the primary administrator only.
  const kinds = Object.entries({ '': '全部', ...FILTERED_KINDS })
    .filter(([kind]) => admin.isPrimary || kind !== 'recharge')
    .map(([value, label]) => ({ value, label }));

  // An unknown kind is shown by its raw name. Gains get a plus sign, as in +5, while losses bring
  // their own minus. A cash value of 0 or null appears as a dash, and an entry without an actor is
  // put down to the system.
  const columns: Column<LedgerEntry>[] = [
    { head: '时间', width: 156, cell: row => localTime(row.created_at) },
    { head: '用户', width: 140, cell: row => taskAccountMarkup(admin, row) },
    { head: '类型', width: 80, cell: row => own(KINDS, row.kind) ?? row.kind },
    { head: '余额变动', right: true, width: 100, cell: row => `${row.amount > 0 ? '+' : ''}${number(row.amount)}` },
    { head: '金额（元）', right: true, width: 88, cell: row => (row.cash ? number(row.cash) : '—') },
    { head: '备注 / 任务', class: 'note', cell: row => <Excerpt text={row.note} /> },
    { head: '操作人', width: 88, cell: row => row.actor || '系统' },
  ];

  function chooseKind(kind: string): void {
    filters.kind = kind;
    // Back to the first page, since the current page number may not exist in the newly filtered
    // list.
    void list.turnTo(1);
  }

  return {
    load: list.load,
    leave: list.stop,
    // Prepares the tab for one account without loading anything. The kind is reset, or an earlier
    // choice could hide part of the account's entries, and the old rows are forgotten so that they
    // don't pass for this account's.
    showAccount(username) {
      Object.assign(filters, { kind: '', q: username });
      list.forget();
    },
    View: () => (
      <>
        <form class="tools" data-unsaved="false" onSubmit={submitting(() => list.turnTo(1))}>
          <Select id="ledgerKind" label="类型" options={kinds} value={filters.kind} onChange={chooseKind} />
          <SearchField id="ledgerSearch" label="搜索账号" {...bind(admin, filters, 'q')} />
          <Button type="submit">搜索</Button>
        </form>
        <Table
          id="ledgerTable"
          label="余额流水"
          columns={columns}
          rows={list.reply()?.rows ?? []}
          page={list.page()}
          keyOf={(_, index) => index}
          empty={list.emptyText()}
        />
        <list.Foot note="充值、卡密兑换和手工调整均记录到账户流水；任务扣款与退款使用平台已保存记录。" />
      </>
    ),
  };
}
