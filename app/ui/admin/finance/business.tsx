// The tab with income, costs and profit, and with the number of credits that a user gets for one yuan.
import './finance.css';
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Notice } from '../../kit/design/marks.tsx';
import { type Column, Table } from '../../kit/design/table.tsx';
import { latestRunOnly } from '../../kit/scope.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { ActionButton, Excerpt, type Figure, Fold, Metrics, number, openConsoleDialog, submitting } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';
import { AMOUNT_INPUT, createCostForm } from './cost-form.tsx';
import { needAccountNames } from './paged-list.tsx';
import { type RechargeAuditEntry, rechargeColumns } from './recharges.tsx';

interface BusinessCost {
  id: string;
  cost_date: string;
  amount: number;
  note: string;
  actor: string;
}

/**
 * One reply fills both the cards and the two tables. Only `rate` is always there; the cards count
 * a missing `revenue` or `costs` as 0, and the tables show missing rows as an empty list.
 */
interface FinanceFigures {
  rate: number;
  canViewRecharges?: boolean;
  revenue?: number;
  costs?: number;
  consumed?: number;
  recharges?: RechargeAuditEntry[];
  costRows?: BusinessCost[];
}

/**
 * What `wrapFinanceTable` needs to draw one foldable table. `rows` may be undefined, which is the
 * case until the first reply has arrived.
 */
interface FinanceTable<Row> {
  id: string;
  title: string;
  description: string;
  columns: Column<Row>[];
  rows?: Row[];
  keyOf(row: Row, index: number): string | number;
}

const PATH = '/api/admin/finance';
const yuan = (value?: number) => `¥${number(value)}`;

