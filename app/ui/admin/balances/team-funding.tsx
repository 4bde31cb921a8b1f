// Books money that a studio has paid for its team's wallet. Each funding is recorded before it is sent, so that it isn't booked
// twice, even after a restart.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { operationId, operationSlot, sendOnce } from '../../kit/one-time.ts';
import { RequestFailure } from '../../kit/request.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { localTime } from '../../kit/times.ts';
import type { AdminConsole } from '../frame/console.ts';
import { bind, type Message, number, openConsoleDialog, StatusLine, submitting } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';
import { nameIn } from '../users/accounts.ts';
import { MONEY_LIMIT_MS, nothingBooked, updateShownBalance } from './credit-dialog.tsx';

const RETRY_NOTE = '上次充值尚未确认，请重试原充值。';

interface EarlierFunding {
  id: string;
  createdAt?: string;
  amount?: number;
}

interface PendingTeamFunding {
  id: string;
  amount: number;
  note: string;
  /** Set when the operator has said that this funding doesn't repeat the one with this id. */
  confirmPreviousId?: string;
  /** An earlier funding that may be the same one. The operator hasn't answered yet whether it is. */
  previousFunding?: EarlierFunding;
}

function earlierFundingIn(error: unknown): EarlierFunding | undefined {
  if (!(error instanceof RequestFailure) || error.code !== 'recent_team_funding') return undefined;
  const previous = objectOf(error.reply.previous);
  return typeof previous.id === 'string' ? { ...previous, id: previous.id } : undefined;
}

export function openAgentFund(admin: AdminConsole, studio: string, tell: (message: Message) => void): void {
  const journal = operationSlot<PendingTeamFunding>(storedKeys.teamFunding(admin.username, studio), {
    lasts: 'lasting',
    idOf: funding => funding.id,
    accepts: record => typeof record.id === 'string',
    unwritable: '请允许浏览器存储操作记录后重试',
  });
  const name = nameIn(admin.data, studio);
  const form = { amount: '', note: '' };
  let open: PendingTeamFunding | null = null;
  let busy = false;

  /** Puts the recorded funding into the form, because the button would send that one. Another window may have recorded it. */
  function showRecord(): void {
    open = journal.read();
    if (open) Object.assign(form, { amount: String(open.amount), note: open.note ?? '' });
  }
  showRecord();
  let status: Message = { text: open ? RETRY_NOTE : '' };

  async function send(funding: PendingTeamFunding): Promise<number> {
    const path = `/api/admin/agents/${encodeURIComponent(studio)}/wallet`;
    open = funding;
    try {
      const { wallet } = await request(path, { method: 'POST', json: funding, timeoutMs: MONEY_LIMIT_MS });
      if (typeof wallet !== 'number' || !Number.isFinite(wallet)) throw new Failure('未收到有效余额，请重试原充值');
      return wallet;
    } catch (error) {
      const previousFunding = earlierFundingIn(error);
      if (previousFunding) journal.write({ ...funding, previousFunding });
      throw error;
    }
  }

  /** Drops the funding: the cloud has booked nothing. Keeps it if another window has confirmed and sent it by now. */
  function giveUp(): void {
    const kept = journal.read();
    if (kept?.previousFunding) journal.clear(kept);
    showRecord();
    status = { text: open ? RETRY_NOTE : '' };
  }

  /** Returns the funding to send, or null if the operator doesn't confirm that it is another payment. */
  async function confirmed({ previousFunding: earlier, ...funding }: PendingTeamFunding): Promise<PendingTeamFunding | null> {
    if (!earlier) return funding;
    const before = `账户“${name}”在 ${localTime(earlier.createdAt)} 已充值 ${number(earlier.amount)}。`;
    const another = await siteConfirm({
      variant: 'notice',
      title: '确认是另一笔充值',
      description: `${before}本次会另外增加 ${number(funding.amount)}，不是重试上一笔。`,
      confirmText: '确认另充一笔',
    });
    return another ? { ...funding, confirmPreviousId: earlier.id } : null;
  }

  async function submit(): Promise<void> {
    if (busy) return;
    const amount = Number(form.amount);
    busy = true;
    status = { text: '正在保存…' };
    admin.redraw();
    try {
      if (!Number.isSafeInteger(amount) || amount <= 0) throw new Failure('充值余额必须为大于 0 的整数');
      const funding = await confirmed(open ?? { id: operationId(), amount, note: form.note });
      status = { text: '正在保存…' };
      if (!funding) giveUp();
      else {
        const agentBalance = await sendOnce(funding, { journal, send, settles: nothingBooked });
        updateShownBalance(admin.data, studio, { agentBalance });
        dialog.finish();
        tell({ text: `账户“${name}”充值成功，当前可分配余额：${number(agentBalance)}`, kind: 'ok' });
      }
    } catch (error) {
      status = { text: messageOf(error), kind: 'fail' };
      // While the outcome is unknown, keep this funding as the one to send, even if another window has removed its record.
      if (nothingBooked(error) || journal.read()) showRecord();
    }
    busy = false;
    admin.redraw();
  }

  function buttonText(): string {
    if (busy) return '正在保存…';
    if (open?.previousFunding) return '核对后另充一笔';
    return open ? '重试原充值' : '确认充值';
  }

  const dialog = openConsoleDialog(admin, {
    id: 'agentFundDialog',
    busy: () => busy,
    // The note of an operation that was sent is kept.
    unsaved: () => !open && form.note !== '',
    content: close => ({
      title: '团队充值',
      line: '请核实已收款；此入口按实际充值入账并计算邀请奖励，赠送请使用余额调整',
      body: (
        <form onSubmit={submitting(submit)}>
          <div class="balance-summary">
            <p>
              账户：<b>{name}</b>
            </p>
            <p>
              当前可分配余额：<b class="number">{number(admin.data.user(studio)?.agentBalance)}</b>
            </p>
          </div>
          <Field label="充值金额（元）">
            <input
              class="input"
              type="number"
              min="1"
              max="100000000"
              required
              disabled={busy || !!open}
              {...bind(admin, form, 'amount')}
            />
          </Field>
          <Field label="备注（可选）">
            <input class="input" maxLength={500} disabled={busy || !!open} {...bind(admin, form, 'note')} />
          </Field>
          <StatusLine message={status} />
          <div class="actions">
            <Button disabled={busy} onClick={close}>
              取消
            </Button>
            <Button kind="primary" type="submit" busy={busy}>
              {buttonText()}
            </Button>
          </div>
        </form>
      ),
    }),
  });
}
