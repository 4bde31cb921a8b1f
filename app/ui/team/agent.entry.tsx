// Team mode: an owner manages employees and their balances; an employee sees their own balance and videos.
import './team.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { Failure } from '../../rules/failure.ts';
import { notice } from '../../rules/notice.ts';
import { Figure, failed, MessageLine, NO_MESSAGE } from '../kit/account/account-page.tsx';
import { installRecharge } from '../kit/account/recharge/index.tsx';
import { Button } from '../kit/design/button.tsx';
import { Blank } from '../kit/design/marks.tsx';
import { maySignOut } from '../kit/page/sign-out.ts';
import { EmployeeForm } from './employee-form.tsx';
import { EmployeeTable } from './employee-table.tsx';
import { Employees } from './employees.ts';
import { createLedger } from './ledger.tsx';
import { amountText, type Profile, request, statusOf } from './team.ts';
import { createUsage } from './usage.tsx';
import { createVideos } from './videos.tsx';

const POLL_MS = 5000;

interface User {
  username: string;
  role: string;
  primaryAdmin?: boolean;
  rechargeVisible?: boolean;
}

/**
 * The sections below all receive this one object, so a new profile reaches them without being
 * passed on. Replace the fields, not the object.
 */
const team = {
  profile: null as Profile | null,
  // Computed on each read, so it becomes false as soon as the profile is cleared.
  get manager() {
    return this.profile?.primaryAdmin === true || this.profile?.role === 'studio';
  },
  draw,
};
let user: User | null = null;
let opening = true;
/**
 * Set once and never reset; it keeps replies that arrive late from restoring a profile.
 */
let sessionEnded = false;
let pageError = '';

const usage = createUsage(team);
const videos = createVideos(team);
const ledger = createLedger(team);
const employees: Employees = new Employees(team, {
  balanceMoved(balance) {
    // Puts the new balance straight into the profile, without another profile request.
    if (team.profile) team.profile.balance = balance;
    ledger.reload();
  },
  noteSaved() {
    void videos.loadVideos();
    void usage.loadUsage();
  },
  deleted() {
    reloadProfile();
    ledger.reload();
    void videos.loadAmong(employees.list ?? []);
    void usage.loadUsage();
  },
});

/**
 * Failures outside the first load appear in the employees' message line, and the page content
 * stays.
 */
const sayFailure = (error: unknown) => employees.say(failed(error));
const reloadProfile = () => void loadProfile().catch(sayFailure);

/**
 * Checks the session first, then loads the team profile. The statuses 401 and 403 matter: refresh
 * drops the profile when it sees them.
 */
async function loadProfile(): Promise<void> {
  const session = await request<{ authenticated?: boolean; user?: User }>('/auth/me');
  if (!session.authenticated || !session.user) throw new Failure('请先登录', { status: 401 });
  // Of the admin accounts, only the primary one may use team mode.
  if (session.user.role === 'admin' && session.user.primaryAdmin !== true) {
    throw new Failure('当前是平台管理账号。团队模式供用户使用，请使用已开通团队权限的用户账号登录。', { status: 403 });
  }
  const { agent } = await request<{ agent: Profile }>('/api/agent/profile');
  window.RozudovuWorkspace?.setOwner(agent.username);
  // The session can end while the requests are running. Without this return, the profile that the
  // session-end handler cleared would come back.
  if (sessionEnded) return;
  user = session.user;
  team.profile = agent;
  if (team.manager) employees.recoverPending(agent.username);
  draw();
}

/**
 * Shows the opening screen only if there is no profile yet, so a later refresh keeps the current
 * content visible while it loads.
 */
async function refresh(): Promise<void> {
  employees.message = NO_MESSAGE;
  pageError = '';
  opening = team.profile === null;
  draw();
  try {
    await loadProfile();
    // The profile must come first because it decides team.manager, and with it which lists are
    // requested. An employee gets only the videos.
    await Promise.all([videos.loadVideos(), ...(team.manager ? [employees.load(), ledger.loadLedger(), usage.loadUsage()] : [])]);
  } catch (error) {
    // A 401 or 403 from any of these requests removes the profile and replaces the content with
    // the error. Another failure, say a 500 while loading videos, only shows a message if a
    // profile is there; without one it fills the page too.
    if (statusOf(error) === 401 || statusOf(error) === 403) team.profile = null;
    if (team.profile) sayFailure(error);
    else pageError = notice.error(failed(error).text);
  }
  opening = false;
  draw();
}

async function signOut(): Promise<void> {
  // The user can still cancel here, before the session is closed on the server.
  if (!(await maySignOut())) return;
  await request('/auth/logout', { method: 'POST' });
  if (window.RozudovuWorkspace) window.RozudovuWorkspace.resetSession();
  else location.assign('/');
}

