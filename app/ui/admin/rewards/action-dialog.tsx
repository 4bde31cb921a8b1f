// An administrator's action on an account's balance or rewards. After a lost reply the action is kept: if the same dialog is
// opened again, it shows what was sent and sends that again.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { ledgerText } from '../../../rules/prices.ts';
import { Button } from '../../kit/design/button.tsx';
import { openDialog } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import { operationId, operationSlot, sendOnce } from '../../kit/one-time.ts';
import { messageInReply, RequestFailure, request, withUserMessage } from '../../kit/request.ts';
import { bind, type Message, StatusLine, submitting } from '../frame/parts.tsx';
import { type Accounting, REWARDS_PATH } from './accounting.ts';

const FREEZING = '冻结后禁止消费与领奖，保留充值及消费记录，允许核对退款。存在待追回奖励时不能直接解冻。';

export const ACTIONS = {
  reset_device: {
    button: '重置领奖设备',
    title: '重置领奖设备',
    text: '确认用户更换设备后，允许下次签到绑定新设备。不会清空签到记录或增加补签次数。',
  },
  freeze: { button: '冻结余额', title: '冻结账号余额', text: FREEZING },
  unfreeze: { button: '解冻余额', title: '解冻账号余额', text: FREEZING },
  reserve_refund: {
    button: '申请退款',
    title: '锁定充值退款额度',
    text: '仅锁定本订单尚未消费的实际充值余额。锁定成功后，请在支付渠道退款，再回来登记凭证。此操作不会自动向银行卡或支付账户转账。',
  },
  complete_refund: {
    button: '登记已退款',
    title: '登记支付渠道退款',
    text: '确认已在支付渠道完成退款，填入真实退款凭证编号。保存后按退款比例撤回邀请奖励。',
  },
  cancel_refund: {
    button: '取消锁定',
    title: '取消退款锁定',
    text: '仅在尚未向用户支付退款时取消。锁定余额将按原充值来源恢复。',
  },
  recover: {
    button: '核对追回',
    title: '追回退回的赠送余额',
    text: '仅从此笔奖励因任务失败退回的余额中追偿，不扣实际充值。没有退回余额时，保留待追回与冻结状态。',
  },
  revoke: {
    button: '撤销赠送',
    title: '撤销这笔赠送',
    text: '请先核实违规证据。仅撤销本笔赠送；已消费部分标为待追回并冻结余额，不扣成负数。',
  },
  approve: {
    button: '审核放行',
    title: '审核邀请奖励',
    text: '账号或订单状态异常。请确认非自邀、非多账号套利，且未退款后再放行。',
  },
};

/**
 * What the caller asks for. The amount in cents is the upper limit for a refund request and has no
 * effect on the other actions.
 */
export interface AskedAction {
  action: keyof typeof ACTIONS;
  target?: { orderId: string } | { refundId: string } | { grantId: string };
  refundableCents?: number;
  /** Shown instead of the action's usual text. */
  text?: string;
}

/**
 * Serves both as the request's body and as the record kept for a repeat, so everything needed to
 * send the action again must be in it.
 */
interface RewardAdminAction {
  id: string;
  username: string;
  action: string;
  reason: string;
  cents?: number;
  proof?: string;
}

const UNCONFIRMED = '操作未确认';
/** With these statuses the cloud refuses before it looks at the action. So they don't tell whether an earlier try was booked. */
const EARLY_REFUSALS = [401, 403, 408, 429];

async function send(json: RewardAdminAction): Promise<void> {
  const reply = await request(REWARDS_PATH, {
    method: 'POST',
    json,
    message: messageInReply,
    fallback: UNCONFIRMED,
    unreadableText: UNCONFIRMED,
  });
  // This isn't a RequestFailure, so isRefusal returns false for it and the outcome counts as
  // unknown.
  if (reply.ok !== true) throw new Failure(UNCONFIRMED);
}

/**
 * Decides whether a failed try is settled, meaning the action was surely not booked. The reply
 * must say `ok: false` with a status below 500. A 403 settles a first try but not a repeat,
 * because the earlier try may have been booked; a 409 settles both.
 */
function isRefusal(error: unknown, again: boolean): boolean {
  if (!(error instanceof RequestFailure) || error.reply.ok !== false) return false;
  const { status = 0 } = error;
  return status < 500 && !(again && EARLY_REFUSALS.includes(status));
}