export function createBusinessTab(admin: AdminConsole): ConsoleTab {
  const loads = latestRunOnly();
  // Null until the first successful read. The view uses this to tell "not read yet" from "read,
  // but empty".
  let figures: FinanceFigures | null = null;
  /** The rate that the operator has typed, or null while the field shows the cloud's rate. */
  let typedRate: string | null = null;
  const rateButton = { busy: false };
  // Only an explicit false from the cloud hides the recharges from the primary administrator.
  // Before the first reply, or when the reply leaves the member out, they count as visible; for
  // other administrators they are hidden whatever the reply says.
  const rechargesVisible = () => admin.isPrimary && figures?.canViewRecharges !== false;

  // Reads all figures anew. It runs when the tab loads and again after a rate, a new cost or a
  // deletion has been saved, so reads can overlap.
  async function loadFinance(): Promise<void> {
    const turn = loads.begin();
    // Not awaited: the figures needn't wait for the account names.
    needAccountNames(admin);
    const read = await request<FinanceFigures>(PATH);
    // A reply that a newer read has overtaken is dropped, so that older figures can't replace
    // newer ones. If the request fails, this line isn't reached and the previous figures stay.
    if (turn.current()) figures = read;
  }

  async function saveRate(): Promise<void> {
    // An untouched field has no typed text, so the rate that was read last is sent again.
    await request(PATH, { method: 'PUT', json: { rate: Number(typedRate ?? figures?.rate) } });
    await loadFinance();
    // Cleared only after the new figures are in. Done earlier, the field would fall back to the
    // old rate while the read is running. If saving or reading throws, the typed text stays in the
    // field.
    typedRate = null;
  }

  async function removeCost(cost: BusinessCost): Promise<void> {
    // Answering no ends here without an error, and nothing is sent or read again.
    if (!(await siteConfirm('确定删除这条误记成本？'))) return;
    await request(`/api/admin/costs/${encodeURIComponent(cost.id)}`, { method: 'DELETE' });
    await loadFinance();
  }

  // Builds the cards for both the tab and the detail dialog. Who may not see recharges gets two
  // cards instead of four, because the difference would give the revenue away. With a revenue of
  // 500 and costs of 120, the difference is 380.
  function cards(): Figure[] {
    const { revenue = 0, costs = 0, consumed } = figures ?? {};
    const all = [
      rechargesVisible() && { label: '已登记充值收入', value: yuan(revenue) },
      { label: '已登记成本', value: yuan(costs) },
      rechargesVisible() && { label: '账面差额', value: yuan(revenue - costs) },
      { label: '累计已扣未退余额', value: number(consumed) },
    ];
    // A hidden card is `false` in the list and is dropped here. Before the first read the labels
    // are kept but each value becomes a dash, so that the defaults of 0 don't look like real
    // figures.
    return all.filter(card => card !== false).map(card => (figures ? card : { ...card, value: '—' }));
  }

  const openProfitDetail = () =>
    openConsoleDialog(admin, {
      id: 'financeDetailDialog',
      unsaved: false,
      // A function, so the figures are looked up when the content is drawn and not when the dialog
      // is created.
      content: close => ({
        title: '利润明细',
        line: '根据后台已登记的充值、成本和余额消费计算',
        body: (
          <>
            {figures ? <Metrics id="financeDetailMetrics" figures={cards()} /> : <Notice>点击刷新后查看经营数据。</Notice>}
            <p class="hint">现金利润按已登记充值减已登记成本计算；余额折算仅用于经营参考。</p>
            <div class="actions">
              <Button onClick={close}>关闭</Button>
            </div>
          </>
        ),
      }),
    });

  // Created once per tab and not inside `View`. A new component function on each redraw would make
  // Preact mount the form afresh, and the field being typed in would lose its focus.
  const CostForm = createCostForm(admin, loadFinance);
  // Taken apart by name because this tab orders them differently: the user comes before the
  // administrator.
  const { time, user, actor, cash, rate, amount, note } = rechargeColumns(admin, '充值（元）');
  const costColumns: Column<BusinessCost>[] = [
    { head: '日期', width: 156, cell: cost => cost.cost_date },
    { head: '金额（元）', right: true, width: 120, cell: cost => number(cost.amount) },
    { head: '备注', class: 'note', cell: cost => <Excerpt text={cost.note} /> },
    { head: '操作人', width: 140, cell: cost => cost.actor },
    {
      head: '操作',
      width: 72,
      // The delete button appears for the primary administrator on each row, and for others only
      // on costs recorded under their own username.
      cell: cost =>
        admin.isPrimary || cost.actor === admin.username ? (
          <div class="row-actions">
            <ActionButton admin={admin} kind="quiet" size="s" class="removes" run={() => removeCost(cost)}>
              删除
            </ActionButton>
          </div>
        ) : (
          '—'
        ),
    },
  ];

  // The row count appears in the heading only after a read. Until then the hint is the bare
  // description and the empty text says that nothing has been read, since 0 rows would be
  // misleading.
  function wrapFinanceTable<Row>(list: FinanceTable<Row>): VNode {
    const { id, title, description, columns, rows = [], keyOf } = list;
    return (
      <Fold class="finance-disclosure" title={<b>{title}</b>} hint={figures ? `${rows.length}条 · ${description}` : description}>
        <Table id={id} label={title} columns={columns} rows={rows} keyOf={keyOf} empty={figures ? '暂无记录' : '尚未读取'} />
      </Fold>
    );
  }

  function View() {
    return (
      <div class="admin-scroll">
        <div class="admin-group">
          <Metrics id="financeMetrics" figures={cards()} />
          <div class="row">
            <p class="hint" id="financeVisibilityNotice">
              {admin.isPrimary
                ? '充值收入和成本仅统计已登记记录。账面差额不代表完整利润。'
                : '充值记录及充值收入仅超级管理员可见。此处可查看成本和任务扣款统计。'}
            </p>
            {admin.isPrimary && (
              <Button size="s" class="end" id="financeDetailButton" onClick={openProfitDetail}>
                利润明细
              </Button>
            )}
          </div>
        </div>
        <div class="finance-forms">
          <form class="admin-group card" onSubmit={submitting(() => admin.runButton(rateButton, saveRate))}>
            <h2>充值兑换比例</h2>
            <div class="form-row">
              <Field label="余额 / 1 元">
                <input
                  {...AMOUNT_INPUT}
                  value={typedRate ?? figures?.rate ?? ''}
                  onInput={event => {
                    // From the first keystroke the typed text takes precedence over the cloud's
                    // rate, even when it is empty, because `??` passes over null and undefined
                    // only.
                    typedRate = event.currentTarget.value;
                  }}
                />
              </Field>
              <Button type="submit" busy={rateButton.busy}>
                保存比例
              </Button>
            </div>
            <p class="hint">历史充值保留当时的兑换比例。</p>
          </form>
          <CostForm />
        </div>
        <div class="admin-group">
          {rechargesVisible() && (
            <section id="rechargeHistorySection">
              {wrapFinanceTable({
                id: 'rechargeTable',
                title: '最近充值记录',
                description: '金额、兑换比例和到账余额均按充值当时的数据保存',
                columns: [time, user, actor, cash, rate, amount, note],
                rows: figures?.recharges,
                // Recharge entries have no id in their type, so the position serves as the key.
                keyOf: (_, index) => index,
              })}
            </section>
          )}
          {wrapFinanceTable({
            id: 'costTable',
            title: '最近成本记录',
            description: '最近记录，仅允许删除自己误记的成本',
            columns: costColumns,
            rows: figures?.costRows,
            keyOf: cost => cost.id,
          })}
        </div>
      </div>
    );
  }

  return { View, load: loadFinance };
}