function nameLine(): string {
  const { profile } = team;
  if (!profile) return opening ? '正在验证登录状态…' : '用户团队工作台';
  if (!team.manager) return `我的团队：${profile.owner} · 员工：${profile.username} · 可用余额：${amountText(profile.balance)}`;
  return `${profile.primaryAdmin ? '超级管理员' : '团队用户'}：${profile.username} · 员工账号与余额独立管理`;
}

const scrollTo = (id: string) => document.getElementById(id)?.scrollIntoView({ behavior: 'smooth' });

function ownerView({ unlimited = false, balance }: Profile): VNode {
  const list = employees.list ?? [];
  return (
    <>
      <div class="account-figures">
        <Figure
          id="teamBalance"
          label="团队共享余额"
          value={unlimited ? '不限额' : amountText(balance)}
          note={unlimited ? '超级管理员可直接分配员工余额' : '老板生成与员工分配共用此余额'}
        />
        <Figure label="我的员工" value={String(list.length)} note="当前账号创建的员工" />
        <Figure
          label="员工总余额"
          value={amountText(list.reduce((sum, one) => sum + Number(one.credits), 0))}
          note="员工当前可用余额合计"
        />
      </div>
      <EmployeeForm
        onCreated={() => {
          // Loads the list again so that the new accounts appear in the table and the figures.
          employees.load().catch(sayFailure);
          void usage.loadUsage();
        }}
      />
      <EmployeeTable
        employees={employees}
        unlimited={unlimited}
        showVideos={({ username }) => {
          // Scrolls only once the filtered list has loaded, so the position isn't shifted by
          // content that arrives later.
          void videos.loadVideos({ employee: username, q: '', page: 1 }).then(() => scrollTo('teamVideos'));
        }}
        showUsage={employee => {
          usage.show(employee);
          scrollTo('teamUsage');
        }}
      />
      {usage.view()}
      {videos.view(list)}
      {ledger.view()}
    </>
  );
}

/**
 * The order matters: opening hides everything else, and an error comes before any profile. What
 * remains is the employee's view, which also has to cope with a missing profile after the session
 * ends.
 */
function content(): VNode {
  const { profile } = team;
  if (opening) return <Blank title="正在打开团队工作台…">正在确认团队权限并加载最新视频。</Blank>;
  if (pageError)
    return (
      <Blank kind="fail" title="团队用户工作台">
        {pageError}
      </Blank>
    );
  if (profile && team.manager) return ownerView(profile);
  return (
    <>
      <MessageLine message={employees.message} />
      {profile && videos.view([])}
    </>
  );
}

/**
 * Renders the whole page from the current variables. They aren't component state, so code that
 * changes them has to call this for the change to show.
 */
function draw(): void {
  const root = document.getElementById('agentApp');
  if (!root) return;
  // Recharging depends on the signed-in role, not on team.manager: a primary admin whose role is
  // admin manages the team but doesn't see the button.
  const mayPay = team.profile !== null && user?.role === 'studio';
  render(
    <>
      <header>
        <div>
          <p class="label">TEAM CONSOLE</p>
          <h1>团队模式</h1>
          <p id="teamName" class="muted number">
            {nameLine()}
          </p>
        </div>
        <nav class="row">
          <a class="btn quiet" href="/#projects">
            返回首页
          </a>
          <a class="btn quiet" href="/#generate">
            生成视频
          </a>
          <Button kind="quiet" onClick={() => void signOut().catch(() => {})}>
            退出登录
          </Button>
          <Button id="teamRefresh" icon="refresh-cw" onClick={() => void refresh()}>
            刷新
          </Button>
          <Button
            id="rechargeEntryBtn"
            icon="wallet-cards"
            hidden={!mayPay}
            data-owner={mayPay && user?.rechargeVisible !== false ? user?.username : ''}
          >
            自助充值
          </Button>
        </nav>
      </header>
      {content()}
    </>,
    root,
  );
}

const polling = setInterval(() => {
  // Skips hidden tabs and inactive workspaces. Comparing with false means that a page without a
  // workspace object still polls.
  if (team.manager && !document.hidden && window.RozudovuWorkspace?.isActive() !== false) void employees.poll();
}, POLL_MS);

onPageEvent(window, 'recharge:paid', reloadProfile);
onPageEvent(window, 'workspace:visibility', detail => {
  // Becoming visible again updates the profile, unless an employee operation is running that the
  // reload could interfere with.
  if (detail?.active && team.profile && !employees.busy) reloadProfile();
});
// The flag is set before anything else, so a profile request already under way can't undo the
// cleanup. Polling stops for good; a new session needs a new page load.
onPageEvent(window, 'workspace:session-end', () => {
  sessionEnded = true;
  team.profile = null;
  clearInterval(polling);
  usage.drop();
  draw();
});

// The first draw puts the header and its recharge button on the page before recharging is
// installed and the requests start.
draw();
installRecharge();
void refresh();
