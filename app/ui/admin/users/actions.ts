// An operator's actions on an account, except those with money. They are given the account's name, not its record, because the
// list of accounts may change at any time.
import { Failure } from '../../../rules/failure.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import type { AdminConsole } from '../frame/console.ts';
import type { Message } from '../frame/parts.tsx';
import type { UserAccount } from '../frame/records.ts';
import { request, statusOf } from '../frame/request.ts';
import { hasApiAccess, userPath } from './accounts.ts';

/**
 * The actions share one course: check whether the operator may act, ask for confirmation, send the
 * request, then reload the accounts. A failed check or a refused confirmation ends the action
 * silently. Errors aren't caught for display here but reach the caller, while tell carries the
 * messages of actions that ended without one.
 */
export function createAccountActions(admin: AdminConsole, tell: (message: Message) => void) {
  const { data } = admin;
  // The default covers a reply without a message.
  const done = (text = '') => tell({ text, kind: 'ok' });
  const ask = (title: string, description: string, confirmText: string) =>
    siteConfirm({ variant: 'notice', title, description, confirmText });

  // Success is told before the reload, since the role is already saved by then. If the reload
  // fails, its error comes after that message.
  async function setRole(username: string, role: string, message: string): Promise<void> {
    await request(userPath(username, 'role'), { method: 'POST', json: { role } });
    done(message);
    await data.loadData();
  }

  /** Explains a 404 reply to a deletion: another operator has deleted the account already, or this cloud can't delete it. */
  async function explainUnknown(user: UserAccount, refusal: unknown): Promise<void> {
    type Reply = { users?: UserAccount[]; capabilities?: { managedUserDeletion?: boolean } };
    const { users, capabilities } = await request<Reply>('/api/admin/users').catch(() => {
      throw new Failure('删除未确认，用户列表也暂时无法刷新，请稍后核对账号状态。');
    });
    // Without a list nothing can be said about the account, so the original 404 error is passed
    // on.
    if (!Array.isArray(users)) throw refusal;
    // The fresh list has to be in place before the lookup below, which would otherwise find the
    // account in the old one.
    data.setUsers(users);
    if (!data.user(user.username)) return tell({ text: `账号“${user.username}”已不在当前用户列表中，列表已刷新。` });
    // A missing capability counts as unsupported, because only an explicit true passes.
    if (user.role === 'studio' && capabilities?.managedUserDeletion !== true)
      throw new Failure('账号仍然存在。当前连接的后台服务尚未更新，不支持删除工作室账号；请在本地后台预览中体验新版功能。');
    throw new Failure('账号仍在用户列表中，但删除接口未能识别该账号；删除未完成，请刷新后重试。');
  }

  return {
    async makeAdministrator(username: string) {
      const description = `将“${username}”设为普通管理员？该账号可以进入后台，但不能设置其他管理员，也不能查看管理员充值记录。`;
      // The right is checked first, so an operator without it never sees the question.
      if (admin.isPrimary && (await ask('设置管理员', description, '确认设置')))
        await setRole(username, 'admin', `账号“${username}”已设为管理员。`);
    },

    async dismissAdministrator(username: string) {
      const description = `取消“${username}”的管理员权限？该账号将恢复为普通用户，不能再进入后台。`;
      if (admin.isPrimary && (await ask('取消管理员', description, '确认取消')))
        await setRole(username, 'user', `账号“${username}”已设为普通用户。`);
    },

    async makeStudio(username: string) {
      const description = `确定把账号“${username}”设为工作室并开通团队模式吗？现有个人可用余额将全部转入团队余额，并保留转账流水。`;
      if (admin.isPrimary && (await siteConfirm(description)))
        await setRole(username, 'studio', `账号“${username}”已开通工作室团队模式。`);
    },

    async switchApiAccess(username: string) {
      const user = data.user(username);
      // The loose comparison catches both null and undefined. Without a known state there is
      // nothing to reverse.
      if (!user || user.apiAccessEnabled == null) return;
      const enabled = !hasApiAccess(user);
      const name = user.loginName || username;
      let title = enabled ? '开启 API 管理与文档' : '隐藏 API 管理与文档';
      let description = enabled
        ? `为“${name}”显示统一 API 页面，并允许管理密钥。`
        : `为“${name}”隐藏 API 页面，停止新建和管理密钥。已有 API Key 调用继续正常，不删除密钥。`;
      // Only the texts change for a preview. The request below is the same.
      if (user.apiAccessPreview) {
        title = '测试 API 入口开关';
        description = `仅修改本机“${name}”的测试状态，未确认的线上状态不作推断；不改变线上权限、密钥、余额或调用。`;
      }
      if (!(await ask(title, description, enabled ? '开启' : '关闭入口'))) return;
      const reply = await request<{ apiAccessEnabled?: unknown; message?: string }>(userPath(username, 'api-access'), {
        method: 'PUT',
        json: { enabled },
      });
      // The reply must repeat the requested boolean exactly. A missing field or a 1 instead of
      // true counts as unconfirmed.
      if (reply.apiAccessEnabled !== enabled) throw new Failure('权限保存未确认，请刷新核对');
      done(reply.message);
      await data.loadData();
    },

    async block(username: string) {
      const user = data.user(username);
      if (!user || user.blocked) return;
      // A count of 0 is treated like a missing one and gives the second text.
      const machines = user.machineCount
        ? `共 ${user.machineCount} 台机器。`
        : '该账号尚未登记机器码，本次只能封禁账号和已有浏览器标识。';
      const confirmed = await siteConfirm({
        title: '拉黑账号及机器',
        description: `拉黑“${user.loginName || username}”后立即禁止登录，已登记机器不能重新注册。${machines}`,
        note: '封禁持续有效；删除账号不会清除机器黑名单。',
        confirmText: '确认拉黑',
      });
      if (!confirmed) return;
      const { message } = await request<{ message?: string }>(userPath(username, 'block'), { method: 'POST' });
      // Here the reload comes before the message, so success is told only once the list has been
      // read again.
      await data.loadData({ scope: 'users' });
      done(message);
    },

    async remove(username: string) {
      const user = data.user(username);
      const studio = user?.role === 'studio';
      // Administrators and the operator's own account can't be deleted here, and a studio only by
      // the primary administrator.
      if (!user || user.role === 'admin' || username === admin.username || (studio && !admin.isPrimary)) return;
      const more = studio ? '工作室须先处理成员、结清余额和待确认充值订单。' : '';
      const description = `确定删除账号“${username}”？删除后将无法登录，历史账单和任务记录保留。${more}`;
      if (!(await siteConfirm({ title: '删除用户', description, confirmText: '确认删除' }))) return;
      try {
        const reply = await request(userPath(username), { method: 'DELETE' });
        if (reply.username !== username || !reply.deletedAt) throw new Failure('删除结果未确认，请刷新用户列表核对');
      } catch (error) {
        // The record read before the request is handed over, because its name and role are still
        // needed after the list has been replaced.
        if (statusOf(error) === 404) return explainUnknown(user, error);
        throw error;
      }
      // The account leaves the local list at once, even if the reload then fails. The lookup after
      // the reload is the real check: an account that has come back means the deletion isn't
      // confirmed, and no success is told.
      data.setUsers(data.allUsers.filter(one => one.username !== username));
      await data.loadData({ scope: 'users' });
      if (data.user(username)) throw new Failure('账号仍在列表中，删除结果未确认');
      done(`已删除账号“${username}”。`);
    },
  };
}
