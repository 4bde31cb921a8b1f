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

/** The account of any record, by the name its owner knows. A click copies that name. `plain` leaves out a customer's site. */
export function AccountCell({ admin, row, plain }: { admin: AdminConsole; row: NamesAccount; plain?: boolean }): VNode {
  const listed = admin.data.user(row.username ?? '');
  const user = { ...listed, username: row.username, loginName: row.loginName || listed?.loginName };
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
  if (reading.has(admin) || data.loadingScope === 'all' || data.loadingScope === 'users') return;
  const { revision } = data;
  reading.add(admin);
  const reply = await request<{ users?: UserAccount[] }>(`/api/admin/users?_=${Date.now()}`, { signal: admin.signal }).catch(
    () => undefined,
  );
  reading.delete(admin);
  if (revision === data.revision && Array.isArray(reply?.users)) data.setUsers(reply.users);
}