export function openAction(
  accounting: Accounting,
  username: string,
  { action, target, refundableCents = 0, text }: AskedAction,
): void {
  if (!accounting.state.books.canManage) {
    accounting.tell({ text: '当前账号可查看账务，冻结、审核与退款由超级管理员处理。' });
    return;
  }
  // The key joins user, action and target, so an unconfirmed refund of one order doesn't turn up
  // in the dialog for another order or user.
  const journal = operationSlot<RewardAdminAction>(JSON.stringify([username, action, target]), {
    lasts: 'page',
    idOf: sent => sent.id,
  });
  const kept = journal.read();
  // A repeat must go out under the id that was already sent; with a new id it would be a second
  // action.
  const id = kept?.id ?? operationId();
  // Cents are turned back into yuan for the field, so a kept 1250 shows as 12.5.
  const form = { reason: kept?.reason ?? '', yuan: kept?.cents ? String(kept.cents / 100) : '', proof: kept?.proof ?? '' };
  // `dialog` is declared further down, which works because this function first runs after that.
  // Once the dialog is closed, a redraw does nothing.
  const page = { redraw: () => dialog.open && dialog.update(body()) };
  let status: Message | null = kept && { text: '上次提交结果待确认，将按原内容核对；不会重复入账。' };
  let busy = false;
  let confirmed = false;

  // The target's id is spread into the top level of the action. Yuan are rounded to whole cents
  // because the product may be slightly off: 19.99 * 100 gives 1998.9999999999998, which becomes
  // 1999.
  const typedAction = (): RewardAdminAction => ({
    ...{ id, username, action, ...target, reason: form.reason },
    ...(action === 'reserve_refund' && { cents: Math.round(Number(form.yuan) * 100) }),
    ...(action === 'complete_refund' && { proof: form.proof }),
  });

  async function confirm(): Promise<void> {
    if (busy) return;
    // Read before sending, so a value here means that an earlier try is unconfirmed. That record
    // is sent unchanged instead of one built from the form, and isRefusal is told that this is a
    // repeat.
    const open = journal.read();
    busy = true;
    status = { text: '正在提交…' };
    page.redraw();
    try {
      await sendOnce(open ?? typedAction(), { journal, send, settles: error => isRefusal(error, open !== null) });
      // Has to be set before the dialog is finished, since onClose uses it to decide whether to
      // read the books again.
      confirmed = true;
      dialog.finish();
    } catch (error) {
      // The dialog stays open. If the action is still kept, its fields are locked and the same
      // button sends it again.
      status = { text: messageOf(withUserMessage(error), UNCONFIRMED), kind: 'fail' };
    }
    busy = false;
    page.redraw();
  }

  function body() {
    // A kept action locks the fields even when nothing is being sent, so that what is shown is
    // what a repeat will send.
    const input = { class: 'input', required: true, disabled: busy || journal.read() !== null };
    return (
      <form onSubmit={submitting(confirm)}>
        <h2>{ACTIONS[action].title}</h2>
        <p class="muted">{text || ACTIONS[action].text}</p>
        {action === 'reserve_refund' && (
          <Field label={`退款人民币金额（本订单最多 ¥${ledgerText(refundableCents / 100)}）`}>
            <input
              {...input}
              name="cents"
              type="number"
              min="0.01"
              max={refundableCents / 100}
              step="0.01"
              {...bind(page, form, 'yuan')}
            />
          </Field>
        )}
        {action === 'complete_refund' && (
          <Field label="支付渠道退款凭证编号">
            <input {...input} name="proof" maxLength={200} {...bind(page, form, 'proof')} />
          </Field>
        )}
        <Field label="操作原因">
          <textarea
            {...input}
            name="reason"
            rows={3}
            minLength={3}
            maxLength={500}
            placeholder="说明核对依据，保留可追溯记录"
            {...bind(page, form, 'reason')}
          />
        </Field>
        <StatusLine message={status} />
        <div class="actions">
          <Button disabled={busy} onClick={() => dialog.close()}>
            取消
          </Button>
          <Button kind="primary" type="submit" busy={busy}>
            确认操作
          </Button>
        </div>
      </form>
    );
  }

  const dialog = openDialog({
    id: 'rewardActionDialog',
    class: 'console-dialog',
    label: ACTIONS[action].title,
    body: body(),
    busy: () => busy,
    // A kept action isn't lost by closing, so it doesn't count as unsaved; otherwise a typed
    // reason does.
    unsaved: () => !journal.read() && form.reason !== '',
    onClose() {
      accounting.signal.removeEventListener('abort', dialog.finish);
      // If the outcome is unknown, the account's records show whether the action was booked.
      if (confirmed || journal.read()) void accounting.refresh();
    },
  });
  // Ending the accounting aborts its signal, which closes this dialog with it. onClose removes the
  // listener, so dialogs closed earlier don't stay attached to the signal.
  accounting.signal.addEventListener('abort', dialog.finish);
}
