// The forms for a new account and for a new password.
import type { VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Select } from '../../kit/design/select.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { bind, Fold, type Message, openConsoleDialog, StatusLine, submitting } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';
import { userPath } from './accounts.ts';

const ROLES = [
  { value: 'user', label: '普通用户' },
  { value: 'studio', label: '工作室（团队模式，仅超级管理员）' },
  { value: 'admin', label: '管理员（仅超级管理员）' },
];
const EMPTY = { username: '', email: '', password: '', role: 'user' };

export function createNewAccountForm(admin: AdminConsole): () => VNode {
  const form = { ...EMPTY };
  const button = { busy: false };
  let open = false;

  async function create(): Promise<void> {
    await request('/api/admin/users', { method: 'POST', json: { ...form, approved: true } });
    Object.assign(form, EMPTY);
    open = false;
    await admin.data.loadData();
  }

  const toggle = (now: boolean) => {
    open = now;
    admin.redraw();
  };

  return () => (
    <Fold
      id="newAccount"
      title={admin.isPrimary ? '新增用户 / 工作室 / 管理员' : '新增用户'}
      hint={
        admin.isPrimary
          ? '可新增管理员，或在用户列表点击“设为管理员”。管理员充值记录仅超级管理员可见。'
          : '普通管理员可管理用户和为工作室充值；设置工作室或管理员、查看管理员充值记录仅限超级管理员。'
      }
      open={open}
      onToggle={toggle}
    >
      <form class="new-account" onSubmit={submitting(() => admin.runButton(button, create))}>
        <Field label="用户名">
          <input class="input" required minLength={3} maxLength={64} autocomplete="off" {...bind(admin, form, 'username')} />
        </Field>
        <Field label="邮箱">
          <input class="input" type="email" required autocomplete="off" {...bind(admin, form, 'email')} />
        </Field>
        <Field label="初始密码">
          <input
            class="input"
            type="password"
            required
            minLength={8}
            maxLength={256}
            autocomplete="new-password"
            {...bind(admin, form, 'password')}
          />
        </Field>
        {admin.isPrimary && (
          <Field label="账号类型">
            <Select options={ROLES} {...bind(admin, form, 'role')} onChange={admin.redraw} />
          </Field>
        )}
        <Button kind="primary" type="submit" busy={button.busy}>
          创建账号
        </Button>
      </form>
    </Fold>
  );
}

export function openPasswordModal(admin: AdminConsole, username: string, tell: (message: Message) => void): void {
  const form = { password: '', repeated: '' };
  let busy = false;
  let refusal = '';

  function fault(): string {
    if (form.password.length < 8 || form.password.length > 256) return '密码需为 8-256 位';
    return form.password === form.repeated ? '' : '两次输入的密码不一致';
  }

  async function save(): Promise<void> {
    if (busy) return;
    refusal = fault();
    busy = !refusal;
    admin.redraw();
    if (refusal) return;
    try {
      await request(userPath(username, 'password'), { method: 'POST', json: { password: form.password } });
      dialog.finish();
      tell({ text: `账号“${username}”的密码已修改。`, kind: 'ok' });
    } catch (error) {
      refusal = messageOf(error);
    }
    busy = false;
    admin.redraw();
  }

  const secret = { class: 'input', type: 'password', autocomplete: 'new-password' } as const;
  const dialog = openConsoleDialog(admin, {
    id: 'passwordDialog',
    busy: () => busy,
    unsaved: false,
    content: close => ({
      title: '修改用户密码',
      line: `正在修改账号：${username}`,
      body: (
        <form onSubmit={submitting(save)}>
          <Field label="新密码">
            <input {...secret} placeholder="请输入 8-256 位密码" {...bind(admin, form, 'password')} />
          </Field>
          <Field label="确认密码">
            <input {...secret} placeholder="请再次输入新密码" {...bind(admin, form, 'repeated')} />
          </Field>
          <StatusLine message={{ text: refusal, kind: 'fail' }} />
          <div class="actions">
            <Button disabled={busy} onClick={close}>
              取消
            </Button>
            <Button kind="primary" type="submit" busy={busy}>
              保存密码
            </Button>
          </div>
        </form>
      ),
    }),
  });
}
