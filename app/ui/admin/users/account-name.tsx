import type { VNode } from 'preact';
import type { AdminConsole } from '../frame/console.ts';
import { Copyable } from '../frame/copy.tsx';
import type { UserAccount } from '../frame/records.ts';
import { request } from '../frame/request.ts';
import { adminAccountIdentity, adminAccountName } from './accounts.ts';

export interface NamesAccount {
  username?: string;
  loginName?: string;
}

/** The account of a record, completed from the account list. The record's own login name is preferred. */
function taskAccountUser({ data }: AdminConsole, { username, loginName }: NamesAccount): Partial<UserAccount> {
  const listed = data.user(username ?? '');
  return { ...listed, username, loginName: loginName || listed?.loginName };
}

/** Shows the account's name. A click copies it. With `plain`, a subsite's customer is shown without the subsite's name. */
export function taskAccountMarkup(admin: AdminConsole, row: NamesAccount, { plain = false } = {}): VNode {
  const user = taskAccountUser(admin, row);
  const { name } = adminAccountIdentity(user);
  return (
    <Copyable
      class="account"
      text={row.username || row.loginName ? name : ''}
      shown={plain ? name : adminAccountName(user)}
      label="复制用户名"
      title="点击复制用户名"
      messages={['已复制用户名', '复制失败，请再次点击用户名重试']}
    />
  );
}

const reading = new WeakSet<AdminConsole>();

/** Reads the account list in the background; a failure changes nothing. */
export async function refreshAdminUsers(admin: AdminConsole): Promise<void> {
  const { data } = admin;
  if (reading.has(admin) || data.adminDataScope === 'all' || data.adminDataScope === 'users') return;
  const { revision } = data;
  reading.add(admin);
  const reply = await request<{ users?: UserAccount[] }>(`/api/admin/users?_=${Date.now()}`, { signal: admin.signal }).catch(
    () => undefined,
  );
  reading.delete(admin);
  if (revision === data.revision && Array.isArray(reply?.users)) data.setUsers(reply.users);
}
