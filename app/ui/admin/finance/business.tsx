// What came in, what it cost, and how much balance a yuan buys.
import './finance.css';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Notice } from '../../kit/design/marks.tsx';
import { type Column, Table } from '../../kit/design/table.tsx';
import { latest } from '../../kit/scope.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { ActionButton, type Figure, Fold, Metrics, number, openConsoleDialog, submitting } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';
import { AMOUNT_INPUT, createCostForm } from './cost-form.tsx';
import { needAccountNames } from './paged-list.tsx';
import { type Recharge, rechargeColumns } from './recharges.tsx';

interface BusinessCost {
  id: string;
  cost_date: string;
  amount: number;
  note: string;
  actor: string;
}

interface FinanceFigures {
  rate: number;
  canViewRecharges?: boolean;
  revenue?: number;
  costs?: number;
  consumed?: number;
  recharges?: Recharge[];
  costRows?: BusinessCost[];
}

const PATH = '/api/admin/finance';
const yuan = (value?: number) => `¥${number(value)}`;

export function createBusinessTab(admin: AdminConsole): ConsoleTab {
  const loads = latest();
  let figures: FinanceFigures | null = null;
  /** Null while the field shows the cloud's rate. */
  let typedRate: string | null = null;
  let savingRate = false;
  const rechargesVisible = () => admin.isPrimary && figures?.canViewRecharges !== false;

  async function loadFinance(): Promise<void> {
    const turn = loads.begin();
    needAccountNames(admin);
    const read = await request<FinanceFigures>(PATH);
    if (turn.current()) figures = read;
  }

  async function saveRate(): Promise<void> {
    if (savingRate) return;
    savingRate = true;
    await admin.attempt(async () => {
      await request(PATH, { method: 'PUT', json: { rate: Number(typedRate ?? figures?.rate) } });
      await loadFinance();
      typedRate = null;
    });
    savingRate = false;
    admin.redraw();
  }

  async function removeCost(cost: BusinessCost): Promise<void> {
    if (!(await siteConfirm('确定删除这条误记成本？'))) return;
    await request(`/api/admin/costs/${encodeURIComponent(cost.id)}`, { method: 'DELETE' });
    await loadFinance();
  }

  function cards(): Figure[] {
    const { revenue = 0, costs = 0, consumed } = figures ?? {};
    const all = [
      rechargesVisible() && { label: '已登记充值收入', value: yuan(revenue) },
      { label: '已登记成本', value: yuan(costs) },
      rechargesVisible() && { label: '账面差额', value: yuan(revenue - costs) },
      { label: '累计已扣未退余额', value: number(consumed) },
    ];
    return all.filter(card => card !== false).map(card => (figures ? card : { ...card, value: '—' }));
  }

  const openProfitDetail = () =>
    openConsoleDialog(admin, {
      id: 'financeDetailDialog',
      content: dismiss => ({
        title: '利润明细',
        line: '根据后台已登记的充值、成本和余额消费计算',
        body: (
          <>
            {figures ? <Metrics id="financeDetailMetrics" figures={cards()} /> : <Notice>点击刷新后查看经营数据。</Notice>}
            <p class="hint">现金利润按已登记充值减已登记成本计算；余额折算仅用于经营参考。</p>
            <div class="actions">
              <Button onClick={dismiss}>关闭</Button>
            </div>
          </>
        ),
      }),
    });

  const CostForm = createCostForm(admin, loadFinance);
  const { time, user, actor, cash, rate, amount, note } = rechargeColumns(admin, '充值（元）');
  const costColumns: Column<BusinessCost>[] = [
    { head: '日期', width: 156, cell: cost => cost.cost_date },
    { head: '金额（元）', right: true, width: 120, cell: cost => number(cost.amount) },
    { head: '备注', class: 'note', cell: cost => cost.note },
    { head: '操作人', width: 140, cell: cost => cost.actor },
    {
      head: '操作',
      width: 72,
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

  function View() {
    const { recharges = [], costRows = [] } = figures ?? {};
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
          <form class="admin-group card" onSubmit={submitting(saveRate)}>
            <h2>充值兑换比例</h2>
            <div class="form-row">
              <Field label="余额 / 1 元">
                <input
                  {...AMOUNT_INPUT}
                  value={typedRate ?? figures?.rate ?? ''}
                  onInput={event => {
                    typedRate = event.currentTarget.value;
                  }}
                />
              </Field>
              <Button type="submit" busy={savingRate}>
                保存比例
              </Button>
            </div>
            <p class="hint">历史充值保留当时的兑换比例。</p>
          </form>
          <CostForm />
        </div>
        <div class="admin-group">
          {rechargesVisible() && (
            <Fold
              id="rechargeHistorySection"
              class="finance-disclosure"
              title={<b>最近充值记录</b>}
              hint={`${recharges.length}条 · 金额、兑换比例和到账余额均按充值当时的数据保存`}
            >
              <Table
                id="rechargeTable"
                label="最近充值记录"
                columns={[time, user, actor, cash, rate, amount, note]}
                rows={recharges}
                keyOf={(_, index) => index}
                empty="暂无记录"
              />
            </Fold>
          )}
          <Fold
            class="finance-disclosure"
            title={<b>最近成本记录</b>}
            hint={`${costRows.length}条 · 最近记录，仅允许删除自己误记的成本`}
          >
            <Table
              id="costTable"
              label="最近成本记录"
              columns={costColumns}
              rows={costRows}
              keyOf={cost => cost.id}
              empty="暂无记录"
            />
          </Fold>
        </div>
      </div>
    );
  }

  return { View, load: loadFinance };
}
