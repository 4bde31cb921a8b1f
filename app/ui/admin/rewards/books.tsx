// The records of one account: its balance by source, and seven lists.
import type { VNode } from 'preact';
import { ledgerText } from '../../../rules/prices.ts';
import { own } from '../../../rules/records.ts';
import { copyText } from '../../kit/copy.ts';
import { Button } from '../../kit/design/button.tsx';
import { Notice } from '../../kit/design/marks.tsx';
import { type Column, Table } from '../../kit/design/table.tsx';
import { localTime } from '../../kit/times.ts';
import { Amount, Fold, Metrics } from '../frame/parts.tsx';
import type { Accounting, RewardAccountDetail } from './accounting.ts';
import { ACTIONS, type AskedAction, openAction } from './action-dialog.tsx';

/**
 * The order of the entries is the order of the balance figures at the top of the records. The keys
 * are compared with the source codes of balances and also label the grants. A balance whose source
 * has no entry here is left out of the figures.
 */
const SOURCES = {
  cash: '实际充值',
  signin: '签到赠送',
  invite: '邀请赠送',
  admin: '管理赠送',
  transfer: '团队转入',
  marketplace: '模板销售收入',
  legacy: '历史待核对',
};
const MOVEMENTS = {
  grant: '赠送',
  paid: '充值',
  consume: '消费',
  refund: '任务退回',
  cash_refund: '现金退款锁定',
  refund_cancel: '取消退款',
  revoke: '撤销赠送',
  transfer: '团队划转',
  change: '余额调整',
};
const AUDITED = {
  freeze: '冻结',
  unfreeze: '解冻',
  revoke: '撤销赠送',
  approve: '审核通过',
  reserve_refund: '锁定退款',
  complete_refund: '确认退款',
  cancel_refund: '取消退款',
};
const REFUND_STATES = { reserved: '已锁定，待渠道退款', completed: '已退款', cancelled: '已取消' };
const REFERRAL_STATES = { review: '异常待审核', granted: '已发放', cancelled: '已取消' };

/**
 * A code without a label is shown as it stands, so an unfamiliar kind, action or state stays
 * readable instead of leaving a blank.
 */
const labelIn = (labels: Record<string, string>, code: string) => own(labels, code) ?? code;
/**
 * Expects an amount in yuan. Balances by source and the recovery of a grant are passed in
 * directly; order and refund amounts in cents and wallet amounts in units go through the two
 * converters below.
 */
const yuan = (amount: number) => (
  <span class="amount">
    ¥<Amount value={amount} form={ledgerText} />
  </span>
);
/**
 * 100 cents make one yuan: 1250 cents become 12.5.
 */
const ofCents = (cents: number) => yuan(cents / 100);
/**
 * One yuan is 1,000,000 units, so 2,500,000 units become 2.5. Mixing this up with the converter
 * for cents would be wrong by a factor of 10,000.
 */
const ofUnits = (units: number) => yuan(units / 1_000_000);

function List<Row>({
  title,
  rows = [],
  columns,
  open,
}: {
  title: string;
  /**
   * A list that is undefined in the detail counts as empty: the hint says 0 records and the table
   * shows its empty text. Rows are keyed by position, so they need no id of their own.
   */
  rows?: Row[];
  columns: Column<Row>[];
  open?: boolean;
}): VNode {
  return (
    <Fold class="card" title={<b>{title}</b>} hint={`${rows.length} 条记录`} open={open}>
      <Table label={title} columns={columns} rows={rows} keyOf={(_, index) => index} empty="暂无记录" />
    </Fold>
  );
}

/**
 * Draws everything from the detail it is given and changes nothing itself: each operation button
 * only opens a dialog. For an account with refundOnly set, freezing, device reset, grant actions
 * and referral approval disappear, while the cash refund buttons stay.
 */
