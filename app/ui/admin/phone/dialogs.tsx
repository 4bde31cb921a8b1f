// A task's details, and the two steps of a change of balance.
import type { ComponentChildren } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { own } from '../../../rules/records.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose, openDialog } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import { operationId } from '../../kit/one-time.ts';
import { bind, submitting } from '../frame/parts.tsx';
import type { UserAccount } from '../frame/records.ts';
import type { AdminTaskRow } from '../tasks/rows.ts';
import { type PendingBalanceOperation, projectedBalance, signedChange } from './client.ts';
import { balanceText, type PhoneConsole } from './phone-console.ts';
import { taskStatus } from './task-status.ts';

/**
 * A status outside this table is shown as 未记录.
 */
const CHARGES: Record<string, string> = { refunded: '已退回', charged: '已扣款' };

/**
 * `content` is a function, so that each redraw builds it from the current state; a finished
 * element would stay as it was at opening.
 */
interface Sheet {
  id: string;
  eyebrow: string;
  title: string;
  unsaved?: () => boolean;
  content(close: () => void): ComponentChildren;
}

/**
 * Opens a dialog and ties it to the console: `redraw` rebuilds its body through the function
 * stored in `phone.dialogs`, until closing removes it from there.
 */
function openSheet(phone: PhoneConsole, { id, eyebrow, title, unsaved, content }: Sheet): void {
  // Names `dialog` before it exists, which works because nobody can press the button until it has
  // been opened.
  const close = () => dialog.close();
  const body = () => (
    <fieldset disabled={phone.busy}>
      <header>
        <p class="eyebrow">{eyebrow}</p>
        <h2>{title}</h2>
      </header>
      {content(close)}
      <DialogClose onPress={close} />
    </fieldset>
  );
  const dialog = openDialog({
    id,
    label: title,
    unsaved: unsaved ?? false,
    body: body(),
    // A function, since the dialog outlives this moment and `busy` changes while it is open.
    busy: () => phone.busy,
    // Without this, `redraw` would go on updating a closed dialog.
    onClose: () => phone.dialogs.delete(dialog),
  });
  phone.dialogs.set(dialog, () => dialog.update(body()));
}

/**
 * Shows the task as it was when pressed; reloading the list doesn't alter an open dialog.
 */
export function openTask(phone: PhoneConsole, task: AdminTaskRow): void {
  openSheet(phone, {
    id: 'taskDialog',
    eyebrow: '任务详情',
    title: task.modelName || task.modelId || '',
    content: () => (
      <>
        <p>{`${taskStatus(task.status).label} · ${task.username}`}</p>
        <p class="hint">{task.taskId}</p>
        <p class="prompt">{task.prompt}</p>
        <p class="failure">{notice.error(task.error)}</p>
        <p class="muted">{`扣款记录：${own(CHARGES, task.chargeStatus ?? '') ?? '未记录'}`}</p>
      </>
    ),
  });
}

/**
 * Serves both a new operation from `prepare` and the retry of a pending one. Going back closes
 * this dialog alone, so the filled form beneath is still there; `phone.submit` closes both.
 */
export function openConfirmation(phone: PhoneConsole, operation: PendingBalanceOperation): void {
  // Compares identity, so the caller must pass the `pending` object itself. The result is fixed at
  // opening, because `submit` sets `pending` and the wording would otherwise change midway. A
  // retry shows no projected balance, as `before` may predate a booking that did go through.
  const again = operation === phone.client.pending;
  openSheet(phone, {
    id: 'confirmDialog',
    eyebrow: '提交前，请核对',
    title: '确认余额变动',
    content: close => (
      <>
        <div>
          <p>{`用户：${operation.displayName}`}</p>
          <p class="muted">{`账号：${operation.username}`}</p>
        </div>
        <p class="amount">
          {again
            ? `变动：${balanceText(signedChange(operation))}`
            : `${operation.mode === 'add' ? '+' : '−'}${balanceText(operation.amount)} 余额`}
        </p>
        {!again && <p>{`预计余额：${balanceText(projectedBalance(operation))}`}</p>}
        <p>{`备注：${operation.note}`}</p>
        {again && <p>将使用原编号核对；若原请求未送达，会完成这笔操作。</p>}
        <p class="hint">实际余额以服务器返回为准</p>
        <div class="pair">
          <Button onClick={close}>返回修改</Button>
          <Button kind="primary" busy={phone.busy} onClick={() => phone.submit(operation)}>
            确认提交
          </Button>
        </div>
      </>
    ),
  });
}

/**
 * First step of a change: collects amount and note, then hands a checked operation to
 * `openConfirmation`. Nothing is sent from here.
 */
export function openAdjustment(phone: PhoneConsole, user: UserAccount, mode: 'add' | 'deduct'): void {
  // Kept outside `content`, so the typed text outlives each redraw.
  const form = { amount: '', note: '' };
  let refusal = '';

  function check(): void {
    try {
      // Cleared before the attempt, so that an earlier refusal doesn't remain after the input has
      // been corrected.
      refusal = '';
      // Each check takes a new id. Going back and checking again is harmless, because nothing was
      // sent under the former one.
      openConfirmation(phone, phone.client.prepare(user, mode, form.amount, form.note, operationId()));
    } catch (error) {
      refusal = messageOf(error);
    }
    // Needed on both paths: `refusal` is a plain variable, and a change to it isn't drawn by
    // itself.
    phone.redraw();
  }

  openSheet(phone, {
    id: 'adjustDialog',
    eyebrow: '用户余额',
    title: mode === 'add' ? '增加余额' : '扣减余额',
    // Either field is enough: a note without an amount already counts as unsaved input.
    unsaved: () => form.amount !== '' || form.note !== '',
    content: () => (
      <form onSubmit={submitting(check)}>
        <div>
          <b>{user.loginName}</b>
          <p class="muted">{`账号：${user.username}`}</p>
          <p class="muted">{`当前余额 ${balanceText(user.credits)}`}</p>
        </div>
        <Field label="余额数量">
          <input
            class="input"
            name="amount"
            inputMode="decimal"
            autocomplete="off"
            placeholder="请输入数量"
            {...bind(phone, form, 'amount')}
          />
        </Field>
        <p class="hint">填写余额数量，不是人民币金额</p>
        <Field label="操作备注">
          <textarea
            class="input"
            name="note"
            rows={2}
            maxLength={500}
            placeholder="例如：补充额度、误充退回"
            {...bind(phone, form, 'note')}
          />
        </Field>
        <p class="failure" role="alert">
          {refusal}
        </p>
        <Button kind="primary" type="submit">
          核对并确认
        </Button>
      </form>
    ),
  });
}
