/*
 * Lets a team owner create one employee account or a numbered series from a single form. The typed
 * values are kept as strings; the same naming rule produces the live preview and checks the form
 * before anything is sent. A successful reply resets the form and tells the parent through
 * onCreated, while a failure keeps the input and distinguishes a refusal from an unknown outcome.
 */
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { employeeLoginNames, MAX_EMPLOYEE_BATCH } from '../../rules/employee-names.ts';
import { Failure, messageOf } from '../../rules/failure.ts';
import { failed, MessageLine, NO_MESSAGE } from '../kit/account/account-page.tsx';
import { Button } from '../kit/design/button.tsx';
import { Field } from '../kit/design/field.tsx';
import { Icon } from '../kit/design/icon.tsx';
import { loginOf, request, statusOf, type TeamEmployee, UNCONFIRMED } from './team.ts';

/**
 * The count is a string because it is bound to an input; it is converted where it is used.
 */
const EMPTY_FORM = { username: '', count: '1', password: '', email: '', teamNote: '' };
type Form = typeof EMPTY_FORM;

/**
 * Runs on every render, so a naming error becomes preview text instead of breaking the form. With
 * no account name typed yet, the error gives way to a general hint.
 */
function previewEmployees({ username, count }: Form): string {
  try {
    const names = employeeLoginNames(username, Number(count));
    return `将创建 ${names.length} 个账号：${names.join('、')}${names.length > 1 ? '。末尾数字自动递增；没有数字时从 1 开始。' : ''}`;
  } catch (error) {
    return username ? messageOf(error) : '填写账号后预览创建名单；一次最多 50 个。';
  }
}

async function create(form: Form): Promise<TeamEmployee[]> {
  const count = Number(form.count);
  // Above 1, the batch path is used and the email is sent empty. The field is hidden then, but the
  // form may still hold an address typed while the count was 1.
  const series = count > 1;
  const reply = await request<{ employee?: TeamEmployee; employees?: TeamEmployee[] }>(
    `/api/agent/employees${series ? '/batch' : ''}`,
    {
      method: 'POST',
      json: { ...form, count, email: series ? '' : form.email },
      timeoutMs: 60_000,
    },
  );
  // Both reply shapes become one list: a batch has employees, a single creation has employee.
  const made = reply.employees ?? (reply.employee ? [reply.employee] : []);
  // Asking for 5 and getting 4 back counts as unconfirmed, not as success.
  if (made.length !== count) throw new Failure(UNCONFIRMED);
  return made;
}

/**
 * An error with a status is an answer from the server and shows its own message, except 404, which
 * is read as a missing batch function. Without a status, as after a wrong number of accounts, the
 * user is told to check the list.
 */
function failureText(error: unknown): string {
  if (statusOf(error) === 404) return '当前云端尚未更新批量创建功能，请更新服务后使用。';
  return statusOf(error) ? messageOf(error) : '创建结果未确认，请刷新员工列表核对；同名账号不会重复创建。';
}

export function EmployeeForm({ onCreated }: { onCreated(): void }): VNode {
  const [form, setForm] = useState(EMPTY_FORM);
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState(NO_MESSAGE);
  const series = Number(form.count) > 1;
  const bound = (name: keyof Form) => ({
    name,
    class: 'input',
    value: form[name],
    onInput({ currentTarget: { value } }: { currentTarget: HTMLInputElement }) {
      // Updates from the previous form, so two changes before the next render don't overwrite each
      // other.
      setForm(before => ({ ...before, [name]: value }));
    },
  });

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    // Pressing Enter can submit the form again while a request is running.
    if (busy) return;
    try {
      // The names themselves aren't needed here; the call is made for the error it throws, before
      // the form becomes busy.
      employeeLoginNames(form.username, Number(form.count));
    } catch (error) {
      return setMessage(failed(error));
    }
    setBusy(true);
    setMessage({ text: '正在创建员工账号…' });
    try {
      const names = (await create(form)).map(loginOf);
      // Cleared only after success, which also removes the initial password from the form.
      setForm(EMPTY_FORM);
      setMessage({
        text: `已创建 ${names.length} 个员工账号：${names.join('、')}。无需邮箱验证，可直接登录；请在下方分配余额。`,
        kind: 'ok',
      });
      onCreated();
    } catch (error) {
      setMessage(failed(failureText(error)));
    }
    // Reached after success and failure alike, since the catch above doesn't rethrow.
    setBusy(false);
  }

  return (
    <details id="teamCreate" class="card fold">
      <summary>
        <Icon name="chevron-right" />
        创建员工子账号（支持批量）
      </summary>
      <form class="account-section" onSubmit={submit}>
        <p class="hint">无需邮箱验证，创建后即可登录。初始余额为 0，可在下方分配；批量账号使用同一初始密码和备注。</p>
        <div class="team-fields">
          <Field label="员工账号 / 批量起始账号">
            <input
              {...bound('username')}
              required
              maxLength={64}
              pattern="[A-Za-z0-9][A-Za-z0-9_.\-]{2,63}"
              placeholder="例如 qwer1"
              autocomplete="off"
            />
          </Field>
          <Field label="创建数量">
            <input {...bound('count')} type="number" required min={1} max={MAX_EMPLOYEE_BATCH} />
          </Field>
          <Field label="初始密码">
            <input {...bound('password')} type="password" required minLength={8} maxLength={256} autocomplete="new-password" />
          </Field>
          {!series && (
            <Field label="员工邮箱（选填，无需验证）">
              <input {...bound('email')} type="email" maxLength={254} placeholder="可以留空" />
            </Field>
          )}
          <Field label="员工备注（支持中文）">
            <input {...bound('teamNote')} maxLength={500} placeholder="例如：王小明 · 后期剪辑" />
          </Field>
        </div>
        <div class="row">
          <p id="teamCreatePreview" class="hint">
            {previewEmployees(form)}
          </p>
          <Button type="submit" kind="primary" class="end" busy={busy}>
            {series ? '批量创建员工' : '创建员工'}
          </Button>
        </div>
        <MessageLine id="teamCreateMessage" message={message} />
      </form>
    </details>
  );
}