export function Books({ accounting, detail }: { accounting: Accounting; detail: RewardAccountDetail }): VNode {
  const { username, refundOnly, frozen, sources = [] } = detail;

  // The action code picks the button text and serves as the key, which is needed where two of
  // these buttons stand in one array, as for a reserved refund.
  const button = (asked: AskedAction) => (
    <Button key={asked.action} size="s" onClick={() => openAction(accounting, username, asked)}>
      {ACTIONS[asked.action].button}
    </Button>
  );
  // Both outcomes end in a status message. The failure handler matters because the click handler
  // does not wait for this promise, so a rejection would otherwise go unhandled.
  const copy = (text: string) =>
    copyText(text).then(
      () => accounting.tell({ text: '已复制', kind: 'ok' }),
      () => accounting.tell({ text: '复制失败，请手动复制', kind: 'fail' }),
    );
  const copyable = (text: string) => (
    <button type="button" class="copy" onClick={() => copy(text)}>
      {text}
    </button>
  );

  // The order of the tests decides: refundOnly hides every action, and an outstanding recovery
  // takes precedence over a revocation. With no recovery, a grant of 5,000,000 units with
  // 2,000,000 revoked can still be revoked; once 5,000,000 are revoked, only the text for a
  // finished revocation remains.
  function grantAction({ id, recovery, units, revoked_units }: NonNullable<RewardAccountDetail['grants']>[number]) {
    if (refundOnly) return '—';
    if (recovery > 0) return button({ action: 'recover', target: { grantId: id } });
    return revoked_units < units ? button({ action: 'revoke', target: { grantId: id } }) : '已撤销';
  }

  // Several entries of one source are added up: cash entries of 10 and 2.5 give 12.5. The sum
  // starts at 0, so a source without entries still gets a figure.
  const wallets = Object.entries(SOURCES).map(([source, label]) => ({
    label,
    value: yuan(sources.filter(one => one.source === source).reduce((sum, one) => sum + one.amount, 0)),
  }));

  return (
    <section class="admin-group reward-books">
      <div class="row">
        <h2 class="one-line">{username}</h2>
        {!refundOnly && (
          <div class="row end">
            {button({ action: 'reset_device' })}
            {button({ action: frozen ? 'unfreeze' : 'freeze' })}
          </div>
        )}
      </div>
      {refundOnly && <Notice>此账号已成为管理员，原充值款仍可核对及办理现金退款。</Notice>}
      {frozen && <Notice icon="lock">{`已冻结：${detail.reason ?? ''}`}</Notice>}
      <Metrics figures={wallets} />
      <p class="hint">赠送不计入现金退款。团队转入及历史余额须人工核对原始凭据。</p>
      <List
        title="充值订单与可退额度"
        rows={detail.orders}
        open={Boolean(detail.orders?.length)}
        columns={[
          { head: '订单', cell: order => copyable(order.id) },
          { head: '实付 / 入账', right: true, cell: order => [ofCents(order.cents), ' / ', ofUnits(order.units)] },
          { head: '当前可申请现金退款', right: true, cell: order => ofCents(order.refundable_cents) },
          {
            head: '操作',
            right: true,
            // There is no refundOnly test here, in line with the notice above that cash refunds
            // stay possible for such an account. The refundable amount is handed over in cents,
            // unconverted.
            cell: order =>
              button({ action: 'reserve_refund', target: { orderId: order.id }, refundableCents: order.refundable_cents }),
          },
        ]}
      />
      <List
        title="现金退款办理记录"
        rows={detail.refunds}
        columns={[
          { head: '编号 / 金额', cell: refund => [refund.id, ' · ', ofCents(refund.cents)] },
          { head: '状态', cell: refund => own(REFUND_STATES, refund.state) },
          { head: '凭证', cell: refund => refund.proof || '—' },
          {
            head: '操作',
            right: true,
            // Only a reserved refund has a next step, to complete or to cancel it. In any other
            // state the cell shows a dash.
            cell: ({ id, state }) =>
              state === 'reserved'
                ? (['complete_refund', 'cancel_refund'] as const).map(action => button({ action, target: { refundId: id } }))
                : '—',
          },
        ]}
      />
      <List
        title="签到与邀请赠送"
        rows={detail.grants}
        columns={[
          { head: '类型 / 时间', cell: grant => `${labelIn(SOURCES, grant.source)} · ${localTime(grant.created_at)}` },
          { head: '赠送 / 撤回', right: true, cell: grant => [ofUnits(grant.units), ' / ', ofUnits(grant.revoked_units)] },
          { head: '待追回', right: true, cell: grant => yuan(grant.recovery) },
          { head: '操作', right: true, cell: grantAction },
        ]}
      />
      <List
        title="邀请奖励与异常审核"
        rows={detail.referrals}
        columns={[
          { head: '充值订单', cell: referral => referral.order_id },
          { head: '邀请的新账号', cell: referral => referral.invitee },
          { head: '奖励 / 状态', cell: referral => [ofUnits(referral.units), ' · ', labelIn(REFERRAL_STATES, referral.state)] },
          {
            head: '审核',
            right: true,
            // Approval is offered only while the state is review. The dialog gets the referral's
            // own risk text, or the registration risk if the first is empty.
            cell: ({ state, order_id, risk, registration_risk }) =>
              state === 'review' && !refundOnly
                ? button({ action: 'approve', target: { orderId: order_id }, text: risk || registration_risk })
                : '—',
          },
        ]}
      />
      <List
        title="邀请关系"
        rows={detail.relations}
        columns={[
          { head: '邀请人', cell: relation => copyable(relation.inviter) },
          { head: '被邀请人', cell: relation => copyable(relation.invitee) },
          { head: '风控线索', cell: relation => relation.risk || '未发现同设备关联（同 IP 不直接判定违规）' },
        ]}
      />
      <List
        title="余额来源流水（最近 100 笔）"
        rows={detail.events}
        columns={[
          { head: '时间', width: 156, cell: event => localTime(event.created_at) },
          {
            head: '钱包 / 动作',
            // Every wallet value other than team is labelled as personal.
            cell: event => `${event.wallet === 'team' ? '团队' : '个人'} / ${labelIn(MOVEMENTS, event.kind)}`,
          },
          {
            head: '变动 / 余额',
            // For a change of zero or less the first item is false, which Preact renders as
            // nothing, so only increases get a plus sign.
            cell: event => [event.delta_units > 0 && '+', ofUnits(event.delta_units), ' / ', ofUnits(event.balance_units)],
          },
          { head: '关联编号', cell: event => event.reference || '历史或未分类' },
        ]}
      />
      <List
        title="管理员操作记录"
        rows={detail.audit}
        columns={[
          { head: '时间', width: 156, cell: row => localTime(row.created_at) },
          { head: '操作人', cell: row => row.actor },
          { head: '操作', cell: row => labelIn(AUDITED, row.action) },
          { head: '原因', cell: row => row.reason },
        ]}
      />
    </section>
  );
}
