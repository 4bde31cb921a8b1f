// One account as a row of the users' table, with the actions that the signed-in administrator may take on it.
import type { VNode } from 'preact';
import { Badge } from '../../kit/design/marks.tsx';
import type { Column } from '../../kit/design/table.tsx';
import { localTime } from '../../kit/times.ts';
import { openCreditDialog } from '../balances/credit-dialog.tsx';
import { openAgentFund } from '../balances/team-funding.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { ActionButton, Amount, type Message, number } from '../frame/parts.tsx';
import type { UserAccount } from '../frame/records.ts';
import { taskAccountMarkup } from './account-name.tsx';
import { adminAccountIdentity, adminUserStatus, balanceOf, hasApiAccess, STATUS_LABELS } from './accounts.ts';
import { createAccountActions } from './actions.ts';
import { openPasswordModal } from './forms.tsx';
import { openAccountPricing } from './pricing-dialog.tsx';

interface RowAction {
  /** Keeps the button, and its focus, when its label changes. */
  key?: string;
  label: string;
  run(): unknown;
  attributes?: object;
}

interface Host {
  tell(message: Message): void;
  showEmployees(studio: string): void;
}

const RECHARGE_HINT =
  '按已入账充值余额累计，包含扫码、人工、工作室充值和卡密兑换，扣除误充值冲销；不含赠送、余额调整和团队内部划转';
const GIFT_HINT = '当前剩余赠送金额，已包含在可用余额中，不参与现金退款';
const REMOVES = { class: 'removes' };

function kindText(admin: AdminConsole, user: UserAccount): string {
  const { customer, site } = adminAccountIdentity(user);
  if (customer) return `历史子站客户 · ${site || '子站资料暂不可用'}`;
  if (user.role === 'admin') return user.primaryAdmin ? '超级管理员' : '管理员';
  if (user.role === 'studio') return '老板（工作室）';
  if (user.agentUsername) return `员工 · 所属老板：${admin.data.user(user.agentUsername)?.loginName || user.agentUsername}`;
  return `普通用户 · ${localTime(user.createdAt)}`;
}

function apiState(user: UserAccount): string {
  if (user.apiAccessEnabled == null) return '暂不可用';
  if (user.apiAccessUnverified) return '未测试';
  return hasApiAccess(user) ? '已开启' : '未开启';
}

function gifts(user: UserAccount): VNode | string {
  const [signin, invite] = [Number(user.signinBalance), Number(user.inviteBalance)];
  if (user.role === 'admin' || !Number.isFinite(signin + invite)) return '—';
  return (
    <span title={GIFT_HINT}>
      <Amount value={signin + invite} />
      <small>{`签到 ${number(signin)} / 邀请 ${number(invite)}`}</small>
    </span>
  );
}

export function userColumns(admin: AdminConsole, { tell, showEmployees }: Host): Column<UserAccount>[] {
  const actions = createAccountActions(admin, tell);
  const { isPrimary, data } = admin;

  function actionsOn(user: UserAccount): (RowAction | false)[] {
    const { username, agentUsername: owner } = user;
    const other = username !== admin.username;
    if (user.role === 'admin')
      return [isPrimary && other && { label: '取消管理员', run: () => actions.dismissAdministrator(username) }];

    const fixed = user.apiAccessEnabled == null;
    const api: RowAction = {
      key: 'api',
      label: `API 入口${user.apiAccessPreview ? '（本地测试）' : ''}：${apiState(user)}`,
      run: () => actions.switchApiAccess(username),
      attributes: {
        role: 'switch',
        'aria-checked': hasApiAccess(user),
        disabled: fixed,
        title: fixed ? '需更新服务后设置' : undefined,
      },
    };
    const priced = owner || username;
    const price = isPrimary &&
      !adminAccountIdentity(user).customer &&
      data.user(priced) !== undefined && {
        label: owner ? '工作室调价' : '调价',
        run: () => openAccountPricing(admin, priced),
        attributes: { 'data-account-pricing': priced },
      };
    const adjust = () => openCreditDialog(admin, username, 'adjust', tell);
    const ending: RowAction[] = [
      {
        key: 'block',
        label: user.blocked ? '已拉黑' : '拉黑账号 / 机器',
        run: () => actions.block(username),
        attributes: { ...REMOVES, disabled: user.blocked },
      },
      { label: '删除用户', run: () => actions.remove(username), attributes: REMOVES },
    ];
    if (user.role === 'studio')
      return [
        api,
        price,
        { label: '查看员工', run: () => showEmployees(username) },
        { label: '工作室充值', run: () => openAgentFund(admin, username, tell) },
        isPrimary && { label: '积分管理', run: adjust },
        ...(isPrimary ? ending : []),
      ];
    return [
      api,
      isPrimary && other && { label: '设为管理员', run: () => actions.makeAdministrator(username) },
      isPrimary && other && !owner && { label: '设为工作室', run: () => actions.makeStudio(username) },
      price,
      { label: '充值', run: () => openCreditDialog(admin, username, 'recharge', tell) },
      { label: '余额管理', run: adjust },
      { label: '修改密码', run: () => openPasswordModal(admin, username, tell) },
      ...(other ? ending : []),
    ];
  }

  function actionCell(user: UserAccount): VNode {
    const own = actionsOn(user).filter(action => action !== false);
    const all: RowAction[] = [
      { label: '查任务', run: () => admin.showAccountIn('tasks', user.username) },
      { label: '查流水', run: () => admin.showAccountIn('ledger', user.username) },
      ...own,
    ];
    return (
      <div class="row-actions">
        {all.map(({ label, key = label, run, attributes }) => (
          <ActionButton key={key} admin={admin} kind="quiet" size="s" run={run} {...attributes}>
            {label}
          </ActionButton>
        ))}
        {!own.length && <span class="hint protected">管理员受保护</span>}
      </div>
    );
  }

  const usage = (name: 'processing' | 'used') => (user: UserAccount) =>
    user.role === 'admin' || user.role === 'studio' || !data.usage ? (
      '—'
    ) : (
      <Amount value={data.usage.get(user.username)?.[name]} />
    );

  return [
    {
      head: '用户名',
      width: 200,
      share: 5,
      cell: user => (
        <>
          {taskAccountMarkup(admin, user, { plain: true })}
          <small>{kindText(admin, user)}</small>
        </>
      ),
    },
    {
      head: '邮箱',
      width: 160,
      share: 4,
      class: 'email',
      cell: user => (
        <p class="one-line" title={user.email}>
          {user.email || '—'}
        </p>
      ),
    },
    {
      head: '累计充值',
      right: true,
      width: 72,
      cell: user => (
        <span title={RECHARGE_HINT}>{user.rechargeTotal == null ? '待更新' : <Amount value={user.rechargeTotal} />}</span>
      ),
    },
    {
      head: '可用余额',
      right: true,
      width: 88,
      cell: user => <b>{user.role === 'admin' ? '无限' : <Amount value={balanceOf(user)} />}</b>,
    },
    { head: '生成中余额', right: true, width: 76, cell: usage('processing') },
    { head: '已扣未退', right: true, width: 88, cell: usage('used') },
    { head: '签到/邀请金额', right: true, width: 112, cell: gifts },
    {
      head: '状态',
      width: 76,
      cell: user => (
        <Badge kind={adminUserStatus(user) === 'active' ? 'ok' : 'waiting'}>{STATUS_LABELS[adminUserStatus(user)]}</Badge>
      ),
    },
    { head: '操作', class: 'actions', secondLine: true, cell: actionCell },
  ];
}
