/*
 * Draws the whole phone console from one `PhoneConsole` object and passes presses back to it.
 * `PhonePage` puts the header, notice and pending banner on top, and below them the sign-in form
 * or the workspace, depending on whether `client.user` is set. The components hold no state beyond
 * references to their input fields. A press calls a console action, which changes the console's
 * fields and has the page rendered again. Details and changes of balance open as dialogs, which
 * the console redraws separately.
 */
import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { notice } from '../../../rules/notice.ts';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Badge, Notice } from '../../kit/design/marks.tsx';
import { Pager } from '../../kit/design/table.tsx';
import { Filter } from '../../kit/design/tabs.tsx';
import { localTime } from '../../kit/times.ts';
import { submitting } from '../frame/parts.tsx';
import type { LedgerEntry, UserAccount } from '../frame/records.ts';
import type { AdminTaskRow } from '../tasks/rows.ts';
import { openAdjustment, openConfirmation, openTask } from './dialogs.tsx';
import { balanceText, type PhoneConsole, type PhoneView } from './phone-console.ts';
import { taskStatus } from './task-status.ts';

/**
 * The keys must be the values of `PhoneView`, because the navigation casts them to that type and
 * passes them to `show`. Their order is the order of the buttons.
 */
const VIEWS = {
  tasks: { title: '任务', label: '任务', icon: 'clapperboard' },
  users: { title: '用户余额', label: '用户', icon: 'users' },
  ledger: { title: '操作流水', label: '流水', icon: 'wallet-cards' },
} as const;
/**
 * The values go into the task request as they stand, and the empty one asks for no particular
 * status. They are the filter's words, which can differ from a task's own: the demonstration turns
 * `processing` into `running`.
 */
const STATUSES = [
  { value: '', label: '全部' },
  { value: 'pending', label: '排队中' },
  { value: 'processing', label: '生成中' },
  { value: 'succeeded', label: '完成' },
  { value: 'failed', label: '失败' },
  { value: 'cancelled', label: '已取消' },
];

type Props = { phone: PhoneConsole };

/**
 * Reads the fields through references at the moment of submission, so neither name nor password is
 * kept in the console's state. In preview the form is left out and the demonstration is the one
 * way in.
 */
function SignIn({ phone }: Props): VNode {
  const username = useRef<HTMLInputElement>(null);
  const password = useRef<HTMLInputElement>(null);
  const signIn = () => {
    // A reference is null while its field isn't on the page.
    if (!username.current || !password.current) return;
    // Must be read before the next line empties the field.
    const secret = password.current.value;
    // Emptied before the request starts, so the password doesn't stay in the field when the
    // sign-in fails.
    password.current.value = '';
    // Not awaited, because `signIn` reports its failure in the notice line instead of rejecting.
    void phone.signIn(username.current.value, secret);
  };
  return (
    <main class="phone-login">
      <img src="/playful-davedu.svg" alt="" />
      <h1>管理，随手可达。</h1>
      <p class="muted">
        任务进度、用户余额
        <br />
        在手机上一目了然。
      </p>
      {!phone.preview && (
        <form onSubmit={submitting(signIn)}>
          <Field label="管理员账号">
            <input class="input" name="username" autocomplete="username" autocapitalize="none" required ref={username} />
          </Field>
          <Field label="密码">
            <input class="input" name="password" type="password" autocomplete="current-password" required ref={password} />
          </Field>
          <Button kind="primary" type="submit">
            登录后台
          </Button>
        </form>
      )}
      <Button onClick={() => phone.enterDemo()}>进入离线体验</Button>
      <p class="hint">
        支持手机浏览器使用
        <br />
        可在浏览器菜单中添加到桌面或收藏
      </p>
    </main>
  );
}

/**
 * The whole card is one button, so it holds spans instead of paragraphs or blocks: HTML allows
 * only phrasing content inside a button.
 */
function TaskCard({ phone, task }: Props & { task: AdminTaskRow }): VNode {
  // The details dialog takes its label from `taskStatus` too, so both places name a status alike.
  const { label, badge } = taskStatus(task.status);
  return (
    <button type="button" class="card pressable phone-card" onClick={() => openTask(phone, task)}>
      <span class="row">
        <b class="one-line">{task.username}</b>
        <Badge kind={badge}>{label}</Badge>
      </span>
      <span class="hint">{task.modelName || task.modelId}</span>
      <span class="prompt">{task.prompt}</span>
      <span class="failure">{notice.error(task.error)}</span>
      <span class="row hint">
        <span class="one-line">{task.taskId}</span>
        <span>查看详情 ›</span>
      </span>
    </button>
  );
}

/**
 * One account with its balance. The buttons open a dialog and change nothing themselves.
 */
function UserCard({ phone, user }: Props & { user: UserAccount }): VNode {
  // One pending operation switches off the buttons of all users, not just of the one concerned.
  // `prepare` would refuse a new operation in any case, but only after the form had been filled
  // in.
  const disabled = phone.client.pending !== null;
  return (
    <article class="card phone-card" data-user={user.username}>
      <div class="row">
        <b class="one-line">{user.loginName}</b>
        <span class="amount">{balanceText(user.credits)}</span>
      </div>
      <div class="row hint">
        <span class="one-line">{user.username}</span>
        <span>可用余额</span>
      </div>
      <div class="pair">
        <Button disabled={disabled} onClick={() => openAdjustment(phone, user, 'add')}>
          ＋ 增加
        </Button>
        <Button disabled={disabled} onClick={() => openAdjustment(phone, user, 'deduct')}>
          − 扣减
        </Button>
      </div>
    </article>
  );
}

