// Recharges or corrects a balance. After a lost reply the dialog only offers to send the same operation again, so that nothing
// is booked twice.
import './balances.css';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { money } from '../../../rules/prices.ts';
import { objectOf } from '../../../rules/records.ts';
import { sessionKeys } from '../../../rules/stored-keys.ts';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Select } from '../../kit/design/select.tsx';
import { operationId, operationSlot, refusedWith, sendOnce } from '../../kit/one-time.ts';
import type { AdminConsole } from '../frame/console.ts';
import type { ConsoleData } from '../frame/data.ts';
import { bind, type Message, number, openConsoleDialog, StatusLine, submitting } from '../frame/parts.tsx';
import { request, statusOf } from '../frame/request.ts';
import { adminAccountName, balanceOf, userPath } from '../users/accounts.ts';
import { type Change, previewOf, typedAmount } from './preview.ts';

/**
 * Also the part of the request's path that `send` passes to `userPath`.
 */
type Route = 'recharge' | 'adjust';
type Mode = Exclude<Change, 'recharge'>;

/**
 * What the journal stores before the outcome is known. It holds the whole body with its id, so a
 * retry repeats the same request instead of building a new one from the form.
 */
interface PendingCreditOperation {
  username: string;
  route: Route;
  body: { id: string; amount: number; mode?: Mode; wallet?: 'studio'; note: string };
}

export const MONEY_LIMIT_MS = 30_000;
/** After any status other than these, the cloud may have booked the operation. */
export const nothingBooked = refusedWith(400, 404);

const MODES = [
  { value: 'add', label: '增加余额' },
  { value: 'deduct', label: '扣减余额' },
  { value: 'set', label: '直接设置余额' },
] as const;
/**
 * Keyed by `Change`, so a recharge and the three modes of an adjustment share one lookup.
 */
const AMOUNT_LABELS = { recharge: '充值金额（元）', set: '设置后的可用余额', deduct: '扣减余额数量', add: '增加余额数量' };
const HEADS = {
  recharge: { title: '用户充值', line: '登记收款并按当前比例换算余额' },
  studio: { title: '老板积分管理', line: '调整老板生成及分配给员工使用的工作室积分；支持增加、扣减、直接设置，保留操作流水' },
  user: { title: '余额管理', line: '选择增加、扣减或直接设置余额，支持六位小数' },
};

/**
 * Tells the admin what to do next. Only the first case means that nothing was booked; the others
 * say that the operation is kept, and the last one covers all remaining failures, such as a lost
 * reply.
 */
function failureText(error: unknown): string {
  const status = statusOf(error);
  if (nothingBooked(error)) return messageOf(error);
  if (status === 401) return '登录已过期，请关闭弹窗并重新登录，再为此用户重试本次操作；原操作编号已保留。';
  if (status === 403) return '当前账号无操作权限，请重新登录原管理员账号后重试；原操作编号已保留。';
  if (status === 409) return `${messageOf(error)}。原操作已保留，请核对余额流水。`;
  return '提交结果待确认，请点击“重试本次操作”核对；系统不会重复加减余额。';
}

async function send({ username, route, body }: PendingCreditOperation): Promise<number> {
  const { credits } = await request(userPath(username, route), { method: 'POST', json: body, timeoutMs: MONEY_LIMIT_MS });
  // A reply without a finite number is treated as a failure, so that no invalid value is shown as
  // the confirmed balance.
  if (typeof credits !== 'number' || !Number.isFinite(credits)) throw new Failure('未收到有效余额');
  return credits;
}

/** Shows a confirmed balance without waiting for the next reading of the list. */
export function updateShownBalance(
  data: ConsoleData,
  username: string,
  balance: { credits: number } | { agentBalance: number },
): void {
  data.setUsers(data.allUsers.map(user => (user.username === username ? { ...user, ...balance } : user)));
  // Computed after `setUsers` because it sums the updated list. Only accounts with the role `user`
  // count, and unreadable credits count as 0: users with 10 and "2.5" beside a studio account give
  // 12.5.
  const credits = money(data.allUsers.reduce((sum, user) => sum + (user.role === 'user' ? Number(user.credits) || 0 : 0), 0));
  if (data.stats) data.stats = { ...data.stats, credits };
}

/**
 * Rejects, without opening the dialog, if the rate can't be read or the account isn't in the list.
 * `asked` is only a wish: an unfinished operation decides the route itself.
 */
