// Every account of the service. The whole list is read, and searched, sorted and paged here.
import './users.css';
import { Button } from '../../kit/design/button.tsx';
import { Select } from '../../kit/design/select.tsx';
import { Pager, Table } from '../../kit/design/table.tsx';
import { poll } from '../../kit/page/visible.ts';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { type Message, pageText, SearchField, StatusLine, submitting } from '../frame/parts.tsx';
import type { UserAccount } from '../frame/records.ts';
import { refreshAdminUsers } from './account-name.tsx';
import { findUsers, ownerOptions, STATUS_LABELS, type UserFilters } from './accounts.ts';
import { userColumns } from './columns.tsx';
import { createNewAccountForm } from './forms.tsx';

const PAGE_SIZE = 20;
const EVERY_MS = 5000;
const NO_FILTERS: UserFilters = { search: '', type: '', team: '', status: '' };
const TYPES = [
  { value: '', label: '全部类型' },
  { value: 'user', label: '普通用户' },
  { value: 'subsite', label: '子站客户' },
  { value: 'employee', label: '员工' },
  { value: 'studio', label: '老板（工作室）' },
  { value: 'admin', label: '管理员' },
];
const STATUSES = [
  { value: '', label: '全部状态' },
  ...(['active', 'blocked', 'pending'] as const).map(value => ({ value, label: STATUS_LABELS[value] })),
];

export function createUsersTab(admin: AdminConsole): ConsoleTab {
  const { data } = admin;
  let filters = NO_FILTERS;
  let usersPage = 1;
  let message: Message | null = null;
  let found: { of: readonly UserAccount[]; by: UserFilters; users: UserAccount[]; owners: typeof TYPES } | undefined;

  function tell(next: Message): void {
    message = next;
    admin.redraw();
  }

  function turnTo(page: number): void {
    usersPage = page;
    admin.redraw();
  }

  function filter(change: Partial<UserFilters>): void {
    filters = { ...filters, ...change };
    turnTo(1);
  }

  function clearFilters(): void {
    filter(NO_FILTERS);
    document.getElementById('userSearchInput')?.focus();
  }

  /** Sorts only after a change of the list or the filters, because sorting ten thousand accounts at every redraw is slow. */
  function matches() {
    if (found?.of !== data.allUsers || found.by !== filters)
      found = {
        of: data.allUsers,
        by: filters,
        users: findUsers(data.allUsers, filters),
        owners: ownerOptions(data.allUsers, filters.team),
      };
    return found;
  }

  function emptyText(): string {
    if (data.accountNamesLoaded) return '没有匹配用户';
    return data.usersFailed ? '用户列表暂时无法加载，请点击右上角“刷新”重试。' : '正在加载…';
  }

  function countText(shown: number): string {
    if (!data.accountNamesLoaded) return data.usersFailed ? '用户数据加载失败' : '';
    const filtered = Object.values(filters).some(value => value.trim());
    return filtered ? `筛选 ${shown} / ${data.allUsers.length} 个账号` : `共 ${data.allUsers.length} 个账号`;
  }

  const NewAccount = createNewAccountForm(admin);
  const columns = userColumns(admin, { tell, showEmployees: team => filter({ ...NO_FILTERS, type: 'employee', team }) });
  const polling = poll(() => refreshAdminUsers(admin), { everyMs: EVERY_MS, when: () => admin.tab === 'users' });
  admin.signal.addEventListener('abort', polling.stop);

  const renderUserRows = (users: readonly UserAccount[]) => (
    <Table
      label="用户管理"
      class="user-table two-lined"
      bodyId="userRows"
      columns={columns}
      rows={users.slice((usersPage - 1) * PAGE_SIZE, usersPage * PAGE_SIZE)}
      page={usersPage}
      keyOf={user => user.username}
      rowAttributes={user => ({ 'data-user': user.username })}
      empty={emptyText()}
    />
  );

  function View() {
    const { users, owners } = matches();
    const pages = Math.max(1, Math.ceil(users.length / PAGE_SIZE));
    usersPage = Math.min(usersPage, pages);
    return (
      <>
        <form class="tools" data-unsaved="false" onSubmit={submitting(() => turnTo(1))}>
          <SearchField
            id="userSearchInput"
            label="搜索账号或邮箱"
            value={filters.search}
            onInput={event => filter({ search: event.currentTarget.value })}
          />
          <Select
            id="userRoleFilter"
            label="账号类型"
            options={TYPES}
            value={filters.type}
            onChange={type => filter(type === 'employee' ? { type } : { type, team: '' })}
          />
          <Select
            id="userTeamFilter"
            label="所属老板"
            options={[{ value: '', label: '全部员工归属' }, ...owners]}
            value={filters.team}
            onChange={team => filter(team ? { team, type: 'employee' } : { team })}
          />
          <Select
            id="userStatusFilter"
            label="账号状态"
            options={STATUSES}
            value={filters.status}
            onChange={status => filter({ status })}
          />
          <Button type="submit">搜索</Button>
          <Button kind="quiet" id="userFiltersClear" onClick={clearFilters}>
            清除筛选
          </Button>
          <span class="end hint number" id="userSearchMeta">
            {countText(users.length)}
          </span>
        </form>
        <NewAccount />
        <StatusLine id="adminMsg" message={message} />
        {renderUserRows(users)}
        <footer class="admin-foot">
          <p class="hint one-line">注册用户可直接登录前台。搜索账号后可快速定位、充值或修改密码。</p>
          <Pager page={usersPage} pages={pages} onChange={turnTo}>
            {data.accountNamesLoaded ? pageText(usersPage, pages, users.length) : ''}
          </Pager>
        </footer>
      </>
    );
  }

  return { View, load: () => data.loadData({ reuse: true, scope: 'users' }) };
}
