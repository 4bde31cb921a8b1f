/*
 * Shows the team's balance movements page by page. createLedger keeps the rows, page number and
 * message in a closure; loading replaces them and asks the team page to draw, and view renders
 * from them. loadLedger passes a failure on to its caller, while reload turns it into a message.
 */
import type { VNode } from 'preact';
import { own } from '../../rules/records.ts';
import { failed, MessageLine, NO_MESSAGE, Section } from '../kit/account/account-page.tsx';
import { Button } from '../kit/design/button.tsx';
import { type Column, Pager, Table } from '../kit/design/table.tsx';
import { localTime } from '../kit/times.ts';
import { amountText, pageCount, request, type TeamPage } from './team.ts';

interface Entry {
  createdAt: string;
  username?: string;
  kind?: string;
  amount: number;
  actor?: string;
  note?: string;
}

/**
 * Some kinds share a label, such as team_allocate and agent_allocate.
 */
const KINDS = {
  team_allocate: '分配给员工',
  team_reclaim: '收回到工作室',
  team_fund: '工作室充值',
  team_fund_reversal: '误充值冲销',
  team_precision_reclaim: '分配尾差收回',
  personal_to_team: '个人余额转入团队',
  consume: '生成消费',
  refund: '生成退款',
  agent_allocate: '分配给员工',
  agent_reclaim: '收回到工作室',
  admin_fund: '管理员充值',
};
/**
 * An unlisted kind is shown as its raw code, and an empty or missing one as 其他.
 */
const ledgerKind = (kind = '') => own(KINDS, kind) ?? (kind || '其他');

const COLUMNS: Column<Entry>[] = [
  { head: '时间', class: 'number muted', cell: entry => localTime(entry.createdAt) },
  { head: '账号', cell: entry => entry.username || '—' },
  { head: '类型', cell: entry => ledgerKind(entry.kind) },
  {
    head: '余额变化',
    right: true,
    class: 'number',
    // amountText writes the minus itself, so only the plus is added: 5 becomes +5 and -5 stays -5.
    cell: ({ amount }) => (
      <b class={amount >= 0 ? 'team-income' : undefined}>{`${amount > 0 ? '+' : ''}${amountText(amount)}`}</b>
    ),
  },
  { head: '操作人', cell: entry => entry.actor || '—' },
  { head: '备注', class: 'team-text', cell: entry => entry.note || '—' },
];

export function createLedger(team: TeamPage) {
  // pages is 0 until something has been read, because pageCount returns at least 1. The pager then
  // shows a fixed text.
  let shown = { rows: [] as Entry[], page: 1, pages: 0 };
  let message = NO_MESSAGE;
  let latest = 0;

  async function loadLedger(page = shown.page): Promise<void> {
    const mine = ++latest;
    message = NO_MESSAGE;
    const {
      rows = [],
      total,
      pageSize,
    } = await request<{ rows?: Entry[]; total?: number; pageSize?: number }>(`/api/agent/ledger?page=${page}`);
    // If page 3 is asked for while page 2 is still loading, the late answer for page 2 is dropped.
    if (mine === latest) shown = { rows, page, pages: pageCount(total, pageSize) };
    team.draw();
  }

  /** Loads the ledger, and shows the error if that fails. */
  function reload(page?: number): void {
    loadLedger(page).catch(error => {
      message = failed(error);
      team.draw();
    });
  }

  const view = (): VNode => (
    <Section
      id="teamLedger"
      title="团队流水"
      about="记录工作室充值、员工余额分配、收回、生成消费与退款。"
      tools={<Button onClick={() => reload()}>刷新流水</Button>}
    >
      <MessageLine message={message} />
      <Table
        label="团队流水"
        columns={COLUMNS}
        rows={shown.rows}
        page={shown.page}
        keyOf={(_entry, index) => index}
        empty="暂无团队流水"
      />
      <Pager page={shown.page} pages={shown.pages} onChange={reload}>
        {shown.pages ? undefined : '第 1 页'}
      </Pager>
    </Section>
  );

  return { view, loadLedger, reload };
}