export async function openCreditDialog(admin: AdminConsole, username: string, asked: Route, tell: (message: Message) => void) {
  // The key joins the admin and the user, so each admin has a separate unfinished operation for
  // each account.
  const journal = operationSlot<PendingCreditOperation>(sessionKeys.adminCredit(admin.username, username), {
    lasts: 'session',
    idOf: operation => operation.body.id,
    // Stored data may have any shape. A record for another user, without an id or with an unknown
    // route is not taken up as an operation to retry.
    accepts: record =>
      record.username === username && Boolean(objectOf(record.body).id) && ['recharge', 'adjust'].includes(String(record.route)),
  });
  let open = journal.read();
  // A retry must go to the route it was first sent to. If a recharge is unfinished, the dialog
  // shows that recharge even when an adjustment was asked for.
  const route = open?.route ?? asked;
  const readRate = async () => Number((await request('/api/admin/finance')).rate);
  // Null for an adjustment, which needs no rate, and for a resumed recharge, whose amount is
  // already fixed.
  let rate = route === 'recharge' && !open ? await readRate() : null;
  const account = admin.data.user(username);
  if (!account) throw new Failure('该账号已不在用户列表中，请刷新后重试');

  const studio = account.role === 'studio';
  const form = { amount: String(open?.body.amount ?? ''), note: open?.body.note ?? '' };
  let mode: Mode = open?.body.mode ?? 'deduct';
  let creditBusy = false;
  let status: Message = { text: open ? '上次提交结果待确认，请重试本次操作；不会重复加减余额。' : '' };
  const change = (): Change => (route === 'recharge' ? route : mode);
  // Looks the user up on each call, so a list that was read again shows at once. The account found
  // at opening serves if the user has since left the list.
  const balance = () => Number(balanceOf(admin.data.user(username) ?? account)) || 0;

  // Returns null when the typed amount isn't valid for the current change. The id is made here,
  // once per operation.
  function newOperation(): PendingCreditOperation | null {
    const amount = typedAmount(form.amount, change());
    if (amount === null) return null;
    // Adds only the keys that apply: setting a studio balance gives `mode: 'set'` and `wallet:
    // 'studio'`, while recharging an ordinary user gives neither.
    const kind = { ...(route === 'adjust' && { mode }), ...(studio && { wallet: 'studio' as const }) };
    return { username, route, body: { id: operationId(), amount, ...kind, note: form.note } };
  }

  async function submit(): Promise<void> {
    // The unfinished operation comes first, so that a retry keeps its id and the form's current
    // values can't change it.
    const operation = open ?? newOperation();
    if (creditBusy || !operation) return;
    creditBusy = true;
    status = { text: '正在提交，请稍候…' };
    admin.redraw();
    try {
      const credits = await sendOnce(operation, { journal, send, settles: nothingBooked });
      // The operation's own wallet decides which balance is updated, as that is the one the reply
      // is about.
      updateShownBalance(admin.data, username, operation.body.wallet ? { agentBalance: credits } : { credits });
      dialog.finish();
      const outcome = route === 'recharge' ? '充值成功' : '余额已更新';
      tell({ text: `“${adminAccountName(account ?? {})}”${outcome}，当前可用余额：${number(credits)}`, kind: 'ok' });
    } catch (error) {
      status = { text: failureText(error), kind: 'fail' };
      // An empty journal after a failure means that the operation was settled as refused, so the
      // form opens again for a new recharge.
      if (route === 'recharge' && !journal.read()) {
        try {
          // A dialog that began with an unfinished recharge has no rate yet. The preview of the next recharge needs one.
          rate ??= await readRate();
        } catch {
          // Without a rate the next recharge can't be previewed. The dialog closes, and the page
          // shows the failure that the dialog would have shown.
          dialog.finish();
          tell(status);
        }
      }
      // Read again because the failure decides it: null unlocks the form, a kept operation locks
      // it and turns the button into a retry.
      open = journal.read();
    }
    creditBusy = false;
    admin.redraw();
  }

  /** An operation whose outcome is unknown can't be changed, only sent again. */
  function creditFormState(): { locked: boolean; buttonText: string } {
    if (creditBusy) return { locked: true, buttonText: '正在保存…' };
    if (open) return { locked: true, buttonText: '重试本次操作' };
    return { locked: false, buttonText: route === 'recharge' ? '确认充值' : '确认修改' };
  }

  // Keeps the typed amount but changes its meaning: 5 under "add" raises the balance by 5, under
  // "set" it makes the balance 5. The redraw updates the label and the preview.
  function chooseMode(next: Mode): void {
    mode = next;
    admin.redraw();
  }

  const dialog = openConsoleDialog(admin, {
    id: 'creditDialog',
    busy: () => creditBusy,
    // The note of an operation that was sent is kept.
    unsaved: () => !open && form.note !== '',
    content(close) {
      const { locked, buttonText } = creditFormState();
      // While an operation is unfinished no result is computed, because the balance shown may
      // already include it. The rate of 1 stands in for adjustments, which have none.
      const preview = open
        ? { text: '正在核对原操作，请勿另开窗口重复提交。' }
        : previewOf(form.amount, change(), balance(), rate ?? 1);
      const body = (
        <form onSubmit={submitting(submit)}>
          <div class="balance-summary">
            <p>
              用户：<b>{adminAccountName(account)}</b>
            </p>
            <p>
              当前可用余额：<b class="number">{number(balance())}</b>
            </p>
            {rate !== null && !open && <p class="hint">{`1 元 = ${number(rate)} 余额`}</p>}
          </div>
          {route === 'adjust' && (
            <Field label="操作方式">
              <Select id="creditMode" options={MODES} value={mode} disabled={locked} onChange={chooseMode} />
            </Field>
          )}
          <Field label={AMOUNT_LABELS[change()]}>
            <input
              class="input"
              id="creditAmount"
              inputMode="decimal"
              autocomplete="off"
              required
              autofocus
              aria-describedby="creditPreview"
              aria-invalid={form.amount !== '' && typedAmount(form.amount, change()) === null}
              disabled={locked}
              {...bind(admin, form, 'amount')}
            />
          </Field>
          <StatusLine id="creditPreview" message={preview} />
          <Field label="备注（可选）">
            <input class="input" id="creditNote" maxLength={500} disabled={locked} {...bind(admin, form, 'note')} />
          </Field>
          <StatusLine id="creditMsg" message={status} />
          <div class="actions">
            <Button disabled={creditBusy} onClick={close}>
              取消
            </Button>
            <Button kind="primary" type="submit" id="creditSubmit" busy={creditBusy}>
              {buttonText}
            </Button>
          </div>
        </form>
      );
      // A recharge keeps its heading for any role; only adjustments distinguish studio accounts
      // from the others.
      return { ...(route === 'recharge' ? HEADS.recharge : HEADS[studio ? 'studio' : 'user']), body };
    },
  });
}