/**
 * Amounts above 0 get a plus sign, so 20 is shown as an addition; zero and deductions are left to
 * `balanceText`. An entry without an actor is put down to 系统.
 */
function LedgerCard({ entry }: { entry: LedgerEntry }): VNode {
  return (
    <article class="card phone-card">
      <div class="row">
        <b class="one-line">{entry.username}</b>
        <b class="number">{`${entry.amount > 0 ? '+' : ''}${balanceText(entry.amount)}`}</b>
      </div>
      <p class="prompt">{entry.note}</p>
      <div class="row hint">
        <span class="one-line">{`操作人：${entry.actor || '系统'}`}</span>
        <span>{localTime(entry.created_at)}</span>
      </div>
    </article>
  );
}

/**
 * Shows the list for the current query. `load` fills one of the three lists, so the other two draw
 * nothing. The key on `<main>` joins view and page: going from `tasks:1` to `tasks:2` builds the
 * element anew, while a new search on page 1 keeps it.
 */
function Workspace({ phone }: Props): VNode {
  // `listing` is null until a load succeeds; the count and the pager are then left out, but search
  // and navigation remain usable.
  const { query, listing } = phone;
  // The text is read when the form is submitted, so typing neither loads nor redraws anything.
  const search = useRef<HTMLInputElement>(null);
  const placeholder = query.view === 'tasks' ? '搜索用户、任务或模型' : '搜索用户账号';
  return (
    <>
      <main class="phone-work" key={`${query.view}:${query.page}`}>
        <div class="row">
          <h1>{VIEWS[query.view].title}</h1>
          <Button kind="quiet" icon="refresh-cw" class="end" onClick={() => phone.show({ page: query.page })}>
            刷新
          </Button>
        </div>
        <form class="row" onSubmit={submitting(() => phone.show({ search: search.current?.value ?? '' }))}>
          <input
            class="input"
            type="search"
            aria-label={placeholder}
            placeholder={placeholder}
            defaultValue={query.search}
            ref={search}
          />
          <Button type="submit">搜索</Button>
        </form>
        {query.view === 'tasks' && (
          <Filter label="状态" choices={STATUSES} value={query.status} onChange={status => phone.show({ status })} />
        )}
        <p class="hint number">{listing && `共 ${listing.total} 条 · 刚刚更新`}</p>
        {listing?.tasks?.map(task => (
          <TaskCard key={task.taskId} phone={phone} task={task} />
        ))}
        {listing?.users?.map(user => (
          <UserCard key={user.username} phone={phone} user={user} />
        ))}
        {listing?.ledger?.map((entry, index) => (
          <LedgerCard key={index} entry={entry} />
        ))}
        {listing?.total === 0 && <p class="blank">暂无匹配记录</p>}
        {listing && (
          <Pager page={query.page} pages={listing.pages} onChange={page => phone.show({ page })}>
            {`${query.page} / ${listing.pages}`}
          </Pager>
        )}
      </main>
      <nav class="phone-bar" aria-label="后台导航">
        {Object.entries(VIEWS).map(([view, { label, icon }]) => (
          <button
            type="button"
            key={view}
            aria-current={view === query.view ? 'page' : undefined}
            onClick={() => phone.show({ view: view as PhoneView, search: '' })}
          >
            <Icon name={icon} />
            {label}
          </button>
        ))}
      </nav>
    </>
  );
}

function modeText({ demo, busy, client }: PhoneConsole): string {
  // Tested first, because the warning about real accounts below doesn't apply to the
  // demonstration.
  if (demo) return '示例数据 · 余额操作仅在本次体验中生效';
  // The neutral text covers the time when a sign-in or the start is still running. Once that has
  // ended, or a user is present, the warning is shown.
  return busy && !client.user ? '管理员专用 · 任务、余额与流水' : '管理员专用 · 余额操作会修改真实账户';
}

/**
 * The outer fieldset disables the controls inside it during an action, in step with `act`, which
 * ignores a second call. Dialogs have a fieldset of their own for the same purpose.
 */
export function PhonePage({ phone }: Props): VNode {
  // The banner must hand on this very `pending` object. `openConfirmation` recognises a retry by
  // identity, and a copy would be presented as a new operation.
  const { user, pending } = phone.client;
  return (
    <fieldset class="phone" disabled={phone.busy} aria-busy={phone.busy}>
      <header>
        <div class="row">
          <b>Davedu管理</b>
          <span class="muted one-line">{user ? user.loginName || user.username : '手机管理后台'}</span>
          {user && (
            <Button kind="quiet" class="end" onClick={() => phone.signOut()}>
              退出
            </Button>
          )}
        </div>
        <p class="hint">{modeText(phone)}</p>
        <div id="phoneNotice">
          {phone.notice.text && <Notice kind={phone.notice.failed ? 'fail' : 'info'}>{phone.notice.text}</Notice>}
        </div>
        <div id="pendingBanner">
          {pending && (
            <Notice icon="clock" action={<Button onClick={() => openConfirmation(phone, pending)}>核对原操作</Button>}>
              有一笔余额操作待核对
            </Notice>
          )}
        </div>
        {phone.busy && <progress class="progress" aria-label="正在处理" />}
      </header>
      {user ? <Workspace phone={phone} /> : <SignIn phone={phone} />}
    </fieldset>
  );
}
